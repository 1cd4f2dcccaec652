#pragma once

#include "Features/UnpredictableWarnings.h"

#include <cstddef>
#include <cstdint>
#include <functional>

class UnpredictableDecodeModifier;
struct MemoryAttributes;

enum class ExclusiveOutcome : std::uint8_t { Allowed, UnsupportedExclusiveFault, ExternalAbort };
// What a table walk does that can't update an entry's access flag or dirty state: it updates it all the same, skips that, or faults.
enum class TableUpdate : std::uint8_t { Made, Skipped, Refused };
enum class AtomicOutcome : std::uint8_t { Allowed, UnsupportedFault, ExternalAbort, AsyncExternalAbort };

// Decides what a core does where the architecture leaves the behaviour open. Code that meets such a case asks the core's policy; without a
// policy (null), it does what the architecture recommends, or the simplest thing.
//
// Functions return a choice, or rewrite an argument, which the caller then checks again. The defaults here are the architecture's
// recommendations. All models share one derived class, ArchitecturePolicy, which answers from the model's configuration.
class UnpredictablePolicy {
public:
    virtual ~UnpredictablePolicy() = default;

    // Code that meets a case also reports it here, whatever the policy decides.
    UnpredictableWarnings warnings;

    // Lets a function replace the choices that parameters make. It is called for each, with the parameter's name.
    using Chooser = std::function<std::int64_t(const char *parameter, std::int64_t usual)>;
    virtual void reconsider(const Chooser &) {}

    // --- Decoding and translation ---

    // Rewrites what all decoders emit; must always be the same object. May be null.
    virtual UnpredictableDecodeModifier *getDecodeModifier() { return nullptr; }
    // While IT blocks are disabled, whether IT and the one 16-bit instruction after it count as a single instruction.
    virtual bool joinsIfThenWithNext() { return false; }
    // Where an access continues that goes beyond the last address. Addresses have the given number of bits.
    virtual std::uint32_t accessWrapsAroundMemory(std::uint8_t) { return 0; }
    // What LDM and STM of User mode's registers do in User and System mode, and exception returns (true): 0 they are executed, 1 they are
    // UNDEFINED, 2 they do nothing.
    virtual std::uint32_t loadMultipleUserRegistersFromUserMode(bool) = 0;
    // Whether a branch to an unaligned A32 address faults. If not, the address is aligned.
    virtual bool unalignedBranchFaults() { return false; }
    // Whether an AArch32 load of the PC from an unaligned address faults. If not, it branches to the loaded value.
    virtual bool unalignedPcLoadFaults() { return true; }

    // --- Memory, translation and caches ---

    // Whether the address in VNCR_EL2 can have bits above the virtual address size. The policy may correct them.
    virtual bool acceptsUpperBits(std::uint64_t & /*address*/) { return true; }
    virtual ExclusiveOutcome exclusiveToNonNormal(std::uint64_t address) = 0;
    virtual ExclusiveOutcome exclusiveToNonWriteback(std::uint64_t address) = 0;
    // Whether unaligned atomic instructions fault in memory in which other unaligned accesses don't.
    virtual bool unalignedAtomicFaults(std::uint64_t /*physicalAddress*/) { return false; }
    // Atomic instructions in memory that isn't shareable or isn't write-back cached. hasResult: the instruction returns the old value.
    virtual AtomicOutcome atomicToUnsupportedMemory(bool /*hasResult*/, bool /*isShared*/) { return AtomicOutcome::Allowed; }
    // What a table walk does that should update an entry in memory that isn't shareable or isn't write-back cached. isQuestion: the walk is
    // that of an address translation instruction.
    virtual TableUpdate updateUnsupportedTable(const MemoryAttributes &, bool /*isQuestion*/) { return TableUpdate::Made; }
    // Whether unaligned accesses to Device memory, or to Strongly-ordered memory, fault.
    virtual bool unalignedToDeviceFaults(std::uint64_t address, std::uint64_t size, std::uint64_t attributes) = 0;
    virtual bool unalignedToStronglyOrderedFaults(std::uint64_t address, std::uint64_t size, std::uint64_t attributes) = 0;
    // Chooses the attributes for values of TEX, C and B that are reserved or IMPLEMENTATION DEFINED.
    virtual void reservedMemoryType(std::uint32_t /*texCB*/, bool /*texRemap*/, MemoryAttributes &) {}
    // Replaces a reserved byte of MAIR_ELx.
    virtual void reservedAttribute(std::uint8_t & /*byte*/) {}
    // Changes the attributes that a translation has found, before they are used.
    virtual void adjustMemoryAttributes(MemoryAttributes &) {}
    virtual bool executesFromDeviceMemory() = 0;
    // Whether a reserved address size in a translation control register causes translation faults. If not, the nearest valid size is used.
    virtual bool tsizeOutOfRangeFaults() = 0;
    virtual bool stage2SizeTooLargeFaults() { return tsizeOutOfRangeFaults(); }
    // The value to use for a register in which software should have written the masked bits as zero.
    virtual std::uint64_t maskValue(std::uint64_t, std::uint64_t value, std::uint64_t mask) = 0;
    // Whether storing tags to Device memory is an alignment fault. If not, only the data is stored.
    virtual bool mteTagStoreToDeviceAsAlignmentFault(std::uint64_t, std::uint64_t, std::uint64_t) { return false; }
    // Whether translation table entries that are marked as contiguous, but don't fit each other, cause a TLB conflict abort; and whether an
    // abort does while the others are read to check that.
    virtual bool contiguousBitError(std::uint64_t /*entry*/, std::uint64_t /*contents*/, std::uint64_t /*first entry*/, std::uint64_t /*expected*/) = 0;
    virtual bool contiguousBitCheckAbort(std::uint64_t /*entry*/, std::uint64_t) = 0;
    // Sizes of granules are the log2 of their bytes.
    virtual void chooseTcrGranule(std::uint32_t /*requested*/, std::uint32_t & /*used*/, bool /*tg1*/) {}
    virtual void mteInMemAttrNotSupported(std::uint32_t & /*attribute*/) {}
    // Whether TLB maintenance without an operand is UNDEFINED if its register field isn't 31.
    virtual bool tlbiInvalidXtBehavesAsUndef() { return true; }

    // --- System registers and debug ---

    // The mode to enter in place of one that the core lacks or may not enter. With noMode, the state becomes illegal.
    static constexpr std::uint32_t noMode = ~0u;
    virtual std::uint32_t replaceRefusedMode(std::uint32_t /*refused*/, std::uint32_t /*present*/) { return noMode; }

    // The same for the mode whose stack SRS uses. With noMode, the instruction is UNDEFINED.
    virtual std::uint32_t replaceStackMode(std::uint32_t /*refused*/, std::uint32_t /*present*/) { return noMode; }
    // User and System mode have no SPSR. Instructions that need one are UNDEFINED there, or use that of the mode before: only SRS in System
    // mode, or all. Exception returns in User mode are always UNDEFINED.
    enum class MissingSpsr : std::uint8_t { Undefined, WorksForSrsInSystemMode, Works };
    virtual MissingSpsr missingSpsr() { return MissingSpsr::Undefined; }
    // Whether writing the CPSR can leave Hyp mode for a lower exception level.
    virtual bool canLeaveHypMode() { return false; }

    // Whether MRS reads missing banked registers as zero. If not, it is UNDEFINED.
    virtual bool readsAbsentBankedRegisters() { return false; }

    // Missing caches: the level that CSSELR keeps when software selects one without caches; another selection for CCSIDR to describe; and
    // the value of CCSIDR if there is no cache for that either.
    virtual std::uint32_t selectAbsentCacheLevel(std::uint32_t level) { return level; }
    virtual void replaceAbsentCache(std::uint32_t & /*selection*/) {}
    virtual std::uint32_t describeAbsentCache() { return 0; }
    // The effective value of HCR_EL2 if NV1 is set without NV.
    virtual std::uint64_t resolveNestedVirtualization(std::uint64_t hcr) { return hcr; }

    // Whether a breakpoint matches an AArch32 instruction although its byte selection doesn't fit: it selects only a part of an A32
    // instruction, or a whole word in whose second half the T32 instruction lies.
    struct PartialBreakpoint {
        std::uint64_t instruction, address;
        std::uint32_t bytes;
        bool isOfT32, isMismatch;
    };
    virtual bool matchesPartialBreakpoint(const PartialBreakpoint &breakpoint) { return breakpoint.isOfT32; }
    // If a breakpoint and a vector catch match the same instruction, whether the breakpoint is reported.
    virtual bool breakpointsComeBeforeVectors() { return false; }
    // The linked breakpoint to use if software names one that can't be linked, or names one without linking it.
    virtual std::uint32_t replaceBreakpointLink(std::uint32_t number, bool isLinked, bool /*isOfBreakpoint*/) { return isLinked ? 0 : number; }
    // Whether a breakpoint that is set to match contexts, but can't, matches its address. If not, it never matches.
    virtual bool ignoresContextOfBreakpoints() { return false; }
    // Watchpoints that have both a byte selection and an address mask. RepeatsBytes: the selection holds for each doubleword of the
    // range. RepeatsBytesOfValue: the same, or for each word if the address is that of an upper word.
    enum class MaskedWatchpoint : std::uint32_t { UsesBytes, UsesMask, RepeatsBytes, RepeatsBytesOfValue };
    virtual MaskedWatchpoint maskedWatchpoint() { return MaskedWatchpoint::UsesMask; }
    // The address to report: the lowest one of the access, the first watched one, or any between them.
    virtual std::uint64_t watchpointAddress(std::uint64_t /*lowest*/, std::uint64_t watched) { return watched; }

    // --- Memory copy and set: of n bytes (signed), how many the prologue handles, the epilogue, and each access (BlockSize) ---

    virtual std::int64_t mopsCopyBlockSize(std::uint64_t, std::uint64_t, std::int64_t n, std::uint64_t) { return n; }
    virtual std::int64_t mopsCopyPrologueSize(std::uint64_t, std::uint64_t, std::int64_t n) { return n; }
    virtual std::int64_t mopsCopyEpilogueSize(std::uint64_t, std::uint64_t, std::int64_t n, std::int32_t /*kind*/) { return n; }
    // Whether the registers' values show that the prologue used another option. The instruction then faults.
    virtual bool mopsCopyOptionCheck(std::uint64_t, std::uint64_t, std::int64_t, bool, bool, bool, std::int32_t /*kind*/) { return false; }
    virtual std::int64_t mopsSetBlockSize(std::uint64_t, std::int64_t n, std::uint64_t) { return n; }
    virtual std::int64_t mopsSetPrologueSize(std::uint64_t, std::int64_t n, std::int32_t /*kind*/) { return n; }
    virtual std::int64_t mopsSetEpilogueSize(std::uint64_t, std::int64_t n, std::int32_t /*kind*/) { return n; }
    virtual bool mopsSetOptionCheck(std::uint64_t /*address*/, std::int64_t, bool, std::uint8_t, std::int32_t /*kind*/) { return false; }
};
