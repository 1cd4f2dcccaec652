#pragma once

#include <string>
#include <string_view>

// The T32 form of a word that A32 and T32 share, given as the bits of a WordFormat.
std::string t32FormOfA32(std::string_view bits);
