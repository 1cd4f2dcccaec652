#pragma once

#include "Memory/VMSA/MemoryAttributes.h"
#include "Memory/VMSA/TranslationRegime.h"

#include <cstdint>

// Which exception level and virtual machine makes an access, in the user flags of cores that tell this
struct AccessContext {
    std::uint32_t exceptionLevel = 0;
    std::uint16_t virtualMachine = 0;

    static AccessContext of(std::uint64_t userWord) { return {static_cast<std::uint32_t>(userWord >> 16 & 3), static_cast<std::uint16_t>(userWord)}; }
    std::uint64_t inUserWord() const { return exceptionLevel << 16 | virtualMachine; }
};

// Whether accesses to the space have the NonSecure bit. ExtendedSecurity then tells root and realm from the other two.
constexpr bool hasNonSecureBit(PhysicalSpace space)
{
    return space == PhysicalSpace::NonSecure || space == PhysicalSpace::Realm;
}

// The attribute word of a bus access to memory of this kind: type, caching, shareability and address space.
std::uint32_t busAttributeWord(const MemoryAttributes &attributes, PhysicalSpace space, bool isRead);
