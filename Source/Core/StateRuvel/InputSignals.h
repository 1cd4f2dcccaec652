#pragma once

#include <cstdint>

class CoreStateRuvel;
namespace cp {
class SerializationInterface;
}

// Input signals of a core, by the numbers that trace tools have for them.
enum class CoreSignal : std::uint32_t {
    Fiq,
    Irq,
    VirtualFiq,
    VirtualIrq,
    NmiFiq,
    NmiIrq,
    NmiVirtualFiq,
    NmiVirtualIrq,
    Reset,
    SystemError,
    VirtualSystemError,
    Abort, // asynchronous external abort
    PowerOnReset = 15,
    SystemPowerOnReset,
    DebugReset,
    ResetHold,
    InterruptMask, // FIQ and IRQ count as masked
    RecordedError = 22, // a system error, too, of units that have records
};

// Their levels: what drives them says so, a test bench has them low or high, or leaves them as they are. The core looks at each
// change.
class InputSignals {
public:
    explicit InputSignals(CoreStateRuvel &core)
        : core(core)
    {
    }

    void drive(CoreSignal signal, bool level);
    // A test bench keeps an input at a level, whatever drives it, until it lets go of that level.
    void force(CoreSignal signal, bool level, bool isForced);
    // An input that is ignored stays as it is.
    void ignore(CoreSignal signal, bool isIgnored);
    // Past all that
    void set(CoreSignal signal, bool level);
    // FIQ, virtual FIQ, IRQ, virtual IRQ, SError and virtual SError, from the lowest bit
    void setInterrupts(std::uint32_t mask, bool level);

    bool operator[](CoreSignal signal) const { return levels >> static_cast<std::uint32_t>(signal) & 1; }
    bool anyInterrupt() const { return levels & (0x4FF | errors); } // or error
    bool anyError() const { return levels & errors; }
    // The core has taken it.
    void clear(CoreSignal signal) { levels &= ~(1u << static_cast<std::uint32_t>(signal)); }
    void clearErrors() { levels &= ~errors; }

    void serialize(cp::SerializationInterface &serializer);
    void serializeChoices(cp::SerializationInterface &serializer); // of a test bench

private:
    static constexpr std::uint32_t errors = 1 << 9 | 1 << 11 | 1 << 22; // but virtual ones

    CoreStateRuvel &core;
    std::uint32_t levels = 0, driven = 0, forced[2] = {}, ignored = 0; // a bit for each
};
