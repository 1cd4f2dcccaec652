// Tests who may access the registers of interrupt controllers: what Non-secure software reads and changes of interrupts that Secure software
// keeps, shares or gives away, and what nobody changes while the configuration is locked.

#include "GIC/PlayedCores.h"
#include "VGIC/GIC.h"

using namespace gicTest;

namespace {

constexpr std::uint64_t modifiers = 0xD00, permissions = 0xE00;

// A component on a bus, whose master is in either security state
class Unit {
public:
    Unit(const char *model, const kq::ParameterMap &parameters)
        : component(make(model, parameters))
    {
        port.connectTo(component->findPort("qxbus_s"));
    }

    std::uint32_t read(std::uint64_t address, bool nonSecure)
    {
        std::uint32_t value = 0;
        EXPECT_EQ(generator.read(GICv3IRITest::attributes(nonSecure), address, {&value, 2}), qx::Tx_Result::Ok);
        return value;
    }
    void write(std::uint64_t address, std::uint32_t value, bool nonSecure)
    {
        EXPECT_EQ(generator.write(GICv3IRITest::attributes(nonSecure), address, {&value, 2}), qx::Tx_Result::Ok);
    }
    void drive(const char *input, bool level)
    {
        kq::Signal signal;
        kq::connectPorts(signal, component->findPort(input));
        signal.drive(level);
    }

private:
    std::unique_ptr<kq::Component> component;
    qx::Bus port;
    qx::TransactionGenerator generator{port};
};

kq::ParameterMap withOneCore(const kq::ParameterMap &more)
{
    kq::ParameterMap parameters{{"CPU-affinities", "0.0.0.0"}, {"reg-base", "0x10000"}, {"reg-base-per-redistributor", "0.0.0.0=0x100000"}};
    parameters.merge(more);
    return parameters;
}

// Registers with a field for each interrupt. They begin at the same offsets in all controllers.
struct Frame {
    virtual ~Frame() = default;
    virtual std::uint32_t read(std::uint64_t offset, bool nonSecure) = 0;
    virtual void write(std::uint64_t offset, std::uint32_t value, bool nonSecure) = 0;
    virtual void restart() = 0;
    virtual void restrict() = 0; // leaves software one security state, or locks the configuration
};

class FrameOfVersion3 final : public Frame {
public:
    FrameOfVersion3(std::uint64_t start, std::uint32_t routing)
        : gic("GICv3IRI", withOneCore({{"has_nmi", "1"}}))
        , start(start)
        , routing(routing)
    {
    }

    std::uint32_t read(std::uint64_t offset, bool nonSecure) override { return gic.read(start + offset, nonSecure); }
    void write(std::uint64_t offset, std::uint32_t value, bool nonSecure) override { gic.write(start + offset, value, nonSecure); }
    void restart() override
    {
        gic.drive("reset", true);
        gic.write(distributor + control, routing, false);
    }
    void restrict() override
    {
        constexpr std::uint32_t oneState = 1 << 6;
        gic.write(distributor + control, routing | oneState, false);
    }

private:
    Unit gic;
    const std::uint64_t start;
    const std::uint32_t routing;
};

class FrameOfVersion2 final : public Frame {
public:
    std::uint32_t read(std::uint64_t offset, bool nonSecure) override { return gic.read(distributor + offset, nonSecure); }
    void write(std::uint64_t offset, std::uint32_t value, bool nonSecure) override { gic.write(distributor + offset, value, nonSecure); }
    void restart() override
    {
        gic.drive("cfgsdisable", false);
        gic.drive("reset", true);
    }
    void restrict() override { gic.drive("cfgsdisable", true); }

private:
    Unit gic{"GICv3IRI", withOneCore({{"gicv2-only", "1"}, {"lockable-SPI-count", "31"}})};
};

class FrameOfOlderController final : public Frame {
public:
    std::uint32_t read(std::uint64_t offset, bool nonSecure) override
    {
        std::uint32_t value = 0;
        gic.read(GIC::Frame::Distributor, static_cast<unsigned>(offset), 4, value, {0, nonSecure});
        return value;
    }
    void write(std::uint64_t offset, std::uint32_t value, bool nonSecure) override { gic.write(GIC::Frame::Distributor, static_cast<unsigned>(offset), 4, value, {0, nonSecure}); }
    void restart() override
    {
        gic.setLocked(false);
        gic.reset();
    }
    void restrict() override { gic.setLocked(true); }

private:
    GIC gic{*GICStyle::make("pravo-dimor", 2, 96, 8), [](unsigned, const GIC::Outputs &) {}, nullptr};
};

// An interrupt, and who accesses its fields
struct Situation {
    unsigned id;
    Group group;
    std::uint32_t permission = 0; // in GICD_NSACR
    bool isNonSecure = true;
    bool isRestricted = false; // since the interrupt has been set up
};

// What software can do with an interrupt by a register: "r" read its field, "w" change it, "b" both, "-" neither. Registers without bits for each
// interrupt take the number of one that they make pending, or not.
class Trial {
public:
    Trial(Frame &frame, const Situation &situation, std::uint64_t start, unsigned bits)
        : frame(frame)
        , situation(situation)
        , shown(bits ? placeOf(start, bits) : placeOf(pending, 1))
        , reg(bits ? shown : start)
        , field(fieldOf(bits ? bits : 1))
        , ones(bits ? field : situation.id)
        , toClear(!bits ? 8 : start >= enables && start < priorities ? 0x80 : 0)
    {
    }

    char outcome() const
    {
        prepare(true);
        const bool isSeen = frame.read(reg, situation.isNonSecure) & field;
        prepare(reg & toClear);
        const std::uint32_t before = frame.read(shown, false);
        frame.write(reg, toClear ? ones : ~before & field, situation.isNonSecure);
        const bool isChanged = frame.read(shown, false) != before;
        return "-rwb"[isSeen | isChanged << 1];
    }

private:
    std::uint64_t placeOf(std::uint64_t start, unsigned bits) const { return start + situation.id * bits / 32 * 4; }
    std::uint32_t fieldOf(unsigned bits) const { return bits > 32 ? ~0u : ~0u >> (32 - bits) << situation.id * bits % 32; }
    void prepare(bool isSet) const
    {
        frame.restart();
        frame.write(placeOf(groups, 1), situation.group == Group::NonSecureOne ? fieldOf(1) : 0, false);
        frame.write(placeOf(modifiers, 1), situation.group == Group::SecureOne ? fieldOf(1) : 0, false);
        frame.write(placeOf(permissions, 2), fieldOf(2) / 3 * situation.permission, false);
        if (isSet || toClear)
            frame.write(isSet ? reg & ~toClear : reg | toClear, ones, false);
        if (situation.isRestricted)
            frame.restrict();
    }

    Frame &frame;
    const Situation &situation;
    const std::uint64_t shown, reg; // where the field can be read, and the register that is tried
    const std::uint32_t field, ones;
    const std::uint64_t toClear; // from a register that sets what is written as 1 to the one that clears it; 0 for others
};

}

// A word for each frame: the distributor, a core's frame, and the distributor without routing by affinity, all of version 3; the distributor of
// version 2, and that of the older controller
TEST(InterruptPermissions, AreAsked)
{
    using enum Group;
    // Secure software, and an interrupt of Secure group 1; then Non-secure software, and one that is Secure, with each permission, that is in Secure group 1, that is
    // Non-secure, and one of Secure group 1 when there are no security states any more
    const auto ofVersion3 = [](unsigned id) {
        return std::vector<Situation>{{id, SecureOne, 0, false}, {id, Zero}, {id, Zero, 1}, {id, Zero, 2}, {id, Zero, 3}, {id, SecureOne}, {id, NonSecureOne}, {id, SecureOne, 0, true, true}};
    };
    // Non-secure software, and an interrupt that is Secure, and that isn't; then Secure software while the configuration is locked, and the same
    // interrupts, the first one that can't be locked, and a private one
    const std::vector<Situation> ofVersion2{
        {40, Zero}, {40, NonSecureOne}, {40, Zero, 0, false, true}, {40, NonSecureOne, 0, false, true}, {63, Zero, 0, false, true}, {27, Zero, 0, false, true},
    };
    constexpr std::uint32_t routed = 0x30;
    FrameOfVersion3 shared(distributor, routed), ofCore(firstCore + privateFrame, routed), legacy(distributor, 0);
    FrameOfVersion2 version2;
    FrameOfOlderController older;
    const std::pair<Frame &, std::vector<Situation>> frames[] = {{shared, ofVersion3(40)}, {ofCore, ofVersion3(5)}, {legacy, ofVersion3(16)}, {version2, ofVersion2}, {older, ofVersion2}};

    const struct {
        const char *name;
        std::uint64_t offset;
        unsigned bits; // for each interrupt
        std::string outcomes;
    } registers[] = {
        {"SETSPI_NSR", 0x40, 0, "w-www-ww -------- -------- ------ ------"},
        {"CLRSPI_NSR", 0x48, 0, "w--ww-ww -------- -------- ------ ------"},
        {"SETSPI_SR", 0x50, 0, "w------- -------- -------- ------ ------"},
        {"CLRSPI_SR", 0x58, 0, "w------- -------- -------- ------ ------"},
        {"IGROUPR", groups, 1, "b------b b------b b------b --rrbb --rbbb"},
        {"ISENABLER", enables, 1, "b-----bb b-----bb b-----bb -brbbb -brbbb"},
        {"ICENABLER", 0x180, 1, "b-----bb b-----bb b-----bb -brbbb -brbbb"},
        {"ISPENDR", pending, 1, "b-bbb-bb b-rrr-bb b-----bb -brbbb -brbbb"},
        {"ICPENDR", 0x280, 1, "b-rbb-bb b-rrr-bb b-----bb -brbbb -brbbb"},
        {"ISACTIVER", 0x300, 1, "b--rr-bb b--rr-bb b-----bb -brbbb -brbbb"},
        {"ICACTIVER", 0x380, 1, "b--rr-bb b--rr-bb b-----bb -brbbb -brbbb"},
        {"IPRIORITYR", priorities, 8, "b-----bb b-----bb b-----bb -brbbb -brbbb"},
        {"ITARGETSR", 0x800, 8, "-------- -------- r-----rr -brbbr -brbbr"},
        {"ICFGR", 0xC00, 2, "b-----bb r-----rr b-----bb -brbbb -brbbr"},
        {"IGRPMODR", modifiers, 1, "b------- b------- b------- ------ ------"},
        {"NSACR", permissions, 2, "b------- b------- -------- --bbb- ------"},
        {"INMIR", 0xF80, 1, "b-----bb b-----bb b-----bb ------ ------"},
        {"IROUTER", routers, 64, "b---b-bb -------- -------- ------ ------"},
    };
    for (const auto &[name, offset, bits, expected] : registers) {
        std::string outcomes;
        for (const auto &[frame, situations] : frames) {
            outcomes += outcomes.empty() ? "" : " ";
            for (const Situation &situation : situations)
                outcomes += Trial(frame, situation, offset, bits).outcome();
        }
        EXPECT_EQ(outcomes, expected) << name;
    }
}

// Registers that aren't about interrupts
TEST(InterruptPermissions, OfControlsAreAsked)
{
    const kq::ParameterMap consolidator{{"BaseINTID", "4096"}, {"itline-count", "32"}, {"has-two-security-states", "1"}};
    const struct {
        const char *name, *model;
        kq::ParameterMap parameters;
        std::uint64_t address;
        std::uint32_t before, written;   // by Secure software
        std::uint32_t secure, nonSecure; // what each state reads when Secure software has written the value
        std::uint32_t changed;           // what Secure software reads when the other one has written it
    } registers[] = {
        {"GICD_CTLR", "GICv3IRI", withOneCore({}), distributor, 0, 0x37, 0x33, 0x12, 0x22},
        {"GICD_CTLR, routed by affinity", "GICv3IRI", withOneCore({}), distributor, 0x30, 0x37, 0x37, 0x12, 0x32},
        {"GICD_CTLR, one state from now on", "GICv3IRI", withOneCore({}), distributor, 0x30, 0x77, 0x73, 0x73, 0x32},
        {"GICD_CTLR, the group alone", "GICv3IRI", withOneCore({}), distributor, 0, 7, 3, 1, 2},
        {"GICD_CTLR, its bit of version 2", "GICv3IRI", withOneCore({}), distributor, 0x30, 0x11, 0x31, 0x10, 0x30},
        {"GICD_CTLR, one state", "GICv3IRI", withOneCore({{"has-two-security-states", "0"}}), distributor, 0, 0x12, 0x52, 0x52, 0x52},
        {"GICD_CTLR, two states", "GICv3IRI", withOneCore({{"DS-fixed-to-zero", "1"}}), distributor, 0, 0x70, 0x30, 0x10, 0x20},
        {"GICD_CTLR, two states of a product", "OrbCinder", withOneCore({{"DS-behaviour", "0"}}), distributor, 0, 0x40, 0x30, 0x10, 0x30},
        {"GICD_CTLR, one state of a product", "OrbCinder", withOneCore({{"DS-behaviour", "1"}}), distributor, 0, 0x40, 0x50, 0x50, 0x50},
        {"GICD_CTLR, as software wants", "OrbCinder", withOneCore({{"DS-behaviour", "2"}}), distributor, 0, 0x40, 0x70, 0x70, 0x30},
        {"GICD_ICFGR2, reserved bits", "GICv3IRI", withOneCore({{"ICFGR-rsvd-bit", "1"}}), distributor + 0xC08, 0, 0, 0x55555555, 0, 0x55555555},
        {"GICR_CTLR", "GICv3IRI", withOneCore({{"DPG-bits-implemented", "1"}}), firstCore, 0, 7 << 24, 7 << 24, 2 << 24, 2 << 24},
        {"GICR_WAKER", "GICv3IRI", withOneCore({}), firstCore + waker, 0, 0, 0, 0, 6},
        {"GICR_WAKER", "GICv3IRI", withOneCore({}), firstCore + waker, 0, 2, 6, 0, 6},
        {"GICR_IGROUPR0, private interrupts fixed", "GICv3IRI", withOneCore({{"IGROUP-PPI-mask", "0"}}), firstCore + privateFrame + groups, 0, ~0u, 0xFFFF, 0, 0},
        {"GICR_IGROUPR0, those of software fixed", "GICv3IRI", withOneCore({{"IGROUP-SGI-mask", "0"}}), firstCore + privateFrame + groups, 0, ~0u, 0xFFFF0000, 0, 0},
        {"GICR_ICFGR1, fixed", "GICv3IRI", withOneCore({{"ICFGR-PPI-mask", "0"}}), firstCore + privateFrame + 0xC04, 0, ~0u, 0, 0, 0},
        {"GICR_CLASSR", "OrbCinder", withOneCore({}), firstCore + 0x28, 0, 1, 1, 0, 0},
        {"GICD_SAC", "OrbCinder", withOneCore({}), distributor + 0x24, 0, 4, 4, 0, 6},
        {"GMSI_CTLR", "GICv3Consolidator", consolidator, 0, 0, 1, 1, 1, 0},
        {"GMSI_ICFGR0", "GICv3Consolidator", consolidator, 0x80, 0, 1, 1, 0, 0},
        {"GMSI_GROUPR0", "GICv3Consolidator", consolidator, 0x100, 0, 1, 1, 0, 0},
    };
    for (const auto &[name, model, parameters, address, before, written, secure, nonSecure, changed] : registers) {
        Unit unit(model, parameters), other(model, parameters);
        for (Unit *const each : {&unit, &other})
            if (before)
                each->write(address, before, false);
        unit.write(address, written, false);
        EXPECT_EQ(unit.read(address, false), secure) << name;
        EXPECT_EQ(unit.read(address, true), nonSecure) << name;
        other.write(address, written, true);
        EXPECT_EQ(other.read(address, false), changed) << name;
    }
}

// The message by which a core ends an interrupt names the groups whose interrupts its software may end. Unless there are two security states, and
// Secure interrupts are routed by affinity, Secure group 1 counts as group 0.
TEST_F(GICv3IRITest, CoresEndInterruptsOfTheGroupsThatTheyMay)
{
    constexpr std::uint64_t active = 0x300, ofCore = firstCore + privateFrame;
    constexpr std::uint32_t bothRouted = 0x30, otherRouted = 0x20, oneState = 0x70;
    constexpr unsigned rightTo[] = {8, 10, 9}; // bits of the message, in the order of Group
    const struct {
        std::uint64_t frame;
        unsigned id;
        std::uint32_t control;
        std::array<unsigned, groupCount> groups; // in which interrupts of each group end
    } cases[] = {
        {distributor, 40, bothRouted, {0, 1, 2}}, {distributor, 40, otherRouted, {0, 0, 2}}, {distributor, 40, oneState, {0, 0, 2}},
        {ofCore, 20, bothRouted, {0, 1, 2}}, {ofCore, 20, oneState, {0, 0, 2}},
    };
    kq::Signal reset;
    kq::connectPorts(reset, gic->findPort("reset"));
    for (const auto &[frame, id, routing, endsIn] : cases)
        for (unsigned group = 0; group < groupCount; ++group)
            for (unsigned right = 0; right < groupCount; ++right) {
                const std::uint64_t word = id / 32 * 4;
                const std::uint32_t bit = 1u << id % 32;
                reset.drive(true);
                write(firstCore + waker, 0);
                write(distributor + control, bothRouted & routing);
                write(frame + groups + word, group == 2 ? bit : 0);
                write(frame + modifiers + word, group == 1 ? bit : 0);
                write(frame + active + word, bit);
                write(distributor + control, routing);
                Command end(Command::Deactivate, id, 0);
                end.set(rightTo[right], true);
                cores[0].comms.send(end);
                EXPECT_EQ(read(frame + active + word), right == endsIn[group] ? 0 : bit) << id << ' ' << std::hex << routing << ' ' << group << ' ' << right;
            }
}

// An interrupt reaches the core while it is enabled itself, and its group is on in the distributor and in the core's interface.
TEST_F(GICv3IRITest, InterruptsComeWhileTheyAreOn)
{
    enum { Itself, InDistributor, InCore, switchCount };
    constexpr std::uint32_t routed = 0x30, all = 7;
    constexpr std::uint32_t switchOf[] = {1, 4, 2}; // the groups' bits, in the order of Group
    for (const auto &[frame, id] : {std::pair{distributor, 40u}, {firstCore + privateFrame, 20u}})
        for (unsigned group = 0; group < groupCount; ++group)
            for (const std::uint32_t on : switchOf)
                for (unsigned place = 0; place < switchCount; ++place) {
                    const std::uint64_t word = id / 32 * 4;
                    const std::uint32_t bit = 1u << id % 32;
                    const bool isOn = on == switchOf[group];
                    write(frame + groups + word, group == 2 ? bit : 0);
                    write(frame + modifiers + word, group == 1 ? bit : 0);
                    write(frame + enables + (place == Itself && !isOn ? 0x80 : 0) + word, bit);
                    write(distributor + control, routed | (place == InDistributor ? on : all));
                    cores[0].enableGroups(place == InCore ? on : all);
                    write(frame + pending + word, bit);
                    EXPECT_EQ(cores[0].offered, isOn ? id : +none) << id << ' ' << group << ' ' << on << ' ' << place;
                    write(frame + pending + 0x80 + word, bit);
                }
}
