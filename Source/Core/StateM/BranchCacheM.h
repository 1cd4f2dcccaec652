#pragma once

#include "Core/State/CoreTraceSources.h"

#include <array>
#include <cstdint>
#include <map>

class CoreStateM;
namespace cp {
class SerializationInterface;
}
namespace kq {
class ComponentTrace;
}

// The loop and branch cache of a core of version 8.1 (LO_BRANCH_INFO), which holds one branch: from the end of a loop to its start, which
// then costs no instruction, or one that software has announced (BF). The core takes an announced branch at its branch point, whatever
// instruction is there, unless it has branched elsewhere before.
class BranchCacheM {
public:
    explicit BranchCacheM(CoreStateM &core);
    void registerTraceSources(kq::ComponentTrace &registry);
    void reset();
    void serialize(cp::SerializationInterface &serializer);

    // Why an entry changes, by the numbers that trace tools know. StateChange: Secure code branches to Non-secure code.
    enum Cause : std::uint8_t {
        Unspecified, ExceptionReturn = 3, ExceptionTaken, FunctionReturn, Gateway = 8, StateChange = 10, DebuggerWrite, RegisterWrite,
        BranchTaken, LoopEnded, LoopContinued, EndlessLoopContinued, BranchAnnounced, OtherBranchAnnounced, LoopFound,
    };
    void discard(Cause cause);

    // --- BF and similar instructions. True when the code at the branch point has to be translated anew before the core gets there.
    std::uint32_t announce(std::uint32_t word);
    // Called at the branch point, after a check that the announced branch is due.
    void takeAnnounced();

    // --- The ends of loops
    void updatePermission(); // software enables the cache for each security state, by CCR.LOB
    std::uint8_t isAllowed = 0;
    static constexpr std::uint32_t nowhere = 1;
    std::uint32_t knownLoopEnd = nowhere; // the end of a loop whose start the cache knows, so that the branch costs no instruction
    bool isTraced() const { return changes.isActive() || branches.isActive() || instructions.isActive(); }
    // Whether the core takes a branch at this address that costs no instruction: at the end of a loop, or at an announced branch point. Without
    // a body, a loop costs one each time: otherwise no time would pass.
    bool savesInstruction(std::uint32_t address) const { return (isAllowed && knownLoopEnd == address && entry[Target] != address) || isDue(); }
    // Called at the end of a loop that isn't cached yet, or while trace tools watch. Returns how many instructions the branch saves.
    std::uint64_t noteLoopEnd(std::uint32_t start, std::uint32_t isCounted);
    // For trace tools. canSkip: whether the instruction skips the loop if the count is 0.
    bool tracesInstructions() const { return instructions.isActive(); }
    void beginLoop(std::uint32_t count, std::uint32_t canSkip) { reportInstruction(LoopStart, canSkip && !count ? Branch : NoBranch, 0); }

    // --- For debuggers
    enum Field : std::uint32_t { IsValid, Target, IsAnnounced, End, LinksOrIsEndless, IsShort, FieldCount };
    std::uint32_t readField(std::uint32_t field) const { return entry[field]; }
    void writeField(std::uint32_t field, std::uint32_t value);

private:
    enum Instruction : std::uint8_t { Announcement, LoopStart, LoopEnd, FromCache };
    enum Effect : std::uint8_t { Nothing, Noted, NoBranch = 3, Branch };

    bool watch(std::uint32_t branchPoint);
    bool isDue() const;
    std::uint32_t countInstructions(std::uint32_t first, std::uint32_t end) const;
    void findKnownLoop();
    void report(Cause cause);
    void reportInstruction(Instruction instruction, Effect effect, std::uint32_t target);

    CoreStateM &core;
    std::array<std::uint32_t, FieldCount> entry{};
    std::uint32_t announcement = 0; // the BF instruction
    std::uint64_t dueCount = 0; // the instruction count at the branch point, if the core gets there without a branch
    bool isTaking = false; // the check at the branch point has found the branch due, and takeAnnounced() follows
    std::map<std::uint32_t, std::uint32_t> watched; // branch points, and their numbers in the core's list of breakpoints
    TranslatedTraceSource changes, branches, instructions;
};
