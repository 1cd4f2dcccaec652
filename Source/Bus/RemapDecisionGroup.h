#pragma once

#include "Bus/Channel.h"

#include <cstdint>
#include <list>
#include <tuple>

namespace qx {

// The channels whose routes rest on some state of a component. When that state changes, they are revoked, and the next
// requests find their routes again.
class RemapDecisionGroup {
public:
    RemapDecisionGroup() = default;
    RemapDecisionGroup(const RemapDecisionGroup &) = delete;
    RemapDecisionGroup &operator=(const RemapDecisionGroup &) = delete;
    ~RemapDecisionGroup() { invalidate(); }

    // Taken before a decision and handed back with its channel: tells whether the state has changed in between.
    using Token = std::uint64_t;
    Token token() const { return epoch; }
    template <class Access>
    void addChannel(Channel<Access> &channel, Token token)
    {
        std::get<Decisions<Access>>(decisions).add(channel, token == epoch);
    }

    void invalidate();
    // Also ends the requests in progress, with ResetOccurred.
    void reset();

private:
    template <class Access>
    class Decisions {
    public:
        void add(Channel<Access> &channel, bool current);
        void revokeAll();
        void noteRouteChange();

    private:
        // One of the group's channels, of which there can be thousands: it leaves the list without a search when it is revoked.
        struct Member final : Channel<Access>::Observer {
            Member(std::list<Member> &all, Channel<Access> &channel) : all(all), channel(channel) {}
            void channelRevoked(Channel<Access> &) override { all.erase(place); }

            std::list<Member> &all;
            Channel<Access> &channel;
            typename std::list<Member>::iterator place;
        };

        std::list<Member> members;
    };

    Token epoch = 0;
    std::tuple<Decisions<AccessRead>, Decisions<AccessWrite>> decisions;
};

} // namespace qx
