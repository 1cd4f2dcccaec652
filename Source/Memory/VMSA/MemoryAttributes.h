#pragma once

#include <cstdint>
#include <iosfwd>

class UnpredictablePolicy;

// What translation says of the memory behind an address.
struct MemoryAttributes {
    enum Type : std::uint32_t { DeviceNGnRnE, DeviceNGnRE, DeviceNGRE, DeviceGRE, Normal };
    enum Shareability : std::uint32_t { NonShareable, InnerShareable, OuterShareable };

    // A cacheability word, for the inner and for the outer caches.
    enum : std::uint32_t {
        NonCacheable = 0,
        WriteThrough = 1,
        WriteBack = 2,
        KindMask = 3,
        WriteAllocate = 4,
        ReadAllocate = 8,
        Transient = 16,
        Tagged = 32,
        WriteThroughReadAllocate = WriteThrough | ReadAllocate,
        WriteBackBothAllocate = WriteBack | WriteAllocate | ReadAllocate,
    };

    Type type = Normal;
    std::uint32_t inner = NonCacheable;
    std::uint32_t outer = NonCacheable;
    std::uint32_t shareability = NonShareable;
    bool xs = true; // maintenance with nXS needn't wait for accesses to memory that has it set

    bool isNormal() const { return type == Normal; }
    bool isCacheable() const { return isNormal() && (inner || outer); }
    bool isWriteBack() const { return isNormal() && (inner & WriteBack) && (outer & WriteBack); }

    void setCaching(std::uint32_t word) { inner = outer = word; }

    static MemoryAttributes device(Type type);
    static MemoryAttributes normal(std::uint32_t word, std::uint32_t shareability);

    bool operator==(const MemoryAttributes &) const = default;
};

// Decodes a byte of MAIR_ELx with the shareability field of a descriptor. The policy, which may be null, decides on
// encodings that aren't architected.
MemoryAttributes decodeAttributeByte(std::uint8_t byte, std::uint32_t shareabilityField, bool taggedSupported,
                                     UnpredictablePolicy *policy);

// Decodes TEX, C and B (bits 4 to 2, 1 and 0) and S of a short descriptor. With remapping they select fields of PRRR,
// in the lower half of the word, and of NMRR.
MemoryAttributes decodeShortDescriptorType(std::uint32_t texcb, bool shareable, bool remapped,
                                           std::uint64_t remapRegisters, UnpredictablePolicy *policy);

// The byte of MAIR_ELx that stands for the attributes.
std::uint8_t encodeAttributeByte(const MemoryAttributes &attributes);
// The same for the PAR of an AArch32 level with short descriptors, in place.
std::uint32_t encodeShortAttributes(const MemoryAttributes &attributes);

// The shareability field of descriptors and control registers: 0 none, 2 outer, 3 inner.
constexpr std::uint32_t decodeShareability(std::uint32_t field)
{
    return field == 2   ? MemoryAttributes::OuterShareable
           : field == 3 ? MemoryAttributes::InnerShareable
                        : MemoryAttributes::NonShareable;
}

std::ostream &operator<<(std::ostream &stream, const MemoryAttributes &attributes);
