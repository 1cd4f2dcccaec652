#include "Memory/Processor/CacheLevels.h"

#include "Features/CoreCacheConfiguration.h"
#include "Features/CoreFeatures.h"
#include "Framework/ComponentTrace.h"

#include <bit>

namespace {

using kq::EnumName;
using kq::FieldKind;
using kq::TraceField;

constexpr EnumName sides[] = {{CacheOperation::Instruction, "Instruction"}, {CacheOperation::Data, "Data"}, {2, "Instruction and Data"}};
constexpr EnumName functions[] = {{CacheOperation::Clean, "Clean"}, {CacheOperation::Invalidate, "Invalidate"}, {CacheOperation::CleanInvalidate, "Clean and Invalidate"}};
constexpr EnumName scopes[] = {
    {CacheOperation::BySetWay, "By Set/Way"},
    {CacheOperation::ToCoherency, "By MVA to PoC"},
    {CacheOperation::ToUnification, "By MVA to PoU"},
    {CacheOperation::All, "All to PoU"},
    {CacheOperation::AllInnerShareable, "All Inner Shareable to PoU"},
    {CacheOperation::ToPersistence, "By MVA to All PoP operations"},
    {CacheOperation::ToPhysicalAliasing, "By PA to PoPA"},
};

constexpr TraceField maintenanceFields[] = {
    {"CORE_NUM", "Core number in a multi processor.", FieldKind::Unsigned, 1},
    {"SIDE", "Inst / Data.", FieldKind::Enumeration, 1, 0, sides},
    {"FUNCTION", "Clean / Invalidate", FieldKind::Enumeration, 1, 0, functions},
    {"SCOPE", "Affected region", FieldKind::Enumeration, 1, 0, scopes},
    {"DATA", "Specified MVA or Set/way", FieldKind::Unsigned, 8},
};
constexpr TraceField undefinedFields[] = {
    {"SIDE", "0 d-side cache or unified cache, 1 i-side", FieldKind::Unsigned, 1},
    {"REGIME", "Current translation regime", FieldKind::Unsigned, 1},
};
constexpr const char *undefinedDescription =
    "A cache has been activated without being invalidated and may contain UNKNOWN content.\n"
    "DISPLAY %{SIDE:(D|I)}-Cache was enabled in %{REGIME:(SECURE|NON_SECURE|HYP)} regime but was not\n"
    "    invalidated since power-on: cache lines could contain UNKNOWN content%{SIDE:(\n"
    "    Note: D-side caches must invalidate SECURE lines even if the cache is only used by NON_SECURE code\n"
    "    in order to ensure that unexpected dirty lines tagged SECURE are not naturally evicted|)";
constexpr const char *undefinedDescriptionWithoutStates =
    "DISPLAY %{SIDE:(D|I)}-Cache was enabled but was not invalidated since power-on: cache lines could contain UNKNOWN content";

}

CacheLevels::CacheLevels(AddressConverter &converter, const CoreFeatures &features, const CoreCacheConfiguration &caches)
    : converter(converter)
    , features(features)
    , caches(caches)
    , maintenance("CACHE_MAINTENANCE_OP", "Cache Maintenance Operation", maintenanceFields)
    , undefinedContents("ArchMsg.Warning.cache_contents_unknown",
                        features.hasEL3 ? undefinedDescription : undefinedDescriptionWithoutStates, undefinedFields)
{
}

void CacheLevels::registerTraceSources(kq::ComponentTrace &registry)
{
    registry.addTraceSource(&maintenance);
    registry.addTraceSource(&undefinedContents);
}

void CacheLevels::reset(bool cold)
{
    if (!cold)
        return;
    undefinedInstructions = Secure | NonSecure;
    undefinedLineCount = 0;
    for (std::size_t level = 0; level < undefinedLines.size(); ++level) {
        const CacheDescriptor &cache = caches.dataCaches[level];
        undefinedLines[level].assign(cache.ways * cache.sets, true);
        undefinedLineCount += cache.ways * cache.sets;
    }
}

void CacheLevels::setEnabled(bool data, bool instruction, bool nonSecure)
{
    if (instruction && undefinedInstructions & (nonSecure ? NonSecure : Secure)) {
        undefinedContents.fire(1, nonSecure);
        undefinedInstructions = 0;
    }
    if (data && undefinedLineCount) {
        undefinedContents.fire(0, nonSecure);
        undefinedLineCount = 0;
    }
}

bool CacheLevels::maintain(const CacheOperation &operation, std::uint64_t operand, const Context &context)
{
    using Operation = CacheOperation;
    const bool isBySetWay = operation.scope == Operation::BySetWay, isData = operation.side == Operation::Data;
    const bool keepsData = isData && operation.function == Operation::Invalidate && (operation.keepsData || context.keepsData || caches.invalidationsClean);
    const Operation::Function function = isBySetWay && keepsData ? Operation::CleanInvalidate : operation.function;
    maintenance.fire(features.coreIndex, operation.side, function, operation.scope, operand);

    if (operation.hasAddress()) {
        using Handling = CoreCacheConfiguration::UnificationHandling;
        const Handling handling = operation.scope != Operation::ToUnification ? Handling::Performed
                                  : isData                                    ? caches.dataToUnification
                                                                              : caches.instructionsToUnification;
        return handling == Handling::Ignored || converter.checkMaintenance(operand, isData && operation.function == Operation::Invalidate);
    }
    if (isBySetWay && function == Operation::Invalidate && !context.nonSecure)
        defineLine(static_cast<std::uint32_t>(operand));
    else if (!isData)
        undefinedInstructions &= context.nonSecure ? ~NonSecure : 0;
    return true;
}

void CacheLevels::defineLine(std::uint32_t setAndWay)
{
    const std::uint32_t level = setAndWay >> 1 & 7;
    const CacheDescriptor &cache = caches.dataCaches[level];
    if (!undefinedLineCount || !cache.present())
        return;
    const unsigned wayBits = std::bit_width(cache.ways - 1), lineBits = cache.lineLengthCode + 2;
    const std::uint32_t way = wayBits ? setAndWay >> (32 - wayBits) : 0;
    const std::uint32_t set = setAndWay >> lineBits & ((1u << std::bit_width(cache.sets - 1)) - 1);
    if (way >= cache.ways || set >= cache.sets)
        return;
    const auto line = undefinedLines[level].begin() + cache.sets * way + set;
    undefinedLineCount -= *line;
    *line = false;
}
