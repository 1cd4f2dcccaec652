#pragma once

#include "Core/SystemRegisters/AccessControl.h"
#include "Memory/CoreMemory.h"
#include "Memory/VMSA/TranslationRegime.h"

#include <cstdint>
#include <memory>

class CoreStateRuvel;

// Decides which exception level owns a unit that writes to memory by itself. That is in MDCR_EL3 and MDCR_EL2, where each of these units
// has its own bits.
class BufferOwnership {
public:
    struct Bits {
        unsigned isUsable;  // number of a bit of MDCR_EL3: levels below EL3 can use the unit; the next bit makes the owner Non-secure
        unsigned isOfRealm; // number of a bit of MDCR_EL3: the owner is a realm
        unsigned isGuests;  // number of the lower one of two bits of MDCR_EL2, which are 0 if the hypervisor owns the buffer
    };
    BufferOwnership(const CoreStateRuvel &core, Bits bits)
        : core(core)
        , bits(bits)
    {
    }

    struct Owner {
        PhysicalSpace world;
        std::uint32_t level;

        CoreMemory::BufferOwner inMemory() const { return {world != PhysicalSpace::Secure, world == PhysicalSpace::Realm, level}; }
    };
    Owner getOwner() const;
    // Whether the owner's security state is the current one below EL3, and its exception level uses AArch64.
    bool isPresent(const Owner &owner) const;
    // Whether the current exception level may not program the unit. The unit's identification register shows that.
    bool isProhibited() const;
    // The same as a rule for the unit's registers. The hypervisor's bit traps accesses while it is set, or without trapsWhenSet while it is
    // clear.
    std::unique_ptr<SystemRegisterAccessControl> makeRule(unsigned hypervisorsBit, bool trapsWhenSet) const;

private:
    PhysicalSpace worldBelowEL3() const;

    const CoreStateRuvel &core;
    const Bits bits;
};
