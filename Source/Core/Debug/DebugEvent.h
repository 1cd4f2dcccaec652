#pragma once

#include <cstdint>

// Why a core takes a debug exception, by the numbers that its status registers have for it.
enum class DebugEvent : std::uint32_t { Breakpoint = 1, BreakpointInstruction = 3, VectorCatch = 5, Watchpoint = 10 };
