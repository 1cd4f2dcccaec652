#pragma once

#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>
#include <variant>
#include <vector>

namespace nuvio::r0master {

// A value in the messages of the debug interface: JSON, with 64-bit integers.
//
// Values travel as U64-JSON, in 64-bit words. The first word of each tells its kind and how many words it has.
class NuvioValue {
public:
    using Words = std::vector<std::uint64_t>; // an array of numbers, or bytes that are packed into them
    using Array = std::vector<NuvioValue>;
    using Texts = std::vector<std::string>;
    struct Member;
    using Object = std::vector<Member>;       // in the order in which members were added
    struct Message { // a value that is still encoded, as it was received
        Words words;
    };

    NuvioValue() = default; // null
    template <std::integral T>
    NuvioValue(T value)
    {
        if constexpr (std::same_as<T, bool>)
            content = value;
        else if constexpr (std::is_signed_v<T>)
            content = std::int64_t{value};
        else
            content = std::uint64_t{value};
    }
    NuvioValue(double value) : content(value) {}
    NuvioValue(std::string value) : content(std::move(value)) {}
    NuvioValue(const char *value) : content(std::string(value)) {}
    NuvioValue(Words value) : content(std::move(value)) {}
    NuvioValue(Array value) : content(std::move(value)) {}
    NuvioValue(Object value);
    NuvioValue(Message value) : content(std::move(value)) {}

    bool isNull() const { return content.index() == 0; }
    // Returns the value as a T: uint64_t, int64_t, double, bool, std::string, Words, Texts, Array, Object or NuvioValue. Numbers and truth
    // values are converted where they fit; int64_t takes any integer, by its lowest 64 bits, and bool takes 0 and 1. Otherwise throws
    // E_type_mismatch.
    template <class T>
    T as() const;
    // JSON for messages to people, with hexadecimal numbers.
    std::string toText() const;
    // The member's value; null if there is none, or if this isn't an object.
    const NuvioValue *find(std::string_view member) const;

    void appendTo(Words &words) const;
    // Reads a value and moves the position to the next one. Throws E_u64json_encoding_error.
    static NuvioValue read(const std::uint64_t *&position, const std::uint64_t *end) { return read(position, end, 0); }

private:
    static NuvioValue read(const std::uint64_t *&position, const std::uint64_t *end, unsigned depth);

    std::variant<std::monostate, bool, std::uint64_t, std::int64_t, double, std::string, Words, Array, Object, Message> content;
};

struct NuvioValue::Member {
    std::string name;
    NuvioValue value;
};

inline NuvioValue::NuvioValue(Object value) : content(std::move(value)) {}

}
