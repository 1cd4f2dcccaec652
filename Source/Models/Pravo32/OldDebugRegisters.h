#pragma once

#include <cstdint>
#include <memory>
#include <vector>

struct RegisterUnits;
template <class Value> class SystemRegister;

// Of Pomeru, which no core has
void defineMainConfiguration(const RegisterUnits &units, const char *name, bool usersWrite);

// The debug registers of cores from before version 7. Software can program them, but no event ever comes of it. The answer has
// those whose values a checkpoint must hold.
std::vector<std::shared_ptr<SystemRegister<std::uint32_t>>> defineOldDebugRegisters(const RegisterUnits &units);

// Those of version 7 that software only reaches on cores without Hyp mode. The answer is the same.
std::vector<std::shared_ptr<SystemRegister<std::uint32_t>>> defineOpenDebugRegisters(const RegisterUnits &units);

// Leaves to software what it needs while an operating system has locked them, behind a loss of power, or where the platform keeps
// them for debuggers.
void closeDebugRegisters(const RegisterUnits &units);
