#include "Memory/PMSA/BitBand.h"

#include "Memory/CoreMemory.h"

#include <cstring>

constexpr std::uint32_t widest = 16; // largest accesses: those of debuggers

BitBand::Place BitBand::placeOf(std::uint64_t address, std::uint32_t size)
{
    constexpr std::uint64_t regionSize = 0x4000000, aliasMask = 0x1FFFFFF;
    const std::uint64_t byte = (address & ~(regionSize - 1)) + ((address & aliasMask) >> 5), within = byte & (size - 1);
    return {byte - within, static_cast<std::uint32_t>(within), static_cast<std::uint32_t>(address >> 2 & 7)};
}

// Which byte in memory has the lowest bits of a number of this size.
std::uint32_t BitBand::lastByte(std::uint32_t size) const
{
    return memory.isBigEndian() ? size - 1 : 0;
}

template <class Use>
qx::Tx_Result BitBand::forEachBit(std::uint64_t address, const qx::TransactionRecord &record, const Continuation &next, const Use &use)
{
    const auto size = static_cast<std::uint32_t>(record.beatSize());
    for (std::uint32_t beat = 0; beat < record.count; ++beat) {
        if (size == 0 || size > widest)
            return qx::Tx_Result::NoTransfer;
        Place place = placeOf(address + beat * size, size);
        place.byte ^= lastByte(size);
        std::uint8_t bytes[widest] = {};
        qx::TransactionRecord target;
        target.data = bytes;
        target.setLog2Size(size);
        qx::Tx_Result result = memory.accessPhysical<qx::AccessRead>(place.address, target, next.getAttributes());
        if (result == qx::Tx_Result::Ok)
            result = use(place, bytes, record.data + beat * size);
        if (result != qx::Tx_Result::Ok)
            return result;
    }
    return qx::Tx_Result::Ok;
}

qx::Tx_Result BitBand::interceptRead(std::uint64_t address, qx::TransactionRecord &record, Continuation &next)
{
    return forEachBit(address, record, next, [&](const Place &place, const std::uint8_t *bytes, std::uint8_t *data) {
        const auto size = static_cast<std::uint32_t>(record.beatSize());
        std::uint8_t word[widest + 3] = {}; // reads as 0 or 1
        word[lastByte(size)] = bytes[place.byte] >> place.bit & 1;
        std::memcpy(data, word + address % 4, size);
        return qx::Tx_Result::Ok;
    });
}

qx::Tx_Result BitBand::interceptWrite(std::uint64_t address, qx::TransactionRecord &record, Continuation &next)
{
    return forEachBit(address, record, next, [&](const Place &place, std::uint8_t *bytes, const std::uint8_t *data) {
        const auto size = static_cast<std::uint32_t>(record.beatSize());
        bytes[place.byte] = static_cast<std::uint8_t>((bytes[place.byte] & ~(1u << place.bit)) | (data[lastByte(size)] & 1u) << place.bit);
        qx::TransactionRecord changed;
        changed.data = bytes;
        changed.setLog2Size(size);
        return next.forward(place.address, changed);
    });
}
