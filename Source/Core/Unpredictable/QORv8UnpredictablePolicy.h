/*
 * Answers, from one set of settings per core, the questions that arise where the architecture
 * leaves behaviour open. Callers come in through the virtual methods of UnpredictablePolicy: some
 * overrides give a fixed answer, others turn a setting into the result code that the base class
 * describes, and some can rewrite an argument passed by reference. Decoding takes a second path,
 * since getDecodeModifier() hands out an object that the decoders then call directly. The settings
 * are const once the policy exists, so they have to be complete before it is built.
 */
#pragma once

#include "Core/Unpredictable/UnpredictablePolicy.h"

#include <memory>

// The choices of one core where the architecture leaves the behaviour open. What each value of a
// choice stands for is said with the parameter that it comes from.
struct QORv8UnpredictableConfiguration {
    // --- From the core's own records ---
    bool unalignedDeviceFaults = true;
    bool unalignedStronglyOrderedFaults = true;
    bool cacheMaintenanceHitsWatchpoints = false;
    bool abortExecutionFromDevice = false;
    // Being a log2, 0 stands for byte alignment and 3 for 8 bytes.
    std::uint32_t watchpointFarAlignment = 0;       // log2 of the alignment of a reported watchpoint address
    std::uint32_t vncrUpperBitsMismatch = 0;        // address bits above the virtual size: 0 refused, 1 sign-extended, else kept
    // With only those bits set, 0x800 becomes 0xC00 under 1 and 0x000 under 2.
    std::uint32_t nestedVirtualizationNv = 0;       // bits 11:10 holding 0b10: 1 reads as 0b11, 2 as 0b00
    bool zeroSpsrBtype = false;
    bool largeVirtualAddress = false;
    std::uint32_t breakpointCount = 1;
    std::uint32_t contextBreakpointCount = 0;
    std::uint32_t dczidLog2BlockSize = 0;

    // --- Decoding: how overlapping registers behave ---
    std::uint32_t loadWritebackOverlap = 0;         // 0 no write-back, 1 UNDEFINED, 2 no operation
    // With 0 the store goes on as decoded, because choose() acts on 1 and 2 alone; the load
    // setting differs in that its 0 takes the write-back away.
    std::uint32_t storeWritebackOverlap = 0;        // 0 no constraint, 1 UNDEFINED, 2 no operation
    std::uint32_t storeExclusiveBaseOverlap = 0;    // as above

    // --- From parameters ---
    std::uint32_t watchpointMaskAndBas = 0;
    std::uint32_t exclusiveAbortMemtype = 0;        // exclusives abort in: 0 no type, 1 Device, 2 all but write-back
    bool hasUnsupportedExclusiveFault = false;
    std::uint32_t unsupportedAtomicFaultType = 0;
    bool stage2MpuAndBackgroundUnknown = false;
    bool forceAlignPc = false;
    bool mrsMsrCurrentlyMappedUndef = false;
    bool mrsMsrProtFailedUndef = false;
    bool tsizeAborts = false;                       // else sizes are forced into range
    bool tsizePamaxAborts = false;
    bool edscrUnknownBitsReadAsOne = false;
    bool reservedHmcSscPacTreatedDisabled = false;
    bool tlbiInvalidXtBehavesAsUndef = false;
    std::uint32_t tlbiNotInMonitorMode = 0;
    bool mteTagStoreToDeviceFaults = false;
    std::uint32_t mopsCopyBlockSize = 64;
    std::uint32_t mopsCopyPreSize = 10;             // per cent, as the other pre and post sizes
    std::uint32_t mopsCopyPostSize = 10;
    std::uint32_t mopsSetBlockSize = 64;
    std::uint32_t mopsSetPreSize = 10;
    std::uint32_t mopsSetPostSize = 10;
    bool mopsSetgUnalignedMismatchFault = false;
};

// The policy of the architecture's own models, and the base of those of the products. It answers from
// a configuration that doesn't change while the core lives.
class QORv8UnpredictablePolicy : public UnpredictablePolicy {
public:
    explicit QORv8UnpredictablePolicy(const QORv8UnpredictableConfiguration &configuration);
    // Defined out of line because the included header only forward-declares
    // UnpredictableDecodeModifier, and unique_ptr needs the complete type to delete it.
    ~QORv8UnpredictablePolicy() override;

    // The policy keeps ownership: the pointer is good only while the policy lives, and callers
    // must not delete it.
    UnpredictableDecodeModifier *getDecodeModifier() override { return decodeModifier.get(); }

    std::uint32_t branchToUnalignedAddress(std::uint64_t target) override;
    std::uint32_t loadPcFromUnaligned() override { return 7; }
    std::uint32_t loadMultipleUserRegistersFromUserMode(bool flag) override { return flag; }

    std::uint32_t checkAddressUpperBits(std::uint64_t &address) override;
    std::uint32_t atomicToUnsupportedMemory(std::uint64_t, std::uint64_t, std::uint64_t, std::uint64_t) override;
    // The arguments 1 and 2 match the levels of exclusiveAbortMemtype: a setting of 1 covers
    // Device memory, and 2 takes in the other types that aren't write-back.
    std::uint32_t exclusiveToNonNormal(std::uint64_t) override { return exclusiveOutcome(1); }
    std::uint32_t exclusiveToNonWriteback(std::uint64_t) override { return exclusiveOutcome(2); }
    std::uint32_t unalignedToDevice(std::uint64_t, std::uint64_t, std::uint64_t) override;
    std::uint32_t unalignedToStronglyOrdered(std::uint64_t, std::uint64_t, std::uint64_t) override;
    // The bool becomes the base's code: false is 0, the stage 2 translation fault, and true is 1,
    // UNKNOWN attributes.
    std::uint32_t stage2MpuAndBackgroundDisabled() override { return config.stage2MpuAndBackgroundUnknown; }
    std::uint32_t shareability() override { return 2; }
    std::uint32_t executeFromDeviceMemory() override { return config.abortExecutionFromDevice ? 3 : 0; }
    void csselrLevelOutOfRange(std::uint8_t &level, std::uint8_t numberOfLevels, std::uint8_t &cacheType) override;
    std::uint32_t ccsidrUnimplementedLevel(std::uint8_t) override { return 0; }
    bool vtcrT0szSl0(std::uint32_t &, std::uint32_t) override { return true; }
    // The setting can't be returned as it is: true would become 1, but the translation fault is
    // code 2.
    std::uint32_t tsizeOutOfRangeChoice() override { return config.tsizeAborts ? 2 : 0; }
    std::uint32_t tsizeChoiceForWidth(std::uint32_t size) override;
    // Drops the bits that should be zero and keeps the rest: value 0xFF with mask 0x0F gives 0xF0.
    std::uint64_t maskValue(std::uint64_t, std::uint64_t value, std::uint64_t mask) override { return value & ~mask; }
    bool mteTagStoreToDeviceAsAlignmentFault(std::uint64_t, std::uint64_t, std::uint64_t) override { return config.mteTagStoreToDeviceFaults; }
    bool contiguousBitError(std::uint64_t, std::uint64_t, std::uint64_t, std::uint64_t) override { return true; }
    bool contiguousBitCheckAbort(std::uint64_t, std::uint64_t) override { return true; }
    bool contiguousBitQuery(std::uint64_t, std::uint64_t, std::uint64_t) override { return true; }
    // The setting is false by default and so gives 0, whereas the base answers 1; the instruction
    // is UNDEFINED here only if a configuration asks for it.
    std::uint32_t tlbiInvalidXtBehavesAsUndef() override { return config.tlbiInvalidXtBehavesAsUndef; }

    std::uint32_t reentrantVectorCatch(std::uint64_t) override { return 3; }
    std::uint32_t unpredictableT32Breakpoint(std::uint64_t, std::uint32_t, std::uint32_t, std::uint8_t, std::uint32_t, std::uint64_t) override { return 3; }
    std::uint32_t resolveBreakpointControlBit(std::uint32_t, bool value, bool reserved, std::uint8_t) override;
    void adjustReservedHmcSscPac(std::uint32_t &control, std::uint8_t, std::uint8_t, std::uint8_t) override;
    // Passes the second flag through, so bit 0 of the PC is cleared just when that flag is true.
    bool debugExitUnalignedDlr(bool, bool second) override { return second; }
    std::uint32_t dcimvacMatchesWatchpoint() override { return config.cacheMaintenanceHitsWatchpoints ? 3 : 0; }
    // The default setting of 0 ignores MASK, unlike the base's answer of 1, which ignores BAS.
    std::uint32_t watchpointMaskAndBasChoice() override { return config.watchpointMaskAndBas; }
    std::uint64_t watchpointFar(std::uint64_t lowestAccessed, std::uint64_t watchpoint, std::uint64_t highestWatched) override;
    // Reads and writes get the same answer; the base would return 8 for a write.
    std::uint32_t userRuvuAccess(bool) override { return 1; }
    std::uint32_t prioritizationBreakpointVectorCatch() override { return 1; }
    void edscrUnknownBitsReadAsOne(std::uint32_t &value, std::uint32_t mask) override;
    // Clears the low four bits, so 0x1237 becomes 0x1230.
    void adjustDebugValueA(std::uint32_t &value) override { value &= ~15u; }

    std::uint32_t filterValue(std::uint32_t value) override { return value; }
    std::uint32_t resolveReservedFieldPair(std::uint32_t &value) override;
    // Wipes the whole flag when the setting is on, whatever the second argument says; otherwise
    // the flag passes unchanged.
    std::uint8_t filterFlag(std::uint8_t flag, std::uint32_t) override { return config.zeroSpsrBtype ? 0 : flag; }
    std::uint32_t pmEventRegisterIndex(std::uint32_t &selector, bool direct, std::uint32_t accessible, std::uint32_t implemented) override;
    bool cp10Cp11MismatchQuery() override { return true; }
    // Only the middle argument counts, and it is reduced to 0 or 1: a 3 there gives 1, whatever
    // the other two hold.
    std::uint32_t cp10Cp11Mismatch(std::uint8_t, std::uint8_t first, std::uint8_t) override { return first != 0; }
    // This and the method after it are pure virtual in the base, so both need an override for the
    // class to be instantiable, even with a fixed false here.
    bool handlesCp10Cp11Reserved() override { return false; }
    void resolveCp10Cp11Reserved(std::uint32_t &cp10, std::uint32_t &cp11) override;
    std::uint32_t bankedRegisterNotAccessible(std::uint8_t &, std::uint8_t &) override;
    std::uint32_t bankedRegisterCurrentlyMapped(std::uint8_t &, std::uint8_t &) override;
    std::uint32_t registerAccessChoice(std::uint32_t, std::uint32_t, std::uint32_t) override { return Undefined; }
    std::uint32_t virtExtSecurePrivilegedAccess(std::uint8_t, std::uint8_t) override;

    // The base answers the size questions with n itself, the whole signed length. The copy and set
    // overrides have to keep to that signed type, for n and for the result.
    std::int64_t mopsCopyBlockSize(std::uint64_t, std::uint64_t, std::int64_t n, std::uint64_t) override;
    std::int64_t mopsCopyPrologueSize(std::uint64_t, std::uint64_t, std::int64_t n) override;
    std::int64_t mopsCopyEpilogueSize(std::uint64_t, std::uint64_t, std::int64_t n, std::int32_t option) override;
    bool mopsCopyOptionCheck(std::uint64_t, std::uint64_t, std::int64_t n, bool, bool, bool, std::int32_t option) override;
    std::int64_t mopsSetBlockSize(std::uint64_t, std::int64_t n, std::uint64_t) override;
    std::int64_t mopsSetPrologueSize(std::uint64_t, std::int64_t n, std::int32_t option) override;
    std::int64_t mopsSetEpilogueSize(std::uint64_t, std::int64_t n, std::int32_t option) override;
    bool mopsSetOptionCheck(std::uint64_t address, std::int64_t n, bool flag, std::uint8_t, std::int32_t option) override;

protected:
    // Must stay declared ahead of decodeModifier: members are built in this order and destroyed in
    // reverse, so a modifier that refers to config never outlives it.
    const QORv8UnpredictableConfiguration config;

private:
    std::uint32_t exclusiveOutcome(std::uint32_t threshold) const;

    std::unique_ptr<UnpredictableDecodeModifier> decodeModifier;
};
