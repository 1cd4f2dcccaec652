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

// The local exclusive monitor of a core: open, or exclusive since a load-exclusive. A store-exclusive to any address
// uses it up.
//
// While the core runs, nobody else stores: translated code only compares the address with that of its load-exclusive.
// Before others run, the reserved memory is watched, and the first write to its page ends the reservation. Memory that can't
// be watched is compared with what it held then.
class ExclusiveMonitor : public cp::Serializable, public qx::BusMasterObserver {
public:
    using Contents = std::array<std::uint64_t, 2>;

    explicit ExclusiveMonitor(const std::uint32_t &masterId);
    // Hears from now on when the way to memory changes: before the master at that port, which is made after this, gives up its channels.
    qx::Bus &follow(qx::Bus &port);

    // Where shareable memory is reserved, too
    void setDomain(InnerShareableDomain *newDomain) { domain = newDomain; }
    InnerShareableDomain *getDomain() const { return domain; }

    // Nothing, what is marked, or the guest address of a load-exclusive that translated code made by itself.
    static constexpr std::uint64_t nothing = ~std::uint64_t{0}, marked = nothing - 1;
    std::uint64_t reservation = nothing;

    struct Mark {
        std::uint64_t address = 0; // physical
        std::uint32_t size = 0;    // 0: not known
        bool isNormal = false;     // else it can't be read at will
        qx::MemoryAttributes attributes;
    };

    void reset() { reservation = nothing; }
    // Each exception does so, mostly for nothing.
    void clear()
    {
        if (reservation != nothing || pairState != NoPair || pairs.isActive())
            endReservation();
    }
    void serialize(const char *name, cp::SerializationInterface *serializer) override;

    void markExclusive(const Mark &mark, bool shareable);
    const Mark &getMark() const { return mark; }
    // From now on others may write to the marked memory. If it isn't watched, it is compared behind that.
    void startWatch(bool isWatched, const Contents &contents);
    void endWatch(const Contents &contents);
    bool isWatched() const { return guard == Watched; }
    bool isCompared() const { return reservation == marked && guard == Compared; }
    std::function<void()> onLoss;  // by a write that was noticed
    std::function<void()> onDoubt; // the next write won't be: who waits for it is to look again
    // Somebody beyond this cluster wants the memory.
    void snooped(const qx::AddressRange &range, const qx::MemoryAttributes &attributes);

    // True when the store may be performed.
    bool checkStoreExclusive(std::uint64_t address, bool shareable);
    // The same for a store that translated code has found reserved, to shareable memory at this physical address, while nobody listens.
    void useReservation(std::uint64_t address);

    // LOCAL_MONITOR tells when it opens and closes, GLOBAL_MONITOR the same of what it keeps with the global monitor. Translated
    // code leaves each load-exclusive to this class while somebody listens.
    kq::WatchedSource trace, globalTrace;
    // Each step from a load-exclusive to its store-exclusive, for those who look for errors in them.
    kq::WatchedSource pairs;
    std::uint64_t virtualAddress = 0; // of the exclusive access that is being made
    // Somebody else has stored there.
    void endGlobalReservation();
    bool hasGlobalReservation() const { return isReservedGlobally; }

    // For tests of guest software: so many store-exclusives of a hundred fail for no reason.
    void failStores(std::uint32_t share) { failingShare = share; }
    // Reservations outlive store-exclusives that succeed, or those that fail because of their address.
    void keepReservations(bool afterStore, bool afterMismatch)
    {
        isKeptAfterStore = afterStore;
        isKeptAfterMismatch = afterMismatch;
    }
    // Between a load-exclusive and its store-exclusive, translated code compares the addresses of other stores for this.
    bool endsOnOwnStore = false, endsOnOwnAtomic = false;
    static constexpr std::int32_t ownGranule = 64;
    std::uint64_t lastLoad = 0; // where the granule of the last load-exclusive begins, as a guest address
    // Not 0 while translated code is to leave each load-exclusive to this class.
    std::uint8_t *getObserved() { return failingShare || isKeptAfterStore || isKeptAfterMismatch ? &always : &listeners; }
    // Every store-exclusive ends with this result.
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

    const std::uint32_t &masterId; // which resets may change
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
