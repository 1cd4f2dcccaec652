#pragma once

#include "Core/SystemRegisters/AccessControl.h"

#include <compare>
#include <cstdint>
#include <map>
#include <memory>
#include <utility>

class CoreStateRuvel;

struct BitTrap {
    unsigned level, bit; // accesses below this exception level trap to it, by this bit of a control register
    bool whenClear = false;
    enum Direction : std::uint8_t { ReadsAndWrites, ReadsOnly, WritesOnly } direction = ReadsAndWrites;
    // Accesses that don't trap: those of a host hypervisor's own applications (Hosts), those of the debugger of a halted core before
    // version 8 (Debuggers), or all while EL3 uses AArch32, where the control register lacks the bit (AArch32).
    enum Exemption : std::uint8_t { Nobody, Hosts, Debuggers, AArch32 } spares = Nobody;

    auto operator<=>(const BitTrap &) const = default;
};

// Rules by which the core's control registers trap or forbid accesses to system registers. The register tables of the models make access
// lists of them; where rules for several levels apply to a register, that for the lower level comes first. A rule is null where the core
// lacks its feature.
class LevelAccessControls {
public:
    using Rule = std::unique_ptr<SystemRegisterAccessControl>;

    explicit LevelAccessControls(CoreStateRuvel &core);

    // Returns a rule that traps by one bit of a control register, whose two words translated code can test. The rule belongs to this
    // object; it is null where the core lacks the level that it traps to.
    using ControlRegister = std::uint64_t(const CoreStateRuvel &core);
    SystemRegisterAccessControl *byBit(BitTrap trap, ControlRegister *control, const std::uint32_t *words);

    Rule identificationTrap, reservedIdentificationTrap; // with FEAT_IDST, reads trap instead of being UNDEFINED
    Rule coprocessorBarriers; // for the barriers that AArch32 encodes as system registers

    // --- Floating point and trace unit
    Rule kestrixHandlerAccess; // KXECR forbids it to applications
    Rule cptrEl3TfpTrap, cptrEl3TtaTrap, cptrEl2TfpTrap, cptrEl2TtaTrap;

    // --- By single bits and a further condition
    Rule mdcrEl2TdeTrap, scrTerrTrap, hcrFienTrap, scrFienTrap, rndrTrap;

    // --- For hypervisors that are guests at EL1 (HCR_EL2.NV)
    Rule rwFromEL2, readOnlyFromEL2, writeOnlyFromEL2; // EL2 registers: trap guest hypervisors, UNDEFINED for others below EL2
    Rule hcrNvTrap;              // traps guest hypervisors only
    Rule nv1Trap;                // for EL1 registers that trap while HCR_EL2.NV1 is set

    // --- By security state and hypervisor
    Rule secureTrapToMonitor;        // traps Secure EL1, to EL2 if that is enabled there
    Rule undefInSecure;              // UNDEFINED while SCR.NS is clear, also at EL3
    Rule secureOnly;                 // UNDEFINED in Non-secure state; EL3 always has access
    // For hypervisors' operations of AArch32 in Secure modes other than Monitor mode: on their own translations (ATS1H, TLBI...H), and on
    // the TLB entries of their guests (TLBIALLNSNH, TLBIIPAS2)
    Rule hypTranslation, translationOfGuests;
    Rule undefIfNoSecureEl2;         // for registers of Secure EL2
    Rule el3UndefIfNoEl2ForNsBitState; // UNDEFINED at EL3 if the security state that SCR.NS selects has no EL2
    Rule hostVirtualisationEnabled;  // for the names with which a host hypervisor accesses its guest's registers
    Rule cntpsControl;               // the Secure physical timer

private:
    const CoreStateRuvel &core;
    std::map<std::pair<const std::uint32_t *, BitTrap>, Rule> byBits;
};
