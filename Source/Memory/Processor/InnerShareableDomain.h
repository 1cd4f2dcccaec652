#pragma once

#include "Bus/DVM.h"
#include "Cache/Turn.h"
#include "Memory/Processor/CacheLevels.h"
#include "Memory/Processor/L1ExclusiveMonitorPolicy.h"
#include "Memory/VMSA/AttributeConflicts.h"

#include <array>
#include <cstdint>
#include <vector>

struct TLBInvalidateData;
class VMSA;
namespace DVM {
struct InstructionInvalidate;
struct TlbInvalidate;
}

// All cores of a cluster, of whichever kind they are: maintenance by one reaches the others, and a store-exclusive by one ends
// the reservations of the others. Maintenance also reaches other clusters where the platform joins them.
class InnerShareableDomain final : public cp::Serializable, public GlobalExclusiveMonitor, public DVM::Node, private BroadcastCacheMaintenance {
public:
    static constexpr std::uint32_t maxCores = 16;

    explicit InnerShareableDomain(kq::SimulationContext *context);

    void join(VMSA &core);
    void broadcastTlbInvalidate(const VMSA &source, const TLBInvalidateData &data);
    void broadcastUse(const AttributeConflicts::Use &use);
    void comparisonChanged();
    void broadcastInstructionInvalidate(const cache::SpaceAddress *line) override;
    // Whether other clusters hear of it, too.
    void reachOthers(bool isWanted) { reachesOthers = isWanted; }
    // Of Device and Non-cacheable memory. Without them atomic accesses to it fail.
    void allowFarAtomics(bool areAllowed);
    // The caches of the cores, and those that they share, take turns.
    cache::Turn &getTurn() { return turn; }

    void mark(std::uint32_t masterId, std::uint64_t address, std::uint32_t size) override;
    bool check(std::uint32_t masterId, std::uint64_t address, std::uint32_t size) override;
    void commit(std::uint32_t masterId, std::uint64_t address, std::uint32_t size) override;
    void serialize(const char *name, cp::SerializationInterface *serializer) override;

private:
    void handle(const DVM::Message &message) override;
    // Of all cores but the source
    void invalidateTlbs(const DVM::TlbInvalidate &message, const VMSA *source);
    void invalidateInstructions(const DVM::InstructionInvalidate &message);

    // The reservation of one core, a block of 64 bytes
    struct Reservation {
        std::uint32_t masterId = 0;
        std::uint64_t block = 0;
        bool valid = false;
    };
    Reservation &reservationOf(std::uint32_t masterId);

    cache::Turn turn;
    bool reachesOthers = true;
    std::vector<VMSA *> cores;
    std::array<Reservation, maxCores> reservations;
};
