#include "Memory/PMSA/BitBand.h"

#include "Memory/CoreMemory.h"

#include <cstring>

BitBand::Place BitBand::placeOf(std::uint64_t address, std::uint32_t size)
{
    constexpr std::uint64_t regionSize = 0x4000000, aliasMask = 0x1FFFFFF;
    const std::uint64_t byte = (address & ~(regionSize - 1)) + ((address & aliasMask) >> 5), within = byte & (size - 1);
    return {byte - within, static_cast<std::uint32_t>((address >> 2 & 7) + 8 * within)};
}

qx::Tx_Result BitBand::readTarget(const Place &place, std::uint32_t size, const qx::MemoryAttributes &attributes, std::uint32_t &value)
{
    qx::TransactionRecord record;
    record.data = reinterpret_cast<std::uint8_t *>(&value);
    record.setLog2Size(size);
    return memory.accessPhysical<qx::AccessRead>(place.address, record, attributes);
}

qx::Tx_Result BitBand::interceptRead(std::uint64_t address, qx::TransactionRecord &record, Continuation &next)
{
    const auto size = static_cast<std::uint32_t>(record.beatSize());
    for (std::uint32_t beat = 0; beat < record.count; ++beat) {
        const Place place = placeOf(address + beat * size, size);
        std::uint32_t value = 0;
        if (const qx::Tx_Result result = readTarget(place, size, next.getAttributes(), value); result != qx::Tx_Result::Ok)
            return result;
        value = value >> place.bit & 1;
        std::memcpy(record.data + beat * size, &value, size);
    }
    return qx::Tx_Result::Ok;
}

qx::Tx_Result BitBand::interceptWrite(std::uint64_t address, qx::TransactionRecord &record, Continuation &next)
{
    const auto size = static_cast<std::uint32_t>(record.beatSize());
    for (std::uint32_t beat = 0; beat < record.count; ++beat) {
        const Place place = placeOf(address + beat * size, size);
        std::uint32_t value = 0;
        if (const qx::Tx_Result result = readTarget(place, size, next.getAttributes(), value); result != qx::Tx_Result::Ok)
            return result;
        const std::uint32_t bit = record.data[beat * size] & 1;
        value = (value & ~(1u << place.bit)) | bit << place.bit;
        qx::TransactionRecord changed;
        changed.data = reinterpret_cast<std::uint8_t *>(&value);
        changed.setLog2Size(size);
        if (const qx::Tx_Result result = next.forward(place.address, changed); result != qx::Tx_Result::Ok)
            return result;
    }
    return qx::Tx_Result::Ok;
}
