#pragma once

#include "Bus/Channel.h"
#include "Framework/SerializationInterface.h"
#include "Framework/WatchedSource.h"

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <span>

class InnerShareableDomain;
namespace qx {
class Bus;
}

// The local exclusive monitor of a core. A load-exclusive reserves memory; the next store-exclusive, to any address, ends the reservation.
//
// While the core runs, nothing else stores: translated code only compares the address with that of its load-exclusive. Before others run,
// the reserved memory is watched, and the first write to its page ends the reservation. Memory that can't be watched is compared with its
// earlier contents.
class ExclusiveMonitor : public cp::Serializable, public qx::BusMasterObserver {
public:
    using Contents = std::array<std::uint64_t, 2>;

    explicit ExclusiveMonitor(const std::uint32_t &masterId);
    // From now on, changes of the path to memory are noticed. To be called before a bus master is made at the port, so that this object
    // hears of a change before the master gives up its channels.
    qx::Bus &follow(qx::Bus &port);

    // The domain also keeps the reservations of shareable memory.
    void setDomain(InnerShareableDomain *newDomain) { domain = newDomain; }
    InnerShareableDomain *getDomain() const { return domain; }
    // Whether the caches are serving another core, which waits for memory. A store would wait for them, too: long after its check.
    bool areCachesBusy() const;

    // Either of these values, or the guest address of a load-exclusive that translated code has made by itself. "marked": see getMark().
    static constexpr std::uint64_t nothing = ~std::uint64_t{0}, marked = nothing - 1;
    std::uint64_t reservation = nothing;

    struct Mark {
        std::uint64_t address = 0; // physical
        std::uint32_t size = 0;    // 0 if it isn't known
        bool isNormal = false;     // other memory can't be read without side effects
        qx::MemoryAttributes attributes;
    };

    void reset() { reservation = nothing; }
    // Ends the reservation. Called for each exception, mostly without one.
    void clear()
    {
        if (reservation != nothing || pairState != NoPair || pairs.isActive())
            endReservation();
    }
    void serialize(const char *name, cp::SerializationInterface *serializer) override;

    void markExclusive(const Mark &mark, bool shareable);
    const Mark &getMark() const { return mark; }
    // Others may write to the marked memory from now on. If it isn't watched, endWatch() compares it with these contents.
    void startWatch(bool isWatched, const Contents &contents);
    void endWatch(const Contents &contents);
    bool isWatched() const { return guard == Watched; }
    bool isCompared() const { return reservation == marked && guard == Compared; }
    std::function<void()> onLoss;  // called when a write has ended the reservation
    std::function<void()> onDoubt; // called when later writes won't be noticed: a core that waits for one must compare the memory
    // A master outside this cluster asks for the memory.
    void snooped(const qx::AddressRange &range, const qx::MemoryAttributes &attributes);

    // Ends the reservation. Returns whether the store may be made.
    bool checkStoreExclusive(std::uint64_t address, bool shareable);
    // The same when translated code has found the reservation valid, for shareable memory at this physical address. Only used while no tool
    // listens.
    void useReservation(std::uint64_t address);

    // The sources LOCAL_MONITOR and GLOBAL_MONITOR: a reservation here, or in the global monitor, begins or ends. While a tool listens,
    // translated code leaves each load-exclusive to this class.
    kq::WatchedSource trace, globalTrace;
    // Each step between a load-exclusive and its store-exclusive, to find errors in guest software.
    kq::WatchedSource pairs;
    std::uint64_t virtualAddress = 0; // of the current exclusive access
    // Called when another core has stored to the reserved memory.
    void endGlobalReservation();
    bool hasGlobalReservation() const { return isReservedGlobally; }

    // For tests of guest software: this percentage of store-exclusives fails without a reason.
    void failStores(std::uint32_t share) { failingShare = share; }
    // Whether reservations remain after a successful store-exclusive, or after one that fails as its address doesn't match.
    void keepReservations(bool afterStore, bool afterMismatch)
    {
        isKeptAfterStore = afterStore;
        isKeptAfterMismatch = afterMismatch;
    }
    // Whether the core's own ordinary stores, or its atomic ones, end a reservation of the same granule. Translated code checks this at
    // each store.
    bool endsOnOwnStore = false, endsOnOwnAtomic = false;
    static constexpr std::int32_t ownGranule = 64;
    std::uint64_t lastLoad = 0; // guest address of the granule of the last load-exclusive
    // Not 0 while translated code must leave each load-exclusive to this class.
    std::uint8_t *getObserved() { return failingShare || isKeptAfterStore || isKeptAfterMismatch ? &always : &listeners; }
    // While on, every store-exclusive has this result.
    void setForce(bool on, bool result);
    bool isForced() const { return forced; }

private:
    kq::WatchedSource::Listener listenerCounter();
    void endReservation();
    void open();
    enum PairState : std::uint8_t { Direct, DirectAfterOthers, Indirect, NoPair, NoPairAfterOthers } pairState = NoPair;
    void tracePair(PairState next, std::uint8_t reason, std::uint8_t result);
    void traceGlobalReservation();
    void loseReservation();
    void invalidate(const qx::AddressRange &range) override;
    void routeChanged(bool, bool, bool) override {}
    void busMapChanged(std::uint64_t start, std::uint64_t size);

    const std::uint32_t &masterId; // a reference, as resets may change it
    InnerShareableDomain *domain = nullptr;
    Mark mark;
    enum Guard : std::uint8_t { NotNeeded, Watched, Compared } guard = NotNeeded;
    Contents markedContents{};
    std::uint32_t failingShare = 0;
    std::atomic<std::uint64_t> chance{0x9E3779B97F4A7C15};
    std::uint8_t always = 1, listeners = 0;
    bool isKeptAfterStore = false, isKeptAfterMismatch = false;
    bool isReservedGlobally = false;
    bool forced = false;
    bool forcedResult = false;
};
