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

// How a core sees an external abort.
struct ExternalAbortClass {
    bool synchronous = false;                   // else an SError
    RasErrorType rasType = RasErrorType::None;
    std::uint32_t rasIndex = 0;                 // the error record that receives it
    bool critical = false;
};

struct TlbGeometry {
    bool present = false;
    std::uint32_t size = 0;                     // entries
    bool conflictAborts = false;                // inconsistent contents are reported
    bool hasSets = false;                       // 64 of two entries, by their addresses, whatever the size says
};

// The virtual memory system of one core. Filled by the core model from the cluster's parameters.
struct CoreMemoryConfiguration {
    // --- External aborts -------------------------------------------------------------------------

    std::array<ExternalAbortClass, std::size_t(ExternalAbortKind::Count)> externalAborts{};
    std::uint64_t externalAbortFillData = 0xFDFDFDFCFCFDFDFD;   // what a load reads whose abort is asynchronous

    const ExternalAbortClass &abortClass(ExternalAbortKind kind) const { return externalAborts[std::size_t(kind)]; }

    bool readsWholeQuadwords = false; // for loads of vector elements, of devices too
    // Stores and atomic instructions of a core to memory that it reserved itself end the reservation.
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
    bool outputs52Bit = false;                  // either of the two
    bool largeVirtualAddress = false;
    bool txszUndersizeFaults = false;
    bool limitsDataAddresses = true;            // physical ones, as those of fetches always are
    bool checksUpperAddressBits = false;        // bits 15:12 of descriptors for 64 KB, also where addresses are shorter
    bool tableBase52Bit = false;                // base registers carry address bits 51:48 in bits 5:2
    std::uint32_t vmidBits = 8;
    std::uint32_t asidBits = 8;

    // --- Translation features --------------------------------------------------------------------

    bool supersections = true;
    bool hasLongDescriptors = true;             // else short ones have no PXN, and what isn't cached needn't be shareable
    bool hasRomProtection = false;              // SCTLR.S and R let pages be read that AP 0 forbids
    bool ttlHint = false;
    bool hierarchicalPermissionDisables = false;
    bool aarch32HierarchicalPermissionDisables = false;
    std::uint32_t pageBasedHardwareAttributes = 0;  // bits 3:0 stand for descriptor bits 62:59
    std::uint32_t hardwareUpdateLevel = 0;      // 1 access flag, 2 also dirty state
    bool stage2Xnx = false;
    bool stage2XnxInAArch32 = false;
    bool commonNotPrivate = false;
    bool e0pd = false;
    bool smallPageTables = false;
    std::uint32_t blockChangeLevel = 0;         // changing block size without break-before-make
    bool faultsOnNt = false;
    bool addressTranslationKeepsAccessFlag = false;
    bool useContiguousHint = false;
    bool checkContiguousEntries = false;
    bool checkContiguousRange = false;          // that they don't reach beyond the addresses of the range
    bool comparesAttributes = false;            // of all translations to the same memory
    bool reportsUnsharedCaching = false;        // of translations to memory that caches keep for this core alone
    bool hidesUnknownResets = false;            // from trace tools

    // --- Translation registers -------------------------------------------------------------------

    RegisterReset tcrEl1, tcrEl2, tcrEl3, vtcrEl2;
    RegisterReset ttbr0El1, ttbr1El1, ttbr0El2, ttbr1El2, ttbr0El3, vttbrEl2;
    RegisterReset ttbr1Secure;        // the Secure AArch32 view
    RegisterReset par;
    RegisterReset mair;
    RegisterReset amair;              // EL1, EL2 and EL3 alike

    // --- TLBs and walk caches --------------------------------------------------------------------

    TlbGeometry mainTlb;                        // stages 1 and 2 combined; data only with an instruction TLB
    TlbGeometry instructionTlb;
    TlbGeometry stage2Tlb;
    std::uint32_t stage1WalkCacheSize = 0;
    std::uint32_t stage2WalkCacheSize = 0;
    // Ticks for each look-up, and for each descriptor that a walk reads.
    std::uint64_t tlbLatency = 0, walkCacheLatency = 0, descriptorLatency = 0;

    // --- Realms and tagging ----------------------------------------------------------------------

    bool hasRealms = false;
    std::uint32_t level0GptBits = 30;           // log2 of the bytes that one level-0 entry protects
    bool refusesUnequalGranules = false;        // whose table entry says that all of a block have the same owner
    bool mayOpenStage2Tables = false;           // GPCCR_EL3.GPCP lets walks of stage 2 read any memory
    bool hasMte2 = false;
    bool hasTagControls = false;                // software can set the bits of control registers that are for tags
    bool nonShareableTaggedIsTagged = true;
    bool reportsLastTagMismatch = false;

    // --- Protection unit in place of an MMU ------------------------------------------------------

    bool hasProtectionUnit = false;
    std::uint32_t protectedRegions = 0;
    std::array<std::uint32_t, 2> regionsOfLevels{}; // of EL1 and EL2, on R-profile cores of version 8
    bool guestsNeedRegionsOfEL2 = true;             // when it protects them with its unit off, and no default either
    std::shared_ptr<const DefaultMemoryMap> defaultMemoryMap; // where these units have nothing to say; null without AArch64
    bool ownMemoriesAreNormal = false;          // the coupled ones and the flash, whatever these units say
    struct Flash {
        std::uint64_t base = 0, size = 0;
    } flash;
    std::uint32_t smallestProtectedRegion = 32; // with 256, smaller ones count as such
    bool tellsContext = false;                  // buses hear of the virtual machine, in user flags

    // --- Other features that the memory system sees ----------------------------------------------

    bool hasPointerAuthentication = false;
    bool hasTransactionalMemory = false;
    bool hasLoadStoreMultipleOrdering = false;
    bool hasBranchTargets = false;
    std::uint32_t ctrL1Ip = 3;
    std::uint32_t numberOfLORegions = 0;
    std::uint32_t numberOfLORegionDescriptors = 0;
};
