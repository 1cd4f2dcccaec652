#include "Codec/CodecContext.h"

#include <string_view>

// Describes architectures to the codec by identification words, each hexadecimal digit of which says how much of something there is. The
// variant, the floating-point unit and the extensions set the digits; by the rules of Features.inc, the features follow from them.

namespace Icodec {

namespace {

using Words = std::array<std::uint32_t, 30>;

constexpr Words variants[] = {
#include "Codec/ArchitectureVariants.inc"
};

// A hexadecimal digit of an identification word, and the value that a configuration or extension gives it.
struct Digit {
    std::uint8_t word, digit, value;
};

constexpr Words withDigits(Words words, std::initializer_list<Digit> digits)
{
    for (const Digit &digit : digits)
        words[digit.word] = (words[digit.word] & ~(15u << digit.digit * 4))
                            | static_cast<std::uint32_t>(digit.value) << digit.digit * 4;
    return words;
}

// The words of versions 8.1 to 8.3, which differ in a few digits from those of 8.0. state: 0 for A32, T32 and A64, 1 for 32 bits only, 2
// for 64 bits only.
constexpr Words laterVersion(unsigned minor, unsigned state)
{
    Words words = withDigits(variants[21 + state], {{7, 6, 1}});
    words[9] = minor == 1 ? 0x00010000 : 0x00020000;
    words[10] = minor == 1 ? 0 : minor == 2 || state == 2 ? 0x00020000 : 0x01020000;
    if (minor > 1)
        words = withDigits(words, {{0, 7, 1}, {18, 2, 1}});
    if (state != 1) {
        words[20] = 0x10200000;
        words[22] = minor == 1 ? 0 : minor == 2 ? 0x00100001 : 0x00100111;
        words[24] = minor == 1 ? 0x00111100 : 0x00212100;
        words[26] = minor == 1 ? 0 : minor == 2 ? 0x00000010 : 0x01100010;
        words[29] = minor > 1;
    }
    return words;
}

Words variantWords(unsigned variant)
{
    if (variant >= 26 && variant <= 34)
        return laterVersion((variant - 26) / 3 + 1, (variant - 26) % 3);
    // Version 8, 32 bits, with a protected memory system and division by a coprocessor.
    if (variant == 35)
        return withDigits(variants[24], {{15, 5, 1}});
    return variants[variant < std::size(variants) ? variant : 0];
}

// The units for floating point and Advanced SIMD (sub-variants) by their numbers: MVFR0 to MVFR2, and changes to other words.
constexpr struct {
    std::uint32_t registers[3];
    Digit more[4] = {};
} subVariants[CodecContext::subVariantCount] = {
    {},
    {{0x01111111, 0x00000001, 0}}, // version 2
    {{0x01111011, 0x00000001, 0}}, // ... single precision
    {{0x11110221, 0x00000011, 0}}, // version 3, 16 registers
    {{0x11110222, 0x00000011, 0}}, // ... 32 registers
    {{0x11110222, 0x00011111, 0}}, // ... with Advanced SIMD
    {{0x11110221, 0x01000011, 0}}, // version 3 with half precision
    {{0x11110222, 0x01000011, 0}},
    {{0x11110222, 0x01111111, 0}},
    {{0x11110021, 0x00000011, 0}}, // single precision only
    {{0x11110022, 0x00000011, 0}},
    {{0x11110021, 0x01000011, 0}},
    {{0x00000002, 0x00011111, 0}}, // Advanced SIMD only
    {{0x11110221, 0x11000011, 0}}, // version 4
    {{0x11110222, 0x11000011, 0}},
    {{0x11110222, 0x11111111, 0}},
    {{0x11110021, 0x11000011, 0}},
    {{0x11110022, 0x11000011, 0}},
    {{0x11110022, 0x11111111, 0}},
    {{0x10110021, 0x11000011, 0x00000040}},
    {{0x10110221, 0x12000011, 0x00000040}},
    {{0x10110222, 0x13211111, 0x00000043}, {{8, 1, 1}, {17, 2, 1}}},
    {{0x10110222, 0x12000011, 0x00000040}},
    {{0x10110022, 0x12111111, 0x00000043}},
    {{0x10110222, 0x12111111, 0x00000043}}, // version 8
    {{0x10110221, 0x12111111, 0x00000043}},
    {{0x10110222, 0x12111111, 0x00000043}},
    {{0x10110222, 0x13200011, 0x00000040}}, // half-precision arithmetic
    {{0x10110222, 0x13211111, 0x00000043}},
    {{0x10110222, 0x12111111, 0x00000043}, {{7, 7, 1}, {8, 0, 1}, {22, 3, 1}, {22, 4, 1}}},
    {{0x10110222, 0x13211111, 0x00000043}, {{7, 7, 1}, {8, 0, 1}, {22, 3, 1}, {22, 4, 1}}},
};

// What architectures can have besides, by the numbers that addExtension() takes.
constexpr Digit extensions[CodecContext::extensionCount][5] = {
    {},
    {{0, 3, 1}, {5, 7, 1}}, // Kestrix
    {{1, 1, 2}, {6, 3, 1}}, // security
    {{0, 2, 1}, {3, 7, 1}}, // byte codes
    {{4, 1, 4}}, // PLDW
    {{1, 3, 1}}, // virtualization
    {{2, 6, 1}}, // division in T32
    {{2, 6, 2}}, // division in A32 too
    {{15, 5, 1}}, // division by coprocessor 6
    {{14, 3, 1}}, // XScale
    {{14, 3, 2}}, // iWMMXt
    {{14, 3, 3}}, // iWMMXt2
    {{12, 7, 1}}, // fused multiplication and addition
    {{16, 6, 3}}, // VMSA
    {{16, 7, 3}}, // PMSA
    {{16, 7, 4}}, // PMSA 8
    {{17, 2, 1}}, // cryptography
    {{20, 5, 2}}, // atomics of A64
    {{3, 3, 2}, {4, 4, 3}, {4, 5, 2}, {5, 0, 1}, {5, 1, 3}}, // DSP of the M profile
    {{0, 7, 1}}, // RAS
    {{8, 1, 1}, {21, 3, 1}}, // dot product
};

constexpr struct {
    std::uint8_t number;
    std::string_view rules[3];
} featureRules[] = {
#define FEATURE(number, name, a32, t32, a64) {number, {a32, t32, a64}},
#include "Codec/Features.inc"
#undef FEATURE
};

unsigned takeNumber(std::string_view &text)
{
    unsigned value = 0;
    for (; !text.empty() && text[0] >= '0' && text[0] <= '9'; text.remove_prefix(1))
        value = value * 10 + (text[0] - '0');
    return value;
}

bool termHolds(std::string_view term, const Words &words, const std::bitset<featureLimit> &features)
{
    if (term == "1")
        return true;
    const bool isNegated = term[0] == '!';
    term.remove_prefix(isNegated);
    const bool isFeature = term[0] == 'f';
    term.remove_prefix(1);
    const unsigned number = takeNumber(term);
    if (isFeature)
        return features[number] != isNegated;
    term.remove_prefix(1);
    const unsigned digit = words[number] >> takeNumber(term) * 4 & 15;
    const bool orMore = term[0] == '>';
    term.remove_prefix(1 + orMore);
    const unsigned value = takeNumber(term);
    return orMore ? digit >= value : digit == value;
}

bool ruleHolds(std::string_view rule, const Words &words, const std::bitset<featureLimit> &features)
{
    bool holds = !rule.empty();
    while (!rule.empty()) {
        const std::string_view term = rule.substr(0, rule.find(' '));
        rule.remove_prefix(std::min(rule.size(), term.size() + 1));
        if (term != "|")
            holds = holds && termHolds(term, words, features);
        else if (holds)
            return true;
        else
            holds = true;
    }
    return holds;
}

} // namespace

CodecContext::CodecContext(unsigned variant, unsigned subVariant)
    : variant(variant)
    , subVariant(subVariant)
    , idWords(variantWords(variant))
{
    const auto &configuration = subVariants[subVariant < subVariantCount ? subVariant : 0];
    Words words{};
    std::copy(std::begin(configuration.registers), std::end(configuration.registers), words.begin() + 11);
    merge(withDigits(words,
                     {configuration.more[0], configuration.more[1], configuration.more[2], configuration.more[3]}));
    // The M profile doesn't have the short vectors of old floating-point units.
    if (profile() == 3)
        idWords[11] &= ~0x0f000000u;
}

void CodecContext::addExtension(unsigned extension)
{
    if (extension >= extensionCount)
        return;
    const auto &digits = extensions[extension];
    merge(withDigits({}, {digits[0], digits[1], digits[2], digits[3], digits[4]}));
}

// Of each pair of digits, keeps the larger one, so that an extension takes nothing away.
void CodecContext::merge(const Words &words)
{
    for (std::size_t word = 0; word < words.size(); word++)
        for (unsigned shift = 0; shift < 32; shift += 4)
            if ((words[word] >> shift & 15) > (idWords[word] >> shift & 15))
                idWords[word] = (idWords[word] & ~(15u << shift)) | (words[word] & 15u << shift);
}

unsigned CodecContext::profile() const
{
    switch (variant) {
    case 11:
    case 24:
        return 2;
    case 12:
    case 13:
    case 14:
    case 18:
    case 19:
    case 20:
        return 3;
    case 15:
    case 25:
        return 4;
    default:
        return variant == 10 || (variant >= 21 && variant <= 23) || (variant >= 26 && variant <= 34);
    }
}

bool CodecContext::selectIsa(IsaMode wanted)
{
    constexpr struct {
        IsaMode mode;
        std::uint8_t word, digit;
    } states[] = {
        {IsaMode::A32, 0, 0},      {IsaMode::T32, 0, 1},     {IsaMode::A64, 15, 7},
        {IsaMode::ByteCode, 0, 2}, {IsaMode::Kestrix, 0, 3},
    };
    const auto exists = [this](const auto &state) { return (idWords[state.word] >> state.digit * 4 & 15) != 0; };
    IsaMode chosen = IsaMode::None;
    if (wanted == IsaMode::None) {
        for (unsigned index = 0; index < 3 && chosen == IsaMode::None; index++)
            if (exists(states[index]))
                chosen = states[index].mode;
    } else {
        for (const auto &state : states)
            if (state.mode == wanted && exists(state))
                chosen = wanted;
        if (chosen == IsaMode::None)
            return false;
    }

    mode = chosen;
    features.reset();
    itState = 0;
    if (mode == IsaMode::None)
        return false;
    features.set(static_cast<unsigned>(mode) - 1);
    if (mode == IsaMode::ByteCode)
        return true;
    const unsigned column = mode == IsaMode::A32 ? 0 : mode == IsaMode::A64 && variant != 17 ? 2 : 1;
    // Rules can refer to features with higher numbers, whose rules can do the same: after three rounds, all are settled.
    for (int round = 0; round < 3; round++)
        for (const auto &row : featureRules)
            features.set(row.number, ruleHolds(row.rules[column], idWords, features));
    if (mode == IsaMode::A64 && variant == 17)
        features.set(hasA64Level1);
    return true;
}

bool CodecContext::canAccessFloatSystemRegister(unsigned number, bool forRead) const
{
    if (!subVariant || (number >= 2 && number <= 4))
        return false;
    if (variant == 12 || variant == 16 || variant == 18 || variant == 20)
        return number == 1;
    switch (number) {
    case 0:
    case 1:
    case 8:
        return true;
    case 5:
        return forRead && idWords[13];
    case 6:
    case 7:
        return forRead && variant >= 7 && variant != 13 && variant != 14;
    default:
        return subVariant <= 21;
    }
}

} // namespace Icodec
