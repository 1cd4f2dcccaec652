#include "Core/StateM/ErrorRecordsM.h"

#include "Framework/SerializationInterface.h"

#include <algorithm>

void ErrorRecordsM::reset()
{
    std::ranges::fill(records, ras::Record{});
    faultStatus = 0;
}

void ErrorRecordsM::serialize(cp::SerializationInterface &serializer)
{
    serializer.start_object("error_records");
    serializer.field("rfsr", &faultStatus);
    serializer.start_array("records", nullptr);
    for (ras::Record &record : records) {
        serializer.start_object(nullptr);
        serializer.field("control", &record.control);
        serializer.field("status", &record.status);
        serializer.field("address", &record.address);
        serializer.start_array("misc", nullptr);
        for (std::uint64_t &word : record.misc)
            serializer.field(nullptr, &word);
        serializer.end_array("misc");
        serializer.end_object(nullptr);
    }
    serializer.end_array("records");
    serializer.end_object("error_records");
}

void ErrorRecordsM::writeStatus(std::uint64_t value, const Access &access)
{
    constexpr std::uint64_t writable = 0xFFF8FFFF;
    std::uint64_t &status = records[access.index].status;
    status = access.isDebugger ? value & writable : ras::clear(status, value, writable, false);
}

// It stays as long as it belongs to an error.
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

// The highest bit can only be cleared, by writing it.
void ErrorRecordsM::writeFaultStatus(std::uint64_t value)
{
    constexpr std::uint32_t isValid = 1u << 31, others = 0x7FFF0003;
    faultStatus = (value & others) | (value & isValid ? 0 : faultStatus & isValid);
}
