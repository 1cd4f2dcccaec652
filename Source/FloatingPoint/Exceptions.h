#pragma once

#include <cstdint>

// Each exception is its flag in FPSCR, together with the trap enable 8 bits above if it may trap.
constexpr std::uint32_t InvalidOperation = 0x101;
constexpr std::uint32_t DivideByZero = 0x202;
constexpr std::uint32_t Overflow = 0x404;
constexpr std::uint32_t Underflow = 0x808;
constexpr std::uint32_t Inexact = 0x1010;
constexpr std::uint32_t InputDenormal = 0x8080;

// A tiny result became zero. That underflow never traps; found after rounding, it counts even if something else traps.
constexpr std::uint32_t FlushedBeforeRounding = 0x8;
constexpr std::uint32_t UnderflowDespiteTrap = 0x10000;
constexpr std::uint32_t FlushedAfterRounding = FlushedBeforeRounding | Inexact | UnderflowDespiteTrap;
