#pragma once

#include "Registry/ParameterRow.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

namespace zorvane {

// The description of a component for hosts and debuggers, with a fixed layout.
struct OskiTargetInfo_t {
    static constexpr std::size_t textSize = OskiParameterInfo_t::textSize;

    std::uint32_t id = 0;
    char componentName[textSize] = {};
    char instanceName[textSize] = {}; // name within the parent
    char version[textSize] = {};
    char description[textSize] = {};
    char componentType[textSize] = {}; // "Core", "Cluster", "Peripheral", "Bus" or "Other"
    std::uint32_t parameterCount = 0;
    std::uint8_t executesSoftware = 0;
    std::uint32_t reserved1 = 0;
    char reserved2[textSize] = {};
    std::uint32_t reserved3 = 0;
    char reserved4[textSize] = {};
    std::uint8_t reserved5 = 0;
};
static_assert(sizeof(OskiTargetInfo_t) == 7192 && offsetof(OskiTargetInfo_t, parameterCount) == 5124);

} // namespace zorvane

// The description of a component. This and ModelPart have constructors, since compilers free members of aggregates twice if memory runs out
// while they are created.
struct ComponentDescription {
    ComponentDescription(std::string name, std::string instanceName, std::string description, const char *type, bool executesSoftware = false, const char *version = nullptr)
        : name(std::move(name)), instanceName(std::move(instanceName)), description(std::move(description)), type(type), executesSoftware(executesSoftware), version(version)
    {
    }

    std::string name;
    std::string instanceName;
    std::string description;
    const char *type;
    bool executesSoftware;
    const char *version; // null: the library's version
};

// A part of a model, with the parameters that hosts can set for it. The instance name is empty for the model itself, and "cpu0",
// "cpu0.dtlb" and so on for others.
struct ModelPart {
    ModelPart(ComponentDescription component, std::string instanceName, std::vector<ParameterRow> parameters)
        : component(std::move(component)), instanceName(std::move(instanceName)), parameters(std::move(parameters))
    {
    }

    ComponentDescription component;
    std::string instanceName;
    std::vector<ParameterRow> parameters;

    zorvane::OskiTargetInfo_t makeTargetInfo() const;
};
using ModelParts = std::vector<ModelPart>;

// A part in the form in which hosts read it.
struct TargetInfoEntry {
    explicit TargetInfoEntry(const ModelPart &part);

    zorvane::OskiTargetInfo_t targetInfo;
    std::vector<zorvane::OskiParameterInfo_t> parameters; // their ids count from 0
    std::string instanceName;
};
