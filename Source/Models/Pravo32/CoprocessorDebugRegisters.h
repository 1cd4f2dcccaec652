#pragma once

#include <cstdint>
#include <memory>
#include <vector>

struct RegisterUnits;
template <class Value> class SystemRegister;

// Defines the main configuration register of Pomeru. It reads as 0, as no core implements Pomeru. usersWrite: EL0 can write it.
void defineMainConfiguration(const RegisterUnits &units, const char *name, bool usersWrite);

// Defines the debug registers of cores from before version 7. Software can program them, but no debug event ever comes of it. Returns those
// whose values a checkpoint must hold.
std::vector<std::shared_ptr<SystemRegister<std::uint32_t>>> defineOldDebugRegisters(const RegisterUnits &units);

// Defines the registers of version 7 that software can reach only on cores without Hyp mode. Returns the same.
std::vector<std::shared_ptr<SystemRegister<std::uint32_t>>> defineDebugRegistersWithoutHyp(const RegisterUnits &units);

// Restricts software to the registers that it needs while the OS lock is set, after a loss of power, or while the platform reserves the
// debug registers for debuggers. Registers that are defined later stay open.
void restrictDebugRegisters(const RegisterUnits &units);
