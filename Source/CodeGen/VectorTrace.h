#pragma once

#include "CodeGen/Compiler.h"
#include "Core/State/CoreStateTran.h"

// Has translated code tell trace tools what the vector instruction that is written while the object lives does to its
// destination. Writes no code while nobody listens.
class Compiler::VectorTrace {
public:
    static constexpr std::uint32_t allBytes = 0xffff;

    // count: of vector registers, in AArch32 of D registers; what goes to an S register there is reported otherwise
    VectorTrace(Compiler &compiler, Reg first, unsigned count = 1, std::uint32_t writtenBytes = allBytes)
        : compiler(compiler)
        , first(first.number())
        , count(guest::isVector(first.id) && (compiler.isA64() || !guest::isInClass(first.id, guest::s0)) ? count : 0)
        , writtenBytes(writtenBytes)
        , tracesWrites(this->count && compiler.state.traces->isActive(compiler.isA64() ? CoreTrace::DovoQRegs : CoreTrace::DovoDRegs))
    {
        if (tracesWrites)
            compiler.code.callHost(hostRoutine<&CoreStateTran::rememberVectorRegisters>, compiler.core(), this->first, this->count);
    }
    // Of a calculation
    VectorTrace(Compiler &compiler, Reg rd, const VectorForm &form)
        : VectorTrace(compiler, rd, compiler.registersOf(form.bytesOfResult()),
                      form.shape == VectorShape::Narrow && form.upperHalf ? allBytes << 8 & allBytes : allBytes)
    {
        compiler.reportExecution(CoreTrace::SimdInstSpec);
    }
    ~VectorTrace()
    {
        if (tracesWrites)
            compiler.code.callHost(hostRoutine<&CoreStateTran::reportVectorWrites>, compiler.core(), first, count, writtenBytes);
    }
    VectorTrace(const VectorTrace &) = delete;
    VectorTrace &operator=(const VectorTrace &) = delete;

private:
    Compiler &compiler;
    const unsigned first, count;
    const std::uint32_t writtenBytes;
    const bool tracesWrites;
};
