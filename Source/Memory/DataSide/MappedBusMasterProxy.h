#pragma once

#include "Bus/MappedBusMaster.h"
#include "Memory/DataSide/DirectPages.h"

#include <cstdint>

class MemorySystem;
class UnpredictablePolicy;

// Translates the pages of one kind of data access. Each kind has page tables of its own: a page that normal loads can
// read may be closed to unprivileged ones.
template <class A>
class MappedBusMasterProxy final : public qx::MappedBusMaster<A>::Owner {
public:
    struct Kind {
        bool unprivileged = false;
        bool exclusive = false;
    };

    // What translated code knows of direct pages, if anything.
    struct Known {
        DirectPages *pages = nullptr;
        DirectPageTable *table = nullptr;
    };

    MappedBusMasterProxy(MemorySystem &memorySystem, UnpredictablePolicy *const &policy, Kind kind, Known reads = {}, Known writes = {})
        : memorySystem(memorySystem)
        , policy(policy)
        , kind(kind)
        , reads(reads)
        , writes(writes)
    {
    }

    qx::MemoryMapping *getMapping(A address, std::uint32_t accessKind) override;
    A rangeEndForAddress(A address) override;
    qx::MemoryCoreCallbackInterface *getCostSink() override;
    bool mustRebuildPage() override;
    void directAccessBegan(A page, bool isRead, std::uint8_t *host) override;
    void directAccessEnded(A page, bool isRead) override;
    qx::PageAccessStatus resolvePageCrossing(qx::PageCrossingRequest &request, qx::PageCrossingDecision &decision, std::uint32_t flags) override;

private:
    MemorySystem &memorySystem;
    UnpredictablePolicy *const &policy;
    const Kind kind;
    const Known reads, writes;
};

extern template class MappedBusMasterProxy<std::uint32_t>;
extern template class MappedBusMasterProxy<std::uint64_t>;
