// Tests the GICv3 interrupt controller by itself: distributor, redistributors, and interrupts of guests. The cores are played by the tests.

#include "Debug/ComponentTraces.h"
#include "GIC/PlayedCores.h"

#include "Core/Interrupts/Affinity.h"
#include "Debug/Oski.h"
#include "Framework/ComponentTrace.h"
#include "Framework/EventSource.h"
#include "Framework/TraceListener.h"
#include "Registry/OskiProtocol.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <random>
#include <sstream>
#include <unistd.h>

using namespace gicTest;

// Plays software, devices and cores around an interrupt controller, and checks what each core is
// offered, what registers read back and what trace sources tell. Many tests use the GICv3IRITest
// fixture: its read, write and access helpers act as software on the register frames, while
// cores[] exchange messages with the controller and hold what they are offered. Derived fixtures
// hand other parameters to its constructor or prepare another routing state. The usual path is to
// choose group, priority and route, make an interrupt pending, then look at offered or call
// take(). Steps build on the state left by earlier ones, so their order matters.
struct WakeListener {
    explicit WakeListener(kq::Component &controller, std::uint32_t core)
    {
        // The behaviour is bound to this object's address, so a listener has to stay where it was
        // constructed; a copy would leave the signal calling the old object. An array of listeners
        // initialized from temporaries still works, because C++17 constructs such elements in
        // place.
        wake.setValue.addBehaviour<&WakeListener::set>(this);
        kq::connectPorts(controller.findPort("wake_request", core), wake);
    }
    // This follows the level and not the edge: when the controller lowers the request, isWoken
    // becomes false again. Tests rely on that to see a request withdrawn.
    void set(kq::Signal::State level) { isWoken = level == kq::Signal::Set; }

    kq::Signal wake;
    bool isWoken = false;
};

TEST_F(GICv3IRITest, HasEachCoresRegistersWhereTheyWereAskedFor)
{
    // Bit 4 marks the last frame of a run that lies together. The first core's frame lacks it and
    // the second's has it, so software that walks the frames stops after two, and the third core's
    // frame is a run of its own.
    constexpr std::uint64_t last = 1 << 4;
    EXPECT_EQ(access<std::uint64_t>(firstCore + type, false), 0u);
    EXPECT_EQ(access<std::uint64_t>(secondCore + type, false), 1ull << 32 | 1 << 8 | last);
    EXPECT_EQ(access<std::uint64_t>(farCore + type, false), 0x100ull << 32 | 2 << 8 | last);
}

// Both interrupts get the same Non-secure writes, so that the differences come from their groups
// alone. For the Secure one the writes are ignored and the reads give zero; the other one changes
// and is offered to the first core.
TEST_F(GICv3IRITest, NonSecureSoftwareDoesntTouchSecureInterrupts)
{
    constexpr unsigned secure = 40, own = 72;
    for (const unsigned id : {secure, own}) {
        write(distributor + priorities + id, 0xA0, true);
        write(distributor + pending + id / 32 * 4, 1u << id % 32, true);
    }
    EXPECT_EQ(read(distributor + priorities + secure), 0u);
    EXPECT_EQ(read(distributor + pending + 4), 0u);
    EXPECT_EQ(read(distributor + enables + 4, true), 0u);
    // Non-secure software sees only the lower half of the priorities, 0x80 to 0xFF, stretched to
    // the full range. Its 0xA0 is kept as 0x80 | 0xA0 >> 1 = 0xD0. The word write gave zeros to
    // the three interrupts that follow, which are kept as 0x80 each. Read back by Non-secure
    // software, 0xD0 is shifted left to 0xA0 and 0x80 to 0.
    EXPECT_EQ(read(distributor + priorities + own), 0x808080D0) << "the lower half";
    EXPECT_EQ(read(distributor + priorities + own, true), 0xA0u);
    EXPECT_EQ(cores[0].offered, own);
}

// The interrupt is made pending once, and only its route changes after that. Each write of the
// route has to take the interrupt from the core that was offered it and give it to the new one.
TEST_F(GICv3IRITest, InterruptsGoAlongWithTheirRoute)
{
    constexpr unsigned id = 80;
    write(distributor + routers + 8 * id, 0x000300);
    makePending(id);
    for (const CPU &core : cores)
        EXPECT_EQ(core.offered, none) << "there is no such core";
    write(distributor + routers + 8 * id, 0x000100);
    EXPECT_EQ(cores[2].offered, id);
    write(distributor + routers + 8 * id, 1);
    EXPECT_EQ(cores[2].offered, none);
    EXPECT_EQ(cores[1].take(), id);
    // Taking the interrupt turned it from pending to active, so its pending bit is gone although
    // nobody cleared it.
    EXPECT_EQ(read(distributor + pending + id / 32 * 4), 0u);
}

// Four interrupts are offered one after another while the second core sleeps. The test leaves open
// which of the other two gets each one and just demands that the sleeper is passed over.
TEST_F(GICv3IRITest, CoresTakeTurnsWithInterruptsForAnyOfThem)
{
    constexpr unsigned first = 90;
    write(secondCore + waker, 2); // sleeps
    for (unsigned id = first; id < first + 4; ++id) {
        write(distributor + routers + 8 * id, anyCore);
        makePending(id);
        const auto taker = std::ranges::find(cores, id, &CPU::offered);
        ASSERT_NE(taker, std::end(cores)) << id;
        EXPECT_NE(taker, cores + 1) << id;
        // Each interrupt is taken before the next one comes, so none waits in front of it. None is
        // deactivated either, which doesn't matter here since every round has an id of its own.
        taker->take();
    }
}

// The platform names a core of the other cluster second. Its frame and its link are the last ones all the same.
struct MixedClustersTest : GICv3IRITest {
    MixedClustersTest() : GICv3IRITest({{"CPU-affinities", "0.0.0.0, 0.0.1.0, 0.0.0.1"}}) {}
};

TEST_F(MixedClustersTest, TakeTurnsInTheOrderOfThePlatform)
{
    constexpr unsigned id = 90;
    write(distributor + routers + 8 * id, anyCore);
    for (const unsigned taker : {0, 2, 1, 0}) {
        makePending(id);
        EXPECT_EQ(cores[taker].take(), id);
        // Taking left the interrupt active, and an active interrupt isn't offered again. It has to
        // be made inactive here because each round uses the same id.
        write(distributor + 0x380 + id / 32 * 4, 1u << id % 32); // GICD_ICACTIVER
    }
}

// Software makes an interrupt active that was offered to the second core. Nobody has taken it, so turns begin anew.
TEST_F(GICv3IRITest, TurnsBeginAnewWhenSoftwareTakesAnInterruptByItself)
{
    constexpr unsigned id = 90;
    constexpr std::uint64_t setActive = 0x300, clearActive = 0x380, word = id / 32 * 4;
    write(distributor + routers + 8 * id, anyCore);
    makePending(id);
    ASSERT_EQ(cores[0].take(), id);
    // The interrupt is still active from the first core's take, so it becomes active and pending
    // and nobody is offered it. Only clearing the active state releases it, and then it is the
    // second core's turn.
    makePending(id);
    write(distributor + clearActive + word, 1u << id % 32);
    ASSERT_EQ(cores[1].offered, id);
    // An active interrupt can't be on offer, so this withdraws it from the second core while it
    // stays pending. When the active state is cleared again, the offer goes to the first core,
    // neither back to the second nor on to the third.
    write(distributor + setActive + word, 1u << id % 32);
    EXPECT_EQ(cores[1].offered, none);
    write(distributor + clearActive + word, 1u << id % 32);
    EXPECT_EQ(cores[0].offered, id);
}

// With this parameter a core can decline interrupts that are for any core, one bit of its control
// register for each group. Interrupts routed to that core by name aren't what these bits are for.
struct ChoosyCoresTest : GICv3IRITest {
    ChoosyCoresTest() : GICv3IRITest({{"DPG-bits-implemented", "1"}}) {}
};

// An interrupt for any core goes to another one when the core that it was offered to declines it.
TEST_F(ChoosyCoresTest, LeaveToOthersWhatTheyDeclineOrSwitchOff)
{
    constexpr unsigned id = 90;
    constexpr std::uint32_t declinesGroup1 = 1 << 25;
    // The far core sleeps, so just two cores are left to choose from, and an interrupt that one of
    // them gives up can only go to the other.
    write(farCore + waker, 2);
    write(distributor + routers + 8 * id, anyCore);
    makePending(id);
    // The test doesn't depend on whose turn it is. If the second core has the offer, first is 1
    // and other is 0; otherwise first is 0 and other is 1.
    const unsigned first = cores[1].offered == id, other = 1 - first;
    ASSERT_EQ(cores[first].offered, id);
    // The control register is the first one in a core's frame, so the frame's address is enough.
    // The write comes after the offer, which therefore has to be withdrawn and made to the other
    // core.
    write(frames[first], declinesGroup1);
    EXPECT_EQ(cores[first].offered, none);
    EXPECT_EQ(cores[other].offered, id);
    // The first core must accept the group again before the other one switches it off. Otherwise
    // no core would be left that could take the interrupt in the end.
    write(frames[first], 0);
    cores[other].enableGroups(0);
    EXPECT_EQ(cores[other].offered, none);
    EXPECT_EQ(cores[first].take(), id);
}

// Software chooses by GICD_CTLR.E1NWF whether an interrupt for any core wakes one when all of them sleep.
TEST_F(ChoosyCoresTest, AreWokenByInterruptsForAnyIfSoftwareWants)
{
    constexpr unsigned id = 90;
    // The value 0x37 switches on affinity routing for both security states (0x30) and all three
    // groups (7). The loop adds bit 7 to it in the second round.
    constexpr std::uint32_t on = 0x37, wakesForAny = 1 << 7;
    const WakeListener listeners[] = {WakeListener(*gic, 0), WakeListener(*gic, 1), WakeListener(*gic, 2)};
    write(distributor + routers + 8 * id, anyCore);
    for (const std::uint64_t frame : frames)
        write(frame + waker, 2);
    // The round without the bit has to come first. Nobody can take the interrupt there, so it is
    // still pending when the second round starts, and by then no core may have been woken.
    for (const std::uint32_t wakes : {0u, wakesForAny}) {
        write(distributor + control, on | wakes);
        makePending(id);
        // With the bit set exactly one of the three sleeping cores is woken, not all of them,
        // since a single one is enough to take the interrupt.
        EXPECT_EQ(std::ranges::count(listeners, true, &WakeListener::isWoken), wakes ? 1 : 0);
    }
}

// An interrupt waits behind another one for a core when software moves it to a group that the core declines.
TEST_F(ChoosyCoresTest, DontKeepWhatChangesItsGroup)
{
    constexpr unsigned urgent = 40, id = 41;
    constexpr std::uint64_t modifiers = 0xD00;
    // There are two moves, each refused in two ways. Writing the group register moves the
    // interrupt to Non-secure group 1, which bit 25 declines and the mask 5 leaves out. Writing
    // the modifier register moves it to Secure group 1, which bit 26 declines and the mask 3
    // leaves out. So in these masks bit 0 is group 0, bit 1 Non-secure group 1 and bit 2 Secure
    // group 1.
    const struct {
        std::uint64_t reg;
        std::uint32_t declined, others; // bits of GICR_CTLR, and the groups that the core's interface has on
        bool declines;
    } cases[] = {{groups, 1 << 25, 5, false}, {groups, 1 << 25, 5, true}, {modifiers, 1 << 26, 3, false}, {modifiers, 1 << 26, 3, true}};
    for (const auto &[reg, declined, others, declines] : cases) {
        // While the other two cores sleep, the interrupt for any core can only go to the first
        // one, where it ends up waiting behind the urgent one. The second core is woken later to
        // have somebody to move it to.
        for (const std::uint64_t other : {secondCore, farCore})
            write(other + waker, 2);
        write(firstCore, 0);
        // Both registers go back to zero, which puts interrupts 32 to 63 in group 0. The earlier
        // round has moved the interrupt out of it, and each round must start from there.
        for (const std::uint64_t each : {groups, modifiers})
            write(distributor + each + 4, 0);
        write(distributor + routers + 8 * id, anyCore);
        // A larger number is a lower priority, so 0x80 keeps this interrupt behind the urgent one.
        // The test is about an interrupt that waits at a core without being the one on offer.
        write(distributor + priorities + id, 0x80, false, 0);
        makePending(urgent);
        makePending(id);
        ASSERT_EQ(cores[0].offered, urgent);
        write(secondCore + waker, 0);
        cores[1].enableGroups();
        if (declines)
            write(firstCore, declined);
        else
            cores[0].enableGroups(others);
        // The interrupt is still in group 0, which the first core neither declines nor has
        // switched off, so it has no reason to move yet. This shows that the next write is what
        // moves it.
        EXPECT_EQ(cores[1].offered, none);
        // Only bit 9 is written, for interrupt 41. The urgent one, bit 8, gets a zero and so stays
        // in group 0 and with the first core.
        write(distributor + reg + 4, 1u << id % 32);
        EXPECT_EQ(cores[1].offered, id) << std::hex << reg << declines;
        // The register 0x80 above the one that sets pending bits clears them. It removes both
        // interrupts, so the next round starts with nothing on offer.
        write(distributor + pending + 0x80 + 4, ~0u);
        cores[0].enableGroups();
    }
}

TEST_F(ChoosyCoresTest, HaveNoSecureGroup1WithOneSecurityState)
{
    constexpr std::uint32_t declinesAll = 7 << 24, declinesSecureGroup1 = 1 << 26, ofNonSecure = 1 << 25;
    // Non-secure software writes all three bits, but only the one for its own group 1 is kept.
    // Secure software can then set all of them, and a Non-secure read still shows just that one.
    write(firstCore, declinesAll, true);
    EXPECT_EQ(read(firstCore), ofNonSecure);
    write(firstCore, declinesAll);
    EXPECT_EQ(read(firstCore), declinesAll);
    EXPECT_EQ(read(firstCore, true), ofNonSecure);
    write(distributor + control, 0);
    // Bit 6 leaves the controller with one security state. The groups are switched off by a write
    // of their own before that. Afterwards there is no Secure group 1, so its bit no longer holds
    // a value: 0x7000000 reads back as 0x3000000.
    write(distributor + control, 1 << 6);
    write(firstCore, declinesAll);
    EXPECT_EQ(read(firstCore), declinesAll & ~declinesSecureGroup1);
    for (const std::uint64_t reg : {0xD00, 0xE00}) { // GICR_IGRPMODR0, GICR_NSACR
        write(firstCore + privateFrame + reg, 1);
        EXPECT_EQ(read(firstCore + privateFrame + reg), 0u) << std::hex << reg;
    }
    // The register for Secure messages goes away with the second security state, so this must not
    // make interrupt 40 pending. It would show as bit 8 in the word for interrupts 32 to 63.
    write(distributor + 0x50, 40); // GICD_SETSPI_SR
    EXPECT_EQ(read(distributor + pending + 4), 0u);
}

struct RoutedByPlatformTest : GICv3IRITest {
    // The three parameters differ in what they leave to software: a fixed route can't be changed,
    // a reset value is only a start, and a mask says which bits of the route can be written.
    RoutedByPlatformTest() : GICv3IRITest({{"fixed-routed-spis", "80=0.0.0.1"}, {"irouter-reset-values", "81=0.0.1.0, 82=*"}, {"irouter-mask-values", "83=0.0.0.255"}}) {}
};

TEST_F(RoutedByPlatformTest, InterruptsGoWhereParametersSay)
{
    // The same value 0x101 is written to each route. Interrupt 80 is fixed and stays at 1, 81 and
    // 82 take the whole value, and 83 keeps just the lowest byte that its mask allows: 0x101 &
    // 0xFF = 1.
    const struct {
        unsigned id;
        std::uint32_t atReset, written;
    } cases[] = {{80, 1, 1}, {81, 0x100, 0x101}, {82, anyCore, 0x101}, {83, 0, 1}};
    for (const auto &[id, atReset, written] : cases) {
        EXPECT_EQ(read(distributor + routers + 8 * id), atReset) << id;
        write(distributor + routers + 8 * id, 0x101);
        EXPECT_EQ(read(distributor + routers + 8 * id), written) << id;
    }
}

TEST_F(RoutedByPlatformTest, TraceToolsHearOfFixedRoutesWhateverIsRoutedByAffinity)
{
    std::uint64_t kept = 0;
    tracesOf(*gic, "gic.rd_tl").FindTraceSource("ArchMsg.Warning.GICv3_MemoryMapped_IRouterRegWrittenWhenValueIsFixed")->RegisterCounter64(&kept);
    write(distributor + routers + 8 * 80, 0x101);
    write(distributor + control, 0);
    write(distributor + routers + 8 * 80, 0x101);
    EXPECT_EQ(kept, 2u);
}

TEST(GICv3Routing, TellsUsersWhichValuesTheControllerCannotHold)
{
    const struct {
        const char *parameter, *value, *message;
    } cases[] = {
        {"fixed-routed-spis", "40=1.0.0.1", "The fixed affinity value 1.0.0.1 specified in fixed-routed-spis parameter for interrupt 40 is not valid. The affinity3 value"},
        {"irouter-default-reset", "2.0.0.1", "The default reset value 2.0.0.1 specified in irouter-default-reset parameter is not valid. The affinity3 value"},
        {"vPE-table-entry-size-in-doubleword", "4", "at least 5 double words. Overwriting the value for vPE-table-entry-size-in-doubleword with 5"},
    };
    for (const auto &[parameter, value, message] : cases) {
        testing::internal::CaptureStdout();
        make("GICv3IRI", {{"CPU-affinities", "0.0.0.0"}, {parameter, value}, {"A3-affinity-supported", "0"}, {"has-gicv4.1", "1"}, {"virtual-lpi-support", "1"}});
        EXPECT_NE(testing::internal::GetCapturedStdout().find(message), std::string::npos) << parameter;
    }
    // A mask is a set of bits, so the star that stands for any core in a reset value makes no
    // sense here. In contrast to the values above this one ends the construction with an
    // exception.
    EXPECT_THROW(make("GICv3IRI", {{"CPU-affinities", "0.0.0.0"}, {"irouter-mask-values", "40=*"}}), std::runtime_error);
}

struct OnePropertyTableTest : GICv3IRITest {
    OnePropertyTableTest() : GICv3IRITest({{"monolithic", "1"}, {"direct-lpi-support", "1"}}) {}
};

// The table's address is written through the first core's frame and read through the far core's.
// With this parameter the redistributors share one register, so software needn't write it for each
// core.
TEST_F(OnePropertyTableTest, HoldsForAllCores)
{
    constexpr std::uint64_t propertyTable = 0x70;
    write(firstCore + propertyTable, 0x5000F);
    EXPECT_EQ(read(farCore + propertyTable), 0x5000Fu);
}

struct NonMaskablesTest : GICv3IRITest {
    NonMaskablesTest() : GICv3IRITest({{"has_nmi", "1"}}) {}
};

// The test goes through one shared interrupt in the distributor's frame and one private one in the
// first core's. Each is made non-maskable in group 1, moved to group 0, and has to behave as an
// ordinary one there, in its register as well as in the order of delivery.
TEST_F(NonMaskablesTest, AreOrdinaryInGroup0)
{
    constexpr std::uint64_t nonMaskables = 0xF80;
    constexpr unsigned shared = 80, better = 40, own = 20;
    const struct {
        std::uint64_t frame;
        unsigned id;
    } cases[] = {{distributor, shared}, {firstCore + privateFrame, own}};
    for (const auto &[frame, id] : cases) {
        const std::uint64_t word = id / 32 * 4;
        const std::uint32_t bit = 1u << id % 32;
        write(frame + groups + word, bit);
        write(frame + enables + word, bit);
        write(frame + nonMaskables + word, bit);
        write(frame + priorities + id, 0x80, false, 0);
        // The bit isn't cleared by the move to group 0, it is only hidden: it reads as zero, a
        // write of zero is ignored, and it is back once the interrupt returns to group 1.
        write(frame + groups + word, 0);
        EXPECT_EQ(read(frame + nonMaskables + word), 0u);
        write(frame + nonMaskables + word, 0);
        write(frame + groups + word, bit);
        EXPECT_EQ(read(frame + nonMaskables + word), bit) << "what group 0 doesn't have can't be written";
        write(frame + groups + word, 0);
        write(frame + pending + word, bit);
        // Interrupt 40 has the better priority. If the non-maskable bit still counted in group 0,
        // the other one would come first in spite of its 0x80.
        makePending(better);
        EXPECT_EQ(cores[0].take(), better) << "of a higher priority than " << id;
        EXPECT_EQ(cores[0].take(), id);
        // The better interrupt is used in both rounds, and after take() it is active. Unless it is
        // deactivated, it can't be offered again in the second round. The other id differs from
        // round to round and can stay active.
        Command end(Command::Deactivate, better, 0);
        end.set(10, 8, 7);
        cores[0].comms.send(end);
    }
    constexpr std::uint64_t secureGroup1 = 0xD00, frame = firstCore + privateFrame;
    write(distributor + control, 0x30);
    write(distributor + control, 0x70);
    // Interrupt 1 gets the modifier for Secure group 1 and the non-maskable bit. With one security
    // state the modifier has no effect, so the interrupt remains in group 0, where the second bit
    // reads as zero.
    for (const std::uint64_t reg : {secureGroup1, nonMaskables})
        write(frame + reg, 2);
    EXPECT_EQ(read(frame + nonMaskables), 0u) << "with one security state, there is no Secure group 1";
}

// A busy core leaves messages unanswered until it catches up, so the controller and the core
// disagree for a while about what is on offer. The test has two such races: an interrupt that is
// gone before the core looks, and one that the core takes although it was routed away.
TEST_F(GICv3IRITest, InterruptsComeAndGoWhileACoreIsBusy)
{
    constexpr std::uint64_t clearPending = 0x280;
    makePending(70);
    cores[0].isBusy = true;
    makePending(65); // the better one
    // This is the word for interrupts 64 to 95, so bit 1 is interrupt 65. It comes and goes while
    // the core isn't looking, and interrupt 70 has to be on offer again afterwards.
    write(distributor + clearPending + 8, 1 << 1);
    cores[0].catchUp();
    EXPECT_EQ(cores[0].take(), 70u);

    makePending(71);
    cores[0].isBusy = true;
    // The new core is offered the interrupt before the busy one has answered. If the busy core
    // then takes it first, the offer to the other one must be withdrawn, or the interrupt would be
    // handled twice.
    write(distributor + routers + 8 * 71, 1);
    EXPECT_EQ(cores[1].offered, 71u);
    EXPECT_EQ(cores[0].take(), 71u);
    EXPECT_EQ(cores[1].offered, none) << "another core was faster";
}

TEST_F(GICv3IRITest, TheBestInterruptIsOfferedAndOthersWait)
{
    constexpr unsigned low = 100, high = 101;
    // One word holds four priorities, one byte each: interrupt 100 gets 0xA0 and 101 gets 0x80.
    // The smaller number wins, so 101 displaces the offer of 100, which returns once 101 is taken.
    write(distributor + priorities + low, 0xA0 | 0x80 << 8);
    makePending(low);
    EXPECT_EQ(cores[0].offered, low);
    makePending(high);
    EXPECT_EQ(cores[0].take(), high);
    EXPECT_EQ(cores[0].take(), low);
    EXPECT_EQ(cores[0].offered, none);
}

// A sleeping core is offered nothing. Its wake request is raised instead, and falls when the core
// is awake again; only then is the interrupt delivered, without being made pending once more.
TEST_F(GICv3IRITest, SleepingCoresAreWoken)
{
    const WakeListener core(*gic, 0);
    write(firstCore + waker, 2);
    makePending(70);
    EXPECT_EQ(cores[0].offered, none);
    EXPECT_TRUE(core.isWoken);
    write(firstCore + waker, 0);
    cores[0].enableGroups();
    EXPECT_FALSE(core.isWoken);
    EXPECT_EQ(cores[0].take(), 70u);
}

// Firmware asks for each step, and waits until the register shows it.
TEST_F(GICv3IRITest, RedistributorsFallAsleepAfterTheirCores)
{
    // Bits 0 and 1 are what software asks for, bits 2 and 31 are answers: the link to the core is
    // at rest, and the redistributor is too.
    constexpr std::uint32_t sleep = 1, coreSleeps = 2, linkSleeps = 4, quiescent = 1u << 31;
    write(firstCore + waker, sleep);
    EXPECT_EQ(read(firstCore + waker), 0u) << "the core is awake";
    write(firstCore + waker, coreSleeps);
    EXPECT_EQ(read(firstCore + waker), coreSleeps | linkSleeps);
    write(firstCore + waker, coreSleeps | sleep);
    EXPECT_EQ(read(firstCore + waker), quiescent | linkSleeps | coreSleeps | sleep);
    // The core can't be marked as awake while its redistributor still sleeps, so this write
    // changes nothing. The way back is the reverse of the way in: first clear the redistributor's
    // bit, then the core's.
    write(firstCore + waker, sleep);
    EXPECT_EQ(read(firstCore + waker), quiescent | linkSleeps | coreSleeps | sleep) << "in the other order";
    write(firstCore + waker, coreSleeps);
    write(firstCore + waker, 0);
    EXPECT_EQ(read(firstCore + waker), 0u);
}

TEST_F(GICv3IRITest, RedistributorsOfSomeProductsWakeWithTheirPower)
{
    constexpr std::uint64_t power = firstCore + 0x24;
    constexpr std::uint32_t isOff = 1, sleep = 1, coreSleeps = 2;
    gic = make("OrbCinder", {{"CPU-affinities", "0.0.0.0"}, {"reg-base", "0x10000"}, {"reg-base-per-redistributor", "0.0.0.0=0x100000"}});
    // The fixture's helpers go through port, which was connected to the controller that the
    // assignment above has destroyed. It has to be connected to the new one before the next
    // access.
    port.connectTo(gic->findPort("qxbus_s"));
    write(firstCore + waker, coreSleeps | sleep);
    write(power, isOff);
    write(power, 0);
    // Switching the power off and on again clears the redistributor's own sleep bit. The core's
    // bit remains, so the core still counts as asleep until software wakes it.
    EXPECT_EQ(read(firstCore + waker) & (coreSleeps | sleep), coreSleeps);
    write(firstCore + 0x20, ~0u);
    EXPECT_EQ(read(firstCore + 0x20), 0x80000071u);
}

// The result is sorted by affinity, which brings the cores of a cluster together, and duplicates
// are dropped: 1 is given twice and appears once.
TEST(GICv3Affinities, CoresOfAClusterFollowEachOther)
{
    EXPECT_EQ(groupByCluster({0, 0x100, 1, 0x101, 0x1000000, 0x10000, 2, 1}), (std::vector<std::uint32_t>{0, 1, 2, 0x100, 0x101, 0x10000, 0x1000000}));
}

TEST_F(GICv3IRITest, NarrowWritesChangeTheirBytesOnly)
{
    constexpr unsigned id = 80;
    write(distributor + routers + 8 * id, 0x030201);
    // The fourth argument is the size as a power of two, so 0 is a single byte. Only the second
    // byte of the route changes, from 0x030201 to 0x030701.
    write(distributor + routers + 8 * id + 1, 7, false, 0);
    EXPECT_EQ(access<std::uint64_t>(distributor + routers + 8 * id, false), 0x030701u);
    write(distributor + priorities + id, 0x40404040); // only Secure software can give priorities below 0x80
    // This is a Non-secure write of one byte. 0x20 becomes 0x80 | 0x20 >> 1 = 0x90, while the
    // Secure values of 0x40 beside it stay as they are.
    write(distributor + priorities + id + 1, 0x20, true, 0);
    EXPECT_EQ(read(distributor + priorities + id), 0x40409040u);
    write(distributor + enables + 0x80 + id / 32 * 4, ~0u);
    // Byte 80 / 8 = 10 of the enable registers holds the bits of interrupts 80 to 87, so writing 1
    // there enables just interrupt 80. The word that contains it was cleared before, and so
    // exactly bit 16 is left.
    write(distributor + enables + id / 8, 1, false, 0);
    EXPECT_EQ(read(distributor + enables + id / 32 * 4), 1u << id % 32);
}

TEST_F(GICv3IRITest, SoftwareLearnsOfWrongAccesses)
{
    // Each wrong access sets a bit of its own: reading a reserved address 1, writing a read-only
    // register 8, reading a write-only one 4. Together that is 13. The Non-secure write to the
    // Secure message register would count as 2, if it were told at all.
    constexpr std::uint64_t status = 0x10, reserved = 0xFF00, messageSetter = 0x40, secureMessageSetter = 0x50;
    read(distributor + reserved, true);
    write(distributor + type - 4, 1, true);
    read(distributor + messageSetter, true);
    write(distributor + secureMessageSetter, 1, true);
    EXPECT_EQ(read(distributor + status, true), 1u | 8 | 4) << "but not that a register is only for the other security state";
    EXPECT_EQ(read(distributor + status), 0u) << "the other security state's";
    // Bits are cleared by writing ones to them. 9 clears 1 and 8 and so leaves the 4, which shows
    // that each is cleared by itself.
    write(distributor + status, 9, true);
    EXPECT_EQ(read(distributor + status, true), 4u);
}

// The debugger's interface is reached through the map that the component fills. Groups, then the
// registers of a group, then values are asked for in that order, since each step needs the ids or
// counts of the one before.
TEST_F(GICv3IRITest, DebuggersFindRegistersByNameAndChangeNothing)
{
    constexpr std::uint64_t status = 0x10;
    kq::OskiMap interfaces;
    gic->populateOskiMap(interfaces, "");
    auto &target = dynamic_cast<zorvane::Oski &>(*interfaces.at("gic")->ObtainInterface("zorvane.Oski2", 0, nullptr));
    std::array<zorvane::OskiRegGroup_t, 8> groups;
    std::uint32_t count = 0;
    ASSERT_EQ(target.OskiRegGetGroups(0, groups.size(), &count, groups.data()), zorvane::OskiStatusOk);
    ASSERT_EQ(count, 4u) << "the distributor's, and one for each core";
    EXPECT_STREQ(groups[0].name, "GICD Registers");
    EXPECT_STREQ(groups[3].name, "GICR Registers (0.0.1.0)");
    std::vector<zorvane::OskiRegInfo_t> infos(groups[0].registers);
    ASSERT_EQ(target.OskiRegGetMap(groups[0].id, 0, groups[0].registers, &count, infos.data()), zorvane::OskiStatusOk);
    // Looks a register up by its name and reads it by its number. The initializer sets the other
    // members of value to zero, so a register of 32 bits can be copied as 64 without picking up
    // undefined bytes.
    const auto valueOf = [&](const char *name) {
        const auto info = std::ranges::find(infos, std::string(name), &zorvane::OskiRegInfo_t::name);
        EXPECT_NE(info, infos.end()) << name;
        zorvane::OskiReg_t value{.number = info->number};
        EXPECT_EQ(target.OskiRegRead(1, &value, &count), zorvane::OskiStatusOk) << name;
        std::uint64_t number = 0;
        std::memcpy(&number, value.bytes, sizeof number);
        return number;
    };
    makePending(70);
    EXPECT_EQ(valueOf("GICD_CTLR"), 0x37u);
    EXPECT_EQ(valueOf("GICD_ISPENDR2"), 1u << 70 % 32);
    EXPECT_EQ(valueOf("GICD_IROUTER70"), 0u);
    // Reading through the debugger leaves no trace in the status register, and the interrupt is
    // still there to be taken afterwards.
    EXPECT_EQ(read(distributor + status), 0u);
    EXPECT_EQ(cores[0].take(), 70u);
}

TEST_F(GICv3IRITest, TraceToolsSeeAccessesToRegisters)
{
    auto &traces = tracesOf(*gic, "gic.rd_tl");
    std::uint64_t reads = 0, writes = 0, wrong = 0;
    traces.FindTraceSource("GICv3_Distributor.MemoryMapped_Read")->RegisterCounter64(&reads);
    traces.FindTraceSource("GICv3_Distributor.MemoryMapped_Write")->RegisterCounter64(&writes);
    traces.FindTraceSource("ArchMsg.Warning.GICv3_Distributor.MemoryMapped_ReadReserved")->RegisterCounter64(&wrong);
    std::uint64_t written = 0;
    // The listener keeps the last value written, beside the plain counters. The event shows the
    // whole register after a narrow write: 0x20 in byte 0 from the first write and 0x40 in byte 2
    // from the second give 0x400020.
    const kq::TraceListener listener(*traces.FindTraceSource("GICv3_Distributor.MemoryMapped_Write"), [&](const kq::TraceEvent &event) { written = event.number("VALUE"); });
    write(distributor + priorities + 80, 0x20);
    write(distributor + priorities + 82, 0x40, false, 0);
    EXPECT_EQ(written, 0x400020u) << "where it lies in the register, beside others";
    read(distributor + 0xFF00);
    EXPECT_EQ(writes, 2u);
    EXPECT_EQ(wrong, 1u);
    // The read of a reserved address counts as a read and as a wrong one. The exchange sets the
    // counter back to zero, so that the 64-bit read below can be counted by itself; it appears as
    // two reads of 32 bits.
    EXPECT_EQ(std::exchange(reads, 0), 1u);
    access<std::uint64_t>(distributor + routers + 8 * 80, false);
    EXPECT_EQ(reads, 2u) << "both halves, while nobody asks for the whole";
}

TEST_F(GICv3IRITest, TraceToolsHearWhatBecomesOfInterrupts)
{
    constexpr unsigned id = 80, absent = 960;
    // Each row names a trace source and how often it has to fire during the whole sequence below.
    // Rows with 0 are for sources that must stay silent, so an additional access in the sequence
    // can break rows that seem unrelated.
    const struct {
        const char *unit, *name;
        std::uint64_t expected;
    } cases[] = {
        {"gic.rd_tl", "ArchMsg.Warning.GICv3_MemoryMapped_IgnoredPendingChange", 1}, {"gic.rd_tl", "ArchMsg.Warning.GICv3_MemoryMapped_ChangeUnimplementedSPI", 1},
        {"gic.rd_tl", "ArchMsg.Warning.GICv3_MemoryMapped_AccessInIncorrectAREState", 1}, {"gic.rd_0_0_0_0", "GICv3-PITS.TrackPending", 1},
        {"gic.rd_0_0_0_0", "GICv3-PITS.TrackSent", 1}, {"gic.rd_0_0_0_0", "GICv3-PITS.TrackActive", 1}, {"gic.rd_0_0_0_0", "ArchMsg.Warning.GICv3_SGI_Dropped", 1},
        {"gic.rd_0_0_0_0", "GICv3_Redistributor_Comms_ReceiveBelow", 1}, {"gic.rd_tl", "GICv3_RegUpdated32", 2},
        {"gic.rd_0_0_0_0", "ArchMsg.Warning.GICv3_SGIDiscardedDueToInvalidTarget", 2}, {"gic.rd_tl", "ArchMsg.Warning.GICv3_SGIDiscardedDueToInvalidTarget", 0},
        {"gic.rd_tl", "ArchMsg.Warning.GICv3_MemoryMapped_SPISpecifiedOutOfRange", 1}, {"gic.rd_tl", "ArchMsg.Warning.GICv3_MemoryMapped_NSWriteToSecureInterrupt", 0},
        {"gic.rd_tl", "GICv3_InterruptSetReservedGroup", 0}, {"gic.rd_0_0_0_1", "GICv3_InterruptSetReservedGroup", 0},
        {"gic.rd_tl", "ArchMsg.Warning.GICv3_CFGSDISABLE_unsupported", 1},
    };
    // The trace sources hold the addresses of these counters. A plain array of fixed size keeps
    // them in place, which a growing container wouldn't do.
    std::uint64_t counts[std::size(cases)] = {};
    for (std::size_t i = 0; i < std::size(cases); ++i)
        tracesOf(*gic, cases[i].unit).FindTraceSource(cases[i].name)->RegisterCounter64(&counts[i]);
    // The second write finds the interrupt pending already and is told as an ignored change.
    // Interrupt 960 isn't implemented and gives a warning of its own.
    makePending(id);
    makePending(id);
    makePending(absent);
    for (const unsigned routed : {id, absent, 1020u})
        read(distributor + routers + 8 * routed);
    for (const std::uint64_t reg : {groups, enables, pending})
        write(secondCore + privateFrame + reg, 1 << 20);
    kq::Signal lock;
    kq::connectPorts(lock, gic->findPort("cfgsdisable"));
    for (const bool level : {true, false})
        lock.drive(level);
    // Interrupts 0 to 31 are routed by affinity and so are found with the redistributors. This
    // read through the distributor reaches none of them and is what counts as an access in the
    // wrong state.
    read(distributor + enables);
    cores[0].take();
    Command send(Command::GenerateSGI); // of group 0, to the first core, where this interrupt is in another group
    send.set(6, true);
    send.set(5, 4, Command::ASGI1R);
    send.set(31, 16, 1);
    cores[1].comms.send(send);
    // Bits 5 and 6 of the list of targets name two cores that don't exist. That makes two
    // warnings, told by the sender's redistributor and not by the distributor.
    send.set(31, 16, 3 << 5); // none of these is there
    cores[1].comms.send(send);
    cores[0].enableGroups();
    for (std::size_t i = 0; i < std::size(cases); ++i)
        EXPECT_EQ(counts[i], cases[i].expected) << cases[i].name;
}

// Which groups of interrupts software can send by each register. Secure software can open the Secure ones to others.
TEST_F(GICv3IRITest, SoftwareSendsTheInterruptsThatItMay)
{
    constexpr std::uint64_t modifiers = 0xD00, clearing = 0x280, permissions = 0xE00;
    constexpr std::uint32_t group0 = 1, secureGroup1 = 2, nonSecureGroup1 = 4, all = 7; // interrupts 0 to 2
    constexpr std::uint32_t withoutStates = group0 | secureGroup1; // group 0 when there is only one security state, though GICR_IGRPMODR0 was written before
    // Each interrupt has two bits of permission. 01 opens the interrupt to Non-secure requests for
    // group 0, and 10 opens it to those for Secure group 1 as well. The patterns repeat this for
    // interrupts 0 to 2.
    constexpr std::uint32_t closed = 0, forGroup0 = 0b010101, forBoth = 0b101010;
    write(secondCore + privateFrame + groups, nonSecureGroup1);
    write(secondCore + privateFrame + modifiers, secureGroup1);
    // The expected values are masks of the interrupts that become pending. For a Non-secure SGI1R
    // with forGroup0 that is 5: interrupt 2 is Non-secure anyway, interrupt 0 is opened by the
    // permission, and interrupt 1 would need 10. The rows with one security state come last,
    // because nothing in the loop switches back to two.
    const struct {
        bool isNonSecure;
        unsigned reg;
        std::uint32_t permission, expected;
        bool hasOneState = false;
    } cases[] = {
        {false, Command::SGI0R, closed, group0}, {false, Command::SGI1R, closed, secureGroup1}, {false, Command::ASGI1R, closed, nonSecureGroup1},
        {true, Command::SGI0R, closed, 0}, {true, Command::SGI1R, closed, nonSecureGroup1}, {true, Command::ASGI1R, closed, 0},
        {true, Command::SGI0R, forGroup0, group0}, {true, Command::SGI1R, forGroup0, group0 | nonSecureGroup1}, {true, Command::ASGI1R, forGroup0, group0},
        {true, Command::SGI0R, forBoth, group0}, {true, Command::SGI1R, forBoth, all}, {true, Command::ASGI1R, forBoth, group0 | secureGroup1},
        {false, Command::SGI0R, closed, withoutStates, true}, {false, Command::SGI1R, closed, withoutStates, true}, {false, Command::ASGI1R, closed, nonSecureGroup1, true},
        {true, Command::SGI0R, closed, withoutStates, true}, {true, Command::SGI1R, closed, all, true}, {true, Command::ASGI1R, closed, withoutStates, true},
    };
    for (const auto &[isNonSecure, reg, permission, expected, hasOneState] : cases) {
        if (hasOneState)
            write(distributor + control, 0x70);
        write(secondCore + privateFrame + permissions, permission);
        // Each round sends all three interrupts to the second core by the same register, and the
        // pending bits show which got through. They are cleared after that, as leftovers would
        // count in the next round.
        for (unsigned id = 0; id < 3; ++id) {
            Command send(Command::GenerateSGI);
            send.set(5, 4, reg);
            send.set(6, isNonSecure);
            send.set(15, 12, id);
            send.set(31, 16, 1 << 1);
            cores[0].comms.send(send);
        }
        EXPECT_EQ(read(secondCore + privateFrame + pending), expected) << isNonSecure << ' ' << reg << ' ' << permission << hasOneState;
        write(secondCore + privateFrame + clearing, all);
    }
}

// Secure software sends to the wrong group: by a system register, and by that of version 2 if Secure interrupts are as there.
TEST(GICv3SentInterrupts, TellTraceToolsWhatTheyAreWhenTheyAreDropped)
{
    constexpr unsigned id = 5;
    constexpr std::uint64_t modifiers = 0xD00, send = 0xF00;
    constexpr std::uint32_t allRouted = 0x30, onlyNonSecureRouted = 0x20, toOthers = 1 << 24, asGroup1 = 1 << 15;
    // The first digit says whether the interrupt was enabled, the second whether it was in a group
    // 1. When everything is routed by affinity, the modifier puts it in Secure group 1. When
    // Secure interrupts are as in version 2, the modifier is ignored and it is in group 0. The
    // distributor's register for sending does something only in that second case, hence the
    // additional entry.
    const struct {
        std::uint32_t routing;
        bool isOn;
        const char *told; // for each way to send: whether the interrupt is enabled, and whether it is in a group 1
    } rows[] = {{allRouted, true, "sent 11 "}, {allRouted, false, "sent 01 "}, {onlyNonSecureRouted, true, "sent 10 to all 10 "}, {onlyNonSecureRouted, false, "sent 00 to all 00 "}};
    for (const auto &[routing, isOn, expected] : rows) {
        // Each row needs a fresh controller, since it starts with another routing. The fixture is
        // therefore constructed by hand; TestBody is pure virtual in the test framework and has to
        // be defined for that.
        struct Controller final : GICv3IRITest {
            explicit Controller(std::uint32_t routing) : GICv3IRITest({}, routing) {}
            void TestBody() override {}
        } system(routing);
        auto &traces = tracesOf(*system.gic, "gic.rd_0_0_0_1");
        std::ostringstream told;
        const auto listen = [&](const char *source, const char *name) {
            return kq::TraceListener(*traces.FindTraceSource(source), [&told, name](const kq::TraceEvent &event) { told << name << ' ' << event.number("ENABLED") << event.number("INTERRUPT_NS") << ' '; });
        };
        const auto sent = listen("ArchMsg.Warning.GICv3_SGI_Dropped", "sent"), toAll = listen("ArchMsg.Warning.GICv3_SGI_GICD_SGIR_BRoadcast_Dropped", "to all");
        // For version 2 each core has its own copy of the private registers behind the same
        // address. The id of a core's accesses tells the distributor whose copy is meant.
        for (std::uint32_t i = 0; i < 2; ++i)
            system.cores[i].comms.setAXIMasterID(i);
        system.write(secondCore + privateFrame + modifiers, 1 << id); // without effect on interrupts of version 2
        // Where the interrupt is enabled depends on the routing: in the second core's own frame,
        // or in the distributor under the id of that core. The other register would have no
        // effect.
        system.write((routing == allRouted ? secondCore + privateFrame : distributor) + enables, isOn << id, false, 2, 1);
        Command command(Command::GenerateSGI);
        command.set(5, 4, Command::SGI0R);
        command.set(15, 12, id);
        command.set(31, 16, 1 << 1);
        system.cores[0].comms.send(command);
        system.write(distributor + send, toOthers | asGroup1 | id);
        EXPECT_EQ(told.str(), expected) << std::hex << routing << isOn;
    }
}

// Software sends an interrupt to the second core, and once more before that core has taken it.
TEST_F(GICv3IRITest, TraceToolsHearWhetherASentInterruptIsNew)
{
    constexpr unsigned id = 5;
    write(secondCore + privateFrame + groups, 1 << id);
    auto &traces = tracesOf(*gic, "gic.rd_0_0_0_1");
    std::vector<std::string> told;
    const auto hear = [&](const kq::TraceEvent &event) { told.emplace_back(event.text("REG_NAME")); };
    const kq::TraceListener updates(*traces.FindTraceSource("GICv3_RegUpdated32"), hear);
    const kq::TraceListener repetitions(*traces.FindTraceSource("ArchMsg.Warning.GICv3_MemoryMapped_IgnoredPendingChange"), hear);
    Command send(Command::GenerateSGI);
    send.set(5, 4, Command::SGI1R);
    send.set(6, true);
    send.set(15, 12, id);
    send.set(31, 16, 1 << 1);
    // Nobody enables the interrupt, so it stays pending after the first message. The first one is
    // told as a change of the pending register, and the second, which changes nothing, as a
    // warning that names the register used for sending.
    for (unsigned times = 0; times < 2; ++times)
        cores[0].comms.send(send);
    EXPECT_EQ(told, (std::vector<std::string>{"GICR_ISPENDR0", "ICC_SGI1R_EL1"}));
}

TEST_F(GICv3IRITest, TraceToolsHearOfWiresWithoutAnInterrupt)
{
    auto &traces = tracesOf(*gic, "gic.rd_tl");
    std::vector<std::uint64_t> changed, wrong;
    const kq::TraceListener changes(*traces.FindTraceSource("GICv3_SPISignalChanged"), [&](const kq::TraceEvent &event) { changed.push_back(event.number("INTERRUPT_ID")); });
    const kq::TraceListener refusals(*traces.FindTraceSource("ArchMsg.Warning.GICv3_MemoryMapped_SPISpecifiedOutOfRange"),
                                     [&](const kq::TraceEvent &event) { wrong.push_back(event.number("INTERRUPT_ID")); });
    // A port's index is counted from the first interrupt of its range: wire 900 is interrupt 32 +
    // 900 = 932, and the extended wire 3 is 4096 + 3 = 4099. The second port can be connected even
    // though this controller has no extended interrupts.
    for (const auto &[port, number] : {std::pair{"spi_in", 900}, {"extended_spi_in", 3}}) {
        kq::Signal wire;
        ASSERT_TRUE(kq::connectPorts(wire, gic->findPort(port, number))) << port;
        // Driving the same level twice is one change, so these three calls give two events for
        // each wire. For the wire without an interrupt both are also told as out of range.
        for (const bool level : {true, true, false})
            wire.drive(level);
    }
    EXPECT_EQ(changed, (std::vector<std::uint64_t>{932, 932, 4099, 4099}));
    EXPECT_EQ(wrong, (std::vector<std::uint64_t>{4099, 4099}));
}

TEST_F(GICv3IRITest, RedistributorsTellOfInterruptsThatEndBeforeTheirCoreWakes)
{
    constexpr unsigned id = 80;
    constexpr std::uint64_t ended = 0x280;
    std::uint64_t dropped = 0;
    tracesOf(*gic, "gic.rd_0_0_0_0").FindTraceSource("ArchMsg.Info.GICv3_DroppedInternalPacket")->RegisterCounter64(&dropped);
    // Both rounds make an interrupt pending and clear it. An awake core was offered it and the
    // offer is withdrawn; for a sleeping core it ends at the redistributor, which tells once. So
    // the count equals the flag, 0 and then 1.
    for (const bool sleeps : {false, true}) {
        write(firstCore + waker, sleeps ? 2 : 0);
        makePending(id);
        write(distributor + ended + id / 32 * 4, 1u << id % 32);
        EXPECT_EQ(dropped, sleeps);
    }
}

TEST_F(GICv3IRITest, RedistributorsTellWhenNobodyHasConnectedTheirCore)
{
    std::uint64_t dropped = 0;
    tracesOf(*gic, "gic.rd_0_0_0_0").FindTraceSource("ArchMsg.Warning.GICv3_DroppedInternalPacket")->RegisterCounter64(&dropped);
    makePending(80);
    EXPECT_EQ(dropped, 0u);
    // The core is cut off only after an interrupt was delivered without a drop. Putting it to
    // sleep needs a message to it, which can't arrive any more, and waking it prints a line for
    // the user.
    gic->findPort("redistributor_m", 0).disconnectAll();
    write(firstCore + waker, 2); // puts the core to sleep
    EXPECT_NE(dropped, 0u);
    testing::internal::CaptureStdout();
    write(firstCore + waker, 0);
    EXPECT_NE(testing::internal::GetCapturedStdout().find("Core 0.0.0.0 gets no interrupts"), std::string::npos);
}

TEST_F(GICv3IRITest, RedistributorsTellOfAccessesThatReachNoInterrupt)
{
    constexpr std::uint64_t modifiers = 0xD00, active = 0x300, kinds = 0xC00;
    // Without affinity routing, private interrupts are found with the distributor, and accesses to
    // the redistributor reach none. There are exceptions in the rows: the group register stays
    // usable, and the active register can be read without a report but not written. The name in a
    // row is that of the register hit, as with priorities + 20, the fifth word.
    const struct {
        std::uint64_t reg;
        bool isNonSecure, isWrite;
        std::uint32_t control; // which interrupts are routed by affinity: the Secure ones, the others
        const char *told;      // null: nothing
    } cases[] = {
        {enables, false, false, 0x30, nullptr}, {enables, false, false, 0, "GICR_ISENABLER0"}, {enables, true, true, 0, "GICR_ISENABLER0"}, {enables, true, true, 0x30, nullptr},
        {groups, false, false, 0, nullptr},     {active, false, false, 0, nullptr},             {active, false, true, 0, "GICR_ISACTIVER0"},    {priorities + 20, false, false, 0x20, "GICR_IPRIORITYR5"},
        {kinds + 4, false, false, 0, "GICR_ICFGR1"}, {modifiers, false, false, 0x30, nullptr},
        {0xE00, false, true, 0, "GICR_NSACR"},
    };
    std::string told;
    bool isByNonSecure = false;
    const kq::TraceListener listener(*tracesOf(*gic, "gic.rd_0_0_0_0")
                                          .FindTraceSource("ArchMsg.Warning.GICv3_MemoryMapped_AccessInIncorrectAREState"), [&](const kq::TraceEvent &event) {
        told = event.text("REG_NAME");
        EXPECT_EQ(event.number("NS"), isByNonSecure);
    });
    for (const auto &[reg, isNonSecure, isWrite, routing, expected] : cases) {
        kq::Signal reset;
        kq::connectPorts(reset, gic->findPort("reset"));
        reset.drive(true); // only a reset switches affinity routing off again
        write(distributor + control, routing);
        // The setup of each round makes accesses too, so what was told is forgotten just before
        // the access that counts. isByNonSecure is set ahead of it, because the listener compares
        // it while the access runs.
        told.clear();
        isByNonSecure = isNonSecure;
        isWrite ? write(firstCore + privateFrame + reg, 0, isNonSecure) : static_cast<void>(read(firstCore + privateFrame + reg, isNonSecure));
        EXPECT_EQ(told, expected ? expected : "") << std::hex << reg << ' ' << routing << isNonSecure << isWrite;
    }
}

TEST_F(GICv3IRITest, TheDistributorTellsOfAccessesThatReachNoInterrupt)
{
    constexpr std::uint64_t targets = 0x800, rights = 0xE08, modifiers = 0xD00;
    constexpr std::uint32_t all = 0x30, onlyNonSecure = 0x20;
    // What counts is whether the register still holds any interrupt for the one who asks. With
    // only Non-secure interrupts routed by affinity, ~1u leaves interrupt 0 Secure, and that alone
    // makes a Secure read meaningful; with ~0u nothing is left and the read is told. 0xF0 does the
    // same for interrupts 4 to 7, which share one word of priorities.
    const struct {
        std::uint32_t control, groups; // which interrupts are routed by affinity, and which private ones are in group 1
        std::uint64_t reg;
        bool isNonSecure, isWrite;
        const char *told; // null: nothing
    } cases[] = {
        {0, 0, enables, true, false, nullptr},
        {onlyNonSecure, ~1u, enables, false, false, nullptr},
        {onlyNonSecure, ~0u, enables, false, false, "GICD_ISENABLER0"},
        {onlyNonSecure, 0xF0, priorities + 4, false, true, "GICD_IPRIORITYR1"},
        {onlyNonSecure, 0, enables, true, true, "GICD_ISENABLER0"},
        {onlyNonSecure, 0, groups, true, false, nullptr}, // which only Secure software can access
        {all, 0, groups, true, true, nullptr},
        {all, 0, modifiers, true, true, nullptr},
        {all, 0, groups, false, false, "GICD_IGROUPR0"},
        {all, 0, targets + 32, false, true, "GICD_ITARGETSR8"},
        {all, 0, targets + 32, false, false, nullptr},
        {onlyNonSecure, 0, targets + 32, false, true, nullptr},
        {0, 0, targets + 960, false, true, nullptr}, // of interrupts that don't exist
        {0, 0, rights, false, true, nullptr},
        {0, 0, rights, true, true, nullptr},
        {all, 0, rights, false, true, nullptr},
    };
    std::string told;
    std::uint64_t uselessRights = 0;
    const kq::TraceListener listener(*tracesOf(*gic, "gic.rd_tl")
                                          .FindTraceSource("ArchMsg.Warning.GICv3_MemoryMapped_AccessInIncorrectAREState"), [&](const kq::TraceEvent &event) { told = event.text("REG_NAME"); });
    tracesOf(*gic, "gic.rd_tl").FindTraceSource("ArchMsg.Warning.GICv3_NSACR_ACCESS_notARE_S")->RegisterCounter64(&uselessRights);
    for (const auto &test : cases) {
        kq::Signal reset;
        kq::connectPorts(reset, gic->findPort("reset"));
        reset.drive(true); // routing stays on once it is
        write(distributor + control, test.control);
        write(firstCore + privateFrame + groups, test.groups);
        told.clear();
        test.isWrite ? write(distributor + test.reg, 0, test.isNonSecure) : static_cast<void>(read(distributor + test.reg, test.isNonSecure));
        EXPECT_EQ(told, test.told ? test.told : "") << std::hex << test.reg << ' ' << test.control << ' ' << test.groups << test.isNonSecure;
        // The second source concerns Secure accesses to the rights register while Secure
        // interrupts aren't routed by affinity. The exchange checks each row by itself and
        // prepares the counter for the next one.
        EXPECT_EQ(std::exchange(uselessRights, 0), test.reg == rights && !test.isNonSecure && test.control != all);
    }
}

// They are told what software changes or does wrong, but not when a debugger does the same.
TEST_F(GICv3IRITest, TraceToolsHearOfSoftwareOnly)
{
    constexpr std::uint32_t routed = 0x30;
    constexpr std::uint64_t clearPending = pending + 0x80, ofSecure = routers + 8 * 40, ofNone = routers + 8 * 1020;
    const char *const ofDistributor = "gic.rd_tl", *const ofCore = "gic.rd_0_0_0_0";
    const struct {
        const char *unit, *event;
        std::uint32_t control;
        std::uint64_t address;
        bool isWrite, isNonSecure;
    } cases[] = {
        {ofCore, "ArchMsg.Warning.GICv3_MemoryMapped_AccessInIncorrectAREState", 0, firstCore + privateFrame + enables, false, false},
        {ofCore, "ArchMsg.Warning.GICv3_MemoryMapped_IgnoredPendingChange", routed, firstCore + privateFrame + clearPending, true, false},
        {ofCore, "GICv3_RegUpdated32", routed, firstCore + privateFrame + enables, true, false},
        {ofDistributor, "ArchMsg.Warning.GICv3_MemoryMapped_AccessInIncorrectAREState", 0, distributor + ofSecure, false, false},
        {ofDistributor, "ArchMsg.Warning.GICv3_MemoryMapped_IgnoredPendingChange", routed, distributor + clearPending + 4, true, false},
        {ofDistributor, "ArchMsg.Warning.GICv3_MemoryMapped_SPISpecifiedOutOfRange", routed, distributor + ofNone, false, false},
        {ofDistributor, "ArchMsg.Warning.GICv3_MemoryMapped_NSWriteToSecureInterrupt", routed, distributor + ofSecure, false, true},
    };
    for (const auto &[unit, event, routing, address, isWrite, isNonSecure] : cases) {
        kq::Signal reset;
        kq::connectPorts(reset, gic->findPort("reset"));
        reset.drive(true); // only a reset switches affinity routing off again
        // After the reset the routing of the row is set, which decides whether the access is a
        // wrong one. The listener is made after that, so it doesn't hear of the setup.
        write(distributor + control, routing);
        std::uint64_t count = 0;
        const kq::TraceListener listener(*tracesOf(*gic, unit).FindTraceSource(event), [&](const kq::TraceEvent &) { ++count; });
        // The debugger goes first. A software access may change the state, and the debugger's
        // silence afterwards would prove nothing. The count goes from 0 to 1 within the same
        // listener.
        for (const bool isDebugger : {true, false}) {
            // The member has to be named through this, because the new variable of the same name
            // already hides it in its own initializer.
            qx::MemoryAttributes attributes = this->attributes(isNonSecure);
            attributes.attributes |= isDebugger ? +qx::MemoryAttributes::Debug : 0u;
            std::uint32_t data = 1 << 6;
            EXPECT_EQ(isWrite ? generator.write(attributes, address, {&data, 2}) : generator.read(attributes, address, {&data, 2}), qx::Tx_Result::Ok);
            EXPECT_EQ(count, isDebugger ? 0u : 1u) << unit << ' ' << event;
        }
    }
}

struct AbsentInterruptTest : GICv3IRITest {
    // Bit 4 is missing in 0xFFEF. The mask begins at the first private peripheral interrupt, which
    // is 16, so it is interrupt 20 that doesn't exist. The tests below depend on that number.
    AbsentInterruptTest() : GICv3IRITest({{"PPI-implemented-mask", "0xFFEF"}, {"extended-ppi-count", "32"}}) {}
};

TEST_F(AbsentInterruptTest, LeavesTheKindsOfExtendedOnesToSoftware)
{
    constexpr std::uint64_t kinds = 0xC00, status = 0x10;
    constexpr std::uint32_t wroteReadOnly = 8;
    // Each interrupt has two bits, of which the upper one stands for edges. Interrupt 20 is the
    // fifth one in its register and has bits 8 and 9, so that register reads 0xAAAAA8AA. Registers
    // 2 and 3 are those of the extended interrupts and keep everything.
    constexpr std::uint32_t allOnEdges = 0xAAAAAAAA, ofAbsent = 3 << 2 * 4;
    for (const unsigned reg : {1, 2, 3}) {
        write(firstCore + privateFrame + kinds + 4 * reg, allOnEdges);
        EXPECT_EQ(read(firstCore + privateFrame + kinds + 4 * reg), reg == 1 ? allOnEdges & ~ofAbsent : allOnEdges) << reg;
    }
    EXPECT_EQ(read(firstCore + status), 0u);
    // The register of interrupts 0 to 15 can't be written here. The write leaves its value alone
    // and sets the bit for writes to read-only registers, which was still clear after the writes
    // above.
    write(firstCore + privateFrame + kinds, 0);
    EXPECT_EQ(read(firstCore + privateFrame + kinds), allOnEdges) << "software's own interrupts have no other kind";
    EXPECT_EQ(read(firstCore + status), wroteReadOnly);
}

TEST_F(AbsentInterruptTest, RedistributorsTellWhyNothingBecomesPending)
{
    auto &traces = tracesOf(*gic, "gic.rd_0_0_0_0");
    std::string told;
    const auto listen = [&](const char *source, const char *reason) {
        return kq::TraceListener(*traces.FindTraceSource(source), [&told, reason](const kq::TraceEvent &event) {
            told += reason + std::to_string(event.number("INTERRUPT_ID")) + event.text("REG_NAME");
        });
    };
    const auto unchanged = listen("ArchMsg.Warning.GICv3_MemoryMapped_IgnoredPendingChange", "unchanged ");
    const auto secure = listen("ArchMsg.Warning.GICv3_MemoryMapped_NSAccessToSecureInterruptIgnored", "secure ");
    const auto absent = listen("ArchMsg.Warning.GICv3IgnorePPINotImplemented", "absent ");
    // The rows build on each other: the first makes interrupt 5 pending silently, and the second
    // is ignored because of that. The third is refused as Non-secure before anything else is
    // looked at. Interrupt 6 was never pending, so clearing it changes nothing either.
    const struct {
        std::uint64_t reg;
        unsigned id;
        bool isNonSecure;
        const char *told;
    } cases[] = {{pending, 5, false, ""}, {pending, 5, false, "unchanged 5GICR_ISPENDR0"}, {pending, 5, true, "secure 5GICR_ISPENDR0"}, {pending + 0x80, 6, false, "unchanged 6GICR_ICPENDR0"}};
    for (const auto &[reg, id, isNonSecure, expected] : cases) {
        told.clear();
        write(firstCore + privateFrame + reg, 1u << id, isNonSecure);
        EXPECT_EQ(told, expected);
    }
    told.clear();
    kq::Signal line;
    // Wire 4 of the first core is interrupt 20, the absent one. A wire has no register, so the
    // name in the message is empty.
    kq::connectPorts(line, gic->findPort("ppi_in_0", 4));
    line.drive(true);
    EXPECT_EQ(told, "absent 20");
}

TEST_F(GICv3IRITest, TraceToolsLearnTheValuesAfterAReset)
{
    constexpr unsigned id = 80;
    std::map<std::string, std::vector<std::uint64_t>> updates;
    // The listeners are held by pointers, so they stay at their addresses while the vector grows.
    // All of them write to the same map, which collects the values told for each register in their
    // order.
    std::vector<std::unique_ptr<kq::TraceListener>> listeners;
    for (const char *const unit : {"gic.rd_tl", "gic.rd_0_0_0_0"})
        for (const char *const source : {"GICv3_RegUpdated32", "GICv3_RegUpdated64"})
            listeners.push_back(std::make_unique<kq::TraceListener>(
                *tracesOf(*gic, unit).FindTraceSource(source),
                [&](const kq::TraceEvent &event) { updates[event.text("REG_NAME")].push_back(event.number("VALUE")); }));
    read(distributor + 0xFF00, true);
    EXPECT_EQ(updates["GICD_STATUSR_ns"], std::vector<std::uint64_t>{1});
    updates.clear();
    write(distributor + priorities + id, 0xA0);
    kq::Signal reset;
    kq::connectPorts(reset, gic->findPort("reset"));
    reset.drive(true);
    // These are the values told during the reset, not just the final ones. GICR_WAKER ends at 6:
    // the core counts as asleep and its link is at rest. The last register is told twice, first as
    // zero and then with its fixed pattern of edges.
    const std::pair<const char *, std::vector<std::uint64_t>> expected[] = {
        {"GICD_CTLR", {0}}, {"GICD_IGROUPR2", {0}}, {"GICD_IPRIORITYR20", {0}}, {"GICD_IROUTER80", {0}}, {"GICD_STATUSR", {0}}, {"GICD_STATUSR_ns", {0}},
        {"GICR_CTLR", {0}}, {"GICR_WAKER", {6}}, {"GICR_ICFR0", {0, 0xAAAAAAAA}},
    };
    for (const auto &[name, values] : expected)
        EXPECT_EQ(updates[name], values) << name;
    // The round without the bit must come first. Only the change to one security state alters the
    // type register, and so only the second round may tell of it.
    for (const std::uint32_t oneState : {0, 1 << 6}) {
        updates.clear();
        write(distributor + control, 0x30 | oneState);
        EXPECT_EQ(updates.contains("GICD_TYPER"), oneState != 0) << "which shows whether there are two";
    }
}

// Without routing by affinity, software names cores by a bit for each and finds its private interrupts in the distributor.
struct LegacySoftwareTest : GICv3IRITest {
    explicit LegacySoftwareTest(const kq::ParameterMap &parameters = {}) : GICv3IRITest(parameters, 0)
    {
        // Without affinity routing the distributor tells cores apart by the id of their accesses,
        // both for private registers and for who sends an interrupt. Each core gets its index as
        // that id.
        for (std::uint32_t i = 0; i < std::size(cores); ++i)
            cores[i].comms.setAXIMasterID(i);
    }
};

TEST_F(LegacySoftwareTest, NamesCoresByABitForEach)
{
    constexpr std::uint64_t targets = 0x800;
    constexpr unsigned id = 80;
    // One byte for each interrupt, one bit for each core: 1 << 1 is the second core. Changing the
    // byte while the interrupt is pending moves the offer, as a new route does with affinity
    // routing.
    write(distributor + targets + id, 1 << 1, false, 0);
    makePending(id);
    EXPECT_EQ(cores[0].offered, none);
    EXPECT_EQ(cores[1].offered, id);
    write(distributor + targets + id, 1 << 0, false, 0);
    EXPECT_EQ(cores[1].offered, none);
    EXPECT_EQ(cores[0].take(), id);
    // Each kind of routing has its registers, and the others read as zero. Once affinity routing
    // is on, the targets written above are no longer shown.
    EXPECT_EQ(access<std::uint64_t>(distributor + routers + 8 * id, false), 0u) << "there are no routes";
    write(distributor + control, 0x30);
    EXPECT_EQ(read(distributor + targets + id), 0u) << "there are routes";
}

// One target sleeps, and the other one has switched the interrupt's group off.
TEST_F(LegacySoftwareTest, WakesCoresWhenNoTargetTakesAnInterrupt)
{
    constexpr std::uint64_t targets = 0x800;
    constexpr unsigned id = 80;
    const WakeListener core(*gic, 0);
    // Both cores are targets, but neither can take the interrupt. Since the awake one has switched
    // the group off, the sleeping one must be woken, or the interrupt would wait for ever.
    write(distributor + targets + id, 1 << 0 | 1 << 1, false, 0);
    write(firstCore + waker, 2);
    cores[1].enableGroups(0);
    EXPECT_FALSE(core.isWoken);
    makePending(id);
    EXPECT_TRUE(core.isWoken);
}

TEST_F(LegacySoftwareTest, ShowsNonSecureSoftwareTargetsOfWhatItMayRoute)
{
    constexpr std::uint64_t privateGroups = 0x80, targets = 0x800, rights = 0xE00, setSenders = 0xF20;
    constexpr std::uint32_t onlyNonSecureRouted = 0x20;
    // Private registers show what belongs to the core that reads, so this reads as the first core
    // by its id. Each target byte of a private interrupt then shows that core's own bit, 1.
    const auto readByFirst = [this](std::uint64_t reg, bool nonSecure) {
        qx::MemoryAttributes attributes = this->attributes(nonSecure);
        attributes.masterId = 0;
        std::uint32_t value = 0;
        EXPECT_EQ(generator.read(attributes, distributor + reg, {&value, 2}), qx::Tx_Result::Ok);
        return value;
    };
    write(distributor + privateGroups, 1 << 1);
    write(distributor + setSenders, 1 << 16);
    // Interrupts 2 and 3 are Secure and get the rights 3 and 2. Only 3 lets Non-secure software
    // see targets, so it reads bytes 1 and 2: interrupt 1, which is its own, and interrupt 2.
    write(distributor + rights, 3 << 4 | 2 << 6);
    EXPECT_EQ(readByFirst(targets, false), 0x01010101u);
    EXPECT_EQ(readByFirst(targets, true), 0x00010100u);
    EXPECT_EQ(readByFirst(pending, true), 1u << 2);
    // Now Non-secure interrupts are routed by affinity, so interrupt 1 leaves the distributor's
    // registers. Interrupt 2 is Secure and keeps its target byte.
    write(distributor + control, onlyNonSecureRouted);
    EXPECT_EQ(readByFirst(targets, true), 0x00010000u);
    EXPECT_EQ(readByFirst(pending, true), 0u) << "the redistributor has that now";
}

// Firmware chooses the groups of private interrupts before it switches affinity routing on.
TEST_F(LegacySoftwareTest, FindsGroupsWithTheRedistributorsToo)
{
    constexpr std::uint64_t own = firstCore + privateFrame;
    // Both registers are written while affinity routing is off. The group is kept for later, while
    // the enable bit is ignored, so firmware has to enable the interrupt after the switch.
    write(own + groups, 1 << 20);
    write(own + enables, 1 << 20);
    write(distributor + control, 0x37);
    EXPECT_EQ(read(own + groups), 1u << 20);
    EXPECT_EQ(read(own + enables), 0u) << "nothing else";
}

// Secure settings that firmware has locked can't be changed, and survive a reset. Non-secure software can still change its own.
TEST(GICv3Lock, KeepsSecureSettings)
{
    constexpr std::uint32_t group0 = 1, edges = 0xAAAAAAAA, ofNonSecure = 0xFF;
    constexpr std::uint64_t kinds = distributor + 0xC08, rights = 0xE08;
    // A controller of its own is made here because the lock wire and the reset have to be driven
    // in a certain order around a version 2 controller. The fixture isn't used, so the test brings
    // small read and write helpers.
    const auto gic = make("GICv3IRI", {{"CPU-affinities", "0.0.0.0"}, {"reg-base", "0x10000"}, {"gicv2-only", "1"}, {"lockable-SPI-count", "31"}});
    kq::Signal lock, reset;
    kq::connectPorts(lock, gic->findPort("cfgsdisable"));
    kq::connectPorts(reset, gic->findPort("reset"));
    qx::Bus port;
    port.connectTo(gic->findPort("qxbus_s"));
    qx::TransactionGenerator generator{port};
    const auto read = [&](std::uint64_t address) {
        std::uint32_t value = 0;
        EXPECT_EQ(generator.read({.attributes = 0}, address, {&value, 2}), qx::Tx_Result::Ok);
        return value;
    };
    const auto write = [&](std::uint64_t address, std::uint32_t value, bool nonSecure = false) {
        EXPECT_EQ(generator.write(GICv3IRITest::attributes(nonSecure), address, {&value, 2}), qx::Tx_Result::Ok);
    };
    for (const std::uint32_t ofFirmware : {0u, group0}) {
        lock.drive(false);
        write(distributor, ofFirmware);
        lock.drive(true);
        // Non-secure software sees its group's switch as bit 0, Secure software sees it as bit 1.
        // While locked, Secure writes can still set bit 1 but not change bit 0. With ofFirmware 1
        // and on 1, the value 2 is written and 3 is read back.
        for (const std::uint32_t on : {1, 0}) {
            write(distributor, on, true);
            EXPECT_EQ(read(distributor), ofFirmware | on << 1) << "Non-secure software has its own switch";
            write(distributor, on << 1 | (group0 ^ ofFirmware));
            EXPECT_EQ(read(distributor), ofFirmware | on << 1);
        }
    }
    lock.drive(false);
    // Interrupts 32 to 39 become Non-secure and 40 to 47 stay in group 0. That split is what the
    // check after the reset needs.
    write(distributor + groups + 4, ofNonSecure);
    write(kinds, edges);
    lock.drive(true);
    write(distributor + groups + 4, 0);
    EXPECT_EQ(read(distributor + groups + 4), ofNonSecure);
    write(distributor + rights, 1);
    EXPECT_EQ(read(distributor + rights), 1u) << "what Non-secure software may do isn't locked";
    reset.drive(true);
    reset.drive(false);
    // The lock is still on during the reset. The register holds two bits for each of interrupts 32
    // to 47, so the lower 16 bits belong to the Non-secure ones and are reset, while the upper 16
    // survive.
    EXPECT_EQ(read(kinds), edges & ~0xFFFFu) << "those of group 0";
}

// A controller for version 2 alone, whose software has no register to put a core to sleep with.
struct Version2Test : LegacySoftwareTest {
    Version2Test() : LegacySoftwareTest({{"gicv2-only", "1"}})
    {
        kq::Signal reset; // once more, now that cores are connected and hear of it
        kq::connectPorts(reset, gic->findPort("reset"));
        reset.drive(true);
        reset.drive(false);
        // The reset cleared what the base class had set up, so both groups and interrupts 64 to 95
        // are enabled again here.
        write(distributor + control, 3);
        write(distributor + enables + 8, ~0u);
    }
};

TEST_F(Version2Test, CoresAreWokenWhileInterruptsWait)
{
    constexpr std::uint64_t targets = 0x800, clearPending = 0x280;
    constexpr unsigned id = 80;
    const WakeListener core(*gic, 1);
    write(distributor + targets + id, 1 << 1, false, 0);
    // The second core is awake as far as the controller knows, but has its groups off and can't
    // take the interrupt. For version 2 this alone raises the wake request, which falls again when
    // the interrupt is cleared or taken.
    cores[1].enableGroups(0);
    EXPECT_FALSE(core.isWoken);
    makePending(id);
    EXPECT_TRUE(core.isWoken);
    write(distributor + clearPending + id / 32 * 4, 1u << id % 32);
    EXPECT_FALSE(core.isWoken) << "withdrawn";
    makePending(id);
    cores[1].enableGroups(7);
    EXPECT_EQ(cores[1].take(), id);
    EXPECT_FALSE(core.isWoken) << "taken";
}

struct VeryOldSoftwareTest : LegacySoftwareTest {
    VeryOldSoftwareTest() : LegacySoftwareTest({{"legacy-sgi-enable-rao", "1"}}) {}
};

TEST_F(VeryOldSoftwareTest, AlwaysGetsWhatCoresSendEachOther)
{
    constexpr std::uint64_t disables = 0x180;
    // Interrupt 20 is enabled first, to show that the disabling write does work. Afterwards it is
    // off, while 0 to 15, which cores send each other, still read as enabled: 0xFFFF.
    write(distributor + enables, 1 << 20);
    write(distributor + disables, ~0u);
    std::uint32_t enabled = 0;
    EXPECT_EQ(generator.read({.masterId = 0}, distributor + enables, {&enabled, 2}), qx::Tx_Result::Ok);
    EXPECT_EQ(enabled, 0xFFFFu);
}

// The interrupt was disabled while it was routed by affinity. Where there are more ranges of interrupts, it doesn't tell its sender.
TEST(VeryOldSoftware, GetsWhatCoresSendEachOtherWithMoreRangesToo)
{
    constexpr unsigned id = 5;
    constexpr std::uint64_t send = 0xF00, disables = 0x180;
    constexpr std::uint32_t routesNonSecureOnly = 0x27, toItself = 2 << 24;
    struct Controller final : GICv3IRITest {
        Controller() : GICv3IRITest({{"legacy-sgi-enable-rao", "1"}, {"extended-ppi-count", "32"}}, 0x20) {}
        void TestBody() override {}
    } controller;
    controller.cores[0].comms.setAXIMasterID(0);
    controller.write(distributor + control, routesNonSecureOnly);
    // The interrupt is moved to the group that is routed by affinity, disabled there, and moved
    // back. As one of version 2 it counts as enabled in spite of that, so sending it has to offer
    // it.
    controller.write(firstCore + privateFrame + groups, 1 << id);
    controller.write(firstCore + privateFrame + disables, 1 << id);
    controller.write(firstCore + privateFrame + groups, 0);
    controller.write(distributor + send, toItself | id);
    EXPECT_EQ(controller.cores[0].offered, id);
}

TEST_F(LegacySoftwareTest, LearnsWhoHasSentAnInterrupt)
{
    constexpr std::uint64_t send = 0xF00, group1 = 1 << 15, active = 0x300, privateGroups = 0x80;
    constexpr std::uint32_t id = 5, toSecond = 2 << 16;
    write(distributor + privateGroups, ~0u, false, 2, 1);
    write(distributor + enables, ~0u, false, 2, 1);
    // The last argument is the id of the core that sends. The third core sends first and the first
    // one second, yet the first one's interrupt is delivered first, so the lower sender wins over
    // the earlier one.
    write(distributor + send, toSecond | group1 | id, false, 2, 2);
    write(distributor + send, toSecond | group1 | id, false, 2, 0);
    EXPECT_EQ(cores[1].take(), id) << "of the first core";
    // The core ends the interrupt by its number alone, without the sender. Until then the same
    // interrupt from another sender waits; afterwards it is offered with the sender in bits 10 and
    // up.
    Command end(Command::Deactivate, id, 0);
    end.set(10, 8, 7);
    cores[1].comms.send(end);
    EXPECT_EQ(cores[1].take(), id | 2 << 10);
    write(distributor + send, toSecond | group1 | id, false, 2, 1);
    EXPECT_EQ(cores[1].offered, none) << "it is active";
    cores[1].comms.send(end);
    EXPECT_EQ(cores[1].take(), id | 1 << 10) << "of itself";
    EXPECT_EQ(read(distributor + active), 0u) << "each core sees its own";
    cores[1].comms.send(end);
    write(distributor + send, toSecond | id, true, 2, 2);
    EXPECT_EQ(cores[1].take(), id | 2 << 10) << "Non-secure software always sends to group 1";
}

// A busy core takes an interrupt from a sender that has just been withdrawn. It gets the same interrupt from another sender only after the end.
TEST_F(LegacySoftwareTest, GetsAnInterruptFromOneSenderAtATime)
{
    constexpr std::uint64_t send = 0xF00, withdraw = 0xF10;
    constexpr std::uint32_t id = 5, toFirst = 1 << 16;
    write(distributor + enables, ~0u, false, 2, 0);
    // The same interrupt is pending from two senders, and the one from the lower sender is on
    // offer when the core stops listening.
    for (const std::uint32_t sender : {1, 2})
        write(distributor + send, toFirst | id, false, 2, sender);
    cores[0].isBusy = true;
    // The bit for sender 1 is cleared in the byte of the interrupt, but the core takes what it had
    // been offered. The interrupt is now active, so that of sender 2 must wait until the core ends
    // it.
    write(distributor + withdraw + id, 1 << 1, false, 0, 0);
    EXPECT_EQ(cores[0].take(), id | 1 << 10);
    cores[0].catchUp();
    EXPECT_EQ(cores[0].offered, none);
    Command end(Command::Deactivate, id, 0);
    end.set(10, 8, 7);
    cores[0].comms.send(end);
    EXPECT_EQ(cores[0].offered, id | 2 << 10);
}

TEST_F(LegacySoftwareTest, IsToldWhomItDoesntReach)
{
    constexpr std::uint64_t send = 0xF00, group1 = 1 << 15;
    constexpr std::uint32_t id = 5, listed = 0, toOthers = 1 << 24, eighthCore = 1 << 23, secondCore = 1 << 17;
    auto &traces = tracesOf(*gic, "gic.rd_tl");
    const char *const names[] = {"ArchMsg.Warning.GICv3_MemoryMapped_SGISendToZeroTargets", "ArchMsg.Warning.GICv3_MemoryMapped_SGIWrongGroup", "GICv3_RegUpdated32"};
    std::array<std::uint64_t, std::size(names)> counts{};
    for (std::size_t i = 0; i < counts.size(); ++i)
        traces.FindTraceSource(names[i])->RegisterCounter64(&counts[i]);
    const struct {
        std::uint32_t value;
        std::array<std::uint64_t, std::size(names)> told;
    } cases[] = {{listed, {1}}, {eighthCore, {1}}, {secondCore, {0, 0, 1}}, {secondCore, {}}, {secondCore | group1, {0, 1}}, {toOthers | group1, {0, 2}}, {toOthers, {0, 0, 1}}};
    for (const auto &[value, told] : cases) {
        write(distributor + send, value | id);
        EXPECT_EQ(std::exchange(counts, {}), told) << std::hex << value;
    }
    constexpr std::uint64_t clearSenders = 0xF10;
    // The second core forgets all senders of the interrupt. The first write changes its pending
    // register, and the second finds nothing left to clear.
    for (const unsigned updates : {1, 0}) {
        write(distributor + clearSenders + id, 0xFF, false, 0, 1);
        EXPECT_EQ(std::exchange(counts[2], 0), updates);
    }
}

TEST_F(LegacySoftwareTest, SendsToAllOthersWhatNonSecureSoftwareMightSend)
{
    constexpr std::uint64_t send = 0xF00, rights = 0xE00;
    constexpr std::uint32_t id = 5, group1 = 1 << 15, toSecond = 2 << 16, toOthers = 1 << 24, nonSecureIsRouted = 0x23;
    write(distributor + enables, 1 << id, false, 2, 1);
    write(distributor + control, nonSecureIsRouted);
    // The interrupt is in group 0 but is sent as one of group 1. That reaches nobody until the
    // receiving core has opened the interrupt to Non-secure software, and even then only if it is
    // sent to all others rather than to a core by name.
    write(distributor + send, toOthers | group1 | id, false, 2, 0);
    EXPECT_EQ(cores[1].offered, none) << "it is Secure";
    // Interrupt 5 has bits 10 and 11 in the rights register. They are written with the id of the
    // second core, since the rights of the core that receives decide.
    write(distributor + rights, 1 << 2 * id, false, 2, 1);
    write(distributor + send, toSecond | group1 | id, false, 2, 0);
    EXPECT_EQ(cores[1].offered, none) << "a core that is named gets only what is in the group";
    write(distributor + send, toOthers | id, true, 2, 0);
    EXPECT_EQ(cores[1].offered, none) << "Non-secure software sends by system registers";
    write(distributor + send, toOthers | group1 | id, false, 2, 0);
    EXPECT_EQ(cores[1].offered, id);
}

TEST_F(LegacySoftwareTest, ShowsTraceToolsWhatIsPendingBySending)
{
    constexpr std::uint64_t send = 0xF00, clearSenders = 0xF10, setSenders = 0xF20;
    constexpr std::uint32_t toItself = 2 << 24;
    std::vector<std::uint64_t> told;
    const kq::TraceListener listener(*tracesOf(*gic, "gic.rd_tl").FindTraceSource("GICv3_RegUpdated32"), [&](const kq::TraceEvent &event) {
        EXPECT_EQ(event.text("REG_NAME"), "GICD_ISPENDR0");
        told.push_back(event.number("VALUE"));
    });
    for (unsigned time = 0; time < 2; ++time) {
        // The second byte is for interrupt 1, and 3 makes it pending from the first two cores,
        // which sets bit 1 of the pending register. Interrupt 5 then adds bit 5, so the values are
        // 0x02 and 0x22. The second time nothing changes and nothing is told.
        write(distributor + setSenders, 0x0300, false, 2, 0);
        write(distributor + send, toItself | 5, false, 2, 0);
    }
    // Interrupt 1 still has its other sender after this, so the register stays the same without an
    // event. Only clearing that one as well takes bit 1 away and leaves 0x20.
    write(distributor + clearSenders, 0x0100, false, 2, 0);
    write(distributor + clearSenders, 0x0200, false, 2, 0);
    EXPECT_EQ(told, (std::vector<std::uint64_t>{0x02, 0x22, 0x20}));
}

// Only Non-secure interrupts are routed by affinity; Secure ones are as in version 2.
struct MixedRoutingTest : GICv3IRITest {
    // Affinity routing can't be switched off by a write, so a reset comes first and then only the
    // bit for Non-secure interrupts is set. The reset also puts the cores to sleep, so the first
    // one is woken and enables its groups again; the others stay asleep.
    MixedRoutingTest()
    {
        kq::Signal reset;
        kq::connectPorts(reset, gic->findPort("reset"));
        reset.drive(true);
        write(distributor + control, 0x27);
        write(firstCore + waker, 0);
        cores[0].enableGroups();
    }
};

// A pending interrupt that is routed by affinity becomes one of version 2, as firmware makes it Secure.
TEST_F(MixedRoutingTest, OffersNoInterruptOfVersion2WithoutSender)
{
    constexpr unsigned id = 5;
    std::uint64_t told = 0;
    const kq::TraceListener listener(*tracesOf(*gic, "gic.rd_0_0_0_0").FindTraceSource("ArchMsg.Error.GICv3IgnorePPILegacyPendingNoSource"),
                                     [&](const kq::TraceEvent &event) { told = event.number("INTERRUPT_ID"); });
    write(firstCore + privateFrame + groups, 1 << id);
    write(firstCore + privateFrame + enables, 1 << id);
    write(firstCore + privateFrame + pending, 1 << id);
    EXPECT_EQ(cores[0].offered, id);
    // In version 2, an interrupt that a core sends is pending from a certain sender. This one was
    // set by a register of affinity routing and has no sender, so after the change of group it
    // can't be offered, and the redistributor tells its number.
    write(firstCore + privateFrame + groups, 0);
    EXPECT_EQ(cores[0].offered, none);
    EXPECT_EQ(told, id);
}

// The interrupt is Non-secure when software routes it to the second core, and Secure when software gives it to the first one.
TEST_F(MixedRoutingTest, SendsInterruptsWhereTheirGroupGoes)
{
    constexpr unsigned id = 40;
    constexpr std::uint64_t targets = 0x800;
    constexpr std::uint32_t bit = 1 << id % 32;
    write(distributor + groups + 4, bit);
    write(distributor + routers + 8 * id, 1);
    // Route and target are two separate settings, and each can be written only while the interrupt
    // is in the group that uses it. That is why the group changes between the two writes.
    write(distributor + groups + 4, 0);
    write(distributor + targets + id, 1 << 0, false, 0);
    write(distributor + enables + 4, bit);
    makePending(id);
    EXPECT_EQ(cores[0].offered, id);
    // Moving the interrupt to the other group makes the route count, which names the second core,
    // so the first one loses the offer. Moving it back brings the target into force again without
    // writing it anew.
    write(distributor + groups + 4, bit);
    EXPECT_EQ(cores[0].offered, none);
    write(distributor + groups + 4, 0);
    EXPECT_EQ(cores[0].offered, id);
}

TEST_F(GICv3IRITest, TellsOfCoresThatTakeWhatTheyCannotHave)
{
    // sentByAnother is interrupt 5 with sender 1 in bits 10 and up, 1029 in all, as version 2
    // would name it. With affinity routing an interrupt has no such sender, and this has a trace
    // source of its own.
    constexpr unsigned shared = 80, special = 1022, sentByAnother = 1 << 10 | 5;
    auto &traces = tracesOf(*gic, "gic.rd_0_0_0_0");
    std::uint64_t unusable = 0, withoutSender = 0;
    traces.FindTraceSource("ArchMsg.Warning.GICv3_IgnoredActivate")->RegisterCounter64(&unusable);
    traces.FindTraceSource("ArchMsg.Warning.GICv3_IgnoredActivateARE")->RegisterCounter64(&withoutSender);
    for (const unsigned id : {shared, special, sentByAnother})
        cores[0].comms.send(Command(Command::Activate, id, 0));
    EXPECT_EQ(unusable, 1u);
    EXPECT_EQ(withoutSender, 1u);
}

struct RangesTest : GICv3IRITest {
    RangesTest() : GICv3IRITest({{"sgi-range-selector-support", "1"}}) {}
};

TEST_F(RangesTest, HeedsARangeOfCoresOnlyIfTheMessageHasOne)
{
    constexpr unsigned id = 5, unknownRegister = 3;
    write(secondCore + privateFrame + groups, 1 << id);
    write(secondCore + privateFrame + enables, 1 << id);
    const struct {
        unsigned reg;
        bool hasRange;
        std::uint32_t offered;
    } cases[] = {{Command::SGI1R, true, none}, {unknownRegister, false, none}, {Command::SGI1R, false, id}};
    for (const auto &[reg, hasRange, offered] : cases) {
        Command send(Command::GenerateSGI);
        send.set(5, 4, reg);
        send.set(6, reg == Command::SGI1R);
        send.set(9, hasRange);
        send.set(15, 12, id);
        send.set(31, 16, 1 << 1);
        send.set(59, 56, 1);
        cores[0].comms.send(send);
        EXPECT_EQ(cores[1].offered, offered) << reg << hasRange;
    }
}

// An interrupt of version 2 ends after it has become one that is routed by affinity. Its sender can send it again when it is one of version 2 again.
TEST_F(MixedRoutingTest, ForgetsSendersWithTheInterruptThatTheySent)
{
    constexpr unsigned id = 5;
    constexpr std::uint64_t send = 0xF00, clearPending = 0x280;
    constexpr std::uint32_t toItself = 2 << 24;
    for (std::uint32_t i = 0; i < std::size(cores); ++i)
        cores[i].comms.setAXIMasterID(i);
    write(distributor + enables, 1 << id, false, 2, 0);
    // Three rounds, so that each way to end the interrupt, taking it and clearing it, is followed
    // by another send. If the sender were still remembered from the round before, that send would
    // change nothing and the offer would be missing.
    for (const bool isTaken : {true, false, true}) {
        write(distributor + send, toItself | id, false, 2, 0);
        EXPECT_EQ(cores[0].offered, id);
        // The group changes while the interrupt is on offer. From here on it ends as one routed by
        // affinity, which knows no senders, and yet the sender noted by version 2 has to be
        // forgotten with it.
        write(firstCore + privateFrame + groups, 1 << id);
        if (isTaken) {
            EXPECT_EQ(cores[0].take(), id);
            Command end(Command::Deactivate, id, 0);
            end.set(10, 8, 7);
            cores[0].comms.send(end);
        } else {
            write(firstCore + privateFrame + clearPending, 1 << id);
        }
        EXPECT_EQ(cores[0].offered, none);
        write(firstCore + privateFrame + groups, 0);
    }
}

struct ExtendedRangesTest : GICv3IRITest {
    ExtendedRangesTest() : GICv3IRITest({{"extended-spi-count", "64"}, {"extended-ppi-count", "32"}, {"MSI_NS-frame0-min-SPI", "64"}, {"MSI_NS-frame0-max-SPI", "95"}, {"MSI_NS-frame0-base", "0x300000"},
                                           {"MSI_S-frame0-min-SPI", "64"}, {"MSI_S-frame0-max-SPI", "95"}, {"MSI_S-frame0-base", "0x310000"}}) {}
};

TEST_F(ExtendedRangesTest, HaveMoreInterruptsOfBothKinds)
{
    constexpr std::uint64_t extendedGroups = 0x1000, extendedEnables = 0x1200, extendedRouters = 0x8000;
    // Extended interrupt 33 is bit 1 of the second word, hence the + 4 and the 2. Its route names
    // the second core, so that core has to get it from the wire with the same index.
    write(distributor + extendedGroups + 4, ~0u);
    write(distributor + extendedEnables + 4, 2);
    write(distributor + extendedRouters + 8 * 33, 1);
    kq::Signal shared, own;
    kq::connectPorts(shared, gic->findPort("extended_spi_in", 33));
    shared.drive(true);
    EXPECT_EQ(cores[1].take(), firstExtendedShared + 33u);
    // The extended private interrupts follow in the redistributor's usual registers: the word
    // after that of interrupts 0 to 31 begins with them, and bit 3 is the one for wire 3.
    write(firstCore + privateFrame + groups + 4, ~0u);
    write(firstCore + privateFrame + enables + 4, 8);
    kq::connectPorts(own, gic->findPort("extended_ppi_in_0", 3));
    own.drive(true);
    EXPECT_EQ(cores[0].take(), firstExtendedPrivate + 3u);
}

TEST_F(ExtendedRangesTest, DevicesSendMessagesThroughAPageOfTheirOwn)
{
    constexpr std::uint64_t page = 0x300000, typeOfPage = 8, send = 0x40, implementer = 0xFCC, designer = 0xFE4;
    // The page tells devices which interrupts they may send: 64 in the upper half is the first,
    // and 32 is how many. So 95 is the last one, 96 is ignored, and 80 arrives.
    EXPECT_EQ(read(page + typeOfPage), 64u << 16 | 32);
    EXPECT_EQ(read(page + implementer), 0x43Bu);
    EXPECT_EQ(read(page + designer), read(distributor + 0xF000 + designer) & 0xF0) << "its lower half is of the part's number";
    write(page + send, 96);
    EXPECT_EQ(cores[0].offered, none);
    write(page + send, 80);
    EXPECT_EQ(cores[0].take(), 80u);
}

TEST_F(ExtendedRangesTest, TraceToolsLearnWhichRegisterTookAMessage)
{
    const std::pair<std::uint64_t, const char *> registers[] = {
        {distributor + 0x40, "GICD_SETSPI_NSR"}, {distributor + 0x50, "GICD_SETSPI_SR"}, {0x300040, "MSI_SETSPI_NS"}, {0x310040, "MSI_SETSPI_S"}, {distributor + 0x48, "GICD_CLRSPI_NSR"}, {distributor + 0x58, "GICD_CLRSPI_SR"},
    };
    std::string told;
    const kq::TraceListener listener(*tracesOf(*gic, "gic.rd_tl").FindTraceSource("ArchMsg.Warning.GICv3_MemoryMapped_IgnoredPendingChange"),
                                     [&](const kq::TraceEvent &event) { told = event.text("REG_NAME"); });
    // Each register is written twice, so that at least the second write changes nothing and is
    // told with the name of the register. The setting ones come first, which leaves the interrupt
    // pending for the first of those that clear it.
    for (const auto &[address, name] : registers) {
        write(address, 80);
        write(address, 80);
        EXPECT_EQ(told, name);
    }
}

TEST_F(GuestsTest, GetMessagesOfDevicesWithoutTheirHypervisor)
{
    constexpr std::uint64_t pendingLast = 1ull << 61;
    // The first command tells the service at which core the guest is and where its pending table
    // lies, the second turns a device's event into a message for the guest, with a doorbell for
    // when it doesn't run.
    command({0x29, std::uint64_t{guest} << 32, valid | frames[0], pendingOfGuest | 15});                                  // VMAPP
    command({0x2A, std::uint64_t{guest} << 32 | event, std::uint64_t{doorbell} << 32 | message, 0}); // VMAPTI
    write64(frames[0] + propertyBase, propertiesOfGuest | 15);
    // The valid bit makes the guest run on this core. From then on its messages go straight to it,
    // so neither its table in memory nor the hypervisor sees them.
    write64(frames[0] + pendingBase, valid | pendingOfGuest);
    sendMessage();
    EXPECT_EQ(cores[0].takeForGuest(), message);
    EXPECT_FALSE(isPendingInMemory());
    EXPECT_EQ(cores[0].offered, none);

    // Without the valid bit the guest no longer runs. The next message is kept in the guest's
    // table, and the doorbell is offered to the hypervisor instead.
    write64(frames[0] + pendingBase, 0);
    sendMessage();
    EXPECT_EQ(cores[0].offeredToGuest, none);
    EXPECT_EQ(cores[0].take(), doorbell) << "wakes the hypervisor";
    EXPECT_TRUE(isPendingInMemory());

    // The guest moves to the second core while its message waits in memory. When it starts to run
    // there, the redistributor reads the table and offers the message without the device sending
    // again.
    command({0x22, std::uint64_t{guest} << 32, frames[1], 0}); // VMOVP
    write64(frames[1] + propertyBase, propertiesOfGuest | 15);
    write64(frames[1] + pendingBase, valid | pendingOfGuest);
    EXPECT_EQ(cores[1].offeredToGuest, message);
    write64(frames[1] + pendingBase, 0);
    EXPECT_EQ(cores[1].offeredToGuest, none);
    // The guest stopped with a message still waiting. Bit 61 tells the hypervisor so when it reads
    // the register back, beside the address of the table.
    EXPECT_EQ(access<std::uint64_t>(frames[1] + pendingBase, false), pendingOfGuest | pendingLast);
}

TEST_F(GuestsTest, TakeMessagesOnceEvenIfTheirCoreIsBusy)
{
    command({0x29, std::uint64_t{guest} << 32, valid | frames[0], pendingOfGuest | 15});             // VMAPP
    command({0x2A, std::uint64_t{guest} << 32 | event, std::uint64_t{doorbell} << 32 | message, 0}); // VMAPTI
    write64(frames[0] + propertyBase, propertiesOfGuest | 15);
    write64(frames[0] + pendingBase, valid | pendingOfGuest);
    sendMessage();
    cores[0].isBusy = true;
    // The guest is taken off the core while the core hasn't yet answered. The message is taken all
    // the same, so it must not remain in the table, where the guest would find it a second time.
    write64(frames[0] + pendingBase, 0);
    EXPECT_EQ(cores[0].takeForGuest(), message);
    cores[0].catchUp();
    EXPECT_FALSE(isPendingInMemory());
}

struct InvalidationTest : GuestsTest {
    InvalidationTest() : GuestsTest({{"GICR-invalidate-registers-implemented", "1"}, {"direct-lpi-support", "0"}}) {}
};

TEST_F(InvalidationTest, ReachesTheGuestThatRuns)
{
    constexpr std::uint64_t ofGuest = valid;
    for (const std::uint64_t reg : {0xA0, 0xB0}) { // of one message, of all
        // The lowest bit of a message's byte in the table of properties enables it. It is cleared
        // here before the guest is set up, so that the redistributor learns the message as
        // disabled.
        memory[propertiesOfGuest + message - firstMessage] = isOn & ~1;
        command({0x29, std::uint64_t{guest} << 32, valid | frames[0], pendingOfGuest | 15});             // VMAPP
        command({0x2A, std::uint64_t{guest} << 32 | event, std::uint64_t{doorbell} << 32 | message, 0}); // VMAPTI
        write64(frames[0] + propertyBase, propertiesOfGuest | 15);
        write64(frames[0] + pendingBase, valid | pendingOfGuest);
        sendMessage();
        EXPECT_EQ(cores[0].offeredToGuest, none);
        memory[propertiesOfGuest + message - firstMessage] = isOn;
        // Enabling the message in memory isn't enough, as the redistributor keeps what it has
        // read. Without bit 63 the register means a message of the hypervisor, so the guest's one
        // remains disabled until the second write.
        write64(frames[0] + reg, message);
        EXPECT_EQ(cores[0].offeredToGuest, none) << "one of the hypervisor's";
        write64(frames[0] + reg, ofGuest | message);
        EXPECT_EQ(cores[0].takeForGuest(), message) << reg;
        write64(frames[0] + pendingBase, 0);
    }
}

TEST_F(InvalidationTest, TraceToolsHearOfNumbersThatNoMessageHas)
{
    std::vector<std::uint64_t> refused;
    const kq::TraceListener listener(*tracesOf(*gic, "gic.rd_0_0_0_0").FindTraceSource("ArchMsg.Warning.GICv3_LPIDroppedOutOfRange"),
                                     [&](const kq::TraceEvent &event) { refused.push_back(event.number("INTERRUPT_ID")); });
    // Messages begin at firstMessage, and the redistributor knows ids of 16 bits. The one just
    // below the start and the one just past the end are told, while the valid number between them
    // must not be.
    for (const std::uint32_t id : {firstMessage - 1u, message, 1u << 16})
        write64(frames[0] + 0xA0, id);
    EXPECT_EQ(refused, (std::vector<std::uint64_t>{firstMessage - 1, 1 << 16}));
}

// A kernel stops while messages wait. The next kernel finds them in the table where the redistributor has saved them.
TEST_F(GuestsTest, LeaveMessagesToTheNextKernel)
{
    constexpr std::uint64_t collection = 1, processorSleeps = 2, bothSleep = 3;
    memory[properties + message - firstMessage] = isOn;
    command({0x09, 0, valid | frames[0] | collection, 0});                       // MAPC
    command({0x0A, std::uint64_t{message} << 32 | event, collection, 0});        // MAPTI
    // The core sleeps but its redistributor doesn't yet, so the message is kept there and not
    // offered. Only when the redistributor is put to sleep too does it write the pending bits to
    // memory.
    write(frames[0] + waker, processorSleeps);
    sendMessage();
    EXPECT_EQ(cores[0].offered, none);
    write(frames[0] + waker, bothSleep);
    EXPECT_TRUE(memory[pendingTable + message / 8] >> message % 8 & 1);

    kq::Signal reset;
    kq::connectPorts(reset, gic->findPort("reset"));
    reset.drive(true);
    reset.drive(false);
    write(distributor + control, 0x30);
    write(distributor + control, 0x37);
    // Both tables are named before the write of 1 that enables messages, because that is when the
    // redistributor begins to use them. It finds the saved bit in the pending table, so the device
    // needn't send again.
    write64(frames[0] + 0x70, properties | 15);
    write64(frames[0] + 0x78, pendingTable);
    write(frames[0], 1);
    write(frames[0] + waker, 0);
    cores[0].enableGroups();
    EXPECT_EQ(cores[0].take(), message);
}

struct KnownGuestsTest : GuestsTest {
    static constexpr std::uint64_t asksForDoorbell = 1ull << 62, comesBack = 1ull << 61, bothGroups = 3ull << 58;

    KnownGuestsTest() : GuestsTest({{"has-gicv4.1", "1"}}) {}
    // Each has an event of its number, and a doorbell.
    void mapGuests(std::uint64_t count)
    {
        // Both cores get the same table of guests. That lets a guest run on either core, whatever
        // its home is, which the random test below makes use of.
        for (const std::uint64_t frame : {frames[0], frames[1]})
            write64(frame + propertyBase, valid | allGuests);
        for (std::uint64_t number = 0; number < count; ++number) {
            // Doorbell and message are both enabled in their tables, the one in the hypervisor's
            // and the other in the guest's. The guests use the same table of properties with
            // neighbouring messages, but have pending tables 0x20000 apart.
            memory[properties + doorbell + number - firstMessage] = memory[propertiesOfGuest + message + number - firstMessage] = isOn;
            command({0x29 | 3 << 8 | propertiesOfGuest, number << 32 | (doorbell + number), valid | frames[0], (pendingOfGuest + 0x20000 * number) | 15}); // VMAPP
            command({0x2A, number << 32 | number, std::uint64_t{none} << 32 | (message + number), 0});                                                   // VMAPTI
        }
    }
};

// Two guests run on two cores, sleep, are interrupted and move while a device sends to them. Each message waits until its guest takes it.
// The first message for a sleeping guest rings a doorbell for the hypervisor at the guest's home core, if the hypervisor has asked for
// that.
TEST_F(KnownGuestsTest, AreCalledWhereTheySleep)
{
    struct Guest {
        unsigned home = 0, core = 0; // a guest may run on another core than its home, since both share the table of guests
        bool runs = false, waits = false, mayRing = true, rings = false;
    } guests[2];
    mapGuests(std::size(guests));
    // The seed is fixed, so a failure comes again at the same step and core that its message
    // names.
    std::mt19937 random(1);
    for (unsigned step = 0; step < 1000; ++step) {
        const std::uint32_t number = random() % 2, core = random() % 2, what = random() % 8;
        Guest &guest = guests[number];
        // A core runs one guest at a time. Starting a second one there isn't part of the model, so
        // this step is left out while the other guest is on that core.
        const bool isBusy = guests[1 - number].runs && guests[1 - number].core == core;
        if (what < 3) {
            write(translater, number);
            guest.waits = true;
            // mayRing is used up only when the guest doesn't run, since the exchange isn't
            // evaluated otherwise. More messages then find it false, so a sleeping guest rings
            // once at most until something allows it again.
            guest.rings |= !guest.runs && std::exchange(guest.mayRing, false);
        } else if (what == 3 && !guest.runs) {
            command({0x22, std::uint64_t{number} << 32, valid | frames[core], doorbell + number}); // VMOVP
            // A guest that gets a new home may ring once more there. Moving it to the home it has
            // already changes nothing.
            guest.mayRing |= std::exchange(guest.home, core) != core;
        } else if (what == 4 && !guest.runs && !isBusy) {
            guest.core = core;
            write64(frames[core] + pendingBase, valid | bothGroups | number);
            guest.runs = true;
        } else if (what == 5 && guest.runs) {
            // Of the three ways to stop a guest only one asks for a doorbell. After the others,
            // messages wait silently until the guest runs or moves.
            const std::uint64_t reason = std::array<std::uint64_t, 3>{0, comesBack, asksForDoorbell}[random() % 3];
            guest.mayRing = reason == asksForDoorbell;
            write64(frames[guest.core] + pendingBase, reason | number);
            guest.runs = false;
        } else if (what == 6 && guest.runs && guest.waits) {
            EXPECT_EQ(cores[guest.core].takeForGuest(), message + number);
            guest.waits = false;
        } else if (what == 7 && cores[core].offered != none) {
            // The doorbells are numbered like the guests, so the difference gives the guest that
            // rang. Only this ends the ringing in the model; a guest that starts to run in the
            // meantime leaves its doorbell pending.
            guests[cores[core].take() - doorbell].rings = false;
        }
        for (std::uint32_t at = 0; at < 2; ++at) {
            std::uint32_t called = none, sent = none;
            // The loop goes down so that guest 0 is written last and wins. This matches the
            // controller, which offers the lower number first when priorities are equal. A
            // doorbell is expected at the guest's home, its message at the core where it runs.
            for (std::uint32_t i = std::size(guests); i--;) {
                called = guests[i].home == at && guests[i].rings ? doorbell + i : called;
                sent = guests[i].core == at && guests[i].runs && guests[i].waits ? message + i : sent;
            }
            ASSERT_EQ(cores[at].offered, called) << "step " << step << " core " << at;
            ASSERT_EQ(cores[at].offeredToGuest, sent) << "step " << step << " core " << at;
        }
    }
}

// Kernels name no core when they unmap a guest.
TEST_F(KnownGuestsTest, DontRunOnceTheyAreUnmapped)
{
    mapGuests(1);
    // Tries to run the guest and returns the valid bit as the register shows it afterwards. The
    // controller refuses a guest that it doesn't know by leaving that bit clear.
    const auto enter = [this] {
        write64(frames[0] + pendingBase, valid | bothGroups);
        return access<std::uint64_t>(frames[0] + pendingBase, false) >> 63;
    };
    EXPECT_TRUE(enter());
    write64(frames[0] + pendingBase, 0);
    // Without the valid bit in its third word this command takes the guest away. The core has
    // stopped running it before that, and afterwards an event for it rings no doorbell.
    command({0x29 | 1 << 8, 0, 0, 0}); // VMAPP
    EXPECT_FALSE(enter());
    write(translater, 0);
    EXPECT_EQ(cores[0].offered, none) << "nobody is left to call";
}

// A command that moves a guest to the core where it already is doesn't withdraw the doorbell that is pending there.
TEST_F(KnownGuestsTest, StayWhereTheyAre)
{
    constexpr std::uint64_t number = 0;
    mapGuests(1);
    write(translater, 0);
    ASSERT_EQ(cores[0].offered, doorbell);
    command({0x22, number << 32, frames[0], doorbell}); // VMOVP
    EXPECT_EQ(cores[0].offered, doorbell);
}

// Version 4.1: redistributors know all guests, and these can send each other interrupts.
TEST_F(KnownGuestsTest, SendEachOtherInterrupts)
{
    constexpr std::uint64_t send = service + 0x20020, enabled = 1 << 8, inGroup1 = 1 << 10, query = 0x20080;
    constexpr std::uint32_t id = 9;
    for (const std::uint64_t frame : {frames[0], frames[1]})
        write64(frame + propertyBase, valid | allGuests);
    command({0x29 | 3 << 8 | propertiesOfGuest, std::uint64_t{guest} << 32 | doorbell, valid | frames[0], pendingOfGuest | 15});
    // Interrupts that guests send each other are set up by command and not in a table. This one
    // enables number 9 with a priority and in group 1; number 10 isn't set up at all yet.
    command({0x23 | enabled | inGroup1 | 10 << 20 | std::uint64_t{id} << 32, std::uint64_t{guest} << 32, 0, 0}); // VSGI
    write64(frames[0] + pendingBase, valid | bothGroups | guest);
    write64(send, std::uint64_t{guest} << 32 | id);
    EXPECT_EQ(cores[0].takeForGuest(), id);
    // The upper half of the value names the guest and the lower bits the interrupt. An unknown
    // guest and a service that is switched off both make the write go nowhere.
    write64(send, std::uint64_t{guest + 1} << 32 | id);
    EXPECT_EQ(cores[0].offeredToGuest, none) << "there is no such guest";
    write(service, 0);
    write64(send, std::uint64_t{guest} << 32 | id);
    EXPECT_EQ(cores[0].offeredToGuest, none) << "the service is off";
    write(service, 1);

    // The guest stops and asks for a doorbell. The first interrupt rings it, and the second one,
    // which isn't even enabled, must not ring it again.
    write64(frames[0] + pendingBase, asksForDoorbell | guest);
    write64(send, std::uint64_t{guest} << 32 | id);
    EXPECT_EQ(cores[0].take(), doorbell);
    write64(send, std::uint64_t{guest} << 32 | (id + 1));
    EXPECT_EQ(cores[0].offered, none) << "once is enough";
    // Number 10 is pending already when it is enabled and then disabled again. Neither may ring,
    // and it ends disabled, which the last check needs.
    for (const std::uint64_t isOn : {enabled, std::uint64_t{0}})
        command({0x23 | isOn | inGroup1 | std::uint64_t{id + 1} << 32, std::uint64_t{guest} << 32, 0, 0});
    EXPECT_EQ(cores[0].offered, none) << "also when one that waits is enabled";
    write(frames[0] + query, guest);
    // The guest is named in one register and its pending bits are read from another one after it.
    // 3 << 9 shows numbers 9 and 10, so the disabled one is pending as well.
    EXPECT_EQ(read(frames[0] + query + 8), 3u << id);

    // Both pending interrupts move with the guest to the second core. Only number 9 is offered
    // when it runs there, since number 10 was left disabled.
    command({0x22, std::uint64_t{guest} << 32, valid | frames[1], doorbell});
    write64(frames[1] + pendingBase, valid | bothGroups | guest);
    EXPECT_EQ(cores[1].takeForGuest(), id);
    EXPECT_EQ(cores[1].offeredToGuest, none) << "the other one is off";
}

struct PartitionedTest : GuestsTest {
    PartitionedTest()
        : GuestsTest({{"has_mpam", "1"}, {"mpam_max_partid", "15"}})
    {
    }
};

TEST_F(PartitionedTest, TablesAreReadForThePartitionThatSoftwareNames)
{
    constexpr std::uint64_t ofCore = 0x1C, ofService = 0x14;
    EXPECT_EQ(read(frames[0] + 0x18), 0xFF000Fu);
    EXPECT_EQ(read(service + 0x10), 0xFF000Fu);
    // The lower half names partition 3 and the upper half group 2. Memory sees them with each
    // access of the service, the partition from bit 39 and the group from bit 55. The command that
    // follows makes the service read its queue, so that there is an access to look at.
    write(service + ofService, 0x20003);
    command({0x05, 0, 0, 0}); // SYNC
    EXPECT_EQ(partitions[queue], 2ull << 55 | 3ull << 39);
    // 0x10 is partition 16, one more than the 15 that the parameter allows. The whole value is
    // refused and the register reads zero.
    write(service + ofService, 0x20010);
    EXPECT_EQ(read(service + ofService), 0u) << "there is no such partition";

    // The partition must be chosen before messages are enabled, as that is when the redistributor
    // reads the pending table whose access is checked.
    write(frames[2] + ofCore, 5);
    write64(frames[2] + 0x70, properties | 15);
    write64(frames[2] + 0x78, pendingTable);
    write(frames[2], 1);
    EXPECT_EQ(partitions[pendingTable], 5ull << 39);
}

TEST(GICv3Products, HaveTheirOwnParametersPortsAndFrames)
{
    // Each product has its number of parameters, ports that must be there and others that must
    // not. The pairs probe both ends of a range, as spi_in[959] and spi_in[960] for one with 960
    // wires.
    const struct {
        const char *model;
        std::uint32_t parameters;
        kq::ParameterMap values;
        std::vector<const char *> ports, missing;
    } products[] = {
        {"GICv3IRI", 185, {}, {"spi_in[987]", "ppi_in_255[15]", "extended_ppi_in_0[63]", "cfgsdisable"}, {"qxbus_filtermiss_m", "chip_id"}},
        {"GIC_IRI_Filter", 192, {{"has-gicv4.1", "1"}}, {"qxbus_filtermiss_m"}, {}},
        {"OrbBrisa", 48, {{"num_clusters", "2"}}, {"ppi20_in_31[7]", "cpu_active_1[0]", "redistributor_m[255]"}, {"redistributor_0[0]", "ppi_in_0[0]"}},
        {"OrbBrisa_ClusterPorts", 48, {}, {"redistributor_31[7]"}, {"redistributor_m[0]"}},
        {"OrbCinder", 29, {{"CPU-affinities", "0.0.0.0"}}, {"chip_id", "spi_in[959]", "cpu_active_s[0]"}, {"spi_in[960]", "extended_spi_in[0]", "cfgsdisable"}},
        {"OrbEmber", 36, {{"CPU-affinities", "0.0.0.0"}}, {"extended_spi_in[1023]", "extended_ppi_in_3[0]"}, {"spi_in[960]"}},
    };
    for (const auto &[model, parameters, values, ports, missing] : products) {
        InternalCpuFactory *made = nullptr;
        makeCpuFactory(model, &made, nullptr);
        const std::unique_ptr<InternalCpuFactory> factory(made);
        ASSERT_TRUE(factory->getParameter(0)) << model;
        EXPECT_EQ(factory->getParameter(0)->targetInfo.parameterCount, parameters) << model;
        const auto gic = make(model, values);
        for (const char *const port : ports)
            EXPECT_TRUE(gic->findPortIfExists(port)) << model << ' ' << port;
        for (const char *const port : missing)
            EXPECT_FALSE(gic->findPortIfExists(port)) << model << ' ' << port;
    }
}

TEST(GICv3Products, TellDebuggersWhatTheyAre)
{
    for (const std::string model : {"GICv3IRI", "OrbBrisa", "OrbCinder", "OrbDaro", "OrbEmber"}) {
        // All are made as the variant with the suffix, yet the debugger must be told the name
        // without it. The base address is read back through the same interface and has to be the
        // number that was given as text.
        const auto gic = make((model + "_Filter").c_str(), {{"CPU-affinities", "0.0.0.1"}, {"reg-base", "0x10000000"}});
        kq::OskiMap interfaces;
        gic->populateOskiMap(interfaces, "");
        auto &target = dynamic_cast<zorvane::Oski &>(*interfaces.at("gic")->ObtainInterface("zorvane.Oski2", 0, nullptr));
        zorvane::OskiTargetInfo_t info;
        ASSERT_EQ(target.OskiGetTargetInfo(&info), zorvane::OskiStatusOk) << model;
        EXPECT_EQ(info.componentName, model);
        zorvane::OskiParameterInfo_t parameter;
        ASSERT_EQ(target.OskiGetParameterInfo("reg-base", &parameter), zorvane::OskiStatusOk) << model;
        zorvane::OskiParameterValue_t value{.parameterId = parameter.id};
        std::uint32_t count = 0;
        ASSERT_EQ(target.OskiGetParameterValues(1, &count, &value), zorvane::OskiStatusOk) << model;
        EXPECT_EQ(value.intValue, 0x10000000) << model;
    }
}

TEST(GICv3Products, HaveAsManyPrivateInterruptsAsAskedFor)
{
    constexpr std::uint64_t base = 0x2F000000, core = base + 0x60000 + privateFrame;
    // Fewer interrupts don't simply mean the lowest ones. For 8 they are 22 to 27, 29 and 30,
    // which gives 0x6FC00000; for 12 they are 20 to 31, and for 16 all from 16 on.
    for (const auto &[count, interrupts] : {std::pair{"8", 0x6FC00000u}, {"12", 0xFFF00000u}, {"16", 0xFFFF0000u}}) {
        const auto gic = make("OrbCinder", {{"CPU-affinities", "0.0.0.0"}, {"reg-base", std::to_string(base)}, {"PPI-count", count}});
        qx::Bus port;
        qx::TransactionGenerator generator{port};
        port.connectTo(gic->findPort("qxbus_s"));
        std::uint32_t value = ~0u;
        // All bits are written and read back, and only those of interrupts that exist are kept.
        // The lower half is masked out, as it belongs to the interrupts that cores send each
        // other.
        EXPECT_EQ(generator.write({}, core + enables, {&value, 2}), qx::Tx_Result::Ok);
        EXPECT_EQ(generator.read({}, core + enables, {&value, 2}), qx::Tx_Result::Ok);
        EXPECT_EQ(value & ~0xFFFFu, interrupts) << count;
    }
}

TEST(GICv3Products, LieInMemoryAsTheirManualsSay)
{
    const struct {
        const char *model;
        kq::ParameterMap values;
        const char *map;
    } products[] = {
        {"GICv3IRI", {{"CPU-affinities", "0.0.0.0,0.0.0.1"}, {"ITS-count", "1"}, {"MSI_NS-frame0-min-SPI", "64"}, {"MSI_NS-frame0-max-SPI", "95"}, {"MSI_NS-frame0-base", "0x2d000000"},
                      {"MSI_S-frame1-min-SPI", "96"}, {"MSI_S-frame1-max-SPI", "99"}, {"MSI_S-frame1-base", "0x2d010000"}},
         "0x2c010000--0x2c01ffff: GICD registers.|0x2c020000--0x2c03ffff: GICR registers for rd_0_0_0_0.|0x2c040000--0x2c05ffff: GICR registers for rd_0_0_0_1.|"
         "0x2d010000--0x2d010fff: MSI secure frame 1.|0x2d000000--0x2d000fff: MSI non-secure frame 0.|0x2c062000--0x2c081fff: GITS registers for ITS0|"},
        {"OrbBrisa", {{"reg-base", "0x2f000000"}, {"num_clusters", "2"}, {"cpus_per_cluster_0", "4"}, {"cpus_per_cluster_1", "1"}},
         "0x2f010000--0x2f01ffff: GICD message based SPI signalling registers aliases|0x2f000000--0x2f00ffff: GICD registers.|"
         "0x2f100000--0x2f11ffff: GICR registers for rd_0_0_0_0.|0x2f120000--0x2f13ffff: GICR registers for rd_0_0_0_1.|0x2f140000--0x2f15ffff: GICR registers for rd_0_0_0_2.|"
         "0x2f160000--0x2f17ffff: GICR registers for rd_0_0_0_3.|0x2f180000--0x2f19ffff: GICR registers for rd_0_0_1_0.|0x2f020000--0x2f03ffff: GITS registers for ITS0|"},
        {"OrbEmber", {{"reg-base", "0x2f000000"}, {"CPU-affinities", "0.0.0.0"}, {"ITS-count", "0"}}, // has one all the same
         "0x2f010000--0x2f01ffff: GICD message based SPI signalling registers aliases|0x2f000000--0x2f00ffff: GICD registers.|0x2f020000--0x2f02ffff: GICT registers.|"
         "0x2f080000--0x2f0bffff: GICR registers for rd_0_0_0_0.|0x2f040000--0x2f07ffff: GITS registers for ITS0|"},
    };
    for (const auto &[model, values, map] : products) {
        kq::ParameterMap printed = values;
        printed.set("print-memory-map", true);
        testing::internal::CaptureStderr();
        // The map is printed while the controller is being made, so the object itself isn't
        // needed.
        make(model, printed);
        std::string text = testing::internal::GetCapturedStderr();
        std::ranges::replace(text, '\n', '|');
        // Newlines have become bars, and each line's prefix of 11 characters is cut out. What
        // remains is compared as a whole, so the order in which the frames are printed matters
        // too.
        for (std::size_t prefix; (prefix = text.find("GICv3 map: ")) != std::string::npos;)
            text.erase(prefix, 11);
        EXPECT_EQ(text, map) << model;
    }
}

// The lines of the file end as some editors write them.
TEST(GICv3Products, CoresRegistersLieWhereAFileSays)
{
    // The number of the process is part of the name, so that tests running at the same time don't
    // write to each other's file.
    const std::string file = std::filesystem::temp_directory_path() / ("addresses-" + std::to_string(::getpid()));
    // The stream is a temporary and closes at the end of this statement. The file is therefore
    // complete before the controller reads it, and can be removed as soon as the controller is
    // made.
    std::ofstream(file) << "0.0.0.0=0x2c110000,\r\n0.0.0.1=0x2c130000\r\n";
    const auto gic = make("GICv3IRI", {{"CPU-affinities", "0.0.0.0,0.0.0.1"}, {"reg-base-per-redistributor-file", file}});
    std::filesystem::remove(file);
    qx::Bus port;
    port.connectTo(gic->findPort("qxbus_s"));
    qx::TransactionGenerator generator{port};
    std::uint32_t affinity = 0;
    // The upper half of the type register holds the affinity. Finding 1 there shows that the
    // second line of the file was read and its frame lies at the address given.
    EXPECT_EQ(generator.read({}, 0x2c130000 + type + 4, {&affinity, 2}), qx::Tx_Result::Ok);
    EXPECT_EQ(affinity, 1u);
}

struct ConsolidatorTest : GICv3IRITest {
    ConsolidatorTest() : GICv3IRITest({{"consolidators", "0x500000:40:64, 0x510000:8:128"}}) {}
};

TEST_F(ConsolidatorTest, LinesBecomeMessages)
{
    constexpr std::uint64_t own = 0x500000, distributorBase = own + 0x10, kinds = own + 0x80;
    constexpr unsigned level = 64, edge = 64 + 33;
    kq::Signal lines[2];
    kq::connectPorts(lines[0], gic->findPort("wire_to_msi_in_0", level - 64));
    kq::connectPorts(lines[1], gic->findPort("wire_to_msi_in_0", edge - 64));
    EXPECT_EQ(read(own + 4), 64u << 16 | 1);
    write(kinds + 4, ~0u);
    EXPECT_EQ(read(kinds + 4), 0xFFu) << "as many as there are lines";
    const std::uint64_t place = distributor << 16;
    // The consolidator sends to the distributor whose place is written here, and without it the
    // messages would go nowhere. The size 3 means 8 bytes, so that the value is written at once.
    EXPECT_EQ(generator.write({}, distributorBase, {const_cast<std::uint64_t *>(&place), 3}), qx::Tx_Result::Ok);

    // Both lines rise before the consolidator is switched on. A level is still there when it
    // starts and is sent then; the edge has passed and isn't made up for.
    for (kq::Signal &line : lines)
        line.setValue(kq::Signal::Set);
    EXPECT_EQ(cores[0].offered, none) << "it is off";
    write(own, 1);
    EXPECT_EQ(cores[0].offered, level) << "an edge is over by then";
    write(kinds, ~0u);
    EXPECT_EQ(read(kinds), 0u) << "not while it is on";
    lines[0].setValue(kq::Signal::Clear);
    EXPECT_EQ(cores[0].offered, none);
    // The line must fall and rise again to make a new edge. The level line fell before, which
    // withdrew its interrupt, so only this one is on offer.
    lines[1].setValue(kq::Signal::Clear);
    lines[1].setValue(kq::Signal::Set);
    EXPECT_EQ(cores[0].offered, edge);
}
