#pragma once

#include <cstdint>
#include <cstring>

namespace qx {

// A load or store of 64 bytes at once, as accelerators take them (LD64B, ST64B and their relatives). It travels in the record of a read
// transaction. Memory doesn't serve it; a device that does sets "served".
struct AcceleratorAtomicPayload {
    enum Operation : std::uint8_t { Store, StoreWithResult, Load };

    std::uint8_t served = 0;
    Operation operation;
    std::uint32_t status = 0; // a Tx_Result
    std::uint64_t result = 0; // returned by a store with a result; what it means is up to the device
    std::uint8_t data[64] = {};

    // Called by a device: copies the data between the payload and the device's 64 bytes of storage.
    void serve(std::uint8_t *storage)
    {
        served = status = 1;
        if (operation == Load)
            std::memcpy(data, storage, sizeof data);
        else
            std::memcpy(storage, data, sizeof data);
    }
};

} // namespace qx
