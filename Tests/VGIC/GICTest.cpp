// Tests the GICv2 interrupt controller by its registers: priorities, groups, security states, and guests.

#include "Debug/Checkpoint/JSONSerialization.h"
#include "VGIC/GIC.h"

#include <gtest/gtest.h>

#include <optional>
#include <tuple>
#include <vector>

namespace {

// Offsets in the interface for cores. control is also the first register of the distributor, and
// the frame given with an access tells the two apart.
constexpr unsigned control = 0, mask = 4, binaryPoint = 8, acknowledge = 0x0C, end = 0x10, running = 0x14, highestPending = 0x18, deactivate = 0x1000;
// Offsets in the distributor. group, enable, pend and active hold one bit for an interrupt,
// configuration two bits, priorities and targets a byte. Interrupt 40 is therefore bit 8 of enable
// + 4, bits 16 and 17 of configuration + 8, and the byte at priorities + 40.
constexpr unsigned group = 0x80, enable = 0x100, pend = 0x200, active = 0x300, priorities = 0x400, targets = 0x800, configuration = 0xC00, send = 0xF00;
constexpr unsigned setSenders = 0xF20, clearSenders = 0xF10;
// Reading acknowledge gives this number when there is nothing to take.
constexpr unsigned none = 1023;

// Keeps the messages, so that tests can count them. Trace messages are declined, because they
// would spoil the counts.
struct MessageLog : GICReporter {
    bool wants(GICSeverity severity) override { return severity != GICSeverity::Trace; }
    void report(GICSeverity, const std::string &text) override { texts.push_back(text); }
    std::vector<std::string> texts;
};

// A controller, and software that has switched everything on.
struct Controller {
    explicit Controller(const GICStyle &style)
        : irq(style.cores)
        , fiq(style.cores)
        , gic(style, [this](unsigned core, const GIC::Outputs &outputs) { irq[core] = outputs.irq, fiq[core] = outputs.fiq; }, &log)
    {
        switchOn();
    }
    // Switches both groups on in the distributor, once as Secure and once as Non-secure software,
    // and then in the interface of every core. The mask lets priorities below 0xF8 through;
    // smaller numbers are more urgent. A reset undoes this, so a test that resets the controller
    // has to call it again.
    void switchOn()
    {
        distributor(control, 3);
        distributor(control, 3, 0, true);
        for (unsigned core = 0; core < irq.size(); ++core) {
            interface(mask, 0xF8, core);
            interface(control, 3, core);
        }
    }

    void distributor(unsigned offset, std::uint32_t value, unsigned core = 0, bool nonSecure = false) { gic.write(GIC::Frame::Distributor, offset, 4, value, {core, nonSecure}); }
    std::uint32_t distributorAt(unsigned offset, unsigned core = 0, bool nonSecure = false) { return read(GIC::Frame::Distributor, offset, core, nonSecure); }
    void interface(unsigned offset, std::uint32_t value, unsigned core = 0, bool nonSecure = false) { gic.write(GIC::Frame::Interface, offset, 4, value, {core, nonSecure}); }
    std::uint32_t interfaceAt(unsigned offset, unsigned core = 0, bool nonSecure = false) { return read(GIC::Frame::Interface, offset, core, nonSecure); }
    std::uint32_t read(GIC::Frame frame, unsigned offset, unsigned core, bool nonSecure)
    {
        std::uint32_t value = 0;
        // A refused read fails the test and names the offset, so callers can use the value without
        // checking.
        EXPECT_TRUE(gic.read(frame, offset, 4, value, {core, nonSecure})) << offset;
        return value;
    }
    // Reading this register isn't harmless: it makes the interrupt active, and raises the running
    // priority until software writes to end.
    unsigned take(unsigned core = 0, bool nonSecure = false) { return interfaceAt(acknowledge, core, nonSecure); }
    // Sets priority and targets with single bytes, to leave the neighbours alone, and then enables
    // the interrupt. For 40 that is bit 40 % 32 = 8 of the register at enable + 4. cores has a bit
    // for each target, so 1 means core 0. The interrupt isn't made pending, and its group stays as
    // it was.
    void prepare(unsigned id, std::uint8_t priority, std::uint8_t cores = 1)
    {
        gic.write(GIC::Frame::Distributor, priorities + id, 1, priority, {});
        gic.write(GIC::Frame::Distributor, targets + id, 1, cores, {});
        distributor(enable + id / 32 * 4, 1u << id % 32);
    }

    // The vectors and the log must stay above gic. Its callback writes to the vectors and it has a
    // pointer to the log, so they have to exist before it and be destroyed after it.
    std::vector<bool> irq, fiq;
    MessageLog log;
    GIC gic;
};

// Most tests use this controller with two cores. As Controller is a base class, they can call its
// helpers and reach gic and log directly.
struct GICTest : testing::Test, Controller {
    GICTest()
        : Controller(*GICStyle::make("pravo-dimor", 2, 96, 8))
    {
    }
};

}

// Raises one line twice, first as a level and then as an edge. Both reach core 0 and go quiet once
// taken. After the end, the line is still high: the level interrupts again, whereas the edge has
// been used up.
TEST_F(GICTest, LevelsLastAsLongAsTheLineAndEdgesUntilTheyAreTaken)
{
    for (const bool isEdge : {false, true}) {
        gic.reset();
        switchOn();
        prepare(40, 0x80);
        // Two bits for each interrupt, beginning with 32 in this register: 40 has the bits from
        // (40 - 32) * 2 = 16. A 2 there makes it an edge, a 0 a level.
        distributor(configuration + 8, isEdge ? 2 << 16 : 0);
        gic.setSharedInput(40, true);
        EXPECT_TRUE(irq[0]);
        EXPECT_FALSE(irq[1]) << "not for this core";
        EXPECT_EQ(take(), 40u);
        EXPECT_FALSE(irq[0]) << "active";
        interface(end, 40);
        EXPECT_EQ(irq[0], !isEdge);
        gic.setSharedInput(40, false);
        EXPECT_FALSE(irq[0]);
    }
}

// Writes ones to whole banks of registers. The last register of each belongs to numbers that this
// controller doesn't have, and must still read as zero.
TEST_F(GICTest, RegistersOfMissingInterruptsStayEmpty)
{
    for (const unsigned registers : {enable, pend, active, priorities, configuration}) {
        // The banks differ in length: 0x7C is the last word with one bit for an interrupt, 0xFC
        // the last with two bits, and 0x3F8 the word with the priorities of 1016 to 1019.
        const unsigned last = registers + (registers == priorities ? 0x3F8 : registers == configuration ? 0xFC : 0x7C);
        for (unsigned offset = registers; offset <= last; offset += 4)
            distributor(offset, ~0u);
        EXPECT_EQ(distributorAt(last), 0u);
    }
}

// 41 has the same priority as the active 40 and must wait, while 42 with the smaller number 0x40
// may nest.
TEST_F(GICTest, OnlyHigherPrioritiesInterrupt)
{
    prepare(40, 0x80);
    prepare(41, 0x80);
    prepare(42, 0x40);
    gic.setSharedInput(40, true);
    EXPECT_EQ(take(), 40u);
    gic.setSharedInput(41, true);
    EXPECT_FALSE(irq[0]);
    EXPECT_EQ(take(), none);
    gic.setSharedInput(42, true);
    EXPECT_TRUE(irq[0]);
    EXPECT_EQ(take(), 42u);
    // Ending 1023 must change nothing, so 42 goes on running at 0x40.
    interface(end, none);
    EXPECT_EQ(interfaceAt(running), 0x40u);
    // The line drops before the end; otherwise the level would make 42 pending again at once.
    // Afterwards the running priority falls back to the 0x80 of 40, which is still active.
    gic.setSharedInput(42, false);
    interface(end, 42);
    EXPECT_EQ(interfaceAt(running), 0x80u);
    // The mask lets through smaller numbers than its own, so a priority equal to it is held back.
    interface(mask, 0x40);
    gic.setSharedInput(42, true);
    EXPECT_FALSE(irq[0]) << "it is masked";
}

// Debuggers look at all registers, also at those whose reads take an interrupt.
TEST_F(GICTest, DebuggersTakeNoInterrupts)
{
    constexpr std::uint32_t isPending = 1u << 28, bothGroups = 3;
    prepare(40, 0x80);
    gic.setSharedInput(40, true);
    // Switches the virtual interface on and puts interrupt 50 into the first list register, so
    // that the guest has something to lose as well.
    for (const auto &[offset, value] : {std::pair(0u, 1u), {0x100, isPending | 50}})
        gic.write(GIC::Frame::Hypervisor, offset, 4, value, {});
    for (const auto &[offset, value] : {std::pair(+mask, 0xF8u), {control, bothGroups}})
        gic.write(GIC::Frame::Guest, offset, 4, value, {});
    for (const GIC::Frame frame : {GIC::Frame::Interface, GIC::Frame::Guest})
        for (unsigned offset = 0; offset < 0x100; offset += 4) {
            std::uint32_t value = 0;
            // The result is ignored, because what matters is the effect on the controller. Offset
            // 0x0C, the acknowledge register, is among those read. Had such a read counted, 40 and
            // 50 would be gone below.
            gic.read(frame, offset, 4, value, {.isDebugger = true});
        }
    EXPECT_EQ(take(), 40u);
    EXPECT_EQ(read(GIC::Frame::Guest, acknowledge, 0, false), 50u);
}

// 40 stays in Group 0, which is Secure, and 41 goes to Group 1. Non-secure software may see,
// change and take just the second.
TEST_F(GICTest, NonSecureSoftwareHasItsOwnInterrupts)
{
    prepare(40, 0x20);
    prepare(41, 0xC0);
    distributor(group + 4, 1 << 9); // 41
    // Non-secure software sees a priority shifted left by one: 0xC0 becomes 0x180, of which 0x80
    // remains. 41 is the second byte of its word, hence the shift by 8.
    EXPECT_EQ(distributorAt(priorities + 40, 0, true), 0x80u << 8) << "nothing of 40, and the lower half looks like all of them";
    EXPECT_EQ(distributorAt(targets + 40, 0, true), 1u << 8);
    // Tries to make both pending, but the bit of 40 is dropped.
    distributor(pend + 4, 3 << 8, 0, true);
    EXPECT_EQ(distributorAt(pend + 4), 1u << 9) << "the other one can't be changed";
    // 1022 says that there is an interrupt, but one that belongs to the other group. It isn't
    // taken by this, so the next read can still get it.
    EXPECT_EQ(take(), 1022u) << "it is for Non-secure software";
    EXPECT_EQ(take(0, true), 41u);
    // 40 is now the most urgent one, so a Non-secure read finds nothing for itself, and Secure
    // software can nest it over 41.
    distributor(pend + 4, 1 << 8);
    EXPECT_EQ(take(0, true), none) << "40 is for Secure software";
    EXPECT_EQ(take(), 40u);
}

// Non-secure writes must not switch off Group 0, nor set, clear or send a software interrupt that
// is Secure. The second half tries the same by way of a guest's interrupt that is tied to a
// physical one.
TEST_F(GICTest, NonSecureSoftwareLeavesSecureOnesAlone)
{
    // This switches off Group 1 alone, so Secure software still reads the 1 of Group 0.
    distributor(control, 0, 0, true);
    EXPECT_EQ(distributorAt(control), 1u);
    EXPECT_EQ(distributorAt(control, 0, true), 0u);
    distributor(control, 3);
    // These registers have a byte for each software interrupt, with a bit for each sender. At + 4,
    // bit 24 is number 7 from core 0.
    distributor(setSenders + 4, 1 << 24, 0, true);
    EXPECT_EQ(distributorAt(setSenders + 4), 0u);
    distributor(setSenders + 4, 1 << 24);
    // The clearing is ignored, so 7 is still there to be taken in the next line.
    distributor(clearSenders + 4, 1 << 24, 0, true);
    EXPECT_EQ(take(), 7u);
    interface(end, 7);
    // Bit 16 names core 0 as the target. Number 7 is Secure and the sender, core 1, is not, so
    // nothing arrives.
    distributor(send, 1 << 16 | 7, 1, true);
    EXPECT_EQ(take(), none);

    // When a guest ends its interrupt, the physical interrupt behind that ends, too, unless it is Secure.
    const auto hypervisor = [this](unsigned offset, std::uint32_t value) { gic.write(GIC::Frame::Hypervisor, offset, 4, value, {}); };
    const auto guest = [this](unsigned offset, std::uint32_t value) { gic.write(GIC::Frame::Guest, offset, 4, value, {}); };
    prepare(40, 0x80);
    for (const bool isSecure : {true, false}) {
        gic.setSharedInput(40, true);
        distributor(group + 4, isSecure ? 0 : 1 << 8);
        // Makes 40 active first, as a hypervisor would before it passes the interrupt on.
        take(0, !isSecure);
        hypervisor(0x00, 1);
        log.texts.clear();
        // Bit 31 ties the entry to a physical interrupt, whose number 40 stands from bit 10. Bit
        // 28 makes it pending, and the guest will see it as 50.
        hypervisor(0x100, 1u << 31 | 1u << 28 | 40 << 10 | 50);
        // One message is expected if the physical interrupt is Secure, and none otherwise.
        EXPECT_EQ(log.texts.size(), isSecure) << "the hypervisor can't have meant that";
        EXPECT_EQ(read(GIC::Frame::Guest, highestPending, 0, true), 50u) << "also while its group is off";
        guest(control, 1);
        guest(mask, 0xF8);
        EXPECT_EQ(read(GIC::Frame::Guest, acknowledge, 0, true), 50u);
        guest(end, 50);
        // The guest's end reaches the physical 40 if that is Non-secure. A Secure one stays active
        // until Secure software ends it in the next line.
        EXPECT_EQ(distributorAt(active + 4), isSecure ? 1u << 8 : 0);
        interface(end, 40);
        // Switched off again, so that the next round also reads the highest pending one while the
        // group is off.
        guest(control, 0);
    }
}

// 40 is taken first and 41 nests over it, because 0x80 is more urgent than 0xC0. When Non-secure
// software then ends the Secure 40, both must stay active.
TEST_F(GICTest, NonSecureSoftwareEndsItsOwnInterruptsOnly)
{
    prepare(40, 0xC0);
    prepare(41, 0x80);
    distributor(group + 4, 1 << 9); // 41
    for (const unsigned id : {40, 41}) {
        distributor(pend + 4, 1 << id % 32);
        EXPECT_EQ(take(0, id == 41), id);
    }
    interface(end, 40, 0, true);
    EXPECT_EQ(distributorAt(active + 4), 3u << 8);
}

TEST_F(GICTest, NonSecureSoftwareChangesItsHalfOfThePriorities)
{
    constexpr unsigned binaryPointOfGroup1 = 0x1C;
    constexpr std::uint32_t commonBinaryPoint = 1 << 4;
    distributor(group + 4, 1 << 8);
    distributor(priorities + 40, 0x20, 0, true);
    // A Non-secure priority is stored in the lower half of the urgency range: 0x20 is shifted
    // right to 0x10, and with the top bit set it becomes 0x90.
    EXPECT_EQ(distributorAt(priorities + 40), 0x90u);
    interface(control, 3 | commonBinaryPoint);
    // With the common binary point, Secure software's register counts for both groups. The
    // Non-secure write is dropped, which shows in the register that Secure software has for Group
    // 1.
    interface(binaryPoint, 7, 0, true);
    EXPECT_NE(interfaceAt(binaryPointOfGroup1), 7u) << "Secure software's counts";
}

// A binary point of 7 leaves no bits of the priority for nesting. 40 can still interrupt an idle
// core, but 41 can't interrupt it, though it is more urgent.
TEST_F(GICTest, BinaryPointsOnlyCountAgainstActiveInterrupts)
{
    interface(binaryPoint, 7);
    prepare(40, 0x80);
    prepare(41, 0x40);
    gic.setSharedInput(40, true);
    EXPECT_EQ(take(), 40u);
    gic.setSharedInput(41, true);
    EXPECT_FALSE(irq[0]) << "never nested";
}

// Without the split, end does everything and deactivate has no effect. With it, end just drops the
// running priority and deactivate finishes the interrupt. So in both modes the first write must
// leave 40 active and the second must end it.
TEST_F(GICTest, DeactivationIsForSoftwareThatSplitsTheEnd)
{
    constexpr std::uint32_t splits = 1 << 9;
    prepare(40, 0x80);
    for (const auto &[mode, first, second] : {std::tuple{0u, deactivate, end}, {splits, end, deactivate}}) {
        interface(control, 3 | mode);
        gic.setSharedInput(40, true);
        EXPECT_EQ(take(), 40u);
        // With the line low, 40 can't come back as pending after its end.
        gic.setSharedInput(40, false);
        interface(first, 40);
        EXPECT_EQ(distributorAt(active + 4), 1u << 8) << mode;
        interface(second, 40);
        EXPECT_EQ(distributorAt(active + 4), 0u) << mode;
    }
}

// A Group 1 interrupt is taken by Non-secure software and then ended from either side. Secure
// software's end works if it has set the bit that lets one register serve both groups. An end
// without effect must leave a message and the active interrupt.
TEST_F(GICTest, WarnsOfEndsWhenNothingIsActiveThatTheyCouldEnd)
{
    constexpr std::uint32_t acknowledgesAll = 1 << 2;
    const struct {
        const char *rule;
        std::uint32_t control;
        bool isNonSecure, isEnded;
    } cases[] = {
        {"the other group's interrupt isn't ended", 3, false, false},
        {"one register for both groups", 3 | acknowledgesAll, false, true},
        {"the own interrupt", 3, true, true},
    };
    distributor(group + 4, 1 << 8);
    prepare(40, 0x80);
    for (const auto &[rule, value, isNonSecure, isEnded] : cases) {
        interface(control, value);
        distributor(pend + 4, 1 << 8);
        ASSERT_EQ(take(0, true), 40u) << rule;
        // Drops the messages of earlier steps, also those of the final write in the loop, which
        // finds nothing to end if the case has already done it.
        log.texts.clear();
        interface(end, 40, 0, isNonSecure);
        EXPECT_EQ(log.texts.empty(), isEnded) << rule;
        EXPECT_EQ(distributorAt(active + 4), isEnded ? 0 : 1u << 8) << rule;
        // Ends what the first case leaves active, so that the next one can take 40 again.
        interface(end, 40, 0, true);
    }
}

// Each bit of these registers is a step of 8 in priority: 0xA0 / 8 = 20. Non-secure software sees
// the upper 16 bits moved down, so bit 20 is its bit 4, which reads as 0x10.
TEST_F(GICTest, NonSecureSoftwareSeesItsHalfOfTheActivePriorities)
{
    constexpr unsigned levels = 0xD0, nonSecureLevels = 0xE0;
    distributor(group + 4, 1 << 8);
    prepare(40, 0xA0);
    gic.setSharedInput(40, true);
    EXPECT_EQ(take(0, true), 40u);
    EXPECT_EQ(interfaceAt(nonSecureLevels), 1u << 20);
    EXPECT_EQ(interfaceAt(levels, 0, true), 0x10u);
    // Non-secure bit 5 stands for bit 21, and 21 * 8 = 168 is the running priority 0xA8.
    interface(levels, 0x20, 0, true);
    EXPECT_EQ(interfaceAt(running), 0xA8u);
    for (const bool isNonSecure : {false, true}) {
        // Secure software can set the 32 bits, Non-secure software just its 16. The rest of its
        // write is ignored with one message.
        interface(levels, ~0u, 0, isNonSecure);
        EXPECT_EQ(interfaceAt(levels, 0, isNonSecure), isNonSecure ? 0xFFFF : ~0u);
        EXPECT_EQ(log.texts.size(), isNonSecure) << "some bits were ignored";
    }
}

// Both registers are there for Secure software. A Non-secure read is still accepted, since
// interfaceAt expects that, but it leaves a message.
TEST_F(GICTest, WarnsOfNonSecureReadsOfSecureRegisters)
{
    constexpr unsigned binaryPointOfGroup1 = 0x1C, acknowledgeGroup1 = 0x20;
    for (const unsigned reg : {binaryPointOfGroup1, acknowledgeGroup1})
        for (const bool isNonSecure : {false, true}) {
            log.texts.clear();
            interfaceAt(reg, 0, isNonSecure);
            EXPECT_EQ(log.texts.size(), isNonSecure) << reg;
        }
}

// A guest finds the interrupts that its hypervisor has put into the list registers.
TEST_F(GICTest, GuestsControlTheirInterface)
{
    constexpr unsigned binaryPointOfGroup1 = 0x1C, list = 0x100;
    constexpr std::uint32_t bothGroups = 3, acknowledgesAll = 1 << 2, commonBinaryPoint = 1 << 4, splits = 1 << 9;
    constexpr std::uint32_t isPending = 1u << 28, isActive = 1u << 29, isGroup1 = 1u << 30, states = isPending | isActive;
    const auto hypervisor = [this](unsigned offset, std::uint32_t value) { gic.write(GIC::Frame::Hypervisor, offset, 4, value, {}); };
    const auto guest = [this](unsigned offset, std::uint32_t value) { gic.write(GIC::Frame::Guest, offset, 4, value, {}); };
    const auto takeForGuest = [this] { return read(GIC::Frame::Guest, acknowledge, 0, true); };
    const auto stateOf = [&] { return read(GIC::Frame::Hypervisor, list, 0, true) & states; };
    constexpr std::uint32_t callsWhenNoneIsPending = 1 << 3;
    for (const unsigned isOn : {0, 1}) {
        // With the list empty, the condition of this bit is met from the start. Interrupt 25 must
        // nevertheless stay quiet until bit 0 switches the interface on.
        hypervisor(0, callsWhenNoneIsPending | isOn);
        EXPECT_EQ(distributorAt(pend) >> 25 & 1, isOn) << "the interrupt for the hypervisor";
    }
    EXPECT_EQ(read(GIC::Frame::Guest, highestPending, 0, true), none) << "the list is empty";
    guest(mask, 0xF8);
    for (const std::uint32_t all : {0u, acknowledgesAll}) {
        // A Group 1 interrupt read from the common register gives 1022, unless the guest has
        // chosen to acknowledge both groups there.
        guest(control, bothGroups | all);
        hypervisor(list, isPending | isGroup1 | 50);
        EXPECT_EQ(takeForGuest(), all ? 50u : 1022u) << "group 1 has a register of its own";
    }
    // Ends the 50 taken in the second round, so that the next part starts with nothing active.
    guest(end, 50);
    for (const auto &[mode, first, second] : {std::tuple{0u, deactivate, end}, {splits, end, deactivate}}) {
        guest(control, bothGroups | mode);
        hypervisor(list, isPending | 50);
        EXPECT_EQ(takeForGuest(), 50u);
        // The state comes from the list register itself: still active after the first write, and
        // neither pending nor active after the second.
        guest(first, 50);
        EXPECT_EQ(stateOf(), isActive) << mode;
        guest(second, 50);
        EXPECT_EQ(stateOf(), 0u) << mode;
    }
    guest(binaryPoint, 7); // nothing interrupts
    guest(binaryPointOfGroup1, 3);
    // With the common binary point, Group 1 uses the 7 and nothing nests. With its own 3, the more
    // urgent 51 gets through.
    for (const std::uint32_t common : {commonBinaryPoint, 0u}) {
        guest(control, bothGroups | acknowledgesAll | common);
        // The list holds priorities from bit 23 in steps of 8, so 16 stands for 0x80, and the 8 of
        // interrupt 51 for 0x40.
        hypervisor(list, isPending | isGroup1 | 16 << 23 | 50);
        EXPECT_EQ(takeForGuest(), 50u);
        hypervisor(list + 4, isPending | isGroup1 | 8 << 23 | 51);
        EXPECT_EQ(takeForGuest(), common ? +none : 51u);
        guest(end, 50);
        // In the first round 51 is still pending, and must not be there when the second one
        // begins.
        hypervisor(list + 4, 0);
    }
}

// GICC_CTLR chooses which of the core's own input lines bypass the controller. The others are private interrupts.
TEST_F(GICTest, LinesPassUntilTheInterfaceNeedsTheOutput)
{
    constexpr std::uint32_t enable0 = 1, enable1 = 2, group0IsFiq = 8, noIrqBypass1 = 1 << 8, noFiqBypass = 1 << 5 | 1 << 7;
    constexpr unsigned irqInput = 31;
    const struct {
        std::uint32_t control;
        bool irq, fiq;
    } cases[] = {
        {0, true, true}, {enable0, false, true}, {enable0 | group0IsFiq, true, false}, {enable1, false, true},
        {noIrqBypass1, false, true}, {noIrqBypass1 | group0IsFiq, true, true}, {noFiqBypass, true, false},
    };
    prepare(irqInput, 0x80);
    for (const auto &[value, passesIrq, passesFiq] : cases) {
        interface(control, value);
        gic.setBypassIrq(0, true);
        gic.setBypassFiq(0, true);
        EXPECT_EQ(fiq[0], passesFiq) << value;
        // The output can be high for two reasons: the line bypasses the controller, or the line
        // has become interrupt 31, which is in Group 0 and is signalled once that group is on.
        EXPECT_EQ(irq[0], passesIrq || value & enable0) << value;
        // The shift leaves bit 31, so this is 1 exactly when the line didn't bypass the
        // controller.
        EXPECT_EQ(distributorAt(pend) >> irqInput, !passesIrq) << value;
        gic.setBypassIrq(0, false);
        gic.setBypassFiq(0, false);
    }
}

// After the lock, even Secure software can't change Group 0's settings, while those of Group 1 can
// still be changed. 40 is in Group 0 and 41 in Group 1, so that one write shows both.
TEST_F(GICTest, ALockKeepsSecureConfiguration)
{
    prepare(40, 0x80);
    distributor(group + 4, 1 << 9); // 41
    gic.setLocked(true);
    distributor(control, 0);
    distributor(0x180 + 4, ~0u); // disables
    distributor(priorities + 40, 0x10101010);
    interface(control, 0);
    EXPECT_EQ(distributorAt(control), 1u) << "only Group 0 stays on";
    EXPECT_EQ(distributorAt(enable + 4), 1u << 8);
    // From the lowest byte: 40 keeps its 0x80, 41 takes the new 0x10, and 42 and 43 keep their
    // zeros because they are in Group 0.
    EXPECT_EQ(distributorAt(priorities + 40), 0x00001080u);
    EXPECT_EQ(interfaceAt(control), 1u);
    ASSERT_FALSE(log.texts.empty());
    // The first message belongs to the first write after the lock, and its whole text is compared,
    // with the line break.
    EXPECT_EQ(log.texts.front(), "VGIC: cpu0 tried to write to GICD_CTLR register with 0x00000000 but due to configuration lock-down (CFGSDISABLE), then the EnableGrp0 change will be ignored.\n");
    for (const unsigned reg : {0x180 + 4u, priorities + 40, configuration + 8, targets + 40}) {
        log.texts.clear();
        distributor(reg, ~0u);
        // One message for a write, however many interrupts it covers.
        EXPECT_EQ(log.texts.size(), 1u) << std::hex << reg;
    }
}

// The line stays high throughout. Clearing has no lasting effect before the interrupt is active;
// while it is active, clearing hides the level until the end.
TEST_F(GICTest, SoftwareClearsLevelsUntilAnActiveInterruptEnds)
{
    constexpr unsigned id = 40, unpend = 0x280;
    constexpr std::uint32_t bit = 1u << (id - 32);
    prepare(id, 0x80);
    gic.setSharedInput(id, true);
    distributor(unpend + 4, bit);
    EXPECT_EQ(take(), id) << "it wasn't active yet";
    // The level shows as pending next to the active state, until the following write hides it.
    EXPECT_EQ(distributorAt(pend + 4), bit);
    distributor(unpend + 4, bit);
    EXPECT_EQ(distributorAt(pend + 4), 0u);
    // Software makes it pending as well. The first clearing removes that and uncovers the level,
    // so a second one is needed to hide the level again.
    distributor(pend + 4, bit);
    distributor(unpend + 4, bit);
    EXPECT_EQ(distributorAt(pend + 4), bit) << "what software has made pending makes way for the level";
    distributor(unpend + 4, bit);
    interface(end, id);
    // The end lifts the hiding, and the line, which is still high, makes the interrupt pending
    // once more.
    EXPECT_EQ(distributorAt(pend + 4), bit);
}

// Writing to the active register does for a pending and enabled interrupt what an acknowledging
// read would do: it is no longer pending, and can't be taken a second time.
TEST_F(GICTest, SoftwareTakesAnInterruptByMakingItActive)
{
    constexpr unsigned id = 40;
    constexpr std::uint32_t bit = 1u << (id - 32);
    prepare(id, 0x80);
    distributor(pend + 4, bit);
    distributor(active + 4, bit);
    EXPECT_EQ(distributorAt(pend + 4), 0u);
    EXPECT_EQ(distributorAt(active + 4), bit);
    EXPECT_EQ(take(), none);
    // 41 was not prepared, so it isn't enabled, and its pending state survives the write.
    distributor(pend + 4, bit << 1);
    distributor(active + 4, bit << 1);
    EXPECT_EQ(distributorAt(pend + 4), bit << 1) << "one that is off isn't taken";

    distributor(setSenders, 3); // both cores
    distributor(active, 1);
    // Software interrupts are pending once per sender. Making 0 active uses up the request of core
    // 0, bit 0, and leaves that of core 1, bit 1.
    EXPECT_EQ(distributorAt(setSenders), 2u) << "the first one's is taken";
}

TEST(GICStyles, LevelsThatStayAreNoNews)
{
    constexpr unsigned id = 40;
    Controller dabro(*GICStyle::make("pravo-dabro", 1, 64, 8));
    dabro.prepare(id, 0x80);
    dabro.gic.setSharedInput(id, true);
    EXPECT_EQ(dabro.take(), id);
    // The line was high before, so this call is no change and must not make the active interrupt
    // pending again.
    dabro.gic.setSharedInput(id, true);
    EXPECT_EQ(dabro.distributorAt(pend + 4), 0u);
}

// The more urgent 40 is in Group 0, which is off, and 41 is in Group 1, which is on. The search
// stops at 40, so nothing is signalled or taken until 40 is no longer pending.
TEST_F(GICTest, AnInterruptWhoseGroupIsOffHoldsWorseOnesBack)
{
    constexpr unsigned id = 40, worse = 41;
    prepare(id, 0x80);
    prepare(worse, 0x90);
    distributor(group + 4, 1u << (worse - 32));
    distributor(control, 2);
    distributor(pend + 4, 3u << (id - 32));
    EXPECT_FALSE(irq[0]);
    EXPECT_EQ(take(0, true), none);
    // One message explains why the read came back empty.
    ASSERT_EQ(log.texts.size(), 1u);
    EXPECT_TRUE(log.texts.front().starts_with("VGIC: cpu0: Highest priority interrupt is id40 (priority 128) and is to Group0 (secure), but the GICD_CTLR has disabled this group")) << log.texts.front();
    distributor(0x280 + 4, 1u << (id - 32)); // not pending any more
    EXPECT_EQ(take(0, true), worse);
}

// --- The styles

TEST(GICStyles, CoresInterruptEachOther)
{
    for (const char *const name : {"pravo-dimor-style", "pravo-dimor", "pravo-bofra", "pravo-dabro", "pravo-lidvo", "pravo-lonka", "generic"})
        for (const unsigned version : {0, 8}) {
            SCOPED_TRACE(std::string(name) + ' ' + std::to_string(version));
            Controller controller(*GICStyle::make(name, 2, 64, version));
            constexpr std::uint32_t allOthers = 1 << 24, reserved = 3 << 24;
            constexpr unsigned count = 16;
            // This value of the field that chooses the targets has no meaning, so no core may be
            // interrupted.
            controller.distributor(send, reserved);
            EXPECT_FALSE(controller.irq[0] || controller.irq[1]);
            for (unsigned id = 0; id < count; ++id)
                controller.distributor(send, allOthers | id, 1);
            for (unsigned id = 0; id < count; ++id) {
                EXPECT_TRUE(controller.irq[0]);
                // The sender's number stands from bit 10, so core 1 adds 1 << 10. This read
                // doesn't take the interrupt, which is why the next one gives the same value.
                EXPECT_EQ(controller.interfaceAt(highestPending), id | 1 << 10) << "with its sender";
                EXPECT_EQ(controller.take(), id | 1 << 10);
                // The end needs the sender as well, just as it was read.
                controller.interface(end, id | 1 << 10);
            }
            EXPECT_FALSE(controller.irq[0]);
            EXPECT_EQ(controller.take(), none);
            // 0xFF is the running priority of a core that has no active interrupt.
            EXPECT_EQ(controller.interfaceAt(running), 0xFFu);
        }
}

// 41 nests over 40, and software then ends 40 first. The named interrupt loses its active state,
// but the priority that drops is the latest one, 0x40, so 0x80 remains although it is 41 that is
// still active.
TEST(GICStyles, Version1EndsInTheOrderOfAcknowledging)
{
    Controller controller(*GICStyle::make("pravo-dabro", 1, 64, 0));
    controller.prepare(40, 0x80);
    controller.prepare(41, 0x40);
    controller.gic.setSharedInput(40, true);
    EXPECT_EQ(controller.take(), 40u);
    EXPECT_EQ(controller.distributorAt(pend + 4), 0u) << "an acknowledged level isn't pending, though it stays";
    controller.gic.setSharedInput(41, true);
    EXPECT_EQ(controller.take(), 41u);
    EXPECT_EQ(controller.interfaceAt(running), 0x40u);
    controller.gic.setSharedInput(41, false);
    controller.interface(end, 40);
    EXPECT_EQ(controller.distributorAt(active + 4), 1u << 9) << "what software names is over, even out of order";
    EXPECT_EQ(controller.interfaceAt(running), 0x80u);
    ASSERT_FALSE(controller.log.texts.empty());
    EXPECT_NE(controller.log.texts.back().find("the ID written (40)is not the ID of the currently running interrupt (41)"), std::string::npos);
}

// The interrupt is in Group 1. Secure software's end leaves it active, and the Non-secure end that
// follows finishes it.
TEST(GICStyles, Version1LetsEachStateEndItsOwn)
{
    Controller controller(*GICStyle::make("pravo-dabro", 1, 64, 0));
    controller.prepare(40, 0x80);
    controller.distributor(group + 4, 1 << 8);
    controller.distributor(pend + 4, 1 << 8);
    EXPECT_EQ(controller.take(0, true), 40u);
    for (const bool isNonSecure : {false, true}) {
        controller.interface(end, 40, 0, isNonSecure);
        EXPECT_EQ(controller.distributorAt(active + 4), isNonSecure ? 0 : 1u << 8);
    }
}

// Carries the controller's state over as a checkpoint would, by writing it to a JSON document and
// reading that back. Just gic is included; the outputs and messages kept by Controller are not.
static void move(Controller &from, Controller &to)
{
    cp::JSONSerialization<cp::SerializationMode::Write> writer(nullptr);
    from.gic.serialize(writer);
    cp::JSONSerialization<cp::SerializationMode::Read> reader(nullptr, writer.getDocument());
    to.gic.serialize(reader);
}

// The reset line is high when the state is saved. Raising it again afterwards is no change, so the
// mask must survive. A copy that had forgotten the line would see it rise and reset itself.
TEST(GIC, CheckpointsHoldTheReset)
{
    Controller saved(*GICStyle::make("pravo-dabro", 1, 64, 0)), restored(*GICStyle::make("pravo-dabro", 1, 64, 0));
    saved.gic.setResetInput(true);
    move(saved, restored);
    for (Controller *const controller : {&saved, &restored}) {
        controller->interface(mask, 0x80);
        controller->gic.setResetInput(true);
        EXPECT_EQ(controller->interfaceAt(mask), 0x80u) << "it has begun before";
    }
}

// The line rises while the groups are off, when this style doesn't notice inputs. The controller
// must remember that, and so must its copy: turning the interrupt back into a level must not make
// it pending in either.
TEST(GIC, CheckpointsLeaveChangesUnnoticedThatWere)
{
    // For 40 this is configuration + 8, and the field below starts at bit 40 % 16 * 2 = 16.
    constexpr unsigned id = 40, kinds = configuration + id / 16 * 4;
    Controller saved(*GICStyle::make("pravo-dabro", 1, 64, 0)), restored(*GICStyle::make("pravo-dabro", 1, 64, 0));
    saved.distributor(control, 0);
    saved.gic.setSharedInput(id, true);
    saved.distributor(kinds, 2u << id % 16 * 2); // an edge, which doesn't show its level
    move(saved, restored);
    for (Controller *const controller : {&saved, &restored}) {
        controller->distributor(kinds, 0);
        EXPECT_EQ(controller->distributorAt(pend + id / 32 * 4), 0u) << (controller == &saved ? "saved" : "restored");
    }
}

// Controllers of some styles don't notice inputs while the interrupt's group is off. A level that lasts is noticed later.
TEST(GICStyles, SomeMissEdgesWhileTheyAreOff)
{
    const struct {
        const char *style;
        bool isEdge, arrives;
    } cases[] = {{"pravo-dabro", true, false}, {"pravo-dabro", false, true}, {"pravo-dimor", true, true}, {"pravo-dimor", false, true}};
    for (const auto &[style, isEdge, arrives] : cases) {
        Controller controller(*GICStyle::make(style, 1, 64, 8));
        controller.prepare(40, 0x80);
        controller.distributor(configuration + 8, isEdge ? 2 << 16 : 0);
        controller.distributor(control, 0);
        controller.gic.setSharedInput(40, true);
        controller.distributor(control, 3);
        EXPECT_EQ(controller.irq[0], arrives) << style << isEdge;
    }
}

// Software clears what is active and pending before it switches the groups on.
TEST(GICStyles, ForgetLevelsThatEndedWhileTheyWereOff)
{
    constexpr unsigned id = 40, unpend = 0x280, deactivateBits = 0x380;
    Controller controller(*GICStyle::make("pravo-dabro", 1, 64, 8));
    controller.prepare(id, 0x80);
    controller.gic.setSharedInput(id, true);
    controller.distributor(control, 0);
    controller.gic.setSharedInput(id, false);
    // This clears active states, and 40 has none, so its pending state remains.
    controller.distributor(deactivateBits + 4, ~0u);
    EXPECT_EQ(controller.distributorAt(pend + 4), 1u << id % 32) << "it wasn't active";
    controller.distributor(unpend + 4, ~0u);
    EXPECT_EQ(controller.distributorAt(pend + 4), 0u);
}

// Styles differ in the sizes that they accept for a register, such as halfwords of the priorities
// or bytes of the senders. A word that doesn't start at a multiple of four is refused as well.
// Reads and writes must agree.
TEST(GICStyles, SayWhichAccessesTheyRefuse)
{
    const struct {
        const char *style;
        unsigned offset, bytes;
        bool isAccepted;
    } cases[] = {
        {"pravo-dimor", priorities, 1, true},  {"pravo-dimor", priorities, 2, false}, {"pravo-dimor", setSenders, 1, true}, {"pravo-dabro", setSenders, 1, false},
        {"generic", priorities, 2, true},      {"generic", enable, 1, false},         {"generic", enable + 2, 4, false},
    };
    for (const auto &[style, offset, bytes, isAccepted] : cases) {
        Controller controller(*GICStyle::make(style, 1, 64, 8));
        std::uint32_t value = 0;
        EXPECT_EQ(controller.gic.read(GIC::Frame::Distributor, offset, bytes, value, {}), isAccepted) << style << ' ' << offset << ' ' << bytes;
        EXPECT_EQ(controller.gic.write(GIC::Frame::Distributor, offset, bytes, value, {}), isAccepted) << style << ' ' << offset << ' ' << bytes;
    }
}
