#pragma once

#include "Bus/ChannelBusMaster.h"

#include <cstdint>

// Reads the vectors of an M-profile core, directly from host memory where the bus allows that.
class VectorReader final : private qx::BusMasterObserver {
public:
    explicit VectorReader(qx::Bus &port);
    ~VectorReader();

    qx::Tx_Result read(std::uint32_t address, std::uint32_t &value, const qx::MemoryAttributes &attributes);

private:
    void invalidate(const qx::AddressRange &range) override;
    void routeChanged(bool, bool, bool) override {}

    qx::ChannelBusMaster busMaster;
    // Host memory of the page with the last vector; null if it can't be read directly
    const std::uint8_t *host = nullptr;
    std::uint32_t page = 0;
    qx::MemoryAttributes pageAttributes;
};
