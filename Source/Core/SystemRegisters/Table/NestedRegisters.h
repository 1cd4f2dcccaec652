#pragma once

#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/SystemRegisters/AccessControl.h"
#include "Platform/HostCall.h"

#include <cstdint>

class SysCoproc;

namespace registerTable {

// Access 8 bytes at an offset from VNCR_EL2, for the core itself. Their byte order is EL2's, whatever the guest's is.
AccessOutcome QUORIN_HOST_CALL readFromMemory(CoreStateRuvel *core, std::uint32_t offset, std::uint64_t *value);
AccessOutcome QUORIN_HOST_CALL writeToMemory(CoreStateRuvel *core, std::uint32_t offset, std::uint64_t value);

// Lets a guest hypervisor find a register that a plug-in has added in memory instead, at an offset from VNCR_EL2. The condition says for
// which values of HCR_EL2.NV1.
void defineNestedRegister(SysCoproc &registers, CoreStateRuvel &state, std::uint32_t key, std::uint32_t offset, CoreStateRuvel::NestedCondition condition);

}
