#pragma once

#include "Bus/BusSlave.h"

namespace qx {

// Plain memory on the bus, at "qxbus_s".
class CommonRAM : public kq::Component {
public:
    // The size is rounded down to whole pages of 4 KiB; with less than one there is no memory, and the port leads nowhere.
    CommonRAM(const std::string &instanceName, kq::SimulationContext *context, std::uint64_t requestedSize);

    std::uint64_t getSize() const { return size; }

    // Gives access to the contents, for loaders: getWriteStorage and others.
    BusSlaveControl memoryControl;

private:
    Bus bus;
    const std::uint64_t size;
};

} // namespace qx
