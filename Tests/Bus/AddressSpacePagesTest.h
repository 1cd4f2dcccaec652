#pragma once

#include "Bus/AddressSpacePages.h"
#include "Bus/ChannelBusMaster.h"
#include "Bus/CommonRAM.h"
#include "Bus/MemoryFaultInfo.h"
#include "Bus/MemoryMapping.h"
#include "Bus/PartialPage.h"
#include "Bus/QXBusLogger.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <memory>
#include <optional>

namespace qx {

// What a page table says of a page, or of a granule of it: the bus address is "distance" higher, and "answer" is the result of its checks.
// The tests of caches use this mapping, too.
struct TestMapping : MemoryMapping {
    bool isValid() const override { return valid; }
    std::uint64_t getOutputAddress(std::uint64_t address) const override { return address + distance; }
    std::uint64_t getIntermediateAddress(std::uint64_t address) const override { return address; }
    const MemoryAttributes *getTransactionAttributes(std::uint32_t) const override { return &attributes; }
    std::uint32_t getPageSizeLog2(std::uint64_t) const override { return granule; }
    std::uint32_t getDirectAccessGranuleLog2(std::uint64_t) const override { return directGranule; }
    AccessCheck checkAccess(std::uint64_t address, std::uint32_t, std::uint32_t log2Size, std::uint64_t &stopAddress, std::uint32_t count,
                            std::uint32_t flags) override
    {
        ++checks;
        lastFlags = flags;
        if (valid && address + (std::uint64_t{count} << log2Size) <= stop)
            return answer;
        stopAddress = valid ? std::max(stop, address) : address;
        return AccessCheck::Stopped;
    }
    std::uint32_t checkPolicyFault(std::uint64_t, std::uint32_t) override { return 0; }
    bool handleBusResponse(std::uint64_t address, std::uint32_t, std::uint32_t status) override
    {
        failedAt = address;
        return !abortsLater && status == static_cast<std::uint32_t>(Tx_Result::SlaveError);
    }
    std::uint64_t getAbortFillData() const override { return 0x1122334455667788; }
    bool isExclusive() const override { return exclusive; }
    void release() override {}

    bool valid = true;
    bool exclusive = false;
    bool abortsLater = false; // errors on the bus cause no fault at the access itself
    std::uint64_t distance = 0;
    std::uint32_t granule = 12;
    std::uint32_t directGranule = 12;
    std::uint64_t stop = ~std::uint64_t{0}; // the first address that may not be accessed; accesses that reach it stop there
    AccessCheck answer = AccessCheck::Proceed;
    MemoryAttributes attributes{.attributes = 0xff};
    int checks = 0;
    std::uint32_t lastFlags = 0;
    std::uint64_t failedAt = 0; // address of the last access that the bus answered with an error
};

// A master with its own address space, a bus with a logger and 64 KB of memory. Pages lie at the same address on the bus unless a test
// changes their mapping.
struct AddressSpacePagesTest : testing::Test, MappedPagesOwner<std::uint64_t> {
    AddressSpacePagesTest()
    {
        logger.findPort("qxbus_m").connectTo(ram.findPort("qxbus_s"));
        port.connectTo(logger.findPort("qxbus_s"));
    }

    MemoryMapping *getMapping(std::uint64_t address) override
    {
        auto &mapping = mappings[address >> granule];
        if (!mapping) {
            mapping = std::make_unique<TestMapping>();
            mapping->granule = granule;
            mapping->directGranule = granule;
        }
        return mapping.get();
    }
    MemoryClient *getCostSink() override { return nullptr; }
    bool mustRebuildPage() override { return rebuild; }
    void pageIsCrossed(std::uint64_t address, std::uint32_t, std::uint32_t) override { crossing = address; }

    TestMapping &mappingOf(std::uint64_t address) { return static_cast<TestMapping &>(*getMapping(address)); }
    std::uint32_t read32(std::uint64_t address)
    {
        std::uint32_t value = 0;
        EXPECT_EQ(master.reads.access(address, &value, 2, 1, 0), PageAccessOk);
        return value;
    }
    void write32(std::uint64_t address, std::uint32_t value) { EXPECT_EQ(master.writes.access(address, &value, 2, 1, 0), PageAccessOk); }
    std::uint8_t *memory(std::uint64_t address) { return ram.memoryControl.getWriteStorage(address, nullptr); }

    CommonRAM ram{"ram", nullptr, 0x10000};
    QXBusLogger logger{"ext_bus", nullptr};
    Bus port;
    unsigned granule = 12;
    std::map<std::uint64_t, std::unique_ptr<TestMapping>> mappings;
    bool rebuild = false;
    std::uint64_t crossing = 0; // address of the last access that began in one page and ended in the next
    ChannelBusMaster channels{port, false};
    PartialPages partialPages;
    AddressSpacePages<std::uint64_t> master{*this, channels, partialPages};
};

} // namespace qx
