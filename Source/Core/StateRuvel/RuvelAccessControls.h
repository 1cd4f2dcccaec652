#pragma once

#include "Core/SystemRegisters/AccessControl.h"

#include <memory>

class CoreStateRuvel;

// The rules that guard AArch64 system registers because of what the core's control registers say at the time of the
// access. The register tables of the models make their access lists of them; where rules for several levels guard a
// register, that for the lower one comes first. Null where the core lacks the feature.
class RuvelAccessControls {
public:
    using Rule = std::unique_ptr<SystemRegisterAccessControl>;

    explicit RuvelAccessControls(CoreStateRuvel &core);

    // --- SCTLR: EL0 needs permission for cache maintenance, for the cache type, to zero memory by address, and to
    // restrict prediction
    Rule sctlrUciEl0Trap, sctlrUctEl0Trap, sctlrDzeEl0Trap, sctlrEnRctxEl0Trap, sctlrTscxtTrap, sctlrTidcpTrap;
    Rule identificationTrap, reservedIdentificationTrap; // reads that are UNDEFINED on cores without them
    Rule coprocessorBarriers; // AArch32 has barriers among its system registers

    // --- Floating point and the registers that control access to it, trace unit, activity monitors
    Rule kestrixHandlerAccess; // KXECR forbids it to applications
    Rule cptrEl3TcpacTrap, cptrEl3TfpTrap, cptrEl3TtaTrap, cptrEl3TamTrap;
    Rule cptrEl2TfpTrap, cptrEl2TtaTrap, cptrEl2TamTrap;

    // --- Debug and performance monitors, by bits of MDCR_EL2 and MDCR_EL3
    Rule mdcrEl2TpmcrTrap, mdcrEl2TpmTrap, mdcrEl2TdeTrap, mdcrEl2TdaTrap, mdcrEl2TdosaTrap, mdcrEl2TdraTrap, mdcrEl2TtrfTrap;
    Rule mdcrEl3TpmTrap, mdcrEl3TdaTrap, mdcrEl3TdosaTrap, mdcrEl3TtrfTrap;
    Rule mdcrEl2TdccTrap, mdcrEl3TdccTrap; // the channel to a debugger

    // --- HCR_EL2 and SCR_EL3: limited-ordering registers, zeroing by address, error records, error injection
    Rule hcrTlorTrap, scrTlorTrap, hcrTdzWriteTrap, hcrTerrTrap, scrTerrTrap, hcrFienTrap, scrFienTrap;
    Rule scrFgtEnTrap, scrEcvEnTrap, scrHxEnTrap, scrAdEnTrap, scrEnScxtTrap, scrAmvoffEnTrap, rndrTrap;
    Rule hcrApkTrap, scrApkTrap; // pointer-authentication keys
    Rule hcrAtaTrap, scrAtaTrap; // allocation tags
    Rule rwFromEL2, readOnlyFromEL2, writeOnlyFromEL2; // trap a guest hypervisor, which is to believe that it runs there
    Rule hcrAtTrap, hcrNvTrap;   // the guest hypervisor's address translations, and what is trapped only for it
    Rule nv1Trap;                // what a guest hypervisor may not reach itself

    // --- By security state and hypervisor
    Rule secureTrapToMonitor;        // Secure EL1 can't have it
    Rule undefInSecure;
    Rule hypTranslation, translationOfGuests; // operations that are a hypervisor's and Monitor mode's
    Rule undefInNonSecure;
    Rule el3UndefIfNoSecureEl2;      // for EL2 registers
    Rule el3UndefIfNoEl2ForNsBitState;
    Rule hostVirtualisationEnabled;  // for the names that a host gives its guest's registers
    Rule cntpsControl;               // the Secure physical timer
};
