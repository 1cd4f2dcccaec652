#pragma once

#include "Features/SecurityStateM.h"

#include <cstdint>

class CoreStateM;
class MemoryPMSAInterfaceM;
class SysTickTimer;
namespace cp {
class SerializationInterface;
}

// The registers of an M-profile core that lie in memory, from 0xE0000000 on: interrupts, exceptions, the system tick timer,
// memory protection, and the counter of cycles. Other addresses of that megabyte read as zero. Each security state sees its
// own registers, the Secure one those of the other too, from 0xE0020000 on.
class SystemControlSpace {
public:
    static constexpr std::uint32_t base = 0xE0000000, size = 0x100000;

    // Without a timer where the core has none.
    SystemControlSpace(CoreStateM &core, MemoryPMSAInterfaceM &protection, SysTickTimer *timer, SysTickTimer *nonSecureTimer);

    void reset();

    enum class Source { Privileged, Unprivileged, Debugger };
    // 1, 2 or 4 bytes at an offset from the base. False when the core may not do that.
    bool read(std::uint32_t offset, std::uint32_t bytes, std::uint32_t &value, Source source, msecurity::State state);
    bool write(std::uint32_t offset, std::uint32_t bytes, std::uint32_t value, Source source, msecurity::State state);

    void serialize(cp::SerializationInterface &serializer);

private:
    // Where the access leads in the view of which state; false when that is hidden.
    bool enterView(std::uint32_t &offset, msecurity::State &state) const;
    std::uint32_t readWord(std::uint32_t offset, msecurity::State state, bool isDebugger);
    // Only the bits of the mask are written.
    void writeWord(std::uint32_t offset, std::uint32_t value, std::uint32_t mask, msecurity::State state, bool isDebugger);

    std::uint32_t readInterrupts(std::uint32_t offset, msecurity::State state) const;
    void writeInterrupts(std::uint32_t offset, std::uint32_t value, std::uint32_t mask, msecurity::State state);
    std::uint32_t readIdentification(std::uint32_t offset) const;

    std::uint32_t readInterruptControl(msecurity::State state) const;
    void writeInterruptControl(std::uint32_t value, msecurity::State state);
    std::uint32_t readResetControl(msecurity::State state) const;
    void writeResetControl(std::uint32_t value, msecurity::State state);
    std::uint32_t readSystemControl(msecurity::State state) const;
    void writeSystemControl(std::uint32_t value, msecurity::State state);
    std::uint32_t readHandlerControl(msecurity::State state) const;
    void writeHandlerControl(std::uint32_t value, msecurity::State state);
    std::uint32_t readPriorities(std::uint32_t firstException, msecurity::State state) const;
    void writePriorities(std::uint32_t firstException, std::uint32_t value, std::uint32_t mask, msecurity::State state);
    std::uint32_t readAttribution(std::uint32_t offset) const;
    void writeAttribution(std::uint32_t offset, std::uint32_t value);

    // The exception of that number as a state sees it; none when it doesn't.
    std::uint32_t visible(std::uint32_t number, msecurity::State state) const;
    bool seesFaults(msecurity::State state) const; // BusFault and HardFault
    bool hasMovableTick() const;
    SysTickTimer *timerOf(msecurity::State state) const;

    CoreStateM &core;
    MemoryPMSAInterfaceM &protection;
    SysTickTimer *const timers[2];
    bool resetRequested = false;
    bool resetIsSecure = false;      // the Non-secure state can't ask for one
    std::uint32_t debugControl = 0;  // DEMCR
    bool countsCycles = false;
    std::uint32_t cycleOffset = 0;   // between the register and the count, or the register itself while it stands still
};
