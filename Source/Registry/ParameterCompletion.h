#pragma once

#include "Framework/ParameterMap.h"
#include "Registry/ParameterRow.h"

#include <map>
#include <set>
#include <span>
#include <string>
#include <vector>

class CpuProfile;
class TargetInfoRegistryObject;

// The parameters that a model is made with: what the host gave, then the values of the product, then the defaults of the
// tables, for all that the model or its parts read. Throws std::runtime_error for a name that no table has and for a
// value that its parameter can't take.
// The host may know some of what is given by other names, which messages then use.
using HostNames = std::map<std::string, std::string>;
kq::ParameterMap completeParameters(const TargetInfoRegistryObject &model, const std::string &modelName, const kq::ParameterMap &given,
                                    const std::string &instanceName = {}, const HostNames &hostNames = {});

// What the host gave of other products, which this one lacks: a platform may set up all of them alike. Those where that makes no difference
// aren't among them.
std::vector<std::string> findLeftOut(const TargetInfoRegistryObject &model, const kq::ParameterMap &given, const kq::ParameterMap &complete);

// The value as readers expect it. Throws std::runtime_error with what would be right.
std::string checkedValue(const std::string &name, const ParameterRow &parameter, const std::string &value);

// Goes through the parts of a model, each with its tables.
class ParameterCompletion {
public:
    // With a profile, the parameters already have the names of the general model.
    ParameterCompletion(std::string instanceName, const kq::ParameterMap &given, const CpuProfile *profile, const HostNames &hostNames = {})
        : instanceName(std::move(instanceName)), parameters(given), given(given.begin(), given.end()), profile(profile), hostNames(hostNames)
    {
    }

    // The model itself has an empty name, its parts "cpu0" and so on. Tables may overlap: the first row counts.
    void add(const std::string &part, const ParameterRow &parameter);
    void add(const std::string &part, std::span<const ParameterRow> rows);
    // Parameters that stay away unless the host gives them.
    void allow(const std::string &part, std::span<const ParameterRow> rows);

    // The model sees to this one itself.
    void accept(const std::string &name) { known.insert(name); }

    bool isKnown(const std::string &name) const { return known.contains(name); }
    bool knowsPart(const std::string &part) const
    {
        const auto first = known.lower_bound(part + '.');
        return first != known.end() && first->starts_with(part + '.');
    }
    const std::string &hostNameOf(const std::string &name) const;

    const std::string instanceName; // for messages
    kq::ParameterMap parameters;

private:
    const kq::ParameterMap::Entries given; // to look at them doesn't count as reading them
    void check(const std::string &part, const ParameterRow &parameter, const std::string &value);

    const CpuProfile *const profile;
    const HostNames hostNames;
    std::set<std::string> known;
};
