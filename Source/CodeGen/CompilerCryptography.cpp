#include "CodeGen/VectorTrace.h"

#include "Features/CoreFeatures.h"

// Cryptographic instructions, which a plug-in computes. Without one they are UNDEFINED.

using namespace x64;

// Calls a routine of the plug-in. Its first argument is a copy of the destination, which may be a source too, and is replaced by the
// result.
void Compiler::callCrypto(const void *routine, Reg rd, std::initializer_list<HostArgument> arguments)
{
    if (!routine)
        return undefinedInstruction();
    const VectorTrace trace(*this, rd, VectorTrace::Result{16});
    reportExecution(CoreTrace::CryptoSpec);
    const HostMemory copy = variable(state.transferBuffer);
    code.movdqu(xmm0, element(rd, 16));
    code.movdqu(copy, xmm0);
    emitHostCall(code, routine, arguments);
    code.movdqu(xmm0, copy);
    code.movdqu(element(rd, 16), xmm0);
}

#define CALL(name, ...) \
    callCrypto(reinterpret_cast<const void *>(state.features.cryptoRoutines.name), rd, {state.transferBuffer, __VA_ARGS__})

void Compiler::cryptoOneSource(std::uint32_t instruction, Reg rd, Reg rn)
{
    CALL(oneSource, vectorAddress(rn), instruction);
}

void Compiler::cryptoOneSourceAlt(std::uint32_t instruction, Reg rd, Reg rn)
{
    CALL(oneSourceAlt, vectorAddress(rn), instruction);
}

void Compiler::cryptoTwoSource(Reg rd, Reg rn, Reg rm, bool upperHalf)
{
    const unsigned offset = upperHalf ? 8 : 0;
    CALL(twoSource, vectorAddress(rn) + offset, vectorAddress(rm) + offset);
}

void Compiler::cryptoTwoSourceImmediate(std::uint32_t instruction, Reg rd, Reg rn, Reg rm)
{
    CALL(twoSourceImmediate, vectorAddress(rn), vectorAddress(rm), instruction);
}

void Compiler::cryptoTwoSourceTwoImmediates(std::uint32_t instruction, Reg rd, Reg rn, Reg rm, std::uint32_t immediate)
{
    CALL(twoSourceTwoImmediates, vectorAddress(rn), vectorAddress(rm), instruction, immediate);
}

void Compiler::cryptoThreeSource(std::uint32_t instruction, Reg rd, Reg rn, Reg rm, Reg ra)
{
    CALL(threeSource, vectorAddress(rn), vectorAddress(rm), vectorAddress(ra), instruction);
}
