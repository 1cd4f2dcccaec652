// Applies what a product changes about the parameters of the general model: their names, values and ranges.

#include "Registry/CpuProfile.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

CpuProfile::CpuProfile(std::string name, const CpuProfile *parent, std::span<const ParameterOverride> rows,
                       std::span<const PortAlias> portAliases)
    : name(std::move(name))
    , parent(parent)
    , ownRows(rows)
    , ownAliases(portAliases)
{
}

const CpuProfile::Index &CpuProfile::index() const
{
    std::call_once(isIndexed, [this] {
        if (parent)
            whole = parent->index();
        for (const ParameterOverride &row : ownRows)
            whole.rows[static_cast<unsigned>(row.scope)][row.name] = &row;
        for (const PortAlias &alias : ownAliases)
            whole.aliases[alias.generalName] = alias.offeredName;
    });
    return whole;
}

const ParameterOverride *CpuProfile::findRow(const std::string &parameter, const std::string &path) const
{
    using Scope = ParameterOverride::Scope;
    const auto look = [this](Scope scope, const std::string &key) -> const ParameterOverride * {
        const Rows &table = index().rows[static_cast<unsigned>(scope)];
        const auto found = table.find(key);
        return found == table.end() ? nullptr : found->second;
    };
    if (!path.empty())
        if (const auto *row = look(path.find('.') == std::string::npos ? Scope::EachCore : Scope::EachThread, parameter))
            return row;
    if (const auto *row = look(Scope::Cluster, parameter))
        return row;
    const std::size_t dot = parameter.find('.');
    return dot == std::string::npos ? nullptr : look(Scope::EachCore, parameter.substr(dot + 1));
}

bool CpuProfile::publish(ParameterRow &parameter, const std::string &path) const
{
    const ParameterOverride *row = findRow(parameter.name, path);
    if (!row || !row->isPublished)
        return false;
    if (row->value)
        parameter.defaultValue = *row->value;
    if (row->text)
        parameter.defaultString = row->text;
    if (row->range) {
        parameter.minimum = row->range->minimum;
        parameter.maximum = row->range->maximum;
    }
    if (row->description)
        parameter.description = row->description;
    parameter.name = row->offeredName();
    return true;
}

template <class Visit>
void CpuProfile::forEachPlace(const Cores &cores, Visit &&visit) const
{
    const auto visitAll = [&](ParameterOverride::Scope scope, const std::string &prefix) {
        for (const auto &[key, row] : index().rows[static_cast<unsigned>(scope)])
            visit(*row, prefix);
    };
    visitAll(ParameterOverride::Scope::Cluster, "");
    for (std::uint32_t core = 0; core < cores.count; ++core) {
        const std::string prefix = "cpu" + std::to_string(core) + ".";
        visitAll(ParameterOverride::Scope::EachCore, prefix);
        for (std::uint32_t thread = 0; thread < cores.threads; ++thread)
            visitAll(ParameterOverride::Scope::EachThread, prefix + "thread" + std::to_string(thread) + ".");
    }
}

kq::ParameterMap CpuProfile::translate(const kq::ParameterMap &settings, const Cores &cores) const
{
    kq::ParameterMap translated;
    forEachPlace(isOfSingleCore ? Cores{} : cores, [&](const ParameterOverride &row, const std::string &prefix) {
        if (const std::string given = (isOfSingleCore ? "" : prefix) + row.offeredName(); settings.contains(given))
            translated.setFrom(prefix + row.name, settings, given);
    });
    // A parameter of the cluster can also be given for one core, unless a row for cores says something else.
    for (const auto &[name, value] : settings) {
        const std::size_t dot = name.find('.');
        if (!name.starts_with("cpu") || dot == std::string::npos || translated.contains(name))
            continue;
        const ParameterOverride *const row = findRow(name.substr(dot + 1), name.substr(0, dot));
        if (row && row->isPublished && row->scope == ParameterOverride::Scope::Cluster && row->offeredName() == name.substr(dot + 1))
            translated.setFrom(name, settings, name);
    }
    return translated;
}

void CpuProfile::addOfferedNames(kq::ParameterMap &parameters) const
{
    for (const auto scope : {ParameterOverride::Scope::Cluster, ParameterOverride::Scope::EachCore})
        for (const auto &[name, row] : index().rows[static_cast<unsigned>(scope)])
            if (row->publicName && parameters.contains(name))
                parameters.set(row->publicName, std::string(parameters.valueOrEmpty(name)));
}

bool CpuProfile::takes(const std::string &publicName) const
{
    const std::string name = publicName.starts_with("cpu") ? publicName.substr(publicName.rfind('.') + 1) : publicName;
    return std::ranges::any_of(index().rows, [&](const Rows &table) {
        return std::ranges::any_of(table, [&](const auto &entry) { return entry.second->offeredName() == name; });
    });
}

void CpuProfile::addValues(kq::ParameterMap &parameters, const Cores &cores, bool overwrite) const
{
    forEachPlace(cores, [&](const ParameterOverride &row, const std::string &prefix) {
        if (row.hasValue() && (overwrite || !parameters.contains(prefix + row.name)))
            parameters.set(prefix + row.name, row.valueText());
    });
}

void CpuProfile::checkFixedValues(const kq::ParameterMap &settings, const std::string &instanceName, const Names &nameOf, const Cores &cores,
                                  const std::function<void(const std::string &)> &warn) const
{
    const auto check = [&](const ParameterOverride &row, const std::string &key) {
        if (row.isPublished || row.kind == ParameterOverride::Kind::Default)
            return;
        const std::string &given = settings.valueOrEmpty(key);
        const std::uint32_t number = settings.getUlong(key);
        char shown[64], wanted[128];
        std::snprintf(shown, sizeof shown, "0x%x", number);
        const auto complain = [&](const std::string &value, const std::string &expectation) {
            warn(instanceName + "." + nameOf(key) + "=" + value + ": for " + name + " " + expectation);
        };
        if (row.range && (number < row.range->minimum || number > row.range->maximum)) {
            std::snprintf(wanted, sizeof wanted, "value should be in range [0x%llx, 0x%llx]",
                          static_cast<unsigned long long>(row.range->minimum),
                          static_cast<unsigned long long>(row.range->maximum));
            complain(shown, wanted);
        } else if (row.text && given != row.text) {
            complain("\"" + given + "\"", std::string("value should be \"") + row.text + "\"");
        } else if (!row.text && row.value && number != static_cast<std::uint64_t>(*row.value)) {
            std::snprintf(wanted, sizeof wanted, "value should be 0x%llx", static_cast<unsigned long long>(*row.value));
            complain(shown, wanted);
        }
    };
    forEachPlace(cores, [&](const ParameterOverride &row, const std::string &prefix) {
        if (const std::string key = prefix + row.offeredName(); settings.contains(key))
            check(row, key);
    });
    // A core's setting is compared with the value for the cluster, unless there is one for cores.
    for (const auto &[key, value] : settings) {
        const std::size_t dot = key.find('.');
        if (!key.starts_with("cpu") || dot == std::string::npos)
            continue;
        const ParameterOverride *const row = findRow(key.substr(dot + 1), key.substr(0, dot));
        if (row && row->scope == ParameterOverride::Scope::Cluster && row->offeredName() == key.substr(dot + 1))
            check(*row, key);
    }
}

const std::string &CpuProfile::findPortAlias(const std::string &port) const
{
    const auto &aliases = index().aliases;
    const auto found = aliases.find(port);
    return found == aliases.end() ? port : found->second;
}
