#include "CodeGen/Compiler.h"

#include "Core/State/CoreState.h"
#include "Core/State/MemoryBlockInstruction.h"

#include <bit>

// Copies and sets of blocks of memory. The core state makes them.

using namespace x64;
using Block = MemoryBlockInstruction;

static std::uint8_t number(Reg reg)
{
    return static_cast<std::uint8_t>(reg.number());
}

void Compiler::memoryCopySetCheck()
{
    CGLabel refused;
    callCore(hostRoutine<&CoreStateTran::isMemoryBlockAllowed>);
    code.test(ecx, ecx);
    code.jump(HostCondition::Zero, refused);
    cold.bind(refused);
    raise(cold, hostRoutine<&CoreStateTran::raiseUndefinedInstruction>, currentSize);
}

void Compiler::accessMemoryBlock(const Block &instruction, std::uint32_t syndrome)
{
    const auto routine = instruction.isCopy ? hostRoutine<&CoreStateTran::copyMemory> : hostRoutine<&CoreStateTran::setMemory>;
    CGLabel failed;
    callCore(routine, std::bit_cast<std::uint64_t>(instruction), syndrome);
    code.test(ecx, ecx);
    code.jump(HostCondition::Zero, failed);
    cold.bind(failed);
    raise(cold, hostRoutine<&CoreStateTran::raiseMemoryBlockException>);
}

void Compiler::memoryCopySetPrologueA(Reg rd, Reg rn, Reg rs, bool writeUnprivileged, bool readUnprivileged, bool, bool)
{
    accessMemoryBlock({number(rd), number(rn), number(rs), Block::Prologue, false, writeUnprivileged, readUnprivileged, true}, 0);
}

void Compiler::memoryCopySetMainA(Reg rd, Reg rn, Reg rs, bool writeUnprivileged, bool readUnprivileged, bool, bool, std::uint32_t syndrome)
{
    accessMemoryBlock({number(rd), number(rn), number(rs), Block::Main, false, writeUnprivileged, readUnprivileged, true}, syndrome);
}

void Compiler::memoryCopySetEpilogueA(Reg rd, Reg rn, Reg rs, bool writeUnprivileged, bool readUnprivileged, bool, bool, std::uint32_t syndrome)
{
    accessMemoryBlock({number(rd), number(rn), number(rs), Block::Epilogue, false, writeUnprivileged, readUnprivileged, true}, syndrome);
}

void Compiler::memoryCopySetPrologueB(Reg rd, Reg rn, Reg rs, bool writeUnprivileged, bool readUnprivileged, bool, bool)
{
    accessMemoryBlock({number(rd), number(rn), number(rs), Block::Prologue, true, writeUnprivileged, readUnprivileged, true}, 0);
}

void Compiler::memoryCopySetMainB(Reg rd, Reg rn, Reg rs, bool writeUnprivileged, bool readUnprivileged, bool, bool, std::uint32_t syndrome)
{
    accessMemoryBlock({number(rd), number(rn), number(rs), Block::Main, true, writeUnprivileged, readUnprivileged, true}, syndrome);
}

void Compiler::memoryCopySetEpilogueB(Reg rd, Reg rn, Reg rs, bool writeUnprivileged, bool readUnprivileged, bool, bool, std::uint32_t syndrome)
{
    accessMemoryBlock({number(rd), number(rn), number(rs), Block::Epilogue, true, writeUnprivileged, readUnprivileged, true}, syndrome);
}

void Compiler::memorySetPrologue(Reg rd, Reg rn, Reg rs, bool unprivileged, bool)
{
    accessMemoryBlock({number(rd), number(rn), number(rs), Block::Prologue, false, unprivileged, false, false}, 0);
}

void Compiler::memorySetMain(Reg rd, Reg rn, Reg rs, bool unprivileged, bool, std::uint32_t syndrome)
{
    accessMemoryBlock({number(rd), number(rn), number(rs), Block::Main, false, unprivileged, false, false}, syndrome);
}

void Compiler::memorySetEpilogue(Reg rd, Reg rn, Reg rs, bool unprivileged, bool, std::uint32_t syndrome)
{
    accessMemoryBlock({number(rd), number(rn), number(rs), Block::Epilogue, false, unprivileged, false, false}, syndrome);
}

void Compiler::memorySetTaggedPrologue(Reg rd, Reg rn, Reg rs, bool unprivileged, bool)
{
    accessMemoryBlock({number(rd), number(rn), number(rs), Block::Prologue, true, unprivileged, false, false}, 0);
}

void Compiler::memorySetTaggedMain(Reg rd, Reg rn, Reg rs, bool unprivileged, bool, std::uint32_t syndrome)
{
    accessMemoryBlock({number(rd), number(rn), number(rs), Block::Main, true, unprivileged, false, false}, syndrome);
}

void Compiler::memorySetTaggedEpilogue(Reg rd, Reg rn, Reg rs, bool unprivileged, bool, std::uint32_t syndrome)
{
    accessMemoryBlock({number(rd), number(rn), number(rs), Block::Epilogue, true, unprivileged, false, false}, syndrome);
}
