#pragma once

#include "Bus/Bus.h"
#include "Bus/ChannelBusMaster.h"
#include "Bus/HeldMapping.h"
#include "Bus/MemoryFaultInfo.h"
#include "Bus/MemoryMapping.h"
#include "Memory/DataSide/MemoryAccess.h"
#include "Memory/MemoryTraceSources.h"

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

class AccessCode;
class AccessCodeWriter;
class CoreCodeBlockAllocator;
class CoreFeatures;
class DebuggerImpl;
class ExclusiveMonitor;
class InstructionSide;
class MemorySpace;
class PMSA;
class TightlyCoupledMemories;
class TransactionLog;
class V8DebugBackend;
class VMSA;
struct CacheOperation;
struct CoreCacheConfiguration;

namespace cp {
class SerializationInterface;
}
namespace kq {
class ComponentTrace;
}
namespace qx {
struct AcceleratorAtomicPayload;
class MemoryClient;
}

// The properties of a data access that its translation depends on.
struct DataRequest {
    bool isUnprivileged = false;
    bool isExclusive = false;
    bool isDebug = false; // of a debugger: nothing is checked, recorded or reported
    bool asEl2 = false;   // to a register in memory, with the rights of EL2
};

// The memory system of a core: the data side and the instruction side with their ports, the fault records, the exclusive monitor,
// and the context in which accesses are made. How it translates is up to VMSA or PMSA.
//
// Loads, stores and fetches don't pass through here: the core uses the data side and the instruction side directly, and tells its memory
// system of changes that affect them. Register banks: 1 is the non-secure (EL1&0) copy, 0 the secure (EL3) one.
class CoreMemory {
public:
    virtual ~CoreMemory();

    const CoreFeatures &features;
    const CoreCacheConfiguration &caches;

    // --- Attachment, in this order, before the first access -----------------------------------------------

    // Separates the core from its memory system, which outlives it and still hears of what happens on the bus.
    struct DetachCore {
        void operator()(CoreMemory *memory) const { memory->detachCore(); }
    };
    using CoreBinding = std::unique_ptr<CoreMemory, DetachCore>;
    [[nodiscard]] virtual CoreBinding attachCore(qx::MemoryClient *callback, CoreCodeBlockAllocator *allocator, DebuggerImpl *debugger,
                                                 CoreState *coreState);
    virtual void setUnpredictablePolicy(UnpredictablePolicy *policy);
    virtual void registerTraceSources(kq::ComponentTrace &registry);
    virtual void reset(bool cold);
    // Saves or restores registers and monitors. Before a restore, the memory system has just been reset, and the core has told it of its
    // own registers.
    virtual void serialize(cp::SerializationInterface &serializer);

    // --- The ways to memory -------------------------------------------------------------------------------

    InstructionSide *getInstructionSide() { return instructionSide.get(); }
    // The data side makes accesses while translated code runs; the access code is what writes the loads and stores of translated code.
    MemoryAccess &getMemoryAccess() { return dataSide; }
    AccessCode &getAccessCode();
    // Null for cores of the M profile.
    virtual VMSA *getVmsa() { return nullptr; }
    // Null for all others.
    virtual PMSA *getPmsa() { return nullptr; }
    // Null without tightly coupled memories.
    TightlyCoupledMemories *getCoupledMemories() { return coupledMemories.get(); }
    // The core's master ports: of the data side, or of the instruction side.
    qx::Bus *getBusPort(bool isData) { return isData ? &dsidePort : &isidePort; }

    // --- Translation --------------------------------------------------------------------------------------

    // Mappings are never null; one whose translation failed isn't valid and reports its fault when accessed. Give them back with
    // release().
    virtual qx::MemoryMapping *translateFetch(std::uint64_t address) = 0;
    virtual qx::MemoryMapping *translateData(std::uint64_t address, const DataRequest &request = {}) = 0;
    // For a debugger, in the address space of any exception level. Such mappings check and record nothing.
    // intermediate: the address has been through stage 1.
    virtual qx::MemoryMapping *translateForDebug(std::uint64_t address, std::uint32_t exceptionLevel, bool intermediate) = 0;
    // Ends all mappings that have been handed out.
    virtual void dropAllMappings() = 0;

    // --- Faults -------------------------------------------------------------------------------------------

    // The fault of the last access that failed.
    FaultInfo &faultInfo() { return currentFault; }
    // The details of an external abort for error records; the type is a ras::ErrorType.
    struct Error {
        std::uint32_t type = 0, record = 0;
        bool isCritical = false;
    };
    // Reports an error that no access has met, as an asynchronous abort.
    void raiseError(const Error &error);
    // Makes the record of the last asynchronous abort the current one.
    void restoreFault() { currentFault = savedFault; }
    const FaultInfo &savedFaultInfo() const { return savedFault; }
    void recordAlignmentFault(std::uint64_t address, bool isRead);
    // Records a breakpoint or another software debug event on a fetch.
    void recordDebugEvent(std::uint64_t address);

    // --- The context of accesses --------------------------------------------------------------------------

    void setTranslationContext(bool nonSecure, std::uint32_t exceptionLevel, bool realm);
    std::uint32_t currentExceptionLevel() const { return exceptionLevel; }
    virtual std::uint32_t currentSecurityState() { return nonSecure; } // 0 secure, 1 non-secure, 2 root, 3 realm
    void setBigEndian(bool on);
    bool isBigEndian() const { return bigEndian; }
    void setPan(bool on);
    void setUao(bool on);

    // --- Special accesses ---------------------------------------------------------------------------------

    // Accesses a register that lies in memory: 8 bytes, read or written with the rights of EL2 from any level. False after a fault, which
    // has been recorded.
    bool accessRegister(std::uint64_t address, std::uint64_t &value, bool isRead);
    // LD64B, ST64B and ST64BV: accesses 64 bytes at once. False after a fault, which has been recorded. A device that doesn't support this
    // is a fault, too, except for a store with a result: that succeeds, and all bits of the result are set.
    bool access64Bytes(std::uint64_t address, qx::AcceleratorAtomicPayload &payload);
    // Reads 8 bytes of a device for a unit of the core; nothing when the bus refuses.
    std::optional<std::uint64_t> readDevice(std::uint64_t physical);

    // Writes to a unit's buffer in the address space of an exception level, whichever level runs now. Returns the fault, if there is one;
    // that of the core's last access is kept.
    struct BufferOwner {
        bool nonSecure = false, isRealm = false;
        std::uint32_t level = 3;
        bool isIntermediate = false; // the addresses have been through stage 1
        std::uint16_t attributes = 0; // then the memory attributes from stage 1: a byte of MAIR_ELx, and above it the shareability
    };
    std::optional<FaultInfo> writeBuffer(const BufferOwner &owner, std::uint64_t address, const void *data, std::uint32_t size);

    // Begins a transaction (TME): until it is committed, only the core itself sees what it stores.
    virtual void beginTransaction();
    virtual void endTransaction(bool isCommitted);
    // That which the core is in, or null
    TransactionLog *getTransaction() const { return inTransaction ? transaction.get() : nullptr; }

    // --- Barriers -----------------------------------------------------------------------------------------

    // Makes register writes take effect.
    virtual void synchronizeContext() {}
    // DSB: completes maintenance and stores.
    virtual void completeMaintenance() {}
    std::uint8_t isMaintenanceWaiting = false; // completeMaintenance() has something to do; translated code reads this
    // DMB: shows all stores to other masters.
    virtual void completeStores() {}
    // Whether stores may wait in a write buffer. This never changes.
    virtual bool delaysStores() const { return false; }
    // Whether the core may not make atomic operations itself in some memory: see MemoryMapping::allowsAtomics.
    virtual bool restrictsAtomics() const { return false; }

    // --- Exclusive monitor --------------------------------------------------------------------------------

    ExclusiveMonitor &getExclusiveMonitor() { return *exclusiveMonitor; }
    void clearExclusive();
    // Completes a reservation made by translated code, which only notes the address: finds its physical address and attributes.
    void describeReservation();
    // Called before other cores run: makes their stores end the reservation and send an event. False when such stores wouldn't be noticed.
    bool watchReservation();
    // Called afterwards: the core's own stores don't end the reservation.
    void endWatch();
    // Called after an access that may have let other cores run: ends the reservation if they have stored there, or if that wouldn't have
    // been noticed.
    void reviewReservation(bool haveOthersRun);
    bool hasReservation() const;

    // Deletes the mappings that endMapping() has ended. To be called between two instructions.
    void deleteEndedMappings();
    // For debuggers and platforms: makes all store-exclusives succeed (true) or fail (false). Without a value, the exclusive monitor decides again.
    void forceStoreExclusives(std::optional<bool> result);

    // --- Debuggers ----------------------------------------------------------------------------------------

    // Guest memory by the addresses that the core uses now; semihosting reads and writes through it too.
    MemorySpace &currentSpace();
    std::vector<MemorySpace *> memorySpaces();

    // --- Cache identification registers -------------------------------------------------------------------

    // The high half is CCSIDR2.
    std::uint64_t readCcsidr(std::uint32_t bank);
    std::uint32_t readCsselr(std::uint32_t bank) { return csselr[bank & 1]; }
    void setCsselr(std::uint32_t value, std::uint32_t bank);

    // --- For mappings, and for the parts of the memory system ---------------------------------------------

    const std::uint32_t &getBusMasterId() const { return busMasterId; } // which resets may change
    UnpredictablePolicy *getUnpredictablePolicy() const { return unpredictablePolicy; }
    // The next three are null without a core. This one is told of the time that accesses take.
    qx::MemoryClient *coreCallback() { return callback; }
    DebuggerImpl *getDebugger() const { return debugger; }
    V8DebugBackend *getDebugBackend() const; // also before the core has its debug logic

    // Records the abort. True when it comes asynchronously and the access goes on.
    bool reportDataAbort(BusAbort kind, std::uint64_t address, bool isWrite);
    void reportInstructionAbort(BusAbort kind, std::uint64_t address, bool isWrite);
    void coreMemoryChanged(); // makes the core look up its next translated code anew, since memory or its translation has changed
    void memoryWasSnooped(const qx::AddressRange &range, const qx::MemoryAttributes &attributes);

    // Makes a transaction in physical memory that doesn't pass the data side.
    template <class Access>
    qx::Tx_Result accessPhysical(std::uint64_t physical, qx::TransactionRecord &record,
                                 const qx::MemoryAttributes &attributes)
    {
        return physicalBusMaster.channels<Access>().acquire(physical, record, attributes).result;
    }
    // Reads what memory holds now: 1, 2, 4, 8 or 16 bytes, or none. Zeros where it can't be read. "watches", if it isn't null, tells
    // whether the observer of the bus master will hear of the next write in advance.
    std::array<std::uint64_t, 2> peekPhysical(std::uint64_t physical, std::uint32_t size,
                                              const qx::MemoryAttributes &attributes, bool *watches = nullptr);
    // Asks the exclusive monitor about a load-exclusive or store-exclusive that has passed all other checks.
    qx::AccessCheck accessExclusively(std::uint64_t physical, std::uint32_t size, bool isStore, bool isNormal, bool isShareable,
                                      qx::MemoryAttributes attributes);

    // The place of an address's allocation tag in the host, followed by the next ones; null where there are none
    std::uint8_t *findTag(std::uint64_t physical, qx::MemoryAttributes attributes);
    // Notes the allocation tags that a transaction is going to overwrite
    void keepTags(std::uint64_t physical, std::uint32_t count, const qx::MemoryAttributes &attributes);
    // Log2 of the largest aligned block around an address without watchpoints; 0 for none.
    std::uint32_t findUnwatchedBlock(std::uint64_t address, std::uint32_t largest) const;

    // Ends a mapping. Its observers are told at once, but it is only deleted after the instruction that may be using it.
    void endMapping(qx::MemoryMapping &mapping);

    // Sets the details of the external abort that is reported next.
    void describeError(const Error &error) { nextError = error; }
    // Records an abort that no instruction waits for: it stays in the saved record until the core takes it. The virtual address is only known
    // while the access is under way; without one, AArch32 handlers find the physical one.
    void recordAsyncAbort(BusAbort kind, std::uint64_t physicalAddress, bool isWrite, std::optional<std::uint64_t> virtualAddress = {});
    // Reports a store that memory has refused after the core had completed it.
    virtual void storeWasRefused(std::uint64_t, qx::Tx_Result) {}

protected:
    MemoryTraceSources trace;
    Error nextError; // of the abort that is being reported
    CoreMemory(const std::string &instanceName, const CoreFeatures &features, const CoreCacheConfiguration &caches);

    virtual RegimeControls regimeControls() = 0;

    // Each exception level, with and without PAN, has a view of memory: page tables of the data side that outlive a
    // change to another level. In the M profile each security state has its own, too. This is what the mappings of a view
    // depend on besides the translation tables.
    struct ViewConditions {
        std::uint32_t regime = ~0u; // the address space
        std::uint32_t vmid = 0;
        std::uint64_t controls = 0; // bits of SCTLR_ELx; further conditions take the places of unused ones
        std::uint64_t hypervisorControls = 0; // bits of HCR_EL2, likewise
        bool inTransaction = false;
        bool withUao = false; // unprivileged accesses have the kernel's rights
        std::uint32_t domains = 0; // what short descriptors' domains allow, two bits each
        std::uint32_t processId = 0; // FCSE: added to low addresses
        bool isUnprotected = false; // the protection unit of an M-profile core is off
        // Whether data accesses and fetches ignore the top byte of addresses: of those with bit 55 clear, then of those with bit 55 set.
        std::array<bool, 2> dataTopByte{}, fetchTopByte{};

        bool operator==(const ViewConditions &) const = default;
    };
    virtual ViewConditions viewConditions() = 0;
    bool viewChanged()
    {
        forgetStates();
        return viewConditions() != views[view];
    }
    virtual void dropMappings(std::uint32_t view) = 0;
    virtual bool usesLongDescriptorFormat() { return false; }
    // For a unit's buffer whose addresses have been through stage 1
    virtual qx::MemoryMapping *translateIntermediate(std::uint64_t address, const BufferOwner &owner) { return translateForDebug(address, owner.level, true); }
    std::uint32_t getView() const { return view; }
    // Something that accesses depend on has changed, or may have changed for a state that the core isn't in.
    void contextChanged();
    void forgetStates()
    {
        registersVersion = ++newestVersion;
        ofDomains = {};
    }
    // The same when the current regime has changed its domains alone, as software does around each access to user memory.
    void domainsChanged(std::uint32_t before, std::uint32_t now);
    // Selects the current address spaces: that of the kernel's exception level, and that of all other levels. A kernel that takes turns
    // between two translation tables has a view for each: usesSecondKernelView selects the second one.
    void selectAddressSpaces(std::uint64_t id, std::uint32_t kernelLevel, std::uint64_t idOfKernel, bool usesSecondKernelView);
    // Works them out from the registers. This is called again when the core enters the kernel's level in another security state, or if
    // isKernelUnsettled is set.
    virtual void chooseAddressSpaces() {}
    bool isKernelUnsettled = false;

    // Tells trace tools of maintenance of instruction caches, and ignores other operations
    void reportCodeMaintenance(const CacheOperation &operation, std::uint64_t address) const;

    bool isRealm() const { return realm; }
    bool isNonSecure() const { return nonSecure; }
    bool panIsSet() const { return pan; }
    bool uaoIsSet() const { return uao; }

    CoreState *coreState = nullptr;
    std::unique_ptr<TightlyCoupledMemories> coupledMemories; // or null

private:
    void detachCore();
    void commitStores();

    // Translates and checks an access to some elements of 8 bytes that doesn't pass the data side. Null after a fault, which has been
    // recorded.
    qx::HeldMapping mapAccess(std::uint64_t address, std::uint32_t kind, std::uint32_t count, bool asEl2);

    bool writeIntermediate(const BufferOwner &owner, std::uint64_t address, const void *data, std::uint32_t size);

    const std::string instanceName;
    const std::unique_ptr<ExclusiveMonitor> exclusiveMonitor;
    qx::Bus isidePort, dsidePort;
    qx::ChannelBusMaster physicalBusMaster;
    std::vector<std::unique_ptr<MemorySpace>> spaces;
    DebuggerImpl *debugger = nullptr;
    // Declared before the data side, to outlive it: it keeps the code cache alive, in which the data side has code, too.
    std::unique_ptr<InstructionSide> instructionSide;
    MemoryAccess dataSide;
    const std::unique_ptr<AccessCodeWriter> accessCode;

    qx::MemoryClient *callback = nullptr;
    UnpredictablePolicy *unpredictablePolicy = nullptr;
    std::uint32_t busMasterId;

    std::vector<std::unique_ptr<qx::MemoryMapping>> endedMappings;

    FaultInfo currentFault, savedFault;
    std::unique_ptr<TransactionLog> transaction; // where the core has transactions
    bool inTransaction = false;

    std::uint32_t exceptionLevel = 3;
    bool nonSecure = false;
    bool realm = false;
    std::uint32_t securityOfKernel = 0; // the security state in which address spaces were chosen last
    bool bigEndian = false;
    bool pan = false;
    const bool keepsPagesWithPan; // KORVEX_UNSAFE_PAN: pages in use stay as they are when PAN changes
    bool uao = false;
    std::uint32_t view = 3;
    std::array<ViewConditions, 16> views;
    RegimeControls controls;
    bool hasControls = false; // the data side has been told of them
    std::uint64_t addressSpace = 0, addressSpaceOfKernel = 0;
    std::uint32_t kernelLevel = 1;
    bool kernelUsesSecondView = false;
    bool usesSecondKernelView() const { return kernelUsesSecondView && exceptionLevel == kernelLevel; }
    std::uint64_t currentAddressSpace() const { return exceptionLevel == kernelLevel ? addressSpaceOfKernel : addressSpace; }
    void enterState();
    void selectView();
    std::uint64_t contextKey() const;
    void recordAbort(FaultInfo &record, BusAbort kind, std::uint64_t address, bool isWrite, bool isData);

    // What has been worked out from the registers for one state of the core, which often returns to the same few states.
    struct KnownState {
        std::uint64_t registersVersion = 0;
        std::uint32_t view = 0;
        RegimeControls controls;
        std::uint64_t key = 0;
    };
    KnownState &currentState()
    {
        return known[exceptionLevel | nonSecure << 2 | realm << 3 | pan << 4 | bigEndian << 5 | inTransaction << 6 | hasOtherDomains << 7 | usesSecondKernelView() << 8];
    }
    std::array<KnownState, 512> known;
    std::uint64_t registersVersion = 1, newestVersion = 1; // returns to an earlier value when the domains do
    struct VersionOfDomains {
        std::uint32_t domains = 0;
        std::uint64_t registersVersion = 0;
    };
    std::array<VersionOfDomains, 2> ofDomains; // by whether an odd number of the domains' bits is set, as for the views
    bool hasOtherDomains = false;
    std::array<const KnownState *, 16> stateOfView{}; // the state that each view was last set up for

    std::uint32_t csselr[2] = {};
};
