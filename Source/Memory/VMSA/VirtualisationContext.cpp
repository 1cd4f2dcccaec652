#include "Memory/VMSA/VirtualisationContext.h"

#include "Features/CoreCacheConfiguration.h"
#include "Features/CoreMemoryConfiguration.h"
#include "Features/UnpredictablePolicy.h"
#include "Framework/Bits.h"
#include "Framework/SerializationInterface.h"

#include <algorithm>

// Works out from the hypervisor's registers how stage 2 tables are walked.

namespace vmsa {

namespace {

constexpr std::uint32_t field(std::uint64_t value, unsigned low, unsigned width)
{
    return static_cast<std::uint32_t>(value >> low & ((std::uint64_t{1} << width) - 1));
}

enum RegisterId : std::uint32_t { VttbrId = 18, VtcrId = 20 }; // by which the policy knows them

// The level that SL0 and SL2 select; 4 when they select none.
int startLevel(const WalkRangeParameters &range, std::uint64_t control, const CoreMemoryConfiguration &configuration,
               unsigned physicalAddressBits)
{
    constexpr int none = 4;
    const int sl0 = field(control, 6, 2);
    if (range.granuleShift == 12) {
        if (range.ds52 && hasBit(control, 33))
            return sl0 == 0 ? -1 : none;
        if (sl0 == 3)
            return configuration.smallPageTables ? 3 : none;
        return sl0 == 2 && physicalAddressBits < 43 ? none : 2 - sl0;
    }
    if (sl0 == 3 && (range.granuleShift == 16 || !range.ds52))
        return none;
    return range.granuleShift == 14 && sl0 == 2 && physicalAddressBits < 41 ? none : 3 - sl0;
}

} // namespace

void GuestSpaces::serialize(cp::SerializationInterface &serializer)
{
    serializer.field("secure_guests_leave", &secureGoesToNonSecure);
    serializer.field("non_secure_guests_stay", &nonSecureGoesToSecure);
    serializer.field("spaces_agree", &mustAgree);
}

void VirtualisationContext::derive()
{
    const bool wideVmid = configuration.vmidBits >= 16 && hasBit(vtcr, 19);
    vmidMask = wideVmid ? 0xFFFF : 0xFF;
    vmid = field(vttbr, 48, 16) & vmidMask;

    noRange.outsideLevel = !is64Bit;
    deriveRange(nonSecureRange, vtcr, vttbr);
    nonSecureRange.secureTablesNs = nonSecureRange.secureOutputNs = true;
    secureRange = {};
    if (!secureEl2Enabled)
        return;

    // VSTCR_EL2 has T0SZ, SL0 and the granule of the secure tables. They share the other fields of VTCR_EL2.
    constexpr std::uint64_t ownFields = 0xc0ff;
    deriveRange(secureRange, (vtcr & ~ownFields) | (vstcr & ownFields), vsttbr);
    secureRange.secureTablesNs = hasBit(vstcr, 29);
    secureRange.secureOutputNs = hasBit(vstcr, 29) || hasBit(vstcr, 30);
    nonSecureRange.secureTablesNs = hasBit(vtcr, 29);
    nonSecureRange.secureOutputNs = hasBit(vtcr, 29) || hasBit(vtcr, 30) || secureRange.secureOutputNs;
}

void VirtualisationContext::deriveRange(WalkRangeParameters &range, std::uint64_t control, std::uint64_t base)
{
    range = {};
    range.bigEndian = bigEndian;
    range.setWalkAttributes(field(control, 12, 2), field(control, 10, 2), field(control, 8, 2), true);
    if (is64Bit) {
        range.setGranule(field(control, 14, 2), false, configuration, policy);
        range.setAddressSizes(field(control, 16, 3), hasBit(control, 32), configuration, caches);
        range.hwAccessFlag = configuration.hardwareUpdateLevel >= 1 && hasBit(control, 21);
        range.hwDirty = range.hwAccessFlag && configuration.hardwareUpdateLevel >= 2 && hasBit(control, 22);
        if (!setInputSize(range, control))
            return;
    } else {
        // T0SZ is a signed number here.
        const unsigned t0sz = field(control, 0, 4);
        range.setAddressSizes32(caches);
        range.inputSize = t0sz < 8 ? 32 - t0sz : 48 - t0sz;
    }

    // Up to 16 tables can be concatenated at the start level, which then takes 4 more address bits.
    range.startLevel = startLevel(range, control, configuration, caches.physicalAddressBits);
    const unsigned lowerBits = (3 - std::min(range.startLevel, 3)) * range.stride() + range.granuleShift;
    const unsigned sizeBits = is64Bit ? 6 : 4;
    if (range.startLevel > 3 || range.inputSize <= lowerBits || range.inputSize > lowerBits + range.stride() + 4) {
        range.warn([=](const UnpredictablePolicy &target) {
            target.warnings.note(UnpredictableWarning::StartLevelMismatch, field(control, 0, sizeBits), field(control, 6, 2));
        });
        return;
    }
    range.setTableBase(base, VttbrId, policy);
    range.disabled = false;
}

bool VirtualisationContext::setInputSize(WalkRangeParameters &range, std::uint64_t control)
{
    // The largest size is that of physical addresses, but at least the 40 bits of guests in AArch32.
    const unsigned smallest = range.smallestInputSize(configuration), largest = std::min(range.largestInputSize(configuration), std::max(caches.physicalAddressBits, 40u));
    const unsigned requested = 64 - field(control, 0, 6);
    range.inputSize = std::clamp(requested, smallest, largest);
    if (configuration.txszUndersizeFaults && requested < smallest)
        return false;
    if (range.inputSize == requested || !policy)
        return true;
    range.warn([=](UnpredictablePolicy &target) { target.warnings.note(UnpredictableWarning::InputSizeOutOfRange, VtcrId, 0, requested, largest); });
    return !(requested > largest ? policy->stage2SizeTooLargeFaults() : policy->tsizeOutOfRangeFaults());
}

WalkRangeParameters &VirtualisationContext::selectRange(std::uint64_t ipa, bool nonSecure)
{
    WalkRangeParameters &range = nonSecure || !secureEl2Enabled ? nonSecureRange : secureRange;
    return range.inputSize && !(ipa >> range.inputSize) ? range : noRange;
}

} // namespace vmsa
