#pragma once

#include "Bus/Bus.h"
#include "Bus/ChannelBusMaster.h"
#include "Bus/MemoryMapping.h"
#include "Memory/DataSide/MemoryAccess.h"
#include "Memory/MemoryInterface.h"
#include "Memory/MemoryTraceSources.h"
#include "Memory/TransactionLog.h"

#include <array>
#include <memory>
#include <string>
#include <vector>

class ArchitecturalDebugBackend;
class CoreDebugMemoryInterface;
class CoreFeatures;
class AccessCodeWriter;
class ExclusiveMonitor;
struct CacheOperation;
struct CoreCacheConfiguration;

// The part of a core's memory system that doesn't depend on how it translates: the data side and the instruction side
// with their ports, the fault records, the exclusive monitor, and the context in which accesses are made.
class CoreMemory : public MemoryInterface {
public:
    ~CoreMemory() override;

    const CoreFeatures &features;
    const CoreCacheConfiguration &caches;

    const std::uint32_t &getBusMasterId() const { return busMasterId; } // which resets may change
    UnpredictablePolicy *getUnpredictablePolicy() const { return unpredictablePolicy; }
    // Null without a core, or before it has its debug logic.
    ArchitecturalDebugBackend *getDebugBackend() const;
    DebuggerImpl *getDebugger() const { return debugger; }
    ExclusiveMonitor &getExclusiveMonitor() { return *exclusiveMonitor; }

    // MemoryInterface
    void registerTraceSources(kq::ComponentTrace &registry) override;
    CoreBinding attachCore(qx::MemoryClient *callback, CoreCodeBlockAllocator *allocator,
                           DebuggerImpl *debugger, CoreState *coreState) override;
    void setUnpredictablePolicy(UnpredictablePolicy *policy) override;
    void reset(bool cold) override;
    void serialize(cp::SerializationInterface &serializer) override;
    InstructionSide *getInstructionSide() override;
    MemoryAccess &getMemoryAccess() override { return dataSide; }
    AccessCode &getAccessCode() override;
    qx::Bus *getBusPort(bool isData) override { return isData ? &dsidePort : &isidePort; }
    qx::MemoryClient *coreCallback() override { return callback; }
    FaultInfo &faultInfo() override { return currentFault; }
    void recordAlignmentFault(std::uint64_t address, bool isRead) override;
    void restoreFault() override { currentFault = savedFault; }
    const FaultInfo &savedFaultInfo() override { return savedFault; }
    void raiseError(const Error &error) override;
    void recordDebugEvent(std::uint64_t address) override;
    void setTranslationContext(bool nonSecure, std::uint32_t exceptionLevel, bool realm) override;
    std::uint32_t currentExceptionLevel() override { return exceptionLevel; }
    std::uint32_t currentSecurityState() override { return nonSecure; }
    void setBigEndian(bool on) override;
    bool isBigEndian() override { return bigEndian; }
    void setPan(bool on) override;
    void setUao(bool on) override;
    void synchronizeContext() override {}
    void completeMaintenance() override {}
    void describeReservation() override;
    bool accessRegister(std::uint64_t address, std::uint64_t &value, bool isRead) override;
    bool access64Bytes(std::uint64_t address, qx::AcceleratorAtomicPayload &payload) override;
    void beginTransaction() override;
    void endTransaction(bool isCommitted) override;
    TransactionFailure transactionFailure() override { return transaction ? TransactionFailure{transaction->failure, transaction->reason} : TransactionFailure{}; }
    std::optional<FaultInfo> writeBuffer(const BufferOwner &owner, std::uint64_t address, const void *data, std::uint32_t size) override;
    std::optional<std::uint64_t> readDevice(std::uint64_t physical) override;
    void clearExclusive() override;
    bool hasReservation() const override;
    void forceStoreExclusives(std::optional<bool> result) override;
    bool watchReservation() override;
    void memoryWasSnooped(const qx::AddressRange &range, const qx::MemoryAttributes &attributes);
    CoreDebugMemoryInterface &currentDebugInterface() override;
    std::vector<CoreDebugMemoryInterface *> memorySpaces() override;
    std::uint64_t readCcsidr(std::uint32_t bank) override;
    std::uint32_t readCsselr(std::uint32_t bank) override { return csselr[bank & 1]; }
    void setCsselr(std::uint32_t value, std::uint32_t bank) override;

    // --- For mappings and those who use them

    // For a debugger, in the address space of any exception level. Such mappings check and record nothing.
    // intermediate: the address has been through stage 1.
    virtual qx::MemoryMapping *translateForDebug(std::uint64_t address, std::uint32_t exceptionLevel, bool intermediate) = 0;

    // True when the abort comes asynchronously and the access goes on.
    bool reportDataAbort(BusAbort kind, std::uint64_t address, bool isWrite);
    void reportInstructionAbort(BusAbort kind, std::uint64_t address, bool isWrite);
    void coreMemoryChanged();

    // One transaction in physical memory, beside those of the data side.
    template <class Access>
    qx::Tx_Result accessPhysical(std::uint64_t physical, qx::TransactionRecord &record,
                                 const qx::MemoryAttributes &attributes)
    {
        return physicalBusMaster.channels<Access>().acquire(physical, record, attributes).result;
    }
    // What memory holds now: 1, 2, 4, 8 or 16 bytes, or none. Zeros where it can't be read. Whoever "watches" learns whether the
    // observer of the bus master will be told before the next write.
    std::array<std::uint64_t, 2> peekPhysical(std::uint64_t physical, std::uint32_t size,
                                              const qx::MemoryAttributes &attributes, bool *watches = nullptr);
    bool isBigEndianData() const { return bigEndian; }
    // What the exclusive monitor says about a load-exclusive or store-exclusive that nothing else refuses.
    qx::AccessCheck accessExclusively(std::uint64_t physical, std::uint32_t size, bool isStore, bool isNormal, bool isShareable,
                                      qx::MemoryAttributes attributes);

    // Before an access of a transaction; false when the transaction fails.
    bool noteTransactionalAccess(std::uint64_t physical, std::uint32_t size, bool isStore, bool isGuaranteed, const qx::MemoryAttributes &attributes);
    // Where memory keeps the allocation tag of an address, followed by those behind it; null where there are none
    std::uint8_t *findTag(std::uint64_t physical, qx::MemoryAttributes attributes);
    // The same before the tags of a page are stored
    void keepTags(std::uint64_t physical, std::uint32_t count, const qx::MemoryAttributes &attributes);
    bool isInTransaction() const { return inTransaction; }
    // Log2 of the largest aligned block around an address in which the core's accesses needn't be looked at; 0 for none.
    std::uint32_t findUnwatchedBlock(std::uint64_t address, std::uint32_t largest) const;

    // What error records learn of the abort that is reported next.
    void describeError(const Error &error) { nextError = error; }
    // An abort that no instruction waits for: it stays in the saved record until the core takes it.
    void recordAsyncAbort(BusAbort kind, std::uint64_t address, bool isWrite);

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
        std::uint64_t controls = 0; // bits of SCTLR_ELx, and on top whether fetches are confined
        std::uint64_t hypervisorControls = 0; // bits of HCR_EL2
        bool inTransaction = false;
        std::uint32_t domains = 0; // what short descriptors' domains allow, two bits each
        std::uint32_t processId = 0; // that moves low addresses
        bool isUnprotected = false; // the protection unit of an M-profile core is off
        // Whether addresses with bit 55 clear, then set, have their top byte changed.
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
    // For a unit whose addresses have been through stage 1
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
    // For loads of vector elements
    void setReadsWholeQuadwords(bool on);
    // By whatever tells apart the address spaces that a context can see: that of the kernel, and all others.
    void selectAddressSpaces(std::uint64_t id, std::uint32_t kernelLevel, std::uint64_t idOfKernel);

    // To trace tools, if it is that
    void reportCodeMaintenance(const CacheOperation &operation, std::uint64_t address) const;

    bool isRealm() const { return realm; }
    bool isNonSecure() const { return nonSecure; }
    bool panIsSet() const { return pan; }
    bool uaoIsSet() const { return uao; }

    CoreState *coreState = nullptr;

private:
    void detachCore() override;

    struct ReleaseMapping {
        void operator()(qx::MemoryMapping *mapping) const { mapping->release(); }
    };
    using HeldMapping = std::unique_ptr<qx::MemoryMapping, ReleaseMapping>;
    // For an access to some elements of 8 bytes, beside those of the data side. Null after a fault, which has been recorded.
    HeldMapping mapAccess(std::uint64_t address, std::uint32_t kind, std::uint32_t count, bool asEl2);

    bool writeIntermediate(const BufferOwner &owner, std::uint64_t address, const void *data, std::uint32_t size);

    const std::string instanceName;
    const std::unique_ptr<ExclusiveMonitor> exclusiveMonitor;
    qx::Bus isidePort, dsidePort;
    qx::ChannelBusMaster physicalBusMaster;
    std::vector<std::unique_ptr<CoreDebugMemoryInterface>> spaces;
    DebuggerImpl *debugger = nullptr;
    // It keeps the code cache alive, in which the data side has code too.
    std::unique_ptr<InstructionSide> instructionSide;
    MemoryAccess dataSide;
    const std::unique_ptr<AccessCodeWriter> accessCode;

    qx::MemoryClient *callback = nullptr;
    UnpredictablePolicy *unpredictablePolicy = nullptr;
    std::uint32_t busMasterId;

    FaultInfo currentFault, savedFault;
    std::unique_ptr<TransactionLog> transaction; // where the core has transactions
    bool inTransaction = false;

    std::uint32_t exceptionLevel = 3;
    bool nonSecure = false;
    bool realm = false;
    bool bigEndian = false;
    bool pan = false;
    const bool keepsPagesWithPan; // KORVEX_UNSAFE_PAN: pages in use stay as they are when it changes
    bool uao = false;
    std::uint32_t view = 3;
    std::array<ViewConditions, 16> views;
    RegimeControls controls;
    bool hasControls = false; // the data side
    std::uint64_t addressSpace = 0, addressSpaceOfKernel = 0;
    std::uint32_t kernelLevel = 1;
    std::uint64_t currentAddressSpace() const { return exceptionLevel == kernelLevel ? addressSpaceOfKernel : addressSpace; }
    void enterState();
    std::uint64_t contextKey() const;
    void recordAbort(FaultInfo &record, BusAbort kind, std::uint64_t address, bool isWrite, bool isData);

    // What follows from the registers for a state that the core was in: it goes back and forth between a few.
    struct KnownState {
        std::uint64_t registersVersion = 0;
        std::uint32_t view = 0;
        RegimeControls controls;
        std::uint64_t key = 0;
    };
    KnownState &currentState()
    {
        return known[exceptionLevel | nonSecure << 2 | realm << 3 | pan << 4 | bigEndian << 5 | inTransaction << 6 | hasOtherDomains << 7];
    }
    std::array<KnownState, 256> known;
    std::uint64_t registersVersion = 1, newestVersion = 1; // it goes back with the domains
    struct VersionOfDomains {
        std::uint32_t domains = 0;
        std::uint64_t registersVersion = 0;
    };
    std::array<VersionOfDomains, 2> ofDomains; // as the views: by whether an odd number of bits is set
    bool hasOtherDomains = false;
    std::array<const KnownState *, 16> stateOfView{}; // whose conditions the view has

    std::uint32_t csselr[2] = {};
};
