#pragma once

#include <cstdint>

// What translated code depends on besides the instructions: the core's state when a translation begins.
struct TranslationState {
    std::uint8_t exceptionLevel = 0;
    bool nonSecure = false;
    bool debugState = false;                     // halted, with a debugger feeding the instructions
    bool cryptographyDisabled = false;
    bool singleInstruction = false;              // one that is run once
    bool exitAfterInstruction = false;           // a debugger wants to see the core after each one
    std::uint32_t synchronizationLevel = 0;      // how exact the PC and the time must be after each one, 0 to 3
    std::uint64_t memoryAccessTicks = 0;         // what each load or store costs
    std::uint64_t checkInterval = 4096;          // bytes of straight-line code after which time and signals are looked at
};
