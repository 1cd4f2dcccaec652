#include "Core/SystemRegisters/IdentificationValues.h"

#include "Features/CoreCacheConfiguration.h"
#include "Features/CoreFeatures.h"
#include "Features/CoreMemoryConfiguration.h"

#include <algorithm>
#include <iterator>

namespace {

// The value of a four-bit field that starts at a bit.
constexpr std::uint64_t at(unsigned lsb, std::uint64_t value)
{
    return (value & 15) << lsb;
}

constexpr std::uint64_t absent = 15; // where 0 means the basic form

std::uint64_t levelSupport(const CoreFeatures &features, int level)
{
    return features.max32BitEL >= level ? 2 : 1;
}

std::uint64_t processorFeatures(const CoreFeatures &f)
{
    const std::uint64_t halfPrecision = f.hasFp16;
    const std::uint64_t ras = !f.hasRasExtension ? 0 : f.rasVersion > 1 && f.architectureVersion != 82 ? 2 : 1;
    return at(0, levelSupport(f, 0)) | at(4, levelSupport(f, 1)) | at(8, f.hasEL2 ? levelSupport(f, 2) : 0) |
        at(12, f.hasEL3 ? levelSupport(f, 3) : 0) | at(16, f.hasFloatingPoint() ? halfPrecision : absent) |
        at(20, f.advancedSimdVersion ? halfPrecision : absent) | at(24, f.hasInterruptInterface) | at(28, ras) | at(36, f.hasSecureEL2) |
        at(44, f.hasActivityMonitors) | at(48, f.hasPstateDit) | at(56, f.speculationRestrictionLevel);
}

std::uint64_t debugFeatures(const CoreFeatures &f)
{
    constexpr std::uint64_t version8Debug = 6;
    return at(0, version8Debug) | at(8, f.pmuVersion == 3 ? 1 : f.pmuVersion) |
        at(12, f.breakpointCount - 1) | at(20, f.watchpointCount - 1) | at(28, std::max(f.contextBreakpointCount, 1u) - 1) | at(32, f.statisticalProfilingLevel) |
        at(40, f.hasSelfHostedTraceExtension) | at(44, f.hasTraceBufferExtension) | at(52, f.branchRecordBufferLevel);
}

std::uint64_t instructionFeatures0(const CoreFeatures &f)
{
    using Crypto = RuvelCrypto::CryptoFeatures2;
    const auto crypto = [&](Crypto::Index index) -> std::uint64_t { return f.cryptoFeatures.get(index); };
    const bool simd = f.hasFloatingPoint() && f.advancedSimdVersion;
    return at(4, f.hasAes ? 2 : 0) | at(8, f.hasSha1) | at(12, f.hasSha256 ? 1 + crypto(Crypto::Sha512) : 0) |
        at(16, f.hasCrc32) | at(20, f.hasAtomics ? 2 : 0) | at(24, f.tmeImplementationType != 0) |
        at(28, simd && f.hasRoundingDoublingMultiplyAccumulate) | at(32, crypto(Crypto::Sha3)) |
        at(36, crypto(Crypto::Sm3)) | at(40, crypto(Crypto::Sm4)) | at(44, simd && f.hasDotProduct) |
        at(48, simd && f.hasFp16Fmlal) | at(52, f.hasAxflagXaflag ? 2 : f.hasCfinvRmifSetf) | at(60, f.hasRandomNumbers);
}

std::uint64_t instructionFeatures1(const CoreFeatures &f, const CoreCacheConfiguration &caches)
{
    // Codes are made by an algorithm of our own.
    return at(0, caches.persistenceLevel) | at(8, f.hasPointerAuthentication ? f.pointerAuthenticationLevel + 1 : 0) |
        at(28, f.hasGenericAuthentication) | at(12, f.hasJavascriptConversion) | at(16, f.hasComplexNumber) |
        at(20, f.hasLdapurStlur ? 2 : f.hasLrcpc) | at(32, f.hasFrint) |
        at(40, f.hasPredictionRestriction) | at(44, f.hasBf16) | at(52, f.hasInt8MatrixMultiply) | at(60, f.acceleratorSupportLevel <= 3 ? f.acceleratorSupportLevel : 0);
}

std::uint64_t instructionFeatures2(const CoreFeatures &f)
{
    return at(0, f.hasWfetAndWfit ? 2 : 0) | at(4, f.hasExtendedRecipEstimate) | at(16, f.hasMemoryCopyAndSet()) | at(20, f.hasBc);
}

std::uint64_t memoryFeatures0(const CoreFeatures &f, const CoreMemoryConfiguration &memory, const CoreCacheConfiguration &caches)
{
    constexpr std::uint32_t sizes[] = {32, 36, 40, 42, 44, 48, 52};
    const auto range = static_cast<std::uint64_t>(std::upper_bound(std::begin(sizes), std::end(sizes), caches.physicalAddressBits) - std::begin(sizes));
    return at(0, range ? range - 1 : 0) | at(4, memory.asidBits == 16 ? 2 : 0) | at(8, f.mixedEndianLevel >= 1) |
        at(12, f.hasEL3) | at(16, f.mixedEndianLevel == 0) | at(20, memory.granule16K) |
        at(24, memory.granule64K ? 0 : absent) | at(28, memory.granule4K ? 0 : absent) | at(56, f.hasFgt) |
        at(60, f.enhancedCounterVirtualizationLevel);
}

std::uint64_t memoryFeatures1(const CoreFeatures &f, const CoreMemoryConfiguration &memory)
{
    const std::uint64_t pan = !f.hasPstatePan ? 0 : f.hasEnhancedPan ? 3 : f.architectureVersion >= 82 ? 2 : 1;
    return at(0, memory.hardwareUpdateLevel) | at(4, memory.vmidBits == 16 ? 2 : 0) | at(8, f.hasVirtualizationHostExtensions) |
        at(12, memory.pageBasedHardwareAttributes ? 2 : memory.hierarchicalPermissionDisables) | at(16, f.hasLimitedOrdering) |
        at(20, pan) | at(28, memory.stage2Xnx) | at(40, f.hasHcrxEL2) | at(52, f.hasTidcp1);
}

std::uint64_t memoryFeatures2(const CoreFeatures &f, const CoreMemoryConfiguration &memory)
{
    return at(0, memory.commonNotPrivate) | at(4, f.hasPstateUao) | at(8, memory.hasLoadStoreMultipleOrdering) |
        at(16, memory.largeVirtualAddress) | at(24, f.hasVncrEL2 ? 2 : f.hasNestedVirtualization) |
        at(28, memory.smallPageTables) | at(48, memory.ttlHint) | at(52, memory.blockChangeLevel) |
        at(56, f.virtualizationTrapsLevel) | at(60, memory.e0pd);
}

std::uint64_t cacheType(const CoreMemoryConfiguration &memory, const CoreCacheConfiguration &caches)
{
    // Without a cache the registers report lines of 64 bytes: software steps through memory by them.
    constexpr std::uint32_t wordsOf64Bytes = 4;
    const auto smallestLine = [&](const auto &levels) -> std::uint64_t {
        std::uint32_t smallest = 15;
        for (const CacheDescriptor &level : levels) {
            if (level.present())
                smallest = std::min(smallest, level.lineLengthCode);
        }
        return smallest == 15 ? wordsOf64Bytes : smallest;
    };
    return at(0, smallestLine(caches.instructionCaches)) | std::uint64_t{memory.ctrL1Ip & 3} << 14 |
        at(16, smallestLine(caches.dataCaches)) | at(20, wordsOf64Bytes) | at(24, wordsOf64Bytes) | 1ull << 31;
}

std::uint64_t cacheLevels(const CoreCacheConfiguration &caches)
{
    enum : std::uint64_t { None, InstructionOnly, DataOnly, Separate, Unified };

    std::uint64_t value = 0;
    for (unsigned i = 0; i + 1 < CoreCacheConfiguration::maxLevels; ++i) {
        const CacheDescriptor &data = caches.dataCaches[i];
        const bool instruction = caches.instructionCaches[i].present();
        const bool unified = data.kind == CacheDescriptor::Unified || data.kind == CacheDescriptor::TaggedUnified;
        const std::uint64_t type = unified ? Unified : (instruction ? InstructionOnly : None) + (data.present() ? DataOnly : None);
        value |= type << 3 * i;
    }
    return value | std::uint64_t{caches.louisIsZero ? 0 : caches.levelOfUnificationInnerShareable} << 21 |
        std::uint64_t{caches.levelOfCoherence} << 24 | std::uint64_t{caches.levelOfUnificationUniprocessor} << 27;
}

}

IdentificationValues::IdentificationValues(const CoreFeatures &features, const CoreMemoryConfiguration &memory,
                                           const CoreCacheConfiguration &caches)
    : aa64pfr0(processorFeatures(features))
    , aa64pfr1(at(0, features.branchTargetChecks) | at(4, features.pstateSsbsType) | at(8, features.memoryTaggingSupportLevel) |
               at(32, features.speculationRestrictionFraction) | at(36, features.hasNmi))
    , aa64dfr0(debugFeatures(features))
    , aa64isar0(instructionFeatures0(features))
    , aa64isar1(instructionFeatures1(features, caches))
    , aa64isar2(instructionFeatures2(features))
    , aa64mmfr0(memoryFeatures0(features, memory, caches))
    , aa64mmfr1(memoryFeatures1(features, memory))
    , aa64mmfr2(memoryFeatures2(features, memory))
    , ctr(cacheType(memory, caches))
    , clidr(cacheLevels(caches))
    , aidr(features.aidr)
    , lorid(at(0, memory.numberOfLORegions) | at(16, memory.numberOfLORegionDescriptors))
{
    if (features.max32BitEL >= 0)
        describeAArch32(features, memory);
}

void IdentificationValues::describeAArch32(const CoreFeatures &f, const CoreMemoryConfiguration &memory)
{
    const auto word = [](auto... fields) { return static_cast<std::uint32_t>((std::uint64_t{0} | ... | fields)); };
    const std::uint64_t pan = !f.hasPstatePan ? 0 : f.architectureVersion >= 82 ? 2 : 1;

    // Instruction sets A32 and T32 as version 8 has them, and Jazelle without any of its instructions
    pfr0 = word(0x131, at(16, f.speculationRestrictionLevel), at(24, f.hasPstateDit), at(28, aa64pfr0 >> 28));
    pfr1 = word(1, at(4, f.hasEL3), at(12, f.hasEL2), at(16, 1));
    pfr2 = word(at(4, f.pstateSsbsType != 0));
    dfr0 = word(aa64dfr0 & 15, at(4, f.hasEL3 ? aa64dfr0 : 0), at(24, f.pmuVersion));
    constexpr std::uint64_t secureDebug = 5;
    didr = word(at(12, f.hasEL3 ? secureDebug : 0), at(16, aa64dfr0), at(20, aa64dfr0 >> 28), at(24, aa64dfr0 >> 12), at(28, aa64dfr0 >> 20));
    constexpr std::uint64_t longDescriptorsAndPxn = 5;
    mmfr0 = 0x10201100 | longDescriptorsAndPxn;
    mmfr1 = 0x40000000;
    mmfr2 = 0x01260000;
    mmfr3 = word(0x02102211, at(16, pan));
    mmfr4 = word(at(4, f.hasActlr2), at(8, memory.stage2XnxInAArch32), at(12, memory.commonNotPrivate),
                 at(16, memory.pageBasedHardwareAttributes ? 2 : memory.aarch32HierarchicalPermissionDisables));
    isar0 = 0x02101110;
    isar1 = 0x13112111;
    isar2 = 0x21232042;
    isar3 = 0x01112131;
    isar4 = word(0x00010142, at(12, f.hasEL3));
    isar5 = word(at(0, f.hasSevl), at(4, f.hasAes ? 2 : 0), at(8, f.hasSha1), at(12, f.hasSha256), at(16, f.hasCrc32),
                 at(24, f.hasRoundingDoublingMultiplyAccumulate), at(28, f.hasComplexNumber));
    isar6 = word(at(0, f.hasJavascriptConversion), at(4, f.hasDotProduct), at(8, f.hasFp16Fmlal), at(12, f.hasSpeculationBarrier),
                 at(16, f.hasPredictionRestriction), at(20, f.hasAArch32Bf16), at(24, f.hasAArch32I8mm));
}
