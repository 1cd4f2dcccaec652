#pragma once

#include "Bus/RegisterFrame.h"
#include "Bus/TransactionAttributes.h"
#include "Framework/Signal.h"
#include "GIC/UnitMonitor.h"

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace cp {
class SerializationInterface;
}

namespace GICv3 {

// Collects interrupt lines and tells the distributor of their changes by messages, as devices do that can write to memory.
// Software says where the distributor is.
class Consolidator {
public:
    static constexpr std::uint64_t frameSize = 0x10000;
    static constexpr std::uint32_t maxInputs = 1024;

    struct Settings {
        std::uint64_t address; // of the registers
        std::uint32_t inputs, firstInterrupt;

        // "0x3f100000:64:4096, 0x3f200000:64:4224"; a wrong item ends the list and tells its place.
        static std::vector<Settings> parse(const std::string &text, int &wrongItem);
    };
    // Returns whether somebody has taken it.
    using Write = std::function<bool(std::uint64_t address, std::uint32_t value, const qx::MemoryAttributes &attributes)>;

    Consolidator(const Settings &settings, std::uint32_t implementation, bool hasSecurity, Write write);

    const Settings &getSettings() const { return settings; }
    std::span<kq::Signal> getInputs() { return inputs; }
    void serialize(cp::SerializationInterface &serializer);

    qx::RegisterFrame<Consolidator> &getRegisters() { return frame; }
    UnitMonitor &getMonitor() { return monitor; }

private:
    static constexpr unsigned maxWords = maxInputs / 32;
    using Lines = std::array<std::uint32_t, maxWords>; // a bit for each
    static std::span<const qx::FrameRow<Consolidator>> registerRows();

    unsigned words() const { return (settings.inputs + 31) / 32; }
    std::uint32_t maskOf(unsigned word) const;
    std::uint32_t readType() const;
    bool isRefused(const qx::RegisterAccess &access, bool needsStop, const char *reg) const;
    void writeControl(std::uint32_t value, const qx::RegisterAccess &access);
    void writeDistributor(std::uint64_t value, const qx::RegisterAccess &access);
    void writeKinds(std::uint32_t value, const qx::RegisterAccess &access);
    void writeGroups(std::uint32_t value, const qx::RegisterAccess &access);

    void setInput(std::uint32_t input, kq::Signal::State level);
    void send(std::uint32_t input, bool isSet);
    void sendLevels(bool isSet);

    const Settings settings;
    const std::uint32_t implementation;
    const bool hasSecurity;
    const Write write;
    std::vector<kq::Signal> inputs;

    bool isEnabled = false, isStopping = false;
    std::uint64_t distributor = 0;
    Lines levels{}, edges{}, nonSecures{};

    UnitMonitor monitor;
    qx::RegisterFrame<Consolidator> frame;
};

}
