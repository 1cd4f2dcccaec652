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

// The one branch that a core of version 8.1 has in mind (LO_BRANCH_INFO): from the end of a loop to its start, which then costs
// no instruction, or one that software has announced. The core takes the latter at its branch point, whatever stands there,
// unless it has branched elsewhere meanwhile.
class BranchCacheM {
public:
    explicit BranchCacheM(CoreStateM &core);
    void registerTraceSources(kq::ComponentTrace &registry);
    void reset();
    void serialize(cp::SerializationInterface &serializer);

    // By the numbers that trace tools know
    enum Cause : std::uint8_t {
        Unspecified, ExceptionReturn = 3, ExceptionTaken, FunctionReturn, Gateway = 8, StateChange = 10, DebuggerWrite, RegisterWrite,
        BranchTaken, LoopEnded, LoopContinued, EndlessLoopContinued, BranchAnnounced, OtherBranchAnnounced, LoopFound,
    };
    void discard(Cause cause);

    // --- BF and its like. True when the code at the branch point has to be translated anew before the core comes there.
    std::uint32_t announce(std::uint32_t word);
    // Behind a check at the branch point
    void takeAnnounced();

    // --- The ends of loops
    void updatePermission(); // Software allows the cache for each state: CCR.LOB.
    std::uint8_t isAllowed = 0;
    static constexpr std::uint32_t nowhere = 1;
    std::uint32_t knownLoopEnd = nowhere; // whose branch saves an instruction
    bool isTraced() const { return changes.isActive() || branches.isActive() || instructions.isActive(); }
    // The core takes a branch there that costs none: at the end of a loop, or at an announced branch point.
    bool savesInstruction(std::uint32_t address) const { return (isAllowed && knownLoopEnd == address) || isDue(); }
    // For a loop that isn't known yet, and for trace tools. The answer is how many instructions the branch saves.
    std::uint64_t endLoop(std::uint32_t start, std::uint32_t isCounted);
    // For trace tools. Instructions that can skip a loop do that without a count.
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
    std::uint32_t announcement = 0; // the instruction
    std::uint64_t dueCount = 0; // of instructions, when the core comes straight to the branch point
    bool isTaking = false;
    std::map<std::uint32_t, std::uint32_t> watched; // branch points, and their numbers in the core's list of breakpoints
    TranslatedTraceSource changes, branches, instructions;
};
