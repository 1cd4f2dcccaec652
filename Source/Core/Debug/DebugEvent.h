#pragma once

#include <cstdint>

// Why a core takes a debug exception or halts, by the numbers that its status registers have for it.
enum class DebugEvent : std::uint32_t {
    HaltRequest,
    Breakpoint,
    BreakpointInstruction = 3,
    ExternalRequest,
    VectorCatch,
    HaltingStep,
    LoadExclusiveStep, // the step has executed a load-exclusive instruction
    OsUnlockCatch,
    ResetCatch,
    Watchpoint,
    HaltInstruction,
    SoftwareAccess, // to a debug register
    ExceptionCatch,
};
