/*
 * Gives tests a bus master whose accesses are single calls. access() fills the one record, which
 * is reused, and sends it through the channel for its access type; read32() and write32() go
 * through it and expect success. Attributes and the record's other fields stay as the caller set
 * them from one access to the next. Invalidations and route changes that come back over the bus
 * are noted for tests to look at.
 */
#pragma once

#include "Bus/ChannelBusMaster.h"

#include <gtest/gtest.h>

#include <optional>

namespace qx {

// A bus master without a component around it.
struct TestMaster : BusMasterObserver {
    explicit TestMaster(kq::Port &slave) : channels(port, false)
    {
        port.connectTo(slave);
        channels.setObserver(this);
    }

    template <class Access>
    Tx_Result access(std::uint64_t address, void *data, std::int32_t log2Size, std::uint32_t count = 1)
    {
        record.data = static_cast<std::uint8_t *>(data);
        record.log2Size = log2Size;
        record.count = count;
        record.index = 0;
        return channels.channels<Access>().acquire(address, record, attributes).result;
    }
    std::uint32_t read32(std::uint64_t address)
    {
        std::uint32_t value = 0;
        EXPECT_EQ(access<AccessRead>(address, &value, 2), Tx_Result::Ok);
        return value;
    }
    void write32(std::uint64_t address, std::uint32_t value) { EXPECT_EQ(access<AccessWrite>(address, &value, 2), Tx_Result::Ok); }

    void invalidate(const AddressRange &range) override { invalidated = range; }
    void routeChanged(bool, bool, bool) override { ++routeChanges; }

    // Declared before channels, whose constructor gets it.
    Bus port;
    ChannelBusMaster channels;
    MemoryAttributes attributes;
    TransactionRecord record;
    std::optional<AddressRange> invalidated;
    int routeChanges = 0;
};

} // namespace qx
