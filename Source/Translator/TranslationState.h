#pragma once

#include <cstdint>

class InstructionPatches;

// What translated code depends on besides the instructions: the core's state when a translation begins.
struct TranslationState {
    std::uint8_t exceptionLevel = 0;
    bool nonSecure = false;
    bool debugState = false;                     // halted, with a debugger feeding the instructions
    bool cryptographyDisabled = false;
    bool itDisabled = false;                     // IT blocks may only have one instruction, of one halfword
    bool singleInstruction = false;              // one that is run once
    bool isRepeated = false;                     // it has been counted, and checked for breakpoints, but was interrupted in an access
    bool hasBreakpoints = true;                  // perhaps none where instructions are translated
    bool hasPluginInstructions = true;           // perhaps none of those that are translated
    bool stopsAfterAccesses = false;             // the core can be stopped behind each load or store, and each access to a system register
    bool endsTurnsInLocks = false;               // behind load-exclusives
    InstructionPatches *patches = nullptr;       // null while there are none
    std::uint64_t checkInterval = 4096;          // bytes of straight-line code after which time and signals are looked at

    bool operator==(const TranslationState &) const = default;
};
