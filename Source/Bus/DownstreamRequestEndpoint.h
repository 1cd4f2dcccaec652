#pragma once

#include "Bus/Channel.h"

namespace qx {

// The end of routes: serves requests, and remembers the channels that lead to it so that it can withdraw what it granted.
template <class Access>
class DownstreamRequestEndpoint : public Channel<Access>::Handler, private Channel<Access>::Observer {
public:
    DownstreamRequestEndpoint() = default;
    DownstreamRequestEndpoint(const DownstreamRequestEndpoint &) = delete;
    DownstreamRequestEndpoint &operator=(const DownstreamRequestEndpoint &) = delete;

    // Serves a request that is looking for its route. Later ones on the same channel come here at once.
    Tx_Result answer(DownstreamRequest<Access> &request)
    {
        if (!channels.find([&](Channel<Access> *known) { return known == request.channel; })) {
            channels.append(request.channel);
            request.channel->observers.append(this);
        }
        return request.channel->answer(request, *this);
    }

    // Withdraws direct access to these addresses of the endpoint.
    void revokeGrants(const AddressRange &range)
    {
        channels.forEach([&](Channel<Access> *channel) { channel->invalidateGrantedRange(range); });
    }

    // Makes requests in progress end with ResetOccurred.
    void noteReset()
    {
        channels.forEach([](Channel<Access> *channel) { channel->noteRouteChange(Channel<Access>::Slave); });
    }

protected:
    ~DownstreamRequestEndpoint()
    {
        while (Channel<Access> *channel = channels.takeLast())
            channel->revoke(this);
    }

private:
    void channelRevoked(Channel<Access> &channel) override { channels.remove(&channel); }

    IterationSafeList<Channel<Access>, 4> channels;
};

} // namespace qx
