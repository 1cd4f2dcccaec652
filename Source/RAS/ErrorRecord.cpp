/*
 * Computes new register words for error records from old ones and keeps no state: callers store
 * the results. For an arriving error, typeOf() classifies what the record holds, meet() tells
 * whether the syndrome gives way and whether an overflow is noted, and withError() merges the type
 * into the status. clear() handles software's writes to the status, interruptsOf() derives
 * interrupts from it, and the rest interpret the node's features.
 */
#include "RAS/ErrorRecord.h"

// How the registers of an error record change when an error arrives, and when software clears them.

namespace ras {

// An uncorrected error hides a corrected one, which hides a deferred one. The kind bits plus 1
// give the enumerator: kind 2 becomes 3, Restartable. Valid isn't looked at.
ErrorType typeOf(std::uint64_t status)
{
    if (status & Uncorrected)
        return static_cast<ErrorType>(1 + (status >> 20 & 3));
    return status & CorrectedMask ? ErrorType::Corrected : status & DeferredError ? ErrorType::Deferred : ErrorType::None;
}

// Restartable ranks below Recoverable despite its lower number, as in withError(): a recoverable
// error takes over the syndrome from a restartable one, but not the reverse.
Outcome meet(ErrorType held, ErrorType arriving, bool isVersion1_1)
{
    constexpr Outcome nothing{false, false, false}, replace{false, true, false}, replaceAndOverflow{false, true, true}, overflow{false, false, true},
        features{true, false, false}, featuresAndOverflow{true, false, true};
    // Indexed by the type of the old error, then of the new one
    static constexpr Outcome version1_0[7][7] = {
        {nothing, replace, replace, replace, replace, replace, replace},
        {nothing, overflow, overflow, overflow, overflow, nothing, nothing},
        {nothing, replaceAndOverflow, overflow, overflow, overflow, nothing, nothing},
        {nothing, replaceAndOverflow, replaceAndOverflow, overflow, replaceAndOverflow, nothing, nothing},
        {nothing, replaceAndOverflow, replaceAndOverflow, overflow, overflow, nothing, nothing},
        {nothing, replace, replace, replace, replace, features, replace},
        {nothing, replace, replace, replace, replace, replace, replace},
    };
    // Here an overflow is noted whenever one error meets another, even if a corrected one meets an
    // uncorrected one. A deferred error also keeps its syndrome when a corrected or deferred one
    // arrives, where version 1.0 replaces it.
    static constexpr Outcome version1_1[7][7] = {
        {nothing, replace, replace, replace, replace, replace, replace},
        {nothing, overflow, overflow, overflow, overflow, overflow, overflow},
        {nothing, replaceAndOverflow, overflow, overflow, overflow, overflow, overflow},
        {nothing, replaceAndOverflow, replaceAndOverflow, overflow, replaceAndOverflow, overflow, overflow},
        {nothing, replaceAndOverflow, replaceAndOverflow, overflow, overflow, overflow, overflow},
        {nothing, replaceAndOverflow, replaceAndOverflow, replaceAndOverflow, replaceAndOverflow, featuresAndOverflow, replaceAndOverflow},
        {nothing, replaceAndOverflow, replaceAndOverflow, replaceAndOverflow, replaceAndOverflow, overflow, overflow},
    };
    return (isVersion1_1 ? version1_1 : version1_0)[static_cast<unsigned>(held)][static_cast<unsigned>(arriving)];
}

std::uint64_t withError(std::uint64_t status, ErrorType arriving, bool isPersistent)
{
    constexpr unsigned ranks[] = {0, 1, 3, 2}; // of each type of uncorrected error; 0 is the most severe
    switch (arriving) {
    case ErrorType::None:
        return status;
    case ErrorType::Corrected:
        // The old field has to be cleared first, or a transient error (2) ORed onto a persistent
        // one (3) would still read as persistent.
        return (status & ~std::uint64_t{CorrectedMask}) | (isPersistent ? CorrectedPersistent : CorrectedTransient);
    case ErrorType::Deferred:
        return status | DeferredError;
    default:
        break;
    }
    const unsigned kind = static_cast<unsigned>(arriving) - 1;
    // Without Uncorrected, the old kind bits mean nothing and are overwritten. Otherwise the lower
    // rank wins: kind 3 (rank 2) replaces kind 2 (rank 3), but not kind 1 (rank 1).
    if (!(status & Uncorrected) || ranks[kind] < ranks[status >> 20 & 3])
        status = (status & ~std::uint64_t{KindMask}) | kind << 20;
    return status | Uncorrected;
}

std::uint64_t clear(std::uint64_t status, std::uint64_t ones, std::uint64_t writable, bool isVersion1_1)
{
    constexpr std::uint64_t errors = Uncorrected | DeferredError | CorrectedMask, flags = 0xFFF00000;
    // Ones clear the flags from bit 20 up, whereas the code takes the written value itself.
    const std::uint64_t left = (~ones & status & flags) | (ones & CodeMask);
    // Version 1.1 takes a write only if it clears all of these at once. With status 0x60000000,
    // writing 0x20000000 would leave Valid, so nothing changes; writing 0x60000000 gives 0.
    if (isVersion1_1)
        return left & (Valid | errors | Overflow) ? status : left & writable;

    std::uint64_t result = left;
    if (left & Overflow) // software hasn't seen the overflow, and so can't know of all errors: none is cleared
        result = (result & ~errors) | (status & errors);
    // Valid can't go while an error stays: in version 1.0, writing 0x40000000 to a status of
    // 0x60000000 changes nothing.
    if (result & errors)
        result = (result & ~std::uint64_t{Valid}) | (status & Valid);
    // The syndrome can't be cleared as long as the error that it describes is there.
    const bool isDescribed = result & Uncorrected || (!(status & Uncorrected) && result & DeferredError)
                          || (!(status & (Uncorrected | DeferredError)) && result & CorrectedMask);
    // If an uncorrected error is cleared while a deferred one stays, the syndrome can go, since it
    // described the former.
    if (isDescribed) {
        constexpr std::uint64_t syndrome = AddressValid | InBand | MiscValid | Poisoned | KindMask | CodeMask;
        result = (result & ~syndrome) | (status & syndrome);
    }
    return (status & ~writable) | (result & writable);
}

namespace {

// Whether a feature is enabled: "choice" is its field in ERR<n>FR, the bits are its enable bits in ERR<n>CTLR
constexpr bool isEnabled(unsigned choice, std::uint64_t control, unsigned bit, unsigned secondBit)
{
    return choice == 1 || (choice >= 2 && control >> bit & 1) || (choice == 3 && control >> secondBit & 1);
}

}

Interrupts interruptsOf(std::uint64_t status, std::uint64_t features, std::uint64_t control)
{
    if (!(status & Valid))
        return {};
    Interrupts result{};
    const unsigned corrected = feature::correctedInterrupt.of(features);
    // With a control of its own (2 or 3), a corrected error doesn't depend on the general fault
    // bits 3 and 6. If the node has counters, it waits for Overflow in the status; the counter's
    // own overflow bit in MISC0 isn't looked at.
    if (status & CorrectedMask && corrected >= 2)
        result.faultHandling = isEnabled(corrected, control, 8, 9) && (!feature::correctedCount.of(features) || status & Overflow);
    else if (status & (CorrectedMask | Uncorrected | DeferredError))
        result.faultHandling = isEnabled(feature::faultInterrupt.of(features), control, 3, 6);
    if (status & Uncorrected)
        result.errorRecovery = isEnabled(feature::recoveryInterrupt.of(features), control, 2, 5);
    else if (status & DeferredError)
        result.errorRecovery = isEnabled(feature::deferredInterrupt.of(features), control, 10, 11);
    const unsigned critical = feature::critical.of(features);
    result.critical = status & CriticalError && (critical == 1 || (critical == 2 && control >> 13 & 1));
    return result;
}

bool respondsInBand(std::uint64_t features, std::uint64_t control)
{
    return isEnabled(feature::inBandResponse.of(features), control, 4, 7);
}

std::uint64_t counterMask(std::uint64_t features)
{
    const unsigned width = feature::correctedCount.of(features);
    const bool hasTwo = feature::repeatCount.of(features);
    // The overflow bits are included: two 7-bit counters take 16 bits, 32 to 47.
    const std::uint64_t counters = width == 0 ? 0 : width == 2 ? (hasTwo ? 0xFFFF : 0xFF) : hasTwo ? 0xFFFFFFFF : 0xFFFF;
    return counters << 32;
}

// Above each counter there is an overflow bit.
std::uint64_t countCorrected(std::uint64_t misc, std::uint64_t features, bool isRepeated)
{
    const unsigned layout = feature::correctedCount.of(features);
    if (layout != 2 && layout != 4)
        return misc;
    // The counter at bit 32 is for repeated errors, or for all if it is the only one. The other
    // starts at bit 40 or 48.
    const unsigned width = layout == 2 ? 7 : 15, lsb = 32 + (isRepeated || !feature::repeatCount.of(features) ? 0 : width + 1);
    const std::uint64_t largest = (1u << width) - 1, count = misc >> lsb & largest;
    // A full counter restarts at 0 and sets its overflow bit: 127 in bits 32 to 38 becomes 0, with
    // bit 39 set. Smaller counts can't carry into that bit.
    if (count == largest)
        return (misc & ~(largest << lsb)) | std::uint64_t{1} << (lsb + width);
    return misc + (std::uint64_t{1} << lsb);
}

std::uint64_t controlMask(std::uint64_t features)
{
    using namespace feature;
    std::uint64_t mask = detection.of(features) != 0;
    // A fault interrupt field of 3 makes bits 3 and 6 writable, one of 2 only bit 3. For corrected
    // and deferred interrupts, 1 is already enough for the first bit.
    const auto add = [&](Field field, unsigned leastForFirst, unsigned first, unsigned second) {
        mask |= (field.of(features) >= leastForFirst ? 1u << first : 0) | (field.of(features) == 3 ? 1u << second : 0);
    };
    mask |= deferred.of(features) << 1;
    add(recoveryInterrupt, 2, 2, 5);
    add(faultInterrupt, 2, 3, 6);
    add(inBandResponse, 2, 4, 7);
    add(correctedInterrupt, 1, 8, 9);
    add(deferredInterrupt, 1, 10, 11);
    mask |= (critical.of(features) >= 2) << 13;
    return mask;
}

}
