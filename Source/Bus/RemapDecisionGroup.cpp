#include "Bus/RemapDecisionGroup.h"

#include <iterator>

namespace qx {

template <class Access>
void RemapDecisionGroup::Decisions<Access>::add(Channel<Access> &channel, bool current)
{
    if (!current || channel.getRange().empty())
        return channel.revoke();
    Member &member = members.emplace_back(members, channel);
    member.place = std::prev(members.end());
    channel.observers.append(&member);
}

template <class Access>
void RemapDecisionGroup::Decisions<Access>::revokeAll()
{
    while (!members.empty())
        members.front().channel.revoke(); // which removes the member
}

template <class Access>
void RemapDecisionGroup::Decisions<Access>::noteRouteChange()
{
    for (const Member &member : members)
        member.channel.noteRouteChange(Channel<Access>::Interconnect);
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
