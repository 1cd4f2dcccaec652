#pragma once

#include <string>
#include <string_view>

// The T32 form of a word that exists in A32 and T32. Both are given as the bits of a WordFormat.
std::string t32FormOfA32(std::string_view bits);
