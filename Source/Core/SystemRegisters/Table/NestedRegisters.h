#pragma once

#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/SystemRegisters/AccessControl.h"
#include "Platform/HostCall.h"

#include <cstdint>

class SysCoproc;

namespace registerTable {

// Of the 8 bytes there, for the core itself. They are in EL2's byte order, whatever the guest's is.
AccessOutcome QUORIN_HOST_CALL readFromMemory(CoreStateRuvel *core, std::uint32_t offset, std::uint64_t *value);
AccessOutcome QUORIN_HOST_CALL writeToMemory(CoreStateRuvel *core, std::uint32_t offset, std::uint64_t value);

// Has a guest hypervisor find a register that the core has in memory, at an offset from VNCR_EL2.
void defineNestedRegister(SysCoproc &registers, CoreStateRuvel &state, std::uint32_t key, std::uint32_t offset, CoreStateRuvel::NestedCondition condition);

}
