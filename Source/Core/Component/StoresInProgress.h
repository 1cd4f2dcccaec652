#pragma once

#include "Bus/AddressRange.h"

#include <cstdint>
#include <memory>
#include <vector>

class Core;
namespace kq {
class SchedulerInterfaceForComponents;
namespace v1_scheduler {
class ThreadSignal;
}
}

// The stores that the cores of a simulation are making, in the order in which they began. While memory completes one, it may let other cores
// run. For these an update, which is an exclusive store or an atomic instruction, is a single access: nobody else stores to the same bytes
// before it has ended, and it waits for stores that began before it.
class StoresInProgress {
public:
    StoresInProgress();
    ~StoresInProgress();

    // Returns when the core may store there. Ends its previous store, except that the store of an atomic instruction goes on with the update
    // that the instruction's load has begun.
    void begin(Core &core, kq::SchedulerInterfaceForComponents &host, const qx::AddressRange &bytes, bool isUpdate);
    void end(const Core &core);

private:
    struct Store {
        const Core *core;
        qx::AddressRange bytes;
        bool isUpdate;
    };
    bool mustWait(const Core &core) const;

    std::vector<Store> stores; // at most one of each core
    std::unique_ptr<kq::v1_scheduler::ThreadSignal> ended; // made when a core first waits
    std::uint64_t endCount = 0;
};
