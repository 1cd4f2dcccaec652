#pragma once

#include "Memory/VMSA/MMUTraceSources.h"
#include "Memory/VMSA/PageTableWalk.h"
#include "Memory/VMSA/VMSATLB.h"
#include "Memory/VMSA/VirtualisationContext.h"
#include "Memory/VMSA/WalkCache.h"

#include <cstdint>
#include <memory>

class TLBEntry;

namespace vmsa {

// Translates intermediate physical addresses: the outputs of stage 1, and the addresses of its tables.
class Stage2Translator {
public:
    Stage2Translator(const CoreMemoryConfiguration &configuration, const CoreCacheConfiguration &caches,
                     PageTableAccess &tables);

    // Publishes them as components of their own, if the registry has such components.
    void publishTraceSources(kq::ComponentTrace &registry, const CoreFeatures &features);
    bool isWatched() const { return (tlbTrace && tlbTrace->isWatched()) || (walkCacheTrace && walkCacheTrace->isWatched()); }

    VirtualisationContext context;
    const ProtectionMap *protection = nullptr; // in place of tables
    const bool needsProtectionUnit;            // guests fault while it is off

    // Gives a new stage-1 entry the hypervisor's default attributes, if stage 1 doesn't translate.
    void applyDefault(TLBEntry &entry);
    // Adds stage 2 to a new stage-1 entry, which may make that a fault. The request is that of the access.
    void applyToEntry(TLBEntry &entry, std::uint64_t address, const WalkRequest &request);

    // Translates the address of a stage-1 table into a physical one; false leaves the fault. Updates need write permission.
    bool translateTableAddress(TableAddress &address, MemoryAttributes &attributes, const WalkRequest &walk,
                               bool isUpdate, FaultInfo &fault);

    void invalidate(const TLBInvalidateRequest &request, bool keepWalkCache);
    void invalidateAll();
    void serialize(cp::SerializationInterface &serializer);

private:
    // The entry is held by the TLB, or belongs to the caller.
    TLBEntry *translate(std::uint64_t ipa, PhysicalSpace space, const WalkRequest &request);
    TLBEntry *protectedEntry(std::uint64_t ipa, PhysicalSpace space, const WalkRequest &request);
    TLBEntry *walk(std::uint64_t ipa, bool nonSecure, const WalkRequest &request);

    PageTableAccess &tables;
    std::unique_ptr<TlbTraceSources> tlbTrace; // null if the registry has no components
    std::unique_ptr<WalkCacheTraceSources> walkCacheTrace;
    VMSATLB tlb;
    WalkCache walkCache;
};

} // namespace vmsa
