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

// Returns the complete parameters for creating a model: all that the model or its parts read. Values come from the host, else from the
// product, else from the defaults of the tables. Throws std::runtime_error for unknown names and invalid values. hostNames has the host's
// names for parameters that were renamed; messages use them.
using HostNames = std::map<std::string, std::string>;
kq::ParameterMap completeParameters(const TargetInfoRegistryObject &model, const std::string &modelName, const kq::ParameterMap &given,
                                    const std::string &instanceName = {}, const HostNames &hostNames = {});

// Settings of the host that this product ignores, since only other products have the parameter: platforms may configure all products alike.
// Settings that make no difference here aren't returned.
std::vector<std::string> findLeftOut(const TargetInfoRegistryObject &model, const kq::ParameterMap &given, const kq::ParameterMap &complete);

// Returns the value in the form that readers expect. Throws std::runtime_error with the right form or range if it is invalid.
std::string checkedValue(const std::string &name, const ParameterRow &parameter, const std::string &value);

// Completes the parameters of a model, part by part.
class ParameterCompletion {
public:
    // If there is a profile, "given" must already have the names of the general model.
    ParameterCompletion(std::string instanceName, const kq::ParameterMap &given, const CpuProfile *profile, const HostNames &hostNames = {})
        : instanceName(std::move(instanceName)), parameters(given), given(given.begin(), given.end()), profile(profile), hostNames(hostNames)
    {
    }

    // Adds a part's parameters. The part is empty for the model itself, otherwise "cpu0" and so on. If two tables have the same parameter,
    // the first one counts.
    void add(const std::string &part, const ParameterRow &parameter);
    void add(const std::string &part, std::span<const ParameterRow> rows);
    // Accepts parameters that have no default: they only exist if the host sets them.
    void allow(const std::string &part, std::span<const ParameterRow> rows);

    // Accepts a parameter that the model checks itself.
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
    const kq::ParameterMap::Entries given; // a copy, so that looking at a setting doesn't mark it as used
    void check(const std::string &part, const ParameterRow &parameter, const std::string &value);

    const CpuProfile *const profile;
    const HostNames hostNames;
    std::set<std::string> known;
};
