#include "Loader/DebugInfo/DwarfReader.h"

#include <algorithm>

std::uint64_t DwarfReader::ReadUnsigned(unsigned size)
{
    if (size != 1 && size != 2 && size != 4 && size != 8)
        return 0;
    if (left() < size) {
        at = bytes.size();
        return 0;
    }
    std::uint64_t value = 0;
    for (unsigned i = 0; i < size; ++i)
        value = value << 8 | bytes[at + (bigEndian ? i : size - 1 - i)];
    at += size;
    return value;
}

// Numbers have seven bits in each byte, the lowest first. Bit 7 tells that another byte follows.
std::uint64_t DwarfReader::readGroups(unsigned &bits, std::uint8_t &last)
{
    std::uint64_t value = 0;
    last = 0x80;
    for (bits = 0; last & 0x80 && left(); bits += 7) {
        last = bytes[at++];
        if (bits < 64)
            value |= static_cast<std::uint64_t>(last & 0x7f) << bits;
    }
    return value;
}

std::uint64_t DwarfReader::ReadULEB128()
{
    unsigned bits;
    std::uint8_t last;
    return readGroups(bits, last);
}

std::int64_t DwarfReader::ReadSLEB128()
{
    unsigned bits;
    std::uint8_t last;
    std::uint64_t value = readGroups(bits, last);
    if (bits > 0 && bits < 64 && last & 0x40)
        value |= ~std::uint64_t{0} << bits;
    return static_cast<std::int64_t>(value);
}

std::string DwarfReader::ReadCString()
{
    const auto rest = bytes.subspan(at);
    const auto end = std::find(rest.begin(), rest.end(), 0);
    const std::string text(rest.begin(), end);
    skip(text.size() + 1);
    return text;
}

std::span<const std::uint8_t> DwarfReader::ReadBlock(std::uint64_t size)
{
    const auto block = bytes.subspan(at, std::min<std::uint64_t>(size, left()));
    at += block.size();
    return block;
}
