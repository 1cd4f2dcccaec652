#pragma once

#include "Bus/TransactionAttributes.h"
#include "Bus/TransactionResult.h"
#include "Bus/WaitingStores.h"

#include <cstdint>
#include <list>
#include <memory>
#include <ranges>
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
    void begin(MemoryClient &core, const AddressRange &bytes, bool isUpdate)
    {
        if (!stores.empty() || (only.core && only.core != &core))
            return beginAmongOthers(core, bytes, isUpdate);
        only.core = &core; // one by one: the host is slow to copy as a whole what it has just written in parts
        only.bytes = bytes;
        only.isUpdate = isUpdate;
    }
    void end(MemoryClient &core)
    {
        if (only.core == &core)
            only.core = nullptr;
        else if (!stores.empty())
            endAmongOthers(core);
    }

    // Whether another core is updating some of these bytes.
    bool areUpdatedByOthers(const MemoryClient &core, const AddressRange &bytes) const;

    // A store that has waited in a write buffer, or all those to a page
    struct LateStore {
        std::uint64_t address = 0;
        MemoryAttributes attributes;
        std::int32_t log2Size = 0;
        std::vector<std::uint8_t> data;
        std::uint32_t age = 0;
        std::shared_ptr<WaitingStores> ofPage = {}; // takes the place of the data

        AddressRange bytes() const { return ofPage ? AddressRange::page(address) : AddressRange::sized(address, data.size()); }
        // The byte that is stored at an address; null if that isn't one of them.
        std::uint8_t *find(std::uint64_t at)
        {
            const std::uint64_t offset = at - address;
            if (ofPage)
                return offset < WaitingStores::pageSize && ofPage->hasAll(static_cast<std::uint32_t>(offset), 1) ? &ofPage->data[offset] : nullptr;
            return offset < data.size() ? &data[offset] : nullptr;
        }
    };
    // A write buffer. It is also emptied for timers and debuggers, which can't wait: if an update keeps one of its stores waiting, whoever ends
    // the update makes that store, too.
    class Buffer {
    public:
        // Sends a store to memory. While that takes its time, a platform may destroy the buffer, but the store remains.
        virtual Tx_Result makeStore(LateStore &store) = 0;
        virtual void storeArrived(const LateStore &store, Tx_Result result) = 0;

    protected:
        ~Buffer() = default;
    };
    // Whether nobody is making a store. Then one that ends at once needn't be added.
    bool isEmpty() const { return stores.empty() && !only.core; }
    // Adds a store from a buffer. Those of one buffer arrive in order if they go to the same bytes, or are all ordered.
    void addLate(Buffer &buffer, LateStore &&store, bool isOrdered);
    // Those of a buffer that haven't arrived yet, the oldest first
    auto lateStoresOf(const Buffer &buffer)
    {
        return stores | std::views::filter([&buffer](const Store &store) { return store.buffer == &buffer; })
               | std::views::transform([](Store &store) -> LateStore & { return store.late; });
    }
    // Makes the late stores of a buffer, or of all, except those that an update keeps waiting.
    void makeLate(const Buffer *buffer = nullptr);
    // The same for an instruction of the buffer's core: returns when all stores of the buffer have arrived.
    void completeLate(const Buffer &buffer);
    // The buffer is destroyed: no more of its stores are made.
    void forget(const Buffer &buffer);

private:
    struct CoreStore {
        const MemoryClient *core = nullptr; // which has at most one; null for a late store
        AddressRange bytes;
        bool isUpdate = false;
    };
    struct Store : CoreStore {
        explicit Store(const CoreStore &store) : CoreStore(store) {}

        LateStore late;
        Buffer *buffer = nullptr; // of a late store; null once it is destroyed
        bool isOrdered = false;
        bool waits = false;  // nobody is making the late store yet
        bool isLeft = false; // and whoever ends the last update in its way is to make it
    };
    void beginAmongOthers(MemoryClient &core, const AddressRange &bytes, bool isUpdate);
    void endAmongOthers(MemoryClient &core);
    Store &add(const CoreStore &store);
    bool mustWait(const Store &store) const;
    template <class Choice> bool makeNext(const Choice &isMeant);
    template <class Condition> void waitWhile(const Condition &condition);
    void hasEnded();

    kq::SchedulerInterfaceForComponents &host;
    CoreStore only; // the store in progress while there are no others, as nearly always
    std::list<Store> stores;
    std::uint64_t endCount = 0;
    std::unique_ptr<kq::v1_scheduler::ThreadSignal> ended; // made when a core first waits
};

} // namespace qx
