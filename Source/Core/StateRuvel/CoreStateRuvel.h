#pragma once

#include "Core/StateAR/CoreStateAR.h"

#include <random>

class RuvelAccessControls;

// State of a core that can run AArch64: its registers for each exception level, PSTATE, the exceptions that it takes
// to AArch64, and the host code for what only this state knows.
//
// Exception levels index the register arrays; entry 0 of ELR, SPSR and VBAR is no register.
class CoreStateRuvel : public CoreStateAR {
public:
    CoreStateRuvel(std::string instanceName, const CoreFeatures &features);
    ~CoreStateRuvel() override;

    CoreStateRuvel *asCoreStateRuvel() override { return this; }
    void registerTraceSources() override;
    void reset(bool enableFp, bool powerOn) override;
    void takeReset() override;

    // --- Execution states
    // How the highest exception level comes out of the next power-on reset. False when it has to be AArch64 instead.
    bool setResetRegisterWidth(bool aarch64);
    void writeRvbar(std::uint64_t value);
    std::uint64_t readRvbar() const { return rvbar; }

    bool isAArch64State() const override { return aarch64; }
    bool isAArch32State() const override { return !aarch64; }
    std::uint32_t getInstructionSetState() const override;
    CoreStateContext *getTranslationContext() override;
    std::uint64_t getCurrentPC() const override { return pc; }
    void setPC(std::uint64_t address) override { pc = address; }

    bool isEL1AArch64() const;
    bool isEL2AArch64() const;
    // Whether a level uses AArch64; for level 0, whether the current mode does.
    bool registerWidthOfLevel(std::uint32_t level) const;
    bool isSecureEL2Enabled() const;
    bool isEL2EnabledIn(bool nonSecure) const override;
    std::uint32_t levelOfMode(std::uint32_t mode) const override;

    // --- Registers
    void *getRegisterAddress(RegisterId id) override;
    void *getRegisterAddressForWrite(RegisterId id) override;
    void *getVectorRegisterAddress(RegisterId id) override;
    void *getVectorUpperAddress(RegisterId id) override;
    HotRegisterBlock getHotRegisterBlock(unsigned width) override;
    int coreRegisterIndex(RegisterId id) const override;

    // What debuggers and semihosting see, in either execution state: 0 to 30 X0 on, then these.
    enum RegisterIndex : std::uint32_t {
        IndexSp = 31, IndexSpEL0, IndexSpEL1, IndexSpEL2, IndexSpEL3,
        IndexElrEL1, IndexElrEL2, IndexElrEL3, IndexSpsrEL1, IndexSpsrEL2, IndexSpsrEL3,
        IndexPc, IndexElr, IndexPstate, IndexSpsr,
    };
    std::uint64_t readRegisterByIndex(std::uint32_t index) const;
    void writeRegisterByIndex(std::uint32_t index, std::uint64_t value);

    std::uint64_t readStackPointer(std::uint32_t level) const;
    std::uint64_t readElr(std::uint32_t level) const { return elr[level]; }
    std::uint64_t readSpsr(std::uint32_t level) const { return spsr[level]; }
    void writeElr(std::uint32_t level, std::uint64_t value);
    void writeSpsr(std::uint32_t level, std::uint64_t value);

    // --- Processor state
    // How a value lays out PSTATE: as SPSR_ELx in AArch64, or as the AArch32 CPSR.
    enum class PstateLayout { AArch32, AArch64 };
    std::uint32_t getPstateAsSpsr() const;
    // Writes the masked bits with all that follows from them.
    void writePstate(std::uint32_t value, std::uint32_t mask, PstateLayout layout);
    // The same for a saved value, whose mode must be a legal target; if it isn't, the mode stays and the
    // illegal-state bit is set. False then.
    bool restorePstateFromSpsr(std::uint32_t value, std::uint32_t mask, bool force);
    bool isLegalTargetMode(std::uint32_t value);
    // MSR to PSTATE fields, each at its place in SPSR.
    void writePstateFields(std::uint64_t value, std::uint64_t mask);
    // Returns whether it changed.
    bool setBtype(std::uint32_t value);
    std::uint32_t getBtype() const { return btype; }

    // --- System registers. Writes change only the bits that the core implements.
    std::uint64_t getSctlr(std::uint32_t level) const;
    void writeSctlr(std::uint32_t level, std::uint64_t value);
    std::uint64_t readScrEl3() const { return scr; }
    void writeScrEl3(std::uint64_t value) { writeSCR(value); }
    std::uint64_t readHcrEl2() const { return hcr.written; }
    void writeHcrEl2(std::uint64_t value);
    std::uint32_t readCptrEl3() const { return cptrEL3.written.low; }
    void writeCptrEl3(std::uint64_t value);
    std::uint64_t readVbar(std::uint32_t level) const { return vbarEL[level]; }
    void writeVbar(std::uint32_t level, std::uint64_t value);
    std::uint64_t readEsr(std::uint32_t level) const;
    void writeEsr(std::uint32_t level, std::uint64_t value);
    std::uint64_t readFar(std::uint32_t level) const;
    void writeFar(std::uint32_t level, std::uint64_t value);
    std::uint64_t readHpfarEl2() const { return hpfar; }
    void writeHpfarEl2(std::uint64_t value);
    std::uint64_t getMdcrEl2() const { return hdcr.written; }
    std::uint64_t getEffectiveMDCR_EL3() const;
    void writeMdcrEl3(std::uint64_t value);

    // The EL2&0 regime of a host hypervisor applies to the current level.
    bool isHostRegime() const { return hostRegime; }

    // The controls that access lists of system registers are made of.
    RuvelAccessControls &accessControls() { return *controls; }

    // --- Exceptions
    void raiseUndefinedInstruction(std::uint32_t returnOffset) override;
    void raiseSupervisorCall(std::uint32_t returnOffset, std::uint32_t syndrome) override;
    void raiseHypervisorCall(std::uint32_t returnOffset, std::uint32_t syndrome) override;
    void raiseSecureMonitorCall(std::uint32_t returnOffset, std::uint32_t syndrome) override;
    void raiseTrapToLevel(std::uint32_t level, std::uint32_t syndrome) override;
    void raiseWithSyndrome(std::uint32_t syndrome) override;
    void raiseWaitTrap(std::uint32_t returnOffset, std::uint32_t syndrome) override;
    void raiseIllegalState(std::uint32_t returnOffset) override;
    void raiseBreakpoint(std::uint32_t returnOffset, std::uint32_t comment) override;
    void raiseCoprocessorTrap(std::uint32_t returnOffset, std::uint32_t syndrome) override;
    void raiseFPAccessTrap(std::uint32_t returnOffset, std::uint32_t accessMask, std::uint32_t syndrome) override;
    void raiseDataAbort(std::uint32_t returnOffset, std::uint32_t syndrome) override;
    void raisePrefetchAbort() override;
    void raisePCAlignmentFault(bool traceBranch) override;
    void raiseSPAlignmentFault() override;
    // ERET.
    void exceptionReturn() override { exceptionReturnTo(elr[currentLevelByte], spsr[currentLevelByte]); }
    void exceptionReturnTo(std::uint64_t address, std::uint64_t status) override;

    enum class ExceptionKind : std::uint32_t { Synchronous, Irq, Fiq, SError };
    void takeExceptionAArch64(std::uint32_t level, ExceptionKind kind, std::uint64_t preferredReturn);

    // --- Host code for MRS and MSR. The key is the register's encoding: op0 in bits 15:14, op1 in 13:11, op2 in 10:8,
    // CRn in 7:4, CRm in 3:0. The check leaves an access outcome in ecx, 0 when the access may go on; the transfer does
    // too, with the value in r12. The result says which outcomes are possible, as AccessOutcomes has them.
    std::uint32_t emitSpecialRegisterReadCheck(CodeGen &, std::uint32_t key);
    std::uint32_t emitSpecialRegisterRead(CodeGen &, std::uint32_t key);
    std::uint32_t emitSpecialRegisterWriteCheck(CodeGen &, std::uint32_t key);
    std::uint32_t emitSpecialRegisterWrite(CodeGen &, std::uint32_t key);

    // MSR (immediate) and whatever else writes PSTATE fields.
    void emitWritePstateFieldsCall(CodeGen &, HostRegister value, std::uint64_t mask);
    void emitWritePstateFieldsImmediateCall(CodeGen &, std::uint64_t value, std::uint64_t mask);
    // Zero flag clear: the bits of the register that the check of the current level looks at aren't all zero.
    void emitTestMaskWord(CodeGen &, HostRegister address);
    void emitLoadBtype(CodeGen &, HostRegister to);
    void emitSetBtype(CodeGen &, std::uint32_t value);

    void emitStoreRegister64(CodeGen &, RegisterId, HostRegister from) override;
    void emitStoreRegister32(CodeGen &, RegisterId, HostRegister from) override;

protected:
    void applySCR() override;
    void applyHCR() override;
    void updateCurrentSCTLR() override;
    void setSecurityState(bool nonSecure, std::uint32_t level) override;
    void switchRegisterBank(std::uint32_t oldMode, std::uint32_t newMode) override;

private:
    void takeSyncExceptionAArch64(std::uint32_t level, std::uint64_t preferredReturn,
                                  ExceptionKind kind = ExceptionKind::Synchronous);
    std::uint32_t getVectorCategory(std::uint32_t level) const;
    bool isPanSetOnEntry(std::uint32_t level) const;
    void recordFaultAddress(std::uint32_t level);
    void updateHostRegime();
    void prepareWidthChange();

    // --- Execution states
    bool aarch64 = true;           // the current one
    bool spSelected = true;        // SP_ELx is the stack pointer, not SP_EL0
    bool resetWidthAArch64 = true; // by configuration, for power-on resets
    bool nextResetAArch64 = true;  // for the next reset; software may choose
    bool resetNonSecure = false;
    std::uint32_t resetLevel = 3;

    // --- Registers of the exception levels
    std::uint64_t spEL[4] = {};    // the current stack pointer's entry is stale: it lives in sp
    std::uint64_t elr[4] = {};
    std::uint64_t spsr[4] = {};
    std::uint64_t vbarEL[4] = {};
    std::uint64_t rvbar = 0;
    std::uint64_t farEL3 = 0;
    std::uint64_t mdcrEL3 = 0;
    PostponedRegister cptrEL3;
    std::uint8_t elrUnknown = 0;   // bit n: ELR_ELn holds an UNKNOWN value
    std::uint8_t spsrUnknown = 0;

    // --- PSTATE fields that only AArch64 has
    std::uint8_t btype = 0;
    std::uint8_t userAccessOverride = 0;
    std::uint8_t tagCheckOverride = 0;
    std::uint8_t allInterruptMask = 0;

    // --- What the control registers come to at the current level
    std::uint8_t daifAccess = 0;   // EL0 may change the interrupt masks
    std::uint32_t stackAlignmentMask = 0;
    std::uint8_t hostExtension = 0; // HCR_EL2.E2H
    std::uint8_t hostRegime = 0;
    std::uint8_t hostWithTge = 0;

    std::uint32_t pendingSyndromeHigh = 0; // the upper half of the syndrome of the exception that is being taken

    std::unique_ptr<RuvelAccessControls> controls;
    CoreStateContext *a64Context = nullptr;
};
