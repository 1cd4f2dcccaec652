#pragma once

#include "Cache/Cache.h"
#include "Registry/ComponentRuntimeParameters.h"
#include "Registry/TargetInfo.h"

// The parameters of a cache as debuggers read them. Its latencies can change while it is used.
class CacheParameters final : public kq::ComponentRuntimeParameters {
public:
    enum Kind { OfCore, OfRealTimeCore, Mesko, Mpam, Lirra }; // the last are shared by all cores
    CacheParameters(cache::Cache &cache, Kind kind, kq::Port &debugPort);

    const zorvane::OskiTargetInfo_t targetInfo;

private:
    bool getRuntimeValue(const std::string &name, std::int64_t &number, std::string &text) override;
    bool setRuntimeValue(const std::string &name, std::int64_t number, const std::string &text) override;

    cache::Cache &cache;
};
