#pragma once

#include <cstdint>
#include <string>

// How messages show the registers for virtual interrupts: field by field.

// Empty for a register without fields
std::string printHypervisorRegister(unsigned offset, std::uint32_t value);
std::string printGuestRegister(unsigned offset, std::uint32_t value);
std::string printListRegister(unsigned number, std::uint32_t value);
