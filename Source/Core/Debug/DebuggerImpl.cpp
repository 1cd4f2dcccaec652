/*
 * Keeps a list of points by id and tells their owners through callbacks when the core meets them.
 * Breakpoints come in through checkBreakpoint(), which remembers what has been reported at the
 * present instruction, so that the core can go on after a stop. A watched access takes two passes:
 * interruptsAccess() notes the hits and interrupts it, then the instruction is completed between
 * beginCompletion() and endCompletion(), which tells of the hits with their data. Exceptions are
 * looked up by number in a separate table.
 */
#include "Core/Debug/DebuggerImpl.h"

#include "Core/State/CoreState.h"
#include "Core/StateRuvel/BankedRegisters.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/CoreFeatures.h"
#include "Framework/ComponentTrace.h"
#include "Memory/InstructionSide/InstructionSide.h"
#include "Memory/MemorySpace.h"
#include "Memory/VMSA/VMSA.h"

#include <algorithm>
#include <ranges>
#include <utility>

// The breakpoints and watchpoints of one core, set by debuggers or by its own software, and what happens when it meets them.

namespace {

// Data are watched whatever tag a pointer to them has.
std::uint64_t withoutTag(std::uint64_t address)
{
    constexpr unsigned tagSize = 8;
    // Bit 55 is copied over the tag: 0x5A00000000001000 becomes 0x1000, while an address with bit
    // 55 set gets 0xFF on top.
    return static_cast<std::uint64_t>(static_cast<std::int64_t>(address << tagSize) >> tagSize);
}

}

DebuggerImpl::DebuggerImpl()
    : checkTrace("BREAKPOINT_CHECK", "Called when execution hits a potential breakpoint site",
                 {{"CHECK_VA", "Check address"},
                  {"ID", "Candidate breakpoint ID"},
                  {"BRK_VA", "Breakpoint match address"},
                  {"BRK_RANGE", "Breakpoint match range"},
                  {"BRK_SEC", "Breakpoint secure match"},
                  {"CORE_SEC", "Core security"},
                  {"BRK_EL", "Exception level match"},
                  {"CORE_EL", "Core exception level"}})
    , insertTrace("BREAKPOINT_INSERT", "Called when a breakpoint is inserted",
                  {{"ID", "Candidate breakpoint ID"},
                   {"BRK_VA", "Breakpoint match address"},
                   {"BRK_RANGE", "Breakpoint match range"},
                   {"BRK_SEC", "Breakpoint secure match"},
                   {"BRK_EL", "Exception level match"}})
{
}

void DebuggerImpl::registerTraceSources(kq::ComponentTrace &registry)
{
    registry.addTraceSource(&checkTrace);
    registry.addTraceSource(&insertTrace);
}

// --- The list

std::uint32_t DebuggerImpl::add(Point point)
{
    // Ids rise in the order of adding, which checkBreakpoint() relies on to tell points that are
    // new from those that were due.
    const std::uint32_t id = nextId++;
    if (point.accesses != Execution)
        point.place.start = withoutTag(point.place.start);
    const Point &added = points.emplace(id, std::move(point)).first->second;
    if (added.accesses == Execution)
        insertTrace.fire(id, added.place.start, added.place.extent, added.place.securityStates, added.place.levels);
    else
        ++watchpoints;
    changed(added);
    return id;
}

bool DebuggerImpl::remove(std::uint32_t id)
{
    // The node is taken out but kept, as changed() still needs the point's place when the list no
    // longer has it.
    const auto node = points.extract(id);
    if (!node)
        return false;
    if (node.mapped().accesses != Execution)
        --watchpoints;
    changed(node.mapped());
    return true;
}

void DebuggerImpl::changed(const Point &point)
{
    CoreMemory &memory = *state->memory;
    if (point.accesses != Execution) {
        // Watchpoints have no range of code to invalidate; accesses have to find their way to
        // memory anew, and meet or miss the point there.
        memory.dropAllMappings();
        return;
    }
    const auto [start, extent] = std::pair(point.place.start, point.place.extent);
    // The end is clipped to the top of the address space: for a start of 0xFFFFFFFFFFFFF000 and an
    // extent of 0x2000, ~start is 0xFFF, and the sum doesn't wrap to 0.
    memory.getInstructionSide()->invalidate(CodeInvalidation::Breakpoints, start, start + std::min(extent, ~start));
    state->runFlags |= RunFlag::LookOnce;
}

bool DebuggerImpl::hasWatchpointIn(std::uint64_t address, std::uint32_t log2Size) const
{
    // Rounds down to the block: address 0x12345 with a log2Size of 12 gives 0x12000.
    const std::uint64_t size = std::uint64_t{1} << log2Size, start = withoutTag(address) & -size;
    return std::ranges::any_of(points, [&](const auto &entry) {
        return entry.second.accesses != Execution && entry.second.place.touches(start, size);
    });
}

// --- Checks

bool DebuggerImpl::matchesState(const Place &place) const
{
    // Bit masks as in the place: 1 is Non-secure, 2 is Secure, and level n is bit n.
    const std::uint8_t security = state->nonSecure ? 1 : 2;
    std::uint8_t levels = 1 << state->exceptionLevel;
    // An EL3 in AArch32 translates for Secure applications, too: they have its addresses, not those of an EL1.
    if (const CoreStateRuvel *const core = state->asCoreStateRuvel(); core && levels == 1 && !state->nonSecure && core->features.hasEL3 && !core->isEL3AArch64())
        levels = 1 << 3;
    else if (core && levels == 1 && core->isHostRegime())
        levels |= 1 << 2; // the kernel at EL2 shares its addresses with its applications
    // An empty mask admits every state. A point for one context doesn't match on a core without an
    // MMU.
    return (!place.securityStates || place.securityStates & security) && (!place.levels || place.levels & levels)
           && (!place.contextId || (state->mmu && state->mmu->matchesContextId(*place.contextId)));
}

BreakpointAnswer DebuggerImpl::checkBreakpoint(std::uint32_t id)
{
    const auto found = points.find(id);
    // A callback may have removed the point while the core was still on its way to this check.
    if (found == points.end())
        return BreakpointAnswer::GoOn;
    Point &point = found->second;
    const std::uint64_t pc = state->getCurrentPC();
    checkTrace.fire(pc, id, point.place.start, point.place.extent, point.place.securityStates, state->nonSecure != 0, point.place.levels,
                    state->exceptionLevel);
    if (point.isSoftwares)
        return matchesState(point.place) ? point.hit(id) : BreakpointAnswer::GoOn;
    // PC and instruction count together identify one visit to an instruction, so a loop that comes
    // back here makes its breakpoints due again.
    if (pc != passedPc || state->instructionCount != passedCount) {
        passHere();
        endOfDue = nextId; // who is told may set others here, which count when the core comes back
    }
    // Already reported, or added during this visit. With breakpoints 3 and 5 here and nextId 6,
    // all below 6 are due at first; after a stop firstDue is 6, and both are passed when the core
    // goes on.
    if (id < firstDue || id >= endOfDue)
        return BreakpointAnswer::GoOn;
    firstDue = id + 1;

    const std::uint32_t flagsBefore = state->runFlags; // translated code looks at these later, where it would without breakpoints
    // Starts from zero, so that any flag found afterwards was set by the callback.
    state->runFlags = 0;
    if (reportBreakpoint(id) == BreakpointAnswer::Stop) {
        // The core leaves before the checks of the other breakpoints at this instruction: they are reported now, and passed when it goes
        // on.
        const std::uint64_t size = currentInstructionSize();
        // The ids are collected first, since a callback may add or remove points, which would
        // upset a walk through the list. reportBreakpoint() looks each up again.
        std::vector<std::uint32_t> others;
        for (auto other = points.upper_bound(id); other != points.end(); ++other)
            if (other->second.accesses == Execution && !other->second.isSoftwares && other->second.place.touches(pc, size))
                others.push_back(other->first);
        for (const std::uint32_t other : others)
            reportBreakpoint(other);
        firstDue = endOfDue;
        stopCore();
    }
    const bool isAskedForMore = state->runFlags != 0;
    state->runFlags |= flagsBefore;
    // The debugger has moved the PC, so the instruction that was to follow must not be executed.
    if (state->getCurrentPC() != pc)
        return BreakpointAnswer::GoElsewhere;
    return isAskedForMore ? BreakpointAnswer::Stop : BreakpointAnswer::GoOn;
}

bool DebuggerImpl::readProgram(std::uint64_t address, void *code, std::uint32_t size, std::uint32_t unitSize) const
{
    const CoreStateRuvel *const ruvel = state->asCoreStateRuvel();
    // Each unit is turned around on its own, so that the caller gets little-endian code from
    // either kind of core. The size must be a multiple of the unit.
    const bool isBigEndian = (ruvel && ruvel->hasBigEndianCode) || state->memory->getMemoryAccess().getControls().hasBytesFromAbove;
    auto *const bytes = static_cast<std::uint8_t *>(code);
    for (std::uint32_t done = 0; done < size; done += unitSize) {
        if (state->memory->currentSpace().read(address + done, bytes + done, 1, unitSize) != unitSize)
            return false;
        if (isBigEndian)
            std::reverse(bytes + done, bytes + done + unitSize);
    }
    return true;
}

std::uint64_t DebuggerImpl::currentInstructionSize() const
{
    const bool isT32 = !state->isAArch64State() && state->getInstructionSetState() != 0;
    constexpr std::uint8_t firstOfLong = 0xE8; // the least upper byte of a halfword that begins a 32-bit instruction
    std::uint8_t halfword[2] = {};
    if (isT32)
        readProgram(state->getCurrentPC(), halfword, sizeof halfword, sizeof halfword);
    // The halfword 0xF000 begins a 4-byte instruction, as 0xF0 is at least 0xE8; 0xBF00 is one of
    // 2 bytes. Code that isn't T32 has 4 bytes.
    return !isT32 || halfword[1] >= firstOfLong ? 4 : 2;
}

// Tells the debugger of its breakpoint, unless the core is in a state that the breakpoint isn't for, or the breakpoint is still to be
// ignored.
BreakpointAnswer DebuggerImpl::reportBreakpoint(std::uint32_t id)
{
    const auto found = points.find(id);
    if (found == points.end() || !matchesState(found->second.place))
        return BreakpointAnswer::GoOn;
    Point &point = found->second;
    // Only visits in a matching state count: with 2, the third of them is told.
    if (point.ignoreCount) {
        --point.ignoreCount;
        return BreakpointAnswer::GoOn;
    }
    return tellAt(Moment::BetweenInstructions, [id, hit = point.hit] { return hit(id); }); // the debugger may remove the point meanwhile
}

void DebuggerImpl::passHere()
{
    passedPc = state->getCurrentPC();
    passedCount = state->instructionCount;
    // An empty range: no breakpoint is due at this instruction until checkBreakpoint() widens it,
    // and a call of this method alone lets the core pass them all.
    firstDue = endOfDue = 0;
}

// --- Watched accesses

bool DebuggerImpl::interruptsAccess(std::uint64_t address, std::uint32_t size, std::uint8_t accesses)
{
    if (!watchpoints || phase == Interrupted || !size) // an access of no bytes only translates the address
        return false;
    address = withoutTag(address);
    // Before version 7, big-endian cores find a byte or halfword at another address in memory than the program's, which debuggers watch.
    if (constexpr std::uint32_t word = 4; size < word && state->memory->getMemoryAccess().getControls().hasBytesFromAbove)
        address ^= word - size;
    bool isHit = false;
    // Each point is noted once for an instruction, so the second run doesn't double the hits of
    // the first.
    for (const auto &[id, point] : points)
        if (point.accesses & accesses && point.place.touches(address, size) && matchesState(point.place)
            && std::ranges::find(watchedHits, id, &WatchedHit::id) == watchedHits.end()) {
            // The unsigned difference is huge for an address below the crossing access, so one
            // comparison checks both ends. Of 4 bytes at 0x1FFE, the part at 0x2000 is 2 behind,
            // and the whole access is reported. Without a crossing access the size is 0, and
            // nothing matches.
            const bool isPart = address - crossingAccess.address < crossingAccess.size;
            watchedHits.push_back({id, {completedPc, isPart ? crossingAccess.address : address, isPart ? crossingAccess.size : size, accesses}});
            isHit = true;
        }
    if (!isHit || phase == Completing)
        return false;
    phase = Interrupted;
    return true;
}

bool DebuggerImpl::isolatesAccess(std::uint32_t size)
{
    // Interrupts an access as a hit would, but without noting one. Once the completion runs, the
    // phase is no longer Free and the access goes through.
    if (phase != Free || !size)
        return false;
    phase = Interrupted;
    return true;
}

void DebuggerImpl::accessCrossesPages(std::uint64_t address, std::uint32_t size)
{
    if (phase != Completing)
        return;
    crossingAccess = {.address = withoutTag(address), .size = size};
    // Hits noted before for a single part now get the whole access. Their data are left empty,
    // which makes endCompletion() fetch them in full.
    for (WatchedAccess &access : watchedHits | std::views::transform(&WatchedHit::access))
        if (access.address - crossingAccess.address < size)
            access = {access.pc, crossingAccess.address, size, access.accesses};
}

void DebuggerImpl::beginCompletion()
{
    phase = Completing;
    completedPc = state->getCurrentPC();
    for (WatchedAccess &access : watchedHits | std::views::transform(&WatchedHit::access)) {
        // Hits of the first run were noted before the PC of this instruction was stored.
        access.pc = completedPc;
        if (access.accesses == Read)
            fetchData(access); // now, as an atomic instruction replaces what it reads
    }
}

void DebuggerImpl::endCompletion(bool isWhole)
{
    phase = Free;
    crossingAccess = {};
    bool stops = false;
    // The list is emptied before the callbacks run, so that they find no hits of this instruction
    // in it.
    for (WatchedHit &hit : std::exchange(watchedHits, {})) {
        // Written data are in memory only now. Reads that were found during the completion have
        // none yet.
        if (hit.access.accesses & Write || hit.access.data.empty())
            fetchData(hit.access);
        toldAccess = std::move(hit.access);
        // An earlier callback may have removed this point. A stop doesn't end the loop: all hits
        // are told before the core stops.
        if (const auto found = points.find(hit.id); found != points.end())
            stops |= tellAt(isWhole ? Moment::BetweenInstructions : Moment::WithinInstruction, [id = hit.id, tell = found->second.hit] { return tell(id); }) == BreakpointAnswer::Stop;
    }
    if (stops)
        stopCore();
}

void DebuggerImpl::fetchData(WatchedAccess &access) const
{
    // One element holds 8 bytes, so an access of 12 gets 2, and the unused bytes at the end stay
    // 0.
    access.data.assign((access.size + 7) / 8, 0);
    state->memory->currentSpace().read(access.address, access.data.data(), 1, access.size);
}

// --- Exceptions

std::uint32_t DebuggerImpl::aarch32VectorNumber(std::uint32_t mode, std::uint32_t vectorOffset, bool nonSecure)
{
    constexpr std::uint32_t call = 0x08, hypervisorCall = 0x14, interrupt = 0x18;
    // The first vector that counts is at 4, and gets index 0; an offset below 4 would wrap.
    const std::uint32_t index = vectorOffset / 4 - 1;
    if (mode == HypMode)
        return HypVectors + index;
    if (mode == MonitorMode)
        return MonitorVectors + (vectorOffset < interrupt ? (vectorOffset - call) / 4 : vectorOffset == interrupt ? 4 : 3);
    // The vector at 0x14 belongs to Hyp mode and has no number here, so those behind it move down
    // by one: 0x10 is 3 and 0x18 is 4.
    return (nonSecure ? NonSecureVectors : SecureVectors) + index - (vectorOffset > hypervisorCall);
}

std::uint32_t DebuggerImpl::returnNumber(std::uint32_t mode)
{
    // The order fixes the numbers: the position in this list is added to ReturnToUser.
    constexpr std::uint32_t modes[] = {UserMode, FiqMode, IrqMode, SupervisorMode, MonitorMode, AbortMode, HypMode, UndefinedMode, SystemMode};
    const auto found = std::ranges::find(modes, mode);
    // Modes that aren't listed are those of AArch64, with the level in bits 2 and 3: mode 9 gives
    // ReturnToEL0 + 2.
    return found == std::end(modes) ? ReturnToEL0 + (mode >> 2) : ReturnToUser + static_cast<std::uint32_t>(found - modes);
}

void DebuggerImpl::catchException(std::uint32_t number, Hit hit)
{
    // An empty callback ends the catch.
    if (hit)
        exceptionCatches[number] = std::move(hit);
    else
        exceptionCatches.erase(number);
}

void DebuggerImpl::reportException(std::uint32_t number, Moment now)
{
    if (const auto found = exceptionCatches.find(number); found != exceptionCatches.end())
        if (tellAt(now, [number, hit = found->second] { return hit(number); }) == BreakpointAnswer::Stop)
            stopCore();
}
