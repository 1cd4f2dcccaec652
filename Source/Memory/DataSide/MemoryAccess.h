#pragma once

#include "Bus/ChannelBusMaster.h"
#include "Bus/FastAccessStatus.h"
#include "Bus/PartialPage.h"
#include "Memory/DataSide/DataAccessKind.h"

#include <array>
#include <cstdint>
#include <memory>

class CGLabel;
class CodeGen;
class CoreState;
class DirectPages;
class CoreMemory;
class UnpredictablePolicy;
struct ProcessPageTable;

// How the current translation regime treats accesses, in one byte that is quickly copied and compared.
struct RegimeControls {
    bool alignmentCheck : 1 = false;      // every unaligned access faults
    bool isDeviceMemory : 1 = false;      // memory that no protection unit or table describes is Device memory, where unaligned accesses fault, too
    bool ignoresLowBits : 1 = false;      // unaligned addresses are rounded down; a word loaded from one is rotated
    bool hasBytesFromAbove : 1 = false;   // BE-32: accesses to less than a word count its bytes from the highest one
    bool is64Bit : 1 = true;              // else addresses have 32 bits
    bool separateUnprivileged : 1 = true; // unprivileged loads and stores don't act like normal ones
    bool hostedEl0 : 1 = false;           // EL0 shares the address space of EL2

    bool operator==(const RegimeControls &) const = default;
};

// The data side of a core: makes accesses at run time, for translated code that can't make them itself and for C++ code that carries out an
// instruction. It decides which may be unaligned, and reverses the bytes of big-endian data. Each kind of access, translation context and
// address space has page tables of its own: a switch between these changes an index, and the pages stay.
class MemoryAccess {
public:
    static constexpr std::uint16_t pageSize = 0x1000;
    struct Configuration {
        std::uint32_t zeroBlockLog2Words = 4; // of the block that DC ZVA clears, in words of 4 bytes
        bool zeroBlockSingleWrite = false;    // in one write, else word by word
        bool ppbLittleEndian = false;         // the private peripheral bus, 0xe0000000 to 0xe00fffff, is little-endian even if data aren't
        std::uint16_t blockSize = pageSize;   // of the blocks that translated code finds directly: pages or, with data caches, lines
    };

    MemoryAccess(CoreMemory &memorySystem, qx::Bus &port, const Configuration &configuration);
    ~MemoryAccess();

    // --- Accesses. They answer with a FastAccessStatus.

    // One element of 1, 2, 4 or 8 bytes; false after a fault, which has been recorded.
    template <class Value>
    bool read(std::uint64_t address, Value &value, std::uint32_t attributes = 0)
    {
        return readElements(address, &value, sizeof value, 1, DataAccessKind::Normal, attributes, false) == FastAccessOk;
    }
    template <class Value>
    bool write(std::uint64_t address, const Value &value, std::uint32_t attributes = 0)
    {
        return writeElements(address, &value, sizeof value, 1, DataAccessKind::Normal, attributes) == FastAccessOk;
    }
    // With copyOnFault, "data" receives the elements before a failed one.
    std::uint32_t readElements(std::uint64_t address, void *data, std::uint32_t size, std::uint32_t count, DataAccessKind kind,
                               std::uint32_t attributes, bool copyOnFault);
    std::uint32_t writeElements(std::uint64_t address, const void *data, std::uint32_t size, std::uint32_t count, DataAccessKind kind,
                                std::uint32_t attributes);
    // A normal access of all bytes at once, as they lie in memory. It isn't made, and they return false, unless host memory has them
    // all in one page.
    bool readDirectly(std::uint64_t address, void *data, std::uint32_t size);
    bool writeDirectly(std::uint64_t address, const void *data, std::uint32_t size);
    // The allocation tags of count times 16 bytes, one byte each. Stores need an aligned address; without tags they only check for faults.
    std::uint32_t readTags(std::uint64_t address, std::uint8_t *tags, std::uint32_t count);
    std::uint32_t writeTags(std::uint64_t address, const std::uint8_t *tags, std::uint32_t count, std::uint32_t flags);
    std::uint32_t zeroBlock(std::uint64_t address); // DC ZVA
    void reportAlignmentFault(std::uint64_t address, MisalignedAccess access);

    // The address where elements of this size are accessed: cores before version 7 may ignore its lowest bits.
    std::uint64_t withoutIgnoredBits(std::uint64_t address, std::uint32_t size) const;
    // Lets normal accesses reach the page of an address directly, and says where it lies in host memory; null where that isn't possible, or while data
    // are big-endian.
    std::uint8_t *getHostPage(std::uint64_t address, bool isRead);
    // The allocation tags of the address's page, once an access has found them; null if they may not be accessed directly.
    const std::uint8_t *getPageTags(std::uint64_t address, bool isRead);

    // --- What accesses depend on

    void attachCoreState(CoreState *coreState);
    void setUnpredictablePolicy(UnpredictablePolicy *newPolicy) { policy = newPolicy; }
    void setBigEndian(bool on) { bigEndian = on; }
    void setControls(const RegimeControls &newControls);
    // Has loads of vector elements read all of the aligned 16 bytes that they touch, when they go over the bus.
    void setReadsWholeQuadwords(bool on) { wholeQuadwords = on; }
    static constexpr std::uint32_t contextCount = 16;
    void selectContext(std::uint32_t index);
    // Each address space has page tables of its own, the last few of which are kept. Unprivileged accesses always go to the process, whose
    // kernel may share its address space with others.
    struct AddressSpaceIds {
        std::uint64_t current = 0, ofProcess = 0;
        bool operator==(const AddressSpaceIds &) const = default;
    };
    void selectAddressSpace(const AddressSpaceIds &ids);
    void expectAddressSpace(const AddressSpaceIds &ids) { addressSpaces = ids; } // of the context that is selected next
    // All translations for the address space have ended, as they do with a process: unless it comes back, the next new one takes its tables.
    void noteEmptied(std::uint64_t addressSpace);

    // --- For translated code

    bool isBigEndian() const { return bigEndian; }
    const RegimeControls &getControls() const { return controls; }
    std::uint32_t currentContext() const { return context; }
    std::uint32_t blockSize() const { return configuration.blockSize; }
    bool isBehindCaches() const { return blockSize() < pageSize; } // data caches are modelled from the start: translated code looks for lines
    bool isCrossingPagesWatched() const; // by trace tools
    // The pages that normal accesses reach directly in the current context.
    DirectPages &directPages(bool isRead);
    // Emits the search in the page table of the context and the address space that are current when the code runs; see AddressMap.
    void emitLookup(CodeGen &code, bool isRead, DataAccessKind kind, CGLabel &unknown);

    bool strictAlignment = false; // the same as controls.alignmentCheck, where translated code can read it
    // The page tables for unprivileged accesses in the current translation context, to the current process
    const ProcessPageTable *processReads = nullptr, *processWrites = nullptr;

private:
    template <class A> struct AddressSpace;
    template <class A> struct UnprivilegedPages;
    template <class A> struct Masters; // of one context

    // How an access of several elements is made: in units of this many bytes, which must be aligned or may be anywhere.
    struct Units {
        std::uint32_t size;
        std::uint32_t count;
        bool aligned;
    };
    // Chooses the units. False after an alignment fault. An unaligned access that faults only in some memory gets the attribute
    // alwaysChecked.
    bool chooseUnits(std::uint64_t address, std::uint32_t size, std::uint32_t count, DataAccessKind kind, std::uint32_t &attributes, bool isRead, Units &units);
    bool mayLieAnywhere(std::uint64_t address, std::uint32_t total) const;
    std::uint32_t takeIgnoredBits(std::uint64_t &address, std::uint32_t size, std::uint32_t count, DataAccessKind kind) const;
    void openWrittenPage(std::uint64_t address);
    bool isReversed(std::uint64_t address) const;
    bool isDevice(std::uint64_t address);
    std::uint64_t truncated(std::uint64_t address) const { return controls.is64Bit ? address : static_cast<std::uint32_t>(address); }

    // Switches the current context to the current address spaces. Others only follow when they run: most system calls don't change that of
    // the program.
    void followAddressSpace();
    void showDirectPages(); // tells translated code which tables are current
    // Calls use with the masters of the current context, or with the one that serves the kind.
    template <class Use> auto withMasters(Use &&use);
    template <class Use> auto withMaster(DataAccessKind kind, Use &&use);
    DataAccessKind masterOf(DataAccessKind kind) const;

    CoreMemory &memorySystem;
    const Configuration configuration;
    qx::ChannelBusMaster channelMaster;
    qx::PartialPages partialPages;
    UnpredictablePolicy *policy = nullptr;
    CoreState *coreState = nullptr;
    RegimeControls controls;
    bool bigEndian = false;
    bool wholeQuadwords = false;
    std::uint32_t context = 0;
    AddressSpaceIds addressSpaces;
    // Made when a context is first used: their tables are large.
    std::array<std::unique_ptr<Masters<std::uint64_t>>, contextCount> masters64;
    std::array<std::unique_ptr<Masters<std::uint32_t>>, contextCount> masters32;
};
