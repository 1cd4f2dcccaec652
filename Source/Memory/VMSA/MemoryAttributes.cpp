#include "Memory/VMSA/MemoryAttributes.h"

#include "Core/Unpredictable/UnpredictablePolicy.h"

#include <ostream>

namespace {

// One half of an attribute byte, for Normal memory: 0b0100 non-cacheable, else 0bTKRW with T clear for transient,
// K the kind, and the read and write allocation hints.
std::uint32_t decodeNibble(std::uint32_t nibble)
{
    if (nibble == 4)
        return MemoryAttributes::NonCacheable;
    std::uint32_t word = nibble & 4 ? MemoryAttributes::WriteBack : MemoryAttributes::WriteThrough;
    if (!(nibble & 8))
        word |= MemoryAttributes::Transient;
    if (nibble & 2)
        word |= MemoryAttributes::ReadAllocate;
    if (nibble & 1)
        word |= MemoryAttributes::WriteAllocate;
    return word;
}

std::uint32_t encodeNibble(std::uint32_t word)
{
    if ((word & MemoryAttributes::KindMask) == MemoryAttributes::NonCacheable)
        return 4;
    return (word & MemoryAttributes::WriteBack ? 4 : 0) | (word & MemoryAttributes::Transient ? 0 : 8)
           | (word & MemoryAttributes::ReadAllocate ? 2 : 0) | (word & MemoryAttributes::WriteAllocate ? 1 : 0);
}

void printCaching(std::ostream &stream, std::uint32_t word)
{
    const std::uint32_t kind = word & MemoryAttributes::KindMask;
    stream << (kind == MemoryAttributes::NonCacheable   ? "NonCacheable"
               : kind == MemoryAttributes::WriteThrough ? "WriteThrough"
                                                        : "WriteBack");
    if (word == MemoryAttributes::NonCacheable)
        return;
    stream << (word & MemoryAttributes::WriteAllocate ? " (Allocate on Write)" : " (No Allocate on Write)");
    if (!(word & MemoryAttributes::ReadAllocate))
        stream << " (No Allocate on Read)";
}

} // namespace

MemoryAttributes MemoryAttributes::device(Type type)
{
    MemoryAttributes attributes;
    attributes.type = type;
    attributes.shareability = OuterShareable;
    return attributes;
}

MemoryAttributes MemoryAttributes::normal(std::uint32_t word, std::uint32_t shareability)
{
    MemoryAttributes attributes;
    attributes.setCaching(word);
    attributes.shareability = shareability;
    return attributes;
}

MemoryAttributes decodeAttributeByte(std::uint8_t byte, std::uint32_t shareabilityField, bool taggedSupported,
                                     UnpredictablePolicy *policy)
{
    if (byte < 0x10) {
        MemoryAttributes attributes = MemoryAttributes::device(static_cast<MemoryAttributes::Type>(byte >> 2));
        attributes.xs = (byte & 3) != 1;
        return attributes;
    }

    MemoryAttributes attributes
        = MemoryAttributes::normal(MemoryAttributes::NonCacheable, decodeShareability(shareabilityField));
    // Normal memory with XS clear, and tagged memory, take encodings that would otherwise have an inner nibble of 0.
    if (byte == 0x40) {
        attributes.xs = false;
        return attributes;
    }
    if (byte == 0xa0) {
        attributes.setCaching(MemoryAttributes::WriteThroughReadAllocate);
        attributes.xs = false;
        return attributes;
    }
    std::uint32_t value = byte;
    if (byte == 0xf0) {
        if (taggedSupported) {
            attributes.setCaching(MemoryAttributes::WriteBackBothAllocate | MemoryAttributes::Tagged);
            attributes.xs = false;
            return attributes;
        }
        if (policy)
            policy->mteInMemAttrNotSupported(value);
    }
    if (!(value & 15) && policy)
        policy->unpredictableMairEncoding(value);
    attributes.outer = decodeNibble(value >> 4 & 15);
    attributes.inner = decodeNibble(value & 15);
    attributes.xs = !attributes.isWriteBack();
    return attributes;
}

std::uint8_t encodeAttributeByte(const MemoryAttributes &attributes)
{
    if (!attributes.isNormal())
        return static_cast<std::uint8_t>(attributes.type << 2);
    if (attributes.outer & MemoryAttributes::Tagged)
        return 0xf0;
    return static_cast<std::uint8_t>(encodeNibble(attributes.outer) << 4 | encodeNibble(attributes.inner));
}

std::ostream &operator<<(std::ostream &stream, const MemoryAttributes &attributes)
{
    constexpr const char *types[]
        = {"Strongly Ordered/Device-nGnRnE", "Device/Device-nGnRE", "Device-nGRE", "Device-GRE", "Normal"};
    constexpr const char *shareabilities[] = {"non-shareable", "inner-shareable", "outer-shareable"};
    stream << types[attributes.type] << "-inner:";
    printCaching(stream, attributes.inner);
    stream << "-outer:";
    printCaching(stream, attributes.outer);
    return stream << '-' << shareabilities[attributes.shareability];
}
