/*
 * Keeps one branch that the core can take without an instruction, either the end of a loop or a
 * branch announced by BF. announce() fills the entry, works out the instruction count at which the
 * branch is due and sets a breakpoint at the branch point; if the count fits there,
 * takeAnnounced() makes the jump. noteLoopEnd() fills the same entry for loops, and knownLoopEnd
 * repeats its end address for a quick comparison. Whatever changes the entry has to keep
 * knownLoopEnd in step.
 */
#include "Core/StateM/BranchCacheM.h"

#include "Core/Debug/DebuggerImpl.h"
#include "Core/StateM/CoreStateM.h"
#include "Core/StateM/VectorUnit.h"
#include "Framework/ComponentTrace.h"
#include "Framework/SerializationInterface.h"
#include "Translator/OvalinInstructions.h"

#include <utility>

using kq::EnumName;
using kq::FieldKind;
using kq::TraceField;

namespace {

constexpr std::uint32_t field(std::uint32_t word, unsigned lowest, unsigned bits) { return word >> lowest & ((1u << bits) - 1); }

// The upper three bits of the condition pick an outcome and the lowest inverts it. Condition 11
// takes n == v inverted, so it holds with N set and V clear; 14 holds with any flags and 15 with
// none.
bool holds(std::uint32_t condition, std::uint32_t flags)
{
    const bool n = flags >> 31 & 1, z = flags >> 30 & 1, c = flags >> 29 & 1, v = flags >> 28 & 1;
    const bool outcomes[] = {z, c, n, v, c && !z, n == v, n == v && !z, true};
    return outcomes[condition >> 1] != (condition & 1);
}

constexpr EnumName causes[] = {
    {0, "UNSPECIFIED"}, {3, "EXCEPTION_RETURN"}, {4, "EXCEPTION"}, {5, "FNC_RETURN"}, {8, "SG"}, {10, "BRANCH_TO_NS"}, {11, "DEBUG_PC_WRITE"},
    {12, "REGISTER_UPDATE"}, {13, "BF_TAKEN"}, {14, "LOOP_END"}, {15, "LOOP_CONTINUE"}, {16, "LOOP_FOREVER"}, {17, "BF"}, {18, "BFCSEL_ELSE"}, {19, "LE"},
};
constexpr EnumName instructionNames[] = {{0, "BF"}, {1, "WLS"}, {2, "LE"}, {3, "IMPLIED"}};
constexpr EnumName effects[] = {{0, "NONE"}, {1, "LO_BRANCH_INFO"}, {2, "ALTERNATE_BRANCH"}, {3, "NO_BRANCH"}, {4, "BRANCH"}};
constexpr EnumName instructionSets[] = {{1, "Kesto"}};

// Order and sizes have to match the arguments that report() fires, just as the two tables below
// have to match reportInstruction().
constexpr TraceField changeFields[] = {
    {"VALID", "Entry is valid", FieldKind::Unsigned, 1},
    {"TARGET", "Where the branch leads", FieldKind::Unsigned, 4},
    {"BF", "Announced by software, not the end of a loop", FieldKind::Unsigned, 1},
    {"END", "Where the branch is taken", FieldKind::Unsigned, 4},
    {"LINK_OR_ENDLESS", "An announced branch writes LR; a loop has no count", FieldKind::Unsigned, 1},
    {"SHORT", "The instruction at the branch point has 2 bytes", FieldKind::Unsigned, 1},
    {"CAUSE", "What caused the update", FieldKind::Enumeration, 1, 0, causes},
};
constexpr TraceField instructionFields[] = {
    {"INSTR", "What sort of instruction (BF/../BFCSEL/LE/WLS/...)", FieldKind::Enumeration, 1, 0, instructionNames},
    {"EFFECT", "Did it set LO_BRANCH_INFO and/or branch", FieldKind::Enumeration, 1, 0, effects},
};
constexpr TraceField branchFields[] = {
    {"PC", "Address of the branch.", FieldKind::Unsigned, 4},
    {"ISET", "Instruction set.", FieldKind::Enumeration, 1, 0, instructionSets},
    {"TARGET_PC", "Target of the branch.", FieldKind::Unsigned, 4},
    {"TARGET_ISET", "Instruction set of the target.", FieldKind::Enumeration, 1, 0, instructionSets},
    {"IS_COND", "Conditional branch.", FieldKind::Boolean, 1},
    {"INST_COUNT", "Instruction count.", FieldKind::Unsigned, 8},
    {"CORE_NUM", "Core number in a multi processor.", FieldKind::Unsigned, 1},
    {"IS_LINK", "Branch with link.", FieldKind::Boolean, 1},
};

}

BranchCacheM::BranchCacheM(CoreStateM &core)
    : core(core)
    , changes("LO_BRANCH_INFO", "The branch that the core has in mind has changed.", [&core] { core.requestCodeCacheFlush(); })
    , branches("LO_BRANCH", "Branches that the core has taken without an instruction.", [&core] { core.requestCodeCacheFlush(); })
    , instructions("LO_BRANCH_INSTR", "Instructions for loops and branches to come.", [&core] { core.requestCodeCacheFlush(); })
{
    for (const TraceField &field : changeFields)
        changes.addField(field);
    for (const TraceField &field : branchFields)
        branches.addField(field);
    for (const TraceField &field : instructionFields)
        instructions.addField(field);
}

void BranchCacheM::registerTraceSources(kq::ComponentTrace &registry)
{
    // Only changes of the entry need the cache; the other two sources also serve cores without
    // one.
    if (core.settings.hasBranchCache)
        registry.addTraceSource(&changes);
    registry.addTraceSource(&branches);
    registry.addTraceSource(&instructions);
}

void BranchCacheM::reset()
{
    // Asked before the entry is cleared, so that a reset with nothing to forget reports nothing.
    // Breakpoints stay, but isDue() turns them down without a valid entry.
    const bool wasValid = entry[IsValid];
    entry = {};
    knownLoopEnd = nowhere;
    if (wasValid)
        report(Unspecified);
}

void BranchCacheM::serialize(cp::SerializationInterface &serializer)
{
    arrayField(serializer, "lo_branch_info", entry);
    serializer.field("branch_due", &dueCount);
    serializer.field("branch_announcement", &announcement);
    if (serializer.is_saving())
        return;
    // The end of the known loop and the breakpoint aren't saved. Both follow from the entry and
    // are restored here after loading.
    findKnownLoop();
    if (entry[IsValid] && entry[IsAnnounced])
        watch(entry[End]);
}

void BranchCacheM::discard(Cause cause)
{
    if (!core.settings.hasBranchCache)
        return;
    // A branch that was taken has served its purpose and doesn't count as forgotten.
    if (entry[IsValid] && cause != BranchTaken)
        core.events.addIfAsked(entry[IsAnnounced] ? CountedEvent::AnnouncementForgotten : CountedEvent::LoopForgotten);
    // Only the valid bit is cleared, so the report still shows which branch it was.
    entry[IsValid] = 0;
    knownLoopEnd = nowhere;
    report(cause);
}

void BranchCacheM::writeField(std::uint32_t field, std::uint32_t value)
{
    // Addresses lose bit 0 and flags keep nothing else: 0x8001 is stored as target 0x8000.
    entry[field] = field == Target || field == End ? value & ~1u : value & 1;
    findKnownLoop();
}

void BranchCacheM::updatePermission()
{
    constexpr std::uint32_t allowsCache = 1 << 19; // CCR
    // The answer is kept until the next call, so a change of CCR or of the security state needs
    // one.
    isAllowed = core.settings.hasBranchCache && core.banked[core.getSecurityState()].configuration & allowsCache;
}

// --- Branches that software has announced by BF: the core takes them when it comes to the branch point

std::uint32_t BranchCacheM::announce(std::uint32_t word)
{
    using enum OvalinEncoding;
    constexpr std::uint32_t functionReturn = 0xFEFFFFFF, firstReturnCode = 0xFF000000;
    const OvalinEncoding encoding = findOvalinInstruction(word)->encoding;
    // The distance to the branch point is in halfwords: with pc 0x1000 and 3 in the field, next is
    // 0x1004 and end 0x100A.
    const std::uint32_t next = static_cast<std::uint32_t>(core.pc) + 4, end = next + 2 * field(word, 23, 4);
    const bool isToRegister = encoding == BF_T3 || encoding == BF_T5, links = encoding == BF_T4 || encoding == BF_T5;
    const bool isChosen = encoding != BF_T2 || holds(field(word, 18, 4), core.getNZCV());

    std::uint32_t target;
    if (isToRegister) {
        target = core.r[field(word, 16, 4)];
    } else if (isChosen) {
        // The distance has 12 lower bits and 5, 1 or 7 upper ones, so 15, 19 or 13 bits above are
        // unused; shifting up and back extends the sign. In BF_T1, upper bits 0x1F, 0x3FF in the
        // ten bits and bit 11 clear give 0x1FFFD, which is -3: from next 0x1004 the target is
        // 0x1001. Bit 0 marks T32 code, as in a register.
        const unsigned upperBits = encoding == BF_T1 ? 5 : encoding == BF_T2 ? 1 : 7, unused = 20 - upperBits;
        const std::uint32_t distance = field(word, 16, upperBits) << 12 | field(word, 1, 10) << 2 | field(word, 11, 1) << 1 | 1;
        target = next + static_cast<std::uint32_t>(static_cast<std::int32_t>(distance << unused) >> unused);
    } else {
        // Skips 4 or 2 bytes, with bit 0 set again: end 0x100A leads to 0x100E or 0x100C.
        target = end + (field(word, 17, 1) ? 5 : 3); // BFCSEL, whose condition fails: only skips the branch at the branch point
    }

    // These values in a register ask for a return from a function or an exception and are no
    // addresses to branch to, so they aren't cached.
    const bool isReturn = isToRegister && ((core.features.hasSecurityExtension && (target | 1) == functionReturn) || (core.isHandlerMode() && target >= firstReturnCode));
    // A BFCSEL whose condition fails doesn't displace a branch announced before.
    const bool keepsOther = !isChosen && entry[IsValid] && entry[IsAnnounced];
    if (!isAllowed || core.settings.ignoresAnnouncements || keepsOther || !(target & 1) || isReturn) {
        reportInstruction(Announcement, Nothing, next);
        return false;
    }
    // In the order of Field. A branch to a register has 2 bytes at the branch point, the others 4,
    // so isToRegister also serves as IsShort.
    entry = {1, target & ~1u, 1, end, links, isToRegister};
    announcement = word;
    knownLoopEnd = nowhere;
    dueCount = core.instructionCount + countInstructions(next, end);
    core.events.addIfAsked(CountedEvent::BranchFuture);
    report(isChosen ? BranchAnnounced : OtherBranchAnnounced);
    reportInstruction(Announcement, Noted, 0);
    return watch(end);
}

// From one address to another. If the core has executed just as many when it comes to the branch point, it hasn't branched elsewhere.
std::uint32_t BranchCacheM::countInstructions(std::uint32_t first, std::uint32_t end) const
{
    constexpr std::uint32_t firstOfLong = 0xE800;
    std::uint32_t count = 0;
    // The first halfword, in the upper half of what is read, tells the length. Code that can't be
    // read counts as 2 bytes. A short and a long instruction from 0x1004 to 0x100A give 2.
    for (std::uint32_t address = first; address < end; ++count)
        address += core.peekCode(address).value_or(0) >> 16 >= firstOfLong ? 4 : 2;
    return count;
}

// Has the core check at this address whether the announced branch is due. False if it does so already.
bool BranchCacheM::watch(std::uint32_t branchPoint)
{
    constexpr std::size_t most = 1024; // then all are dropped, as each costs time when code there is translated or reached
    if (watched.contains(branchPoint))
        return false;
    // The exchange empties the map before its breakpoints are removed; the new branch point is
    // then the only one watched.
    if (watched.size() == most)
        for (const auto &[address, number] : std::exchange(watched, {}))
            core.debugger->remove(number);
    // The breakpoint outlives the announcement, so each arrival is checked afresh. isTaking
    // carries the answer to takeAnnounced().
    watched[branchPoint] = core.debugger->addSoftwareBreakpoint({branchPoint}, [this](std::uint32_t) {
        isTaking = isDue();
        return isTaking ? BreakpointAnswer::Stop : BreakpointAnswer::GoOn;
    });
    return true;
}

bool BranchCacheM::isDue() const
{
    return entry[IsValid] && entry[IsAnnounced] && entry[End] == core.pc && core.instructionCount == dueCount;
}

void BranchCacheM::takeAnnounced()
{
    // A stop at this address for another reason leaves isTaking false, and nothing is taken. The
    // exchange makes sure that one check yields one branch.
    if (!std::exchange(isTaking, false))
        return;
    constexpr std::uint32_t nop = 0xBF00;
    const auto [isValid, target, isAnnounced, end, links, isShort] = entry;
    if (core.tracesInstructions())
        core.traceInstruction(core.settings.showsNops ? nop : announcement, core.settings.showsNops ? 2 : 4);
    reportInstruction(FromCache, Branch, target);
    discard(BranchTaken);
    // The link address lies behind the instruction that the branch replaces, with bit 0 for T32:
    // end 0x100A gives 0x100D if it is short, otherwise 0x100F.
    if (links)
        core.writeGeneral(14, (end + (isShort ? 2 : 4)) | 1);
    core.setPC(target);
    core.skippedTimeCheck = 0; // as behind any other branch, the turn can end here
    // With branch target identification, a branch to a register must lead to a landing pad (BTI), unless it is a return.
    if (core.guardsCode && isShort && (links || field(announcement, 16, 4) != 14))
        core.expectTarget();
}

// --- Ends of loops: once the cache knows one, the branch back to the start costs no instruction

void BranchCacheM::findKnownLoop()
{
    // nowhere is odd, so it matches no instruction address. An announced branch isn't a loop and
    // has to leave it there.
    knownLoopEnd = entry[IsValid] && !entry[IsAnnounced] ? entry[End] : nowhere;
}

// Remembers the branch back to the start, which costs no instruction from the next time on. Translated code counts the loop and branches.
std::uint64_t BranchCacheM::noteLoopEnd(std::uint32_t start, std::uint32_t isCounted)
{
    const auto end = static_cast<std::uint32_t>(core.pc);
    // With tail predication each turn handles several elements: size 2 gives 16 >> 2 = 4, so a
    // count of 5 goes on and a count of 4 ends the loop. Size 4 gives 1, as for a loop without
    // vectors.
    const std::uint32_t elements = core.vectors && core.isFloatingPointActive() ? 16u >> (core.fpscrControl >> VectorUnit::TailShift & 7) : 1;
    const bool goesOn = !isCounted || core.r[14] > elements, isKnown = knownLoopEnd == end;
    const std::uint32_t next = goesOn ? start : end + 4;
    if (isKnown) {
        reportInstruction(FromCache, goesOn ? Branch : NoBranch, next);
        report(!isCounted ? EndlessLoopContinued : goesOn ? LoopContinued : LoopEnded);
        // Zero for a loop without a body, so that time passes in it.
        return savesInstruction(end);
    }
    // The last turn isn't worth an entry, as no branch back follows. A noted loop replaces
    // whatever the entry held, even an announced branch.
    const bool isNoted = isAllowed && goesOn;
    if (isNoted) {
        entry = {1, start, 0, end, !isCounted, 0};
        findKnownLoop();
        report(LoopFound);
    }
    reportInstruction(LoopEnd, isNoted ? Noted : Nothing, next);
    return 0;
}

// --- Traces

void BranchCacheM::report(Cause cause)
{
    const auto bit = [this](Field field) { return static_cast<std::uint8_t>(entry[field]); };
    changes.fire(bit(IsValid), entry[Target], bit(IsAnnounced), entry[End], bit(LinksOrIsEndless), bit(IsShort), std::uint8_t{cause});
}

void BranchCacheM::reportInstruction(Instruction instruction, Effect effect, std::uint32_t target)
{
    constexpr std::uint8_t t32 = 1;
    // Fires for the last turn of a cached loop, too, with the address behind it as the target. The
    // link flag needs IsAnnounced as well, because for a loop the same field means that it is
    // endless.
    if (instruction == FromCache)
        branches.fire(entry[End], t32, target, t32, false, core.instructionCount, static_cast<std::uint8_t>(core.coreNumber), entry[IsAnnounced] && entry[LinksOrIsEndless]);
    instructions.fire(std::uint8_t{instruction}, std::uint8_t{effect});
}
