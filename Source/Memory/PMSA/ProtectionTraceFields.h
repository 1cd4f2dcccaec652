#pragma once

#include "Framework/TraceFields.h"
#include "Memory/VMSA/MemoryAttributes.h"

#include <tuple>

// The fields of MPU_TRANS that all cores with a protection unit have.
namespace protection_trace {

using kq::fields::boolean;
using kq::fields::number;
constexpr kq::TraceField choice(const char *name, const char *description, std::span<const kq::EnumName> names, std::uint16_t size = 1)
{
    return {name, description, kq::FieldKind::Enumeration, size, 0, names};
}
constexpr kq::TraceField regionNumber{"REG_NUM", "MPU region-number 0-15 (else 0xFF=none, 0xBB/0xDD=background/default)", kq::FieldKind::Signed, 1};

// Fields for the access, and for the attributes of the memory
void addAccessFields(kq::EventSourceBase &source, std::uint16_t addressSize);
void addAttributeFields(kq::EventSourceBase &source, bool isVersion8);

// Values for addAttributeFields. Each permission has a bit for privileged accesses, and one for others.
constexpr auto attributeValues(const MemoryAttributes &attributes, int read, int write, int execute)
{
    const auto has = [](std::uint32_t word, std::uint32_t flag) { return (word & flag) != 0; };
    const auto &[type, inner, outer, shareability, xs] = attributes;
    return std::tuple(type, outer & MemoryAttributes::KindMask, has(outer, MemoryAttributes::ReadAllocate), has(outer, MemoryAttributes::WriteAllocate),
                      inner & MemoryAttributes::KindMask, has(inner, MemoryAttributes::ReadAllocate), has(inner, MemoryAttributes::WriteAllocate), shareability, read, write,
                      execute);
}

}
