// Describes the caches of a core by the parameters of its cluster: sizes, latencies, prefetches, and how maintenance instructions work.

#include "Models/Configuration/Caches.h"

#include "Features/CoreFeatures.h"
#include "Framework/EnvironmentVariables.h"
#include "Framework/ParameterMap.h"
#include "Models/Configuration/ArchitectureOptions.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <string>

namespace {

struct Geometry {
    std::uint32_t size;
    std::uint32_t ways;
    std::uint32_t log2LineLength;

    std::uint32_t sets() const
    {
        const std::uint32_t waySize = ways << log2LineLength;
        return waySize == 0 ? 0 : size / waySize;
    }
};

CacheDescriptor describe(CacheDescriptor::Kind kind, const Geometry &geometry, std::uint32_t sets)
{
    CacheDescriptor cache;
    cache.kind = kind;
    cache.lineLengthCode = geometry.log2LineLength - 2;
    cache.ways = geometry.ways;
    cache.sets = sets;
    cache.readAllocate = true;
    cache.writeAllocate = cache.writeBack = kind != CacheDescriptor::Instruction;
    return cache;
}

// A level 2 or 3 cache. However small it is, it has at least one set, so that software can clean it set by set.
CacheDescriptor describeShared(CacheDescriptor::Kind kind, const Geometry &geometry)
{
    return geometry.size == 0 ? CacheDescriptor{} : describe(kind, geometry, std::max(geometry.sets(), 1u));
}

// Instruction caches have fewer of these parameters, and products don't offer all.
cache::Latencies readLatencies(const kq::ParameterMap &parameters, const std::string &cache)
{
    const auto read = [&](const char *name, auto &value) {
        if (parameters.contains(cache + name))
            value = static_cast<std::remove_reference_t<decltype(value)>>(parameters.getUint64(cache + name));
    };
    cache::Latencies latencies;
    read("-hit_latency", latencies.hit);
    read("-miss_latency", latencies.miss);
    read("-read_latency", latencies.readPerByte);
    read("-read_access_latency", latencies.readPerAccess);
    read("-read_bus_width_in_bytes", latencies.readWidth);
    read("-write_latency", latencies.writePerByte);
    read("-write_access_latency", latencies.writePerAccess);
    read("-write_bus_width_in_bytes", latencies.writeWidth);
    read("-snoop_issue_latency", latencies.snoop);
    read("-snoop_data_transfer_latency", latencies.snoopedDataPerByte);
    read("-maintenance_latency", latencies.maintenance);
    return latencies;
}

// Which prefetches are simulated. Environment variables override the parameters.
struct Prefetches {
    explicit Prefetches(const kq::ParameterMap &cluster)
    {
        const auto flag = [&](const char *parameter, VariableName variable) {
            if (const auto text = EnvironmentVariables::get_env(variable))
                return kq::parseBoolString(*text).value_or(false);
            return cluster.isOn(parameter);
        };
        const auto number = [&](const char *parameter, VariableName variable, std::uint32_t otherwise, std::uint32_t highest) {
            if (const auto text = EnvironmentVariables::get_env(variable))
                return static_cast<std::uint32_t>(std::clamp(std::strtol(text->c_str(), nullptr, 10), 0L, long{highest}));
            return cluster.findNumber(parameter, otherwise);
        };
        ofData = flag("dcache-prefetch_enabled", "KORVEX_ENABLE_DCACHE_PREFETCH");
        ofInstructions = flag("icache-prefetch_enabled", "KORVEX_ICACHE_PREFETCH_ENABLED");
        level = number("icache-prefetch_level", "KORVEX_ICACHE_PREFETCH_LEVEL", 0, 7);
        linesAhead = number("icache-nprefetch", "KORVEX_ICACHE_NPREFETCH", 1, INT32_MAX);
    }

    bool ofData, ofInstructions;
    std::uint32_t level, linesAhead; // of instruction prefetches
};

void configureGeometry(const kq::ParameterMap &cluster, const kq::ParameterMap &core, const CoreFeatures &features,
                       CoreCacheConfiguration &caches)
{
    constexpr std::uint32_t smallestLevel1Sets = 4;
    const bool isOfCluster = cluster.getBool("has_cluster_l1cache_size");
    const auto ofLevel1 = [&](const char *name) { return (isOfCluster && !core.contains(name) ? cluster : core).getUint32(name); };
    // A core's own level 2 cache is described by the core's parameters. Some products only have its size there: the ways are the cluster's.
    const auto ofLevel2 = [&](const char *name) { return (core.contains(name) ? core : cluster).getUint32(name); };
    const std::uint32_t lineLength = cluster.getUint32("cache-log2linelen");
    const std::uint32_t instructionLineLength = cluster.getUint32("icache-log2linelen");
    const bool hasTags = features.memoryTaggingSupportLevel == 2 || features.memoryTaggingSupportLevel == 3;
    const auto dataKind = hasTags ? CacheDescriptor::TaggedData : CacheDescriptor::Data;
    const auto unifiedKind = hasTags ? CacheDescriptor::TaggedUnified : CacheDescriptor::Unified;

    const Geometry instruction{ofLevel1("icache-size"), cluster.getUint32("icache-ways"),
                               instructionLineLength >= 4 ? instructionLineLength : lineLength};
    const Geometry data{ofLevel1("dcache-size"), cluster.getUint32("dcache-ways"), lineLength};
    const Geometry second{cluster.getBool("per_core_master_supported") ? 0 : ofLevel2("l2cache-size"), ofLevel2("l2cache-ways"), lineLength};

    CacheDescriptor &l1i = caches.instructionCaches[0];
    CacheDescriptor &l1d = caches.dataCaches[0];
    CacheDescriptor &l2 = caches.dataCaches[1];
    CacheDescriptor &l3 = caches.dataCaches[2];
    l1i = describe(CacheDescriptor::Instruction, instruction, std::max(instruction.sets(), smallestLevel1Sets));
    l1d = describe(dataKind, data, std::max(data.sets(), smallestLevel1Sets));
    l2 = describeShared(unifiedKind, second);
    l3 = describeLevel3(cluster, unifiedKind);
    l1i.latencies = readLatencies(cluster, "icache");
    l1d.latencies = readLatencies(cluster, "dcache");
    l2.latencies = readLatencies(core.contains("l2cache-size") ? core : cluster, "l2cache");
    caches.hasOwnLevel2 = cluster.getBool("memory.force_l2_per_core") || l3.present();
    caches.modelsDataCaches = modelsDataCaches(cluster);
    const Prefetches prefetches(cluster);
    caches.heedsPrefetches = caches.modelsDataCaches && prefetches.ofData;
    caches.modelsInstructionCaches = cluster.getBool("icache-state_modelled");
    caches.writesThroughLevel1 = cluster.isOn("l1cache_has_lurvo_cache_policy");

    l2.obeysOuterTypes = cluster.contains("memory.l2_cache.is_inner_cacheable") && !cluster.isOn("memory.l2_cache.is_inner_cacheable");
    CacheDescriptor *const levels[] = {&l1i, &l2};
    if (prefetches.ofInstructions && prefetches.level < std::size(levels))
        levels[prefetches.level]->fetchesAhead = prefetches.linesAhead;

    l1i.ccsidrOverride = cluster.getUint64("CCSIDR-L1I_override");
    l1d.ccsidrOverride = cluster.getUint64("CCSIDR-L1D_override");
    l2.ccsidrOverride = cluster.getUint64("CCSIDR-L2_override");
    l3.ccsidrOverride = cluster.getUint64("CCSIDR-L3_override");

    caches.levelOfCoherence = 1 + l2.present() + l3.present();
}

void configureMaintenance(const kq::ParameterMap &cluster, const ArchitectureOptions &options, CoreCacheConfiguration &caches)
{
    const bool forcesWriteBack = options.hasEL2 && resolveMandatoryFeature(options.is(ArchitectureOptions::V8_4), cluster, "has_stage2_fwb");
    if (!forcesWriteBack) {
        caches.levelOfUnificationInnerShareable = cluster.getUint32("unification-level");
        caches.levelOfUnificationUniprocessor = cluster.getUint32("unification-uniprocessor-level");
    }
    using Handling = CoreCacheConfiguration::UnificationHandling;
    caches.dataToUnification = static_cast<Handling>(cluster.getUint32("treat-dcache-cmos-to-pou-as-nop"));
    if (cluster.getBool("has_coherent_icache"))
        caches.instructionsToUnification = cluster.getUint32("treat-icache-cmos-to-pou-as-nop") ? Handling::OnlyFaults : Handling::Ignored;
    caches.invalidationsClean = cluster.getBool("treat-dcache-invalidate-as-clean-invalidate");
    caches.ignoresMaintenance = cluster.isOn("VAL_treat_cmo_as_NOP");
    caches.zeroesDevices = cluster.isOn("VAL_disable_needs_of_normal_mem_for_DCZVA");
    caches.warnsOfUnknownContents = !cluster.isOn("VAL_disable_cache_unknown_states_check");
    caches.louisIsZero = caches.levelOfUnificationInnerShareable == 0;

    if (options.is(ArchitectureOptions::V8_2))
        caches.persistenceLevel = 1
            + (options.is(ArchitectureOptions::V8_5) || resolveOptionalFeature(true, cluster, "has_cvadp_support"));
}

// Sets what isn't about caches alone, such as which accesses to Device memory fault.
void configureAccesses(const kq::ParameterMap &cluster, const ArchitectureOptions &options, CoreCacheConfiguration &caches)
{
    caches.physicalAddressBits = options.physicalAddressBits;
    caches.checkUnalignedDevice = caches.checkUnalignedStronglyOrdered = !cluster.getBool("VAL_allow_unaligned_SO_Dev");
    caches.abortExecutionFromDevice = cluster.getBool("abort_execution_from_device_memory");
    caches.innerIsOuterShareable = cluster.getBool("ish_is_osh");
    caches.isSlow = cluster.isOn("VAL_force_slow_memory");
    caches.buffersStores = cluster.isOn("has_writebuffer");
}

}

bool modelsDataCaches(const kq::ParameterMap &cluster)
{
    constexpr const char *ofLevel2 = "l2cache-state_modelled";
    const bool modelsLevel2 = cluster.isOn(ofLevel2);
    return cluster.getBool("dcache-state_modelled") || modelsLevel2;
}

CacheDescriptor describeLevel3(const kq::ParameterMap &cluster, CacheDescriptor::Kind kind)
{
    const std::uint32_t lineLength = cluster.getUint32("cache-log2linelen");
    std::uint32_t size = cluster.getUint32("l3cache-size"), ways = cluster.getUint32("l3cache-ways");
    if (cluster.contains("dxm_kind") && cluster.getString("dxm_kind").starts_with('C')) {
        constexpr std::uint32_t smallestOfThreeQuarters = 0x180000, usualWays = 16;
        if (cluster.getUint32("num_nodes") == 0) // the core is connected directly to the bus, without a level 3 cache
            size = 0;
        for (std::uint32_t threeQuarters = smallestOfThreeQuarters; threeQuarters <= 8 * smallestOfThreeQuarters; threeQuarters *= 2)
            if (size == threeQuarters && ways == usualWays)
                ways = usualWays * 3 / 4;
    }
    CacheDescriptor level3 = describeShared(kind, {size, ways, lineLength});
    level3.lineLengthCode = lineLength - 2; // even if the cache is absent: the unit in its place still keeps the cores' caches coherent
    level3.latencies = readLatencies(cluster, "l3cache");
    return level3;
}

void configureCaches(const kq::ParameterMap &clusterParameters, const kq::ParameterMap &coreParameters,
                     const ArchitectureOptions &options, const CoreFeatures &features, CoreCacheConfiguration &caches)
{
    configureGeometry(clusterParameters, coreParameters, features, caches);
    configureMaintenance(clusterParameters, options, caches);
    configureAccesses(clusterParameters, options, caches);
}
