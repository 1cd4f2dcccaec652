// Tests what the states of all cores have in common (CoreState): registers, run state, events between cores, callbacks, and floating-point
// exceptions.

#include "Core/State/CoreTraceSources.h"
#include "Core/State/TestCoreState.h"
#include "Features/CoreFeatures.h"

#include <gtest/gtest.h>

using namespace guest;

namespace {

// The state is constructed from the features, so they must be declared before it. Each test gets a
// new pair.
struct CoreStateTest : testing::Test {
    CoreFeatures features;
    TestCoreState state{features};
};

}

TEST_F(CoreStateTest, RegistersLieWhereTheArchitectureOverlapsThem)
{
    const struct {
        const char *rule;
        void *address;
        std::ptrdiff_t offset; // in bytes from V0; -1 if there is no address to give: it must be null
    } cases[] = {
        {"S5 is the second quarter of V1", state.getNarrowRegisterAddress(s0 + 5), 16 + 4},
        {"D3 is the upper half of V1", state.getRegisterAddress(d0 + 3), 16 + 8},
        {"Z2 and V2 are one", state.getVectorRegisterAddress(z0 + 2), 32},
        {"core registers have no 64-bit view", state.getRegisterAddress(r0 + 5), -1},
        {"the program counter has no storage", state.getNarrowRegisterAddress(pc32), -1},
        {"the zero register has no storage", state.registerAddress32(zero), -1},
        {"only decoders know the alternative stack pointer", state.registerAddress32(spAlternative), -1},
    };
    for (auto &test : cases) {
        // Offsets count from the start of V0, with the narrower views packed into the wider ones:
        // S5 lies at 5 * 4 = 20 bytes, D3 at 3 * 8 = 24 and V2 at 2 * 16 = 32.
        const auto *file = state.vectorRegister(0);
        EXPECT_EQ(test.address, test.offset < 0 ? nullptr : file + test.offset) << test.rule;
    }
    // This lookup also accepts the alternative stack pointer and maps it to R13, unlike
    // registerAddress32 in the table above.
    EXPECT_EQ(state.getNarrowRegisterAddress(sp), &state.r[13]);
    EXPECT_EQ(state.getNarrowRegisterAddress(spAlternative), &state.r[13]);
}

TEST_F(CoreStateTest, ConditionFlagsPackIntoTheUpperBits)
{
    // The lower 28 bits are no flags and must be dropped: 0xA1234567 leaves N and C, 0xA0000000.
    state.setNZCV(0xA1234567);
    EXPECT_EQ(state.getNZCV(), 0xA0000000u);
}

// A core that a debugger halts in standby keeps the level of its output.
TEST_F(CoreStateTest, StandbyOutputsFollowTheRunStateExceptWhileHalted)
{
    std::string log;
    // Adds a word for each call, so a repeated notification without a change of level would show
    // in the log.
    struct Wire {
        std::string &log;
        void set(kq::Signal::State state) { log += state == kq::Signal::Set ? "set " : "clear "; }
    } wire{log};
    kq::Signal listener;
    listener.setValue.addBehaviour<&Wire::set>(&wire);
    state.ports.standbyWfi.connectTo(listener);

    // The first StandbyWfi sets the output and the second changes nothing. Halted keeps it set, so
    // the StandbyWfi after it is no change either. Only the final Running clears it.
    for (const CoreRunState next : {CoreRunState::Running, CoreRunState::StandbyWfi, CoreRunState::StandbyWfi,
                                    CoreRunState::Halted, CoreRunState::StandbyWfi, CoreRunState::Running})
        state.setRunState(next);
    EXPECT_EQ(log, "set clear ");
}

TEST_F(CoreStateTest, EventOnTheSharedWireReachesAllCores)
{
    TestCoreState other(features);
    state.ports.event.connectTo(other.ports.event);
    // The core that sends the pulse sees its own event as well, not just the one connected to it.
    state.pulseEventLine();
    EXPECT_TRUE(state.eventRegister);
    EXPECT_TRUE(other.eventRegister);
}

// Otherwise a callback that always postpones itself again would keep the core from going on.
TEST_F(CoreStateTest, CallbackPostponedByACallbackWaitsForTheNextRound)
{
    struct Callback : CoreState::AsyncCallback {
        explicit Callback(CoreState &state)
            : state(state)
        {
        }
        void run() override
        {
            // Postpones itself in the first run only, so that the second round leaves nothing
            // queued.
            if (++runs == 1)
                state.postponeAsyncCallback(this);
        }
        CoreState &state;
        int runs = 0;
    } callback(state);

    state.postponeAsyncCallback(&callback);
    EXPECT_TRUE(state.hasPendingWork());
    // The callback queues itself again during this round, yet the count must be 1 afterwards. The
    // next round picks it up and makes it 2.
    state.runAsyncCallbacks();
    EXPECT_EQ(callback.runs, 1);
    state.runAsyncCallbacks();
    EXPECT_EQ(callback.runs, 2);

    state.postponeAsyncCallback(&callback);
    // A cancelled callback must not run, so the count stays at 2.
    state.cancelAsyncCallback(&callback);
    state.runAsyncCallbacks();
    EXPECT_EQ(callback.runs, 2);
}

// Events such as Inst come from translated code, so a new listener has to make the core discard
// its translations. Periodic and Sync need no such flush.
TEST_F(CoreStateTest, SubscriptionToTracedCodeHasItTranslatedAnew)
{
    const struct {
        CoreTrace source;
        bool flushes;
    } cases[] = {{CoreTrace::Inst, true}, {CoreTrace::BraDir, true}, {CoreTrace::Periodic, false}, {CoreTrace::Sync, false}};
    for (auto &test : cases) {
        kq::EventSourceBase &source = *(*state.traces)[test.source];
        std::uint32_t events = 0;
        // Cleared for each source, as a flag left by the one before would hide a missing request.
        state.runFlags = 0;
        source.RegisterCounter32(&events);
        EXPECT_EQ((state.runFlags & RunFlag::FlushCodeCache) != 0, test.flushes) << source.GetName();
        // The counter is a local variable of this iteration, so the source must not keep its
        // address.
        source.UnregisterCounter32(&events);
    }
    // A source that the features rule out leaves a null entry, so users of the table have to check
    // for it.
    EXPECT_EQ((*state.traces)[CoreTrace::DovoSRegs], nullptr) << "the core has no floating point";
}

TEST_F(CoreStateTest, FloatingPointExceptionsTrapOrAccumulate)
{
    // Bits of the exception flags. The matching enable bits lie 8 places higher, so IOC, 1, is
    // enabled by 0x100.
    enum : std::uint32_t { IOC = 1, OFC = 4, IXC = 0x10, IDC = 0x80 };
    const struct {
        const char *rule;
        std::uint32_t raised, enabled;
        // An exception that is raised can end up in either column or in neither. With IOC trapped,
        // IXC still accumulates; with OFC trapped, IXC is dropped.
        std::uint32_t pending, accumulated;
        bool suppressed = false, shownAll = false;
    } cases[] = {
        {"untrapped flags accumulate", IOC | IXC, 0, 0, IOC | IXC},
        {"an enabled exception traps", IOC, IOC, IOC, 0},
        {"an input denormal takes precedence and drops the rest", IDC | IXC, IDC | IXC, IDC, 0},
        {"an overflow hides the inexact result", OFC | IXC, OFC | IXC, OFC, 0},
        {"and does so when that isn't trapped", OFC | IXC, OFC, OFC, 0},
        {"others only accumulate", IOC | IXC, IOC, IOC, IXC},
        {"nothing traps while traps are suppressed", IOC, IOC, 0, IOC, true},
        {"software can learn of all that are trapped", OFC | IXC, OFC | IXC, OFC | IXC, 0, false, true},
        {"but not of others then", OFC | IXC, OFC, OFC, 0, false, true},
    };
    for (auto &test : cases) {
        // Flags accumulate in the state, so each case needs a new core.
        TestCoreState core(features);
        core.fpTrapsSuppressed = test.suppressed;
        core.fpTrapsShownAll = test.shownAll;
        core.accumulateFpExceptions(test.raised, test.enabled << 8);
        // True means that the remaining elements of a vector are skipped. If software is to see
        // all trapped exceptions, the elements have to go on, and the trap is reported when the
        // instruction finishes.
        EXPECT_EQ(core.finishFpElement(), test.pending && !test.shownAll) << test.rule << ": whether the other elements are left";
        EXPECT_EQ(core.finishFpInstruction(), test.pending != 0) << test.rule;
        EXPECT_EQ(core.fpPendingTraps, test.pending) << test.rule;
        // The enable bits were passed as an argument and not written to the state, so the
        // accumulated flags are all that is read here.
        EXPECT_EQ(core.getFpscr(), test.accumulated) << test.rule;
    }
}
