#pragma once

#include "Core/SystemRegisters/AccessControl.h"

#include <compare>
#include <cstdint>
#include <map>
#include <memory>
#include <utility>

class CoreStateRuvel;

struct BitTrap {
    unsigned level, bit; // 2 traps to EL2
    bool whenClear = false;
    enum Direction : std::uint8_t { ReadsAndWrites, ReadsOnly, WritesOnly } direction = ReadsAndWrites;
    // It doesn't hold for a host's own applications, which aren't its guests; for the debugger of a halted core, before version 8;
    // or where EL3 uses AArch32, which lacks the bit.
    enum Exemption : std::uint8_t { Nobody, Hosts, Debuggers, AArch32 } spares = Nobody;

    auto operator<=>(const BitTrap &) const = default;
};

// The rules that guard AArch64 system registers because of what the core's control registers say at the time of the
// access. The register tables of the models make their access lists of them; where rules for several levels guard a
// register, that for the lower one comes first. Null where the core lacks the feature.
class LevelAccessControls {
public:
    using Rule = std::unique_ptr<SystemRegisterAccessControl>;

    explicit LevelAccessControls(CoreStateRuvel &core);

    // Traps accesses from below a level by a bit of one of its control registers, which lies in two words. The rule belongs to
    // this object; null where the core lacks the level.
    using ControlRegister = std::uint64_t(const CoreStateRuvel &core);
    SystemRegisterAccessControl *byBit(BitTrap trap, ControlRegister *control, const std::uint32_t *words);

    Rule identificationTrap, reservedIdentificationTrap; // reads that are UNDEFINED on cores without them
    Rule coprocessorBarriers; // AArch32 has barriers among its system registers

    // --- Floating point and trace unit
    Rule kestrixHandlerAccess; // KXECR forbids it to applications
    Rule cptrEl3TfpTrap, cptrEl3TtaTrap, cptrEl2TfpTrap, cptrEl2TtaTrap;

    // --- By single bits, but with something else about them
    Rule mdcrEl2TdeTrap, scrTerrTrap, hcrFienTrap, scrFienTrap, rndrTrap;

    // --- For a guest hypervisor
    Rule rwFromEL2, readOnlyFromEL2, writeOnlyFromEL2; // it is to believe that it runs there, and is trapped
    Rule hcrNvTrap;              // what is trapped only for it
    Rule nv1Trap;                // what it may not reach itself

    // --- By security state and hypervisor
    Rule secureTrapToMonitor;        // Secure EL1 can't have it
    Rule undefInSecure;
    Rule hypTranslation, translationOfGuests; // operations that are a hypervisor's and Monitor mode's
    Rule secureOnly;
    Rule el3UndefIfNoSecureEl2;      // for EL2 registers
    Rule el3UndefIfNoEl2ForNsBitState;
    Rule hostVirtualisationEnabled;  // for the names that a host gives its guest's registers
    Rule cntpsControl;               // the Secure physical timer

private:
    const CoreStateRuvel &core;
    std::map<std::pair<const std::uint32_t *, BitTrap>, Rule> byBits;
};
