#pragma once

#include "Bus/AddressRange.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace kq {
class SchedulerInterfaceForComponents;
namespace v1_scheduler {
class ThreadSignal;
}
}

namespace qx {

class MemoryClient;

// The stores that the cores of a simulation and their write buffers are making, in the order in which they began. While memory completes one, it
// may let other cores run. For these an update, which is an exclusive store or an atomic instruction, is a single access: nobody else stores to
// the same bytes before it has ended, and it waits for stores that began before it.
class StoresInProgress : public std::enable_shared_from_this<StoresInProgress> {
public:
    explicit StoresInProgress(kq::SchedulerInterfaceForComponents &host);
    ~StoresInProgress();

    // Returns when the core may store there. Ends its previous store, except that the store of an atomic instruction goes on with the update
    // that the instruction's load has begun.
    void begin(MemoryClient &core, const AddressRange &bytes, bool isUpdate);
    void end(MemoryClient &core);

    // A write buffer. It is also emptied for timers and debuggers, which can't wait: if an update keeps one of its stores waiting, whoever ends
    // the update makes that store, too.
    class Buffer {
    public:
        virtual void makeStore(std::uint64_t number) = 0;

    protected:
        ~Buffer() = default;
    };
    // Whether nobody is making a store. Then one that ends at once needn't be added.
    bool isEmpty() const { return stores.empty(); }
    // Adds a store from a buffer, and returns its number. Those of one buffer arrive in order if they go to the same bytes, or are all ordered.
    std::uint64_t addLate(Buffer &buffer, const AddressRange &bytes, bool isOrdered);
    // Has the buffer make its stores, except those that an update keeps waiting.
    void makeLate(const Buffer &buffer);
    // The same for an instruction of the buffer's core: returns when all stores of the buffer have arrived.
    void completeLate(const Buffer &buffer);
    // The buffer is destroyed: its stores don't arrive any more.
    void forget(const Buffer &buffer);

private:
    struct Store {
        const MemoryClient *core; // which has at most one; null for a late store
        AddressRange bytes;
        bool isUpdate = false, isOrdered = false;
        bool waits = false;  // a late store that nobody is making yet
        bool isLeft = false; // and that whoever ends the last update in its way is to make
        Buffer *buffer = nullptr;
        std::uint64_t number = 0;
    };
    bool mustWait(const Store &store) const;
    template <class Choice> bool makeNext(const Choice &isMeant);
    template <class Condition> void waitWhile(const Condition &condition);
    void hasEnded();

    kq::SchedulerInterfaceForComponents &host;
    std::vector<Store> stores;
    std::uint64_t lateCount = 0, endCount = 0;
    std::unique_ptr<kq::v1_scheduler::ThreadSignal> ended; // made when a core first waits
};

} // namespace qx
