#pragma once

#include "Core/State/CoreState.h"
#include "Core/StateAR/BankedRegisters.h"
#include "Core/StateAR/ControlRegisterResets.h"
#include "Core/StateAR/SplitRegister.h"

#include <memory>

struct FaultInfo;
class HypTrapControls;

// Input signals of a core.
enum class CoreSignal : std::uint32_t {
    Fiq,
    Irq,
    VirtualFiq,
    VirtualIrq,
    NmiFiq,
    NmiIrq,
    NmiVirtualFiq,
    NmiVirtualIrq,
    Reset,
    SystemError,
    VirtualSystemError,
    Abort, // asynchronous external abort
    Debug, // external debug request
    Halt,
    OsUnlockCatch,
    PowerOnReset,
    SystemPowerOnReset,
    DebugReset,
    ResetHold,
    InterruptMask, // FIQ and IRQ count as masked
    Cp15SDisable,
    Cp15SDisable2,
};

// Where an exception is taken.
struct ExceptionRoute {
    std::uint32_t level;              // 1 to 3
    // To EL2 or EL3 from below because a control says so: AArch32 then uses the Hyp trap vector or Monitor mode.
    bool routed = false;
    bool syndromeSuppressed = false;  // AArch32 Hyp mode gets a syndrome that only tells the instruction's length
};

// State of a core with exception levels: the registers that steer the core itself, the AArch32 processor modes, the
// interrupts that wait, and where each exception goes.
//
// Registers with an AArch64 and an AArch32 name are held once. Writes with wide consequences are stored at once and
// applied at the next synchronisation point.
class CoreStateAR : public CoreState {
public:
    CoreStateAR(std::string instanceName, const CoreFeatures &features);
    ~CoreStateAR() override;

    void registerTraceSources() override;

    // --- Security state and exception levels
    // Level 3 is always Secure.
    virtual void setSecurityState(bool nonSecure, std::uint32_t level);
    virtual std::uint32_t levelOfMode(std::uint32_t mode) const;
    virtual bool isEL2EnabledIn(bool nonSecure) const;
    bool isEL2Enabled() const { return isEL2EnabledIn(nonSecure); }
    // The core runs below EL2, and EL2 is there for the current security state.
    bool isBelowEnabledEL2() const { return currentLevelByte < 2 && isEL2Enabled(); }
    virtual bool isTgeSet() const { return hasBit(hcr.applied, 27); }
    bool isEL3AArch64() const { return el3IsAArch64; }

    // --- System control registers
    enum Bank : std::uint32_t { SecureBank, NonSecureBank, HypBank }; // EL3, EL1 and EL2 in AArch64
    // The AArch32 write: what isn't banked changes in both copies, and Non-secure code can't change it.
    void writeSCTLR(std::uint32_t value, std::uint32_t bank);
    std::uint32_t readSCTLR(std::uint32_t bank) const { return sctlr[bank].low; }
    void writeHSCTLR(std::uint64_t value);
    // Makes the register of the current regime the one in effect, with all that follows.
    virtual void updateCurrentSCTLR();

    SplitRegister sctlr[3];
    SplitRegister currentSctlr; // in effect

    // --- Hypervisor and Secure configuration
    void writeHCR(std::uint64_t value, std::uint64_t mask = ~0ull);
    void writeHDCR(std::uint64_t value);
    void writeHCPTR(std::uint32_t value);
    std::uint32_t readHCPTR() const;
    void writeHSTR(std::uint32_t value);
    virtual void writeSCR(std::uint64_t value);
    virtual std::uint64_t getHDCRWriteMask() const { return 0xFFF; }

    virtual void applyHCR();
    virtual void applySCR();
    void applyHCPTR();
    void applyHDCR();

    PostponedRegister hcr;   // HCR_EL2; HCR and HCR2
    PostponedRegister hdcr;  // MDCR_EL2, HDCR
    PostponedRegister hcptr; // CPTR_EL2, HCPTR
    SplitRegister hstr;      // HSTR_EL2, HSTR
    std::uint32_t sder = 0;

    // --- Vector bases of AArch32
    void writeVBAR(std::uint32_t value, std::uint32_t bank);
    void writeMVBAR(std::uint32_t value);
    void writeHVBAR(std::uint32_t value);

    std::uint32_t vbar[2] = {};
    std::uint32_t mvbar = 0;
    std::uint32_t hvbar = 0;

    // --- Syndromes and fault addresses. Banks: Secure, that is EL3 in AArch64, and Non-secure, EL1.
    SplitRegister dfsr[2];  // ESR_EL3 and ESR_EL1; the low halves are the DFSRs
    std::uint32_t ifsr[2] = {};
    SplitRegister faultAddress[2]; // low half DFAR, high half IFAR
    SplitRegister hsr;             // ESR_EL2, HSR
    SplitRegister hypFaultAddress; // low half HDFAR, high half HIFAR
    std::uint64_t hpfar = 0;
    std::uint32_t vdfsr = 0;       // VSESR_EL2, VDFSR

    // --- Identification and thread registers
    std::uint64_t mpidr = 0;
    std::uint64_t vmpidr = 0;
    std::uint32_t vpidr = 0;
    std::uint32_t readMidr() const;
    std::uint64_t readMpidr() const { return isBelowEnabledEL2() ? vmpidr : mpidr; }

    std::uint64_t tpidrurw[2] = {}; // TPIDR_EL0
    std::uint64_t tpidruro[2] = {}; // TPIDRRO_EL0
    std::uint64_t tpidrprw[2] = {}; // TPIDR_EL1 and, Secure, TPIDR_EL3
    std::uint64_t htpidr = 0;       // TPIDR_EL2

    // --- AArch32 program status and banked registers
    virtual std::uint32_t getCPSR() const;
    // False when the mode change was refused: the rest is written, and the illegal-state bit set.
    virtual bool writeCPSR(std::uint32_t value, std::uint32_t mask);
    virtual void writeCPSRMasked(std::uint32_t value, std::uint32_t mask);
    virtual void writeCPSRFromInstruction(std::uint32_t value, std::uint32_t mask) { writeCPSR(value, mask); }
    virtual bool isModeChangeAllowed(std::uint32_t cpsr);
    virtual void switchRegisterBank(std::uint32_t oldMode, std::uint32_t newMode);
    bool isModeImplemented(std::uint32_t mode) const { return banked.isModeValid(mode); }
    void setItState(std::uint32_t cpsr);
    void setIllegalState(bool on);
    void setDataEndianness(bool big);

    BankedRegisters banked;

    // --- Input signals
    void signalAsserted(CoreSignal signal);
    void signalReleased(CoreSignal signal);
    bool anyResetAsserted() const;
    // Evaluates who takes interrupts, and whether one can be taken now.
    virtual void updateInterruptRouting();

    // --- Running, waiting and resetting
    void reset(bool enableFp, bool clearCount) override;
    bool runUntilStop() override;
    bool takePendingEvent() override;
    std::uint32_t executeWFI() override;
    std::uint32_t executeWFE() override;
    void setPowerDown(bool down);

    // Rules of the Hyp configuration registers for the access lists of system registers.
    HypTrapControls &trapControls() { return *hypTrapControls; }

protected:
    // --- Where exceptions go
    ExceptionRoute routeUndefined() const;
    ExceptionRoute routeToLevel(std::uint32_t level) const;
    ExceptionRoute routeWaitTrap(bool isWfe) const;
    ExceptionRoute routeSupervisorCall() const;
    ExceptionRoute routeHypervisorCall() const;
    ExceptionRoute routeSecureMonitorCall() const { return {3}; }
    ExceptionRoute routeInterrupt(bool toEL3, bool toEL2) const;
    ExceptionRoute routeAbort(const FaultInfo &fault) const;

    bool el3IsAArch64 = false;
    std::uint32_t pendingSyndrome = 0; // of the exception that is being taken

    // Effective routing to EL2 of asynchronous aborts, IRQs and FIQs.
    bool amo = false, imo = false, fmo = false;

    struct {
        bool fiq, irq, virtualFiq, virtualIrq, abort, interruptMask;
        bool reset, powerOnReset, systemPowerOnReset, debugReset, resetHold;
    } inputs{};
    // What can be taken now.
    struct {
        bool fiq, irq, abort, virtualFiq, virtualIrq, virtualAbort;
    } ready{};
    bool resetPending = false;
    bool inReset = false;

    virtual void evaluateInterrupts();
    void enterReset();

private:
    std::unique_ptr<HypTrapControls> hypTrapControls;
};
