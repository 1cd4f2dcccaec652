#include "Debug/CacheParameters.h"

#include "Cache/LatencyNames.h"

static constexpr std::int64_t any = 0xFFFFFFFF;
static constexpr const char *stateModelled = "cache_state_modelled", *maintenance = "cache_maintenance_latency";
static constexpr ParameterRow table[] = {
    number("number_of_sets", 2, 1, any, "Number of sets"),
    number("number_of_ways", 2, 1, any, "Number of ways"),
    number("cache_line_length_in_bytes", 16, 16, any, "Number of bytes in a cache line"),
    flag(stateModelled, true, "Model the cache state.", RunTime),
    number("read_latency", 0, 0, -1, "Ticks for each byte that is read", RunTime),
    number("write_latency", 0, 0, -1, "Ticks for each byte that is written", RunTime),
    number("snoop_data_transfer_latency", 0, 0, -1, "Ticks for each byte that another cache gets", RunTime),
    number("snoop_issue_latency", 0, 0, -1, "Ticks for each question to other caches", RunTime),
    number(maintenance, 0, 0, -1, "Ticks for each maintenance operation", RunTime),
    number("read_access_latency", 0, 0, -1, "Ticks for each read of the bus width, in place of those for bytes", RunTime),
    number("write_access_latency", 0, 0, -1, "Ticks for each write of the bus width, in place of those for bytes", RunTime),
    number("read_bus_width_in_bytes", 8, 1, any, "What one read access takes at most"),
    number("write_bus_width_in_bytes", 8, 1, any, "What one write access takes at most"),
};

static kq::ParameterMap describe(cache::Cache &cache)
{
    const cache::Geometry &geometry = cache.getLines().getGeometry();
    kq::ParameterMap values;
    values.set("number_of_sets", geometry.sets);
    values.set("number_of_ways", geometry.ways);
    values.set("cache_line_length_in_bytes", geometry.lineLength);
    values.set("read_bus_width_in_bytes", cache.getLatencies().readWidth);
    values.set("write_bus_width_in_bytes", cache.getLatencies().writeWidth);
    return values;
}

static std::uint64_t cache::Latencies::*findLatency(const std::string &name)
{
    return cache::findLatency(name == maintenance ? "maintenance_latency" : name);
}

CacheParameters::CacheParameters(cache::Cache &cache, kq::Port &debugPort)
    : ComponentRuntimeParameters(table, describe(cache), debugPort, cache)
    , targetInfo(ModelPart{{"QXCache", "", "QX Cache", "Bus"}, "", {std::begin(table), std::end(table)}}.makeTargetInfo())
    , cache(cache)
{
}

bool CacheParameters::getRuntimeValue(const std::string &name, std::int64_t &number, std::string &)
{
    const auto latency = findLatency(name);
    number = latency ? static_cast<std::int64_t>(cache.getLatencies().*latency) : cache.isModelled();
    return true;
}

bool CacheParameters::setRuntimeValue(const std::string &name, std::int64_t number, const std::string &)
{
    if (const auto latency = findLatency(name)) {
        cache.setLatency(latency, static_cast<std::uint64_t>(number));
        return true;
    }
    return cache.isModelled() == (number != 0); // what it holds would be lost
}
