#pragma once

#include "Framework/JSONValue.h"

#include <cstdint>
#include <set>
#include <string>

namespace kq {

// Reads the numbers of a JSON object that a user has written, and collects everything that is wrong with it as lines of
// text. The value and the text outlive the checker.
class JSONObjectChecker {
public:
    // The name says in messages what the object is for.
    JSONObjectChecker(std::string name, const JSONValue &value, std::string &errors) : name(std::move(name)), value(value), errors(errors) {}

    void readRequired(const char *key, const char *description, std::uint32_t &result, std::uint32_t first, std::uint32_t last);
    // Bits outside the mask are an error with its own message.
    void readOptional(const char *key, const char *description, std::uint64_t &result, std::uint64_t otherwise, std::uint64_t mask = ~std::uint64_t{0},
                      const char *maskMessage = "");
    // To be called after all members were read. False if anything was wrong, or the object has other members.
    bool finish();

private:
    // Null if there is no such member. finish() reports a value that isn't an object.
    const JSONValue *find(const char *key);
    template <class Number>
    bool readNumber(const JSONValue &member, const char *key, const char *description, Number &result);
    void report(const std::string &key, const std::string &description, const std::string &message);

    const std::string name;
    const JSONValue &value;
    std::string &errors;
    std::set<std::string> known;
    bool isWrong = false;
};

} // namespace kq
