#pragma once

#include "CodeGen/Compiler.h"
#include "Core/StateRuvel/CoreAR.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Memory/DataSide/AccessCode.h"
#include "Translator/TranslationHolder.h"

#include <cstring>
#include <functional>
#include <vector>

// 256 bytes of guest memory. Translated code calls a C++ function for each access. Other addresses cause an abort.
class GuestMemory final : public AccessCode {
public:
    static constexpr std::uint64_t base = 0x1000;
    std::uint8_t bytes[256] = {};
    std::uint32_t exclusiveStatus = 1; // what AccessCode has exclusive stores return: 1 if they are performed, 2 if not

    template <class Value>
    Value read(std::uint64_t address) const
    {
        Value value;
        std::memcpy(&value, bytes + (address - base), sizeof value);
        return value;
    }

    void emitLoad(std::uint32_t size, CodeGen &code, CGLabel &abort, std::uint32_t) override
    {
        code.mov(x64::rcx, &value);
        emitAccess(false, size, code, abort);
        code.movzx(x64::rcx, variable(&value).as(size));
    }
    void emitStore(std::uint32_t size, CodeGen &code, CGLabel &abort, std::uint32_t) override
    {
        code.mov(variable(&value), x64::rcx);
        code.mov(x64::rcx, &value);
        emitAccess(true, size, code, abort);
    }
    void emitLoadUnprivileged(std::uint32_t size, CodeGen &code, CGLabel &abort, std::uint32_t flags) override { emitLoad(size, code, abort, flags); }
    void emitStoreUnprivileged(std::uint32_t size, CodeGen &code, CGLabel &abort, std::uint32_t flags) override { emitStore(size, code, abort, flags); }
    void emitReadElements(std::uint32_t size, std::uint32_t count, DataAccessKind, CodeGen &code, CGLabel &abort, std::uint32_t, bool) override { emitAccess(false, size * count, code, abort); }
    void emitWriteElements(std::uint32_t size, std::uint32_t count, DataAccessKind kind, CodeGen &code, CGLabel &abort, std::uint32_t) override
    {
        emitAccess(true, size * count, code, abort);
        if (kind == DataAccessKind::Exclusive)
            code.mov(x64::eax, variable(&exclusiveStatus));
    }
    void emitAlignmentFault(CodeGen &code, CGLabel &abort, MisalignedAccess) override { code.jump(abort); }
    void emitClearExclusive(CodeGen &) override {}

private:
    void emitAccess(bool isStore, std::uint32_t size, CodeGen &code, CGLabel &abort)
    {
        code.callHost(hostRoutine<&GuestMemory::access>, this, x64::r12, x64::rcx, size, isStore);
        code.test(x64::eax, x64::eax);
        code.jump(HostCondition::Zero, abort);
    }
    std::uint32_t access(std::uint64_t address, void *data, std::uint32_t size, bool isStore)
    {
        if (address - base > sizeof bytes - size)
            return 0;
        if (isStore)
            std::memcpy(bytes + (address - base), data, size);
        else
            std::memcpy(data, bytes + (address - base), size);
        return 1;
    }

    std::uint64_t value = 0;
};

// A core for tests of the code generator. A test gives a function for each guest instruction, which calls the operations of the compiler,
// as a decoder does. The machine translates them and executes the host code.
class GuestMachine {
public:
    static constexpr std::uint64_t start = 0x4000;
    using Instruction = std::function<void(Compiler &)>;

    // Instructions of A64 run at EL1, those of AArch32 at EL0.
    explicit GuestMachine(const std::vector<Instruction> &instructions, CoreAR::Adjust *adjust = nullptr,
                          InstructionSet instructionSet = InstructionSet::A64)
        : core(adjust)
        , blocks([] { return std::size_t{1} << 20; }, [] {})
        , stubs(&blocks)
        , holder(&blocks, start)
        , compiler(instructionSet, core.state, memory, [this] { return refill ? refill() : 1000; })
    {
        registers.attachCore(core.state);
        core.state.sysCoproc = &registers;
        enter(instructionSet);
        compiler.generateRuntimeStubs(stubs, lookup);
        holder.branchTargets.set(); // tests may begin at any instruction
        translate(start, instructions);
    }

    void translate(std::uint64_t pc, const std::vector<Instruction> &instructions)
    {
        compiler.beginTranslation(holder, false);
        for (const Instruction &instruction : instructions) {
            compiler.startInstruction(pc, InstCompileMode::EntryPoint, 0, 4, 0, BranchTargetValidity::NotChecked);
            compiler.countInstruction(1);
            instruction(compiler);
            pc += 4;
        }
        compiler.jumpToAddress(pc);
        compiler.endTranslation();
    }

    void enter(InstructionSet instructionSet) // sets the core's instruction set and exception level
    {
        constexpr std::uint32_t level1 = 0x5, userMode = 0x10, t32State = 0x20;
        core.enter(instructionSet == InstructionSet::A64 ? level1 : userMode | (instructionSet == InstructionSet::T32 ? t32State : 0));
    }

    // Forgets the translation. Returns its holder, for tests that have a decoder fill it again.
    TranslationHolder &renew()
    {
        holder.reset();
        return holder;
    }

    // Executes translated code, from the start or the given instruction, until the guest leaves it.
    void run(std::uint64_t from = start)
    {
        core.state.pc = from;
        core.state.runFlags = 0;
        compiler.runTranslatedCode(holder.entryFor(from));
    }

    const void *entry(std::uint64_t address) const { return holder.entryFor(address); }
    std::uint64_t &x(unsigned n) { return core.state.x[n]; }
    std::uint32_t nzcv() const { return core.state.getNZCV() >> 28; }

    // The test has no memory system: barriers have nothing to wait for, and data aborts are only noted.
    struct State : CoreStateRuvel {
        using CoreStateRuvel::CoreStateRuvel;
        void dataSynchronizationBarrier(std::uint32_t, std::uint32_t) override {}
        void raiseDataAbort(std::uint32_t, std::uint32_t syndrome) override { abortSyndrome = syndrome; }
        std::uint32_t abortSyndrome = 0;
    };

    SysCoproc registers; // no registers besides those that the core state keeps itself
    BasicCoreAR<State> core;
    GuestMemory memory;
    // Called when the core has executed as many instructions as it may. Returns how many more it may execute; 1000 without this function.
    std::function<std::int64_t()> refill;

private:
    struct : JumpTargetLookup {
        void emitLookup(CodeGen &code, CGLabel &notFound, const HostMemory *) override { code.jump(notFound); }
        void emitJumpToOtherSet(CodeGen &code, CGLabel &notFound) override { code.jump(notFound); }
    } lookup;
    BlockAllocator blocks;
    StreamAllocator stubs;
    TranslationHolder holder;

public:
    Compiler compiler;
};

constexpr Reg x(unsigned n)
{
    return {guest::x0 + n};
}
