#pragma once

#include "Bus/DVM.h"
#include "Cache/Turn.h"
#include "Framework/SerializationInterface.h"
#include "Memory/Processor/CacheLevels.h"
#include "Memory/VMSA/AttributeConflicts.h"

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

struct TLBInvalidateData;
class VMSA;
namespace DVM {
struct InstructionInvalidate;
struct TlbInvalidate;
}

// All cores of a cluster, of whichever kind they are: maintenance by one reaches the others, and a store-exclusive by one ends
// the reservations of the others. Maintenance also reaches other clusters where the platform joins them.
class InnerShareableDomain final : public cp::Serializable, public DVM::Node, public BroadcastCacheMaintenance {
public:
    static constexpr std::uint32_t maxCores = 16;

    explicit InnerShareableDomain(kq::SimulationContext *context);

    void join(VMSA &core);
    // To the others
    void broadcastTlbInvalidate(const VMSA &source, const TLBInvalidateData &data);
    // Also to the one that uses the memory
    void broadcastUse(const AttributeConflicts::Use &use);
    // A core begins or ceases to compare these.
    void comparisonChanged();
    void broadcastInstructionInvalidate(const cache::SpaceAddress *line) override;
    // By a debugger: all cores, also of other clusters, run the new code without any synchronisation.
    void codeWasReplaced();
    bool reachesOthers(std::uint32_t shareability) override;
    bool areThereOthers() override { return findOthers().exist; }
    // Other clusters with modelled caches, or tools that watch the bus. Translated code counts on it.
    bool isHeardOutside();
    // The state of this cluster's caches is modelled from now on.
    void cachesModelled();
    void busIsWatched(bool isWatched);
    // Whether other clusters belong to the inner and to the outer domain, and so hear of its maintenance, too.
    void reachOthers(bool inner, bool outer)
    {
        reachesInner = inner;
        reachesOuter = outer;
    }
    // Of Device and Non-cacheable memory. Without them atomic accesses to it fail.
    void allowFarAtomics(bool areAllowed);
    // The caches of the cores, and those that they share, take turns.
    cache::Turn &getTurn() { return turn; }

    // --- The reservations of all cores
    void mark(std::uint32_t masterId, std::uint64_t address);
    bool check(std::uint32_t masterId, std::uint64_t address);
    void commit(std::uint64_t address); // a store-exclusive goes ahead: all reservations of the memory end

    void serialize(const char *name, cp::SerializationInterface *serializer) override;

private:
    void handle(const DVM::Message &message) override;
    struct Others { // clusters
        bool exist = false, haveCaches = false;
    };
    const Others &findOthers();
    bool hasCaches() const;
    void listenersChanged();
    // Of all cores but the source
    void invalidateTlbs(const DVM::TlbInvalidate &message, const VMSA *source);
    void invalidateInstructions(const DVM::InstructionInvalidate &message);
    void renewCode();

    // The reservation of one core, a block of 64 bytes
    struct Reservation {
        std::uint32_t masterId = 0;
        std::uint64_t block = 0;
        bool valid = false;
    };
    Reservation &reservationOf(std::uint32_t masterId);

    cache::Turn turn;
    bool reachesInner = true, reachesOuter = true;
    std::optional<Others> others; // once they have mattered
    bool isBusWatched = false;
    std::vector<VMSA *> cores;
    std::array<Reservation, maxCores> reservations;
};
