#include "Bus/Bus.h"

namespace qx {

Bus::Bus()
{
    setProtocolName("Qor::qx.QXBus");
    registerBehaviour("read", read);
    registerBehaviour("write", write);
    registerBehaviour("debugRead", debugRead);
    registerBehaviour("debugWrite", debugWrite);
    registerBehaviour("busMapChanged", busMapChanged);
    registerBehaviour("discoverDownstreamChildDVMNodes", discoverDownstreamChildDVMNodes);
    registerBehaviour("discoverUpstreamParentDVMNodes", discoverUpstreamParentDVMNodes);
    registerBehaviour("aceSnoopRequest", aceSnoopRequest);
    registerBehaviour("debugACESnoopRequest", debugACESnoopRequest);
    registerBehaviour("doReadAccess", doReadAccess);
    registerBehaviour("doWriteAccess", doWriteAccess);
}

Device::Device()
{
    setProtocolName("Qor::qx.QXDevice");
    registerBehaviour("read", read);
    registerBehaviour("write", write);
    registerBehaviour("debugRead", debugRead);
    registerBehaviour("debugWrite", debugWrite);
    registerBehaviour("revokePrefetch", revokePrefetch);
}

} // namespace qx
