#pragma once

#include <cstdint>
#include <string>

// The names of DWARF's constants, for messages; a code without a name appears in the text as a number.
std::string DwarfTagName(std::uint32_t code);
std::string DwarfAttributeName(std::uint32_t code);
std::string DwarfFormName(std::uint32_t code);
