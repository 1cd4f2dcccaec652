#pragma once

#include <cstdint>

// The guest's registers, as decoders, translators and the core state name them. Each register has a number for each width that instructions
// access. Registers of a kind have consecutive numbers: x0 + 5 is X5.
using RegisterId = std::uint32_t;

namespace guest {

inline constexpr RegisterId
    r0 = 0, r13 = 13, r14 = 14, // AArch32
    pc32 = 15,
    x0 = 16, x30 = 46,
    z0 = 48,                    // scalable vectors, in the same storage as v0 and its like
    v0 = 80,                    // 128 bits
    d0 = 112,                   // 64 bits
    s0 = 144,                   // 32 bits
    temporary0 = 481,           // four scratch registers of the translator
    sp = 485,                   // the current stack pointer, in both execution states
    spAlternative = 486,        // R13, under which name AArch32 decoders use it in some modes
    spTemporary = 487,
    pc64 = 488,
    elr = 489,                  // of the current exception level
    zero = 490;

constexpr bool isInClass(RegisterId id, RegisterId first, unsigned count = 32)
{
    return id - first < count;
}

constexpr bool isVector(RegisterId id)
{
    return isInClass(id, z0, 128);
}

constexpr bool isStackPointer(RegisterId id)
{
    return id == r13 || isInClass(id, sp, 3);
}

constexpr bool isProgramCounter(RegisterId id)
{
    return id == pc32 || id == pc64;
}

} // namespace guest
