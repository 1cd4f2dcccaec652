#pragma once

#include "Bus/MappedBusMaster.h"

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

    MappedBusMasterProxy(MemorySystem &memorySystem, Kind kind)
        : memorySystem(memorySystem)
        , kind(kind)
    {
    }

    void setUnpredictablePolicy(UnpredictablePolicy *newPolicy) { policy = newPolicy; }

    qx::MemoryMapping *getMapping(A address, std::uint32_t accessKind) override;
    A rangeEndForAddress(A address) override;
    qx::MemoryCoreCallbackInterface *getCostSink() override;
    bool mustRebuildPage() override { return false; }
    void reportAlignmentFault(A address, bool isRead) override;

private:
    MemorySystem &memorySystem;
    const Kind kind;
    UnpredictablePolicy *policy = nullptr;
};

extern template class MappedBusMasterProxy<std::uint32_t>;
extern template class MappedBusMasterProxy<std::uint64_t>;
