#pragma once

#include "Cache/Cache.h"
#include "Registry/ComponentRuntimeParameters.h"
#include "Registry/TargetInfo.h"

class CacheSwitch;

// The parameters of a cache as debuggers read them. Debuggers can also have the cache's state modelled from now on, but not end that.
class CacheParameters final : public kq::ComponentRuntimeParameters {
public:
    enum Kind { OfCore, OfRealTimeCore, Mesko, Mpam, Lirra }; // Mesko and the following are shared by all cores
    static ModelPart describe(Kind kind);

    CacheParameters(cache::Cache &cache, Kind kind, kq::Port &debugPort);
    // For a data cache whose state isn't modelled yet.
    CacheParameters(kq::Component &owner, const cache::Geometry &geometry, const cache::Latencies &latencies, Kind kind, kq::Port &debugPort, CacheSwitch *processor);

private:
    bool getRuntimeValue(const std::string &name, std::int64_t &number, std::string &text) override;
    bool setRuntimeValue(const std::string &name, std::int64_t number, const std::string &text) override;

    kq::Component &owner;
    CacheSwitch *const processor; // null where the state has always been modelled
};
