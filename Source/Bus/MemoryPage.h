#pragma once

#include "Bus/BusSlaveControl.h"
#include "Bus/DownstreamRequestEndpoint.h"

#include <bitset>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

namespace qx {

class BusSlave;

// 4 KiB of a bus slave: serves requests from host memory or hands them to the slave's device, and grants direct access to
// the host memory. Where access modes or provided storage change inside it, the page is split into equal blocks, which
// never grow again.
class MemoryPage {
public:
    MemoryPage(BusSlave &slave, std::uint64_t base);

    // The slave's modes or provided storage have changed in the page: reads them again. The caller then withdraws direct access.
    void applyMaps();

    template <class Access> Tx_Result answer(DownstreamRequest<Access> &request) { return endpointFor(Access()).answer(request); }

    // The host memory of an address of the slave. "limit", if it isn't null, receives the first address after the block. writeStorage first
    // gives a block storage of its own if it needs that.
    const std::uint8_t *readStorage(std::uint64_t address, std::uint64_t *limit);
    std::uint8_t *writeStorage(std::uint64_t address, std::uint64_t *limit);

    // The allocation tags, a byte for each 16 bytes.
    static constexpr std::size_t tagCount = 0x1000 / 16;
    std::uint8_t *getTags();
    bool hasTags() const { return tags != nullptr; }

    // Withdraws direct access to these addresses.
    void revokeGrants(const AddressRange &range);
    void noteReset();

    std::uint64_t getBase() const { return base; }

private:
    struct Block {
        const std::uint8_t *readStorage = nullptr;
        std::uint8_t *writeStorage = nullptr; // null until first written, unless it was provided
        accessMode readMode = accessMode::Error;
        accessMode writeMode = accessMode::Error;
        bool untouched = false; // never written: reads give the slave's fill pattern
        bool provided = false;  // the device provides the storage for reads, for writes or for both
        bool hasOwn = false;    // something was written to the slave's own storage
        bool watched = false;   // somebody with direct read access wants to see every write

        accessMode mode(AccessRead) const { return readMode; }
        accessMode mode(AccessWrite) const { return writeMode; }
    };

    template <class Access>
    class Endpoint final : public DownstreamRequestEndpoint<Access> {
    public:
        explicit Endpoint(MemoryPage &page) : page(page) {}
        Tx_Result handle(DownstreamRequest<Access> &request) override
        {
            return page.serve<Access>(request.channel->attributes, *request.record, request.address);
        }

    private:
        MemoryPage &page;
    };

    auto &endpointFor(AccessRead) { return reads; }
    auto &endpointFor(AccessWrite) { return writes; }

    std::uint64_t blockSize() const { return std::uint64_t{1} << log2Block; }
    AddressRange blockRange(std::uint64_t address) const { return {address & -blockSize(), address | (blockSize() - 1)}; }
    Block &blockAt(std::uint64_t address) { return blocks[(address & 0xfff) >> log2Block]; }
    void split(unsigned newLog2Block);
    void prepareForWriting(std::uint64_t address);

    template <class Access> Tx_Result serve(const MemoryAttributes &, TransactionRecord &, std::uint64_t address);
    // A request that lies in several blocks
    template <class Access> Tx_Result serveAcrossBlocks(const MemoryAttributes &, TransactionRecord &, std::uint64_t address);
    template <class Access> Tx_Result serveFromDevice(const MemoryAttributes &, TransactionRecord &, std::uint64_t address);
    template <class Access> AddressRange directRun(std::uint64_t address) const;
    Tx_Result serveAtomic(const MemoryAttributes &, AtomicPayload &, std::uint64_t address);
    void trackRead(std::uint64_t address, std::uint32_t size);
    void trackWrite(std::uint64_t address, std::uint32_t size);
    template <class Access> void grant(TransactionRecord &, std::uint64_t address);

    BusSlave &slave;
    const std::uint64_t base;
    unsigned log2Block = 12;
    std::vector<Block> blocks;
    std::unique_ptr<std::uint8_t[]> tags; // null until somebody asks for them
    std::unique_ptr<std::bitset<0x1000>> written; // the bytes that have been written, if the slave is to report reads of others
    Endpoint<AccessRead> reads{*this};
    Endpoint<AccessWrite> writes{*this};
};

} // namespace qx
