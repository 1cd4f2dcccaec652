// Tests the power policy unit, which switches a device, such as a core, on and off as software's policy and the device's needs say.

#include "Power/PPUv1.h"

#include "Bus/TestMaster.h"
#include "Framework/ParameterMap.h"
#include "Host/Simulation.h"
#include "Power/PPUv1Factory.h"

#include <gtest/gtest.h>

#include <optional>

namespace {

enum : std::uint32_t { PWPR = 0, PWSR = 8, DISR = 0x10, UNLK = 0x1C, IMR = 0x30, AIMR = 0x34, ISR = 0x38, AISR = 0x3C, IESR = 0x40, OPSR = 0x44 };
// The mode is in the low four bits of a policy or status, with flags above it: off | dynamic |
// locked is 0x1100, and on | operating(2) is 0x20008.
enum : std::uint32_t { off = 0, offEmulated = 1, memoryRetention = 2, on = 8, dynamic = 1 << 8, locked = 1 << 12 };
constexpr std::uint32_t operating(std::uint32_t mode) { return mode << 16; }

// A power policy unit with a device, which accepts or denies its requests, and the signals between them.
struct Platform {
    // Everything is joined before the reset at the end, since the reset itself already drives the
    // outputs and may ask the device for a mode. The flags that answer uses have their initial
    // values by then.
    explicit Platform(const kq::ParameterMap &parameters)
        : unit(makePowerPolicyUnit("top:ppu", &simulation, parameters))
        , registers(unit->findPort("qxbus_s"))
    {
        kq::connectPorts(unit->findPort("devpactive"), device);
        device.prequest.addBehaviour<&Platform::answer>(this);
        kq::connectPorts(unit->findPort("irq"), irq);
        irq.setValue.addBehaviour<[](Platform *self, kq::Signal::State level) { self->hasInterrupt = level == kq::Signal::Set; }>(this);
        kq::connectPorts(unit->findPort("powerdown"), powerDown);
        powerDown.setValue.addBehaviour<[](Platform *self, kq::Signal::State level) { self->isDown = level == kq::Signal::Set; }>(this);
        kq::connectPorts(unit->findPort("ppuhwstat"), statusWire);
        statusWire.setValue.addBehaviour<[](Platform *self, std::uint32_t modes) { self->shownModes = modes; }>(this);
        kq::connectPorts(unit->findPort("wakerequest"), wake);
        unit->control.reset(0);
    }

    // Plays the device and answers within the request itself. It may report its need or wake the
    // core before it accepts or denies, so that the unit hears of changes in the middle of a
    // request. For 0x28 the report is 1 << 8, as the low four bits are the mode.
    kq::PChannel::presp_t answer(std::uint32_t modes)
    {
        requests.push_back(modes);
        if (reportsFirst)
            device.pactive(1 << (modes & 15));
        if (wakesAt == modes)
            wake.drive(true);
        return accepts ? kq::PChannel::Accept : kq::PChannel::Deny;
    }
    std::uint32_t read(std::uint32_t offset) { return registers.read32(offset); }
    void write(std::uint32_t offset, std::uint32_t value) { registers.write32(offset, value); }
    std::uint32_t mode() { return read(PWSR) & 15; }

    host::Simulation simulation;
    std::unique_ptr<kq::Component> unit;
    qx::TestMaster registers;
    kq::PChannel device;
    kq::Signal irq, powerDown, wake;
    kq::ValuePort statusWire;
    bool accepts = true, reportsFirst = false, hasInterrupt = false, isDown = false;
    std::uint32_t shownModes = 0;
    std::optional<std::uint32_t> wakesAt; // when the device is asked for this mode, something wakes the core before the device answers
    std::vector<std::uint32_t> requests;
};

TEST(PPUv1, FollowsTheModeThatSoftwareWrites)
{
    Platform platform({{"mem_ret", "1"}, {"num_opmode_cfg", "2"}});
    EXPECT_EQ(platform.read(PWSR), off);
    EXPECT_TRUE(platform.isDown);
    EXPECT_TRUE(platform.requests.empty()) << "it is off already";

    // The device is asked in another layout than the register has: 0x20008 becomes 0x28, with the
    // operating mode from bit 4 on.
    platform.write(PWPR, on | operating(2));
    EXPECT_EQ(platform.requests, (std::vector<std::uint32_t>{0x28}));
    EXPECT_EQ(platform.read(PWSR), on | operating(2));
    EXPECT_FALSE(platform.isDown);
    EXPECT_EQ(platform.read(ISR), 1u);
    EXPECT_TRUE(platform.hasInterrupt);
    platform.write(ISR, 1);
    EXPECT_FALSE(platform.hasInterrupt);

    platform.accepts = false;
    // A denied request leaves the device as it was, and the policy register goes back to that
    // mode. ISR shows 5, which is 1 for the transition plus 4 for the denial.
    platform.write(PWPR, memoryRetention);
    EXPECT_EQ(platform.read(PWPR), on | operating(2)) << "back to how it is";
    EXPECT_EQ(platform.read(ISR), 5u);

    platform.write(AIMR, 0);
    platform.write(ISR, 5);
    // Neither policy fits the parameters: memory retention has no dynamic form with mem_ret 1, and
    // operating mode 3 is beyond num_opmode_cfg 2. The refusals go to AISR, which shows in ISR as
    // bit 7 until AISR is cleared.
    platform.write(PWPR, memoryRetention | dynamic);
    platform.write(PWPR, on | operating(3));
    EXPECT_EQ(platform.read(PWPR), on | operating(2)) << "neither is supported";
    EXPECT_EQ(platform.read(AISR), 1u);
    EXPECT_EQ(platform.read(ISR), 0x80u);
    platform.write(AISR, ~0u);
    EXPECT_EQ(platform.read(ISR), 0u);
}

TEST(PPUv1, WaitsUntilTheDeviceNeedsLess)
{
    Platform platform({{"default_power_state_on", "true"}});
    platform.device.pactive(1 << on);
    // The policy asks for less than the device needs, so nothing happens yet. The unit remembers
    // it and switches off when the device's input changes, without another write.
    platform.write(PWPR, off);
    EXPECT_EQ(platform.mode(), on);
    platform.device.pactive(1);
    EXPECT_EQ(platform.mode(), off);
    EXPECT_TRUE(platform.isDown);
}

TEST(PPUv1, LetsTheDeviceChooseAboveThePolicy)
{
    Platform platform({{"dynamic_off", "true"}, {"dynamic_on", "true"}, {"mem_ret", "2"}, {"default_op_dyn_en", "true"}, {"num_opmode_cfg", "3"}});
    // Bit 24 lets the device choose the operating mode too, as bit 8 does for the power mode.
    // Input 17 is the second operating input, 16 being the first, and appears in DISR at bit 25,
    // eight places higher.
    platform.write(PWPR, off | dynamic | 1 << 24);
    platform.device.pactive(1 << on | 1 << 17);
    EXPECT_EQ(platform.read(PWSR) & 0xF000F, on | operating(2)) << "the second operating input is active";
    EXPECT_EQ(platform.read(DISR), 1u << 25 | 1u << on);
    // The policy off is just the lower bound. The device still needs retention, so the unit stops
    // at mode 2, and the status wire shows it as one bit, 1 << 2.
    platform.device.pactive(1 << memoryRetention);
    EXPECT_EQ(platform.mode(), memoryRetention);
    platform.simulation.pass(1e-6);
    EXPECT_EQ(platform.shownModes, 1u << memoryRetention);
}

TEST(PPUv1, ReportsEdgesThatSoftwareChose)
{
    // An input has two bits, the lower for rising and the higher for falling edges. Input 1 thus
    // has bits 2 and 3, which are 4 and 8, and input 10 has bits 20 and 21. OPSR starts with input
    // 16. An edge of input 1 sets bit 9 of ISR, eight places higher.
    const struct { const char *rule; std::uint32_t reg, edges, input, expected; bool rises, falls; } cases[] = {
        {"rising power input", IESR, 4, 1 << 1, 1u << 9, true, false},
        {"falling power input", IESR, 8, 1 << 1, 1u << 9, false, true},
        {"any edge of an operating input", OPSR, 3, 1 << 16, 1u << 24, true, true},
        {"the last power input never", IESR, 0x300000, 1 << 10, 1u << 18, false, false},
    };
    for (const auto &test : cases) {
        SCOPED_TRACE(test.rule);
        Platform platform({});
        platform.write(test.reg, test.edges);
        platform.device.pactive(test.input);
        EXPECT_EQ(platform.read(ISR), test.rises ? test.expected : 0);
        platform.write(ISR, ~0u);
        platform.device.pactive(0);
        EXPECT_EQ(platform.read(ISR), test.falls ? test.expected : 0);
    }
}

TEST(PPUv1, StaysOffWhileLocked)
{
    Platform platform({{"dynamic_off", "true"}, {"dynamic_on", "true"}});
    platform.write(IMR, 0);
    platform.write(PWPR, off | dynamic | locked);
    EXPECT_EQ(platform.read(PWSR), off | dynamic | locked);
    EXPECT_EQ(platform.read(ISR), 0x20u);
    platform.write(ISR, 0x20);
    platform.write(PWPR, off | dynamic | locked);
    EXPECT_EQ(platform.read(ISR), 0u) << "software knows that it is locked";
    platform.device.pactive(1 << on);
    EXPECT_EQ(platform.mode(), off);
    // The need for power was noted while locked, so unlocking alone switches the device on. The
    // lock is part of the policy and returns the next time the device goes off.
    platform.write(UNLK, 1);
    EXPECT_EQ(platform.mode(), on);
    platform.device.pactive(1);
    EXPECT_EQ(platform.read(PWSR), off | dynamic | locked) << "the next time, too";
    platform.accepts = false;
    // Unlocking shows no effect yet, as the device needs no power. Its need then leads to a
    // request that it denies, and the unit falls back to off and locked. The second unlocking
    // meets a need that is already there and ends the same way.
    platform.write(UNLK, 1);
    platform.device.pactive(1 << on);
    EXPECT_EQ(platform.read(PWSR), off | dynamic | locked) << "the device needs power, but stays off after all";
    platform.write(UNLK, 1);
    EXPECT_EQ(platform.read(PWSR), off | dynamic | locked) << "and once more";
    platform.write(PWPR, off | dynamic);
    for (const std::uint32_t needed : {off, on})
        platform.device.pactive(1 << needed);
    EXPECT_EQ(platform.read(PWSR), off | dynamic) << "no policy locks it";
    platform.write(PWPR, off | locked);
    EXPECT_EQ(platform.read(PWSR), off) << "only a dynamic policy can lock";

    Platform emulating({{"dynamic_off", "true"}, {"default_power_state_on", "true"}, {"ppu_idr0_reset_value", std::to_string(1 << 9 | 1 << 21)}});
    for (const std::uint32_t mode : {offEmulated, off}) {
        emulating.write(PWPR, mode | dynamic | locked);
        EXPECT_EQ(emulating.read(PWSR), mode | dynamic | locked);
    }
}

// Newer units say that a device is off only if it is locked then, which not all units can.
TEST(PPUv1, TellsThatTheDeviceIsOffAndLocked)
{
    constexpr std::uint32_t isOff = 1 << 5;
    for (const bool isNew : {false, true})
        for (const bool canLock : {false, true})
            for (const std::uint32_t needed : {off, on}) {
                Platform platform({{"dynamic_off", "true"}, {"dynamic_on", "true"}, {"default_power_state_on", "true"}, {"lock_support", std::to_string(canLock)}, {"RevD_support", std::to_string(isNew)}});
                platform.write(IMR, 0);
                platform.device.pactive(1 << needed);
                platform.write(PWPR, off | dynamic | locked);
                EXPECT_EQ(platform.mode(), needed);
                platform.device.pactive(1 << off);
                EXPECT_EQ(platform.read(PWSR), off | dynamic | canLock * locked) << isNew;
                // The event is missing in one case of four, a new unit that can't lock. An old one
                // reports it even without a lock.
                EXPECT_EQ(platform.read(ISR) & isOff, (canLock || !isNew) * isOff) << isNew << canLock;
            }
}

// A core that isn't off wakes by itself, so that the unit does nothing when somebody wakes it. If the core goes off later, the unit must
// switch it on again.
TEST(PPUv1, WakesACoreThatHasGoneOffMeanwhile)
{
    Platform platform({{"is_core_ppu", "true"}, {"dynamic_off", "true"}, {"dynamic_on", "true"}, {"mem_ret", "2"}});
    platform.write(PWPR, memoryRetention | dynamic);
    // The request stays up after this. It is ignored in retention, but once the policy has taken
    // the core off, it takes effect as time passes.
    platform.wake.drive(true);
    EXPECT_EQ(platform.mode(), memoryRetention);
    platform.write(PWPR, off | dynamic);
    EXPECT_EQ(platform.mode(), off);
    platform.simulation.pass(1e-6);
    EXPECT_EQ(platform.mode(), on);
}

// The wake request is still there after the core has refused, but doesn't make the unit ask again and again.
TEST(PPUv1, TriesOnceToWakeACoreThatRefuses)
{
    Platform platform({{"is_core_ppu", "true"}, {"dynamic_on", "true"}, {"default_pwr_dyn_en", "true"}});
    platform.accepts = false;
    platform.wake.drive(true);
    platform.unit->control.reset(0);
    // Drops whatever was asked during construction, wake-up and reset, to count just what the
    // passing time brings.
    platform.requests.clear();
    platform.simulation.pass(1e-6);
    EXPECT_EQ(platform.requests.size(), 1u);
}

TEST(PPUv1, AsksTheDeviceAgainAfterEachReset)
{
    constexpr std::uint32_t transition = 1, denied = 4;
    Platform platform({{"is_core_ppu", "true"}, {"default_power_state_on", "true"}});
    EXPECT_EQ(platform.mode(), on);
    platform.accepts = false;
    platform.unit->control.reset(0);
    // One request is from the reset in the constructor, the other from the second reset. The
    // device denies that one, so the unit ends in off although its default is on.
    EXPECT_EQ(platform.requests, (std::vector<std::uint32_t>{on, on}));
    EXPECT_EQ(platform.mode(), off);
    EXPECT_EQ(platform.read(ISR), transition | denied);

    // The device would accept again, which shows that the denial now comes from the missing
    // connection: a request that reaches nobody counts as refused.
    platform.accepts = true;
    platform.unit->findPort("devpactive").disconnectAll();
    platform.unit->control.reset(0);
    EXPECT_EQ(platform.read(PWPR), off) << "nobody accepts";
    EXPECT_EQ(platform.read(ISR), transition | denied);
    EXPECT_TRUE(platform.hasInterrupt);
}

TEST(PPUv1, HearsWhatTheDeviceReportsBeforeItAnswers)
{
    Platform platform({{"is_core_ppu", "true"}, {"dynamic_off", "true"}, {"dynamic_on", "true"}});
    platform.reportsFirst = true;
    platform.write(PWPR, off | dynamic);
    platform.wake.drive(true);
    // The report arrives while the request for on is still open. It must be noted in DISR, but not
    // start a second request.
    EXPECT_EQ(platform.requests, (std::vector<std::uint32_t>{on}));
    EXPECT_EQ(platform.mode(), on);
    EXPECT_EQ(platform.read(DISR), 1u << on);
}

TEST(PPUv1, ForgetsNobodyWhoWakesTheDeviceWhileItGoesOff)
{
    for (const char *const isForCore : {"false", "true"}) {
        Platform platform({{"is_core_ppu", isForCore}, {"dynamic_off", "true"}, {"dynamic_on", "true"}, {"default_power_state_on", "true"}});
        platform.device.pactive(1 << on);
        platform.write(PWPR, off | dynamic);
        platform.wakesAt = off;
        platform.device.pactive(1);
        platform.simulation.pass(1e-6);
        // The first request for on is from the reset in the constructor. The wake-up comes during
        // the request for off, which is still finished before the unit asks for on.
        EXPECT_EQ(platform.requests, (std::vector<std::uint32_t>{on, off, on})) << isForCore;
        EXPECT_EQ(platform.mode(), on) << isForCore;
    }
}

// The device needs a higher mode than the static policy "off" allows, so that the unit waits. Then software lets the device choose.
TEST(PPUv1, LetsTheDeviceChooseAsSoonAsItMay)
{
    constexpr std::uint32_t fullRetention = 5;
    Platform platform({{"dynamic_on", "true"}, {"full_ret", "2"}});
    platform.write(PWPR, fullRetention);
    platform.device.pactive(1 << fullRetention);
    platform.write(PWPR, off);
    EXPECT_EQ(platform.mode(), fullRetention) << "it waits";
    platform.write(PWPR, fullRetention | dynamic);
    platform.wake.drive(true);
    EXPECT_EQ(platform.mode(), on);
}

// The unit still waits to take the device down when software writes a dynamic policy that the device is ready for.
TEST(PPUv1, FinishesWhatItWaitsForBeforeTheDeviceChooses)
{
    Platform platform({{"default_power_state_on", "true"}, {"mem_ret", "2"}});
    platform.device.pactive(1 << memoryRetention);
    platform.write(PWPR, off);
    EXPECT_EQ(platform.read(PWSR), on);
    platform.write(PWPR, memoryRetention | dynamic);
    // The whole register is compared. It must be 2 and not 0x102, so the status doesn't show the
    // dynamic flag here.
    EXPECT_EQ(platform.read(PWSR), memoryRetention);
}

TEST(PPUv1, AnswersWholeRegistersOnly)
{
    Platform platform({{"lock_support", "true"}});
    std::uint32_t value = 0;
    // Two bytes at 0 and four bytes at 2 are errors. A whole word where no register is, such as
    // 0x0C, reads as 0 instead.
    EXPECT_EQ(platform.registers.access<qx::AccessRead>(0, &value, 1), qx::Tx_Result::SlaveError);
    EXPECT_EQ(platform.registers.access<qx::AccessRead>(2, &value, 2), qx::Tx_Result::SlaveError);
    EXPECT_EQ(platform.read(0x0C), 0u) << "no register";
    EXPECT_EQ(platform.read(0xFCC), 0x11u);
    EXPECT_EQ(platform.read(0xFFC), 0xB1u);
    EXPECT_EQ(platform.read(0xFB0), 1u << 8 | 1u << 16 | 1u << 17);
    EXPECT_EQ(platform.read(0xFB4), 4u);
}

}
