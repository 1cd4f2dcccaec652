#pragma once

#include "Memory/VMSA/MemoryAttributes.h"
#include "Memory/VMSA/TranslationRegime.h"

#include <cstdint>

// The attribute word of a bus access to memory of this kind: type, caching, shareability and address space.
std::uint32_t busAttributeWord(const MemoryAttributes &attributes, PhysicalSpace space, bool isRead);
