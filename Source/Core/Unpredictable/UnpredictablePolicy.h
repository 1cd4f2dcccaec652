#pragma once

#include <cstddef>
#include <cstdint>

class UnpredictableDecodeModifier;

namespace kq {
class ComponentTrace;
}

// One UNPREDICTABLE case that a decoder found in an instruction.
struct DecodeCaseReport {
    std::uint32_t kind;   // the case's code
    std::uint32_t value1; // a field of the instruction, or a value
    std::uint32_t value2; // a second field
    std::uint64_t value3; // a value, for example a mode number
};

// A data access that crosses a page boundary, with what translation said about its two pages.
struct CrossPageAccess {
    struct Page {
        bool faulted;
        std::uint32_t memoryType; // 0 Normal, 1 any other type
    };
    std::uint64_t address;
    Page pages[2];
};

struct CrossPageDecision {
    bool warn = false; // report the case
};

// Decides what a core does wherever the architecture leaves the behaviour open. Whoever meets such a
// case asks here; a null policy means the architected or simplest behaviour.
//
// Operations either return a choice, rewrite an argument, or just take note of the case. What each
// result code means is said with the operation; codes are not shared between operations. The base
// answers keep the architected behaviour, so a model overrides only those in which it differs.
// An argument that comes back rewritten is checked again by the caller.
class UnpredictablePolicy {
public:
    // What a banked-register access comes to when it is UNPREDICTABLE; any other value is UNDEFINED too.
    enum BankedRegisterOutcome : std::uint32_t {
        DecodeAgain = 0, // with the R and SYSm that the policy may have rewritten
        Undefined = 1,
        OtherOutcome = 2,
        NoOperation = 8
    };

    // Which exception return ran in a mode that has no SPSR.
    enum UnpredNoSPSRInstructionType : std::uint32_t {};

    virtual ~UnpredictablePolicy() = default;

    // Once per core, after the core's own sources are registered.
    virtual void publishTraceSources(kq::ComponentTrace &) {}

    // --- Decoding and translation ---

    // The modifier that stands in front of every decoder's emitter, always the same one; may be null.
    virtual UnpredictableDecodeModifier *getDecodeModifier() { return nullptr; }
    // Decoders collect their cases only when this is true, and report those of one instruction at once.
    virtual bool wantsDecodeCaseReports() { return false; }
    virtual void reportDecodeCases(std::size_t, const DecodeCaseReport *) {}

    // A32 code at an address that isn't word aligned: 0 aligns the PC, else the core takes a fault.
    virtual std::uint32_t branchToUnalignedAddress(std::uint64_t target) = 0;
    virtual void reservedItState(std::uint32_t) {}
    virtual bool handlesBxFromKestrix() { return false; }
    virtual void bxFromKestrix(std::uint32_t) {}
    virtual std::uint32_t accessWrapsAroundMemory(std::uint8_t) { return 0; }
    virtual std::uint32_t kestoInstructionWrapsAroundMemory() { return 0; }
    virtual std::uint32_t loadPcFromUnaligned() = 0;
    virtual std::uint32_t loadMultipleUserRegistersFromUserMode(bool) = 0;
    // An instruction that would trap or be UNDEFINED failed its condition.
    virtual void ccfailUndef(std::uint32_t /*address*/, std::uint32_t /*opcode*/) {}
    // True makes a block clear the exclusive monitor.
    virtual bool codeGenQueryC() { return false; }
    virtual void exceptionReturnInstruction() {}
    virtual bool vectorQueryU() { return true; }
    // An asynchronous tag-check failure of a speculative vector load: true updates FFR.
    virtual bool asyncTagCheckFailOnSveSpeculativeLoad() { return true; }

    // --- Memory, translation and caches ---

    // Bits above the virtual address size, which the policy may correct; not 0 rejects the address.
    virtual std::uint32_t checkAddressUpperBits(std::uint64_t &) { return 0; }
    // 0 external abort if the interconnect reports one, 1 unsupported-atomic fault, 2 precise and
    // 3 imprecise external abort.
    virtual std::uint32_t atomicToUnsupportedMemory(std::uint64_t, std::uint64_t, std::uint64_t /*address*/, std::uint64_t) { return 0; }
    virtual std::uint32_t hardwareUpdateToUnsupportedMemory(std::uint64_t, std::uint64_t, std::uint64_t /*address*/, std::uint8_t,
                                                            std::uint32_t, std::uint64_t) { return 0; }
    // 0 allowed, 1 Unsupported Exclusive fault, 2 external abort.
    virtual std::uint32_t exclusiveToNonNormal(std::uint64_t address) = 0;
    virtual std::uint32_t exclusiveToNonWriteback(std::uint64_t address) = 0;
    // 0 performs the access, else an alignment fault.
    virtual std::uint32_t unalignedToDevice(std::uint64_t address, std::uint64_t size, std::uint64_t attributes) = 0;
    virtual std::uint32_t unalignedToStronglyOrdered(std::uint64_t address, std::uint64_t size, std::uint64_t attributes) = 0;
    virtual std::uint32_t unalignedAtomicToPeripheralDevice(std::uint64_t, std::uint8_t) { return 0; }
    virtual void accessPermissionForBackgroundRegion(std::uint8_t /*stage1*/, std::uint8_t & /*permissions*/) {}
    // 0 translation fault at stage 2, level 0; 1 UNKNOWN memory attributes.
    virtual std::uint32_t stage2MpuAndBackgroundDisabled() { return 0; }
    virtual bool unpredictableVmsaMemattrib(std::uint32_t /*texCB*/, bool /*texRemap*/, std::uint64_t) { return false; }
    // Normal memory that is non-cacheable both inner and outer.
    virtual std::uint32_t shareability() = 0;
    // 0 executes, 3 prefetch abort.
    virtual std::uint32_t executeFromDeviceMemory() = 0;
    virtual void csselrLevelOutOfRange(std::uint8_t &level, std::uint8_t numberOfLevels, std::uint8_t &cacheType) = 0;
    // What CCSIDR reads.
    virtual std::uint32_t ccsidrUnimplementedLevel(std::uint8_t csselr) = 0;
    virtual bool vtcrT0szSl0(std::uint32_t &t0sz, std::uint32_t sl0) = 0;
    // A translation size field out of range: 0 forces it into range, 2 translation fault.
    virtual std::uint32_t tsizeOutOfRangeChoice() = 0;
    virtual std::uint32_t tsizeChoiceForWidth(std::uint32_t size) = 0;
    virtual void tsizeOutOfRange(std::uint32_t /*control register*/, std::uint8_t /*ttbr*/, std::uint32_t /*size*/, std::uint32_t /*largest*/) {}
    virtual void tsizeExceedsLimit(std::uint32_t /*control register*/, std::uint32_t /*size*/, std::uint32_t /*largest*/) {}
    // The value to use of a register whose masked bits should be zero.
    virtual std::uint64_t maskValue(std::uint64_t, std::uint64_t value, std::uint64_t mask) = 0;
    virtual void ttbrSbzBitsNotZero(std::uint32_t /*register*/, std::uint64_t /*value*/, std::uint8_t /*highest bit*/) {}
    // A tag store to Device memory: true is an alignment fault, false stores the data.
    virtual bool mteTagStoreToDeviceAsAlignmentFault(std::uint64_t, std::uint64_t, std::uint64_t) { return false; }
    virtual void defaultCacheableMmuOn() {}
    virtual void defaultCacheableVmmuOff() {}
    virtual void changeToNsWhenTgeSet() {}
    // Entries that should be contiguous and aren't; an abort while the others are read.
    virtual bool contiguousBitError(std::uint64_t /*entry*/, std::uint64_t /*contents*/, std::uint64_t /*first entry*/, std::uint64_t /*expected*/) = 0;
    virtual bool contiguousBitCheckAbort(std::uint64_t /*entry*/, std::uint64_t) = 0;
    virtual bool contiguousBitQuery(std::uint64_t, std::uint64_t, std::uint64_t) = 0;
    // Granules are given as log2 of their bytes.
    virtual void chooseTcrGranule(std::uint32_t /*requested*/, std::uint32_t & /*used*/, bool /*tg1*/) {}
    virtual void invalidTcrGranule(std::uint32_t /*requested*/, std::uint32_t /*used*/, bool /*tg1*/) {}
    virtual void accessCrossesPageBoundary(const CrossPageAccess &, CrossPageDecision &) {}
    virtual void mteInMemAttrNotSupported(std::uint32_t & /*attribute*/) {}
    virtual void unpredictableMairEncoding(std::uint32_t & /*attribute*/) {}
    virtual bool memoryQueryR() { return true; }
    virtual void taggedNonSharedMemoryType() {}
    // Not 0: a TLB maintenance instruction without an operand is UNDEFINED when Xt isn't 31.
    virtual std::uint32_t tlbiInvalidXtBehavesAsUndef() { return 1; }

    // --- Debug ---

    virtual void resolveBreakpointType(std::uint32_t /*number*/, std::uint32_t & /*type*/) {}
    // 2 suppresses the debug event, 3 generates it.
    virtual std::uint32_t reentrantVectorCatch(std::uint64_t vector) = 0;
    // 3 matches, anything else doesn't.
    virtual std::uint32_t unpredictableT32Breakpoint(std::uint64_t address, std::uint32_t halfword, std::uint32_t byteSelect,
                                                     std::uint8_t mismatch, std::uint32_t number, std::uint64_t value) = 0;
    virtual std::uint32_t unpredictableA32Breakpoint(std::uint64_t, std::uint32_t, std::uint32_t, std::uint8_t, std::uint32_t, std::uint64_t) { return 2; }
    virtual std::uint32_t unpredictableT32VectorCatch(std::uint32_t, std::uint32_t) { return 3; }
    virtual std::uint32_t resolveBreakpointControlBit(std::uint32_t, bool value, bool reserved, std::uint8_t) { return reserved ? 0 : value; }
    virtual void adjustReservedHmcSscPac(std::uint32_t & /*control*/, std::uint8_t, std::uint8_t, std::uint8_t) {}
    virtual void reservedBreakpointStateMatch(bool /*breakpoint*/) {}
    virtual void debugRegisterAccessDuringReset(bool /*write*/, std::uint32_t /*offset*/) {}
    // Leaving debug state to AArch32 with DLR bit 0 set: true clears bit 0 of the PC.
    virtual bool debugExitUnalignedDlr(bool, bool) { return false; }
    virtual void softwareStepSetWhileEnabled() {}
    virtual void eretWhileSoftwareStepActivePending() {}
    virtual void unpredictableExceptionCatch() {}
    // 0 no match, 3 the watchpoint hits.
    virtual std::uint32_t dcimvacMatchesWatchpoint() = 0;
    virtual std::uint64_t unalignedAddressDbgdtrtxRead(std::uint64_t address) { return address; }
    virtual std::uint64_t unalignedAddressDbgdtrrxWrite(std::uint64_t address) { return address; }
    virtual void wcrMaskReserved() {}
    // Both MASK and BAS set: 0 ignores MASK, 1 ignores BAS, 2 repeats BAS over 8 bytes, 3 repeats BAS.
    virtual std::uint32_t watchpointMaskAndBasChoice() { return 1; }
    virtual void wcrMaskAndBas() {}
    virtual void wcrNonContiguousBas() {}
    virtual std::uint32_t debugChoiceN(std::uint64_t, std::uint64_t, std::uint64_t) { return 11; }
    virtual void wvrMaskedBitNotZero() {}
    // The address reported for a watchpoint that matched part of an access.
    virtual std::uint64_t watchpointFar(std::uint64_t lowestAccessed, std::uint64_t watchpoint, std::uint64_t highestWatched) = 0;
    virtual std::uint32_t userRuvuAccess(bool write) { return write ? 8 : 1; }
    virtual void deprecatedWvrBit2Set(std::uint32_t /*number*/, std::uint64_t /*value*/) {}
    // A breakpoint and an address-matching vector catch on one instruction: which one is taken.
    virtual std::uint32_t prioritizationBreakpointVectorCatch() = 0;
    virtual void debugFlowControlBitsNotObeyed(std::uint8_t /*register*/, std::uint8_t /*error*/) {}
    virtual void psbInDebugStateWithoutSpe() {}
    virtual void edscrUnknownBitsReadAsOne(std::uint32_t & /*value*/, std::uint32_t /*mask*/) {}
    virtual void adjustDebugValueA(std::uint32_t &) {}
    virtual void resetValueC(std::uint32_t &value) { value = 0; }

    // --- System registers, modes and coprocessors ---

    virtual std::uint32_t filterValue(std::uint32_t value) = 0;
    // The reset value of a register whose bits 11:10 may hold the reserved 0b10.
    virtual std::uint32_t resolveReservedFieldPair(std::uint32_t &value) { return value; }
    virtual std::uint8_t filterFlag(std::uint8_t flag, std::uint32_t) { return flag; }
    // An event counter selected out of range: 0 accesses it as selected, 1 and 8 are the other outcomes.
    virtual std::uint32_t pmEventRegisterIndex(std::uint32_t &selector, bool direct, std::uint32_t accessible, std::uint32_t implemented) = 0;
    virtual bool cp10Cp11MismatchQuery() { return false; }
    virtual std::uint32_t cp10Cp11Mismatch(std::uint8_t /*level*/, std::uint8_t, std::uint8_t) { return 2; }
    virtual bool handlesCp10Cp11Reserved() = 0;
    virtual void resolveCp10Cp11Reserved(std::uint32_t &cp10, std::uint32_t &cp11) = 0;
    virtual void cp10Cp11ReservedValue(std::uint32_t /*cp10*/, std::uint32_t /*cp11*/) {}
    virtual void illegalCpsrMode(std::uint32_t) {}
    virtual std::uint32_t bankedRegisterAccess(std::uint8_t & /*r*/, std::uint8_t & /*sysm*/) { return Undefined; }
    virtual std::uint32_t bankedRegisterUnallocated(std::uint8_t & /*r*/, std::uint8_t & /*sysm*/) { return Undefined; }
    virtual std::uint32_t bankedRegisterNotAccessible(std::uint8_t &r, std::uint8_t &sysm) = 0;
    virtual std::uint32_t bankedRegisterCurrentlyMapped(std::uint8_t &r, std::uint8_t &sysm) = 0;
    virtual std::uint32_t registerAccessChoice(std::uint32_t, std::uint32_t flags, std::uint32_t) = 0;
    // From a Secure privileged mode that isn't Monitor: 0 executes as there, 1 UNDEFINED, 2 NOP.
    virtual std::uint32_t virtExtSecurePrivilegedAccess(std::uint8_t, std::uint8_t) = 0;
    virtual std::uint32_t unsupportedAccessToMemoryMappedRegister(std::uint8_t) { return 10; }
    // Written wherever a value is UNKNOWN.
    virtual std::uint64_t unknownValue() { return ~std::uint64_t{0}; }
    virtual bool unknownValueQuery(std::uint64_t &value)
    {
        value = unknownValue();
        return true;
    }
    virtual void resetValueA(std::uint32_t &value) { value = 0; }
    virtual void resetValueB(std::uint32_t &value) { value = 0; }
    virtual bool coreStateQueryA() { return false; }
    virtual std::uint32_t coreStateHookC(std::uint8_t, std::uint32_t) { return 0; }
    virtual bool coreStateQueryQ() { return true; }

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
