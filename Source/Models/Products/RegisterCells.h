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
    // Connects a register to the unit behind it. Without a read function, software reads what was written last; the other function is told
    // of writes. The core is the one that accesses the register. It may be ahead of others in simulated time.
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
        std::uint64_t replaced = 0;     // the value before the last write
        std::uint64_t *place = nullptr; // where the value is, if another unit counts it
        Service service = {};
    };

    Cell &add(std::string name, std::uint64_t mask, std::uint64_t reset, ProductRegister::Keep keep, std::uint8_t slots = 0);
    // Null when there is none.
    Cell *find(std::string_view name);

    // Resets the registers that last until this kind of reset.
    void reset(ProductRegister::Keep kept);
    void setPeripheralBase(std::uint64_t address);
    // Writes fields into an object that the caller has begun.
    void serialize(cp::SerializationInterface &serializer);

private:
    std::deque<Cell> cells; // registers refer to them
};

// The registers that cores of a cluster have in common: those of the unit that joins them, which the first core that has them defines, and
// those of the level 2 cache that some of them share.
struct SharedCells {
    RegisterCells &ofCluster, &ofLevel2;
    std::uint32_t coresOfCluster, coresAtLevel2;
    bool isFirstOfCluster, isFirstAtLevel2; // whether this core saves them
};
