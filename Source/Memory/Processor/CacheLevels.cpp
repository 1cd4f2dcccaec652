#include "Memory/Processor/CacheLevels.h"

#include "Cache/Cache.h"
#include "Cache/LatencyNames.h"
#include "Features/CoreCacheConfiguration.h"
#include "Features/CoreFeatures.h"
#include "Framework/SerializationInterface.h"
#include "Framework/ComponentTrace.h"

#include <algorithm>
#include <bit>

namespace {

using kq::EnumName;
using kq::FieldKind;
using kq::TraceField;

constexpr EnumName sides[] = {{CacheOperation::Instruction, "Instruction"}, {CacheOperation::Data, "Data"}, {CacheOperation::Both, "Instruction and Data"}};
constexpr EnumName functions[] = {{CacheOperation::Clean, "Clean"}, {CacheOperation::Invalidate, "Invalidate"}, {CacheOperation::CleanInvalidate, "Clean and Invalidate"}};
constexpr EnumName scopes[] = {
    {CacheOperation::BySetWay, "By Set/Way"},
    {CacheOperation::ToCoherency, "By MVA to PoC"},
    {CacheOperation::ToUnification, "By MVA to PoU"},
    {CacheOperation::All, "All to PoU"},
    {CacheOperation::AllInnerShareable, "All Inner Shareable to PoU"},
    {CacheOperation::ToPhysicalAliasing, "By PA to PoPA"},
    {CacheOperation::ToPersistence, "By MVA to All PoP operations"}, // only on cores that have such operations
};

// Memory types that tell the next caches and the bus how far maintenance goes; persistence has one of its own.
constexpr std::uint32_t physicalAliasingType = 0x0F, deep = 0x10, coherencyType = 0xFF;

std::array<TraceField, 5> maintenanceFields(std::uint16_t registerBytes, bool hasPersistence)
{
    return {{{"CORE_NUM", "Core number in a multi processor.", FieldKind::Unsigned, 1},
             {"SIDE", "Inst / Data.", FieldKind::Enumeration, 1, 0, sides},
             {"FUNCTION", "Clean / Invalidate", FieldKind::Enumeration, 1, 0, functions},
             {"SCOPE", "Affected region", FieldKind::Enumeration, 1, 0, std::span(scopes).first(std::size(scopes) - !hasPersistence)},
             {"DATA", "Specified MVA or Set/way", FieldKind::Unsigned, registerBytes}}};
}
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

CacheLevels::CacheLevels(Memory &memory, const CoreFeatures &features, const CoreCacheConfiguration &caches)
    : memory(memory)
    , features(features)
    , caches(caches)
    , maintenance("CACHE_MAINTENANCE_OP", "Cache Maintenance Operation", maintenanceFields(features.profile == CoreFeatures::SixtyFourBitProfile ? 8 : 4, caches.persistenceLevel != 0))
    , undefinedContents("ArchMsg.Warning.cache_contents_unknown",
                        features.hasMonitorMode() ? undefinedDescription : undefinedDescriptionWithoutStates, undefinedFields)
{
    maintenance.addActiveFlag(&isMaintenanceTraced);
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

// A line is undefined until software invalidates it. Saved are run lengths: so many defined lines, so many undefined ones, and so on.
void CacheLevels::serialize(cp::SerializationInterface &serializer)
{
    constexpr const char *name = "undefined_contents";
    if (!serializer.has(name)) { // a checkpoint from before this was saved: everything counts as defined, without warnings
        undefinedInstructions = 0;
        undefinedLineCount = 0;
        return;
    }
    serializer.start_object(name);
    serializer.field("instructions", &undefinedInstructions);
    std::vector<std::uint32_t> runs(1);
    for (const std::vector<bool> &lines : undefinedLines)
        for (const bool isUndefined : lines) {
            if (isUndefined == runs.size() % 2)
                runs.push_back(0);
            ++runs.back();
        }
    cp::elementsField<std::uint32_t>(serializer, "lines", runs, [&](std::uint32_t &length) { serializer.field(nullptr, &length); });
    serializer.end_object(name);
    if (serializer.is_saving())
        return;
    std::size_t run = 0;
    undefinedLineCount = 0;
    for (std::vector<bool> &lines : undefinedLines)
        for (std::size_t line = 0; line < lines.size(); ++line) {
            while (run < runs.size() && runs[run] == 0)
                ++run;
            lines[line] = run % 2;
            undefinedLineCount += lines[line];
            if (run < runs.size())
                --runs[run];
        }
}

void CacheLevels::setEnabled(bool data, bool instruction, bool nonSecure)
{
    if (!caches.warnsOfUnknownContents)
        return;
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
    if (caches.ignoresMaintenance)
        return true;
    const bool isBySetWay = operation.scope == Operation::BySetWay, isData = operation.side != Operation::Instruction;
    const bool keepsData = isData && operation.function == Operation::Invalidate && (operation.keepsData || context.keepsData || caches.invalidationsClean);
    const Operation::Function function = isBySetWay && keepsData ? Operation::CleanInvalidate : operation.function;
    maintenance.fire(features.coreIndex, operation.side, function, operation.isPersistent() ? Operation::ToPersistence : operation.scope, operand);

    const bool nonSecure = context.space & 1;
    if (operation.isByVirtualAddress())
        return maintainAddress(operation, operand, keepsData);
    if (operation.scope == Operation::ToPhysicalAliasing) {
        Location location{operand, {}};
        location.attributes.attributes = physicalAliasingType | qx::MemoryAttributes::OuterShareable | (operand >> 63 ? qx::MemoryAttributes::NonSecure : 0u)
                                         | (operand >> 62 & 1 ? qx::MemoryAttributes::ExtendedSecurity : 0u);
        location.address &= (std::uint64_t{1} << caches.physicalAddressBits) - 1;
        if (isNeeded(caches.modelsDataCaches, location.attributes))
            memory.maintainLine(qx::TransactionKind::CleanInvalid, location);
    } else if (isBySetWay) {
        const Place place = placeOf(static_cast<std::uint32_t>(operand));
        if (function == Operation::Invalidate && !nonSecure)
            define(place);
        if (cache::Cache *const cache = dataCaches[place.level]; cache)
            cache->maintainSetWay({.cleans = function != Operation::Invalidate, .invalidates = function != Operation::Clean}, place.set, place.way, context.space);
    } else {
        if (isData)
            maintainData(function, std::min<std::size_t>(operand, dataCaches.size()));
        if (operation.side == Operation::Data)
            return true;
        undefinedInstructions &= nonSecure ? ~NonSecure : 0;
        const bool isForOthers = operation.scope == Operation::AllInnerShareable || context.reachesOthers;
        if (isForOthers && others && isNeeded(caches.modelsInstructionCaches, {.attributes = qx::MemoryAttributes::InnerShareable}))
            others->broadcastInstructionInvalidate(nullptr);
        else
            invalidateInstructions(nullptr);
    }
    return true;
}

void CacheLevels::maintainData(CacheOperation::Function function, std::size_t levels)
{
    for (std::size_t level = 0; level < levels; ++level) {
        if (function == CacheOperation::Invalidate && undefinedLineCount) {
            std::vector<bool> &lines = undefinedLines[level];
            undefinedLineCount -= static_cast<std::uint32_t>(std::ranges::count(lines, true));
            lines.assign(lines.size(), false);
        }
        if (cache::Cache *const cache = dataCaches[level])
            cache->maintainAll({.cleans = function != CacheOperation::Invalidate, .invalidates = function != CacheOperation::Clean}, cache::Cache::everySpace);
    }
}

bool CacheLevels::maintainAddress(const CacheOperation &operation, std::uint64_t address, bool keepsData)
{
    using Handling = CoreCacheConfiguration::UnificationHandling;
    using Kind = qx::TransactionKind;
    const bool isData = operation.side == CacheOperation::Data, invalidates = operation.function == CacheOperation::Invalidate;
    const Handling handling = operation.onlyTranslates                           ? Handling::OnlyFaults
                              : operation.scope != CacheOperation::ToUnification ? Handling::Performed
                              : isData                                           ? caches.dataToUnification
                                                                                 : caches.instructionsToUnification;
    if (handling == Handling::Ignored)
        return true;
    Location location;
    if (!memory.locate(address, operation, location))
        return false;
    if (handling == Handling::OnlyFaults)
        return true;
    if (!isData) {
        const cache::SpaceAddress line(location.address, location.attributes);
        if (others && isNeeded(caches.modelsInstructionCaches, location.attributes))
            others->broadcastInstructionInvalidate(&line);
    } else if (isNeeded(caches.modelsDataCaches, location.attributes)) {
        constexpr std::uint32_t types = qx::MemoryAttributes::InnerMask | qx::MemoryAttributes::OuterMask;
        std::uint32_t reach = coherencyType;
        if (operation.isPersistent())
            reach = cache::Cache::persistenceType | (operation.scope == CacheOperation::ToDeepPersistence ? deep : 0);
        else if (operation.scope == CacheOperation::ToUnification && !(others && others->areThereOthers())) // nobody outside the cluster reads code from memory
            reach = cache::Cache::unificationType;
        location.attributes.attributes = (location.attributes.attributes & ~types) | reach;
        memory.maintainLine(operation.function == CacheOperation::Clean ? Kind::CleanShared : invalidates && !keepsData ? Kind::MakeInvalid : Kind::CleanInvalid, location);
    }
    return true;
}

bool CacheLevels::isNeeded(bool isModelled, const qx::MemoryAttributes &memory) const
{
    return isModelled || (others && others->reachesOthers(memory.attributes & qx::MemoryAttributes::ShareabilityMask));
}

void CacheLevels::invalidateInstructions(const cache::SpaceAddress *line)
{
    if (instructionCache)
        instructionCache->invalidateInstructions(line);
}

void CacheLevels::dropReplacedCode(const Location &start, std::uint64_t size)
{
    if (!others || !caches.modelsInstructionCaches)
        return;
    const std::uint64_t lineLength = caches.instructionCaches[0].geometry().lineLength;
    for (std::uint64_t address = start.address & -lineLength; address < start.address + size; address += lineLength) {
        const cache::SpaceAddress line(address, start.attributes);
        others->broadcastInstructionInvalidate(&line);
    }
}

void CacheLevels::reportIfInReset(const DVM::Message &message) const
{
    for (const cache::Cache *const own : {instructionCache, dataCaches[0]})
        if (own)
            own->reportIfInReset(message);
}

std::uint64_t CacheLevels::getCost(const CacheOperation &operation, std::uint64_t operand) const
{
    const auto costOf = [](const cache::Cache *cache) { return cache ? cache->getLatencies().maintenance : 0; };
    if (operation.side == CacheOperation::Instruction)
        return costOf(instructionCache);
    if (operation.scope == CacheOperation::BySetWay)
        return costOf(dataCaches[placeOf(static_cast<std::uint32_t>(operand)).level]);
    std::uint64_t ofAll = 0;
    for (std::uint64_t level = 0; operation.scope == CacheOperation::All && level < std::min<std::uint64_t>(operand, dataCaches.size()); ++level)
        ofAll += costOf(dataCaches[level]);
    return ofAll;
}

cache::Cache *CacheLevels::findCache(std::string_view prefix) const
{
    if (prefix == "icache" || prefix == "l1_icache")
        return instructionCache;
    if (prefix == "dcache" || prefix == "l1_dcache")
        return dataCaches[0];
    return prefix == "l2cache" || prefix == "l2_cache" ? dataCaches[1] : nullptr;
}

std::optional<std::uint64_t> CacheLevels::getLatency(std::string_view name) const
{
    const std::size_t dash = std::min(name.find('-'), name.size() - 1);
    const cache::Cache *const cache = findCache(name.substr(0, dash));
    const auto latency = cache::findLatency(name.substr(dash + 1));
    return cache && latency ? std::optional(cache->getLatencies().*latency) : std::nullopt;
}

bool CacheLevels::setLatency(std::string_view name, std::uint64_t value)
{
    const std::size_t dash = std::min(name.find('-'), name.size() - 1);
    cache::Cache *const cache = findCache(name.substr(0, dash));
    const auto latency = cache::findLatency(name.substr(dash + 1));
    if (cache && latency)
        cache->setLatency(latency, value);
    return cache && latency;
}

CacheLevels::Place CacheLevels::placeOf(std::uint32_t setAndWay) const
{
    const std::uint32_t level = caches.findDataCache(setAndWay >> 1 & 7);
    const CacheDescriptor &cache = caches.dataCaches[level];
    if (!cache.present())
        return {level, 0, ~0u};
    const unsigned wayBits = std::bit_width(cache.ways - 1), lineBits = cache.lineLengthCode + 2;
    return {level, setAndWay >> lineBits & ((1u << std::bit_width(cache.sets - 1)) - 1), wayBits ? setAndWay >> (32 - wayBits) : 0};
}

void CacheLevels::define(const Place &place)
{
    const CacheDescriptor &cache = caches.dataCaches[place.level];
    if (!undefinedLineCount || place.way >= cache.ways || place.set >= cache.sets)
        return;
    const auto line = undefinedLines[place.level].begin() + cache.sets * place.way + place.set;
    undefinedLineCount -= *line;
    *line = false;
}
