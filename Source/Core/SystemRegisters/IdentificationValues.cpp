/*
 * Works out what a core's identification registers hold from its features, memory configuration
 * and caches. The constructor first fills the AArch64 and cache registers through helper functions
 * that return fields already shifted into place. It then derives the AArch32 values, some of them
 * from the AArch64 debug features, and lets the rows of the feature table raise single fields on
 * top. Later steps build on earlier ones or override them, so their order matters.
 */
#include "Core/SystemRegisters/IdentificationValues.h"

#include "Core/SystemRegisters/ArchitectureFeatures.h"
#include "Features/CoreCacheConfiguration.h"
#include "Features/CoreFeatures.h"
#include "Features/CoreMemoryConfiguration.h"

#include <algorithm>
#include <iterator>

namespace {

// These functions return only the fields that have to be computed. Other fields of these registers have rows in ArchitectureFeatures.inc.

// The value of a four-bit field that starts at a bit.
constexpr std::uint64_t at(unsigned lsb, std::uint64_t value)
{
    // The mask lets callers pass a whole shifted register to copy one field: at(24, aa64dfr0 >>
    // 12) moves bits 12 to 15 to bits 24 to 27 and drops the rest.
    return (value & 15) << lsb;
}

constexpr std::uint64_t absent = 15; // for fields in which 0 means the basic form of a feature

std::uint64_t levelSupport(const CoreFeatures &features, int level)
{
    // 2 means AArch64 and AArch32, 1 means AArch64 only. With max32BitEL 0, level 0 gets 2 and the
    // levels above get 1; a negative max32BitEL gives 1 everywhere.
    return features.max32BitEL >= level ? 2 : 1;
}

std::uint64_t processorFeatures(const CoreFeatures &f)
{
    // A missing EL2 or EL3 reads 0. The two fields from bit 16 count differently: 0 is support
    // without half precision, 1 is support with it, and 15 is no support.
    return at(0, levelSupport(f, 0)) | at(4, levelSupport(f, 1)) | at(8, f.hasEL2 ? levelSupport(f, 2) : 0) |
        at(12, f.hasEL3 ? levelSupport(f, 3) : 0) | at(16, f.hasFloatingPoint() ? f.hasFp16 : absent) |
        at(20, f.advancedSimdVersion ? f.hasFp16 : absent);
}

std::uint64_t debugFeatures(const CoreFeatures &f)
{
    constexpr std::uint64_t beforeVersion8 = 3;
    // Counts are stored less one, so 6 breakpoints read as 5. std::max keeps a context count of 0
    // from wrapping round to 15. A PMU version of 3 is written as 1 here, while dfr0 in
    // describeAArch32() takes the number unchanged. The double lock is inverted: 0 says that it
    // exists.
    return at(0, f.debug.level + beforeVersion8) | at(8, f.pmuVersion == 3 ? 1 : f.pmuVersion) | at(12, f.breakpointCount - 1) |
        at(20, f.watchpointCount - 1) | at(28, std::max(f.contextBreakpointCount, 1u) - 1) | at(36, f.debug.hasDoubleLock ? 0 : absent);
}

// Pointer authentication by our own algorithm, which is IMPLEMENTATION DEFINED
std::uint64_t authenticationFeatures(const CoreFeatures &f)
{
    // The level is raised by one because 0 has to mean that there is no pointer authentication:
    // level 0 reads as 1.
    return at(8, f.hasPointerAuthentication ? f.pointerAuthenticationLevel + 1 : 0) | at(28, f.hasGenericAuthentication);
}

// The same in ID_AA64ISAR2_EL1, for QARMA3
std::uint64_t qarma3Features(const CoreFeatures &f)
{
    return at(12, f.hasPointerAuthentication ? f.pointerAuthenticationLevel + 1 : 0) | at(8, f.hasGenericAuthentication);
}

std::uint64_t memoryFeatures(const CoreFeatures &f, const CoreMemoryConfiguration &memory, const CoreCacheConfiguration &caches)
{
    constexpr std::uint32_t sizes[] = {32, 36, 40, 42, 44, 48, 52};
    // upper_bound counts the sizes that are no larger than the core's, and the field is that count
    // less one. For 40 bits the count is 3 and the field 2; 43 bits would round down to 42 and
    // give 3. Below 32 bits the count is 0, which the return statement keeps from going negative.
    const auto range = static_cast<std::uint64_t>(std::upper_bound(std::begin(sizes), std::end(sizes), caches.physicalAddressBits) - std::begin(sizes));
    // For the second stage of translation, 1 means that the granule is missing, 2 that it is there
    // and 3 that it also has 52-bit addresses. 0 refers software to the first-stage fields, which
    // is what cores without these fields report.
    const auto forGuests = [&](unsigned lsb, bool granule, bool with52Bits = false) { return f.hasGuestGranules ? at(lsb, granule ? 2 + with52Bits : 1) : 0; };
    // The first-stage granules don't share one encoding: for 16K, 0 means missing, but for 4K and
    // 64K, 0 means present and 15 missing. Bit 16 tells of mixed endianness at EL0 alone, so it is
    // set just for level 0, and bit 8 from level 1 on.
    return forGuests(32, memory.granule16K, memory.outputs52BitWith16K) | forGuests(36, memory.granule64K) |
        forGuests(40, memory.granule4K, memory.outputs52BitWith4K) |
        at(0, range ? range - 1 : 0) | at(8, f.mixedEndianLevel >= 1) | at(16, f.mixedEndianLevel == 0) | at(20, memory.granule16K + memory.outputs52BitWith16K) |
        at(24, memory.granule64K ? 0 : absent) | at(28, memory.granule4K ? memory.outputs52BitWith4K : absent);
}

std::uint64_t cacheType(const CoreFeatures &features, const CoreMemoryConfiguration &memory, const CoreCacheConfiguration &caches)
{
    // Without a cache the registers report lines of 64 bytes: software steps through memory by them.
    constexpr std::uint32_t wordsOf64Bytes = 4;
    const auto smallestLine = [&](const auto &levels) -> std::uint64_t {
        // 15 marks that no present level has been seen. The smallest line counts, because software
        // that steps by a longer one would skip lines of another level: codes 4 and 5 give 4.
        std::uint32_t smallest = 15;
        for (const CacheDescriptor &level : levels) {
            if (level.present())
                smallest = std::min(smallest, level.lineLengthCode);
        }
        return smallest == 15 ? wordsOf64Bytes : smallest;
    };
    // Software needn't clean data or invalidate instructions that it has written (IDC and DIC).
    constexpr auto performed = CoreCacheConfiguration::UnificationHandling::Performed;
    const std::uint64_t coherence = std::uint64_t{caches.dataToUnification != performed} << 28 | std::uint64_t{caches.instructionsToUnification != performed} << 29;
    const std::uint64_t tagLine = features.memoryTaggingSupportLevel >= 2 ? smallestLine(caches.dataCaches) << 32 : 0;
    return tagLine | at(0, smallestLine(caches.instructionCaches)) | std::uint64_t{memory.ctrL1Ip & 3} << 14 |
        at(16, smallestLine(caches.dataCaches)) | at(20, wordsOf64Bytes) | at(24, wordsOf64Bytes) | coherence | 1ull << 31;
}

std::uint64_t cacheLevels(const CoreCacheConfiguration &caches)
{
    // These numbers are the register's own encoding. Separate equals InstructionOnly + DataOnly,
    // which the sum below relies on.
    enum : std::uint64_t { None, InstructionOnly, DataOnly, Separate, Unified };

    constexpr unsigned firstTagType = 33;
    std::uint64_t value = 0;
    for (unsigned i = 0; i + 1 < CoreCacheConfiguration::maxLevels; ++i) {
        const CacheDescriptor &data = caches.dataCaches[i];
        const bool instruction = caches.instructionCaches[i].present();
        const bool unified = data.kind == CacheDescriptor::Unified || data.kind == CacheDescriptor::TaggedUnified;
        const std::uint64_t type = unified ? Unified : (instruction ? InstructionOnly : None) + (data.present() ? DataOnly : None);
        value |= type << 3 * i;
        constexpr std::uint64_t withData = 2; // lines of data hold their tags, too
        if (data.kind == CacheDescriptor::TaggedData || data.kind == CacheDescriptor::TaggedUnified)
            value |= withData << (firstTagType + 2 * i);
    }
    // If there is a level 3 cache but no level 2 cache, software finds it as level 2.
    constexpr std::uint64_t second = 7 << 3, third = 7 << 6, secondTags = std::uint64_t{3} << (firstTagType + 2), thirdTags = secondTags << 2;
    // Both levels are cleared before level 3 moves down by one type field (3 bits) and one tag
    // field (2 bits). With separate level 1 caches and a unified level 3, the types 0x103 become
    // 0x23.
    if (!caches.dataCaches[1].present() && caches.dataCaches[2].present())
        value = (value & ~(second | third | secondTags | thirdTags)) | (value & third) >> 3 | (value & thirdTags) >> 2;
    // The values are widened before the shift because the inner boundary's three bits start at bit
    // 30 and reach into the upper half.
    return value | std::uint64_t{caches.louisIsZero ? 0 : caches.levelOfUnificationInnerShareable} << 21 |
        std::uint64_t{caches.levelOfCoherence} << 24 | std::uint64_t{caches.levelOfUnificationUniprocessor} << 27 |
        std::uint64_t{caches.innerBoundary} << 30;
}

}

// Registers that aren't in the list start at 0 and get their fields from the rows alone. Pointer
// authentication is announced in either aa64isar1 or aa64isar2, depending on the algorithm, and
// the other gets 0 here.
IdentificationValues::IdentificationValues(const CoreFeatures &features, const CoreMemoryConfiguration &memory,
                                           const CoreCacheConfiguration &caches)
    : aa64pfr0(processorFeatures(features))
    , aa64dfr0(debugFeatures(features))
    , aa64isar1(features.announcesQarma3 ? 0 : authenticationFeatures(features))
    , aa64isar2(features.announcesQarma3 ? qarma3Features(features) : 0)
    , aa64mmfr0(memoryFeatures(features, memory, caches))
    , ctr(cacheType(features, memory, caches))
    , clidr(cacheLevels(caches))
    , aidr(features.aidr)
    , lorid((memory.numberOfLORegions & 0xFF) | (memory.numberOfLORegionDescriptors & 0xFF) << 16)
{
    // This assigns whole registers, so it has to come before the steps that merge single fields
    // into them.
    describeAArch32(features);
    mmfr3 |= at(28, memory.supersections ? 0 : absent);
    // Adds the fields that have rows in ArchitectureFeatures.inc. Where a field already has a value, the higher one counts.
    for (const ArchitectureFeature &feature : getArchitectureFeatures()) {
        if (!feature.isPresent({features, memory, caches}))
            continue;
        // An entry without a register is skipped. A field at 1 is replaced by a row's 2, but not
        // the other way round. As the comparison is unsigned, a field at 15 (absent) also stays.
        for (const auto &[reg, lsb, value] : feature.identification)
            if (reg && (this->*reg >> lsb & 15) < value)
                this->*reg = (this->*reg & ~at(lsb, 15)) | at(lsb, value);
    }
    // Assigning through the base class clears just the AArch32 part, including what rows have
    // added to it.
    if (features.max32BitEL < 0)
        static_cast<IdentificationValuesOfAArch32 &>(*this) = {};
}

void IdentificationValues::describeAArch32(const CoreFeatures &f)
{
    // A32 and T32 as in version 8. The state of the J bit exists, but none of its instructions.
    pfr0 = 0x131;
    // Features of higher exception levels are mostly described only if these levels can use AArch32.
    const bool hasKernels = f.max32BitEL > 0, hasMonitor = f.hasEL3 && f.max32BitEL > 2, hasHypervisor = f.hasEL2 && hasKernels;
    const std::uint64_t partOfSecurity = hasMonitor || (f.hasEL2 && f.hasEL3 && !hasKernels) ? 0 : f.hasEL3 ? 2 : 1;
    // hasHypervisor needs EL2 but AArch32 only at EL1. With EL2, EL3 and max32BitEL 1,
    // partOfSecurity is 2 and the result is 0x211001.
    pfr1 = at(0, hasKernels) | at(4, hasMonitor) | at(12, hasHypervisor) | at(16, 1) | at(20, partOfSecurity) | at(24, hasKernels && !hasHypervisor);
    dfr0 = (aa64dfr0 & 15) | at(4, f.hasEL3 ? aa64dfr0 : 0) | at(16, 1) | at(24, f.pmuVersion);
    constexpr std::uint64_t describesDevice = 8, secureDebug = 5;
    // The breakpoint, watchpoint and context counts are already stored less one in aa64dfr0, so
    // their fields are moved over unchanged.
    didr = at(12, f.hasEL3 ? describesDevice | secureDebug : describesDevice) | at(16, aa64dfr0) | at(20, aa64dfr0 >> 28) | at(24, aa64dfr0 >> 12) | at(28, aa64dfr0 >> 20);
    constexpr std::uint64_t samplesWithContexts = 3, masksAddresses = 0xF1;
    const bool isSampled = f.debug.samplesProgramCounter();
    devid = at(0, isSampled ? samplesWithContexts : 0) | masksAddresses << 4 | at(12, f.debug.catchesVectorsByException) | at(16, f.hasEL2)
            | at(20, f.debug.hasDoubleLock);
    devid1 = isSampled ? 2 : 0;
    afr0 = f.auxiliaryFeatures;
    constexpr std::uint64_t longDescriptorsAndPxn = 5;
    mmfr0 = 0x10201100 | longDescriptorsAndPxn;
    mmfr1 = at(28, f.predictorFlushes);
    mmfr2 = 0x01260000;
    // The constants here leave the digits at zero that are merged in, so that a plain OR is
    // enough.
    mmfr3 = 0x02102011 | at(8, f.predictorOperations);
    mmfr4 = at(4, f.hasActlr2) | at(28, f.max32BitEL >= 2 ? f.virtualizationTrapsLevel : 0);
    isar0 = 0x02101110;
    isar1 = 0x13112110 | at(0, f.mixedEndianLevel >= 0);
    isar2 = 0x21232042;
    isar3 = 0x01112131;
    isar4 = 0x00010142;
    isar5 = at(0, f.hasSevl);
}
