#pragma once

#include "Bus/MemoryFaultInfo.h"
#include "Memory/PointerLayout.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

class InstructionSide;
class CoreDebugMemoryInterface;
class CoreCodeBlockAllocator;
class CoreState;
class DebuggerImpl;
class MemoryAccess;
class AccessCode;
class ProtectionUnitR;
class TightlyCoupledMemories;
class UnpredictablePolicy;
class VMSA;
class PMSA;

namespace cp {
class SerializationInterface;
}
namespace kq {
class ComponentTrace;
}
namespace qx {
struct MemoryAttributes;
class Bus;
class MemoryClient;
class MemoryMapping;
class PartitionSource;
struct AcceleratorAtomicPayload;
} // namespace qx

// What a data access is like, as far as its translation depends on that.
struct DataRequest {
    bool isUnprivileged = false;
    bool isExclusive = false;
    bool isDebug = false; // of a debugger: nothing is checked, recorded or reported
    bool asEl2 = false;   // to a register that lies in memory
};

// A core's memory system as the core sees it. Loads, stores and fetches don't pass through here: the core takes
// the data side and the translated code once, and tells this interface what its state makes of memory.
// Register banks: 1 is the non-secure (EL1&0) copy, 0 the secure (EL3) one.
class MemoryInterface {
public:
    virtual ~MemoryInterface() = default;

    // --- Attachment, in this order, before the first access -----------------------------------------------

    virtual void registerTraceSources(kq::ComponentTrace &registry) = 0;
    // The memory lives longer than the core, and is still told of what happens on the bus: it knows the core until the binding ends.
    struct DetachCore {
        void operator()(MemoryInterface *memory) const { memory->detachCore(); }
    };
    using CoreBinding = std::unique_ptr<MemoryInterface, DetachCore>;
    [[nodiscard]] virtual CoreBinding attachCore(qx::MemoryClient *callback, CoreCodeBlockAllocator *allocator,
                                                 DebuggerImpl *debugger, CoreState *coreState)
        = 0;
    virtual void setUnpredictablePolicy(UnpredictablePolicy *policy) = 0;
    virtual void reset(bool cold) = 0;
    // Registers and monitors. When they are restored, the memory system has just been reset, and the core has told it of
    // its own registers.
    virtual void serialize(cp::SerializationInterface &serializer) = 0;

    // --- The ways to memory -------------------------------------------------------------------------------

    virtual InstructionSide *getInstructionSide() = 0;
    // Accesses to data, for instructions that aren't translated into one, and how translated code makes them.
    virtual MemoryAccess &getMemoryAccess() = 0;
    virtual AccessCode &getAccessCode() = 0;
    // Null for memory systems without an MMU.
    virtual VMSA *getVmsa() { return nullptr; }
    // Null unless the core is one of the M profile.
    virtual PMSA *getPmsa() { return nullptr; }
    // Null unless it is one of the R profile with a protection unit of version 7.
    virtual ProtectionUnitR *getProtectionUnit() { return nullptr; }
    // Null without tightly coupled memories.
    virtual TightlyCoupledMemories *getCoupledMemories() { return nullptr; }
    // The core's master ports: of the data side, or of the instruction side.
    virtual qx::Bus *getBusPort(bool isData) = 0;

    // --- Translation --------------------------------------------------------------------------------------

    // Mappings are never null; one whose translation failed isn't valid and reports its fault when accessed. Give them back with
    // release().
    virtual qx::MemoryMapping *translateFetch(std::uint64_t address) = 0;
    virtual qx::MemoryMapping *translateData(std::uint64_t address, const DataRequest &request = {}) = 0;
    // Who is told of the time that accesses take; null until a core is attached.
    virtual qx::MemoryClient *coreCallback() = 0;

    // --- Faults -------------------------------------------------------------------------------------------

    // The fault of the last access that failed.
    virtual FaultInfo &faultInfo() = 0;
    // What error records learn of an external abort; the type is a ras::ErrorType.
    struct Error {
        std::uint32_t type = 0, record = 0;
        bool isCritical = false;
    };
    // An error that no access has met; it comes as an asynchronous abort.
    virtual void raiseError(const Error &) {}
    // Makes the record of the last asynchronous abort the current one.
    virtual void restoreFault() = 0;
    virtual const FaultInfo &savedFaultInfo() = 0;
    virtual void recordAlignmentFault(std::uint64_t address, bool isRead) = 0;
    // A breakpoint or another software debug event on a fetch.
    virtual void recordDebugEvent(std::uint64_t address) = 0;

    // --- The context of accesses --------------------------------------------------------------------------

    virtual void setTranslationContext(bool nonSecure, std::uint32_t exceptionLevel, bool realm) = 0;
    virtual std::uint32_t currentExceptionLevel() = 0;
    virtual std::uint32_t currentSecurityState() = 0; // 0 secure, 1 non-secure, 2 root, 3 realm
    virtual void setBigEndian(bool on) = 0;
    virtual bool isBigEndian() = 0;
    virtual void setPan(bool on) = 0;
    virtual void setUao(bool on) = 0;
    // Accesses to memory that has allocation tags compare them, where the control registers ask for it.
    virtual void setTagChecks(bool) {}

    // The address without the top byte that fetches ignore, sign-extended where the regime asks for it.
    virtual std::uint64_t stripTag(std::uint64_t address) = 0;
    virtual const PointerLayouts &getPointerLayouts() = 0;
    virtual bool usesLongDescriptorFormat() = 0;

    // --- Control registers of the core that change translation --------------------------------------------

    virtual void writeSctlr(std::uint64_t value, std::uint32_t bank) = 0;
    virtual void writeSctlrEl2(std::uint64_t value) = 0;
    virtual void writeHcr(std::uint64_t value) = 0;
    virtual void setHostExtensionEnabled(bool on) = 0;
    virtual void setSecureEl2Enabled(bool on) = 0;
    // Secure software executes nothing that lies in Non-secure memory.
    virtual void confineSecureFetches(bool) {}
    // The execution state of an exception level, 1 to 3: true for AArch64.
    virtual void setLevelWidth(std::uint32_t exceptionLevel, bool is64Bit) = 0;

    // Bank 2 is that of EL2.
    virtual void writeContextId(std::uint32_t value, std::uint32_t bank) = 0;
    virtual std::uint32_t readContextId(std::uint32_t bank) = 0;
    virtual bool matchesContextId(std::uint32_t value) = 0;

    // A register that lies in memory: 8 bytes, read or written with the rights of EL2 from any level. False after a
    // fault, which has been recorded.
    virtual bool accessRegister(std::uint64_t address, std::uint64_t &value, bool isRead) = 0;
    // 64 bytes at once. Where nothing can take them, a store with a result succeeds with all bits of that set.
    virtual bool access64Bytes(std::uint64_t address, qx::AcceleratorAtomicPayload &payload) = 0;

    // Accesses say whom they count for. Who knows it tells of changes.
    virtual void setPartitions(const qx::PartitionSource &) {}
    virtual void partitionsChanged() {}

    // Whether hints of software do anything, and one of them. The location is physical.
    virtual bool heedsPrefetches() const { return false; }
    virtual void prefetch(std::uint64_t /*address*/, const qx::MemoryAttributes &, bool /*forWrite*/) {}

    // What the core stores from now on is put back unless the transaction is committed.
    virtual void beginTransaction() {}
    virtual void endTransaction(bool /*isCommitted*/) {}
    // Why an access has been refused, as TSTART reports it and as trace tools read it; 0 when that wasn't the reason.
    struct TransactionFailure {
        std::uint64_t cause = 0;
        const char *reason = "";
    };
    virtual TransactionFailure transactionFailure() { return {}; }

    // A unit fills a buffer in the address space of an exception level, whichever level runs now. Answers with the fault, if
    // there is one; the core's own is kept.
    struct BufferOwner {
        bool nonSecure = false, isRealm = false;
        std::uint32_t level = 3;
        bool isIntermediate = false; // the addresses have been through stage 1,
        std::uint16_t attributes = 0; // which has said this of the memory: a byte of MAIR_ELx, and above it the shareability
    };
    virtual std::optional<FaultInfo> writeBuffer(const BufferOwner &owner, std::uint64_t address, const void *data, std::uint32_t size) = 0;

    // 8 bytes of a device that a unit of the core knows; nothing when the bus refuses.
    virtual std::optional<std::uint64_t> readDevice(std::uint64_t physical) = 0;

    // --- Barriers -----------------------------------------------------------------------------------------

    // Register writes take effect.
    virtual void synchronizeContext() = 0;
    // Maintenance completes, and stores do: DSB.
    virtual void completeMaintenance() = 0;
    // Tells the monitors of a load-exclusive that translated code has made, of which it leaves only the address.
    virtual void describeReservation() = 0;
    // Others see all stores from now on: DMB.
    virtual void completeStores() {}
    // Whether they may have to be waited for: always or never.
    virtual bool delaysStores() const { return false; }

    // --- Exclusive monitor --------------------------------------------------------------------------------

    virtual void clearExclusive() = 0;
    // Before other cores run: has their stores end the reservation and send an event. False when nobody will notice them.
    virtual bool watchReservation() = 0;
    virtual bool hasReservation() const = 0;
    // Each store-exclusive ends with this result, or with none as the monitor says.
    virtual void forceStoreExclusives(std::optional<bool> result) = 0;

    // --- Debugger -----------------------------------------------------------------------------------------

    // Guest memory by the addresses that the core uses now; semihosting reads and writes through it too.
    virtual CoreDebugMemoryInterface &currentDebugInterface() = 0;
    virtual std::vector<CoreDebugMemoryInterface *> memorySpaces() = 0;
    // Everything handed out is translated afresh.
    virtual void dropAllMappings() = 0;
    virtual void revalidateWatchpoints() = 0;

    // --- Cache identification registers -------------------------------------------------------------------

    // The high half is CCSIDR2.
    virtual std::uint64_t readCcsidr(std::uint32_t bank) = 0;
    virtual std::uint32_t readCsselr(std::uint32_t bank) = 0;
    virtual void setCsselr(std::uint32_t value, std::uint32_t bank) = 0;

private:
    virtual void detachCore() = 0;
};
