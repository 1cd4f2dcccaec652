#include "Memory/Processor/ExclusiveMonitor.h"

#include "Bus/Bus.h"
#include "Framework/CheckedField.h"
#include "Framework/Random.h"
#include "Memory/Processor/InnerShareableDomain.h"

#include <utility>

// While other cores run, a reservation is guarded in one of two ways: writes to its page are watched, or its contents are compared
// afterwards.

namespace {

enum State : std::uint8_t { Open, Exclusive };

constexpr kq::EnumName states[] = {{Open, "Open"}, {Exclusive, "Exclusive"}};
constexpr kq::TraceField fields[] = {
    {"State", "State of the monitor (Open/Exclusive)", kq::FieldKind::Enumeration, 1, 0, states},
    {"PADDR", "Local Monitor Address", kq::FieldKind::Unsigned, 8},
};

constexpr std::uint32_t granule = 64;
constexpr kq::EnumName securities[] = {{0, "Secure"}, {1, "NonSecure"}}, spaces[] = {{0, "secure"}, {1, "non_secure"}, {2, "root"}, {3, "realm"}};
constexpr kq::TraceField globalFields[] = {
    {"MASTER_ID", "Indicates the master associated with this monitor", kq::FieldKind::Unsigned, 4},
    {"STATE", "State of the monitor (Open/Exclusive)", kq::FieldKind::Enumeration, 4, 0, states},
    {"PADDR", "Physical address of the region monitored", kq::FieldKind::Unsigned, 8},
    {"NS", "Secure state of the region monitored", kq::FieldKind::Enumeration, 4, 0, securities},
    {"SIZE", "Exclusive granule size in bytes", kq::FieldKind::Unsigned, 4},
    {"PAS", "The Physical Address Space.", kq::FieldKind::Enumeration, 4, 0, spaces},
};

constexpr kq::EnumName pairStates[] = {{0, "exclusive/clean"}, {1, "exclusive/dirty"}, {2, "exclusive/indirect"}, {3, "open/clean"}, {4, "open/dirty"}};
enum PairReason : std::uint8_t { NoChange, LoadedDirectly, LoadedOverBus, StoredDirectly, StoredOverBus, StoredElsewhere, StoredWithoutLoad, Cleared = 9 };
constexpr kq::EnumName pairReasons[] = {{1, "load-ex completed with DMI"}, {2, "load-ex completed without DMI"}, {3, "store-ex completed with DMI"},
                                        {4, "store-ex completed without DMI"}, {5, "load-ex has DMI but store-ex has none"},
                                        {6, "store-ex attempted in an open monitor state"}, {7, "store-ex initially with DMI but lost it"},
                                        {8, "non-load/store pair instruction"}, {9, "clear_exclusive"}, {0, "no state change"}};
enum PairResult : std::uint8_t { Success, Failed, NoAccess, AddressDiffers = 9 };
constexpr kq::EnumName pairResults[] = {{0, "success"}, {1, "monitor state fail"}, {2, "no access done"}, {3, "optimization not applicable to host"},
                                        {5, "no DMI for write access"}, {6, "no DMI for read access"}, {7, "VA to PA translation failed"},
                                        {8, "VA mismatch between load-ex and store-ex"}, {9, "PA mismatch between load-ex and store-ex"},
                                        {10, "element count mismatch between load-ex and store-ex"}, {11, "element size mismatch between load-ex and store-ex"}};
constexpr kq::TraceField pairFields[] = {
    {"OLD_STATE", "Old state", kq::FieldKind::Enumeration, 1, 0, pairStates},
    {"NEW_STATE", "New state", kq::FieldKind::Enumeration, 1, 0, pairStates},
    {"EXCUSE", "Reason for this state change", kq::FieldKind::Enumeration, 1, 0, pairReasons},
    {"VADDR", "Virtual address of first byte in monitored region", kq::FieldKind::Unsigned, 8},
    {"SIZE", "Size of monitored region in bytes", kq::FieldKind::Unsigned, 4},
    {"ELEMENT_SIZE", "Width of each element in bytes", kq::FieldKind::Unsigned, 4},
    {"ACCESS_RESULT", "Result of load or store access", kq::FieldKind::Enumeration, 1, 0, pairResults},
};

}

ExclusiveMonitor::ExclusiveMonitor(const std::uint32_t &masterId)
    : trace(listenerCounter(), "LOCAL_MONITOR", "Local monitor activity", fields)
    , globalTrace(listenerCounter(), "GLOBAL_MONITOR", "Global monitor activity", globalFields)
    , pairs(listenerCounter(), "ATOMIC_EXCLUSIVE_STATE_UPDATE", "State machine transition", pairFields)
    , masterId(masterId)
{
}

kq::WatchedSource::Listener ExclusiveMonitor::listenerCounter()
{
    return [this](bool isWatched) { listeners += isWatched ? 1 : -1; };
}

qx::Bus &ExclusiveMonitor::follow(qx::Bus &port)
{
    port.busMapChanged.addBehaviour<&ExclusiveMonitor::busMapChanged>(this);
    return port;
}

bool ExclusiveMonitor::areCachesBusy() const
{
    return domain && !domain->getTurn().isFree();
}

void ExclusiveMonitor::tracePair(PairState next, std::uint8_t reason, std::uint8_t result)
{
    const bool isKnown = reason != Cleared;
    const std::uint32_t size = isKnown ? mark.size : 0;
    pairs.fire(std::exchange(pairState, next), next, reason, isKnown ? virtualAddress : 0, size, size, result);
}

void ExclusiveMonitor::endReservation()
{
    open();
    tracePair(NoPair, Cleared, NoAccess);
}

void ExclusiveMonitor::open()
{
    if (std::exchange(reservation, nothing) != nothing)
        trace.fire(Open, mark.address);
}

void ExclusiveMonitor::markExclusive(const Mark &newMark, bool shareable)
{
    const bool isKnown = std::exchange(reservation, marked) == marked && mark.address == newMark.address;
    mark = newMark;
    if (!isKnown)
        trace.fire(Exclusive, mark.address);
    tracePair(mark.isNormal ? Direct : Indirect, mark.isNormal ? LoadedDirectly : LoadedOverBus, Success);
    guard = NotNeeded;
    if (shareable && domain) {
        domain->mark(masterId, mark.address);
        isReservedGlobally = true;
        traceGlobalReservation();
    }
}

void ExclusiveMonitor::endGlobalReservation()
{
    if (std::exchange(isReservedGlobally, false))
        traceGlobalReservation();
}

void ExclusiveMonitor::traceGlobalReservation()
{
    using Attributes = qx::MemoryAttributes;
    const std::uint32_t word = mark.attributes.attributes;
    const bool isNonSecure = word & Attributes::NonSecure;
    globalTrace.fire(masterId, isReservedGlobally, mark.address & -std::uint64_t{granule}, isNonSecure, granule,
                     isNonSecure | (word & Attributes::ExtendedSecurity ? 2 : 0));
}

void ExclusiveMonitor::startWatch(bool isWatched, const Contents &contents)
{
    guard = isWatched ? Watched : Compared;
    markedContents = contents;
}

void ExclusiveMonitor::endWatch(const Contents &contents)
{
    if (isCompared() && contents != markedContents)
        loseReservation();
    guard = NotNeeded;
}

void ExclusiveMonitor::invalidate(const qx::AddressRange &range)
{
    if (reservation == marked && guard == Watched && range.contains(mark.address))
        loseReservation();
}

// The path to memory has changed, as when a tool begins to trace it. That is no store, but ends the watch: the memory is compared from now
// on.
void ExclusiveMonitor::busMapChanged(std::uint64_t start, std::uint64_t size)
{
    if (reservation != marked || guard != Watched || !qx::AddressRange::sized(start, size).contains(mark.address))
        return;
    guard = Compared;
    if (onDoubt)
        onDoubt();
}

void ExclusiveMonitor::snooped(const qx::AddressRange &range, const qx::MemoryAttributes &attributes)
{
    constexpr std::uint32_t space = qx::MemoryAttributes::NonSecure | qx::MemoryAttributes::ExtendedSecurity;
    if (reservation == marked && range.contains(mark.address) && !((attributes.attributes ^ mark.attributes.attributes) & space))
        loseReservation();
}

void ExclusiveMonitor::loseReservation()
{
    clear();
    endGlobalReservation();
    if (onLoss)
        onLoss();
}

bool ExclusiveMonitor::checkStoreExclusive(std::uint64_t address, bool shareable)
{
    if (forced) {
        clear();
        return forcedResult;
    }
    if (reservation == nothing) {
        tracePair(NoPair, StoredWithoutLoad, Failed);
        return false;
    }
    open();
    if (pairState == Direct && address != mark.address) {
        tracePair(pairState, NoChange, AddressDiffers);
        tracePair(NoPairAfterOthers, StoredElsewhere, Failed);
    } else {
        tracePair(NoPair, pairState == Direct ? StoredDirectly : StoredOverBus, Success);
    }
    endGlobalReservation();
    if (failingShare && kq::nextRandom(chance) % 100 < failingShare)
        return false;
    const bool isShared = shareable && domain, isStored = !isShared || domain->check(masterId, address);
    if (isShared && isStored)
        domain->commit(address);
    if (isStored ? isKeptAfterStore : isKeptAfterMismatch)
        markExclusive(Mark(mark), shareable);
    return isStored;
}

void ExclusiveMonitor::useReservation(std::uint64_t address)
{
    reservation = nothing;
    if (domain)
        domain->commit(address);
}

void ExclusiveMonitor::setForce(bool on, bool result)
{
    clear(); // translated code may be about to store by the current reservation
    listeners += on - forced;
    forced = on;
    forcedResult = result;
}

void ExclusiveMonitor::serialize(const char *name, cp::SerializationInterface *serializer)
{
    serializer->start_object(name);
    const bool wasForced = forced;
    fieldAs<std::uint8_t>(*serializer, "val_force_exclusive", forced);
    listeners += forced - wasForced;
    fieldAs<std::uint8_t>(*serializer, "val_exclusive_value", forcedResult);
    fieldBy(*serializer, "exclusive_local", std::uint8_t{reservation == marked}, [this](std::uint8_t isMarked) {
        reservation = isMarked ? marked : nothing;
        guard = NotNeeded; // the watch begins when a core next runs
    });
    const bool isSaving = serializer->is_saving();
    if (serializer->has("is_compared")) {
        markedContents = isCompared() ? markedContents : Contents{};
        fieldBy(*serializer, "is_compared", std::uint8_t{isCompared()}, [this](std::uint8_t isCompared) { guard = isCompared ? Compared : NotNeeded; });
        arrayField(*serializer, "compared_contents", markedContents);
        fieldBy(*serializer, "chance", chance.load(), [this](std::uint64_t value) { chance = value; });
    }
    if (isSaving && reservation != marked)
        mark = {}; // left from an earlier reservation: from which one depends on when translated code has run
    else if (isSaving && mark.isNormal && !isCompared())
        mark.size = 0; // translated code doesn't note the size
    serializer->field("marked_address", &mark.address);
    cp::checkedField(*serializer, "marked_size", mark.size, [](std::uint32_t size) { return size <= sizeof(Contents); });
    serializer->field("marked_normal", &mark.isNormal);
    serializer->field("marked_attributes", &mark.attributes.attributes);
    serializer->field("marked_by", &mark.attributes.masterId);
    cp::laterField(*serializer, "is_reserved_globally", isReservedGlobally);
    cp::laterField(*serializer, "last_load", lastLoad);
    lastLoad &= -ownGranule;
    serializer->end_object(name);
}
