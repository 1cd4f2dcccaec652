#pragma once

#include "Registry/TargetInfo.h"

#include <cstdint>

extern const ComponentDescription tlbDescription, cacheDescription, coupledMemoryDescription;

// Of each core, as debuggers see them. A TLB can be one for instructions and data.
enum SubUnits : std::uint8_t { Caches = 1, SeparateTlbs = 2, UnifiedTlb = 4, NoSubUnits = 8 };

// Parts of a model that have no parameters of their own, but that the host and its debuggers see as components.
// Each function appends them for every core.

void addInstructionTlbEntries(ModelParts &parts, std::uint32_t coreCount);
void addUnifiedTlbEntries(ModelParts &parts, std::uint32_t coreCount);
void addDataTlbEntries(ModelParts &parts, std::uint32_t coreCount);
// That of the cluster
void addInterruptControllerEntry(ModelParts &parts);
// The shared caches first, then those of the cores.
void addCacheEntries(ModelParts &parts, std::uint32_t coreCount);
