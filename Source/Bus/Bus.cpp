#include "Bus/Bus.h"

#include "Framework/Component.h"
#include "Framework/PrintfHelper.h"

#include <cinttypes>
#include <cstdio>
#include <utility>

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
    doReadAccess.addDefaultBehaviour<&Bus::refuse<AccessRead>>(this);
    doWriteAccess.addDefaultBehaviour<&Bus::refuse<AccessWrite>>(this);
}

template <class Access>
Tx_Result Bus::refuse(DownstreamRequest<Access> *request)
{
    const TransactionRecord &record = *request->record;
    const bool asksForSomething = record.length() || record.atomic || record.accelerator, isDebug = request->channel->attributes.attributes & MemoryAttributes::Debug;
    if (asksForSomething && !isDebug && !record.isSpeculative && !record.onlyWatches) {
        auto *const end = dynamic_cast<Bus *>(accessFor(Access()).findOpenEnd().getParent());
        (end ? end : this)->reportOpenEnd(request->address);
    }
    return request->finish(Tx_Result::SlaveError);
}

// Only once: a program can repeat such accesses for ever.
void Bus::reportOpenEnd(std::uint64_t address)
{
    if (std::exchange(isOpenEndReported, true))
        return;
    zq::ZqPrintfHelper text;
    text.printf("Bus port %s isn't connected: the access to 0x%" PRIx64 " fails", getHierarchicalName().c_str(), address);
    if (auto *const owner = dynamic_cast<kq::Component *>(getParent()))
        owner->message(text.text(), kq::Component::Warning);
    else
        std::fprintf(stderr, "WARNING: %s\n", text.text().c_str());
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
