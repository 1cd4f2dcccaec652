#pragma once

#include <cstdint>
#include <string>

// The names of DWARF's constants, for messages. Codes without a name are shown as numbers.
std::string DwarfTagName(std::uint32_t code);
std::string DwarfAttributeName(std::uint32_t code);
std::string DwarfFormName(std::uint32_t code);
