#pragma once

#include "Codec/GenericInstruction.h"
#include "Codec/Result.h"

#include <cstdint>
#include <span>
#include <string_view>

namespace Icodec {

// Returned when no fields can hold the record's value.
inline constexpr std::uint64_t noField = 1ull << 63;

// Converts between a group of fields and several parts of a record, or one part that needs a function of its own.
struct Conversion {
    std::string_view name;
    void (*read)(GenericInstruction &record, std::uint64_t packed);
    std::uint64_t (*find)(const GenericInstruction &record);
    Result error; // 0: the code follows from the width of the field
    std::uint32_t operands = 0; // the bits of "operands" that it can fill
    std::uint32_t preferred = 0; // those of these bits that only choose between equal encodings
};

std::span<const Conversion> a64Conversions();

// A condition on fields that a comparison can't express. The row only matches if it holds.
struct FieldTest {
    std::string_view name;
    bool (*holds)(std::uint64_t fields);
};

std::span<const FieldTest> a64Tests();

} // namespace Icodec
