#pragma once

#include "Features/UnpredictablePolicy.h"
#include "Memory/VMSA/MemoryAttributes.h"
#include "Translator/DecodeChoice.h"
#include "Translator/WordFilter.h"

#include <algorithm>
#include <memory>
#include <vector>

// Memory attributes for values of TEX, C and B that the architecture reserves in short descriptors.
struct ReservedMemoryTypes {
    std::uint32_t values = 0;           // a bit for each value with these attributes
    std::uint32_t remapped = 0;         // the same for C, B and the lowest bit of TEX where PRRR and NMRR are in use
    MemoryAttributes attributes;
    bool setsShareability = false;
};

// How one core behaves where the architecture leaves that open. For choices that come from a parameter, the parameter's description says
// what the values mean.
struct ArchitectureChoices {
    // --- Memory and virtualisation: from the core's configuration and from parameters ---
    bool unalignedDeviceFaults = true;
    bool unalignedStronglyOrderedFaults = true;
    bool abortExecutionFromDevice = false;
    std::uint32_t vncrUpperBitsMismatch = 0;        // bits of VNCR_EL2 above the virtual size: 0 refused, 1 sign-extended, else kept
    std::uint32_t nestedVirtualizationNv = 0;       // HCR_EL2 with NV1 but not NV: 1 as with both, 2 as with neither
    bool largeVirtualAddress = false;

    // --- Decoding: how overlapping registers behave ---
    std::uint32_t loadWritebackOverlap = 0;         // 0 no write-back, 1 UNDEFINED, 2 no operation
    std::uint32_t storeWritebackOverlap = 0;        // 0 no constraint, 1 UNDEFINED, 2 no operation
    std::uint32_t storeExclusiveBaseOverlap = 0;    // as above

    // --- What the code for single products sets ---
    std::vector<DecodeChoice> decodeChoices{};      // they come before the architecture's
    bool hasArchitectureChoices = true;
    bool isArchitectureModel = false;               // the model of the architecture, not of a product: more decoding choices apply
    std::shared_ptr<const WordFilter> wordFilter{};
    bool refusesUnalignedBranches = false;          // for targets that are loaded from memory
    std::uint64_t alignedAtomicsBase = 0, alignedAtomicsSize = 0; // the addresses at which atomic instructions need alignment
    ReservedMemoryTypes reservedMemoryTypes{};
    std::uint8_t (*replaceReservedAttribute)(std::uint8_t) = nullptr; // null: a reserved value means the same as its neighbour
    void (*adjustMemoryAttributes)(MemoryAttributes &) = nullptr; // null: attributes stay as the tables have them
    // Before version 8: the mode that the core enters instead of one that it refuses
    std::uint32_t (*replaceRefusedMode)(std::uint32_t refused, std::uint32_t present) = nullptr;
    bool canLeaveHypMode = false;                   // by a write of the CPSR
    bool readsAbsentBankedRegisters = false;
    std::uint32_t (*replaceStackMode)(std::uint32_t refused, std::uint32_t present) = nullptr; // the mode whose stack SRS uses instead of one that is refused
    UnpredictablePolicy::MissingSpsr missingSpsr{};
    bool refusesUserListInUserMode = false;         // for LDM and STM of User mode's registers
    std::uint32_t substituteGranule = 0;            // log2 of the bytes of the granule that replaces one that the core lacks; 0: the smallest one
    std::uint32_t absentCacheLevels = 0;            // which bits CSSELR keeps when software selects a level without caches
    void (*replaceAbsentCache)(std::uint32_t &selection) = nullptr;
    bool absentCachesReadAsZero = false;            // by CCSIDR; otherwise all bits are set
    bool (*matchesPartialBreakpoint)(const UnpredictablePolicy::PartialBreakpoint &) = nullptr; // null: matches T32 instructions, but not A32 ones
    bool ignoresContextOfBreakpoints = false;
    bool breakpointsComeBeforeVectors = false;
    bool reportsStartOfWatchedAccess = false;       // otherwise the first watched address in it
    std::uint32_t (*replaceBreakpointLink)(std::uint32_t number, bool isLinked, bool isOfBreakpoint) = nullptr; // if it's missing; null: the first breakpoint
    bool loadsPcFromUnaligned = false;
    bool refusesAtomicsWithoutSharing = false;      // to memory that isn't shareable, whatever the parameter says
    bool updatesUncachedTables = true;
    bool updatesTablesThatAreNotShared = true;
    bool questionsNeedNoUpdate = false;             // address translation instructions succeed even if the tables can't be updated
    bool replacesTaggedMemory = false;              // with write-back memory, on cores without allocation tags

    // --- From parameters ---
    std::uint32_t maskedWatchpoint = 1;             // UnpredictablePolicy::MaskedWatchpoint
    std::uint32_t log2WatchpointUnit = 0;           // reported addresses are rounded to multiples of this
    bool tsizePamaxAborts = false;                  // like tsizeAborts, but for stage 2 and sizes beyond the physical address size
    std::uint32_t exclusiveAbortMemtype = 0;        // exclusives abort in: 0 no type, 1 Device, 2 all but write-back
    bool hasUnsupportedExclusiveFault = false;
    std::uint32_t unsupportedAtomicFault = 0;       // an AtomicOutcome
    bool loadAtomicsAbortAtOnce = true;             // synchronously
    bool storeAtomicsAbortAtOnce = false;
    bool tsizeAborts = false;                       // otherwise sizes are forced into range
    bool tlbiInvalidXtBehavesAsUndef = false;
    bool alignsBranches = false;                    // for branches to A32 code; otherwise unaligned targets fault
    bool mteTagStoreToDeviceFaults = false;
    bool joinsIfThenWithNext = false;
    std::uint32_t mopsCopyBlockSize = 64;
    std::uint32_t mopsCopyPreSize = 10;             // per cent, as the other pre and post sizes
    std::uint32_t mopsCopyPostSize = 10;
    std::uint32_t mopsSetBlockSize = 64;
    std::uint32_t mopsSetPreSize = 10;
    std::uint32_t mopsSetPostSize = 10;
    bool mopsSetgUnalignedMismatchFault = false;

    // Lets a plug-in change the choices that come from parameters.
    void (*reconsider)(ArchitectureChoices &, const UnpredictablePolicy::Chooser &) = nullptr;
};

// The policy of every core. Models differ in the configuration that it answers from. Later, only plug-ins change that.
class ArchitecturePolicy : public UnpredictablePolicy {
public:
    explicit ArchitecturePolicy(const ArchitectureChoices &configuration);
    ~ArchitecturePolicy() override;

    void reconsider(const Chooser &choose) override
    {
        if (!usual.reconsider)
            return;
        config = usual; // drops what plug-ins have chosen before
        config.reconsider(config, choose);
    }
    UnpredictableDecodeModifier *getDecodeModifier() override { return decodeModifier.get(); }

    std::uint32_t loadMultipleUserRegistersFromUserMode(bool flag) override { return flag || config.refusesUserListInUserMode; }
    std::uint32_t replaceStackMode(std::uint32_t refused, std::uint32_t present) override
    {
        return config.replaceStackMode ? config.replaceStackMode(refused, present) : std::uint32_t{noMode};
    }
    MissingSpsr missingSpsr() override { return config.missingSpsr; }
    bool breakpointsComeBeforeVectors() override { return config.breakpointsComeBeforeVectors; }
    bool unalignedBranchFaults() override { return !config.alignsBranches; }
    bool unalignedPcLoadFaults() override { return !config.loadsPcFromUnaligned; }

    bool acceptsUpperBits(std::uint64_t &address) override;
    ExclusiveOutcome exclusiveToNonNormal(std::uint64_t) override { return exclusiveOutcome(1); }
    ExclusiveOutcome exclusiveToNonWriteback(std::uint64_t) override { return exclusiveOutcome(2); }
    bool unalignedAtomicFaults(std::uint64_t address) override { return address - config.alignedAtomicsBase < config.alignedAtomicsSize; }
    AtomicOutcome atomicToUnsupportedMemory(bool hasResult, bool isShared) override
    {
        if (config.refusesAtomicsWithoutSharing && !isShared)
            return AtomicOutcome::UnsupportedFault;
        const auto outcome = static_cast<AtomicOutcome>(config.unsupportedAtomicFault);
        const bool isAtOnce = hasResult ? config.loadAtomicsAbortAtOnce : config.storeAtomicsAbortAtOnce;
        return outcome == AtomicOutcome::AsyncExternalAbort && isAtOnce ? AtomicOutcome::ExternalAbort : outcome;
    }
    TableUpdate updateUnsupportedTable(const MemoryAttributes &table, bool isQuestion) override;
    bool unalignedToDeviceFaults(std::uint64_t, std::uint64_t, std::uint64_t) override { return config.unalignedDeviceFaults; }
    bool unalignedToStronglyOrderedFaults(std::uint64_t, std::uint64_t, std::uint64_t) override { return config.unalignedStronglyOrderedFaults; }
    void reservedMemoryType(std::uint32_t texCB, bool texRemap, MemoryAttributes &attributes) override;
    void reservedAttribute(std::uint8_t &byte) override
    {
        if (config.replaceReservedAttribute)
            byte = config.replaceReservedAttribute(byte);
    }
    void adjustMemoryAttributes(MemoryAttributes &attributes) override
    {
        if (config.adjustMemoryAttributes)
            config.adjustMemoryAttributes(attributes);
    }
    void mteInMemAttrNotSupported(std::uint32_t &attribute) override { attribute = config.replacesTaggedMemory ? 0xFF : attribute; }
    bool readsAbsentBankedRegisters() override { return config.readsAbsentBankedRegisters; }
    bool canLeaveHypMode() override { return config.canLeaveHypMode; }
    std::uint32_t replaceRefusedMode(std::uint32_t refused, std::uint32_t present) override
    {
        return config.replaceRefusedMode ? config.replaceRefusedMode(refused, present) : std::uint32_t{noMode};
    }
    void chooseTcrGranule(std::uint32_t, std::uint32_t &used, bool) override { used = config.substituteGranule ? config.substituteGranule : used; }
    bool joinsIfThenWithNext() override { return config.joinsIfThenWithNext; }
    bool executesFromDeviceMemory() override { return !config.abortExecutionFromDevice; }
    bool tsizeOutOfRangeFaults() override { return config.tsizeAborts; }
    bool stage2SizeTooLargeFaults() override { return config.tsizeAborts || config.tsizePamaxAborts; }
    std::uint64_t maskValue(std::uint64_t, std::uint64_t value, std::uint64_t mask) override { return value & ~mask; }
    bool mteTagStoreToDeviceAsAlignmentFault(std::uint64_t, std::uint64_t, std::uint64_t) override { return config.mteTagStoreToDeviceFaults; }
    bool contiguousBitError(std::uint64_t, std::uint64_t, std::uint64_t, std::uint64_t) override { return true; }
    bool contiguousBitCheckAbort(std::uint64_t, std::uint64_t) override { return true; }
    bool tlbiInvalidXtBehavesAsUndef() override { return config.tlbiInvalidXtBehavesAsUndef; }

    std::uint64_t resolveNestedVirtualization(std::uint64_t hcr) override;
    std::uint32_t selectAbsentCacheLevel(std::uint32_t level) override { return level & config.absentCacheLevels; }
    void replaceAbsentCache(std::uint32_t &selection) override
    {
        if (config.replaceAbsentCache)
            config.replaceAbsentCache(selection);
    }
    std::uint32_t describeAbsentCache() override { return config.absentCachesReadAsZero ? 0 : ~0u; }

    bool matchesPartialBreakpoint(const PartialBreakpoint &breakpoint) override
    {
        return config.matchesPartialBreakpoint ? config.matchesPartialBreakpoint(breakpoint) : breakpoint.isOfT32;
    }
    std::uint32_t replaceBreakpointLink(std::uint32_t number, bool isLinked, bool isOfBreakpoint) override
    {
        return config.replaceBreakpointLink ? config.replaceBreakpointLink(number, isLinked, isOfBreakpoint)
                                            : UnpredictablePolicy::replaceBreakpointLink(number, isLinked, isOfBreakpoint);
    }
    bool ignoresContextOfBreakpoints() override { return config.ignoresContextOfBreakpoints; }
    MaskedWatchpoint maskedWatchpoint() override { return static_cast<MaskedWatchpoint>(config.maskedWatchpoint); }
    std::uint64_t watchpointAddress(std::uint64_t lowest, std::uint64_t watched) override
    {
        return config.reportsStartOfWatchedAccess ? lowest : std::max(lowest, watched >> config.log2WatchpointUnit << config.log2WatchpointUnit);
    }

    std::int64_t mopsCopyBlockSize(std::uint64_t, std::uint64_t, std::int64_t n, std::uint64_t) override;
    std::int64_t mopsCopyPrologueSize(std::uint64_t, std::uint64_t, std::int64_t n) override;
    std::int64_t mopsCopyEpilogueSize(std::uint64_t, std::uint64_t, std::int64_t n, std::int32_t kind) override;
    bool mopsCopyOptionCheck(std::uint64_t, std::uint64_t, std::int64_t n, bool, bool, bool, std::int32_t kind) override;
    std::int64_t mopsSetBlockSize(std::uint64_t, std::int64_t n, std::uint64_t) override;
    std::int64_t mopsSetPrologueSize(std::uint64_t, std::int64_t n, std::int32_t kind) override;
    std::int64_t mopsSetEpilogueSize(std::uint64_t, std::int64_t n, std::int32_t kind) override;
    bool mopsSetOptionCheck(std::uint64_t address, std::int64_t n, bool flag, std::uint8_t, std::int32_t kind) override;

private:
    // What exclusive accesses do in memory that may not support them. They abort if exclusiveAbortMemtype is at least the threshold: 1 for
    // memory that isn't Normal, 2 for Normal memory that isn't write-back.
    ExclusiveOutcome exclusiveOutcome(std::uint32_t threshold) const;

    ArchitectureChoices config;
    const ArchitectureChoices usual;
    std::unique_ptr<UnpredictableDecodeModifier> decodeModifier;
};
