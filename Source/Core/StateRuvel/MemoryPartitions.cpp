#include "Core/StateRuvel/MemoryPartitions.h"

#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/SystemRegisters/StandardAccessControls.h"
#include "Features/CoreFeatures.h"
#include "Framework/Bits.h"
#include "Framework/SerializationInterface.h"
#include "Memory/VMSA/VMSA.h"

#include <bit>

namespace {

using Control = SystemRegisterAccessControls::GenericSystemRegisterAccessControl;
using enum AccessOutcome;

// MPAM0_EL1 to MPAM3_EL3: partition and group, for fetches and for data
constexpr unsigned fetchId = 0, dataId = 16, fetchGroup = 32, dataGroup = 40;
constexpr unsigned enable = 63, trapsLower = 62, secureDefault = 61, forceNonSecure = 60, trapsIdentification = 58;
// Alternative partition spaces: ALTSP_HEN, ALTSP_HFC, ALTSP_EL<n>, ALTSP_FRCD and RT_ALTSP_NS
constexpr unsigned hypervisorChooses = 57, forLower = 56, forOwn = 55, isAlternative = 54, rootIsNonSecure = 52;
constexpr unsigned trapsEL0 = 49, trapsEL1 = 48;

// MPAMHCR_EL2
constexpr unsigned trapsGuestsIdentification = 31, applicationsAsKernel = 8, mapsEL1 = 1, mapsEL0 = 0;
constexpr std::uint64_t guestControlBits = bit(trapsGuestsIdentification) | bit(applicationsAsKernel) | bit(mapsEL1) | bit(mapsEL0);

enum Space : std::uint8_t { Secure, NonSecure, Root, Realm };

// Mask of the bits that numbers up to this limit need
constexpr std::uint64_t upTo(std::uint32_t limit)
{
    return (std::uint64_t{1} << std::bit_width(limit)) - 1;
}

template <class Test>
std::unique_ptr<SystemRegisterAccessControl> rule(AccessOutcome outcome, Test test)
{
    return std::make_unique<Control>([outcome, test](bool, unsigned level) { return test(level) ? outcome : Allowed; }, Control::ReadsAndWrites);
}

}

MemoryPartitions::MemoryPartitions(CoreStateRuvel &core)
    : monitors(rule(TrapToEl3, [this](unsigned level) { return level < 3 && hasBit(contexts[3], trapsLower); }))
    , ofEL0(rule(TrapToEl2, [this](unsigned) { return this->core.isBelowEnabledEL2() && hasBit(contexts[2], trapsEL0); }))
    , ofEL1(rule(TrapToEl2, [this](unsigned) { return this->core.isBelowEnabledEL2() && hasBit(contexts[2], trapsEL1); }))
    , ofIdentification(rule(TrapToEl2, [this](unsigned) {
        return this->core.isBelowEnabledEL2() && (hasBit(guestControl, trapsGuestsIdentification) || hasBit(contexts[2], trapsIdentification));
    }))
    , ofVirtualIds(rule(Undefined, [this](unsigned) { return !features.hasVirtualIds; }))
    , core(core)
    , features(core.features.partitions)
{
    core.lateRegisters.define(lateRegister::PartitionMappings, [this] {
        mappings = writtenMappings;
        changed();
    });
}

void MemoryPartitions::reset(bool)
{
    contexts = {};
    if (core.features.hasEL3)
        contexts[3] = bit(trapsLower) | (features.canForceNonSecure && features.isAlwaysNonSecure ? bit(forceNonSecure) : 0);
    else if (core.features.hasEL2)
        contexts[2] = bit(trapsEL0) | bit(trapsEL1);
    guestControl = core.features.hasEL2 && !core.features.hasEL3 ? bit(trapsGuestsIdentification) : 0;
    validMappings = 0;
    mappings = writtenMappings = {};
    changed();
}

void MemoryPartitions::serialize(cp::SerializationInterface &serializer)
{
    serializer.start_object("memory_partitions");
    serializer.field("mpam0_el1", &contexts[0]);
    serializer.field("mpam1_el1", &contexts[1]);
    serializer.field("mpam2_el2", &contexts[2]);
    serializer.field("mpam3_el3", &contexts[3]);
    serializer.field("mpamhcr_el2", &guestControl);
    serializer.field("mpamvpmv_el2", &validMappings);
    arrayField(serializer, "mpamvpm_el2", writtenMappings);
    if (serializer.has("mappings"))
        arrayField(serializer, "mappings", mappings);
    else
        mappings = writtenMappings;
    serializer.end_object("memory_partitions");
}

// --- Registers

std::uint64_t MemoryPartitions::writableBits(std::uint32_t level) const
{
    const std::uint64_t ids = upTo(features.maxId), groups = upTo(features.maxGroup);
    std::uint64_t bits = ids << fetchId | ids << dataId | groups << fetchGroup | groups << dataGroup;
    const bool isHighest = level == 3 || (!core.features.hasEL3 && (level == 2 || (level == 1 && !core.features.hasEL2)));
    if (isHighest)
        bits |= bit(enable);
    if (level == 3)
        bits |= bit(trapsLower) | (features.canIgnoreSecurePartitions ? bit(secureDefault) : 0)
                | (features.canForceNonSecure && !features.isAlwaysNonSecure ? bit(forceNonSecure) : 0)
                | (features.hasAlternativeSpaces ? bit(hypervisorChooses) | bit(forLower) | bit(forOwn) | bit(rootIsNonSecure) : 0);
    if (level == 2)
        bits |= bit(trapsEL0) | bit(trapsEL1) | (features.canTrapIdentification ? bit(trapsIdentification) : 0)
                | (features.hasAlternativeSpaces ? bit(forLower) | bit(forOwn) : 0);
    return bits;
}

std::uint64_t MemoryPartitions::highestContext() const
{
    return contexts[core.features.hasEL3 ? 3 : core.features.hasEL2 ? 2 : 1];
}

// The registers of EL1 and EL2 also show what the highest level enables or forces.
std::uint64_t MemoryPartitions::readContext(std::uint32_t level) const
{
    std::uint64_t value = contexts[level];
    if (level != 1 && level != 2)
        return value;
    value |= highestContext() & bit(enable);
    if (level == 1 && isSecure())
        value |= contexts[3] & bit(forceNonSecure);
    return value | (hasAlternative(level) ? bit(isAlternative) : 0);
}

void MemoryPartitions::writeContext(std::uint64_t value, std::uint32_t level)
{
    const std::uint64_t writable = writableBits(level), old = contexts[level];
    contexts[level] = (old & ~writable) | (value & writable);
    if (contexts[level] != old)
        changed();
}

std::uint64_t MemoryPartitions::identification() const
{
    constexpr unsigned virtualIds = 17, lastMapping = 18, maxGroup = 32, alternatives = 57, fourSpaces = 59;
    std::uint64_t value = features.maxId | std::uint64_t{features.maxGroup} << maxGroup;
    if (core.features.hasEL2 && features.hasVirtualIds)
        value |= bit(virtualIds) | std::uint64_t{features.lastMapping} << lastMapping;
    return value | (features.hasAlternativeSpaces ? bit(alternatives) : 0) | (features.canTrapIdentification ? bit(trapsIdentification) : 0)
           | (core.features.hasRealmManagement ? bit(fourSpaces) : 0) | (features.canForceNonSecure ? bit(forceNonSecure) : 0)
           | (features.canIgnoreSecurePartitions ? bit(secureDefault) : 0);
}

void MemoryPartitions::setGuestControl(std::uint64_t value)
{
    guestControl = value & guestControlBits;
    changed();
}

void MemoryPartitions::setValidMappings(std::uint64_t value)
{
    validMappings = value & ((std::uint64_t{1} << mappingsEach * (features.lastMapping + 1)) - 1);
    changed();
}

void MemoryPartitions::setMappings(std::uint64_t value, std::uint32_t index)
{
    constexpr std::uint64_t inEach = 0x0001000100010001;
    core.lateRegisters.write(lateRegister::PartitionMappings, [&] { writtenMappings[index] = value & upTo(features.maxId) * inEach; });
}

// The MMU's mappings of pages contain the partition, so that they must be made again.
void MemoryPartitions::changed()
{
    if (core.mmu)
        core.mmu->dropAllMappings();
}

// --- The partition of an access

bool MemoryPartitions::isEnabled() const
{
    return hasBit(highestContext(), enable);
}

bool MemoryPartitions::isSecure() const
{
    return !core.nonSecure && !(core.features.hasRealmManagement && core.exceptionLevel == 3);
}

bool MemoryPartitions::isSecureDefault() const
{
    return isSecure() && hasBit(contexts[3], secureDefault);
}

bool MemoryPartitions::hasAlternative(std::uint32_t level) const
{
    if (!features.hasAlternativeSpaces)
        return false;
    if (level == 3)
        return hasBit(contexts[3], forOwn);
    if (!hasBit(contexts[3], hypervisorChooses))
        return hasBit(contexts[3], forLower);
    return level == 2 ? hasBit(contexts[2], forOwn) : core.isEL2Enabled() && hasBit(contexts[2], forLower);
}

std::uint8_t MemoryPartitions::spaceOf(std::uint32_t level) const
{
    const Space own = core.features.hasRealmManagement && level == 3 ? Root : core.isRealm() ? Realm : core.nonSecure ? NonSecure : Secure;
    if (!isEnabled())
        return own;
    const bool alternative = hasAlternative(level);
    if (own == Secure)
        return alternative || hasBit(contexts[3], forceNonSecure) ? NonSecure : Secure;
    if (own == Root && alternative)
        return hasBit(contexts[3], rootIsNonSecure) ? NonSecure : Secure;
    return own == Realm && alternative ? NonSecure : own;
}

// Whether the hypervisor translates partition numbers of applications, or of their kernel.
bool MemoryPartitions::isMapped(bool ofApplications) const
{
    return features.hasVirtualIds && core.isEL2Enabled() && hasBit(guestControl, ofApplications ? mapsEL0 : mapsEL1);
}

std::uint32_t MemoryPartitions::physicalId(std::uint32_t virtualId) const
{
    if (!hasBit(validMappings, virtualId % 64))
        return 0;
    const bool exists = virtualId < mappingsEach * (features.lastMapping + 1);
    return exists ? mappings[virtualId / mappingsEach] >> 16 * (virtualId % mappingsEach) & 0xFFFF : mappings[0] & 0xFFFF;
}

std::uint32_t MemoryPartitions::idOf(unsigned level, bool isData) const
{
    const bool asKernel = level == 0 && hasBit(guestControl, applicationsAsKernel) && !core.isHostRegime();
    std::uint32_t id = contexts[asKernel ? 1 : level] >> (isData ? dataId : fetchId) & 0xFFFF;
    if (level < 2 && !(level == 0 && core.isHostRegime()) && isMapped(level == 0 && !asKernel))
        id = physicalId(id);
    return id > features.maxId ? 0 : id;
}

qx::MemoryPartition MemoryPartitions::partitionOf(unsigned level, bool isData) const
{
    qx::MemoryPartition partition{.space = spaceOf(level)};
    if (!isEnabled() || isSecureDefault())
        return partition;
    partition.id = static_cast<std::uint16_t>(idOf(level, isData));
    const bool asKernel = level == 0 && hasBit(guestControl, applicationsAsKernel) && !core.isHostRegime();
    const std::uint32_t group = contexts[asKernel ? 1 : level] >> (isData ? dataGroup : fetchGroup) & 0xFF;
    const bool hasOwnId = (contexts[level] >> (isData ? dataId : fetchId) & 0xFFFF) <= features.maxId;
    if (hasOwnId && group <= features.maxGroup)
        partition.group = static_cast<std::uint8_t>(group);
    return partition;
}
