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
    RecordedError = 22, // a system error from a unit with error records
};

// The levels of a core's input signals. The platform drives them; a test bench can force or ignore some. The core reacts to each change.
class InputSignals {
public:
    explicit InputSignals(CoreStateRuvel &core)
        : core(core)
    {
    }

    void drive(CoreSignal signal, bool level);
    // For test benches: keeps the signal at a level, whatever the platform drives, until a call with the same level and without isForced.
    void force(CoreSignal signal, bool level, bool isForced);
    // For test benches: the signal keeps its level, whatever the platform drives.
    void ignore(CoreSignal signal, bool isIgnored);
    // Sets the level even of a signal that is forced or ignored.
    void set(CoreSignal signal, bool level);
    // FIQ, virtual FIQ, IRQ, virtual IRQ, SError and virtual SError, from the lowest bit
    void setInterrupts(std::uint32_t mask, bool level);

    bool operator[](CoreSignal signal) const { return levels >> static_cast<std::uint32_t>(signal) & 1; }
    bool anyInterrupt() const { return levels & (0x4FF | errors); } // errors count as well
    bool anyError() const { return levels & errors; }
    // For an error that the core has taken or recorded: its signal goes low by itself.
    void clear(CoreSignal signal) { levels &= ~(1u << static_cast<std::uint32_t>(signal)); }
    void clearErrors() { levels &= ~errors; }

    void serialize(cp::SerializationInterface &serializer);
    void serializeChoices(cp::SerializationInterface &serializer); // what is driven, forced and ignored

private:
    static constexpr std::uint32_t errors = 1 << 9 | 1 << 11 | 1 << 22; // all except virtual ones

    CoreStateRuvel &core;
    std::uint32_t levels = 0, driven = 0, forced[2] = {}, ignored = 0; // a bit for each signal
};
