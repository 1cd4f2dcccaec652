#include "CodeGen/Compiler.h"

#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/MemoryBlockInstruction.h"

#include <bit>

// Copies and sets of blocks of memory. The core state makes them.

using namespace x64;

void Compiler::memoryCopySetCheck()
{
    CGLabel refused;
    callCore(hostRoutine<&CoreStateRuvel::isMemoryBlockAllowed>);
    code.test(ecx, ecx);
    code.jump(HostCondition::Zero, refused);
    cold.bind(refused);
    raise(cold, hostRoutine<&CoreStateTran::raiseUndefinedInstruction>, currentSize);
}

void Compiler::accessMemoryBlock(MemoryBlockInstruction instruction, std::uint32_t syndrome)
{
    const auto routine = instruction.isCopy ? hostRoutine<&CoreStateRuvel::copyMemory> : hostRoutine<&CoreStateRuvel::setMemory>;
    CGLabel failed;
    callCore(routine, std::bit_cast<std::uint64_t>(instruction), syndrome);
    code.test(ecx, ecx);
    code.jump(HostCondition::Zero, failed);
    cold.bind(failed);
    raise(cold, hostRoutine<&CoreStateRuvel::raiseMemoryBlockException>);
}
