#pragma once

#include <cstdint>

class CGLabel;
class CodeGen;
class CoreStateRuvel;
class HostArgument;

// Host code for MRS and MSR. The core state itself has the registers that say how the core is: PSTATE fields, stack pointers, saved
// state and the floating-point status. The others are in the table of system registers. Keys are encodings, as in SysRegEncoding.
class SpecialRegisters {
public:
    explicit SpecialRegisters(CoreStateRuvel &core)
        : core(core)
    {
    }

    // The check leaves an access outcome in ecx: 0 when the access may go on. The transfer does too, and has the value
    // in r12. Each returns which outcomes its code can leave: bit 1 for 1, bit 2 for 2, bits 3 to 11 for 7 to 15.
    // undefinedAlways alone means that there is nothing to call but the UNDEFINED exception.
    static constexpr std::uint32_t undefinedAlways = 0x10000;
    std::uint32_t emitReadCheck(CodeGen &, std::uint32_t key) const;
    std::uint32_t emitRead(CodeGen &, std::uint32_t key) const;
    std::uint32_t emitWriteCheck(CodeGen &, std::uint32_t key) const;
    std::uint32_t emitWrite(CodeGen &, std::uint32_t key) const;
    // Reads into r12 what is only a field of the core state; jumps away if somebody listens. False, with nothing written, for
    // other registers.
    bool emitQuietRead(CodeGen &, std::uint32_t key, CGLabel &heard) const;
    // Writes r12 where that changes nothing else, and jumps away if it does or somebody listens; false as above. Changes rax.
    bool emitQuietWrite(CodeGen &, std::uint32_t key, CGLabel &heard) const;
    // The same for bits of PSTATE, or of the CPSR, while only interrupt masks among them change.
    bool emitQuietMaskWrite(CodeGen &, const HostArgument &value, std::uint64_t mask, CGLabel &heard) const;

    bool has(std::uint32_t key) const; // else look in the table
    // As MRS would read it now, without its checks.
    std::uint64_t peek(std::uint32_t key) const;
    // The register that an access comes to, where hypervisors have others than those that they name.
    std::uint32_t reached(std::uint32_t key) const;

private:
    std::uint32_t emitCheck(CodeGen &, std::uint32_t key) const;
    std::uint32_t emitHypervisorRegisterCheck(CodeGen &, std::uint32_t key) const;
    std::uint64_t *storageOf(std::uint32_t key) const; // null for those made of fields
    std::uint32_t *aarch32StorageOf(std::uint32_t key) const; // null on cores without the AArch32 modes
    void emitAddress(CodeGen &, std::uint32_t key) const;
    void emitStore(CodeGen &, std::uint32_t key) const;
    void emitValue(CodeGen &, std::uint32_t key) const;
    void emitReport(CodeGen &, std::uint32_t key, bool isRead) const;
    bool mayLieInMemory(std::uint32_t key) const;
    void emitMemoryAccess(CodeGen &, std::uint32_t key, bool isRead, CGLabel &done) const;

    CoreStateRuvel &core;
};
