#include "Registry/OskiProtocol.h"

namespace kq {

OskiProtocol::OskiProtocol()
{
    registerBehaviour("GetParameters", getParameters);
    registerBehaviour("GetParameterInfo", getParameterInfo);
    registerBehaviour("GetParameterValues", getParameterValues);
    registerBehaviour("SetParameters", setParameters);
}

} // namespace kq
