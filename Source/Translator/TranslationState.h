#pragma once

#include <cstdint>

class InstructionPatches;

// The core's state at the beginning of a translation, as far as translated code depends on it.
struct TranslationState {
    std::uint8_t exceptionLevel = 0;
    bool nonSecure = false;
    bool debugState = false;                     // halted, with a debugger feeding the instructions
    bool cryptographyDisabled = false;
    bool itDisabled = false;                     // IT blocks can only have a single 16-bit instruction
    bool singleInstruction = false;              // a single instruction is translated by itself
    bool isRepeated = false;                     // the instruction was interrupted in an access, after it had been counted and checked for breakpoints
    bool hasBreakpoints = true;                  // false: there certainly are none
    bool hasPluginInstructions = true;           // false: plug-ins certainly execute no instructions
    bool stopsAfterAccesses = false;             // the core can be stopped after each load or store, and each access to a system register
    bool endsTurnsInLocks = false;               // the core's turn ends after load-exclusives
    InstructionPatches *patches = nullptr;       // null while there are none
    std::uint64_t checkInterval = 4096;          // bytes of code without branches between two checks of time and signals

    bool operator==(const TranslationState &) const = default;
};
