#pragma once

#include "Bus/AddressSpacePages.h"
#include "Memory/CoreMemory.h"
#include "Memory/DataSide/DirectPages.h"

#include <cstdint>

class CoreMemory;
class UnpredictablePolicy;

// Translates the pages of one address space for one kind of data access: normal, exclusive or unprivileged. Each kind has page tables of
// its own: a page that normal loads can read may be closed to unprivileged ones.
template <class A>
class DataPagesOwner final : public qx::MappedPagesOwner<A> {
public:
    // The tables in which translated code finds direct pages, if any.
    struct Known {
        DirectPages *pages = nullptr;
        DirectPageTable *table = nullptr;
        ProcessPageTable *ofProcess = nullptr; // instead of these, for unprivileged accesses: those of a kernel to its process
    };

    DataPagesOwner(CoreMemory &memorySystem, UnpredictablePolicy *const &policy, const DataRequest &kind, Known reads = {}, Known writes = {})
        : memorySystem(memorySystem)
        , policy(policy)
        , kind(kind)
        , reads(reads)
        , writes(writes)
    {
    }

    qx::MemoryMapping *getMapping(A address) override;
    A rangeEndForAddress(A address) override;
    qx::MemoryClient *getCostSink() override;
    bool mustRebuildPage() override;
    void directAccessBegan(A page, bool isRead, std::uint8_t *host) override;
    void directAccessEnded(A page, bool isRead) override;
    const qx::DirectBlocks *getBlocks(bool isRead) const override;
    void pageIsCrossed(A address, std::uint32_t size, std::uint32_t access) override;

private:
    CoreMemory &memorySystem;
    UnpredictablePolicy *const &policy;
    const DataRequest kind;
    const Known reads, writes;
};

extern template class DataPagesOwner<std::uint32_t>;
extern template class DataPagesOwner<std::uint64_t>;
