#include "CodeGen/Compiler.h"

#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/StateRuvel/MemoryBlocks.h"

#include <algorithm>
#include <bit>

// Instructions that copy and set blocks of memory (FEAT_MOPS). The core's unit MemoryBlocks executes them.

using namespace x64;

namespace {

void QUORIN_HOST_CALL raiseBlockException(CoreStateRuvel *core, std::uint32_t outcome)
{
    constexpr std::uint32_t size = 4, longInstruction = 1u << 25;
    if (outcome == MemoryBlocks::Faulted)
        return core->raiseDataAbort(size, longInstruction);
    const bool toEL2 = core->isBelowEnabledEL2() && (core->exceptionLevel == 0 ? core->isTgeSet() : hasBit(core->getHcrxInEffect(), Hcrx::MCE2));
    core->raiseTrapToLevel(toEL2 ? 2 : std::max<std::uint32_t>(core->exceptionLevel, 1), outcome);
}

} // namespace

void Compiler::memoryCopySetCheck()
{
    CGLabel refused;
    callUnit(hostRoutine<&MemoryBlocks::areAllowed>, ruvel().find<MemoryBlocks>());
    code.test(ecx, ecx);
    code.jump(HostCondition::Zero, refused);
    cold.bind(refused);
    raise(cold, hostRoutine<&CoreState::raiseUndefinedInstruction>, currentSize);
}

void Compiler::accessMemoryBlock(MemoryBlockInstruction instruction, std::uint32_t syndrome)
{
    const auto routine = instruction.isCopy ? hostRoutine<&MemoryBlocks::copy> : hostRoutine<&MemoryBlocks::set>;
    CGLabel failed;
    if (instruction.isCopy)
        announceAccess(false);
    announceAccess(true);
    callUnit(routine, ruvel().find<MemoryBlocks>(), std::bit_cast<std::uint64_t>(instruction), syndrome);
    code.cmp(ecx, MemoryBlocks::Done);
    code.jump(HostCondition::NotEqual, failed);
    cold.bind(failed);
    raise(cold, &raiseBlockException, ecx);
}
