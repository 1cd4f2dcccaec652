#pragma once

#include "Codec/WordTree.h"

#include <cstdint>
#include <string_view>

// A number that is computed from fields of an instruction word: the fields side by side, times scale, plus constant.
struct FieldExpression {
    struct Field {
        std::uint8_t lowestBit;
        std::uint8_t width;
    };
    Field fields[8];
    std::uint8_t count = 0;
    bool isSigned = false;
    std::int32_t scale = 1;
    std::int32_t constant = 0;

    std::int64_t evaluate(std::uint32_t word) const
    {
        std::uint64_t value = 0;
        unsigned width = 0;
        for (unsigned index = 0; index < count; index++) {
            const Field field = fields[index];
            value = value << field.width | (word >> field.lowestBit & ((1ull << field.width) - 1));
            width += field.width;
        }
        if (isSigned && (value >> (width - 1) & 1))
            value -= 1ull << width;
        return static_cast<std::int64_t>(value) * scale + constant;
    }

    // Sets the fields so that the expression has this value; false if that is impossible.
    bool place(std::int64_t value, std::uint32_t &word) const;

    unsigned width() const
    {
        unsigned width = 0;
        for (unsigned index = 0; index < count; index++)
            width += fields[index].width;
        return width;
    }
};

// The bits of an instruction, most significant first, such as "cccc0010100Snnnnddddiiiiiiiiiiii": 0 and 1 are required,
// letters name fields, "." and "^" should be zero and one, and "-" may be anything. Blanks don't count. A 16-bit
// instruction lies in bits 31-16.
class WordFormat {
public:
    explicit WordFormat(std::string_view bits);

    WordPattern pattern() const { return {required, fixed}; }
    // The bits that should be zero or one, and these values.
    WordPattern expected() const { return {expectedOnes, expectedBits}; }
    std::uint32_t fieldMask(char name) const { return positions[static_cast<unsigned char>(name) & 127]; }

    // Parses "[~]fields[*scale][+constant]". "-" in place of "+" and a constant in front ("32-i") are allowed, too; "~" makes the fields a
    // signed number. Throws std::invalid_argument for anything else.
    FieldExpression expression(std::string_view text) const;

private:
    std::uint32_t required = 0;
    std::uint32_t fixed = 0;
    std::uint32_t expectedOnes = 0;
    std::uint32_t expectedBits = 0;
    std::uint32_t positions[128] = {};
};
