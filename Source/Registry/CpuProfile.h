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

// One line of a profile: what a product makes of a parameter of the general model.
struct ParameterOverride {
    enum class Scope : std::uint8_t { Cluster, EachCore, EachThread };
    enum class Kind : std::uint8_t { Fixed, Default };

    const char *name; // as the general model has it
    Scope scope = Scope::Cluster;
    Kind kind = Kind::Default;
    bool isPublished = false;         // the product offers the parameter
    const char *publicName = nullptr; // under this name, where it differs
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

// How the public parameters of a product relate to those of the general model that it is built from. A profile starts
// from its parent's lines; its own replace them by name and scope.
class CpuProfile {
public:
    struct PortAlias {
        const char *from, *to;
    };

    CpuProfile(std::string name, const CpuProfile *parent, std::span<const ParameterOverride> rows,
               std::span<const PortAlias> portAliases = {});

    const std::string &getName() const { return name; }

    // The product isn't a cluster but its only core, whose parameters and ports have names without a number.
    bool isOfSingleCore = false;

    // The line for a parameter of the cluster (an empty path), a core ("cpu0") or a thread ("cpu0.thread1"); null for none.
    const ParameterOverride *findRow(const std::string &parameter, const std::string &path) const;
    // Changes a parameter to what the product offers; false when it doesn't offer it.
    bool publish(ParameterRow &parameter, const std::string &path) const;

    struct Cores {
        std::uint32_t count = 1;
        std::uint32_t threads = 0; // of each, when there are several
        std::uint32_t first = 0;
    };
    // Gives the host's settings the names of the general model. What the product doesn't offer is dropped.
    kq::ParameterMap translate(const kq::ParameterMap &settings, const Cores &cores) const;
    // Gives parameters of the cluster or of a core the names under which the product offers them, too.
    void addOfferedNames(kq::ParameterMap &parameters) const;
    // Whether the host can give a parameter that name: it needn't have an effect.
    bool takes(const std::string &publicName) const;
    // Adds the product's values, in place of those that are there only when asked to.
    void addValues(kq::ParameterMap &parameters, const Cores &cores, bool overwrite) const;
    // Tells of settings that contradict the product. Each text names the setting, its value and what would be right.
    using Names = std::function<std::string(const std::string &name)>; // by which the host knows them
    void checkFixedValues(const kq::ParameterMap &settings, const std::string &instanceName, const Names &nameOf, const Cores &cores,
                          const std::function<void(const std::string &)> &warn) const;

    const std::string &findPortAlias(const std::string &port) const;

private:
    using Rows = std::map<std::string, const ParameterOverride *>;

    // Calls visit with each line and the prefix of each place that it stands for.
    template <class Visit>
    void forEachPlace(const Cores &cores, Visit &&visit) const;

    // What the parents say too, put together when it is asked for first: most profiles never are.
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
