#pragma once

#include "Bus/RegisterFrame.h"
#include "GIC/UnitMonitor.h"

#include <cstdint>
#include <memory>
#include <string>

namespace kq {
class ParameterMap;
}

namespace GICv3 {

class Distributor;

// A page of registers through which devices set shared interrupts, by writing their numbers.
class MessageFrame {
public:
    static constexpr std::uint64_t frameSize = 0x1000;

    struct Settings {
        unsigned number;
        bool isNonSecure;
        std::uint32_t first, last; // the shared interrupts that can be set here
        std::uint64_t address;     // 0: chosen by the controller

        // Reads the parameters of one frame; null if it doesn't exist. Throws if they contradict each other.
        static std::unique_ptr<Settings> read(const kq::ParameterMap &parameters, unsigned number, bool isNonSecure, std::uint32_t endOfInterrupts);
        std::string text() const;
    };

    MessageFrame(const Settings &settings, std::uint64_t product, std::uint32_t implementation, Distributor &distributor);

    const Settings &getSettings() const { return settings; }
    qx::RegisterFrame<MessageFrame> &getRegisters() { return frame; }
    UnitMonitor &getMonitor() { return monitor; }

private:
    static std::span<const qx::FrameRow<MessageFrame>> registerRows();
    void send(std::uint32_t value);

    const Settings settings;
    const std::uint64_t identification; // the bytes of the PIDR registers
    const std::uint32_t implementation; // MSI_IIDR
    Distributor &distributor;
    UnitMonitor monitor;
    qx::RegisterFrame<MessageFrame> frame;
};

}
