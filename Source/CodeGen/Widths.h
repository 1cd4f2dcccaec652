#pragma once

#include "HostCode/HostOperands.h"

#include <cstdint>

// Helpers of the code generator for calculations with operands of 4 and of 8 bytes.

inline HostRegister with(unsigned width, HostRegister r)
{
    return r.as(width);
}

inline std::uint64_t ones(unsigned count)
{
    return count >= 64 ? ~std::uint64_t{0} : (std::uint64_t{1} << count) - 1;
}

inline bool isShort(std::int64_t value)
{
    return value == static_cast<std::int32_t>(value);
}

// The host's 32-bit operations take any constant, its 64-bit ones only what fits 32 bits signed.
inline bool isOperand(unsigned width, std::uint64_t value)
{
    return width == 4 || isShort(static_cast<std::int64_t>(value));
}
