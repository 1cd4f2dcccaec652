#pragma once

#include "Debug/CacheParameters.h"
#include "Debug/Nuvio/NuvioTables.h"
#include "Debug/OskiBase.h"

#include <cstdint>
#include <optional>
#include <vector>

namespace cache {
class Cache;
class SpaceAddress;
}

// What debuggers see of a cache: a line that they select, the memory that it holds, and the reservations for exclusive accesses. Clients of
// the message interface get the same in tables.
class CacheView final : public kq::OskiBase {
public:
    CacheView(cache::Cache &cache, CacheParameters::Kind kind);

    cache::Cache &getCache() { return cache; }

private:
    enum RegisterId : std::uint32_t { Info, Selection, Place, Tag, Address = 5, Data };

    void addRegisters();
    void addMemory();
    void addTables();
    nuvio::r0master::NuvioValue::Object describeLine(std::uint64_t index);
    nuvio::r0master::NuvioValue::Object describeReservation(std::uint64_t index);
    Status readRegister(std::uint32_t id, std::uint64_t &value) const;
    Status select(std::uint64_t selection);
    Status readContents(cache::SpaceAddress address, std::uint8_t *data, std::uint32_t size);

    cache::Cache &cache;
    CacheParameters parameters;
    std::uint64_t selection = 0, place = 0, tag = 0, address = 0;
    std::vector<std::uint64_t> data; // of the selected line
    std::optional<nuvio::r0master::NuvioTables> tables;
    std::unique_ptr<nuvio::r0master::NuvioInstance> instance; // null when the host offers no connection
};

// Stands in for the view of a shared cache until its state is modelled.
class UnmodelledCacheView final : public kq::OskiBase {
public:
    UnmodelledCacheView(cache::Cache &cache, CacheParameters::Kind kind, CacheSwitch &processor);

private:
    CacheParameters parameters;
};
