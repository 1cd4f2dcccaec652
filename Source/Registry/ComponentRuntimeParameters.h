#pragma once

#include "Framework/ParameterMap.h"
#include "Registry/OskiProtocol.h"
#include "Registry/ParameterRow.h"

#include <span>
#include <vector>

namespace kq {

class Component;

// Lets debuggers read and change a component's parameters. Most parameters just show the value that the component was created with. A
// derived class implements those that can change at run time (ParameterRow::isRunTime); its constructor has to end with applyInitValues().
class ComponentRuntimeParameters {
public:
    // debugPort leads to the component's debug interface. Parameters whose description is "null" aren't listed.
    ComponentRuntimeParameters(std::span<const ParameterRow> descriptions, const ParameterMap &initValues, Port &debugPort, Component &owner);
    virtual ~ComponentRuntimeParameters() = default;

protected:
    // Sets every run-time parameter to the value that the component was created with. Wrong values only cause warnings.
    void applyInitValues();

    // Return false if the parameter can't be read or set. Text parameters use "text", all others "number".
    virtual bool getRuntimeValue(const std::string & /*name*/, std::int64_t & /*number*/, std::string & /*text*/) { return false; }
    virtual bool setRuntimeValue(const std::string & /*name*/, std::int64_t /*number*/, const std::string & /*text*/) { return false; }

private:
    using Status = OskiProtocol::Status;

    Status getParameters(std::uint32_t start, std::uint32_t wanted, std::uint32_t *given, zorvane::OskiParameterInfo_t *infos);
    Status getParameterInfo(const std::string &name, zorvane::OskiParameterInfo_t *info);
    Status getParameterValues(std::uint32_t count, std::uint32_t *given, zorvane::OskiParameterValue_t *values);
    // Stops at the first value that is refused, and tells why in "error"; the values before it stay set.
    Status setParameters(std::uint32_t count, const zorvane::OskiParameterValue_t *values, zorvane::OskiFactoryErrorMessage_t *error);

    // Null if there is no parameter with this number, or it isn't listed.
    const ParameterRow *findById(std::uint32_t id) const;

    OskiProtocol port;
    Component &owner;
    const ParameterMap initValues;
    const std::vector<ParameterRow> rows;
    std::vector<std::uint32_t> listed; // indices in rows
};

// Whether a number is in the range. If minimum > maximum, both are unsigned. The extreme values, and 0 to -1, mean no limits.
bool isInParameterRange(std::int64_t value, std::int64_t minimum, std::int64_t maximum);

} // namespace kq
