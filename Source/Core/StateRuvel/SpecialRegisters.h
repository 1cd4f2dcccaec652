#pragma once

#include <cstdint>

class CGLabel;
class CodeGen;
class CoreStateRuvel;
class HostArgument;

// Emits host code for MRS and MSR. This class handles the registers that describe the core's state: PSTATE fields, stack pointers, saved
// state and the floating-point status. The others are in the table of system registers. Keys are from SysRegEncoding::key().
class SpecialRegisters {
public:
    explicit SpecialRegisters(CoreStateRuvel &core)
        : core(core)
    {
    }

    // The code of a check leaves an access outcome in ecx: 0 when the access is allowed. So does the code of a read or a write, whose value
    // is in r12. Each function returns which outcomes its code can leave: bit 1 for 1, bit 2 for 2, bits 3 to 11 for 7 to 15.
    // undefinedAlways means that the access is always UNDEFINED; there is no code then.
    static constexpr std::uint32_t undefinedAlways = 0x10000;
    std::uint32_t emitReadCheck(CodeGen &, std::uint32_t key) const;
    std::uint32_t emitRead(CodeGen &, std::uint32_t key) const;
    std::uint32_t emitWriteCheck(CodeGen &, std::uint32_t key) const;
    std::uint32_t emitWrite(CodeGen &, std::uint32_t key) const;
    // Emits a read into r12 without calls, for registers that are fields of the core state; returns false for others. The code jumps to
    // "heard" if trace tools want to know of the read.
    bool emitQuietRead(CodeGen &, std::uint32_t key, CGLabel &heard) const;
    // Emits a write of r12 without calls, or returns false. The code jumps to "heard" if the write needs a call after all. Changes rax.
    bool emitQuietWrite(CodeGen &, std::uint32_t key, CGLabel &heard) const;
    // The same for a write of several bits of PSTATE or the CPSR, which needs no call if only interrupt masks change.
    bool emitQuietMaskWrite(CodeGen &, const HostArgument &value, std::uint64_t mask, CGLabel &heard) const;

    bool has(std::uint32_t key) const; // false for those in the table of system registers
    // As MRS would read it now, without its checks.
    std::uint64_t peek(std::uint32_t key) const;
    // The register that an access really reaches: hypervisors can get another one than they name.
    std::uint32_t reached(std::uint32_t key) const;

private:
    std::uint32_t emitCheck(CodeGen &, std::uint32_t key) const;
    std::uint32_t emitHypervisorRegisterCheck(CodeGen &, std::uint32_t key) const;
    std::uint64_t *storageOf(std::uint32_t key) const; // null unless the register is one 64-bit value
    std::uint32_t *aarch32StorageOf(std::uint32_t key) const; // null on cores without the AArch32 modes
    void emitAddress(CodeGen &, std::uint32_t key) const;
    void emitStore(CodeGen &, std::uint32_t key) const;
    void emitValue(CodeGen &, std::uint32_t key) const;
    void emitReport(CodeGen &, std::uint32_t key, bool isRead) const;
    bool mayLieInMemory(std::uint32_t key) const;
    void emitMemoryAccess(CodeGen &, std::uint32_t key, bool isRead, CGLabel &done) const;

    CoreStateRuvel &core;
};
