/*
 * Turns the picture of an instruction's bits into masks, and formulas over its letters into runs
 * of bits that can be read and written. The constructor collects a mask for each letter, and
 * expression() cuts the masks of the letters it meets into runs. place() reverses evaluate(): it
 * takes off the constant, divides by the scale and spreads the quotient over the runs.
 */
#include "Codec/WordFormat.h"

#include <bit>
#include <cctype>
#include <stdexcept>
#include <string>

// Reads the texts by which tables describe the bits of an instruction, and expressions of its fields; WordFormat.h explains both. Encoders
// use the expressions to put values into words.

bool FieldExpression::place(std::int64_t value, std::uint32_t &word) const
{
    value -= constant;
    // Without fields, the constant is the only value that the expression can have, and the word
    // stays as it is.
    if (!count)
        return value == 0;
    // Testing for scale 0 first avoids a division by zero. For "32-i", the scale is -1, so the
    // value 5 becomes -27 here and 27 after the division.
    if (scale == 0 || value % scale)
        return false;
    value /= scale;
    const std::int64_t limit = 1ll << width();
    if (isSigned ? value < -limit / 2 || value >= limit / 2 : value < 0 || value >= limit)
        return false;
    // The last field holds the lowest bits, so the fields are filled from the back. Every refusal
    // comes before this loop, so word is unchanged if the result is false.
    for (unsigned index = count; index-- > 0;) {
        const std::uint32_t mask = (1ull << fields[index].width) - 1;
        word = (word & ~(mask << fields[index].lowestBit))
               | (static_cast<std::uint32_t>(value) & mask) << fields[index].lowestBit;
        value >>= fields[index].width;
    }
    return true;
}

WordFormat::WordFormat(std::string_view bits)
{
    int bit = 32;
    for (char character : bits) {
        if (character == ' ')
            continue;
        if (--bit < 0)
            break;
        const std::uint32_t mask = 1u << bit;
        if (character == '0' || character == '1') {
            fixed |= mask;
            required |= character == '1' ? mask : 0;
        } else if (character == '.' || character == '^') {
            expectedBits |= mask;
            expectedOnes |= character == '^' ? mask : 0;
        } else if (character != '-') {
            positions[static_cast<unsigned char>(character) & 127] |= mask;
        }
    }
    // bit is 0 after 32 characters and 16 after 16. It is -1 if there were more than 32, because
    // the loop stops there.
    if (bit != 0 && bit != 16)
        throw std::invalid_argument("not 16 or 32 bits: " + std::string(bits));
}

FieldExpression WordFormat::expression(std::string_view text) const
{
    // The lambdas below consume text from the front, so the error message needs a copy of the
    // whole.
    const std::string whole(text);
    const auto fail = [&] { throw std::invalid_argument("bad expression: " + whole); };
    const auto number = [&] {
        int value = 0;
        if (text.empty() || !std::isdigit(static_cast<unsigned char>(text[0])))
            fail();
        for (; !text.empty() && std::isdigit(static_cast<unsigned char>(text[0])); text.remove_prefix(1))
            value = value * 10 + (text[0] - '0');
        return value;
    };
    const auto take = [&](char character) {
        const bool found = !text.empty() && text[0] == character;
        text.remove_prefix(found);
        return found;
    };

    FieldExpression result;
    if (!text.empty() && std::isdigit(static_cast<unsigned char>(text[0]))) {
        result.constant = number();
        if (text.empty())
            return result;
        if (!take('-'))
            fail();
        result.scale = -1;
    }
    result.isSigned = take('~');
    while (!text.empty() && std::isalpha(static_cast<unsigned char>(text[0]))) {
        std::uint32_t mask = positions[static_cast<unsigned char>(text[0])];
        if (!mask)
            fail();
        // A letter's bits needn't be adjacent. The mask 0x0040000f gives two runs, highest first:
        // one bit at 22, then four bits from 0.
        while (mask) {
            const int top = 31 - std::countl_zero(mask);
            const int width = std::countl_one(mask << (31 - top));
            if (result.count == 8)
                fail();
            result.fields[result.count++]
                = {static_cast<std::uint8_t>(top - width + 1), static_cast<std::uint8_t>(width)};
            mask &= ~(((1ull << width) - 1) << (top - width + 1));
        }
        text.remove_prefix(1);
    }
    if (!result.count)
        fail();
    if (take('*')) {
        const bool negative = take('-');
        result.scale *= negative ? -number() : number();
    }
    if (take('+'))
        result.constant += number();
    else if (take('-'))
        result.constant -= number();
    // Only one constant may follow the fields, so "i+1-2" fails here.
    if (!text.empty())
        fail();
    return result;
}
