#pragma once

#include "Registry/TargetInfo.h"

#include <cstdint>

extern const ComponentDescription tlbDescription, cacheDescription, coupledMemoryDescription;

// Units of each core that debuggers see. The TLBs for instructions and data can be separate or one.
enum SubUnits : std::uint8_t { Caches = 1, SeparateTlbs = 2, UnifiedTlb = 4, NoSubUnits = 8 };

// Add parts to a model that have no parameters, but that hosts and debuggers see as components, for every core.

void addInstructionTlbEntries(ModelParts &parts, std::uint32_t coreCount);
void addUnifiedTlbEntries(ModelParts &parts, std::uint32_t coreCount);
void addDataTlbEntries(ModelParts &parts, std::uint32_t coreCount);
// Adds the cluster's interrupt controller, of which there is one.
void addInterruptControllerEntry(ModelParts &parts);
// Adds the shared caches first, then those of the cores.
void addCacheEntries(ModelParts &parts, std::uint32_t coreCount);
