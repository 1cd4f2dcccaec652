#pragma once

#include <array>
#include <cstdint>

class CoreFeatures;

// One level of cache as the memory system builds it and the identification registers describe it.
struct CacheDescriptor {
    enum Kind : std::uint32_t { Absent = 0, Instruction = 1, Data = 2, Unified = 3, TaggedData = 6, TaggedUnified = 7 };

    std::uint32_t kind = Absent;
    std::uint32_t lineLengthCode = 0;           // log2 of the line length in 32-bit words
    std::uint32_t ways = 0;
    std::uint32_t sets = 0;
    bool writeAllocate = false;
    bool readAllocate = false;
    bool writeBack = false;
    bool writeThrough = false;
    std::uint64_t ccsidrOverride = 0;           // not 0: the value that CCSIDR shows for this level
    std::uint32_t readBusWidth = 0;             // in bytes, for the timing of accesses; 0 when not set
    std::uint32_t writeBusWidth = 0;

    bool present() const { return kind != Absent; }
    bool holdsAllocationTags() const { return kind == TaggedData || kind == TaggedUnified; }
    std::uint32_t lineBytes() const { return std::uint32_t{4} << lineLengthCode; }
};

// What the memory system of one core needs to know: its caches, how it treats their maintenance, and
// the switches of its memory accesses. Filled by the core model, read-only while the core runs.
struct CoreCacheConfiguration {
    // How a maintenance operation to the point of unification is carried out.
    enum class PoUMaintenance : std::uint32_t { Required, Nothing, OnlyChecked };

    static constexpr unsigned maxLevels = 8;

    explicit CoreCacheConfiguration(const CoreFeatures &features) : features(&features) {}

    const CoreFeatures *features;

    // --- Caches; entry i is level i + 1 ----------------------------------------------------------

    std::array<CacheDescriptor, maxLevels> instructionCaches{};
    std::array<CacheDescriptor, maxLevels> dataCaches{};        // data and unified
    std::uint32_t levelOfCoherence = 0;
    std::uint32_t levelOfUnificationUniprocessor = 0;
    std::uint32_t levelOfUnificationInnerShareable = 0;
    bool louisIsZero = false;

    // --- Maintenance -----------------------------------------------------------------------------

    bool instructionCacheNeedsMaintenance = true;
    PoUMaintenance dataCacheToPoU = PoUMaintenance::Required;
    PoUMaintenance instructionCacheToPoU = PoUMaintenance::Required;
    bool invalidateAsCleanInvalidate = false;
    bool invalidateNeedsStage2Write = false;
    bool maintenanceHitsWatchpoints = false;
    bool ignoreMaintenance = false;
    bool invalidateCachesAtReset = false;
    bool untrackedUnknownLines = false;         // UNKNOWN contents of lines aren't tracked
    std::uint32_t persistenceLevel = 0;         // 1 clean to persistence, 2 also to deep persistence
    bool zeroNeedsNoNormalMemory = false;       // DC ZVA works on any memory type

    // --- Accesses --------------------------------------------------------------------------------

    std::uint32_t physicalAddressBits = 40;
    bool checkUnalignedStronglyOrdered = true;
    bool checkUnalignedDevice = true;
    bool abortExecutionFromDevice = false;
    bool addressSizeFaultDisabled = false;
    bool ignoreMpuRegion = false;
    bool innerIsOuterShareable = false;
    bool hasWriteBuffer = false;                // writes are buffered in front of the first cache
    bool hasAArch32Hpd = false;                 // hierarchical permission disables in AArch32
    std::uint32_t watchpointSecondaryRestriction = 0;   // log2 of the bytes around a watchpoint that may report it

    bool forceSlowMemory = false;               // no direct access to memory, for validation

    // --- Prefetching -----------------------------------------------------------------------------

    bool instructionPrefetch = false;
    std::uint32_t instructionPrefetchLevel = 0;
    std::uint32_t instructionPrefetchLines = 1;
    bool dataPrefetch = false;

    // --- What clears the exclusive monitor -------------------------------------------------------

    bool monitorClearedByStoreExclusive = true;
    bool monitorClearedByAddressMismatch = true;
    bool monitorClearedByOwnStore = true;
    bool monitorClearedByOwnAtomic = true;
};

// The name that the memory system uses.
using MemoryFeatures = CoreCacheConfiguration;
