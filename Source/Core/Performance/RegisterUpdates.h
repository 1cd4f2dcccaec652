#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>

class CoreStateRuvel;

// Tells trace tools of new values in a unit's registers, which come from the unit itself, or from software's writes when they take effect.
class RegisterUpdates {
public:
    // Trace tools know the registers by number, from firstNumber on. A register that the core lacks has an empty name, and is never
    // reported.
    RegisterUpdates(const CoreStateRuvel &core, std::uint32_t firstNumber, std::initializer_list<std::string> names);

    bool isWatched() const;
    void report(std::uint32_t index, std::uint64_t value) const;

    // For a register that is computed: reports its value if it differs from the last one.
    void reportComputed(std::uint32_t index, std::uint64_t value);

    void softwareWrote(std::uint32_t index) { written |= 1u << index; }
    void reportWritten(std::span<const std::uint64_t> values);

private:
    const CoreStateRuvel &core;
    const std::uint32_t firstNumber;
    std::uint32_t existing = 0, written = 0; // a bit for each register
    std::uint64_t computed = 0;
};
