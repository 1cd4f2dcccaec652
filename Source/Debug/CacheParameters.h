#pragma once

#include "Cache/Cache.h"
#include "Registry/ComponentRuntimeParameters.h"
#include "Registry/TargetInfo.h"

#include <functional>

// The parameters of a cache as debuggers read them. They can have its state modelled from now on, for good.
class CacheParameters final : public kq::ComponentRuntimeParameters {
public:
    enum Kind { OfCore, OfRealTimeCore, Mesko, Mpam, Lirra }; // the last are shared by all cores
    static ModelPart describe(Kind kind);

    CacheParameters(cache::Cache &cache, Kind kind, kq::Port &debugPort);
    // Of a cache whose state isn't modelled yet; the function has it so.
    CacheParameters(kq::Component &owner, const cache::Geometry &geometry, const cache::Latencies &latencies, Kind kind, kq::Port &debugPort, std::function<void()> startModelling);

private:
    bool getRuntimeValue(const std::string &name, std::int64_t &number, std::string &text) override;
    bool setRuntimeValue(const std::string &name, std::int64_t number, const std::string &text) override;

    kq::Component &owner;
    std::function<void()> startModelling; // null once it is
};
