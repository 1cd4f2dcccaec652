#pragma once

#include <cstdint>

class CoreStateRuvel;

// Debug state, in which an external debugger has halted the core and gives it instructions to execute. Exceptions of these instructions
// change the exception level and its syndrome, but don't run a handler.
class DebugState {
public:
    explicit DebugState(CoreStateRuvel &core)
        : core(core)
    {
    }

    void enter();
    void leave();
    // In AArch32 state a T32 instruction, with its first halfword in the lower half; before version 8, an A32 instruction.
    void execute(std::uint32_t instruction);

    // --- DCPS1 to DCPS3, and DRPS
    // 1 if the debugger may enter this level by DCPS1 to DCPS3, otherwise 0.
    std::uint32_t mayEnterLevel(std::uint32_t level) const;
    void enterLevel(std::uint32_t level);
    void returnFromLevel();
    // Notes that the level's SPSR and the program's PC and status are UNKNOWN now.
    void makeReturnStateUnknown(std::uint32_t level);

    // An exception of a debugger's instruction makes the program's PC and status UNKNOWN until the debugger writes them.
    enum RestartPart : std::uint32_t { AddressPart = 1, StatusPart = 2 };
    std::uint32_t unknownRestartParts = AddressPart | StatusPart;
    std::uint32_t unknownSavedStates = 0; // the levels whose SPSR_ELx is UNKNOWN

private:
    void writePstate();
    void executeClassic(std::uint32_t instruction);

    CoreStateRuvel &core;
};
