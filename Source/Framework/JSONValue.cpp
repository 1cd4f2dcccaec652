#include "Framework/JSONValue.h"

#include <cmath>

namespace kq {

JSONValue::WrongType::WrongType(Kind requested, Kind held)
    : SerializationException(std::string("tried to access value of type ") + kindName(held) + " as " + kindName(requested)),
      requested(requested), held(held)
{
}

JSONValue::JSONValue(double number)
{
    constexpr double twoTo63 = 9223372036854775808.0;
    if (number != std::floor(number) || number >= 2 * twoTo63 || number < -twoTo63)
        value = number;
    else if (number < 0)
        value = static_cast<std::int64_t>(number);
    else
        value = static_cast<std::uint64_t>(number);
}

JSONValue JSONValue::makeArray(std::size_t count)
{
    JSONValue array;
    array.value = Array(count);
    return array;
}

JSONValue JSONValue::makeObject()
{
    JSONValue object;
    object.value = Object();
    return object;
}

JSONValue::Kind JSONValue::kind() const
{
    if (const bool *truth = std::get_if<bool>(&value))
        return *truth ? True : False;
    static constexpr Kind kinds[] = {Null, String, NonNegativeInteger, NegativeInteger, FloatingPoint, ObjectKind, ArrayKind};
    return kinds[value.index()];
}

const char *JSONValue::kindName(Kind kind)
{
    static constexpr const char *names[] = {"string", "integer", "integer", "floating point", "object", "array", "true", "false", "null"};
    return kind <= Null ? names[kind] : "invalid";
}

template<class T>
const T &JSONValue::as(Kind requested) const
{
    if (const T *held = std::get_if<T>(&value))
        return *held;
    throw WrongType(requested, kind());
}

const std::string &JSONValue::asString() const { return as<std::string>(String); }
bool JSONValue::asBool() const { return as<bool>(True); }
const JSONValue::Object &JSONValue::members() const { return as<Object>(ObjectKind); }
const JSONValue::Array &JSONValue::elements() const { return as<Array>(ArrayKind); }

// Refuses integers that a double can't represent exactly.
double JSONValue::asDouble() const
{
    // The largest integers round up to 2^64, which can't be converted back.
    constexpr double twoTo63 = 9223372036854775808.0;
    if (auto *number = std::get_if<std::uint64_t>(&value)) {
        const double converted = static_cast<double>(*number);
        if (converted < 2 * twoTo63 && static_cast<std::uint64_t>(converted) == *number)
            return converted;
    } else if (auto *negative = std::get_if<std::int64_t>(&value)) {
        const double converted = static_cast<double>(*negative);
        if (static_cast<std::int64_t>(converted) == *negative)
            return converted;
    }
    return as<double>(FloatingPoint);
}

static std::string typeName(const char *prefix, std::size_t bytes)
{
    return prefix + std::to_string(bytes * 8);
}

std::uint64_t JSONValue::unsignedWithin(std::size_t bytes) const
{
    if (auto *negative = std::get_if<std::int64_t>(&value))
        throw Underflow("Value " + std::to_string(*negative) + " is too small for " + typeName("uint", bytes));
    const std::uint64_t number = as<std::uint64_t>(NonNegativeInteger);
    if (number > UINT64_MAX >> (64 - bytes * 8))
        throw Overflow("Value " + std::to_string(number) + " is too large for " + typeName("uint", bytes));
    return number;
}

std::int64_t JSONValue::signedWithin(std::size_t bytes) const
{
    const std::int64_t maximum = INT64_MAX >> (64 - bytes * 8);
    if (auto *negative = std::get_if<std::int64_t>(&value)) {
        if (*negative < -maximum - 1)
            throw Underflow("Value " + std::to_string(*negative) + " is too small for " + typeName("int", bytes));
        return *negative;
    }
    const std::uint64_t number = as<std::uint64_t>(NonNegativeInteger);
    if (number > static_cast<std::uint64_t>(maximum))
        throw Overflow("Value " + std::to_string(number) + " is too large for " + typeName("int", bytes));
    return static_cast<std::int64_t>(number);
}

const JSONValue &JSONValue::get(const std::string &key) const
{
    auto found = members().find(key);
    if (found == members().end())
        throw OutOfRange("JSON object has no key \"" + key + "\"");
    return found->second;
}

JSONValue &JSONValue::operator[](const std::string &key)
{
    return const_cast<Object &>(members())[key];
}

bool JSONValue::insert(const std::string &key, JSONValue member)
{
    return const_cast<Object &>(members()).try_emplace(key, std::move(member)).second;
}

const JSONValue &JSONValue::at(std::size_t index) const
{
    const Array &array = elements();
    if (index >= array.size())
        throw OutOfRange("JSON array index out of range (index " + std::to_string(index) + " but array size " + std::to_string(array.size()) + ")");
    return array[index];
}

JSONValue &JSONValue::pushBack(JSONValue element)
{
    return const_cast<Array &>(elements()).emplace_back(std::move(element));
}

} // namespace kq
