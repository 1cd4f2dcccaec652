#pragma once

#include "Debug/OskiBase.h"

#include <cstdint>
#include <vector>

namespace cache {
class Cache;
class SpaceAddress;
}

// What debuggers see of a cache: a line that they select, and the memory that it holds.
class CacheView final : public kq::OskiBase {
public:
    explicit CacheView(cache::Cache &cache);

    cache::Cache &getCache() { return cache; }

private:
    enum RegisterId : std::uint32_t { Info, Selection, Place, Tag, Address = 5, Data };

    void addRegisters();
    void addMemory();
    Status readRegister(std::uint32_t id, std::uint64_t &value) const;
    Status select(std::uint64_t selection);
    Status readContents(cache::SpaceAddress address, std::uint8_t *data, std::uint32_t size);

    cache::Cache &cache;
    std::uint64_t selection = 0, place = 0, tag = 0, address = 0;
    std::vector<std::uint64_t> data; // of the selected line
};
