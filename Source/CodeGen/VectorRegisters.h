#pragma once

#include "CodeGen/VectorRoutines.h"
#include "Core/State/CoreState.h"

#include <cstring>

// Access to the core's vector registers for routines that execute single instructions. A register is read or written by one host
// instruction, even if only a part of it counts: after several small writes, the next read would have to wait.

constexpr unsigned bytesOfRegister = 16;
using RegisterHalves [[gnu::vector_size(bytesOfRegister)]] = std::uint64_t;

template <class Value>
inline Value loadAs(const std::byte *from)
{
    Value value;
    std::memcpy(&value, from, sizeof value);
    return value;
}

// A place counts words of 32 bits from the first register on, see CoreRegisters::vectorPlace.
inline std::byte *vectorAt(CoreState &core, unsigned place) { return core.vectorRegister(0) + place * 4; }

// Loads 16, 8, 4, 2 or 1 byte, with zeros above.
inline RegisterHalves loadFirst(const std::byte *from, unsigned bytes)
{
    if (bytes == bytesOfRegister) [[likely]]
        return loadAs<RegisterHalves>(from);
    if (bytes == 8)
        return RegisterHalves{loadAs<std::uint64_t>(from), 0};
    return RegisterHalves{bytes == 4 ? loadAs<std::uint32_t>(from) : bytes == 2 ? loadAs<std::uint16_t>(from) : loadAs<std::uint8_t>(from), 0};
}

// Stores a result, which is in the first bytes of the value.
inline void storeResult(CoreState &core, const VectorOperands &operands, RegisterHalves value, unsigned bytes)
{
    std::byte *const to = vectorAt(core, operands.d);
    if (bytes == bytesOfRegister) [[likely]] {
        std::memcpy(to, &value, bytesOfRegister);
        return;
    }
    const auto store = [](std::byte *place, auto stored) { std::memcpy(place, &stored, sizeof stored); };
    if (operands.getShape() == VectorShape::Narrow && operands.upperHalf)
        store(to + 8, value[0]);
    else if (operands.clearsRest)
        store(to, RegisterHalves{bytes < 8 ? value[0] & ((std::uint64_t{1} << 8 * bytes) - 1) : value[0], 0});
    else if (bytes == 8)
        store(to, value[0]);
    else if (bytes == 4)
        store(to, static_cast<std::uint32_t>(value[0]));
    else
        std::memcpy(to, &value, bytes);
}
