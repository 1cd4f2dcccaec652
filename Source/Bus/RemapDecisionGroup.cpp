#include "Bus/RemapDecisionGroup.h"

namespace qx {

template <class Access>
void RemapDecisionGroup::Decisions<Access>::add(Channel<Access> &channel, bool current)
{
    if (!current || channel.getRange().empty())
        channel.revoke();
    else if (channels.insert(&channel).second)
        channel.observers.append(this);
}

template <class Access>
void RemapDecisionGroup::Decisions<Access>::revokeAll()
{
    while (!channels.empty()) {
        Channel<Access> *channel = *channels.begin();
        channels.erase(channels.begin());
        channel->revoke(this);
    }
}

template <class Access>
void RemapDecisionGroup::Decisions<Access>::noteRouteChange()
{
    for (Channel<Access> *channel : channels)
        channel->noteRouteChange(Channel<Access>::Interconnect);
}

void RemapDecisionGroup::invalidate()
{
    ++epoch;
    std::apply([](auto &...each) { (each.revokeAll(), ...); }, decisions);
}

void RemapDecisionGroup::reset()
{
    std::apply([](auto &...each) { (each.noteRouteChange(), ...); }, decisions);
    invalidate();
}

template class RemapDecisionGroup::Decisions<AccessRead>;
template class RemapDecisionGroup::Decisions<AccessWrite>;

} // namespace qx
