#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>

class CoreStateRuvel;

// Tells trace tools of a unit's registers that get new values: from the unit itself, or from software, whose writes take
// effect later.
class RegisterUpdates {
public:
    // The tools know the registers by numbers from the first one on. What the core lacks has an empty name, and is never reported.
    RegisterUpdates(const CoreStateRuvel &core, std::uint32_t firstNumber, std::initializer_list<std::string> names);

    bool isWatched() const;
    void report(std::uint32_t index, std::uint64_t value) const;

    // For a register that is computed: only when it differs from the last time.
    void reportComputed(std::uint32_t index, std::uint64_t value);

    void softwareWrote(std::uint32_t index) { written |= 1u << index; }
    void reportWritten(std::span<const std::uint64_t> values);

private:
    const CoreStateRuvel &core;
    const std::uint32_t firstNumber;
    std::uint32_t existing = 0, written = 0; // a bit for each register
    std::uint64_t computed = 0;
};
