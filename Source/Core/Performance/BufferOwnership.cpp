#include "Core/Performance/BufferOwnership.h"

#include "Core/StateRuvel/CurrentWorld.h"
#include "Core/SystemRegisters/StandardAccessControls.h"
#include "Features/CoreFeatures.h"
#include "Framework/Bits.h"

PhysicalSpace BufferOwnership::worldBelowEL3() const
{
    if (!core.features.hasEL3)
        return core.nonSecure ? PhysicalSpace::NonSecure : PhysicalSpace::Secure;
    return core.isRealm() ? PhysicalSpace::Realm : hasBit(core.scr, Scr::NS) ? PhysicalSpace::NonSecure : PhysicalSpace::Secure;
}

BufferOwnership::Owner BufferOwnership::getOwner() const
{
    const std::uint64_t monitor = core.readMdcrEl3();
    const PhysicalSpace world = !core.features.hasEL3                ? worldBelowEL3()
                                : hasBit(monitor, bits.isOfRealm)    ? PhysicalSpace::Realm
                                : hasBit(monitor, bits.isUsable + 1) ? PhysicalSpace::NonSecure
                                                                     : PhysicalSpace::Secure;
    const bool isHypervisors = core.isEL2EnabledIn(world != PhysicalSpace::Secure) && (core.hdcr.written >> bits.isGuests & 3) == 0;
    return {world, isHypervisors ? 2u : 1u};
}

bool BufferOwnership::isPresent(const Owner &owner) const
{
    return core.registerWidthOfLevel(owner.level) && worldBelowEL3() == owner.world;
}

bool BufferOwnership::isProhibited() const
{
    const std::uint32_t level = core.exceptionLevel;
    const Owner owner = getOwner();
    return level < 3 && ((core.features.hasEL3 && owner.world != currentWorld(core)) || (level == 1 && owner.level == 2));
}

std::unique_ptr<SystemRegisterAccessControl> BufferOwnership::makeRule(unsigned hypervisorsBit, bool trapsWhenSet) const
{
    return std::make_unique<SystemRegisterAccessControls::GenericSystemRegisterAccessControl>([=, this](bool, unsigned level) {
        if (core.isBelowEnabledEL2() && hasBit(core.hdcr.written, hypervisorsBit) == trapsWhenSet)
            return AccessOutcome::TrapToEl2;
        const bool isUsable = level == 3 || !core.features.hasEL3 || (hasBit(core.readMdcrEl3(), bits.isUsable) && getOwner().world == currentWorld(core));
        return isUsable ? AccessOutcome::Allowed : AccessOutcome::TrapToEl3;
    });
}
