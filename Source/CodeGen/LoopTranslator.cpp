#include "CodeGen/LoopTranslator.h"

#include "Core/State/CoreState.h"
#include "Core/State/PinnedRegisters.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Translator/DecodedInst.h"
#include "Translator/TranslationHolder.h"

#include <algorithm>
#include <bit>
#include <cstring>

using namespace x64;

// Translates a loop as a whole: finds out what registers and flags it uses before code is written, and writes the ways in and out. The code
// of each instruction is written in LoopInstructions.cpp.

namespace {

constexpr std::uint64_t stackPointer = 1u << 31;
constexpr HostRegister memoryBase = r11; // the host address of the memory that the first load or store is expected to access

template <class Visit>
void forEachBit(std::uint64_t bits, Visit &&visit)
{
    for (; bits; bits &= bits - 1)
        visit(static_cast<unsigned>(std::countr_zero(bits)));
}

} // namespace

LoopTranslator::LoopTranslator(CoreState &state, AccessCode &accessCode, FindInstruction findInstruction)
    : state(state)
    , accessCode(accessCode)
    , findInstruction(std::move(findInstruction))
    , code(state.getHotRegisterBlock(64).base)
    , cold(state.getHotRegisterBlock(64).base)
{
}

std::uint64_t LoopTranslator::bitOf(Reg reg)
{
    if (reg.id == guest::zero)
        return 0;
    if (guest::isStackPointer(reg.id))
        return stackPointer;
    return std::uint64_t{1} << (guest::isVector(reg.id) ? 32 + reg.number() : reg.number());
}

Reg LoopTranslator::regOf(unsigned bit)
{
    return {bit >= 32 ? guest::v0 + (bit - 32) : bit == 31 ? guest::sp : guest::x0 + bit};
}

// --- Recording

void LoopTranslator::begin()
{
    steps.clear();
    isPossible = true; // an instruction that isn't supported doesn't change this: ordinary code may execute it
    fpAccess = 0;
    condition.reset();
    usesStackPointer = false;
    firstWindow.reset();
}

void LoopTranslator::unsupportedOperation(const char *)
{
    steps.back().alwaysLeaves = true;
}

void LoopTranslator::startInstruction(std::uint64_t address, InstCompileMode mode, std::uint32_t, std::uint32_t, std::uint32_t, BranchTargetValidity)
{
    isPossible &= mode == InstCompileMode::EntryPoint;
    steps.emplace_back().address = address;
}

LoopTranslator::Step &LoopTranslator::record(std::uint64_t reads, std::uint64_t writes, std::function<void(CodeGen &)> write)
{
    Step &step = steps.back();
    if (step.write)
        unsupportedOperation("second operation");
    step.write = std::move(write);
    step.reads = reads;
    step.writes = writes;
    if (writes & stackPointer)
        unsupportedOperation("moved stack");
    usesStackPointer |= (reads & stackPointer) != 0;
    return step;
}

// Whether the loop can be translated. Instructions that aren't supported are left to ordinary code, but only if a branch in the loop can
// skip them.
bool LoopTranslator::isComplete()
{
    const auto isMissed = [&](const Step &step) { return step.alwaysLeaves && !isAvoidable(static_cast<std::size_t>(&step - steps.data())); };
    if (!isPossible || std::ranges::any_of(steps, isMissed))
        return false;
    chooseWindows(); // comes second, as it takes longer
    for (std::size_t i = 0; i < steps.size(); ++i) {
        Step &step = steps[i];
        if (!step.alwaysLeaves)
            continue;
        if (!isAvoidable(i))
            return false;
        step = {.address = step.address, .write = {}, .mayLeave = true, .alwaysLeaves = true};
    }
    return steps.back().target == steps.front().address;
}

// A load or store that hasn't accessed memory yet is expected to go where another one of the loop does, preferably one with the same
// register.
void LoopTranslator::chooseWindows()
{
    for (Step &step : steps) {
        if (!step.accessedBytes || step.alwaysLeaves)
            continue;
        const auto findAsIn = [&](const Step &other) {
            step.window = other.accessedBytes ? accessCode.findWindow(other.address, !step.isStore, step.accessedBytes) : std::nullopt;
            return step.window.has_value();
        };
        const auto findByRegister = [&](const Step &other) { return other.reads & step.reads && findAsIn(other); };
        step.alwaysLeaves = !findAsIn(step) && std::ranges::none_of(steps, findByRegister) && std::ranges::none_of(steps, findAsIn);
        if (!firstWindow)
            firstWindow = step.window;
    }
}

bool LoopTranslator::isAvoidable(std::size_t step) const
{
    return std::any_of(steps.begin(), steps.begin() + step, [&](const Step &before) {
        return before.target && contains(*before.target) && *before.target > steps[step].address;
    });
}

std::vector<std::uint64_t> LoopTranslator::exits() const
{
    std::vector<std::uint64_t> found{steps.back().address + 4};
    for (const Step &step : steps)
        if (step.target && !contains(*step.target))
            found.push_back(*step.target);
    return found;
}

// --- Analysis

template <class Visit>
void LoopTranslator::forEachNext(std::size_t step, Visit &&visit) const
{
    const Step &from = steps[step];
    if (from.alwaysLeaves)
        return;
    if (from.target && contains(*from.target))
        visit(indexOf(*from.target));
    if ((!from.target || from.isConditional) && step + 1 < steps.size())
        visit(step + 1);
}

void LoopTranslator::followFlags(const FlagState &atEntry)
{
    const auto store = [&](const FlagState &flags) {
        if (flags.setter >= 0)
            steps[flags.setter].storesFlags = true;
    };
    flagsAt.assign(steps.size(), {});
    flagsAt[0] = atEntry;
    for (bool changes = true; std::exchange(changes, false);) {
        for (std::size_t i = 0; i < steps.size(); ++i) {
            const Step &step = steps[i];
            FlagState behind = flagsAt[i];
            if (step.flags)
                behind = {static_cast<int>(i), bool(step.setFlagsAgain)};
            else if (behind.setter >= 0 && step.writes & steps[behind.setter].neededAgain)
                behind.canSetAgain = false;
            forEachNext(i, [&](std::size_t next) {
                FlagState joined = flagsAt[next];
                if (behind.setter == FlagState::unknown || behind == joined)
                    return;
                if (joined.setter == FlagState::unknown) {
                    joined = behind;
                } else if (joined.setter == behind.setter) {
                    joined.canSetAgain &= behind.canSetAgain;
                } else { // paths with different setters meet: the flags must be in the core state
                    store(joined);
                    store(behind);
                    joined = {FlagState::stored};
                }
                changes |= joined != flagsAt[next];
                flagsAt[next] = joined;
            });
        }
    }
    for (std::size_t i = 0; i < steps.size(); ++i)
        if (!flagsAt[i].canSetAgain && (steps[i].readsFlags || steps[i].mayLeave || steps[i].target))
            store(flagsAt[i]);
}

void LoopTranslator::followBytes(const Bytes &atEntry)
{
    bytesAt.assign(steps.size(), {});
    bytesAt[0] = atEntry;
    for (bool changes = true; std::exchange(changes, false);) {
        for (std::size_t i = 0; i < steps.size(); ++i) {
            Bytes behind = bytesAt[i];
            forEachBit(steps[i].writes & vectors, [&](unsigned bit) { behind[bit - 32] = steps[i].bytes; });
            forEachNext(i, [&](std::size_t next) {
                for (unsigned v = 0; v < behind.size(); ++v) {
                    changes |= behind[v] > bytesAt[next][v];
                    bytesAt[next][v] = std::max(bytesAt[next][v], behind[v]);
                }
            });
        }
    }
}

// Finds out at which steps vector registers have zeros above a scalar. Where the loop needs these zeros in a register that may come from
// outside, the entry checks for them.
void LoopTranslator::followBytes()
{
    bytesNeeded.fill(16);
    followBytes(bytesNeeded);
    Bytes needed = bytesNeeded;
    for (std::size_t i = 0; i < steps.size(); ++i)
        forEachBit(steps[i].scalars, [&](unsigned bit) {
            if (bytesAt[i][bit - 32] > steps[i].bytes)
                needed[bit - 32] = std::min(needed[bit - 32], steps[i].bytes);
        });
    if (needed == bytesNeeded)
        return;
    followBytes(needed);
    bytesNeeded = bytesAt[0];
}

void LoopTranslator::chooseRegisters()
{
    std::array<std::uint32_t, 64> uses{};
    written = 0;
    std::uint32_t weight = 1;
    for (const Step &step : steps) {
        forEachBit(step.reads, [&](unsigned bit) { uses[bit] += weight; });
        forEachBit(step.writes, [&](unsigned bit) { uses[bit] += weight; });
        written |= step.writes;
    }
    // Inner loops count more.
    for (const Step &end : steps) {
        if (!end.target || !contains(*end.target) || *end.target > end.address || *end.target == steps.front().address)
            continue;
        for (std::size_t i = indexOf(*end.target); i <= indexOf(end.address); ++i)
            forEachBit(steps[i].reads | steps[i].writes, [&](unsigned bit) { uses[bit] += 4; });
    }

    hosts.fill(inState);
    std::vector<std::uint8_t> free{8, 9, 12};
    const auto isNear = [&](const std::uint64_t *word) { return code.isNearBase(reinterpret_cast<std::int64_t>(word)); };
    if (std::ranges::all_of(steps, [&](const Step &step) { return !step.window || (isNear(step.window->length) && isNear(step.window->begin)); }))
        free.push_back(10);
    if (!firstWindow)
        free.push_back(memoryBase.number);
    for (const PinnedRegister &pinned : pinnedRegisters) {
        if (uses[pinned.number])
            hosts[pinned.number] = pinned.host.number;
        else
            free.push_back(pinned.host.number);
        uses[pinned.number] = 0;
    }
    const auto give = [&](unsigned firstBit, std::uint8_t host) {
        const auto most = std::max_element(uses.begin() + firstBit, uses.begin() + firstBit + 32);
        if (*most)
            hosts[most - uses.begin()] = host;
        *most = 0;
    };
    for (const std::uint8_t host : free)
        give(0, host);
    for (std::uint8_t host = 2; host <= 13; ++host)
        give(32, host);
}

// Whether the loop only waits until another core or device changes memory: each iteration does what the one before did.
bool LoopTranslator::onlyWaits() const
{
    std::uint64_t changed = 0, renewed = 0;
    bool changesFlags = false, renewsFlags = false;
    for (const Step &step : steps) {
        changed |= step.writes;
        changesFlags |= step.flags != Step::None;
    }
    for (const Step &step : steps) {
        const bool isInnerBranch = step.target && contains(*step.target) && &step != &steps.back();
        if (step.isStore || step.alwaysLeaves || isInnerBranch || step.reads & changed & ~renewed || (step.readsFlags && changesFlags && !renewsFlags))
            return false;
        renewed |= step.writes;
        renewsFlags |= step.flags != Step::None;
    }
    return !(changed & vectors);
}

// --- Code

const std::uint8_t *LoopTranslator::write(TranslationHolder &newHolder, const Ways &newWays, std::uint8_t *branch, std::uint64_t straightFrom)
{
    holder = &newHolder;
    ways = newWays;
    followFlags({});
    // The flags at the entry may be from before the loop, or ordinary code may come to its branch without having executed the step that
    // sets them. Then the loop expects them in the core state.
    if (const int setter = flagsAt[0].setter; setter < 0 || steps[setter].address < straightFrom)
        followFlags({FlagState::stored});
    followBytes();
    chooseRegisters();
    labels.clear();
    for (const Step &step : steps)
        if (step.target && contains(*step.target))
            labels[*step.target];
    interrupted = unusual = {};
    flagsEnd = nullptr;

    code.open(newHolder, StreamAllocator::Main);
    cold.open(newHolder, StreamAllocator::OutOfLine);
    code.startRoutine();
    for (current = 0; current < steps.size(); ++current)
        writeStep();
    current = steps.size() - 1;
    leaveTo(code, steps.back().address + 4);
    const std::uint8_t *const entry = writeEntry();
    writeWaysOut(branch);
    code.close();
    cold.close();
    return entry;
}

void LoopTranslator::writeStep()
{
    const Step &step = steps[current];
    if (const auto label = labels.find(step.address); label != labels.end()) {
        code.bind(label->second);
        flagsEnd = nullptr;
    }
    const std::int32_t debt = code.debt();
    hadFlags = flagsEnd && code.cursor() == flagsEnd;
    exit = {};
    isLeft = keepsFlags = false;
    if (step.alwaysLeaves) {
        code.owe(-debt); // the exit pays
        code.jump(exit);
        isLeft = true;
    } else if (step.write) {
        step.write(code);
    }
    if (step.storesFlagsItself) {
        flagsEnd = nullptr;
    } else if (step.flags) {
        flagsInHost = step.flags;
        if (step.storesFlags)
            storeFlags(code, step.flags);
        flagsEnd = code.cursor();
    } else if (keepsFlags) {
        flagsEnd = code.cursor();
    }
    if (!step.target && !step.alwaysLeaves)
        code.owe(1);
    if (!isLeft)
        return;
    cold.bind(exit);
    cold.owe(debt);
    restoreFlags(cold);
    loadAddress(cold, rdx, step.address);
    cold.jump(unusual);
}

void LoopTranslator::leaveIf(HostCondition condition)
{
    code.jumpOwing(condition, exit);
    isLeft = true;
}

// Stores the host's flags as the guest's in the core state. Afterwards the host has them as a subtraction leaves them.
void LoopTranslator::storeFlags(CodeGen &to, Step::Flags flags)
{
    if (flags == Step::OfDifference)
        state.emitStoreNZCVSub(to);
    else
        state.emitStoreNZCVAdd(to);
    if (&to == &code)
        flagsInHost = Step::OfDifference;
}

// Puts the guest's flags from before the current step into the core state, unless they are there already.
void LoopTranslator::restoreFlags(CodeGen &to)
{
    const FlagState &known = flagsAt[current];
    if (known.setter < 0 || steps[known.setter].storesFlags)
        return;
    steps[known.setter].setFlagsAgain(to);
    storeFlags(to, steps[known.setter].flags);
}

void LoopTranslator::jumpBack(std::uint64_t target)
{
    CGLabel late;
    state.emitCompareTime(code);
    if (state.hasCompanions && onlyWaits()) {
        code.jump(HostCondition::LessOrEqual, late);
        spendRestOfTurn();
    } else {
        code.jump(HostCondition::Greater, labels[target]);
    }
    code.jump(late);
    cold.bind(late);
    restoreFlags(cold);
    loadAddress(cold, rdx, target);
    cold.jump(interrupted);
}

// Ends the turn at once in a loop that only waits: nothing else runs before, so the core is charged for as many whole iterations as fill
// the rest of the turn.
void LoopTranslator::spendRestOfTurn()
{
    code.mov(rax, tickBudget);
    code.mov(ecx, static_cast<std::uint32_t>(steps.size()));
    code.add(rax, rcx);
    code.sub(rax, 1);
    code.xor_(edx, edx);
    code.div(rcx);
    code.imul(rax, rcx);
    code.sub(tickBudget, rax);
}

void LoopTranslator::loadAddress(CodeGen &to, HostRegister r, std::uint64_t address)
{
    state.emitLoadCodeAddress(to, r, address, steps.front().address);
}

void LoopTranslator::leaveTo(CodeGen &to, std::uint64_t target)
{
    restoreFlags(to);
    giveBack(to);
    const std::uint8_t *const entry = holder->entryFor(target);
    if (entry && target > steps[current].address) // branches back must check the time
        return to.jump(entry);
    loadAddress(to, guestPc, target);
    to.jump(ways.proceed);
}

// Puts the guest registers where ordinary code expects them: in their pinned host registers or in the core state. Changes neither rdx nor
// the flags.
void LoopTranslator::giveBack(CodeGen &to)
{
    const auto isAtHome = [&](unsigned bit) { return bit < pinnedHosts.size() && hosts[bit] == pinnedHosts[bit]; };
    forEachBit(written, [&](unsigned bit) {
        if (hosts[bit] == inState || isAtHome(bit))
            return;
        if (bit >= 32)
            to.movdqu(placeOf(regOf(bit), 16), HostVector{hosts[bit]});
        else
            to.mov(placeOf(regOf(bit), 8), HostRegister{hosts[bit], 8});
    });
    for (const PinnedRegister &pinned : pinnedRegisters)
        if (isDisplaced(pinned))
            to.mov(pinned.host, placeOf(regOf(pinned.number), 8));
    to.mov(r10, variable(&state.directPages));
}

// Whether the loop keeps another guest register in this one's pinned host register
bool LoopTranslator::isDisplaced(const PinnedRegister &pinned) const
{
    return hosts[pinned.number] == inState && std::find(hosts.begin(), hosts.begin() + 32, pinned.host.number) != hosts.begin() + 32;
}

// Refuses the entry if there is anything but zeros above a scalar that the loop reads.
void LoopTranslator::checkUpperParts(CGLabel &denied)
{
    bool isFirst = true;
    for (unsigned v = 0; v < bytesNeeded.size(); ++v) {
        for (unsigned at = bytesNeeded[v]; at < 16; at = 8) {
            HostMemory part = placeOf(regOf(32 + v), at == 4 ? 4 : 8);
            part.displacement += at;
            if (at == 8 && isFirst)
                cold.mov(rax, part);
            else if (at == 8)
                cold.or_(rax, part);
            if (at == 4) {
                cold.cmp(part, 0);
                cold.jump(HostCondition::NotEqual, denied);
            } else {
                isFirst = false;
                break;
            }
        }
    }
    if (isFirst)
        return;
    cold.test(rax, rax);
    cold.jump(HostCondition::NotZero, denied);
}

const std::uint8_t *LoopTranslator::writeEntry()
{
    CGLabel denied;
    denied.bind(holder->entryFor(steps.front().address));
    const std::uint8_t *const entry = cold.startRoutine();
    if (fpAccess) {
        cold.test(variable(&state.fpAccessTrapWord), fpAccess);
        cold.jump(HostCondition::NotZero, denied);
    }
    if (usesStackPointer) {
        static_assert(pinnedHosts[31] != notPinned);
        cold.test(variable(&state.asCoreStateRuvel()->here.stackAlignmentMask), HostRegister{pinnedHosts[31], 4});
        cold.jump(HostCondition::NotZero, denied);
    }
    if (const std::uint64_t *const reservation = accessCode.reservationThatStoresEnd()) {
        cold.cmp(variable(reservation), -1);
        cold.mov(r10, variable(&state.directPages)); // the comparison may have used r10 to reach the reservation
        cold.jump(HostCondition::NotEqual, denied);
    }
    checkUpperParts(denied);

    // Registers that lose their host register to others are stored first.
    for (const PinnedRegister &pinned : pinnedRegisters)
        if (isDisplaced(pinned))
            cold.mov(placeOf(regOf(pinned.number), 8), pinned.host);
    for (unsigned bit = 0; bit < hosts.size(); ++bit) {
        if (hosts[bit] == inState || (bit < pinnedHosts.size() && hosts[bit] == pinnedHosts[bit]))
            continue;
        if (bit >= 32)
            cold.movdqu(HostVector{hosts[bit]}, placeOf(regOf(bit), 16));
        else
            cold.mov(HostRegister{hosts[bit], 8}, placeOf(regOf(bit), 8));
    }
    if (firstWindow)
        cold.mov(memoryBase, firstWindow->first + firstWindow->distance);
    cold.jump(labels[steps.front().address]);
    return entry;
}

void LoopTranslator::writeWaysOut(std::uint8_t *branch)
{
    cold.startRoutine();
    cold.bind(interrupted);
    giveBack(cold);
    cold.mov(guestPc, rdx);
    cold.jump(ways.proceed);

    // A loop that is left too often, each time soon after the last, loses its translation: the branch of ordinary code gets back its old
    // target.
    constexpr std::int32_t soon = 512, allowed = 64;
    std::int32_t distanceBefore;
    std::memcpy(&distanceBefore, branch, sizeof distanceBefore);
    Credit &credit = credits[nextCredit++ % credits.size()];
    credit.left = allowed;
    CGLabel goOn;
    cold.bind(unusual);
    giveBack(cold);
    cold.mov(guestPc, rdx);
    cold.mov(rax, variable(&credit.lastBudget));
    cold.mov(variable(&credit.lastBudget), tickBudget);
    cold.sub(rax, tickBudget);
    cold.cmp(rax, soon);
    cold.jump(HostCondition::Above, goOn);
    cold.sub(variable(&credit.left), 1);
    cold.jump(HostCondition::NotNegative, goOn);
    cold.mov(r8, branch);
    cold.mov(memory(r8).as(4), distanceBefore);
    cold.bind(goOn);
    cold.jump(ways.goOnStraight);
}
