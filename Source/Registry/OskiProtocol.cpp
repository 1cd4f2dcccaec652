#include "Registry/OskiProtocol.h"

namespace kq {

OskiProtocol::OskiProtocol()
{
    registerBehaviour("GetParameters", getParameters);
    registerBehaviour("GetParameterInfo", getParameterInfo);
    registerBehaviour("GetParameterValues", getParameterValues);
    registerBehaviour("SetParameters", setParameters);
    registerBehaviour("GetInstructionCount", getInstructionCount);
    registerBehaviour("GetCycleCount", getCycleCount);
    registerBehaviour("GetApplicationsAndCommandLineParams", getApplicationsAndCommandLineParams);
    registerBehaviour("LoadApplicationFile", loadApplicationFile);
    registerBehaviour("GetProperty", getProperty);
    registerBehaviour("simShutdown", simShutdown);
    registerBehaviour("oskiRefresh", oskiRefresh);
}

} // namespace kq
