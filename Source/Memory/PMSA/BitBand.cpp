#include "Memory/PMSA/BitBand.h"

#include "Memory/CoreMemory.h"

#include <cstring>

BitBand::Place BitBand::placeOf(std::uint64_t address, std::uint32_t size)
{
    constexpr std::uint64_t regionSize = 0x4000000, aliasMask = 0x1FFFFFF;
    const std::uint64_t byte = (address & ~(regionSize - 1)) + ((address & aliasMask) >> 5), within = byte & (size - 1);
    return {byte - within, static_cast<std::uint32_t>((address >> 2 & 7) + 8 * within)};
}

// Where the lowest bits of such a number lie in memory, in bits.
std::uint32_t BitBand::lastByte(std::uint32_t size) const
{
    return memory.isBigEndian() ? 8 * (size - 1) : 0;
}

template <class Use>
qx::Tx_Result BitBand::forEachBit(std::uint64_t address, const qx::TransactionRecord &record, const Continuation &next, const Use &use)
{
    const auto size = static_cast<std::uint32_t>(record.beatSize());
    for (std::uint32_t beat = 0; beat < record.count; ++beat) {
        Place place = placeOf(address + beat * size, size);
        place.bit ^= lastByte(size);
        std::uint32_t value = 0;
        qx::TransactionRecord target;
        target.data = reinterpret_cast<std::uint8_t *>(&value);
        target.setLog2Size(size);
        qx::Tx_Result result = memory.accessPhysical<qx::AccessRead>(place.address, target, next.getAttributes());
        if (result == qx::Tx_Result::Ok)
            result = use(place, value, record.data + beat * size);
        if (result != qx::Tx_Result::Ok)
            return result;
    }
    return qx::Tx_Result::Ok;
}

qx::Tx_Result BitBand::interceptRead(std::uint64_t address, qx::TransactionRecord &record, Continuation &next)
{
    return forEachBit(address, record, next, [&](const Place &place, std::uint32_t value, std::uint8_t *data) {
        const auto size = static_cast<std::uint32_t>(record.beatSize());
        const std::uint64_t word = static_cast<std::uint64_t>(value >> place.bit & 1) << lastByte(size);
        std::memcpy(data, reinterpret_cast<const std::uint8_t *>(&word) + address % sizeof value, size); // the rest of the word is 0
        return qx::Tx_Result::Ok;
    });
}

qx::Tx_Result BitBand::interceptWrite(std::uint64_t address, qx::TransactionRecord &record, Continuation &next)
{
    return forEachBit(address, record, next, [&](const Place &place, std::uint32_t value, const std::uint8_t *data) {
        const auto size = static_cast<std::uint32_t>(record.beatSize());
        value = (value & ~(1u << place.bit)) | (data[lastByte(size) / 8] & 1u) << place.bit;
        qx::TransactionRecord changed;
        changed.data = reinterpret_cast<std::uint8_t *>(&value);
        changed.setLog2Size(size);
        return next.forward(place.address, changed);
    });
}
