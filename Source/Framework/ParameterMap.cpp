#include "Framework/ParameterMap.h"

#include <cstdlib>
#include <stdexcept>
#include <strings.h>

namespace kq {

namespace {

bool isWord(const std::string &text, const char *word)
{
    return strcasecmp(text.c_str(), word) == 0;
}

} // namespace

const std::string *ParameterMap::find(const std::string &name) const
{
    if (reads) {
        std::string original = path + name;
        // If maps have taken a parameter from each other, its names form a cycle, and all of them count as read.
        std::set<std::string> followed;
        for (auto source = reads->sourceNames.find(original); source != reads->sourceNames.end() && followed.insert(original).second;)
            source = reads->sourceNames.find(original = source->second);
        reads->names.insert(original);
        if (followed.contains(original))
            reads->names.merge(followed);
    }
    auto found = entries.find(name);
    return found == entries.end() ? nullptr : &found->second;
}

const std::string &ParameterMap::valueOrEmpty(const std::string &name) const
{
    static const std::string empty;
    const auto *text = find(name);
    return text ? *text : empty;
}

const std::string &ParameterMap::getString(const std::string &name) const
{
    const auto *text = find(name);
    if (!text)
        throw std::logic_error("no table has the parameter '" + path + name + "'");
    return *text;
}

std::uint64_t ParameterMap::getUint64(const std::string &name) const
{
    const std::string &text = getString(name);
    return isWord(text, "true") ? 1 : std::strtoull(text.c_str(), nullptr, 0);
}

std::uint32_t ParameterMap::getUint32(const std::string &name) const
{
    return static_cast<std::uint32_t>(getUint64(name));
}

std::uint32_t ParameterMap::getUlong(const std::string &name) const
{
    const std::uint64_t value = getUint64(name);
    const bool fits = value <= UINT32_MAX || -value <= UINT32_MAX; // of negative numbers, the low 32 bits count; larger numbers are limited
    return fits ? value : UINT32_MAX;
}

std::int64_t ParameterMap::getInt64(const std::string &name) const
{
    const std::string &text = getString(name);
    return isWord(text, "true") ? 1 : std::strtoll(text.c_str(), nullptr, 0);
}

bool ParameterMap::getBool(const std::string &name) const
{
    const std::string &text = getString(name);
    return !text.empty() && text != "0" && !isWord(text, "false");
}

void ParameterMap::merge(const ParameterMap &source)
{
    for (const auto &[name, value] : source)
        entries[name] = value;
    for (const auto &[name, isUnusual] : source.given)
        noteChoice(name, isUnusual);
}

ParameterMap ParameterMap::subset(const std::string &child) const
{
    ParameterMap result;
    const std::string prefix = child + ".";
    result.reads = reads;
    result.path = path + prefix;
    if (!child.empty())
        for (auto entry = entries.lower_bound(prefix); entry != entries.end() && entry->first.starts_with(prefix); ++entry)
            result.set(entry->first.substr(prefix.size()), entry->second);
    if (!child.empty())
        for (auto choice = given.lower_bound(prefix); choice != given.end() && choice->first.starts_with(prefix); ++choice)
            result.noteChoice(choice->first.substr(prefix.size()), choice->second);
    return result;
}

void ParameterMap::setChildParameters(const std::string &child, const ParameterMap &source)
{
    for (const auto &[name, value] : source)
        entries[child + "." + name] = value;
    for (const auto &[name, isUnusual] : source.given)
        noteChoice(child + "." + name, isUnusual);
}

void ParameterMap::setFrom(const std::string &name, const ParameterMap &source, const std::string &sourceName)
{
    const auto entry = source.entries.find(sourceName);
    set(name, entry == source.entries.end() ? std::string() : entry->second);
    if (source.isGiven(sourceName))
        noteChoice(name, source.isUnusual(sourceName));
    reads = source.reads;
    if (reads)
        reads->sourceNames[path + name] = source.path + sourceName;
}

std::shared_ptr<const std::set<std::string>> ParameterMap::noteReads()
{
    reads = std::make_shared<Reads>();
    return {reads, &reads->names};
}

} // namespace kq
