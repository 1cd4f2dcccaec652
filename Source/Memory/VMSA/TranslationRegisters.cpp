/*
 * Turns the raw control registers of one exception level into ready parameters for table walks.
 * derive() settles the descriptor format and ASID size first, then rebuilds each range by one of
 * three methods, chosen by that format, and takes the pointer layouts from the result. Within a
 * range the order of steps matters: the granule decides the address sizes, these limit the input
 * size, and that gives the start level and the alignment of the table base. Address lookups then
 * read the stored ranges and work out no register fields, except with short descriptors.
 * Complaints about register contents wait in the range as callbacks until reportWarnings() hands
 * them to the policy.
 */
#include "Memory/VMSA/TranslationRegisters.h"

#include "Features/CoreCacheConfiguration.h"
#include "Features/CoreMemoryConfiguration.h"
#include "Features/UnpredictablePolicy.h"
#include "Framework/Bits.h"

#include <algorithm>

namespace vmsa {

namespace {

// A shift by 64 would be undefined, so that width has a case of its own.
constexpr std::uint64_t ones(unsigned bits)
{
    return bits >= 64 ? ~std::uint64_t{0} : (std::uint64_t{1} << bits) - 1;
}

constexpr std::uint32_t field(std::uint64_t value, unsigned low, unsigned width)
{
    return static_cast<std::uint32_t>(value >> low & ones(width));
}

// Shift 0, which stands for a reserved encoding, matches no granule and gives false.
bool hasGranule(unsigned shift, const CoreMemoryConfiguration &configuration)
{
    return shift == 12   ? configuration.granule4K
           : shift == 14 ? configuration.granule16K
                         : shift == 16 && configuration.granule64K;
}

// The cacheability of walks: the encoding of IRGN and ORGN.
std::uint32_t regionCaching(std::uint32_t code)
{
    constexpr std::uint32_t words[]
        = {MemoryAttributes::NonCacheable, MemoryAttributes::WriteBackBothAllocate,
           MemoryAttributes::WriteThroughReadAllocate, MemoryAttributes::WriteBack | MemoryAttributes::ReadAllocate};
    return words[code & 3];
}

// Numbers by which the policy knows the registers.
enum RegisterId : std::uint32_t { Ttbr0Id32 = 0, Ttbr0Id = 16, TcrId = 19 }; // TTBR1 follows

} // namespace

// With 16 KB pages, level 3 joins 2^7 pages to 2 MB, and level 2 joins 2^5 blocks of 32 MB to 1
// GB. The result 0 means that an entry stands alone.
unsigned WalkRangeParameters::contiguousCount(int level) const
{
    switch (granuleShift) {
    case 14:
        return level == 3 ? 7 : 5;
    case 16:
        return level >= 2 ? 5 : 0;
    default:
        return 4;
    }
}

std::uint64_t WalkRangeParameters::addressIn(std::uint64_t descriptor, unsigned fromBit) const
{
    // With 64 KB pages, fromBit has to be at least 16: bits 15 to 12 would otherwise stay in the
    // low part of the address and also be moved to the top.
    const std::uint64_t address = descriptor & ones(48) & ~ones(fromBit);
    if (ds52)
        return address | (descriptor >> 8 & 3) << 50 | (descriptor & (bit(49) | bit(48)));
    return address | (hasUpperBitsBelow ? (descriptor >> 12 & 15) << 48 : 0);
}

void WalkRangeParameters::setGranule(std::uint32_t tg, bool isTg1, const CoreMemoryConfiguration &configuration,
                                     UnpredictablePolicy *policy)
{
    // The two fields encode the same sizes differently: 1 means 64 KB in TG0 but 16 KB in TG1.
    // Shift 0 marks the reserved values.
    constexpr unsigned tg0Shifts[] = {12, 16, 14, 0};
    constexpr unsigned tg1Shifts[] = {0, 14, 12, 16};
    const unsigned requested = (isTg1 ? tg1Shifts : tg0Shifts)[tg & 3];
    granuleShift = requested;
    if (hasGranule(requested, configuration))
        return;

    std::uint32_t used = configuration.granule4K ? 12 : configuration.granule16K ? 14 : 16;
    if (policy) {
        policy->chooseTcrGranule(requested, used, isTg1);
        // stride() is granuleShift - 3 and serves as a divisor later, so no shift but these three
        // may get through.
        if (used != 12 && used != 14 && used != 16)
            used = 12;
        // The callback runs long after this method has returned, so it captures copies. Sizes are
        // in KB: shift 16 gives 64, and a reserved encoding gives 0.
        warn([=](UnpredictablePolicy &target) { target.warnings.note(UnpredictableWarning::InvalidGranule, (1u << requested) / 1024, isTg1, (1u << used) / 1024); });
    }
    granuleShift = used;
}

// Needs granuleShift, so setGranule() has to run first.
void WalkRangeParameters::setAddressSizes(std::uint32_t ps, bool ds, const CoreMemoryConfiguration &configuration,
                                          const CoreCacheConfiguration &caches)
{
    ds52 = ds
           && (granuleShift == 12 ? configuration.outputs52BitWith4K
                                  : granuleShift == 14 && configuration.outputs52BitWith16K);
    outputSizeFromPs = configuration.physicalAddressSizes[ps & 7];
    outputSize = std::min(outputSizeFromPs, caches.physicalAddressBits);
    hasUpperBitsBelow = granuleShift == 16 && (outputSize == 52 || configuration.checksUpperAddressBits);
    // The format follows what PS asks for, not what the core has: with 64 KB pages and a PS of 52
    // bits, table bases are read in the 52-bit layout even if outputSize is smaller.
    oaLimit = ds52 || (granuleShift == 16 && outputSizeFromPs == 52) ? 52 : std::min(outputSizeFromPs, 48u);
}

void WalkRangeParameters::setAddressSizes32(const CoreCacheConfiguration &caches)
{
    outsideLevel = 1;
    outputSizeFromPs = oaLimit = 40;
    outputSize = std::min(40u, caches.physicalAddressBits);
}

// In terms of TxSZ, which is 64 minus the size, the limits are 39, 47 and 48.
unsigned WalkRangeParameters::smallestInputSize(const CoreMemoryConfiguration &configuration) const
{
    return !configuration.smallPageTables ? 25 : granuleShift == 16 ? 17 : 16;
}

// Uses ds52, so it is right only after setAddressSizes().
unsigned WalkRangeParameters::largestInputSize(const CoreMemoryConfiguration &configuration) const
{
    return ds52 || (granuleShift == 16 && configuration.largeVirtualAddress) ? 52 : 48;
}

void WalkRangeParameters::setWalkAttributes(std::uint32_t sh, std::uint32_t orgn, std::uint32_t irgn, bool cacheable)
{
    shareability = sh;
    // While caches are off, walks keep the shareability of the register but stay Non-cacheable.
    walkAttributes = MemoryAttributes::normal(MemoryAttributes::NonCacheable, decodeShareability(sh));
    if (cacheable) {
        walkAttributes.inner = regionCaching(irgn);
        walkAttributes.outer = regionCaching(orgn);
    }
}

// Needs inputSize, startLevel, granuleShift and oaLimit. For example, 39 bits with 4 KB pages
// start at level 1. The lower levels take 2 * 9 + 12 = 30 bits, which leaves 9 bits, so 512
// entries of 8 bytes and an alignment of 12 bits.
void WalkRangeParameters::setTableBase(std::uint64_t ttbr, std::uint32_t registerId, UnpredictablePolicy *policy)
{
    // The first table is as large as the address bits that the lower levels leave over.
    const unsigned lowerBits = (3 - startLevel) * stride() + granuleShift;
    // In the 52-bit layout, bits 5 to 2 of the register hold address bits 51 to 48, so even a tiny
    // table is aligned to 64 bytes.
    const unsigned alignment = std::max(inputSize - lowerBits + 3, oaLimit == 52 ? 6u : 0u);
    constexpr std::uint64_t cnp = 1;
    const std::uint64_t upperAddressBits = oaLimit == 52 ? 0x3c : 0;
    const std::uint64_t mustBeZero = ones(alignment) & ~cnp & ~upperAddressBits;
    if (policy && (ttbr & mustBeZero)) {
        warn([=](const UnpredictablePolicy &target) { target.warnings.note(UnpredictableWarning::TableBaseBitsNotZero, registerId, alignment - 1); });
        ttbr = policy->maskValue(registerId, ttbr, mustBeZero);
    }
    // Drops the ASID above bit 47 and whatever the policy left below the alignment, so the base is
    // aligned in any case.
    tableBase = ttbr & ones(48) & ~ones(alignment);
    if (oaLimit == 52)
        tableBase |= std::uint64_t{field(ttbr, 2, 4)} << 48;
}

void WalkRangeParameters::reportWarnings(UnpredictablePolicy *policy)
{
    if (warnings.empty())
        return;
    // The list is emptied before the callbacks run, so each warning is reported once, and a
    // callback that changes the range can't disturb the loop. Without a policy the warnings are
    // dropped. A vector that was moved from has no specified contents, hence the clear().
    const std::vector<Warning> pending = std::move(warnings);
    warnings.clear();
    if (policy)
        for (const Warning &warning : pending)
            warning(*policy);
}

// Keeps references, so both configurations have to outlive this object. The policy is still null
// here, so this first derive() queues no warnings.
TranslationRegisters::TranslationRegisters(const CoreMemoryConfiguration &configuration,
                                           const CoreCacheConfiguration &caches)
    : configuration(configuration)
    , caches(caches)
{
    derive();
}

std::uint8_t TranslationRegisters::romPermissions() const
{
    // The index has S in bit 0 and R in bit 1. Both set together give no access, like both clear.
    constexpr std::uint8_t byControls[] = {0, 0x10, 0x11, 0}; // S for privileged software, R for all
    return configuration.hasRomProtection ? byControls[sctlr >> Sctlr32::S & 3] : 0;
}

bool TranslationRegisters::refusesDeviceLists() const
{
    // The bit has a negative sense: set means that such accesses are allowed.
    return configuration.hasLoadStoreMultipleOrdering && !hasBit(sctlr, is64Bit ? +Sctlr::nTLSMD : +Sctlr32::nTLSMD);
}

void TranslationRegisters::setSctlr(std::uint64_t value)
{
    sctlr = value;
    mmuEnable = hasBit(value, Sctlr::M);
    cacheEnable = hasBit(value, Sctlr::C);
    icacheEnable = hasBit(value, Sctlr::I);
    writeImpliesXn = hasBit(value, Sctlr::WXN);
    epan = hasBit(value, Sctlr::EPAN);
    // Has to come after cacheEnable is set, as the ranges take their walk attributes from it. They
    // also take the byte order from SCTLR.
    derive();
}

// An address with a tag has to go through applyTopByte() first, or it matches neither range.
WalkRangeParameters &TranslationRegisters::selectRange(std::uint64_t address)
{
    if (shortDescriptors) {
        // With a field of 2, addresses from 0x40000000 upwards use TTBR1; with 0, TTBR0 translates
        // everything.
        const unsigned upperBits = field(tcr, 0, 3);
        return ranges[upperBits && address >> (32 - upperBits)];
    }
    // A low address has only zeros above the input size, a high one only ones. With 48 bits in
    // both ranges, the low one ends at 0x0000ffffffffffff and the high one starts at
    // 0xffff000000000000; what lies between gets noRange, which is disabled.
    const bool isLow = !(address & ~ones(ranges[0].inputSize));
    const bool isHigh = hasHighRange && (address | ones(ranges[1].inputSize)) == ones(is64Bit ? 64 : 32);
    // In AArch32, one table can have all addresses that the other one leaves.
    if (isLow && isHigh)
        return ranges[ranges[1].inputSize < ranges[0].inputSize];
    return isLow ? ranges[0] : isHigh ? ranges[1] : noRange;
}

std::array<bool, 2> TranslationRegisters::changesTopByte(bool isData) const
{
    const auto changes = [&](bool isHigh) {
        const WalkRangeParameters &range = ranges[isHigh];
        return (isData ? range.dataTopByte : range.fetchTopByte) != TopByte::Keep;
    };
    // Without an upper table, both entries describe the only range.
    return {changes(false), changes(hasHighRange)};
}

std::uint64_t TranslationRegisters::applyTopByte(std::uint64_t address, bool isData) const
{
    constexpr std::uint64_t topByte = std::uint64_t{0xff} << 56;
    // Bit 55 picks the range, never the tag itself. With Clear, 0x5a00000000001000 becomes 0x1000;
    // with Keep, the tag stays and selectRange() finds no range.
    const WalkRangeParameters &range = ranges[isHighAddress(address)];
    switch (isData ? range.dataTopByte : range.fetchTopByte) {
    case TopByte::Clear:
        return address & ~topByte;
    case TopByte::Set:
        return address | topByte;
    default:
        return address;
    }
}

void TranslationRegisters::derive()
{
    // Both values have to be set before deriveAsid() and the range methods, which read them. A
    // level with one table never has short descriptors.
    shortDescriptors = !is64Bit && hasHighRange && !hasBit(tcr, 31);
    asidBits = is64Bit && hasHighRange && hasBit(tcr, 36) ? 16 : 8;
    deriveAsid();
    noRange.outsideLevel = !is64Bit;
    for (unsigned index : {0u, 1u}) {
        // Also discards pending warnings, so that none are reported for old register contents. An
        // upper range that doesn't exist stays at the defaults and is thus disabled.
        ranges[index] = {};
        if (index == 1 && !hasHighRange)
            continue;
        if (is64Bit)
            deriveRange(index);
        else if (shortDescriptors)
            deriveShortRange(index);
        else
            deriveRange32(index);
    }
    const std::array<bool, 2> data = changesTopByte(true), code = changesTopByte(false);
    for (unsigned index : {0u, 1u})
        pointers[index] = {data[index], code[index], static_cast<std::uint8_t>(ranges[index && hasHighRange].inputSize)};
}

void TranslationRegisters::deriveAsid()
{
    // This bit chooses which TTBR supplies the ASID. With 8 bits, an upper half-word of 0x0123
    // gives 0x23.
    const bool asidFromTtbr1 = hasBit(tcr, 22);
    asid = !usesAsids()       ? 0
           : shortDescriptors ? contextId & asidMask()
                              : static_cast<std::uint32_t>((asidFromTtbr1 ? ttbr1 : ttbr0) >> 48) & asidMask();
}

void TranslationRegisters::deriveTable(unsigned index)
{
    WalkRangeParameters &range = ranges[index];
    // With short descriptors, the TTBR also holds the walk attributes. With warnings pending,
    // setTableBase() alone would add to the old ones, while derive() starts from an empty list.
    if (shortDescriptors || range.hasWarnings())
        return derive(); // more than the table base depends on the register, or warnings have to be worked out again
    // The ASID may be in the register that has changed.
    deriveAsid();
    if (index == 0 || hasHighRange)
        range.setTableBase(index ? ttbr1 : ttbr0, (is64Bit ? Ttbr0Id : Ttbr0Id32) + index, policy);
}

void TranslationRegisters::deriveRange32(unsigned index)
{
    // TTBCR and HTCR have the fields of a table where TCR_ELx has them, but always 4 KB pages and 40-bit addresses.
    const std::uint32_t half = field(tcr, 16 * index, 16);
    WalkRangeParameters &range = ranges[index];
    range.disabled = hasHighRange && hasBit(half, 7);
    range.bigEndian = hasBit(sctlr, Sctlr::EE);
    range.setWalkAttributes(field(half, 12, 2), field(half, 10, 2), field(half, 8, 2), cacheEnable);
    range.setAddressSizes32(caches);
    range.inputSize = 32 - field(half, 0, 3);
    // An entry of level 1 covers 30 bits. A size field of 0 gives 32 bits and four entries at
    // level 1; a field of 2 gives 30 bits, which one table of level 2 covers.
    range.startLevel = range.inputSize > 30 ? 1 : 2;
    range.setTableBase(index ? ttbr1 : ttbr0, Ttbr0Id32 + index, policy);
    // The bit is in TTBCR2, which TTBCR has to switch on, or in HTCR
    const bool hasControl = configuration.aarch32HierarchicalPermissionDisables;
    // The upper word of tcr holds TTBCR2, so its bits 9 and 10 are found at 41 and 42.
    range.hierarchicalPermissionsDisabled = hasControl && (hasHighRange ? hasBit(tcr, 6) && hasBit(tcr, 41 + index) : hasBit(tcr, 24));
}

void TranslationRegisters::deriveShortRange(unsigned index)
{
    const std::uint64_t ttbr = index ? ttbr1 : ttbr0;
    const unsigned upperBits = field(tcr, 0, 3);
    WalkRangeParameters &range = ranges[index];
    range.disabled = hasBit(tcr, 4 + index);
    range.bigEndian = hasBit(sctlr, Sctlr::EE);
    range.isShort = true;
    // S and NOS, RGN, and IRGN in two places
    const std::uint32_t shareability = hasBit(ttbr, 1) ? 2 | hasBit(ttbr, 5) : 0;
    // The high bit of IRGN is bit 0 of the register and the low one is bit 6, so 0x40 gives code
    // 1, write-back with both allocations.
    range.setWalkAttributes(shareability, field(ttbr, 3, 2), hasBit(ttbr, 0) << 1 | hasBit(ttbr, 6), cacheEnable);
    // Both ranges say 32, as selectRange() splits short-descriptor addresses by the TTBCR field
    // instead.
    range.inputSize = 32;
    range.outputSize = std::min(40u, caches.physicalAddressBits);
    // A full first table has 4096 entries of 4 bytes, so 14 bits. Each step of the field halves
    // the table of TTBR0: 2 leaves 4 KB. TTBR1 always has a full one.
    range.tableBase = field(ttbr, 0, 32) & ~ones(index ? 14 : 14 - upperBits);
}

void TranslationRegisters::deriveRange(unsigned index)
{
    // Where TCR_ELx has the fields that aren't repeated for each table: the layout with two tables, then with one.
    struct Layout {
        unsigned ps, tbi[2], tbid[2], ha, hd, hpd[2], ds;
    };
    constexpr Layout twoTables = {32, {37, 38}, {51, 52}, 39, 40, {41, 42}, 59};
    constexpr Layout oneTable = {16, {20, 20}, {29, 29}, 21, 22, {24, 24}, 32};
    const Layout &layout = hasHighRange ? twoTables : oneTable;
    // The fields of the upper table repeat those of the lower one 16 bits higher.
    const std::uint32_t half = field(tcr, 16 * index, 16);
    WalkRangeParameters &range = ranges[index];

    range.disabled = hasHighRange && hasBit(half, 7);
    range.bigEndian = hasBit(sctlr, Sctlr::EE);
    range.setGranule(half >> 14, index == 1, configuration, policy);
    range.setWalkAttributes(field(half, 12, 2), field(half, 10, 2), field(half, 8, 2), cacheEnable);

    // Relies on the granule set above, and the two limits below rely on the result.
    range.setAddressSizes(field(tcr, layout.ps, 3), hasBit(tcr, layout.ds), configuration, caches);
    const unsigned smallest = range.smallestInputSize(configuration);
    const unsigned largest = range.largestInputSize(configuration);
    const unsigned requested = 64 - field(half, 0, 6);
    // A TxSZ of 16 asks for 48 bits. One of 63 asks for a single bit and is raised to the smallest
    // size, so that the level arithmetic below stays in range even if the range gets disabled.
    range.inputSize = std::clamp(requested, smallest, largest);
    if (configuration.txszUndersizeFaults && requested < smallest) {
        range.disabled = true;
    } else if (range.inputSize != requested && policy) {
        range.warn([=](UnpredictablePolicy &target) {
            target.warnings.note(UnpredictableWarning::InputSizeOutOfRange, TcrId, index, requested, largest);
        });
        if (policy->tsizeOutOfRangeFaults())
            range.disabled = true;
    }
    // Divides the bits above the page offset by the bits per level, rounding up. With 4 KB pages,
    // 48 bits need 4 levels and start at 0, while 52 bits need 5 and start at -1, hence the cast
    // to a signed type.
    range.startLevel
        = 4 - static_cast<int>((range.inputSize - range.granuleShift - 1 + range.stride()) / range.stride());
    range.setTableBase(index ? ttbr1 : ttbr0, Ttbr0Id + index, policy);

    if (hasBit(tcr, layout.tbi[index])) {
        // Upper addresses are recognised by ones at the top, so their tag is replaced by ones, not
        // zeros.
        range.dataTopByte = index ? TopByte::Set : TopByte::Clear;
        const bool dataOnly = configuration.hasPointerAuthentication && hasBit(tcr, layout.tbid[index]);
        // If the tag is ignored for data only, fetches keep it, and a tagged code address then
        // lies outside the range.
        range.fetchTopByte = dataOnly ? TopByte::Keep : range.dataTopByte;
    }
    range.hwAccessFlag = configuration.hardwareUpdateLevel >= 1 && hasBit(tcr, layout.ha);
    // Dirty state is updated only together with the access flag: HD without HA has no effect.
    range.hwDirty = range.hwAccessFlag && configuration.hardwareUpdateLevel >= 2 && hasBit(tcr, layout.hd);
    range.hierarchicalPermissionsDisabled = configuration.hierarchicalPermissionDisables && hasBit(tcr, layout.hpd[index]);
    range.e0pd = configuration.e0pd && hasHighRange && hasBit(tcr, 55 + index);
    range.nfd = configuration.hasTransactionalMemory && hasHighRange && hasBit(tcr, 53 + index);
}

} // namespace vmsa
