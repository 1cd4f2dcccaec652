#pragma once

#include "Framework/ParameterMap.h"
#include "Registry/ParameterRow.h"

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <span>
#include <string>

// One row of a profile: what a product changes about a parameter of the general model.
struct ParameterOverride {
    enum class Scope : std::uint8_t { Cluster, EachCore, EachThread };
    enum class Kind : std::uint8_t { Fixed, Default };

    const char *name; // name in the general model
    Scope scope = Scope::Cluster;
    Kind kind = Kind::Default;
    bool isPublished = false;         // the product's list of parameters has it
    const char *publicName = nullptr; // name for users, if it differs
    std::optional<std::int64_t> value = {};
    const char *text = nullptr; // the value of a text parameter
    struct Range {
        std::int64_t minimum, maximum;
    };
    std::optional<Range> range = {};
    const char *description = nullptr;

    const char *offeredName() const { return publicName ? publicName : name; }
    bool hasValue() const { return value || text; }
    std::string valueText() const { return text ? text : std::to_string(*value); }
};

// Translates between the parameters that a product offers and those of the general model from which it is built. A profile has all rows of
// its parent, and replaces those with the same name and scope by its own.
class CpuProfile {
public:
    struct PortAlias {
        const char *generalName, *offeredName;
    };

    CpuProfile(std::string name, const CpuProfile *parent, std::span<const ParameterOverride> rows,
               std::span<const PortAlias> portAliases = {});

    const std::string &getName() const { return name; }

    // The product is a single core and no cluster, so that parameters and ports have names without the core's number.
    bool isOfSingleCore = false;

    // The row for a parameter of the cluster (an empty path), a core ("cpu0") or a thread ("cpu0.thread1"); null if there is none.
    const ParameterOverride *findRow(const std::string &parameter, const std::string &path) const;
    // Changes a parameter's description to that of the product. False if the product doesn't offer the parameter.
    bool publish(ParameterRow &parameter, const std::string &path) const;

    struct Cores {
        std::uint32_t count = 1;
        std::uint32_t threads = 0; // threads of each core, if it has several
    };
    // Renames the host's settings as in the general model. Those for which the profile has no row are left out.
    kq::ParameterMap translate(const kq::ParameterMap &settings, const Cores &cores) const;
    // Adds parameters of the cluster or of a core a second time, by the names that the product offers: debuggers know these.
    void addOfferedNames(kq::ParameterMap &parameters) const;
    // Whether the host may set a parameter of this name: the profile has a row for it, published or not.
    bool takes(const std::string &publicName) const;
    // Adds the product's values, fixed ones and defaults. They only replace existing values if overwrite is set, which is for a general model
    // that imitates the product.
    void addValues(kq::ParameterMap &parameters, const Cores &cores, bool overwrite) const;
    // Warns of settings that contradict the product's fixed values. Each text has the setting, its value and the right one.
    using Names = std::function<std::string(const std::string &name)>; // returns the host's name for a parameter
    void checkFixedValues(const kq::ParameterMap &settings, const std::string &instanceName, const Names &nameOf, const Cores &cores,
                          const std::function<void(const std::string &)> &warn) const;

    // The name that the product offers for a port of the general model. If that is the same, the result is the argument itself: pass no temporary.
    const std::string &findPortAlias(const std::string &port) const;

private:
    using Rows = std::map<std::string, const ParameterOverride *>;

    // Calls visit with each row, and with the prefix of each part of the model that the row is for.
    template <class Visit>
    void forEachPlace(const Cores &cores, Visit &&visit) const;

    // The rows of this profile and its parents. Made when first needed, since most profiles are never used.
    struct Index {
        Rows rows[3]; // by scope
        std::map<std::string, std::string> aliases;
    };
    const Index &index() const;

    const std::string name;
    const CpuProfile *const parent;
    const std::span<const ParameterOverride> ownRows;
    const std::span<const PortAlias> ownAliases;
    mutable std::once_flag isIndexed;
    mutable Index whole;
};
