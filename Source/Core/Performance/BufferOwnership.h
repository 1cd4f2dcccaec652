#pragma once

#include "Core/SystemRegisters/AccessControl.h"
#include "Memory/CoreMemory.h"
#include "Memory/VMSA/TranslationRegime.h"

#include <cstdint>
#include <memory>

class CoreStateRuvel;

// To which exception level a unit belongs that writes to memory by itself, as MDCR_EL3 and MDCR_EL2 say: each unit has bits of
// its own there.
class BufferOwnership {
public:
    struct Bits {
        unsigned isUsable;  // of MDCR_EL3, below EL3; the next one says that the owner is Non-secure
        unsigned isOfRealm; // of MDCR_EL3
        unsigned isGuests;  // of MDCR_EL2, else the buffer is the hypervisor's; the next one lets it be used as well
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
    // The owner exists now, and uses AArch64.
    bool isPresent(const Owner &owner) const;
    // The present level may not program the unit, as its identification register says.
    bool isProhibited() const;
    // The same as a rule for the unit's registers. The hypervisor's bit traps when it is "set".
    std::unique_ptr<SystemRegisterAccessControl> makeRule(unsigned hypervisorsBit, bool trapsWhenSet) const;

private:
    PhysicalSpace worldBelowEL3() const;

    const CoreStateRuvel &core;
    const Bits bits;
};
