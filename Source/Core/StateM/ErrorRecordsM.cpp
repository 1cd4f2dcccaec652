#include "Core/StateM/ErrorRecordsM.h"

#include "Framework/SerializedObjects.h"

#include <algorithm>

// The error records of an M-profile core. Its memories have no errors by themselves: test benches of the platform report them.

// Status and address are reset like software's writes of 0, which leave recorded errors and their addresses as they are. So these survive
// every reset, even that of a power-on, which also clears the control registers.
void ErrorRecordsM::reset(bool isPowerOn)
{
    faultStatus = 0;
    for (std::uint32_t index = 0; index < getCount(); ++index) {
        ras::Record &record = records[index];
        if (isPowerOn)
            record.control = 0;
        writeStatus(0, {.index = index});
        writeAddress(0, {.index = index});
        std::ranges::fill(record.misc, 0);
    }
}

void ErrorRecordsM::serialize(cp::SerializationInterface &serializer)
{
    serializer.start_object("error_records");
    serializer.field("rfsr", &faultStatus);
    objectsField(serializer, "records", records, [&](ras::Record &record) {
        serializer.field("control", &record.control);
        serializer.field("status", &record.status);
        serializer.field("address", &record.address);
        arrayField(serializer, "misc", record.misc);
    });
    serializer.end_object("error_records");
}

ErrorRecordsM::Consequences ErrorRecordsM::record(const Error &error, bool canFailAccess)
{
    using namespace ras;
    constexpr std::uint64_t external = 18; // the code (SERR) of errors outside of the core
    if (!exists(error.record) || error.type == ErrorType::None)
        return {};
    Record &record = records[error.record];
    const std::uint64_t features = configuration.features[error.record];
    const unsigned detection = feature::detection.of(features), critical = feature::critical.of(features);
    if (detection != 1 && !(detection == 2 && record.control & 1))
        return {};

    constexpr std::uint64_t enablesCritical = 1 << 13;
    const ErrorType type = critical == 2 && !(record.control & enablesCritical) ? ErrorType::Uncontainable : error.type;
    const bool counts = feature::correctedCount.of(features) != 0;
    const Outcome outcome = meet(typeOf(record.status), type, false);
    const bool replaces = outcome.asFeaturesSay ? feature::correctedOverwrite.of(features) != 0 : outcome.replacesSyndrome;
    std::uint64_t status = withError(record.status | (critical ? +CriticalError : 0), type, counts) | Valid;
    if (outcome.asFeaturesSay ? counts : outcome.overflows)
        status |= Overflow;
    if (replaces) {
        if (!(record.status & AddressValid))
            record.address = error.address;
        status = (status & ~std::uint64_t{CodeMask}) | external | AddressValid;
        if (status & Uncorrected && respondsInBand(features, record.control))
            status |= InBand;
    }
    if (error.type == ErrorType::Corrected && counts) {
        status |= MiscValid;
        record.misc[0] = (record.misc[0] & ~std::uint64_t{0xFFFFFFFF}) | ((record.misc[0] + 1) & 0xFFFFFFFF);
    }
    record.status = status;

    Consequences consequences;
    const Interrupts pending = interruptsOf(status, features, record.control);
    const bool isPending[] = {pending.faultHandling, pending.errorRecovery, pending.critical};
    for (std::size_t i = 0; i < std::size(isPending); ++i)
        if (isPending[i] && configuration.interrupts[i])
            consequences.interrupts.push_back(*configuration.interrupts[i]);
    consequences.failsAccess = canFailAccess && status & Uncorrected && respondsInBand(features, record.control);
    if (consequences.failsAccess)
        faultStatus = 1u << 31 | (static_cast<std::uint32_t>(error.type) - 1);
    return consequences;
}

void ErrorRecordsM::writeStatus(std::uint64_t value, const Access &access)
{
    constexpr std::uint64_t writable = 0xFFF8FFFF;
    std::uint64_t &status = records[access.index].status;
    status = access.isDebugger ? value & writable : ras::clear(status, value, writable, false);
}

// Software can't change the address while it belongs to a recorded error.
void ErrorRecordsM::writeAddress(std::uint64_t value, const Access &access)
{
    ras::Record &record = records[access.index];
    if (!(record.status & ras::AddressValid))
        record.address = (record.address & ~std::uint64_t{0xFFFFFFFF}) | value;
}

std::uint64_t ErrorRecordsM::readGroupStatus(const Access &access) const
{
    std::uint64_t bits = 0;
    for (std::uint32_t record = access.index * 32; record < std::min(getCount(), access.index * 32 + 32); ++record)
        bits |= std::uint64_t{(records[record].status & ras::Valid) != 0} << record % 32;
    return bits;
}

// The highest bit can only be cleared, by writing 1 to it.
void ErrorRecordsM::writeFaultStatus(std::uint64_t value)
{
    constexpr std::uint32_t isValid = 1u << 31, others = 0x7FFF0003;
    faultStatus = (value & others) | (value & isValid ? 0 : faultStatus & isValid);
}
