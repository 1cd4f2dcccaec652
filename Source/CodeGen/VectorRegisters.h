#pragma once

#include "CodeGen/VectorRoutines.h"
#include "Core/State/CoreStateTran.h"

#include <cstring>

// How routines for single instructions reach the core's vector registers. Each access is one of the host, also where only a part
// counts: else the next one would wait for several.

constexpr unsigned bytesOfRegister = 16;
using RegisterHalves [[gnu::vector_size(bytesOfRegister)]] = std::uint64_t;

template <class Value>
inline Value loadAs(const std::byte *from)
{
    Value value;
    std::memcpy(&value, from, sizeof value);
    return value;
}

// 16, 8, 4, 2 or 1 byte, with zeros above
inline RegisterHalves loadFirst(const std::byte *from, unsigned bytes)
{
    switch (bytes) {
    case bytesOfRegister: return loadAs<RegisterHalves>(from);
    case 8: return RegisterHalves{loadAs<std::uint64_t>(from), 0};
    case 4: return RegisterHalves{loadAs<std::uint32_t>(from), 0};
    case 2: return RegisterHalves{loadAs<std::uint16_t>(from), 0};
    default: return RegisterHalves{loadAs<std::uint8_t>(from), 0};
    }
}

// The first bytes are the result.
inline void storeResult(CoreStateTran &core, const VectorOperands &operands, RegisterHalves value, unsigned bytes)
{
    std::byte *const to = core.vectorPlace(operands.d);
    if (bytes == bytesOfRegister) {
        std::memcpy(to, &value, bytesOfRegister);
        return;
    }
    const std::uint64_t lower = bytes < 8 ? value[0] & ((std::uint64_t{1} << 8 * bytes) - 1) : value[0];
    const RegisterHalves whole = {lower, 0};
    if (operands.getShape() == VectorShape::Narrow && operands.upperHalf)
        std::memcpy(to + 8, &lower, 8);
    else if (operands.clearsRest)
        std::memcpy(to, &whole, bytesOfRegister);
    else
        std::memcpy(to, &lower, bytes == 8 ? 8 : bytes);
}
