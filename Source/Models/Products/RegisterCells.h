#pragma once

#include "Registry/ProductRegister.h"

#include <cstdint>
#include <deque>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

class CoreStateRuvel;
namespace cp {
class SerializationInterface;
}

// The values behind registers: those of one core, or those of a unit that several cores share.
class RegisterCells {
public:
    // A unit that stands behind a register answers reads, unless it leaves them to what was written last, and is told of
    // writes. Both come from a core, which may be ahead of the others.
    struct Service {
        std::function<std::uint64_t(CoreStateRuvel &core)> read;
        std::function<void(std::uint64_t value, CoreStateRuvel &core)> written;
    };
    struct Cell {
        std::string name;
        std::uint64_t mask, reset;
        std::vector<std::uint64_t> values; // one, or one for each patch
        ProductRegister::Keep keep;
        bool showsPeripheralBase = false;
        std::uint64_t replaced = 0;     // by the last write
        std::uint64_t *place = nullptr; // of a value that others count
        Service service = {};
    };

    Cell &add(std::string name, std::uint64_t mask, std::uint64_t reset, ProductRegister::Keep keep, std::uint8_t slots = 0);
    // Null when there is none.
    Cell *find(std::string_view name);

    // Those that are kept so long.
    void reset(ProductRegister::Keep kept);
    void setPeripheralBase(std::uint64_t address);
    // As fields of an object that is open.
    void serialize(cp::SerializationInterface &serializer);

private:
    std::deque<Cell> cells; // registers refer to them
};

// What the cores of a cluster have in common: the registers of the unit that joins them, as the first core defines them that
// has them, and those of the level 2 cache that some of them share.
struct SharedCells {
    RegisterCells &ofCluster, &ofLevel2;
    std::uint32_t coresOfCluster, coresAtLevel2;
    bool isFirstOfCluster, isFirstAtLevel2; // that saves them
};
