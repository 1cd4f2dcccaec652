#pragma once

#include "Core/StateRuvel/CoreStateRuvel.h"

#include <cstdint>

class SysCoproc;

namespace registerTable {

// Has a guest hypervisor find a register that the core has in memory, at an offset from VNCR_EL2.
void defineNestedRegister(SysCoproc &registers, CoreStateRuvel &state, std::uint32_t key, std::uint32_t offset, CoreStateRuvel::NestedCondition condition);

}
