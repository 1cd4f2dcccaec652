#pragma once

#include "Features/ControlRegisterResets.h"

#include <array>
#include <cstdint>
#include <memory>
#include <string>

class DefaultMemoryMap;

// Kinds of access that can end in an external abort.
enum class ExternalAbortKind : std::uint32_t {
    NormalRead, NormalWrite,                    // write-back cacheable
    NormalWriteThroughRead, NormalWriteThroughWrite,
    NormalNonCacheableRead, NormalNonCacheableWrite,
    DeviceRead, DeviceWrite,                    // nGnRE
    DeviceNGreRead, DeviceNGreWrite,
    DeviceGreRead, DeviceGreWrite,
    StronglyOrderedRead, StronglyOrderedWrite,  // nGnRnE
    WalkRead, WalkWriteThroughRead, WalkNonCacheableRead,
    Fetch, FetchWriteThrough, FetchNonCacheable,
    FetchStronglyOrdered, FetchDevice, FetchDeviceNGre, FetchDeviceGre,
    Count
};

enum class RasErrorType : std::uint32_t { None, UC, UEU, UEO, UER, CE };

// How an external abort of one kind of access is reported.
struct ExternalAbortClass {
    bool synchronous = false;                   // false: as an SError
    RasErrorType rasType = RasErrorType::None;
    std::uint32_t rasIndex = 0;                 // the error record that receives it
    bool critical = false;
};

struct TlbGeometry {
    bool present = false;
    std::uint32_t size = 0;                     // number of entries
    bool conflictAborts = false;                // several entries for one address cause a conflict abort
    bool hasSets = false;                       // 64 sets of two entries; "size" has no effect
    std::uint32_t room = 0;                     // if larger than "size": number of entries while nobody sees the size
};

// The configuration of one core's virtual memory system. Filled by the core model from the cluster's parameters.
struct CoreMemoryConfiguration {
    // --- External aborts -------------------------------------------------------------------------

    std::array<ExternalAbortClass, std::size_t(ExternalAbortKind::Count)> externalAborts{};
    std::uint64_t externalAbortFillData = 0xFDFDFDFCFCFDFDFD;   // loaded in place of data if the abort is asynchronous

    const ExternalAbortClass &abortClass(ExternalAbortKind kind) const { return externalAborts[std::size_t(kind)]; }

    bool readsWholeQuadwords = false; // loads of vector elements read 16 bytes at once, even from devices
    // Whether a plain store, or an atomic instruction, ends the core's own reservation for the same memory.
    bool endsReservationOnStore = false;
    bool endsReservationOnAtomic = false;

    // --- Address sizes and granules --------------------------------------------------------------

    // The address size in bits that each value of the PS and IPS fields selects.
    std::array<std::uint32_t, 8> physicalAddressSizes{32, 36, 40, 42, 44, 48, 48, 48};
    bool granule4K = true;
    bool granule16K = false;
    bool granule64K = true;
    bool outputs52BitWith4K = false;
    bool outputs52BitWith16K = false;
    bool outputs52Bit = false;                  // with 4 KB or 16 KB granules
    bool largeVirtualAddress = false;
    bool txszUndersizeFaults = false;
    bool limitsDataAddresses = true;            // data addresses beyond the physical address size fault, as those of code always do
    bool checksUpperAddressBits = false;        // bits 15:12 of descriptors for 64 KB granules must be 0 even if addresses have less than 52 bits
    bool tableBase52Bit = false;                // base registers carry address bits 51:48 in bits 5:2
    std::uint32_t vmidBits = 8;
    std::uint32_t asidBits = 8;

    // --- Translation features --------------------------------------------------------------------

    bool supersections = true;
    bool hasLongDescriptors = true;             // false: short descriptors have no PXN bit, and memory that isn't cached can be non-shareable
    bool hasRomProtection = false;              // SCTLR.S and R make pages with AP 0 readable
    bool ttlHint = false;
    bool hierarchicalPermissionDisables = false;
    bool aarch32HierarchicalPermissionDisables = false;
    std::uint32_t pageBasedHardwareAttributes = 0;  // which of the descriptor bits 62:59 can be used, from bit 0 on
    std::uint32_t hardwareUpdateLevel = 0;      // 1 access flag, 2 also dirty state
    bool stage2Xnx = false;
    bool stage2XnxInAArch32 = false;
    bool commonNotPrivate = false;
    bool e0pd = false;
    bool smallPageTables = false;
    std::uint32_t blockChangeLevel = 0;         // support for changing block sizes without break-before-make
    bool faultsOnNt = false;
    bool addressTranslationKeepsAccessFlag = false;
    bool useContiguousHint = false;
    bool checkContiguousEntries = false;
    bool checkContiguousRange = false;          // contiguous entries beyond the address range fault
    bool comparesAttributes = false;            // warns if translations give the same memory different attributes
    bool reportsNonShareableWriteBack = false;  // warns of write-back cached memory that isn't shareable
    bool hidesUnknownResets = false;            // trace events don't show which bits are undefined after a reset

    // --- Translation registers -------------------------------------------------------------------

    RegisterReset tcrEl1, tcrEl2, tcrEl3, vtcrEl2;
    RegisterReset ttbr0El1, ttbr1El1, ttbr0El2, ttbr1El2, ttbr0El3, vttbrEl2;
    RegisterReset ttbr1Secure;        // for Secure AArch32 software
    RegisterReset par;
    RegisterReset mair;
    RegisterReset amair;              // the same for EL1, EL2 and EL3

    // --- TLBs and walk caches --------------------------------------------------------------------

    TlbGeometry mainTlb;                        // for stages 1 and 2 combined; only for data if there is an instruction TLB
    TlbGeometry instructionTlb;
    TlbGeometry stage1Tlb;                      // behind these, for stage 1 alone
    TlbGeometry stage2Tlb;
    std::uint32_t stage1WalkCacheSize = 0;
    std::uint32_t stage2WalkCacheSize = 0;
    // Ticks for each look-up, and for each descriptor that a walk reads.
    std::uint64_t tlbLatency = 0, walkCacheLatency = 0, descriptorLatency = 0;

    // --- Realms and tagging ----------------------------------------------------------------------

    bool hasRealms = false;
    std::uint32_t level0GptBits = 30;           // log2 of the number of bytes that one level 0 entry covers
    bool refusesUnequalGranules = false;        // faults if an entry is marked as part of a larger block, but the others there differ from it
    bool mayOpenStage2Tables = false;           // with GPCCR_EL3.GPCP, walks of stage 2 aren't checked
    bool hasMte2 = false;
    bool hasTagControls = false;                // control registers have writable bits for tag checks
    bool nonShareableTaggedIsTagged = true;
    bool reportsLastTagMismatch = false;

    // --- Protection unit in place of an MMU ------------------------------------------------------

    bool hasProtectionUnit = false;
    std::uint32_t protectedRegions = 0;
    std::array<std::uint32_t, 2> regionsOfLevels{}; // number of regions of EL1 and EL2, in the R profile of version 8
    bool guestsNeedRegionsOfEL2 = true;             // guests' accesses fault while stage 2 is on, but EL2's unit and its background region are off
    std::shared_ptr<const DefaultMemoryMap> defaultMemoryMap; // attributes outside of all regions; null without AArch64
    bool ownMemoriesAreNormal = false;          // tightly coupled memories and flash count as Normal memory whatever the regions say
    struct Flash {
        std::uint64_t base = 0, size = 0;
    } flash;
    std::uint32_t smallestProtectedRegion = 32; // in bytes; smaller regions count as this large
    bool tellsContext = false;                  // transactions carry the number of the virtual machine in their user flags

    // --- Other features that the memory system sees ----------------------------------------------

    bool hasPointerAuthentication = false;
    bool hasTransactionalMemory = false;
    bool hasLoadStoreMultipleOrdering = false;
    bool hasBranchTargets = false;
    std::uint32_t ctrL1Ip = 3;
    std::uint32_t numberOfLORegions = 0;
    std::uint32_t numberOfLORegionDescriptors = 0;
};
