#pragma once

#include "Bus/MemoryMapping.h"
#include "Bus/TransactionAttributes.h"
#include "Framework/Recycled.h"
#include "Memory/VMSA/TLBEntry.h"

#include <algorithm>
#include <cstdint>
#include <optional>

class TransactionLog;
class VMSA;

// What a mapping is wanted for. Mappings of one translation are shared by requests that are alike.
struct MappingRequest {
    bool isData = true;
    std::uint8_t exceptionLevel = 0; // whose access it is; 0 for unprivileged loads and stores
    std::uint8_t securityState = 0;
    std::uint8_t view = 0; // the core's view of memory: its exception level, and bits for PAN and others; see CoreMemory::ViewConditions
    PanMode pan = PanMode::Off;
    bool exclusive = false; // load-exclusives and store-exclusives
    bool debug = false; // for a debugger: nothing is checked, recorded or reported
    bool intermediate = false; // the address has been through stage 1
    std::uint16_t intermediateAttributes = 0; // then the memory attributes from stage 1, see CoreMemory::BufferOwner
    bool inTransaction = false;

    bool isPrivileged() const { return exceptionLevel != 0; }
    std::uint32_t levelOfView() const { return view & 3; } // the core's exception level
    // Whether the mapping lets tools see a page as the core does. It is kept, since they look at the same page again and again, and ends
    // with the translation or the view, like the core's own mappings.
    bool showsViewOfCore() const { return debug && exceptionLevel == std::max(levelOfView(), 1u); }
    bool operator==(const MappingRequest &) const = default;
};

// A translated page, as one kind of access reaches it.
class VMSAMemoryMapping final : public qx::MemoryMapping, public Recycled<VMSAMemoryMapping> {
public:
    VMSAMemoryMapping(VMSA &memorySystem, TLBEntry &entry, const MappingRequest &request);
    ~VMSAMemoryMapping() override;

    const MappingRequest &getRequest() const { return request; }

    void release() override
    {
        if (!request.showsViewOfCore() || ownsEntry)
            drop();
    }
    // Removes the mapping from its entry, so that it isn't found any more, and ends it. Further calls do nothing.
    void drop();
    bool isValid() const override { return true; }
    std::uint64_t getOutputAddress(std::uint64_t address) const override { return entry.outputAddress(address); }
    std::uint64_t getIntermediateAddress(std::uint64_t address) const override { return entry.ipaOf(address); }
    const qx::MemoryAttributes *getTransactionAttributes(std::uint32_t kind) const override;
    std::uint32_t getPageSizeLog2(std::uint64_t) const override { return entry.sizeLog2 < 12 ? entry.sizeLog2 : 12; }
    std::uint32_t getDirectAccessGranuleLog2(std::uint64_t address) const override;
    qx::AccessCheck checkAccess(std::uint64_t address, std::uint32_t kind, std::uint32_t elementSizeLog2,
                                std::uint64_t &stopAddress, std::uint32_t count, std::uint32_t flags) override;
    std::uint32_t checkPolicyFault(std::uint64_t address, std::uint32_t kind) override;
    bool handleBusResponse(std::uint64_t address, std::uint32_t kind, std::uint32_t busStatus) override;
    bool allowsAtomics() const override;
    qx::AtomicUpdate *getAtomicUpdate(std::uint64_t address) const override;
    qx::PrivateStores *getPrivateStores(std::uint32_t flags) const override;
    std::uint64_t getAbortFillData() const override;
    bool isExclusive() const override { return request.exclusive; }
    bool isCacheable() const override { return attributes.isCacheable(); }
    bool isStage2Cacheable() const override { return entry.hasStage2 && entry.stage2Attributes().isCacheable(); }
    bool hasTags() const override;
    bool checksTags() const override { return tagFaults != 0 || seesUncheckedAccesses; }
    qx::TagCheck getTagCheck(std::uint64_t address, std::uint32_t kind, std::uint32_t flags) const override;
    bool reportsLastTagMismatch() const override;
    void reportTagMismatch(std::uint64_t address, std::uint32_t kind, qx::TagCheck check) override;
    bool isGuardedPage() const override { return entry.guardedPage; }
    // Whether software may make such accesses. Reports nothing.
    bool isPermitted(std::uint32_t kind) const;

private:
    std::uint8_t requiredPermission(std::uint32_t kind) const;
    bool unalignedFaults(std::uint64_t address) const;
    bool refusesLists() const;
    bool refusesAtomics() const;
    bool hitsWatchpoint(std::uint64_t address, std::uint32_t size, bool isStore);
    TransactionLog *findTransaction(std::uint32_t flags) const;
    qx::AccessCheck checkType(std::uint64_t address, std::uint32_t kind, std::uint32_t count, std::uint32_t flags);
    qx::AccessCheck checkSupport(std::uint64_t address, std::uint32_t kind, std::uint32_t flags);
    qx::MemoryAttributes makeAttributes(std::uint32_t kind) const;

    VMSA &memorySystem;
    TLBEntry &entry;
    const bool ownsEntry = !entry.owner; // no TLB has it
    const MappingRequest request;
    const MemoryAttributes attributes;
    const AccessPermissions permissions;
    const bool isWatched; // the core has a watchpoint, maybe for another page
    const std::uint32_t tagFaults; // see VMSA::TagFaults
    const bool seesUncheckedAccesses; // a trace tool wants to hear of accesses whose tags aren't checked
    const qx::MemoryAttributes readAttributes, writeAttributes;
};

// Stands for a translation that failed: every access through it reports why. There is one for all requests that are alike. It lives as
// long as the memory system, and is set anew for each address whose translation fails.
class VMSAInvalidMemoryMapping final : public qx::MemoryMapping {
public:
    VMSAInvalidMemoryMapping(VMSA &memorySystem, const MappingRequest &request)
        : memorySystem(memorySystem)
        , request(request)
    {
    }

    // If only a later step has failed, the entry is given: an access that an earlier one refuses then gets the fault of that. Stage 1 comes
    // first, then stage 2, and at last the owner of the memory.
    void set(std::uint64_t address, const FaultInfo &fault, const TLBEntry *entry);
    const MappingRequest &getRequest() const { return request; }

    void release() override { }
    bool isValid() const override { return false; }
    std::uint64_t getOutputAddress(std::uint64_t) const override { return 0; }
    std::uint64_t getIntermediateAddress(std::uint64_t) const override { return 0; }
    const qx::MemoryAttributes *getTransactionAttributes(std::uint32_t kind) const override;
    std::uint32_t getPageSizeLog2(std::uint64_t) const override { return 12; }
    std::uint32_t getDirectAccessGranuleLog2(std::uint64_t) const override { return 0; }
    qx::AccessCheck checkAccess(std::uint64_t address, std::uint32_t kind, std::uint32_t elementSizeLog2,
                                std::uint64_t &stopAddress, std::uint32_t count, std::uint32_t flags) override;
    std::uint32_t checkPolicyFault(std::uint64_t, std::uint32_t) override { return 0; }
    bool handleBusResponse(std::uint64_t, std::uint32_t, std::uint32_t) override { return false; }
    std::uint64_t getAbortFillData() const override { return 0; }
    FaultInfo getFaultInfo() const override { return fault; }
    bool isExclusive() const override { return request.exclusive; }

private:
    VMSA &memorySystem;
    const MappingRequest request;
    std::optional<std::uint64_t> freshAddress; // its translation has just failed, and no access has reported that yet; later ones translate again
    FaultInfo fault;
    AccessPermissions permissions;
    FaultInfo stage1Refusal, stage2Refusal; // the faults of accesses that a stage refuses
    std::optional<MemoryAttributes> device; // the memory type, if it is Device memory
    FaultInfo misalignment; // the fault of accesses that this type refuses
    bool refusesLists = false; // LDM and STM fault there
    const qx::MemoryAttributes attributes;
};
