#include "Models/PowerChannelSplitter.h"

#include "Framework/SerializationInterface.h"

PowerChannelSplitter::PowerChannelSplitter()
{
    core.prequest.addBehaviour<&PowerChannelSplitter::onRequest>(this);
    for (std::uint32_t thread = 0; thread < threads.size(); ++thread)
        threads[thread].pactive.addOwnedBehaviour<&PowerChannelSplitter::onActive>(this, thread);
}

kq::PChannel::presp_t PowerChannelSplitter::onRequest(std::uint32_t request)
{
    enum { off = 0, on = 8 };
    switch (request & 15) {
    case off:
        if (isOn[0] || isOn[1])
            return kq::PChannel::Deny;
        for (kq::PChannel &thread : threads)
            if (thread.prequest(request) == kq::PChannel::Deny)
                return kq::PChannel::Deny;
        return kq::PChannel::Accept;
    case on:
        for (std::uint32_t thread = 0; thread < threads.size(); ++thread)
            if (threads[thread].prequest(request) == kq::PChannel::Accept)
                isOn[thread] = request >> (4 + thread) & 1;
        return kq::PChannel::Accept;
    default:
        return kq::PChannel::Deny;
    }
}

void PowerChannelSplitter::onActive(std::uint32_t thread, std::uint32_t modes)
{
    isOn[thread] = modes >> 8 & 1;
    if (!core.pactive.isUnconnected())
        core.pactive(modes | isOn[0] << 16 | isOn[1] << 17);
}

void PowerChannelSplitter::serialize(cp::SerializationInterface &serializer)
{
    serializer.field("is_first_on", &isOn[0]);
    serializer.field("is_second_on", &isOn[1]);
}
