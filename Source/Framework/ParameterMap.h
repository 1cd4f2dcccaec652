#pragma once

#include <concepts>
#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>

namespace kq {

// A component's parameters as the host or its parent gave them, name to text. The parameters of a child carry the
// child's name and a full stop before their own.
class ParameterMap {
public:
    using Entries = std::map<std::string, std::string>;

    ParameterMap() = default;
    ParameterMap(std::initializer_list<Entries::value_type> entries) : entries(entries) {}

    bool contains(const std::string &name) const { return entries.contains(name); }
    // An empty text if the parameter is missing
    const std::string &valueOrEmpty(const std::string &name) const;

    // These have no defaults: models get all parameters that their tables define, with the defaults from there. A missing parameter can
    // only be a misspelt name, for which these throw std::logic_error. Numbers are decimal, octal or hexadecimal; "true" is 1, text without
    // digits 0.
    const std::string &getString(const std::string &name) const;
    std::uint32_t getUint32(const std::string &name) const; // the low 32 bits
    std::uint32_t getUlong(const std::string &name) const;  // at most 4294967295
    std::int64_t getInt64(const std::string &name) const;
    std::uint64_t getUint64(const std::string &name) const;
    // False only for "false", "0" and an empty text.
    bool getBool(const std::string &name) const;
    // For parameters that only some models have; false for the others
    bool isOn(const std::string &name) const { return contains(name) && getBool(name); }
    template<std::unsigned_integral Number = std::uint64_t>
    Number findNumber(const std::string &name, Number otherwise = 0) const
    {
        return contains(name) ? static_cast<Number>(getUint64(name)) : otherwise;
    }

    // Replace a present value.
    void set(const std::string &name, const std::string &value) { entries[name] = value; }
    void set(const std::string &name, const char *value) { entries[name] = std::string(value); }
    template<std::integral Value>
    void set(const std::string &name, Value value) { entries[name] = std::to_string(value); }
    void erase(const std::string &name) { entries.erase(name); }
    void merge(const ParameterMap &source);

    // Whether the host has set a parameter, and whether its value differs from the default. Only known if noteChoice() was called for it.
    bool isGiven(const std::string &name) const { return given.contains(name); }
    bool isUnusual(const std::string &name) const { return isGiven(name) && given.at(name); }
    void noteChoice(const std::string &name, bool isUnusual) { given[name] = isUnusual; }

    // A child's parameters, under the names that they have inside it.
    ParameterMap subset(const std::string &child) const;
    void setChildParameters(const std::string &child, const ParameterMap &source);

    // Copies a parameter that has another name in the source. Reading it here counts as reading it there.
    void setFrom(const std::string &name, const ParameterMap &source, const std::string &sourceName);

    // The names that are read from now on, here and in copies and subsets that are made later.
    std::shared_ptr<const std::set<std::string>> noteReads();

    Entries::const_iterator begin() const { return entries.begin(); }
    Entries::const_iterator end() const { return entries.end(); }
    std::size_t size() const { return entries.size(); }

private:
    struct Reads {
        std::set<std::string> names;
        std::map<std::string, std::string> sourceNames; // the original names of parameters that setFrom() has copied
    };

    const std::string *find(const std::string &name) const;

    Entries entries;
    std::map<std::string, bool> given; // and whether it is unusual
    std::shared_ptr<Reads> reads; // null unless noteReads() was called
    std::string path;             // of this subset in the map whose reads are noted
};

} // namespace kq
