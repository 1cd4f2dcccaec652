#include "Framework/JSONObjectChecker.h"

#include <limits>

namespace kq {

void JSONObjectChecker::report(const std::string &key, const std::string &description, const std::string &message)
{
    errors += "error related to key \"" + key + '"' + (description.empty() ? "" : " (" + description + ")") + ": " + message + '\n';
    isWrong = true;
}

const JSONValue *JSONObjectChecker::find(const char *key)
{
    if (value.kind() != JSONValue::ObjectKind || !value.hasKey(key))
        return nullptr;
    known.insert(key);
    return &value.get(key);
}

template <class Number>
bool JSONObjectChecker::readNumber(const JSONValue &member, const char *key, const char *description, Number &result)
{
    try {
        result = member.asInteger<Number>();
        return true;
    } catch (const JSONValue::WrongType &error) {
        report(key, description,
               std::string("expected type ") + JSONValue::kindName(error.requested) + " but actual type is " + JSONValue::kindName(error.held));
    } catch (const JSONValue::SerializationException &) {
        report(key, description, "expected value in the range 0.." + std::to_string(std::numeric_limits<Number>::max()));
    }
    return false;
}

void JSONObjectChecker::readRequired(const char *key, const char *description, std::uint32_t &result, std::uint32_t first, std::uint32_t last)
{
    const JSONValue *const member = find(key);
    if (!member && value.kind() == JSONValue::ObjectKind)
        report(key, description, "required key missing");
    if (member && readNumber(*member, key, description, result) && (result < first || result > last))
        report(key, description, "value outside of expected range " + std::to_string(first) + ".." + std::to_string(last));
}

void JSONObjectChecker::readOptional(const char *key, const char *description, std::uint64_t &result, std::uint64_t otherwise, std::uint64_t mask,
                                     const char *maskMessage)
{
    result = otherwise;
    const JSONValue *const member = find(key);
    if (member && readNumber(*member, key, description, result) && result & ~mask)
        report(key, description, maskMessage);
}

bool JSONObjectChecker::finish()
{
    if (value.kind() != JSONValue::ObjectKind) {
        errors += "error: " + name + ": expected type object but actual type is " + JSONValue::kindName(value.kind()) + '\n';
        return false;
    }
    for (const auto &[key, member] : value.members())
        if (!known.contains(key))
            report(key, "unexpected key", "");
    return !isWrong;
}

} // namespace kq
