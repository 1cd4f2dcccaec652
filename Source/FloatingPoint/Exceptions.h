#pragma once

#include <cstdint>

// Each exception is a flag in FPSCR. If it may trap, the bit of its trap enable is set, too, 8 bits above.
constexpr std::uint32_t InvalidOperation = 0x101;
constexpr std::uint32_t DivideByZero = 0x202;
constexpr std::uint32_t Overflow = 0x404;
constexpr std::uint32_t Underflow = 0x808;
constexpr std::uint32_t Inexact = 0x1010;
constexpr std::uint32_t InputDenormal = 0x8080;

// A tiny result was flushed to zero. This underflow never traps. If it was found after rounding, its flag is set even if another
// exception traps.
constexpr std::uint32_t FlushedBeforeRounding = 0x8;
constexpr std::uint32_t UnderflowDespiteTrap = 0x10000;
constexpr std::uint32_t FlushedAfterRounding = FlushedBeforeRounding | Inexact | UnderflowDespiteTrap;
