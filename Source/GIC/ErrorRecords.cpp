/*
 * Collects errors into records and presents them to software as a frame of memory-mapped
 * registers. The report functions turn an event into a code plus optional details and pass it to
 * enter, which merges it with whatever the record already holds. The register table reads those
 * same records, and writes to ERR#STATUS clear their flags. A record's status word governs the
 * rest: its valid bits decide whether address and details can be overwritten by software.
 */
#include "GIC/ErrorRecords.h"

#include "Framework/ParameterMap.h"

#include <algorithm>

namespace GICv3 {

namespace {

constexpr unsigned ownRecords = 13, maxServices = 16; // each translation service has one more

// A parameter that is on puts the value 2 into its two-bit field, so a field starting at bit 4
// would add 0x20. Fields of the other parameters stay 0.
std::uint64_t featuresOf(const kq::ParameterMap &parameters)
{
    constexpr std::uint64_t alwaysDetects = 1, withEnableBit = 2;
    std::uint64_t features = alwaysDetects;
    for (const auto &[name, field] : {std::pair{"RAS-CFI-support", ras::feature::correctedInterrupt}, {"RAS-UE-support", ras::feature::inBandResponse},
                                      {"RAS-FI-support", ras::feature::faultInterrupt}, {"RAS-UI-support", ras::feature::recoveryInterrupt}})
        if (parameters.isOn(name))
            features |= withEnableBit << field.lsb;
    return features;
}

// The cap keeps the number of records at 29 or less, the size the register table is laid out for.
unsigned servicesOf(const kq::ParameterMap &parameters) { return std::min(parameters.getUint32("ITS-count"), maxServices); }

// The kind of an error in a record (SERR)
enum Kind : unsigned { IllegalAccess = 14, IllegalState = 15, MemoryError = 18 };

bool isDescribed(const ras::Record &record, ras::Status part) { return record.status & ras::Valid && record.status & part; }

}

// Two services give 15 records and a shown count of 15. Without services 13 records still exist,
// but ERRDEVID shows 12 or 10. Non-secure access starts open if its parameter is absent.
ErrorRecords::ErrorRecords(const kq::ParameterMap &parameters)
    : features(featuresOf(parameters))
    , shownCount(servicesOf(parameters) ? ownRecords + servicesOf(parameters) : parameters.getBool("direct-lpi-support") ? 12 : 10)
    , records(ownRecords + servicesOf(parameters))
    , startsOpen(!parameters.contains("gict-allow-ns-reset") || parameters.getBool("gict-allow-ns-reset"))
    , identification(0, 0x495, 3)
    , frame(*this, registerRows(), &monitor)
{
}

void ErrorRecords::reset()
{
    control = 0;
    std::ranges::fill(records, ras::Record{});
    isOpenToNonSecure = startsOpen;
}

// The error number goes above the low byte, which holds the kind: number 5 as an illegal state
// gives 0x50F. The kind depends on the order of the enumerators, as everything from
// PropertiesUnreadable on counts as a memory error. A new one below it becomes IllegalState unless
// listed in accesses.
void ErrorRecords::report(SoftwareError error, std::optional<std::uint64_t> information)
{
    using enum SoftwareError;
    constexpr SoftwareError accesses[] = {SGIWithoutTarget, InterruptOfNobody, WrongSharedInterrupt, EndOfInactive, SetWrongMessage, ClearWrongMessage, InvalidateWrongMessage};
    const unsigned kind = error >= PropertiesUnreadable ? MemoryError : std::ranges::find(accesses, error) != std::end(accesses) ? IllegalAccess : IllegalState;
    enter(records.front(), static_cast<unsigned>(error) << 8 | kind, information);
}

// The size, validity and direction of the access go into MISC0, the word-aligned offset into the
// address. A 4-byte read at 0x106 gives (3 | 8 | 16) << 8 = 0x1B00 and address 0x104.
void ErrorRecords::reportRefusal(std::uint32_t offset, unsigned bytes, bool isWrite)
{
    constexpr unsigned isValid = 8, isRead = 16;
    enter(records.front(), IllegalAccess, (((bytes - 1) & 7) | isValid | (isWrite ? 0 : isRead)) << 8, offset & ~3u);
}

void ErrorRecords::reportCommand(bool hasOwnCode, std::uint32_t error)
{
    // All command errors share the first service's record, which doesn't exist without services;
    // the error is then dropped.
    if (records.size() > ownRecords)
        enter(records[ownRecords], hasOwnCode << 8, error);
}

// Errors of software always count as uncorrected but restartable (UEO).
void ErrorRecords::enter(ras::Record &record, unsigned code, std::optional<std::uint64_t> information, std::optional<std::uint64_t> address)
{
    constexpr ras::ErrorType type = ras::ErrorType::Restartable;
    // This needs the old status, so it must come before the next line changes it. Type bits left
    // in an invalid record don't count as an earlier error.
    const ras::Outcome outcome = ras::meet(record.status & ras::Valid ? ras::typeOf(record.status) : ras::ErrorType::None, type, false);
    record.status = ras::withError(record.status, type, false) | ras::Valid | (outcome.overflows ? +ras::Overflow : 0);
    if (!outcome.replacesSyndrome)
        return;
    // The old code has to go first, since merging kinds 14 and 18 would give 30.
    record.status &= ~std::uint64_t{ras::AddressValid | ras::MiscValid | ras::InBand | ras::Poisoned | ras::CodeMask};
    record.status |= code | (information ? +ras::MiscValid : 0) | (address ? +ras::AddressValid : 0);
    record.address = address.value_or(0);
    // Without information the old details stay in place, but MiscValid is clear, so they no longer
    // describe anything.
    if (information) {
        std::ranges::fill(record.misc, 0);
        record.misc[0] = *information;
    }
}

// --- Registers

std::span<const qx::FrameRow<ErrorRecords>> ErrorRecords::registerRows()
{
    using E = ErrorRecords;
    using Access = qx::RegisterAccess;
    // The table is shared by all instances and therefore sized for the maximum; exists narrows it
    // to the records an instance has.
    constexpr std::uint16_t maxRecords = ownRecords + maxServices;
    // Record n starts at 64 * n, so the status of record 13 is at 0x340 + 0x10 = 0x350.
    constexpr std::uint8_t stride = 64;
    constexpr auto exists = [](const E &e, unsigned number) { return number < e.records.size(); };
    constexpr auto mayAccess = [](const E &e, const Access &access) { return e.isOpenToNonSecure || access.security == secure; };
    constexpr auto nothing = qx::constant<0>;
    constexpr auto ignore = [](E &, std::uint64_t, const Access &) {};
    constexpr qx::FrameRow<E>::Shape perRecord{.count = maxRecords, .bytes = 8, .stride = stride, .exists = exists, .isOpen = mayAccess};
    // ERR<n>MISC can't be written while it describes an error.
    constexpr auto details = []<unsigned index>() -> qx::FrameRow<E> {
        // The index is a template argument because the accessors below capture nothing and
        // couldn't use an ordinary parameter.
        constexpr const char *names[] = {"ERR#MISC0", "ERR#MISC1", "ERR#MISC2", "ERR#MISC3"};
        return {0x20 + 8 * index, names[index], [](E &e, const Access &access) { return e.records[access.index].misc[index]; },
                [](E &e, std::uint64_t value, const Access &access) {
                    if (ras::Record &record = e.records[access.index]; !isDescribed(record, ras::MiscValid))
                        record.misc[index] = value;
                },
                perRecord};
    };

    // Static storage is required, as the returned span only points to the rows.
    static constexpr qx::FrameRow<E> rows[] = {
        // All records belong to one node, whose features and control are in the first record.
        {0x0000, "ERR#FR", [](E &e, const Access &access) { return access.index ? 0 : e.features; }, nullptr, perRecord},
        {0x0008, "ERR#CTLR", [](E &e, const Access &access) { return access.index ? 0 : e.control; },
         [](E &e, std::uint64_t value, const Access &access) { e.control = access.index ? e.control : value; }, perRecord},
        {0x0010, "ERR#STATUS", [](E &e, const Access &access) { return e.records[access.index].status; }, qx::set<&E::writeStatus>, perRecord},
        {0x0018, "ERR#ADDR", [](E &e, const Access &access) { return e.records[access.index].address; },
         [](E &e, std::uint64_t value, const Access &access) {
             // The address has its own lock: it stays writable while a valid record has details
             // but no address.
             if (ras::Record &record = e.records[access.index]; !isDescribed(record, ras::AddressValid))
                 record.address = value;
         },
         perRecord},
        details.operator()<0>(),
        details.operator()<1>(),
        details.operator()<2>(),
        details.operator()<3>(),
        {0xE000, "ERRGSR", qx::get<&E::readStates>, nullptr, {.bytes = 8}},
        {0xE800, "ERRFHICR0", nothing, ignore, {.bytes = 8, .isOpen = mayAccess}},
        {0xE808, "ERRFHICR1", nothing, ignore, {.isOpen = mayAccess}},
        {0xFFBC, "ERRDEVARCH", qx::constant<0x47700A00>, nullptr, {.isOpen = mayAccess}},
        {0xFFC8, "ERRDEVID", qx::get<&E::shownCount>, nullptr, {.isOpen = mayAccess}},
        identificationRegisters<E, &E::identification>(0xFFD0, "ERRPIDR#", 4),
        identificationRegisters<E, &E::identification>(0xFFE0, "ERRPIDR#", 0),
        componentRegisters<E>(0xFFF0, "ERRCIDR#"),
    };
    return rows;
}

// Bit n stands for record n: errors in records 0 and 13 read as 0x2001. The widening before the
// shift and the limit of 29 records keep each bit in range.
std::uint64_t ErrorRecords::readStates() const
{
    std::uint64_t states = 0;
    for (std::size_t i = 0; i < records.size(); ++i)
        states |= std::uint64_t{(records[i].status & ras::Valid) != 0} << i;
    return states;
}

// Only writes of all 32 lower bits clear anything. Both bits of a corrected error (CE) have to be cleared together.
void ErrorRecords::writeStatus(std::uint64_t value, const qx::RegisterAccess &access)
{
    constexpr std::uint64_t word = 0xFFFFFFFF, writable = 0xFFF8FFFF;
    if ((access.bits & word) != word)
        return;
    // A lone CE bit is dropped from the value, while the other bits written with it still take
    // effect.
    if ((value & ras::CorrectedMask) != ras::CorrectedMask)
        value &= ~std::uint64_t{ras::CorrectedMask};
    // Once Valid is cleared here, the address and details of the record accept writes again. Bits
    // 16 to 18 are outside the writable mask.
    std::uint64_t &status = records[access.index].status;
    status = ras::clear(status, value, writable, false);
}

}
