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

// Turns interrupt lines into messages to the distributor, as if they came from devices that signal interrupts by writes to
// memory. Software sets the distributor's address.
class Consolidator {
public:
    static constexpr std::uint64_t frameSize = 0x10000;
    static constexpr std::uint32_t maxInputs = 1024;

    struct Settings {
        std::uint64_t address; // of the registers
        std::uint32_t inputs, firstInterrupt;

        // Parses a list of address:inputs:firstInterrupt, like "0x3f100000:64:4096, 0x3f200000:64:4224". Stops at the first wrong item and
        // returns its index in wrongItem, which is -1 if all are right.
        static std::vector<Settings> parse(const std::string &text, int &wrongItem);
    };
    // Writes a message to the bus; false if the write fails.
    using Write = std::function<bool(std::uint64_t address, std::uint32_t value, const qx::MemoryAttributes &attributes)>;

    Consolidator(const Settings &settings, std::uint32_t implementation, bool hasSecurity, Write write);

    const Settings &getSettings() const { return settings; }
    std::span<kq::Signal> getInputs() { return inputs; }
    void serialize(cp::SerializationInterface &serializer);

    qx::RegisterFrame<Consolidator> &getRegisters() { return frame; }
    UnitMonitor &getMonitor() { return monitor; }

private:
    static constexpr unsigned maxWords = maxInputs / 32;
    using Lines = std::array<std::uint32_t, maxWords>; // a bit for each line
    static std::span<const qx::FrameRow<Consolidator>> registerRows();

    unsigned words() const { return (settings.inputs + 31) / 32; }
    std::uint32_t maskOf(unsigned word) const;
    std::uint32_t readType() const;
    // Checks one of two rules for a write, and reports a write that breaks it. With needsStop, the consolidator must be off. Without it, the
    // writer must be Secure.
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

    bool isEnabled = false;
    bool isStopping = false; // it is off, but still writes the last messages, also for lines that change meanwhile
    std::uint64_t distributor = 0;
    Lines levels{}; // which lines are set now
    Lines edges{};  // which are edge-triggered, not level-sensitive
    Lines nonSecures{};

    UnitMonitor monitor;
    qx::RegisterFrame<Consolidator> frame;
};

}
