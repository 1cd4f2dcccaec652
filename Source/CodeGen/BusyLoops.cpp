#include "CodeGen/BusyLoops.h"

#include "Core/State/CoreState.h"
#include "HostCode/CodeGen.h"
#include "Translator/TranslationHolder.h"

#include <algorithm>
#include <utility>

// Counts how often A64 loops branch back, and chooses those that are worth a translation as a whole: loops that are repeated often before
// they are left.

using namespace x64;

// After a thousand branches back, a loop is watched for a hundred more, during which its entries are counted. Then it is judged by them.
static constexpr std::int32_t looksAfter = 1000, watched = 100;

BusyLoops::BusyLoops(CoreState &state, AccessCode &accessCode, LoopTranslator::FindInstruction findInstruction)
    : state(state)
    , translator(state, accessCode, std::move(findInstruction))
{
}

void BusyLoops::writeStub(CodeGen &code, const std::uint8_t *leave, const LoopTranslator::Ways &newWays)
{
    ways = newWays;
    stub = code.startRoutine();
    code.mov(variable(&found.isNew), 1);
    code.mov(variable(&found.begin), rax);
    code.mov(variable(&found.end), r8);
    code.mov(variable(&found.straightFrom), rcx);
    code.mov(variable(&found.branch), r9);
    code.mov(variable(&found.count), edx);
    code.jump(leave);
}

void BusyLoops::writeCount(CodeGen &code, std::uint64_t begin, std::uint64_t end, std::uint8_t *branch, CGLabel &goOn)
{
    Count &count = counts[nextCount % counts.size()];
    std::int32_t &branchesLeft = left[nextCount++ % left.size()];
    count = {};
    branchesLeft = looksAfter;
    CGLabel sameRun;
    code.sub(variable(&branchesLeft), 1);
    code.jump(HostCondition::GreaterOrEqual, goOn);
    code.mov(rax, variable(&count.lastBudget));
    code.mov(variable(&count.lastBudget), tickBudget);
    code.sub(rax, tickBudget);
    code.cmp(rax, static_cast<std::int32_t>((end - begin) / 4 + 1));
    code.jump(HostCondition::LessOrEqual, sameRun); // a budget that a new turn has renewed counts as the same run: the first turns are short
    code.add(variable(&count.entries), 1);
    code.bind(sameRun);
    code.cmp(variable(&branchesLeft), -watched);
    code.jump(HostCondition::Greater, goOn);
    state.emitLoadCodeAddress(code, guestPc, begin, end);
    code.mov(rax, begin);
    code.mov(r8, end);
    code.mov(rcx, straightFrom);
    code.mov(r9, branch);
    code.mov(edx, nextCount - 1);
    code.jump(stub);
}

std::optional<BusyLoops::Loop> BusyLoops::take()
{
    if (!std::exchange(found.isNew, false))
        return {};
    return Loop{found.begin, found.end};
}

OpEmitter &BusyLoops::begin()
{
    translator.begin();
    return translator;
}

std::vector<std::uint64_t> BusyLoops::exits()
{
    // Entering and leaving a translated loop takes time: each entry must execute so many instructions on average.
    constexpr std::int32_t leastInstructions = 60;
    const std::int32_t length = static_cast<std::int32_t>(found.end - found.begin) / 4 + 1;
    isWorthIt = watched / std::max(counts[found.count % counts.size()].entries, 1) * length >= leastInstructions && translator.isComplete();
    return isWorthIt ? translator.exits() : std::vector<std::uint64_t>{};
}

void BusyLoops::translate(TranslationHolder &holder)
{
    std::uint8_t *const branch = found.branch;
    Count &count = counts[found.count % counts.size()];
    // A loop that is left too often is counted and judged again: after twice as many branches each time, unless the last judgement was long
    // ago.
    constexpr std::int32_t mostDoublings = 12;
    constexpr std::uint64_t longAgo = 10'000'000;
    const std::int32_t looks = state.instructionCount - count.lastLook > longAgo ? 1 : std::min(count.looks + 1, mostDoublings);
    count = {.looks = looks, .lastLook = state.instructionCount};
    left[found.count % left.size()] = looksAfter << looks;
    CGLabel::redirect(branch, isWorthIt ? translator.write(holder, ways, branch, found.straightFrom) : holder.entryFor(found.begin));
}
