#pragma once

#include "Framework/ParameterMap.h"
#include "Registry/OskiProtocol.h"
#include "Registry/ParameterRow.h"

#include <span>
#include <vector>

namespace kq {

class Component;

// A component's parameters as debuggers read and change them. Most keep the value that they had when the component was
// made; a derived class knows what the run-time ones do. Its constructor ends with applyInitValues().
class ComponentRuntimeParameters {
public:
    // The port leads to the component's debug interface. Parameters whose description is "null" aren't listed.
    ComponentRuntimeParameters(std::span<const ParameterRow> descriptions, const ParameterMap &initValues, Port &debugPort, Component &owner);
    virtual ~ComponentRuntimeParameters() = default;

protected:
    // Sets every run-time parameter to the value that the component was made with; what is wrong becomes a warning.
    void applyInitValues();

    // Both are false when the parameter can't be read or set. A text goes with string parameters, a number with others.
    virtual bool getRuntimeValue(const std::string & /*name*/, std::int64_t & /*number*/, std::string & /*text*/) { return false; }
    virtual bool setRuntimeValue(const std::string & /*name*/, std::int64_t /*number*/, const std::string & /*text*/) { return false; }

private:
    using Status = OskiProtocol::Status;

    Status getParameters(std::uint32_t start, std::uint32_t wanted, std::uint32_t *given, zorvane::OskiParameterInfo_t *infos);
    Status getParameterInfo(const std::string &name, zorvane::OskiParameterInfo_t *info);
    Status getParameterValues(std::uint32_t count, std::uint32_t *given, zorvane::OskiParameterValue_t *values);
    Status setParameters(std::uint32_t count, const zorvane::OskiParameterValue_t *values, zorvane::OskiFactoryErrorMessage_t *error);

    // Null when there is none of that number, or it isn't listed.
    const ParameterRow *findById(std::uint32_t id) const;

    OskiProtocol port;
    Component &owner;
    const ParameterMap initValues;
    const std::vector<ParameterRow> rows;
    std::vector<std::uint32_t> listed; // their numbers in rows
};

// Whether a number is allowed. Bounds in the wrong order are unsigned; extreme ones, and 0 to -1, are none.
bool isInParameterRange(std::int64_t value, std::int64_t minimum, std::int64_t maximum);

} // namespace kq
