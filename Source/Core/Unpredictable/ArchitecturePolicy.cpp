#include "Core/Unpredictable/ArchitecturePolicy.h"

#include "Core/Unpredictable/ArchitectureDecodeModifier.h"
#include "Features/ControlRegisterBits.h"

#include <algorithm>
#include <cmath>

// What every core does where the architecture leaves a choice, as the core's ArchitectureChoices say.

ArchitecturePolicy::ArchitecturePolicy(const ArchitectureChoices &configuration)
    : config(configuration), usual(configuration), decodeModifier(std::make_unique<ArchitectureDecodeModifier>(config))
{
}

ArchitecturePolicy::~ArchitecturePolicy() = default;

bool ArchitecturePolicy::acceptsUpperBits(std::uint64_t &address)
{
    const unsigned signBit = config.largeVirtualAddress ? 52 : 48;
    const std::int64_t extended = static_cast<std::int64_t>(address << (63 - signBit)) >> (63 - signBit);
    if (address == static_cast<std::uint64_t>(extended))
        return true;
    if (config.vncrUpperBitsMismatch == 0)
        return false;
    if (config.vncrUpperBitsMismatch == 1)
        address = extended;
    return true;
}

ExclusiveOutcome ArchitecturePolicy::exclusiveOutcome(std::uint32_t threshold) const
{
    if (config.exclusiveAbortMemtype < threshold)
        return ExclusiveOutcome::Allowed;
    return config.hasUnsupportedExclusiveFault ? ExclusiveOutcome::UnsupportedExclusiveFault : ExclusiveOutcome::ExternalAbort;
}

TableUpdate ArchitecturePolicy::updateUnsupportedTable(const MemoryAttributes &table, bool isQuestion)
{
    const bool isShared = table.shareability != MemoryAttributes::NonShareable;
    if ((config.updatesUncachedTables || table.isWriteBack()) && (config.updatesTablesThatAreNotShared || isShared))
        return TableUpdate::Made;
    return isQuestion && config.questionsNeedNoUpdate ? TableUpdate::Skipped : TableUpdate::Refused;
}

void ArchitecturePolicy::reservedMemoryType(std::uint32_t texCB, bool texRemap, MemoryAttributes &attributes)
{
    const ReservedMemoryTypes &types = config.reservedMemoryTypes;
    if (!(texRemap ? types.remapped >> (texCB & 7) & 1 : types.values >> (texCB & 31) & 1))
        return;
    const std::uint32_t shareability = types.setsShareability ? types.attributes.shareability : attributes.shareability;
    attributes = types.attributes;
    attributes.shareability = shareability;
}

std::uint64_t ArchitecturePolicy::resolveNestedVirtualization(std::uint64_t hcr)
{
    constexpr std::uint64_t nv = std::uint64_t{1} << Hcr::NV, nv1 = std::uint64_t{1} << Hcr::NV1;
    if ((hcr & (nv | nv1)) != nv1)
        return hcr;
    switch (config.nestedVirtualizationNv) {
    case 1: return hcr | nv;
    case 2: return hcr & ~nv1;
    default: return hcr;
    }
}

// --- Copying and setting memory: how much of a block the prologue, main and epilogue instructions do, and in which pieces.
// "kind" is that of the instruction: MemoryBlockInstruction::kind().

namespace {

std::uint64_t magnitude(std::int64_t n)
{
    return n < 0 ? 0 - static_cast<std::uint64_t>(n) : n;
}

std::int64_t withSignOf(std::int64_t n, std::uint64_t size)
{
    return static_cast<std::int64_t>(n < 0 ? 0 - size : size);
}

std::uint64_t alignTo16(std::uint64_t size)
{
    return (size + 15) & ~std::uint64_t{15};
}

// In single precision, whose rounding decides where the parts of a long copy end.
std::uint64_t percentOf(std::uint64_t size, std::uint32_t percent)
{
    return static_cast<std::uint64_t>(static_cast<float>(size) * (static_cast<float>(percent) / 100.0f));
}

// Estimates the size of a whole block from what the prologue has left of it.
std::uint64_t wholeSize(std::uint64_t size, std::uint32_t percent)
{
    return static_cast<std::uint64_t>(std::ceil(static_cast<float>(size) * (static_cast<float>(percent) / 100.0f + 1.0f)));
}

}

std::int64_t ArchitecturePolicy::mopsCopyBlockSize(std::uint64_t, std::uint64_t, std::int64_t n, std::uint64_t)
{
    return std::min<std::uint64_t>(magnitude(n), config.mopsCopyBlockSize);
}

std::int64_t ArchitecturePolicy::mopsCopyPrologueSize(std::uint64_t, std::uint64_t, std::int64_t n)
{
    return withSignOf(n, percentOf(magnitude(n), config.mopsCopyPreSize));
}

std::int64_t ArchitecturePolicy::mopsCopyEpilogueSize(std::uint64_t, std::uint64_t, std::int64_t n, std::int32_t kind)
{
    if (kind != 1 && kind != 4)
        return n;
    return withSignOf(n, percentOf(wholeSize(magnitude(n), config.mopsCopyPreSize), config.mopsCopyPostSize));
}

bool ArchitecturePolicy::mopsCopyOptionCheck(std::uint64_t, std::uint64_t, std::int64_t n, bool usesOptionA, bool isNegative, bool, std::int32_t kind)
{
    if (kind == 4 || kind == 5)
        return false;
    if (kind == 1 || kind == 2)
        return usesOptionA ? n > 0 : isNegative;
    return true;
}

std::int64_t ArchitecturePolicy::mopsSetBlockSize(std::uint64_t, std::int64_t n, std::uint64_t)
{
    return std::min<std::uint64_t>(magnitude(n), config.mopsSetBlockSize);
}

std::int64_t ArchitecturePolicy::mopsSetPrologueSize(std::uint64_t, std::int64_t n, std::int32_t kind)
{
    const std::uint64_t size = percentOf(magnitude(n), config.mopsSetPreSize);
    return withSignOf(n, kind == 3 ? alignTo16(size) : size);
}

std::int64_t ArchitecturePolicy::mopsSetEpilogueSize(std::uint64_t, std::int64_t n, std::int32_t kind)
{
    if (kind != 1 && kind != 4)
        return n;
    const auto align = [kind](std::uint64_t size) { return kind == 4 ? alignTo16(size) : size; };
    const std::uint64_t size = align(wholeSize(magnitude(n), config.mopsSetPreSize));
    return withSignOf(n, align(percentOf(size, config.mopsSetPostSize)));
}

bool ArchitecturePolicy::mopsSetOptionCheck(std::uint64_t address, std::int64_t n, bool flag, std::uint8_t, std::int32_t kind)
{
    if (kind <= 0 || kind == 3 || kind >= 6)
        return true;
    if (kind >= 4 && config.mopsSetgUnalignedMismatchFault && ((n != 0 && address % 16) || n % 16))
        return true;
    return flag && n > 0;
}
