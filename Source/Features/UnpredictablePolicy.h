#pragma once

#include "Features/UnpredictableWarnings.h"

#include <cstddef>
#include <cstdint>
#include <functional>

class UnpredictableDecodeModifier;
struct MemoryAttributes;

enum class ExclusiveOutcome : std::uint8_t { Allowed, UnsupportedExclusiveFault, ExternalAbort };
// The access flag or the dirty state of a table entry is left as it is, or the walk ends in a fault.
enum class TableUpdate : std::uint8_t { Made, Skipped, Refused };
enum class AtomicOutcome : std::uint8_t { Allowed, UnsupportedFault, ExternalAbort, AsyncExternalAbort };

// Decides what a core does wherever the architecture leaves the behaviour open. Whoever meets such a
// case asks here; a null policy means the architected or simplest behaviour.
//
// Operations either return a choice or rewrite an argument. The base
// answers keep the architected behaviour, so a model overrides only those in which it differs.
// An argument that comes back rewritten is checked again by the caller.
class UnpredictablePolicy {
public:
    virtual ~UnpredictablePolicy() = default;

    // Whoever meets a case also notes it here, whatever is decided.
    UnpredictableWarnings warnings;

    // Has somebody make again those choices that parameters can make. They have the names of these.
    using Chooser = std::function<std::int64_t(const char *parameter, std::int64_t usual)>;
    virtual void reconsider(const Chooser &) {}

    // --- Decoding and translation ---

    // The modifier that stands in front of every decoder's emitter, always the same one; may be null.
    virtual UnpredictableDecodeModifier *getDecodeModifier() { return nullptr; }
    // While IT blocks are disabled, IT and the one halfword that it makes conditional are one instruction.
    virtual bool joinsIfThenWithNext() { return false; }
    virtual std::uint32_t accessWrapsAroundMemory(std::uint8_t) { return 0; }
    virtual std::uint32_t loadMultipleUserRegistersFromUserMode(bool) = 0;
    // A branch to an A32 address that isn't aligned; else it is made so.
    virtual bool unalignedBranchFaults() { return false; }
    // A load of the PC in AArch32 from an address that isn't a multiple of 4; else it branches to what is there.
    virtual bool unalignedPcLoadFaults() { return true; }

    // --- Memory, translation and caches ---

    // Bits above the virtual address size, which the policy may correct.
    virtual bool acceptsUpperBits(std::uint64_t & /*address*/) { return true; }
    virtual ExclusiveOutcome exclusiveToNonNormal(std::uint64_t address) = 0;
    virtual ExclusiveOutcome exclusiveToNonWriteback(std::uint64_t address) = 0;
    // Alignment faults of atomic instructions where other memory of the kind has none.
    virtual bool unalignedAtomicFaults(std::uint64_t /*physicalAddress*/) { return false; }
    // To memory that isn't shareable and cached with write-back. Some only store, and give the core no result.
    virtual AtomicOutcome atomicToUnsupportedMemory(bool /*hasResult*/, bool /*isShared*/) { return AtomicOutcome::Allowed; }
    // By a walk, in such memory. Address translation instructions only ask what it finds.
    virtual TableUpdate updateUnsupportedTable(const MemoryAttributes &, bool /*isQuestion*/) { return TableUpdate::Made; }
    // Alignment faults; else the access is made.
    virtual bool unalignedToDeviceFaults(std::uint64_t address, std::uint64_t size, std::uint64_t attributes) = 0;
    virtual bool unalignedToStronglyOrderedFaults(std::uint64_t address, std::uint64_t size, std::uint64_t attributes) = 0;
    // TEX, C and B of a short descriptor that are reserved, or left to the implementation by remapping.
    virtual void reservedMemoryType(std::uint32_t /*texCB*/, bool /*texRemap*/, MemoryAttributes &) {}
    // A byte of MAIR_ELx that has no meaning.
    virtual void reservedAttribute(std::uint8_t & /*byte*/) {}
    // What translation says of the memory, before it is used.
    virtual void adjustMemoryAttributes(MemoryAttributes &) {}
    virtual bool executesFromDeviceMemory() = 0;
    // A translation size field out of range is a translation fault; else it is forced into range.
    virtual bool tsizeOutOfRangeFaults() = 0;
    virtual bool stage2SizeTooLargeFaults() { return tsizeOutOfRangeFaults(); }
    // The value to use of a register whose masked bits should be zero.
    virtual std::uint64_t maskValue(std::uint64_t, std::uint64_t value, std::uint64_t mask) = 0;
    // A tag store to Device memory: true is an alignment fault, false stores the data.
    virtual bool mteTagStoreToDeviceAsAlignmentFault(std::uint64_t, std::uint64_t, std::uint64_t) { return false; }
    // Entries that should be contiguous and aren't; an abort while the others are read.
    virtual bool contiguousBitError(std::uint64_t /*entry*/, std::uint64_t /*contents*/, std::uint64_t /*first entry*/, std::uint64_t /*expected*/) = 0;
    virtual bool contiguousBitCheckAbort(std::uint64_t /*entry*/, std::uint64_t) = 0;
    // Granules are given as log2 of their bytes.
    virtual void chooseTcrGranule(std::uint32_t /*requested*/, std::uint32_t & /*used*/, bool /*tg1*/) {}
    virtual void mteInMemAttrNotSupported(std::uint32_t & /*attribute*/) {}
    // A TLB maintenance instruction without an operand is UNDEFINED when Xt isn't 31.
    virtual bool tlbiInvalidXtBehavesAsUndef() { return true; }

    // --- System registers and debug ---

    // The mode that is tried in place of one that the core lacks or may not enter. Without any, the state becomes illegal.
    static constexpr std::uint32_t noMode = ~0u;
    virtual std::uint32_t replaceRefusedMode(std::uint32_t /*refused*/, std::uint32_t /*present*/) { return noMode; }

    // The same for the mode on whose stack SRS is to store; without any the instruction is UNDEFINED.
    virtual std::uint32_t replaceStackMode(std::uint32_t /*refused*/, std::uint32_t /*present*/) { return noMode; }
    // Whether a write of the CPSR leads from Hyp mode to those below it.
    virtual bool canLeaveHypMode() { return false; }

    // Of banked registers that there aren't, MRS reads zero; else they are UNDEFINED.
    virtual bool readsAbsentBankedRegisters() { return false; }

    // The level that CSSELR selects when software selects one without caches, and the cache that CCSIDR describes in place of an
    // absent one: a value of CSSELR.
    virtual std::uint32_t selectAbsentCacheLevel(std::uint32_t level) { return level; }
    virtual void replaceAbsentCache(std::uint32_t & /*selection*/) {}
    virtual std::uint32_t describeAbsentCache() { return 0; }
    // What HCR_EL2 comes to with NV1 set and NV clear.
    virtual std::uint64_t resolveNestedVirtualization(std::uint64_t hcr) { return hcr; }

    // A breakpoint on an instruction of AArch32 whose byte selection isn't made for it: on one of A32 that it selects in part, on
    // one of T32 in the second half of a word that it selects whole.
    struct PartialBreakpoint {
        std::uint64_t instruction, address;
        std::uint32_t bytes;
        bool isOfT32, isMismatch;
    };
    virtual bool matchesPartialBreakpoint(const PartialBreakpoint &breakpoint) { return breakpoint.isOfT32; }
    // Of two debug events at an instruction the breakpoint is taken; else the catch of its vector.
    virtual bool breakpointsComeBeforeVectors() { return false; }
    // The breakpoint that a control register names as linked when software names one that can't be, or links none.
    virtual std::uint32_t replaceBreakpointLink(std::uint32_t number, bool isLinked, bool /*isOfBreakpoint*/) { return isLinked ? 0 : number; }
    // One that can't match contexts and is to do so takes the address instead; else it never matches.
    virtual bool ignoresContextOfBreakpoints() { return false; }
    // A watchpoint that selects bytes as well as a masked range. Both repeat the selection, the first for each doubleword.
    enum class MaskedWatchpoint : std::uint32_t { UsesBytes, UsesMask, RepeatsBytes, RepeatsBytesOfValue };
    virtual MaskedWatchpoint maskedWatchpoint() { return MaskedWatchpoint::UsesMask; }
    // The address that is reported: the lowest of the access, the first watched one, or what lies between them.
    virtual std::uint64_t watchpointAddress(std::uint64_t /*lowest*/, std::uint64_t watched) { return watched; }

    // --- Memory copy and set: how the signed number of bytes n is shared out ---

    virtual std::int64_t mopsCopyBlockSize(std::uint64_t, std::uint64_t, std::int64_t n, std::uint64_t) { return n; }
    virtual std::int64_t mopsCopyPrologueSize(std::uint64_t, std::uint64_t, std::int64_t n) { return n; }
    virtual std::int64_t mopsCopyEpilogueSize(std::uint64_t, std::uint64_t, std::int64_t n, std::int32_t /*option*/) { return n; }
    // False sends the caller to its other check of the instruction's operands.
    virtual bool mopsCopyOptionCheck(std::uint64_t, std::uint64_t, std::int64_t, bool, bool, bool, std::int32_t /*option*/) { return false; }
    virtual std::int64_t mopsSetBlockSize(std::uint64_t, std::int64_t n, std::uint64_t) { return n; }
    virtual std::int64_t mopsSetPrologueSize(std::uint64_t, std::int64_t n, std::int32_t /*option*/) { return n; }
    virtual std::int64_t mopsSetEpilogueSize(std::uint64_t, std::int64_t n, std::int32_t /*option*/) { return n; }
    virtual bool mopsSetOptionCheck(std::uint64_t /*address*/, std::int64_t, bool, std::uint8_t, std::int32_t /*option*/) { return false; }
};
