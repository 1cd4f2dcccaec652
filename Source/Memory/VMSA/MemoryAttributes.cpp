/*
 * Converts memory attributes between MemoryAttributes and the encodings of MAIR bytes, short
 * descriptors with their remap registers, and PAR, and prints them. The two decoders begin with
 * complete attributes and overwrite what the encoding says, and on their ordinary paths they
 * derive xs from the caching as the last step. A policy, where there is one, is told of reserved
 * encodings; without one the decoded value stands. The encoders go back from the attributes alone,
 * so what the target format can't express is lost.
 */
#include "Memory/VMSA/MemoryAttributes.h"

#include "Features/UnpredictablePolicy.h"

#include <ostream>

namespace {

// One half of an attribute byte, for Normal memory: 0b0100 is non-cacheable. Otherwise the bits are, from the highest one: not transient,
// write-back (clear: write-through), allocate on reads, allocate on writes.
std::uint32_t decodeNibble(std::uint32_t nibble)
{
    // Tested first because the bits would otherwise read as transient write-through. Any other
    // value is taken bit by bit: 15 gives WriteBack, ReadAllocate and WriteAllocate (14), and 0
    // gives WriteThrough and Transient (17).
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

// The inverse of decodeNibble. The non-cacheable word needs its own case, since without the
// Transient bit it would come out as 8. Tagged is ignored here, so encodeAttributeByte has to look
// at it first.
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
    // Write allocation is stated either way, read allocation just when it is missing: the word 14
    // prints as "WriteBack (Allocate on Write)".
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

// Leaves xs set even for write-back caching, so a caller that needs it exact sets it afterwards,
// as both decoders do.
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
    // This comes before the special encodings are sorted out, so it also covers 0x40, 0xa0 and
    // 0xf0. Decoding goes on afterwards.
    if (policy && (byte < 0x10 ? byte & 3 : !(byte & 15)))
        policy->reservedAttribute(byte);
    if (byte < 0x10) {
        // Bits 3 and 2 count through the device types in the order of the enumeration: 0x08 is
        // DeviceNGRE. The shareability field plays no part, as device() sets outer shareable.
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
        // Without support for tags the byte is split like any other: write-back with both
        // allocations outside, and transient write-through inside for the nibble 0.
        if (taggedSupported) {
            attributes.setCaching(MemoryAttributes::WriteBackBothAllocate | MemoryAttributes::Tagged);
            attributes.xs = false;
            return attributes;
        }
        if (policy) {
            policy->warnings.note(UnpredictableWarning::TaggedMemoryNotSupported, value);
            policy->mteInMemAttrNotSupported(value);
        }
    }
    if (!(value & 15) && policy)
        policy->warnings.note(UnpredictableWarning::ReservedMemoryAttribute, value);
    attributes.outer = decodeNibble(value >> 4 & 15);
    attributes.inner = decodeNibble(value & 15);
    // Clear just when both halves are write-back: 0xff clears it, while 0x4f leaves it set because
    // its outer half is non-cacheable.
    attributes.xs = !attributes.isWriteBack();
    return attributes;
}

MemoryAttributes decodeShortDescriptorType(std::uint32_t texcb, bool shareable, bool remapped,
                                           std::uint64_t remapRegisters, UnpredictablePolicy *policy)
{
    // Indexed by the two-bit cacheability code that NMRR and the descriptors share. The lambda at
    // the end of encodeShortAttributes yields the same codes, so the two have to agree.
    constexpr std::uint32_t caching[]
        = {MemoryAttributes::NonCacheable, MemoryAttributes::WriteBackBothAllocate,
           MemoryAttributes::WriteThroughReadAllocate, MemoryAttributes::WriteBack | MemoryAttributes::ReadAllocate};
    MemoryAttributes attributes = MemoryAttributes::normal(
        MemoryAttributes::NonCacheable, shareable ? MemoryAttributes::OuterShareable : MemoryAttributes::NonShareable);
    // Called once the branch has decoded what it can, because the policy is handed those
    // attributes along with the encoding.
    const auto resolveReserved = [&] {
        if (!policy)
            return;
        policy->warnings.note(UnpredictableWarning::ReservedMemoryType, texcb, remapped);
        policy->reservedMemoryType(texcb, remapped, attributes);
    };

    if (remapped) {
        const auto prrr = static_cast<std::uint32_t>(remapRegisters),
                   nmrr = static_cast<std::uint32_t>(remapRegisters >> 32);
        // With remapping just the lowest TEX bit, C and B count. For n = 5 the type is in PRRR
        // bits 11 and 10, the inner caching in the same bits of NMRR, the outer one in its bits 27
        // and 26, and the choice of inner shareable in PRRR bit 29.
        const unsigned n = texcb & 7;
        const std::uint32_t type = prrr >> 2 * n & 3;
        if (type < 2) {
            attributes = MemoryAttributes::device(type ? MemoryAttributes::DeviceNGnRE : MemoryAttributes::DeviceNGnRnE);
            // PRRR bit 16 serves descriptors with S clear and bit 17 those with S set; Normal
            // memory uses bits 18 and 19 likewise. Strongly ordered memory stays outer shareable
            // whatever they say.
            if (type && !(prrr >> (16 + shareable) & 1))
                attributes.shareability = MemoryAttributes::NonShareable;
        } else {
            attributes.inner = caching[nmrr >> 2 * n & 3];
            attributes.outer = caching[nmrr >> (16 + 2 * n) & 3];
            const bool isShareable = prrr >> (18 + shareable) & 1, isInner = prrr >> (24 + n) & 1;
            attributes.shareability = !isShareable ? MemoryAttributes::NonShareable
                                      : isInner    ? MemoryAttributes::InnerShareable
                                                   : MemoryAttributes::OuterShareable;
        }
        if (n == 6)
            resolveReserved();
    } else if (texcb & 16) {
        // With the top TEX bit set, the halves are coded separately: 0b10110 is write-through
        // inside (code 2) and write-back with write allocation outside (code 1).
        attributes.inner = caching[texcb & 3];
        attributes.outer = caching[texcb >> 2 & 3];
    } else {
        switch (texcb) {
        case 0:
            return MemoryAttributes::device(MemoryAttributes::DeviceNGnRnE);
        // Device memory has its shareability from the encoding, not from S: 1 is the shareable
        // form and 8 the non-shareable one.
        case 1:
        case 8:
            attributes = MemoryAttributes::device(MemoryAttributes::DeviceNGnRE);
            attributes.shareability = texcb == 1 ? MemoryAttributes::OuterShareable : MemoryAttributes::NonShareable;
            return attributes;
        case 2:
        case 3:
        case 7:
            attributes.setCaching(caching[texcb == 2 ? 2 : texcb == 3 ? 3 : 1]);
            break;
        case 4:
            break;
        default:
            resolveReserved();
        }
    }
    attributes.xs = !attributes.isWriteBack();
    return attributes;
}

// Neither xs nor shareability has a place in the byte: what was decoded from 0x40 becomes 0x44,
// and 0xa0 becomes 0xaa.
std::uint8_t encodeAttributeByte(const MemoryAttributes &attributes)
{
    if (!attributes.isNormal())
        return static_cast<std::uint8_t>(attributes.type << 2);
    // Has to precede the nibbles, which would make 0xff of tagged memory.
    if (attributes.outer & MemoryAttributes::Tagged)
        return 0xf0;
    return static_cast<std::uint8_t>(encodeNibble(attributes.outer) << 4 | encodeNibble(attributes.inner));
}

std::ostream &operator<<(std::ostream &stream, const MemoryAttributes &attributes)
{
    // Both arrays are indexed by enumerators, so their order has to follow Type and Shareability.
    constexpr const char *types[]
        = {"Strongly Ordered/Device-nGnRnE", "Device/Device-nGnRE", "Device-nGRE", "Device-GRE", "Normal"};
    constexpr const char *shareabilities[] = {"non-shareable", "inner-shareable", "outer-shareable"};
    stream << types[attributes.type] << "-inner:";
    printCaching(stream, attributes.inner);
    stream << "-outer:";
    printCaching(stream, attributes.outer);
    return stream << '-' << shareabilities[attributes.shareability];
}

// The bits are where PAR has them: the caller only adds the address.
std::uint32_t encodeShortAttributes(const MemoryAttributes &attributes)
{
    constexpr std::uint32_t stronglyOrdered = 1 << 4, device = 3 << 4, shareable = 1 << 7, notOuterShareable = 1 << 10;
    // The device types other than nGnRnE share one code, as the format doesn't tell them apart.
    if (!attributes.isNormal())
        return (attributes.shareability ? shareable : 0) | (attributes.type == MemoryAttributes::DeviceNGnRnE ? stronglyOrdered : device);
    const auto cacheability = [](std::uint32_t word) -> std::uint32_t {
        if (word & MemoryAttributes::WriteBack)
            return word & MemoryAttributes::WriteAllocate ? 1 : 3;
        return word & MemoryAttributes::WriteThrough ? 2 : 0;
    };
    const std::uint32_t inner = cacheability(attributes.inner);
    // A cacheable inner half has 4 added to its code, in bits 6 to 4. Inner-shareable write-back
    // memory with write allocation gives 5 << 4, 1 << 2, bit 7 and bit 10, together 0x4d4.
    return (inner ? inner | 4 : 0) << 4 | cacheability(attributes.outer) << 2 | (attributes.shareability ? shareable : 0)
           | (attributes.shareability == MemoryAttributes::InnerShareable ? notOuterShareable : 0);
}
