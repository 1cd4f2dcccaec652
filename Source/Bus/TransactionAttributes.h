#pragma once

#include "Bus/AddressRange.h"

#include <cstdint>
#include <iosfwd>

namespace qx {

struct AcceleratorAtomicPayload;
struct AtomicPayload;

// The direction of an access, for classes that exist once for reads and once for writes.
struct AccessRead {};
struct AccessWrite {};

// Who issues an access and how the memory system is to treat it.
struct MemoryAttributes {
    // Bits of the attribute word. The inner and the outer memory attributes are four bits each.
    enum : std::uint32_t {
        Bufferable = 1,
        Modifiable = 2,
        ReadAllocate = 4,
        WriteAllocate = 8,
        InnerMask = 0xf,
        OuterMask = 0xf0,
        OuterDevice = 0x10, // the outer attributes of Device memory, which DeviceReordering and DeviceGathering refine

        NonShareable = 0,
        InnerShareable = 0x100,
        OuterShareable = 0x200,
        SystemShareable = 0x300,
        ShareabilityMask = 0x300,

        Privileged = 1 << 10,
        NonSecure = 1 << 11,
        Instruction = 1 << 12,
        DeviceReordering = 1 << 13,
        DeviceGathering = 1 << 14,
        InnerTransient = 1 << 15,
        OuterTransient = 1 << 16,
        Exclusive = 1 << 17,
        Debug = 1 << 18,
        CacheMaintenance = 1 << 19,
        Locked = 1 << 20,
        NonAddressRouted = 1 << 22,
        ExtendedSecurity = 1 << 26, // the access is to the Realm space (with NonSecure) or to the Root space (without)
    };
    static constexpr unsigned outerShift = 4;
    static constexpr std::uint32_t noMaster = ~std::uint32_t{0};

    // What an access is beyond a plain read or write, in bits 35 to 32 of the user word.
    enum class TransactionClass : std::uint8_t { Ordinary, Pcie, FarAtomic, AcceleratorAtomic };

    std::uint32_t attributes = 0;
    std::uint32_t masterId = noMaster;
    std::uint64_t userWord = 0; // the user flags in its lower half
    std::uint64_t extendedId = 0;

    std::uint32_t getUserFlags() const { return static_cast<std::uint32_t>(userWord); }
    TransactionClass getTransactionClass() const { return static_cast<TransactionClass>(userWord >> 32 & 0xf); }

    bool isDeviceReordering() const { return (attributes & OuterMask) == OuterDevice && (attributes & DeviceReordering); }
    bool isDeviceGRE() const { return isDeviceReordering() && (attributes & DeviceGathering); }
    // Shareable between cores and allowed to allocate in a cache: what a coherent interconnect has to snoop for.
    bool isCoherent() const;

    bool operator==(const MemoryAttributes &) const = default;
    auto operator<=>(const MemoryAttributes &) const = default;
};

// "pND-u0x0-m0x1-ish-C-C": privilege, security, data or instruction, user flags, master, shareability, inner and outer memory type.
std::ostream &operator<<(std::ostream &stream, const MemoryAttributes &attributes);

// What a request asks of caches on its way. Traces report these numbers, and slave_config_t::servedKinds has a bit for each.
enum class TransactionKind : std::uint8_t {
    ReadNoSnoop, ReadOnce, ReadClean, ReadShared, ReadNotSharedDirty, ReadUnique,
    CleanShared, CleanInvalid, MakeInvalid, CleanUnique, MakeUnique,
    WriteNoSnoop, PseudoWriteOnce, WriteUnique, WriteLineUnique, WriteBack, WriteClean, Evict,
    Default, MemoryBarrier, SynchronisationBarrier, NoOperation, DebugRead, DebugWrite,
    Count
};

// The TransactionKind that fits the shareability of the memory: what no other master shares needs no snoop.
TransactionKind lookupAccessClass(TransactionKind kind, const MemoryAttributes &attributes);

// One access as the components on its way see it: what it moves and, in the answer, which host memory may be used directly from now on. The
// data pointer points to the current beat.
struct TransactionRecord {
    static constexpr std::int32_t noData = -1;

    TransactionKind requestKind = TransactionKind::Default;

    std::uint8_t *data = nullptr;
    std::uint32_t count = 1;                // beats
    std::uint32_t index = 0;                // the current beat
    std::int32_t log2Size = noData;         // of a beat
    std::uint8_t *beatResponses = nullptr;  // a Tx_Result for each beat, when wanted
    AcceleratorAtomicPayload *accelerator = nullptr; // for an access that moves this instead of data
    AtomicPayload *atomic = nullptr;                 // the same

    // The direct-access answer. The host pointers belong to granted.lo.
    bool allowDMI = false;                  // the master asks for it; cleared on the way where it is forbidden
    bool revokeReadOnWrite = false;         // the master wants to be told when what it reads is written
    // The master wants the grant only to be told of writes, and won't use the host pointers for accesses: units that have to see every
    // access may let this grant pass.
    bool onlyWatches = false;
    bool isSpeculative = false;             // the program doesn't need it: nobody has to be told if it fails
    std::uint8_t *readHost = nullptr;
    std::uint8_t *writeHost = nullptr;
    AddressRange granted;
    std::uint64_t readLatency = 0;          // ticks for each byte accessed directly
    std::uint64_t writeLatency = 0;

    // The allocation tags of the 4 KiB page of the address, when the master asks and the memory has them: a byte for each
    // 16 bytes, with the tag in its lower half. The pointer is valid until the master is told that its direct access has ended.
    bool wantsTags = false;
    std::uint8_t *pageTags = nullptr;

    std::uint8_t coherence = 0;             // what caches on the way tell each other: flags of ACE::Response
    std::uint64_t elapsedTicks = 0;         // grows by what the components on the way take

    std::uint64_t beatSize() const { return log2Size == noData ? 0 : std::uint64_t{1} << log2Size; }
    std::uint64_t length() const { return beatSize() * count; }
    // Takes the size in bytes: 1, 2, 4, 8 or 16. With any other, the access moves no data.
    void setLog2Size(std::uint32_t bytes);

    // Notes the response of the current beat and goes on to the next; false when that was the last one,
    // with the data pointer back on the first beat.
    bool completeBeat(std::uint8_t response);
    void setBeatIndex(std::uint32_t newIndex);

    bool hasGrant() const { return allowDMI && !granted.empty() && (readHost || writeHost); }
    template <class Access> std::uint8_t *&hostFor();
    void clearGrant();
    // Restricts the grant to these addresses, with the host pointers.
    void clipGrant(const AddressRange &window);
};

template <> inline std::uint8_t *&TransactionRecord::hostFor<AccessRead>() { return readHost; }
template <> inline std::uint8_t *&TransactionRecord::hostFor<AccessWrite>() { return writeHost; }

// A whole transaction as it is handed from port to port.
struct ReadTransaction {
    std::uint64_t address;
    TransactionRecord *record;
    const MemoryAttributes *attributes; // may be null
};
struct WriteTransaction {
    std::uint64_t address;
    TransactionRecord *record;
    const MemoryAttributes *attributes;
};

// "id:1-s-0000000000001000-4Bx1-iSP-ic0011-oc0011"
std::ostream &printTransaction(std::ostream &stream, std::uint64_t address, const TransactionRecord &record,
                               const MemoryAttributes &attributes);

} // namespace qx
