#pragma once

#include "Framework/IterationSafeList.h"

#include <cstdint>

struct FaultInfo;

namespace qx {

struct AtomicUpdate;
struct MemoryAttributes;
class PrivateStores;

// What an access does, as mappings and page states number it.
enum AccessKind : std::uint32_t {
    ReadAccess = 1,
    WriteAccess = 2,
    ReadModifyWriteAccess = 3,
    ReadModifyWriteNoResultAccess = 4,
};

// What a mapping's check says about one access.
enum class AccessCheck : std::uint32_t {
    Proceed,
    Stopped, // the fault has been reported to the core
    StoreExclusiveFails, // nothing is stored and the instruction reports failure
    Retry, // the translation changed under the access: get a new mapping
};

// Whether an access compares the tag of its address, bits 59 to 56, with those of the memory, and what a difference does.
enum class TagCheck : std::uint8_t {
    None,
    Noted,   // the access is made
    Stopping // the fault is reported to the core
};

// Conditions of an access that its checks depend on.
namespace AccessFlags {
constexpr std::uint32_t aligned = 0x01; // each element has to be aligned to its size
constexpr std::uint32_t multiple = aligned | 0x20; // both bits: LDM or STM
constexpr std::uint32_t nonFaulting = 0x40; // a failed check reports nothing
constexpr std::uint32_t needsNormalMemory = 0x200;
constexpr std::uint32_t storesTags = 0x2000; // the access writes allocation tags, not data
constexpr std::uint32_t ignoresTags = 0x4000; // no tag check: relative to the stack pointer or the program counter, with a constant offset
constexpr std::uint32_t unaligned = 0x400; // not aligned: checkAccess asks checkPolicyFault, too
constexpr std::uint32_t ordered = 0x10000; // load-acquire or store-release
constexpr std::uint32_t atomic = 0x20000; // a part of an atomic operation
constexpr std::uint32_t updates = 0x40000; // one of the two accesses of an AtomicUpdate
constexpr std::uint32_t withoutResult = 0x80000; // of an atomic operation that only stores
constexpr std::uint32_t alwaysChecked = 0x100000; // checks are needed even if the page has a host pointer
constexpr std::uint32_t vectorElements = 0x200000; // the elements of a vector, which are read from memory one by one
constexpr std::uint32_t ofNoInstruction = 0x400000; // by a unit of the core, such as a trace buffer
constexpr bool mayGoDirectly(std::uint32_t flags) { return !(flags & (nonFaulting | alwaysChecked)); }
} // namespace AccessFlags

// How a core reaches one page of its address space for one kind of access: where the page lies on the bus, with which attributes, and which
// checks an access has to pass. Components that keep results of a mapping observe it, and drop them when it ends.
class MemoryMapping {
public:
    class Observer {
    public:
        virtual ~Observer() = default;
        // The mapping has ended. The observer must forget it, as it may be deleted after this returns.
        virtual void mappingInvalidated(MemoryMapping *mapping) = 0;
    };

    MemoryMapping() = default;
    MemoryMapping(const MemoryMapping &) = delete;
    MemoryMapping &operator=(const MemoryMapping &) = delete;
    // Ends the mapping, unless end() has been called.
    virtual ~MemoryMapping();

    // Returns the observer's place, with which it can be removed without a search.
    std::uint32_t addObserver(Observer *observer) { return observers.append(observer); }
    void removeObserver(Observer *observer) { observers.remove(observer); }
    void removeObserver(Observer *observer, std::uint32_t place) { observers.remove(observer, place); }

    // Says that the caller needs the mapping no more. The memory system, which owns it, then ends it for everybody, except for some that it
    // keeps for debuggers. One that isn't valid may be forgotten without this call.
    virtual void release() = 0;

    // Tells the observers that the mapping has ended. An access in progress may go on with it until it is deleted.
    void end();

    // Where the page is. The translation failed when isValid is false: accesses then report that fault.
    virtual bool isValid() const = 0;
    virtual std::uint64_t getOutputAddress(std::uint64_t address) const = 0;
    virtual std::uint64_t getIntermediateAddress(std::uint64_t address) const = 0;
    // The attributes of reads or of writes, null for other kinds.
    virtual const MemoryAttributes *getTransactionAttributes(std::uint32_t kind) const = 0;
    virtual std::uint32_t getPageSizeLog2(std::uint64_t address) const = 0;
    std::uint64_t getPageBase(std::uint64_t address) const
    {
        return address & ~((std::uint64_t{1} << getPageSizeLog2(address)) - 1);
    }

    // Log2 of the aligned block around an address that direct access may cover; 0 forbids it.
    virtual std::uint32_t getDirectAccessGranuleLog2(std::uint64_t address) const = 0;

    // Checks count elements from the address and reports the fault of one that may not be accessed.
    // stopAddress is written when the answer isn't Proceed.
    virtual AccessCheck checkAccess(std::uint64_t address, std::uint32_t kind, std::uint32_t elementSizeLog2,
                                    std::uint64_t &stopAddress, std::uint32_t count, std::uint32_t flags);
    // The fault of an unaligned access to memory that doesn't support it: 0 none, else it has been reported.
    virtual std::uint32_t checkPolicyFault(std::uint64_t address, std::uint32_t kind) = 0;

    // Turns the status of a failed transfer (qx::Tx_Result) into a fault; true when a fault is to be taken now.
    virtual bool handleBusResponse(std::uint64_t address, std::uint32_t kind, std::uint32_t busStatus) = 0;
    // Whether the core may make atomic operations itself, as a load and a store. Else memory is asked, or refuses them.
    virtual bool allowsAtomics() const { return true; }
    // The core's AtomicUpdate, if memory may perform atomic operations itself; else null.
    virtual AtomicUpdate *getAtomicUpdate(std::uint64_t) const { return nullptr; }
    // Where stores with these flags wait, and loads look besides memory: in the core's transaction. Null outside of one.
    virtual PrivateStores *getPrivateStores(std::uint32_t) const { return nullptr; }
    // The data that a read returns if its external abort is reported later.
    virtual std::uint64_t getAbortFillData() const = 0;
    // The fault that the mapping stands for; NO_FAULT when it has none.
    virtual FaultInfo getFaultInfo() const;

    // Allocation tags. If a page checks them, each access has to ask getTagCheck first.
    virtual bool hasTags() const { return false; }
    virtual bool checksTags() const { return false; }
    virtual TagCheck getTagCheck(std::uint64_t /*address*/, std::uint32_t /*kind*/, std::uint32_t /*flags*/) const { return TagCheck::None; }
    // Which of several mismatches in an access is reported: the last, not the first.
    virtual bool reportsLastTagMismatch() const { return false; }
    virtual void reportTagMismatch(std::uint64_t /*address*/, std::uint32_t /*kind*/, TagCheck) {}

    virtual bool isExclusive() const = 0;
    virtual bool isCacheable() const { return false; }
    virtual bool isStage2Cacheable() const { return false; }
    virtual bool isGuardedPage() const { return false; }

private:
    IterationSafeList<Observer, 4> observers;
};

} // namespace qx
