#include "Debug/Nuvio/NuvioValue.h"

#include "Debug/Nuvio/NuvioError.h"

#include <algorithm>
#include <bit>
#include <cinttypes>
#include <cstdio>
#include <cstring>
#include <utility>

namespace nuvio::r0master {

namespace {

constexpr std::uint64_t payload = ~std::uint64_t{0} >> 4; // bits of a word below the four that tell its kind
// What the uppermost bits of a first word mean
constexpr std::uint64_t negativeNumber = 1ull << 60, shortText = 2ull << 60, wordArray = 8ull << 60, array = 10ull << 60, object = 11ull << 60,
                        unsignedNumber = 0xC0ull << 56, signedNumber = 0xC1ull << 56, floatingPoint = 0xCAull << 56, longText = 0xCCull << 56,
                        null = 0xCDull << 56, isFalse = 0xCEull << 56, isTrue = 0xCFull << 56;

template <class T>
const T &require(const T *value, const char *message)
{
    if (!value)
        throw NuvioErrorException(E_type_mismatch, message);
    return *value;
}

void appendText(NuvioValue::Words &words, const std::string &text)
{
    // The seventh character of a short text is in the byte that tells the kinds of other values, and must not look like one of these.
    const std::size_t length = text.size();
    const bool isShort = length < 7 || (length < 256 && text[6] >= ' ');
    const std::size_t first = words.size(), offset = isShort ? 1 : 8;
    words.resize(first + (length + offset + 7) / 8);
    words[first] = isShort ? shortText | length : longText | length;
    std::memcpy(reinterpret_cast<char *>(&words[first]) + offset, text.data(), length);
}

// Arrays and objects begin with their size in words and the number of their elements.
template <class Elements, class Append>
void appendContainer(NuvioValue::Words &words, std::uint64_t kind, const Elements &elements, const Append &append)
{
    const std::size_t first = words.size();
    words.insert(words.end(), {0, elements.size()});
    for (const auto &element : elements)
        append(element);
    words[first] = kind | (words.size() - first);
}

}

// --- Access

const NuvioValue *NuvioValue::find(std::string_view member) const
{
    const auto *members = std::get_if<Object>(&content);
    if (!members)
        return nullptr;
    const auto found = std::ranges::find(*members, member, &Member::name);
    return found == members->end() ? nullptr : &found->value;
}

template <>
std::uint64_t NuvioValue::as() const
{
    constexpr double limit = 18446744073709551616.0;
    if (const auto *value = std::get_if<bool>(&content))
        return *value;
    if (const auto *value = std::get_if<std::int64_t>(&content))
        return static_cast<std::uint64_t>(require(*value >= 0 ? value : nullptr, "Cannot convert negative number to NumberU64."));
    if (const auto *value = std::get_if<double>(&content))
        return static_cast<std::uint64_t>(
            require(*value >= 0 && *value < limit ? value : nullptr, "Double out of range when converting to NumberU64."));
    return require(std::get_if<std::uint64_t>(&content), "Cannot convert non-numeric type to Number.");
}

template <>
double NuvioValue::as() const
{
    const auto *value = std::get_if<double>(&content);
    return value ? *value : static_cast<double>(as<std::uint64_t>());
}

template <>
std::int64_t NuvioValue::as() const
{
    const auto *value = std::get_if<std::int64_t>(&content);
    return value ? *value : static_cast<std::int64_t>(as<std::uint64_t>());
}

template <>
bool NuvioValue::as() const
{
    if (const auto *value = std::get_if<bool>(&content))
        return *value;
    const bool isInteger = std::holds_alternative<std::uint64_t>(content) || std::holds_alternative<std::int64_t>(content);
    const std::int64_t number = isInteger ? as<std::int64_t>() : -1;
    return require(number == 0 || number == 1 ? &number : nullptr, "Cannot convert value to bool.");
}

template <>
std::string NuvioValue::as() const
{
    return require(std::get_if<std::string>(&content), "Value is not a string.");
}

template <>
NuvioValue::Array NuvioValue::as() const
{
    if (const auto *words = std::get_if<Words>(&content))
        return {words->begin(), words->end()};
    return require(std::get_if<Array>(&content), "Expected array.");
}

template <>
NuvioValue::Words NuvioValue::as() const
{
    if (const auto *words = std::get_if<Words>(&content))
        return *words;
    Words words;
    for (const NuvioValue &element : as<Array>())
        words.push_back(element.as<std::uint64_t>());
    return words;
}

template <>
NuvioValue::Texts NuvioValue::as() const
{
    Texts texts;
    for (const NuvioValue &element : as<Array>())
        texts.push_back(element.as<std::string>());
    return texts;
}

template <>
NuvioValue::Object NuvioValue::as() const
{
    return require(std::get_if<Object>(&content), "Expected object.");
}

template <>
NuvioValue NuvioValue::as() const
{
    return *this;
}

static std::string join(char begin, const auto &elements, char end, const auto &print)
{
    std::string text(1, begin);
    for (const auto &element : elements)
        text += (text.size() > 1 ? ", " : "") + print(element);
    return text + end;
}

std::string NuvioValue::toText() const
{
    struct Print {
        std::string operator()(std::monostate) const { return "null"; }
        std::string operator()(bool value) const { return value ? "true" : "false"; }
        std::string operator()(std::uint64_t value) const
        {
            char text[24];
            std::snprintf(text, sizeof text, value < 10 ? "%" PRIu64 : "0x%" PRIx64, value);
            return text;
        }
        std::string operator()(std::int64_t value) const { return value < 0 ? std::to_string(value) : (*this)(static_cast<std::uint64_t>(value)); }
        std::string operator()(double value) const { return std::to_string(value); }
        std::string operator()(const std::string &text) const
        {
            std::string quoted = "\"";
            for (const char character : text)
                quoted += character == '"' || character == '\\' ? std::string{'\\', character} : std::string(1, character);
            return quoted + '"';
        }
        std::string operator()(const Words &words) const { return join('[', words, ']', *this); }
        std::string operator()(const Message &message) const { return (*this)(message.words); }
        std::string operator()(const Array &elements) const { return join('[', elements, ']', [](const NuvioValue &element) { return element.toText(); }); }
        std::string operator()(const Object &members) const
        {
            return join('{', members, '}', [this](const Member &member) { return (*this)(member.name) + ": " + member.value.toText(); });
        }
    };
    return std::visit(Print(), content);
}

// --- Words

void NuvioValue::appendTo(Words &words) const
{
    struct Append {
        Words &words;

        void operator()(std::monostate) const { words.push_back(null); }
        void operator()(bool value) const { words.push_back(value ? isTrue : isFalse); }
        void operator()(std::uint64_t value) const
        {
            if (value > payload && value < ~payload)
                words.push_back(unsignedNumber);
            words.push_back(value);
        }
        void operator()(std::int64_t value) const
        {
            const auto word = static_cast<std::uint64_t>(value);
            if (value >= 0 && word <= payload)
                words.push_back(word);
            else if (value < 0 && word >= ~payload)
                words.push_back(negativeNumber | (word & payload));
            else
                words.insert(words.end(), {signedNumber, word});
        }
        void operator()(double value) const { words.insert(words.end(), {floatingPoint, std::bit_cast<std::uint64_t>(value)}); }
        void operator()(const std::string &text) const { appendText(words, text); }
        void operator()(const Words &value) const
        {
            words.push_back(wordArray | value.size());
            words.insert(words.end(), value.begin(), value.end());
        }
        void operator()(const Message &message) const { words.insert(words.end(), message.words.begin(), message.words.end()); }
        void operator()(const Array &elements) const
        {
            appendContainer(words, array, elements, [this](const NuvioValue &element) { element.appendTo(words); });
        }
        void operator()(const Object &members) const
        {
            appendContainer(words, object, members, [this](const Member &member) {
                appendText(words, member.name);
                member.value.appendTo(words);
            });
        }
    };
    std::visit(Append{words}, content);
}

NuvioValue NuvioValue::read(const std::uint64_t *&position, const std::uint64_t *end, unsigned depth)
{
    constexpr unsigned deepest = 100; // untrusted messages could have any depth
    if (depth > deepest)
        throw NuvioErrorException(E_u64json_encoding_error, "Values are nested too deeply.");
    const auto take = [&](std::uint64_t count) {
        if (count > static_cast<std::uint64_t>(end - position))
            throw NuvioErrorException(E_u64json_encoding_error, "Out of data.");
        return std::exchange(position, position + count);
    };
    const std::uint64_t *start = take(1);
    const std::uint64_t first = *start;
    const auto readElements = [&](const auto &readElement) {
        const std::uint64_t size = first & payload;
        const std::uint64_t count = *take(1);
        if (size < 2 || size > static_cast<std::uint64_t>(end - start))
            throw NuvioErrorException(E_u64json_encoding_error, "Malformatted container.");
        const std::uint64_t *last = start + size;
        for (std::uint64_t i = 0; i < count; ++i)
            readElement(last);
        position = last;
    };

    switch (first >> 60) {
    case 0:
    case 15:
        return first;
    case 1:
        return static_cast<std::int64_t>(first | ~payload);
    case 8: {
        const std::uint64_t count = first & payload;
        const std::uint64_t *words = take(count);
        return Words(words, words + count);
    }
    case 10: {
        Array elements;
        readElements([&](const std::uint64_t *last) { elements.push_back(read(position, last, depth + 1)); });
        return elements;
    }
    case 11: {
        Object members;
        readElements([&](const std::uint64_t *last) {
            std::string name = read(position, last, depth + 1).as<std::string>();
            members.push_back({std::move(name), read(position, last, depth + 1)});
        });
        return members;
    }
    case 14: {
        const std::uint64_t size = first & 0xFFFFFFFFFFFF;
        if (size == 0)
            throw NuvioErrorException(E_u64json_encoding_error, "Malformatted message.");
        take(size - 1);
        return Message{{start, start + size}};
    }
    case 12:
        break;
    case 9:
    case 13:
        throw NuvioErrorException(E_u64json_encoding_error, "Invalid kind of value.");
    default: {
        const std::uint64_t length = first & 0xFF;
        take(length / 8);
        return std::string(reinterpret_cast<const char *>(start) + 1, length);
    }
    }

    switch (first & 0xFFull << 56) {
    case unsignedNumber:
        return *take(1);
    case signedNumber:
        return static_cast<std::int64_t>(*take(1));
    case floatingPoint:
        return std::bit_cast<double>(*take(1));
    case longText: {
        const std::uint64_t length = first & ~std::uint64_t{0} >> 8;
        return std::string(reinterpret_cast<const char *>(take((length + 7) / 8)), length);
    }
    case null:
        return {};
    case isFalse:
        return false;
    case isTrue:
        return true;
    default:
        throw NuvioErrorException(E_u64json_encoding_error, "Invalid kind of value.");
    }
}

}
