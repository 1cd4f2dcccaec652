#pragma once

#include "Debug/Oski.h"
#include "Framework/Port.h"
#include "Registry/OskiParameter.h"

#include <map>
#include <string>

namespace zorvane {

// The value of a parameter in the debug interface, with a fixed layout.
struct OskiParameterValue_t {
    std::uint32_t parameterId = 0;
    ParameterType dataType = ParameterType::None;
    std::int64_t intValue = 0; // for booleans, too
    char stringValue[OskiParameterInfo_t::textSize] = {};
};
static_assert(sizeof(OskiParameterValue_t) == 1040);

// The reason why a value was refused.
struct OskiFactoryErrorMessage_t {
    enum Code : std::uint32_t {
        TypeMismatch = 7,
        OutOfRange = 8,
        InvalidValue = 9,
        UnknownParameter = 10,
        GeneralError = 11,
    };
    enum Severity : std::uint32_t { Warning = 1, Error = 2 };

    std::uint32_t errorCode = 0;
    std::uint32_t parameterId = 0;
    char message[16384] = {};
    std::uint32_t severity = 0;
};
static_assert(sizeof(OskiFactoryErrorMessage_t) == 16396);

} // namespace zorvane

namespace kq {

// Connects a component's debug interface to the services that the component itself provides.
class OskiProtocol : public Port {
public:
    using Status = zorvane::OskiReturn_t;

    OskiProtocol();

    // Arguments: first index, number wanted, number returned, records.
    SlaveConnector<Status(std::uint32_t, std::uint32_t, std::uint32_t *, zorvane::OskiParameterInfo_t *)> getParameters;
    SlaveConnector<Status(const std::string &, zorvane::OskiParameterInfo_t *)> getParameterInfo;
    // The ids in the records choose the values that are returned.
    SlaveConnector<Status(std::uint32_t, std::uint32_t *, zorvane::OskiParameterValue_t *)> getParameterValues;
    SlaveConnector<Status(std::uint32_t, const zorvane::OskiParameterValue_t *, zorvane::OskiFactoryErrorMessage_t *)> setParameters;
    SlaveConnector<Status(std::uint64_t *)> getInstructionCount;
    SlaveConnector<Status(std::uint64_t *, bool)> getCycleCount;
    // Returns program files and their command lines.
    SlaveConnector<void(std::map<std::string, std::string> &)> getApplicationsAndCommandLineParams;
    SlaveConnector<void(const std::string &)> loadApplicationFile;
    SlaveConnector<Status(const std::string &, std::string &)> getProperty;

    // --- Notifications by the component
    MasterConnector<void()> simShutdown;
    MasterConnector<void(std::uint32_t)> oskiRefresh; // an OskiCallbackObj::RefreshReason
};

} // namespace kq
