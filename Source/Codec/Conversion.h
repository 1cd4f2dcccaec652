#pragma once

#include "Codec/GenericInstruction.h"
#include "Codec/Result.h"

#include <cstdint>
#include <span>
#include <string_view>

namespace Icodec {

// For a record that there are no fields for.
inline constexpr std::uint64_t noField = 1ull << 63;

// Fills several parts of a record, or one in a way of its own, from a group of fields, and finds the fields for them.
struct Conversion {
    std::string_view name;
    void (*read)(GenericInstruction &record, std::uint64_t packed);
    std::uint64_t (*find)(const GenericInstruction &record);
    Result error; // 0 when the size of the field says it
    std::uint32_t operands = 0; // what it may fill of them
    std::uint32_t preferred = 0; // what of these only tells which of several equal encodings it was
};

std::span<const Conversion> a64Conversions();

// What fields must be for a row to match, where no comparison says it.
struct FieldTest {
    std::string_view name;
    bool (*holds)(std::uint64_t fields);
};

std::span<const FieldTest> a64Tests();

} // namespace Icodec
