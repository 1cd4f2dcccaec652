// Tests connectors, by which components call each other: who is called, in which order, and whose answer counts. Ports are groups of
// connectors.
//
// a.connectTo(b) puts b downstream of a. A call on a slave connector goes downstream, one on a master connector upstream. Both also reach
// the implementations that are bound to the connector itself.

#include "Framework/Port.h"
#include "Framework/Signal.h"

#include <gtest/gtest.h>

#include <functional>
#include <utility>

namespace {

// The names of those who were called, in this order.
struct Log {
    std::string calls;
};

struct Listener {
    Log &log;
    char name;
    int answer = 0;

    void hear() { log.calls += name; }
    int ask(int question) { return hear(), question + answer; }
    void hearIndexed(std::uint32_t index, int value) { log.calls += name + std::to_string(index) + ":" + std::to_string(value) + " "; }
};

std::string callsOf(Log &log, auto &&action)
{
    log.calls.clear();
    action();
    return log.calls;
}

} // namespace

TEST(Connector, SlaveCallsReachTheirOwnBindingAndEverythingDownstream)
{
    Log log;
    Listener a{log, 'a'}, c{log, 'c'};
    kq::SlaveConnector<void()> top, middle, leaf;
    top.connectTo(middle);
    middle.connectTo(leaf);
    leaf.addBehaviour<&Listener::hear>(&c);
    EXPECT_EQ(callsOf(log, [&] { top(); }), "c");

    top.addBehaviour<&Listener::hear>(&a);
    EXPECT_EQ(callsOf(log, [&] { top(); }), "ac");

    middle.setLocal(true);
    EXPECT_EQ(callsOf(log, [&] { top(); }), "a");
}

TEST(Connector, MasterCallsReachWhatIsBoundUpstreamUntilDisconnected)
{
    Log log;
    Listener host{log, 'h'};
    kq::MasterConnector<void()> outside, parent;
    {
        kq::MasterConnector<void()> child;
        parent.connectTo(child);
        outside.connectTo(parent);
        outside.addBehaviour<&Listener::hear>(&host);
        EXPECT_EQ(callsOf(log, [&] { child(); }), "h");

        outside.disconnectFrom(parent);
        EXPECT_TRUE(child.isUnbound());
        outside.connectTo(parent);
        EXPECT_FALSE(child.isUnbound());
    }
    EXPECT_EQ(callsOf(log, [&] { parent(); }), "h");
}

TEST(Connector, PeersFormOneGroupThatSplitsOnDisconnection)
{
    Log log;
    Listener a{log, 'a'}, b{log, 'b'}, c{log, 'c'};
    kq::PeerConnector<void()> first, second, third;
    first.addBehaviour<&Listener::hear>(&a);
    second.addBehaviour<&Listener::hear>(&b);
    third.addBehaviour<&Listener::hear>(&c);
    first.connectTo(second);
    second.connectTo(third);
    EXPECT_EQ(callsOf(log, [&] { first(); }), "abc");
    EXPECT_EQ(callsOf(log, [&] { third(); }), "abc") << "the first caller after a change fixes the order";

    second.disconnectFrom(third);
    EXPECT_EQ(callsOf(log, [&] { third(); }), "c");
    EXPECT_EQ(callsOf(log, [&] { second(); }), "ba");
}

TEST(Connector, TheLastImplementationAnswers)
{
    Log log;
    Listener one{log, '1', 10}, two{log, '2', 20}, spare{log, 's', 30};
    kq::SlaveConnector<int(int)> ask;

    testing::internal::CaptureStderr();
    testing::internal::CaptureStdout();
    EXPECT_EQ(ask(5), 0);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "*** Call to undefined behaviour:\n");
    EXPECT_NE(testing::internal::GetCapturedStdout(), "");

    ask.addDefaultBehaviour<&Listener::ask>(&spare);
    EXPECT_EQ(ask(5), 35);
    ask.addBehaviour<&Listener::ask>(&one);
    EXPECT_EQ(ask(5), 15);
    ask.addBehaviour<&Listener::ask>(&two);
    ask.addBehaviour<&Listener::ask>(&two);
    EXPECT_EQ(callsOf(log, [&] { EXPECT_EQ(ask(5), 25); }), "122");
    ask.removeBehaviour<&Listener::ask>(&two);
    EXPECT_EQ(callsOf(log, [&] { ask(5); }), "12");
}

namespace {

// A listener that changes the connections when it is called for the first time.
struct Changer {
    Log &log;
    std::function<void()> change;

    int ask(int question)
    {
        log.calls += '*';
        std::exchange(change, [] {})();
        return question;
    }
};

template<class Connector>
void changeWhileCalled()
{
    constexpr auto bind = [](Connector &ask, auto &listener) { ask.template addBehaviour<&std::remove_reference_t<decltype(listener)>::ask>(&listener); };
    constexpr auto unbind = [](Connector &ask, auto &listener) { ask.template removeBehaviour<&std::remove_reference_t<decltype(listener)>::ask>(&listener); };
    Log log;
    Listener a{log, 'a'}, b{log, 'b', 10}, c{log, 'c', 20};
    Changer changer{log, {}};
    Connector ask, below;
    const struct {
        const char *what, *first, *then;
        std::function<void()> change;
        int answer = 25;
    } cases[] = {
        {"itself", "a*bc", "abc", [&] { unbind(ask, changer); }},
        {"the next one", "a*c", "a*c", [&] { unbind(ask, b); }},
        {"one that has been called", "a*bc", "*bc", [&] { unbind(ask, a); }},
        {"all", "a*", "", [&] { unbind(ask, a), unbind(ask, b), unbind(ask, changer), ask.disconnectAll(); }, 5},
        {"what is joined", "a*b", "a*b", [&] { ask.disconnectAll(); }, 15},
        {"another one", "a*bc", "a*bac", [&] { bind(ask, a); }},
        {"itself, and calls again", "a*abcbc", "abc", [&] { unbind(ask, changer), ask(0); }},
    };
    for (const auto &[what, first, then, change, answer] : cases) {
        changer.change = change;
        bind(ask, a), bind(ask, changer), bind(ask, b), bind(below, c);
        ask.connectTo(below);
        EXPECT_EQ(callsOf(log, [&] { EXPECT_EQ(ask(5), answer) << what; }), first) << what;
        if (*then) {
            EXPECT_EQ(callsOf(log, [&] { ask(5); }), then) << what;
        }
        ask.disconnectAll();
        for (int twice = 0; twice < 2; ++twice)
            unbind(ask, a), unbind(ask, changer), unbind(ask, b), unbind(below, c);
    }
}

} // namespace

TEST(Connector, ImplementationsMayBindAndUnbindWhileTheyAreCalled)
{
    changeWhileCalled<kq::SlaveConnector<int(int)>>();
    changeWhileCalled<kq::PeerConnector<int(int)>>();
}

TEST(Connector, ElementsOfAnArrayHearTheirIndex)
{
    Log log;
    Listener owner{log, 'x'};
    kq::PeerConnector<void(int)> lines[2];
    for (std::uint32_t i = 0; i < 2; ++i)
        lines[i].addOwnedBehaviour<&Listener::hearIndexed>(&owner, i);
    EXPECT_EQ(callsOf(log, [&] { lines[1](7), lines[0](8); }), "x1:7 x0:8 ");
    lines[1].removeOwnedBehaviour<&Listener::hearIndexed>(&owner, 1);
    EXPECT_TRUE(lines[1].isUnconnected());
}

TEST(Connector, OnlyTheSameKindAndSignatureFit)
{
    kq::SlaveConnector<void()> slave;
    kq::MasterConnector<void()> master;
    kq::SlaveConnector<void(int)> other;
    EXPECT_FALSE(slave.connectTo(master));
    EXPECT_FALSE(slave.connectTo(other));

    slave.setLocal(true);
    auto copy = slave.clone();
    EXPECT_TRUE(slave.isCompatible(*copy));
    EXPECT_TRUE(copy->asDirectedConnectorBase()->isLocal());
}

namespace {

template<class A, class B = A>
struct TwoBehaviours : kq::Port {
    A a;
    B b;
    TwoBehaviours()
    {
        registerBehaviour("a", a);
        registerBehaviour("b", b);
    }
};

struct OneBehaviour : kq::Port {
    kq::PeerConnector<void()> a;
    OneBehaviour() { registerBehaviour("a", a); }
};

} // namespace

TEST(Port, JoinsBehavioursOfOneNameBetweenItsNotifications)
{
    Log log;
    Listener before{log, '<'}, after{log, '>'}, heard{log, 'a'};
    TwoBehaviours<kq::PeerConnector<void()>> source;
    OneBehaviour target;
    source.portConnectionChanging.addBehaviour<&Listener::hear>(&before);
    source.portConnectionChanged.addBehaviour<&Listener::hear>(&after);
    target.a.addBehaviour<&Listener::hear>(&heard);

    EXPECT_FALSE(source.isCompatible(target));
    EXPECT_TRUE(target.isCompatible(source));
    EXPECT_EQ(callsOf(log, [&] { EXPECT_TRUE(kq::connectPorts(source, target)); }), "<>");
    EXPECT_EQ(callsOf(log, [&] { source.a(); }), "a");
    EXPECT_TRUE(source.b.isUnconnected());

    auto copy = source.clone();
    EXPECT_TRUE(copy->isCompatible(source));
    EXPECT_EQ(callsOf(log, [&] { source.disconnectFrom(target); }), "<>");
    EXPECT_TRUE(source.a.isUnconnected());
}

TEST(Port, JoinsNothingToTheNullPortWhichSimulationsShare)
{
    Log log;
    Listener heard{log, 'a'};
    OneBehaviour first, second;
    first.portConnectionChanged.addBehaviour<&Listener::hear>(&heard);
    EXPECT_TRUE(kq::connectPorts(first, kq::NullPort::instance()));
    EXPECT_TRUE(kq::connectPorts(second, kq::NullPort::instance()));
    EXPECT_TRUE(second.portConnectionChanged.isUnconnected());
}

TEST(PortDeathTest, EndsTheProcessWhenBehavioursOfOneNameDontFit)
{
    TwoBehaviours<kq::PeerConnector<void()>> source;
    TwoBehaviours<kq::PeerConnector<void()>, kq::SlaveConnector<void()>> target;
    EXPECT_EXIT(source.connectTo(target), testing::ExitedWithCode(1), "");
}

TEST(Port, TakesOnlyQualifiedProtocolNames)
{
    const struct { const char *name; bool valid; } cases[] = {
        {"QOR::qx.QXBus", true}, {"Builtin.Control", true}, {"_a::b1::c.d", true},
        {"QXBus", false}, {"QOR::qx.QX.Bus", false}, {"QOR::.QXBus", false}, {"QOR::qx.", false}, {"1a.b", false}, {"", false},
    };
    for (const auto &test : cases) {
        kq::Port port;
        port.setProtocolName(test.name);
        EXPECT_EQ(port.getProtocolName(), test.valid ? test.name : "") << test.name;
    }
}
