/*
 * Supplies debuggers with the parameter list of a cache and the values that go with it. The kind
 * picks one of two row tables; describe() turns that table into a static description, while the
 * constructors pair it with values gathered from the cache's geometry and latencies. Those values
 * are collected once, at construction. The modelling flag is different: getRuntimeValue() and
 * setRuntimeValue() ask the processor's CacheSwitch for it each time, and without a processor the
 * state counts as modelled.
 */
#include "Debug/CacheParameters.h"

#include "Cache/LatencyNames.h"
#include "Core/Component/CacheSwitch.h"

#include <span>
#include <string>

// The parameters that the debug views of caches show. Only whether data caches are modelled can change while the simulation runs.

static constexpr std::int64_t any = 0xFFFFFFFF;
// Each name is needed in two places that must agree: the first in both tables, the second in its
// row and in the comparison in valuesOf().
static constexpr const char *stateModelled = "cache_state_modelled", *maintenance = "cache_maintenance_latency";
static constexpr const char *domainBoundary =
    "If there are a set of caches that treat non-shared as shared then all of those caches should have bitmap_of_upstream_ports_that_treat_non_shared_as_shared set "
    "and those caches that represent the boundary of where shared should be converted back to non-shared should have "
    "bitmap_of_downstream_ports_that_is_the_domain_boundary_for_really_non_shared set for the appropriate downstream ports.";
// Debuggers number the parameters from 1. Some describe choices that the caches here don't have.
static constexpr ParameterRow unlisted = flag("", false, "null");
// A row's position is its number, which is why the placeholder stands first: number_of_sets is 1
// and cache_state_modelled is 5. In onlyStateModelled the same parameter is number 1, so a number
// has a meaning only together with the kind. Inserting a row renumbers those after it.
static constexpr ParameterRow table[] = {
    unlisted,
    number("number_of_sets", 2, 1, any, "Number of sets"),
    number("number_of_ways", 2, 1, any, "Number of ways"),
    number("cache_line_length_in_bytes", 16, 16, any, "Number of bytes in a cache line"),
    flag("allow_prefetch_responses", true, "Allow prefetch responses."),
    flag(stateModelled, true, "Model the cache state.", RunTime),
    flag("ignore_local_dvm_messages", false, "Ignore local DVM messages passed to us."),
    number("percent_of_stexes_to_fail", 0, 0, 99, "The percent of store-exclusives to fail, even if they might have passed."),
    number("bitmap_of_downstream_ports_with_a_snoop_channel", any, 0, any,
           "Bitmap of which downstream ports have a snoop channel.  Thus ACE-Lite ports do not have a snoop channel, neither do I-side caches."),
    text("reentrancy_support", "env",
           "Must be one of: on/off/cacheglobal/env: 'on': hazard checking per cache line (normal mode), 'off': no hazard checking (use only for single "
           "master systems), 'cacheglobal': hazard checking globally for cache (not per cache line, testing feature, provokes more hazards than "
           "necessary), 'env' (or empty string): take value from QV_REENTRANCY_SUPPORT env var, if this is not set use 'on', default is 'env'"),
    number("number_of_phantom_entries", 32, 1, any,
           "Number of phantom entries in the cache. Phantom entries are used by certain cache operations to hold temporary data. Usually this should be "
           "left at the default value which is safe for all systems containing up to 32 masters."),
    number("read_latency", 0, 0, -1,
           "Timing annotation latency for read accesses given in ticks per byte accessed. This is only used when cache_state_modelled=true"),
    number("write_latency", 0, 0, -1,
           "Timing annotation latency for write accesses given in ticks per byte accessed. This is only used when cache_state_modelled=true"),
    number("snoop_data_transfer_latency", 0, 0, -1,
           "Timing annotation latency for received snoop accesses that perform a data transfer given in ticks per byte accessed. This is only used when "
           "cache_state_modelled=true"),
    number("snoop_issue_latency", 0, 0, -1,
           "Timing annotation latency for snoop accesses issued by this cache in total ticks. This is only used when cache_state_modelled=true"),
    number(maintenance, 0, 0, -1,
           "Timing annotation latency for cache maintenance operations received by this cache in total ticks. This is only used when "
           "cache_state_modelled=true"),
    number("read_access_latency", 0, 0, -1,
           "Timing annotation latency for read accesses given in ticks per access (based on the size of read_bus_width_in_bytes). If this parameter is "
           "non-zero, per-access latencies will be used instead of per-byte even if read_latency is set. This is only used when "
           "cache_state_modelled=true"),
    number("write_access_latency", 0, 0, -1,
           "Timing annotation latency for write accesses given in ticks per access (based on the size of write_bus_width_in_bytes). If this parameter is "
           "non-zero, per-access latencies will be used instead of per-byte even if write_latency is set. This is only used when "
           "cache_state_modelled=true"),
    number("read_bus_width_in_bytes", 8, 1, any, "Read bus width in bytes used to calculate per-access timing annotations"),
    number("write_bus_width_in_bytes", 8, 1, any, "Write bus width in bytes used to calculate per-access timing annotations"),
    number("cmo_eviction_attributes_policy", 0, 0, 2, "When a Cache Maintenance Operation received Dirty data from a snoop request then it has to write it downstream.  This describes what attributes to use:-\n"
           "    0 -- use WriteThrough (recommended by Telvo)\n"
           "    1 -- use model-only extensions to the snoop response to use the real attributes (not available in SystemC)\n"
           "    2 -- use WriteBack"),
    number("bitmap_of_downstream_ports_that_is_the_domain_boundary_for_really_non_shared", 0, 0, -1, domainBoundary),
    number("bitmap_of_upstream_ports_that_treat_non_shared_as_shared", 0, 0, -1, domainBoundary),
};
// For caches of real-time cores, and for those that several cores share
static constexpr ParameterRow onlyStateModelled[] = {unlisted, flag(stateModelled, false, "Model the cache state.", RunTime)};

static std::span<const ParameterRow> tableOf(CacheParameters::Kind kind)
{
    // The full table is for OfCore alone; the real-time core's cache and the shared ones show the
    // single state row. The explicit conversion is needed because arrays of different lengths have
    // no common type for the two branches.
    return kind == CacheParameters::OfCore ? std::span<const ParameterRow>(table) : onlyStateModelled;
}

ModelPart CacheParameters::describe(Kind kind)
{
    // Indexed by Kind, so the names must follow the order of the enumeration, and a new kind needs
    // an entry here. The comparison with Mesko below likewise relies on the shared caches coming
    // last.
    constexpr const char *names[] = {"QXCache", "QXCache", "MeskoCache", "MPAMCache", "LirraCache"};
    // The placeholder serves only the numbering and is left out of the description, so the first
    // row here is parameter 1.
    const auto rows = tableOf(kind).subspan(1);
    return {{names[kind], "", kind >= Mesko ? "L3 Cache" : "QX Cache", "Bus"}, "", {rows.begin(), rows.end()}};
}

static kq::ParameterMap valuesOf(const cache::Geometry &geometry, const cache::Latencies &latencies)
{
    kq::ParameterMap values;
    // Goes through the full table whatever the kind, so a cache that shows only its state gets
    // values for the other rows as well.
    for (const ParameterRow &row : table) {
        // Debuggers know this latency by a longer name than findLatency() does. A row for which no
        // latency is found takes its default as text, such as "env" for reentrancy_support.
        const auto latency = cache::findLatency(row.name == std::string_view(maintenance) ? "maintenance_latency" : row.name);
        values.set(row.name, latency ? std::to_string(latencies.*latency) : row.type == zorvane::ParameterType::String ? row.defaultString : std::to_string(row.defaultValue));
    }
    // These replace what the loop has set and so must come after it. In the other order, a cache
    // with 1024 sets would be shown with the default of 2.
    values.set("number_of_sets", geometry.sets);
    values.set("number_of_ways", geometry.ways);
    values.set("cache_line_length_in_bytes", geometry.lineLength);
    values.set("read_bus_width_in_bytes", latencies.readWidth);
    values.set("write_bus_width_in_bytes", latencies.writeWidth);
    return values;
}

// For a cache whose state is modelled from the start. The cache itself is the owner, and the null
// processor makes the flag read as 1 and a request to switch it off fail.
CacheParameters::CacheParameters(cache::Cache &cache, Kind kind, kq::Port &debugPort)
    : CacheParameters(cache, cache.getLines().getGeometry(), cache.getLatencies(), kind, debugPort, nullptr)
{
}

// Both the owner and a processor that isn't null must outlive this object, since the runtime
// functions use them later.
CacheParameters::CacheParameters(kq::Component &owner, const cache::Geometry &geometry, const cache::Latencies &latencies, Kind kind, kq::Port &debugPort,
                                 CacheSwitch *processor)
    : ComponentRuntimeParameters(tableOf(kind), valuesOf(geometry, latencies), debugPort, owner)
    , owner(owner)
    , processor(processor)
{
}

// The name can be ignored because each table marks just one row as RunTime. With a second such
// row, this function and setRuntimeValue() would have to tell the names apart.
bool CacheParameters::getRuntimeValue(const std::string &, std::int64_t &number, std::string &)
{
    number = !processor || processor->areDataCachesModelled();
    return true;
}

bool CacheParameters::setRuntimeValue(const std::string &, std::int64_t number, const std::string &)
{
    // Without a processor isModelled is true, so the call of modelCaches() below is reached only
    // when there is a processor.
    const bool isWanted = number != 0, isModelled = !processor || processor->areDataCachesModelled();
    if (isWanted && !isModelled)
        processor->modelCaches(true, false);
    else if (!isWanted && isModelled) // the cache's contents would be lost
        owner.message("setCacheStateModelled() behaviour ignored. Cache state modelling can only be switched from off to on at runtime", kq::Component::Warning);
    // False only for the refused request, which is to switch off while the state is modelled.
    // Asking for what already holds succeeds and changes nothing: wanted 0 with modelled 0 gives
    // true, wanted 0 with modelled 1 gives false.
    return isWanted || !isModelled;
}
