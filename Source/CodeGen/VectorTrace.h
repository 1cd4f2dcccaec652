#pragma once

#include "CodeGen/Compiler.h"
#include "Core/State/CoreState.h"

// Reports to trace tools what a vector instruction does to its destination. The object lives while code for the instruction is written, and
// adds code to that if a tool listens.
class Compiler::VectorTrace {
public:
    static constexpr std::uint32_t allBytes = 0xffff;

    // count: the number of vector registers, in AArch32 of D registers. Writes to an S register there are reported elsewhere.
    VectorTrace(Compiler &compiler, Reg first, unsigned count = 1, std::uint32_t writtenBytes = allBytes)
        : VectorTrace(compiler, first, count, writtenBytes, compiler.isA64())
    {
    }
    // Size of a result. In AArch32, one of 16 bytes is reported as a Q register.
    struct Result {
        unsigned bytes;
    };
    VectorTrace(Compiler &compiler, Reg rd, Result result, std::uint32_t writtenBytes = allBytes)
        : VectorTrace(compiler, rd, compiler.isA64() || result.bytes < 16 ? 1 : 2, writtenBytes, compiler.isA64() || result.bytes == 16)
    {
    }
    // For a calculation, whose form tells what it writes
    VectorTrace(Compiler &compiler, Reg rd, const VectorForm &form)
        : VectorTrace(compiler, rd, Result{form.bytesOfResult()},
                      form.shape == VectorShape::Narrow && form.upperHalf ? allBytes << 8 & allBytes : allBytes)
    {
        compiler.reportExecution(CoreTrace::SimdInstSpec);
    }
    ~VectorTrace()
    {
        if (tracesWrites)
            compiler.callCore(isQuad ? hostRoutine<&CoreState::reportQuadWrites> : hostRoutine<&CoreState::reportDoubleWrites>, first, count, writtenBytes);
    }
    // Stores an element as the whole destination, without reporting it a second time.
    void storeElement(Reg to, HostRegister from) const { count ? compiler.placeElementValue(to, from) : compiler.storeElementValue(to, from); }
    VectorTrace(const VectorTrace &) = delete;
    VectorTrace &operator=(const VectorTrace &) = delete;

private:
    VectorTrace(Compiler &compiler, Reg first, unsigned count, std::uint32_t writtenBytes, bool isQuad)
        : compiler(compiler)
        , first(first.number())
        , count(guest::isVector(first.id) && (compiler.isA64() || !guest::isInClass(first.id, guest::s0)) ? count : 0)
        , writtenBytes(writtenBytes)
        , isQuad(isQuad)
        , tracesWrites(this->count && compiler.state.traces->isActive(isQuad ? CoreTrace::DovoQRegs : CoreTrace::DovoDRegs))
    {
        if (tracesWrites)
            compiler.callCore(hostRoutine<&CoreState::rememberVectorRegisters>, this->first, this->count);
    }

    Compiler &compiler;
    const unsigned first, count;
    const std::uint32_t writtenBytes;
    const bool isQuad, tracesWrites;
};
