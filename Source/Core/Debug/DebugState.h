#pragma once

#include <cstdint>

class CoreStateRuvel;

// What a core does while an external debugger has halted it: it stands still, and executes what the debugger gives it. Exceptions
// of such instructions change the level and its syndrome, but don't lead to a handler.
class DebugState {
public:
    explicit DebugState(CoreStateRuvel &core)
        : core(core)
    {
    }

    void enter();
    void leave();
    // Two halfwords in AArch32, the first one in the lower half; before version 8, an A32 instruction.
    void execute(std::uint32_t instruction);

    // --- DCPS1 to DCPS3, and DRPS
    std::uint32_t mayEnterLevel(std::uint32_t level) const;
    void enterLevel(std::uint32_t level);
    void returnFromLevel();
    void forgetSavedState(std::uint32_t level);

    // Exceptions of the debugger's instructions leave where the core goes on unknown until it writes that.
    enum RestartPart : std::uint32_t { AddressPart = 1, StatusPart = 2 };
    std::uint32_t unknownRestartParts = AddressPart | StatusPart;
    std::uint32_t unknownSavedStates = 0; // SPSR_ELx, by level

private:
    void writePstate();
    void executeClassic(std::uint32_t instruction);

    CoreStateRuvel &core;
};
