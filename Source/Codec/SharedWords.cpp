#include "Codec/SharedWords.h"

std::string t32FormOfA32(std::string_view a32)
{
    if (a32.starts_with("cccc"))
        return "1110" + std::string(a32.substr(4));
    // Vector instructions: in T32, bit U is between the other bits and not after them.
    if (a32.starts_with("1111001"))
        return "111" + std::string(1, a32[7]) + "1111" + std::string(a32.substr(8));
    if (a32.starts_with("11110100"))
        return "11111001" + std::string(a32.substr(8));
    return std::string(a32);
}
