#include "Models/Products/UnpredictableChoices.h"

#include "Core/Unpredictable/QORv8UnpredictablePolicy.h"
#include "Models/Products/DecodeChoices.h"

using namespace product;

namespace {

using Attributes = MemoryAttributes;

// Those that make the same choices.
constexpr Products likeFolby = folbys | Furno | kelbins, likeKiplo = kiplos | kaldos | torviks;

constexpr struct ReservedTypes {
    Products products;
    ReservedMemoryTypes types;
} reservedMemoryTypes[] = {
    {gadrels | likeKiplo, {.values = 0xFE60, .attributes = {.shareability = Attributes::OuterShareable}, .setsShareability = true}},
    {likeFolby, {.values = 1 << 6, .attributes = {.inner = Attributes::WriteBackBothAllocate, .outer = Attributes::WriteBackBothAllocate}}},
    {gumbras | Halvo, {.values = 1 << 6, .remapped = 1 << 6, .attributes = {.type = Attributes::DeviceNGnRnE, .shareability = Attributes::OuterShareable}, .setsShareability = true}},
};
static_assert(coversEach(reservedMemoryTypes, &ReservedTypes::products, fromVersion8 & ~(Vindar | Jarlo | realTimes)), "these do as the architecture proposes");

std::uint8_t replaceAttributeLikeGumbra(std::uint8_t byte)
{
    return byte & 4;
}

std::uint8_t replaceAttributeLikeHalvo(std::uint8_t byte)
{
    return byte >= 0x10 ? 0 : byte >= 0x0C ? 8 : byte;
}

// --- What becomes of the attributes that translation finds

constexpr std::uint32_t bothAllocate = Attributes::ReadAllocate | Attributes::WriteAllocate;

bool isOf(std::uint32_t caching, std::uint32_t kind)
{
    return (caching & Attributes::KindMask) == kind;
}

void adjustLikeFolby(Attributes &memory)
{
    if (!memory.isNormal())
        return;
    memory.outer &= ~Attributes::Transient;
    if (isOf(memory.inner, Attributes::WriteBack) && isOf(memory.outer, Attributes::WriteBack))
        return;
    memory.inner &= ~Attributes::Transient;
    if (isOf(memory.inner, Attributes::WriteBack))
        memory.inner |= bothAllocate;
    else if (isOf(memory.inner, Attributes::WriteThrough))
        memory.inner = Attributes::WriteThroughReadAllocate;
}

void adjustLikeKiplo(Attributes &memory)
{
    if (!memory.isNormal())
        return;
    if (isOf(memory.inner, Attributes::WriteThrough))
        memory.inner = Attributes::NonCacheable;
    if (isOf(memory.outer, Attributes::WriteThrough))
        memory.outer = Attributes::NonCacheable;
    else if (memory.outer == (Attributes::WriteBack | Attributes::ReadAllocate))
        memory.outer = Attributes::WriteBackBothAllocate;
}

void adjustLikeGumbra(Attributes &memory)
{
    if (memory.isNormal() && memory.inner == (Attributes::WriteBack | Attributes::ReadAllocate))
        memory.inner = Attributes::WriteBackBothAllocate;
}

void adjustVindar(Attributes &memory)
{
    if (!memory.isNormal()) {
        memory.setCaching(Attributes::NonCacheable);
        memory.shareability = Attributes::OuterShareable;
        return;
    }
    if (isOf(memory.inner, Attributes::WriteThrough))
        memory.inner = Attributes::NonCacheable;
    if (isOf(memory.inner, Attributes::NonCacheable) || !isOf(memory.outer, Attributes::WriteBack)) {
        memory.setCaching(Attributes::NonCacheable);
    } else {
        memory.inner |= bothAllocate;
        if (memory.outer & bothAllocate)
            memory.outer |= bothAllocate;
    }
    memory.outer &= ~Attributes::Transient;
    if (memory.inner == Attributes::NonCacheable || memory.shareability == Attributes::InnerShareable)
        memory.shareability = Attributes::OuterShareable;
}

void adjustJarlo(Attributes &memory)
{
    if (!memory.isNormal()) {
        memory.setCaching(Attributes::NonCacheable);
        memory.shareability = Attributes::OuterShareable;
        return;
    }
    if (isOf(memory.outer, Attributes::WriteThrough))
        memory.outer = Attributes::NonCacheable;
    memory.outer &= ~Attributes::Transient;
    if (isOf(memory.inner, Attributes::WriteThrough) || memory.inner == Attributes::NonCacheable || memory.outer == Attributes::NonCacheable)
        memory.setCaching(Attributes::NonCacheable);
}

void adjustLurvo(Attributes &memory)
{
    if (!memory.isNormal())
        return;
    memory.inner &= ~Attributes::Transient;
    memory.outer = (memory.outer | (memory.outer & Attributes::KindMask ? bothAllocate : 0)) & ~Attributes::Transient;
}

void adjustObrin(Attributes &memory)
{
    memory.inner &= ~Attributes::Transient;
}

// --- Which cache stands for one that the core lacks, as CSSELR selects it

void selectFirst(std::uint32_t &selection)
{
    selection = 0;
}

void selectAmongFirstLevels(std::uint32_t &selection)
{
    selection &= ~8u;
}

void selectAmongTwoLevels(std::uint32_t &selection)
{
    selection &= ~0xCu;
}

// Instruction caches are of the first level only.
void selectVindar(std::uint32_t &selection)
{
    const std::uint32_t level = selection >> 1 & 7, nearest = level < 3 ? level : level & 2;
    selection = nearest << 1 | (selection & 1 && nearest == 0);
}

// --- Breakpoints on instructions that they select in part

using PartialBreakpoint = UnpredictablePolicy::PartialBreakpoint;
constexpr std::uint32_t secondHalf = 12;

bool breakLikeKiplo(const PartialBreakpoint &point)
{
    return !point.isOfT32 && point.instruction == point.address && point.bytes == secondHalf;
}

bool breakLikeHalvo(const PartialBreakpoint &point)
{
    return point.isOfT32 || point.instruction != point.address;
}

bool breakLikeJarlo(const PartialBreakpoint &point)
{
    return point.isOfT32 || point.bytes == secondHalf;
}

constexpr struct {
    Products products;
    bool (*matches)(const PartialBreakpoint &);
} partialBreakpoints[] = {{likeKiplo, breakLikeKiplo}, {Halvo, breakLikeHalvo}, {Jarlo, breakLikeJarlo}};

// --- Which breakpoint stands for one that can't be linked. Those that match contexts are 4 and 5.

constexpr struct {
    Products products;
    std::uint32_t (*replace)(std::uint32_t number, bool isLinked, bool isOfBreakpoint);
} breakpointLinks[] = {
    {(likeFolby & ~Fiskel) | lurvos, [](std::uint32_t, bool, bool) { return 0u; }},
    {likeKiplo | Vindar, [](std::uint32_t number, bool, bool) { return number; }},
    {gadrels, [](std::uint32_t number, bool isLinked, bool isOfBreakpoint) { return isLinked && !isOfBreakpoint ? (number & 1) | 4 : number; }},
    {gumbras | Halvo, [](std::uint32_t number, bool isLinked, bool) { return isLinked ? number | 4 : number & ~4u; }},
    {Jarlo | Obrin, [](std::uint32_t number, bool, bool) { return number == 4 || number == 5 ? number : 0; }},
};

constexpr struct {
    Products products;
    void (*replace)(std::uint32_t &selection);
} absentCaches[] = {{Furno, selectFirst}, {Vindar, selectVindar}, {Obrin, selectAmongTwoLevels}, {Jarlo, selectAmongFirstLevels}};

constexpr struct Adjustment {
    Products products;
    void (*adjust)(Attributes &);
} attributeAdjustments[] = {
    {likeFolby, adjustLikeFolby}, {likeKiplo, adjustLikeKiplo}, {gumbras | Halvo, adjustLikeGumbra}, {Vindar, adjustVindar}, {Jarlo, adjustJarlo},
    {lurvos, adjustLurvo}, {Obrin, adjustObrin},
};
static_assert(coversEach(attributeAdjustments, &Adjustment::products, fromVersion8 & ~gadrels), "these take attributes as they are");

}

void chooseForProduct(Products product, QORv8UnpredictableConfiguration &choices)
{
    choices.decodeChoices = decodeChoicesOf(product);
    for (const auto &row : reservedMemoryTypes)
        if (row.products & product)
            choices.reservedMemoryTypes = row.types;
    for (const auto &row : attributeAdjustments)
        if (row.products & product)
            choices.adjustMemoryAttributes = row.adjust;

    for (const auto &row : absentCaches)
        if (row.products & product)
            choices.replaceAbsentCache = row.replace;
    for (const auto &row : partialBreakpoints)
        if (row.products & product)
            choices.matchesPartialBreakpoint = row.matches;
    for (const auto &row : breakpointLinks)
        if (row.products & product)
            choices.replaceBreakpointLink = row.replace;
    choices.loadsPcFromUnaligned = product & (Furno | Jarlo);
    choices.refusesAtomicsWithoutSharing = product == Vindar;
    choices.ignoresContextOfBreakpoints = choices.reportsStartOfWatchedAccess = product == Jarlo;
    if (product & (gumbras | Halvo))
        choices.replaceReservedAttribute = product & gumbras ? replaceAttributeLikeGumbra : replaceAttributeLikeHalvo;
    choices.absentCachesReadAsZero = product & (gumbras | Halvo | Vindar | Jarlo | Obrin);
    if (product & (gadrels | likeKiplo | Vindar | Jarlo | Obrin))
        choices.absentCacheLevels = product & (gadrels | Obrin) ? 1 : product & likeKiplo ? 2 : 3;

    if (product & (gumbras | Halvo)) {
        choices.hasUnsupportedExclusiveFault = true;
        choices.tsizeAborts = product == Halvo;
    }
    choices.updatesUncachedTables = !(product & (likeKiplo | kelbins | Halvo | Vindar | Jarlo));
    choices.updatesTablesThatAreNotShared = product != Vindar;
    choices.questionsNeedNoUpdate = product & (Vindar | Jarlo);
    if (product == Jarlo)
        choices.substituteGranule = 14;
    if (product & (Lysko | Obrin))
        choices.log2WatchpointUnit = product == Lysko ? 3 : 4;
    choices.replacesTaggedMemory = product & (Vindar | Jarlo);
}
