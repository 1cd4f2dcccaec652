#pragma once

#include <concepts>
#include <cstdint>
#include <map>
#include <stdexcept>
#include <string>
#include <variant>
#include <vector>

namespace kq {

// A JSON value. Asking it for what it isn't, or for a number that doesn't fit, throws; the message says why.
class JSONValue {
public:
    using Object = std::map<std::string, JSONValue>;
    using Array = std::vector<JSONValue>;

    enum Kind : std::uint32_t { String, NonNegativeInteger, NegativeInteger, FloatingPoint, ObjectKind, ArrayKind, True, False, Null };

    class SerializationException : public std::runtime_error {
        using runtime_error::runtime_error;
    };
    class WrongType : public SerializationException {
    public:
        WrongType(Kind requested, Kind held);
        const Kind requested, held; // requested: True also stands for False, and NonNegativeInteger for any integer
    };
    // There is no such member or element.
    class OutOfRange : public SerializationException {
        using SerializationException::SerializationException;
    };
    // The number is too large, or too small, for the integer type.
    class Overflow : public SerializationException {
        using SerializationException::SerializationException;
    };
    class Underflow : public SerializationException {
        using SerializationException::SerializationException;
    };

    JSONValue() = default; // null
    JSONValue(std::string text) : value(std::move(text)) {}
    JSONValue(const char *text) : value(std::string(text)) {}
    template<std::same_as<bool> T>
    JSONValue(T truth) : value(truth) {}
    template<std::integral T> requires(!std::same_as<T, bool>)
    JSONValue(T number)
    {
        if (number < 0)
            value = static_cast<std::int64_t>(number);
        else
            value = static_cast<std::uint64_t>(number);
    }
    // A whole number that fits 64 bits becomes an integer.
    JSONValue(double number);

    // The elements are null.
    static JSONValue makeArray(std::size_t count = 0);
    static JSONValue makeObject();

    Kind kind() const;
    // The name that messages use.
    static const char *kindName(Kind kind);

    const std::string &asString() const;
    bool asBool() const;
    // Throws if an integer can't be converted exactly.
    double asDouble() const;
    // Converts to an integer type of 8 to 64 bits. Throws if the number doesn't fit.
    template<std::integral T>
    T asInteger() const
    {
        if constexpr (std::is_signed_v<T>)
            return static_cast<T>(signedWithin(sizeof(T)));
        else
            return static_cast<T>(unsignedWithin(sizeof(T)));
    }

    // Members in the order of their keys.
    const Object &members() const;
    bool hasKey(const std::string &key) const { return members().contains(key); }
    const JSONValue &get(const std::string &key) const;
    // Adds a null member when there is none. A null value doesn't become an object by this.
    JSONValue &operator[](const std::string &key);
    // False, with the member unchanged, when there is one.
    bool insert(const std::string &key, JSONValue member);

    const Array &elements() const;
    const JSONValue &at(std::size_t index) const;
    // Returns the element. The reference is valid until the next one is added.
    JSONValue &pushBack(JSONValue element);

private:
    template<class T>
    const T &as(Kind requested) const;
    std::uint64_t unsignedWithin(std::size_t bytes) const;
    std::int64_t signedWithin(std::size_t bytes) const;

    std::variant<std::monostate, std::string, std::uint64_t, std::int64_t, double, Object, Array, bool> value;
};

} // namespace kq
