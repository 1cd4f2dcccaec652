#pragma once

#include <cstdint>

class CoreStateM;
class MemoryPMSAInterfaceM;
class SysTickTimer;
namespace cp {
class SerializationInterface;
}

// The registers of an M-profile core that lie in memory, from 0xE0000000 on: interrupts, exceptions, the system tick timer,
// memory protection, and the counter of cycles. Other addresses of that megabyte read as zero.
class SystemControlSpace {
public:
    static constexpr std::uint32_t base = 0xE0000000, size = 0x100000;

    // Without a timer where the core has none.
    SystemControlSpace(CoreStateM &core, MemoryPMSAInterfaceM &protection, SysTickTimer *timer);

    void reset();

    enum class Source { Privileged, Unprivileged, Debugger };
    // 1, 2 or 4 bytes at an offset from the base. False when the core may not do that.
    bool read(std::uint32_t offset, std::uint32_t bytes, std::uint32_t &value, Source source);
    bool write(std::uint32_t offset, std::uint32_t bytes, std::uint32_t value, Source source);

    void serialize(cp::SerializationInterface &serializer);

private:
    std::uint32_t readWord(std::uint32_t offset, bool isDebugger);
    // Only the bits of the mask are written.
    void writeWord(std::uint32_t offset, std::uint32_t value, std::uint32_t mask, bool isDebugger);

    std::uint32_t readInterrupts(std::uint32_t offset) const;
    void writeInterrupts(std::uint32_t offset, std::uint32_t value, std::uint32_t mask);
    std::uint32_t readIdentification(std::uint32_t offset) const;

    std::uint32_t readInterruptControl() const;
    void writeInterruptControl(std::uint32_t value);
    std::uint32_t readResetControl() const;
    void writeResetControl(std::uint32_t value);
    std::uint32_t readHandlerControl() const;
    void writeHandlerControl(std::uint32_t value);
    std::uint32_t readPriorities(std::uint32_t firstException) const;
    void writePriorities(std::uint32_t firstException, std::uint32_t value, std::uint32_t mask);

    CoreStateM &core;
    MemoryPMSAInterfaceM &protection;
    SysTickTimer *const timer;
    bool resetRequested = false;
    std::uint32_t debugControl = 0;  // DEMCR
    bool countsCycles = false;
    std::uint32_t cycleOffset = 0;   // between the register and the count, or the register itself while it stands still
};
