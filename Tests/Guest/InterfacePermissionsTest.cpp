// Tests who may do what by the registers of a core's interrupt interface: which settings the exception levels and security states share, and
// which interrupts each of them sees, ends and sends.

#include "Core/Component/Core.h"
#include "Core/Debug/V8DebugBackend.h"
#include "Core/Interrupts/CPUInterface.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Guest/InterruptedProgram.h"
#include "VGIC/GIC.h"

#include <gtest/gtest.h>

#include <map>
#include <optional>
#include <string>
#include <tuple>
#include <vector>

namespace {

using GICv3::Command;

constexpr unsigned sharedInterrupt = 40;
constexpr std::uint32_t el3 = 0x3CD;
constexpr std::uint64_t irqsToEL3 = 2, fiqsToEL3 = 4, secureHypervisor = 1 << 18, fiqsToEL2 = 8, irqsToEL2 = 16;
constexpr SysRegEncoding bpr0{3, 0, 12, 8, 3}, bpr1{3, 0, 12, 12, 3}, ctlrEL1{3, 0, 12, 12, 4}, ctlrEL3{3, 6, 12, 12, 4}, igrpen0{3, 0, 12, 12, 6}, igrpen1EL3{3, 6, 12, 12, 7},
    rpr{3, 0, 12, 11, 3}, ap0r0{3, 0, 12, 8, 4}, ap1r0{3, 0, 12, 9, 0}, hppir0{3, 0, 12, 8, 2}, hppir1{3, 0, 12, 12, 2}, eoir0{3, 0, 12, 8, 1}, dir{3, 0, 12, 11, 1}, sgi0r{3, 0, 12, 11, 7},
    ichHcr{3, 4, 12, 11, 0}, ichVmcr{3, 4, 12, 11, 7}, ichAp0r0{3, 4, 12, 8, 0}, ichAp1r0{3, 4, 12, 9, 0}, ichLr0{3, 4, 12, 12, 0};
constexpr std::uint64_t isPendingForGuest = 1ull << 62; // of ICH_LR0_EL2

struct State {
    const char *name;
    std::uint32_t level;
    std::uint64_t scr, hcr;
};
constexpr State firmware{"EL3", el3, irqsToEL3 | fiqsToEL3, 0};
constexpr State firmwareForOthers{"EL3 for Non-secure state", el3, nonSecure | irqsToEL3 | fiqsToEL3, 0};
constexpr State secureKernel{"Secure EL1", el1, 0, 0};
constexpr State kernel{"Non-secure EL1", el1, nonSecure, 0};
constexpr State kernelWithoutFiqs{"Non-secure EL1, whose FIQs go to EL3", el1, nonSecure | fiqsToEL3, 0};
constexpr State kernelWithoutIrqs{"Non-secure EL1, whose IRQs go to EL3", el1, nonSecure | irqsToEL3, 0};
constexpr State guestKernel{"a guest", el1, nonSecure, fiqsToEL2 | irqsToEL2};
constexpr State states[] = {firmware, firmwareForOthers, secureKernel, kernel, kernelWithoutFiqs, kernelWithoutIrqs, guestKernel};
constexpr State secureGuest{"a Secure guest", el1, secureHypervisor, fiqsToEL2 | irqsToEL2};

// A core with its interface. The test plays the redistributor.
class Interface {
public:
    explicit Interface(const host::Settings &settings = {{"GICDISABLE", "0"}, {"gicv3.interrupt-bypass-support", "1"}})
        : machine("QOR_Sarnv8-A_MP", settings)
        , core(machine.getCore().getRuvelState())
        , interface(*core.interruptInterface)
    {
        interface.redistributor.disconnectAll();
        kq::connectPorts(comms, interface.redistributor);
        comms.sendTowardsTopLevel.addBehaviour<&Interface::receive>(this);
        for (const SysRegEncoding vectors : {vbarEL1, vbarEL2, vbarEL3})
            set(vectors, 0x1000);
    }

    void begin(bool hasOneState)
    {
        received.reset();
        isGivenBack = false;
        interface.reset(true);
        setStates(hasOneState);
    }
    void setStates(bool hasOneState)
    {
        Command settings(Command::DownstreamWrite);
        settings.set(16, hasOneState);
        comms.send(settings);
    }
    // Everything is on, and all levels use system registers.
    void restart(bool hasOneState)
    {
        enter(firmware);
        begin(hasOneState);
        set(iccSreEL3, 9);
        set(iccSreEL2, 9);
        setBoth(iccSreEL1, 1);
        set(iccPmr, 0xF8);
        set(igrpen0, 1);
        set(igrpen1EL3, 3);
    }
    // Sets a register whose copies belong to the security states.
    void setBoth(SysRegEncoding reg, std::uint64_t value)
    {
        for (const State &state : {firmwareForOthers, firmware}) {
            enter(state);
            set(reg, value);
        }
    }
    void enter(const State &state)
    {
        using enum CoreStateRuvel::PstateLayout;
        core.replacePstate(el3, AArch64);
        set(scrEL3, state.scr | lowerIsAArch64);
        set(hcrEL2, state.hcr | 1ull << 31);
        core.exceptionReturnTo(code, state.level);
    }
    void set(SysRegEncoding reg, std::uint64_t value) { machine.getCore().getSystemRegisters().debugWriteRegister(reg.key(), value); }

    // Offers the interrupt in a group, which is given as in bits 5 and 4 of the message: 0, 2 for Secure group 1, or 1.
    void offer(unsigned group, unsigned priority)
    {
        Command set(Command::Set, sharedInterrupt, 0);
        set.set(5, 4, group);
        set.set(15, 8, priority);
        comms.send(set);
    }

    // Has the core handle an interrupt.
    void activate(unsigned group, unsigned priority)
    {
        enter(group == 1 ? firmwareForOthers : firmware);
        set(group ? ap1r0 : ap0r0, 1u << priority / 8);
    }

    char signal(CoreSignal fiq = CoreSignal::Fiq, CoreSignal irq = CoreSignal::Irq) const { return core.inputs[fiq] ? 'F' : core.inputs[irq] ? 'I' : '-'; }

    // What software does. The exception level that takes a trap is 0 if there is none.
    struct Outcome {
        unsigned handler;
        std::uint64_t value;
        bool operator==(const Outcome &) const = default;
    };
    Outcome read(const State &state, SysRegEncoding reg)
    {
        GuestProgram program;
        program.mrs(0, reg);
        const unsigned handler = execute(state, program);
        return {handler, core.readRegisterByIndex(0)};
    }
    unsigned write(const State &state, SysRegEncoding reg, std::uint64_t value)
    {
        GuestProgram program;
        program.msr(reg, 0);
        core.writeRegisterByIndex(0, value);
        return execute(state, program);
    }

    // The groups whose interrupts the last end deactivates
    std::string deactivated() const
    {
        if (!received)
            return "-";
        return std::string(received->get(8) ? "0" : "") + (received->get(10) ? "s" : "") + (received->get(9) ? "n" : "");
    }

    GICv3::Comms comms;
    std::optional<Command> received; // the last command that ends or sends an interrupt
    bool isGivenBack = false;        // an offered interrupt
    bool answersWrites = true;
    unsigned groupsOn = 0, guestsGroupsOn = 0; // as the redistributor knows: a bit for group 0, group 1 and Secure group 1

    host::Machine machine;
    CoreStateRuvel &core;
    GICv3::CPUInterface &interface;

private:
    static constexpr std::uint64_t code = 0x10000;

    unsigned execute(const State &state, const GuestProgram &program)
    {
        machine.write(code, program.bytes().data(), 4);
        enter(state);
        machine.run(1);
        return core.getCurrentPC() >= code ? 0 : core.exceptionLevel;
    }
    void receive(std::uint8_t length, const std::uint8_t *bytes)
    {
        const auto command = Command::receive(false, length, bytes);
        switch (command->kind()) {
        case Command::Activate:
            return comms.send(Command(Command::ActivateAcknowledge));
        case Command::Deactivate:
            received = command;
            return comms.send(Command(Command::DeactivateAcknowledge));
        case Command::GenerateSGI:
            received = command;
            return comms.send(Command(Command::GenerateSGIAcknowledge));
        case Command::Release:
            isGivenBack = true;
            return;
        case Command::UpstreamWrite:
            if (command->get(11, 4) == Command::PhysicalInterfaceEnables)
                groupsOn = command->get(18, 16);
            if (command->get(11, 4) == Command::VirtualInterfaceEnables)
                guestsGroupsOn = command->get(17, 16);
            if (answersWrites)
                comms.send(Command(Command::UpstreamWriteAcknowledge));
        }
    }
};

}

// A word for each state that writes, in which each state has a character for what it reads then: "=" the written value, "~" another one, and
// "-" the old one. A number is the exception level that takes a trap.
TEST(InterfacePermissions, OfRegisters)
{
    const struct {
        const char *name;
        SysRegEncoding encoding;
        std::uint64_t before, written;
        std::uint64_t control; // ICC_CTLR_EL3
        bool hasOneState; // the interrupt controller has only one security state
        std::string outcomes;
    } registers[] = {
        {"ICC_PMR_EL1", iccPmr, 0xF0, 0xC0, 0, false, "====~=- ====~=- ====~=- ====~=- ~~~~=~- ====~=- ------="},
        {"ICC_PMR_EL1 of Secure software", iccPmr, 0x40, 0x60, 0, false, "====-=- ====-=- ====-=- ====-=- ------- ====-=- ------="},
        {"ICC_BPR0_EL1", bpr0, 3, 5, 0, false, "====3=- ====3=- ====3=- ====3=- 3 ====3=- ----3-="},
        {"ICC_BPR1_EL1", bpr1, 4, 5, 0, false, "=-=--3- -=-==3- =-=--3- -=-==3- -=-==3- 3 -----3="},
        {"ICC_BPR1_EL1, common", bpr1, 4, 5, 3, false, "=----3- -=---3- --=~~3- -----3- -----3- 3 -----3="},
        {"ICC_CTLR_EL1", ctlrEL1, 0, 3, 0, false, "~-~---- -~-~~~- ~-~---- -~-~~~- -~-~~~- -~-~~~- ------="},
        {"ICC_CTLR_EL1, one state", ctlrEL1, 0, 3, 0, true, "=-=---- -=-===- =-=---- -=-===- -=-===- -=-===- ------="},
        {"ICC_SRE_EL1", iccSreEL1, 1, 0, 0, false, "=-=---- -=-==== =-=---- -=-==== -=-==== -=-==== -=-===="},
        {"ICC_IGRPEN0_EL1", igrpen0, 0, 1, 0, false, "====3=- ====3=- ====3=- ====3=- 3 ====3=- ----3-="},
        {"ICC_IGRPEN1_EL1", iccIgrpen1, 0, 1, 0, false, "=-=--3- -=-==3- =-=--3- -=-==3- -=-==3- 3 -----3="},
        {"ICC_AP0R0_EL1", ap0r0, 0, 1 << 8, 0, false, "====3=- ====3=- ====3=- ====3=- 3 ====3=- ----3-="},
        {"ICC_AP1R0_EL1, upper half", ap1r0, 0, 1 << 8, 0, false, "=-=--3- -=---3- =-=--3- -~-==3- -~-==3- 3 -----3="},
        {"ICC_AP1R0_EL1, lower half", ap1r0, 0, 1 << 24, 0, false, "=-=--3- -=-~~3- =-=--3- -----3- -----3- 3 -----3="},
        {"ICC_AP1R0_EL1, one state", ap1r0, 0, 1 << 24, 0, true, "=-=--3- -=-==3- =-=--3- -=-==3- -=-==3- 3 -----3="},
    };
    Interface interface;
    for (const auto &[name, encoding, before, written, control, hasOneState, expected] : registers) {
        const auto readAll = [&, encoding = encoding] {
            std::vector<Interface::Outcome> values;
            for (const State &state : states)
                values.push_back(interface.read(state, encoding));
            return values;
        };
        std::string outcomes;
        for (const State &writer : states) {
            interface.restart(hasOneState);
            interface.setBoth(encoding, before);
            interface.set(ctlrEL3, control);
            const auto old = readAll();
            outcomes += outcomes.empty() ? "" : " ";
            if (const unsigned handler = interface.write(writer, encoding, written)) {
                outcomes += std::to_string(handler);
                continue;
            }
            const auto now = readAll();
            for (unsigned i = 0; i < std::size(states); ++i)
                outcomes += now[i].handler ? static_cast<char>('0' + now[i].handler) : now[i] == old[i] ? '-' : (now[i].value & (before | written)) == written ? '=' : '~';
        }
        EXPECT_EQ(outcomes, expected) << name;
    }
}

// Three words are about an interrupt of group 0, Secure group 1 and group 1. Their characters say by which signal it comes, whether software
// sees it as pending by the registers for group 0 and group 1 (ICC_HPPIR), whether it sees its priority (ICC_RPR), and whether it ends it by
// either register (ICC_EOIR): "=" yes, "-" no, "s" and "n" that it is for Secure or Non-secure software, "~" another value, and a number is the
// exception level that takes a trap. The last word names the groups whose interrupts software may deactivate (ICC_DIR), and the security state
// for which it sends others.
TEST(InterfacePermissions, OfInterrupts)
{
    constexpr std::uint64_t leavesToOthers = 1 << 5; // EL3 only learns which state an interrupt is for
    const struct {
        State state;
        std::string withTwoStates, withOne;
    } cases[] = {
        {firmware, "F=-==- Fs==-= Fn==-= 0snS", "F=-==- F=-=-= In==-= 0nS"},
        {firmwareForOthers, "Fss==- Fsn=-= Fnn=-= 0snS", "Fss==- Fss=-= Inn=-= 0nS"},
        {secureKernel, "F=-==- I-==-= F--=-- 0snS", "F=-==- F=-=-= I--=-- 0nS"},
        {kernel, "F--==- F--=-- I-==-= nN", "F=-==- F=-=-- I-==-= 0nN"},
        {kernelWithoutFiqs, "F3-~3- F3-~3- I3=~3= nN", "F3-~3- F3-~3- I3=~3= nN"},
        {kernelWithoutIrqs, "F-3==3 F-3=-3 I-3=-3 -N", "F=3==3 F=3=-3 I-3=-3 0N"},
        {guestKernel, "F----- F----- I----- -2", "F----- F----- I----- -2"},
    };
    Interface interface;
    for (const auto &[state, withTwoStates, withOne] : cases)
        for (const bool hasOneState : {false, true}) {
            std::string outcomes;
            const auto add = [&](unsigned handler, char otherwise) { outcomes += handler ? static_cast<char>('0' + handler) : otherwise; };
            const auto addRead = [&, &state = state](SysRegEncoding reg, std::uint64_t whole, std::uint64_t nothing) {
                const auto [handler, value] = interface.read(state, reg);
                add(handler, value == whole ? '=' : value == nothing ? '-' : value == GICv3::otherGroup0 ? 's' : value == GICv3::otherGroup1 ? 'n' : '~');
            };
            for (const unsigned group : {0, 2, 1}) {
                const unsigned priority = group == 1 ? 0xC0 : 0x40;
                const State &owner = group == 1 ? firmwareForOthers : firmware;
                interface.restart(hasOneState);
                interface.offer(group, priority);
                interface.enter(state);
                outcomes += interface.signal();
                interface.enter(firmware);
                interface.set(iccPmr, 0); // so that the core doesn't take it
                interface.set(ctlrEL3, state.scr & nonSecure ? leavesToOthers : 0);
                addRead(hppir0, sharedInterrupt, 1023);
                addRead(hppir1, sharedInterrupt, 1023);
                interface.activate(group, priority);
                addRead(rpr, priority, 0xFF);
                for (const SysRegEncoding end : {eoir0, iccEoir1}) {
                    interface.activate(group, priority);
                    const unsigned handler = interface.write(state, end, sharedInterrupt);
                    add(handler, interface.read(owner, group ? ap1r0 : ap0r0).value ? '-' : '=');
                }
                outcomes += ' ';
            }
            interface.restart(hasOneState);
            interface.set(ctlrEL3, 1 << (state.level == el3 ? 2 : state.scr & nonSecure ? 4 : 3)); // the state's ends don't deactivate
            for (const SysRegEncoding reg : {dir, sgi0r}) {
                interface.received.reset();
                if (const unsigned handler = interface.write(state, reg, sharedInterrupt))
                    outcomes += std::to_string(handler);
                else if (const auto &command = interface.received; command && command->kind() == Command::GenerateSGI)
                    outcomes += command->get(6) ? 'N' : 'S';
                else
                    outcomes += interface.deactivated();
            }
            EXPECT_EQ(outcomes, hasOneState ? withOne : withTwoStates) << state.name;
        }
    interface.restart(false);
    interface.set(iccPmr, 0);
    interface.offer(2, 0x40);
    interface.setStates(true);
    EXPECT_EQ(interface.read(firmware, hppir0).value, GICv3::otherGroup1) << "the interrupt was offered before there was only one state";
}

// The binary points that keep an interrupt from preempting another one of its group: that for group 0, the copies of ICC_BPR1_EL1 for Secure and
// Non-secure software, and those of a guest
TEST(InterfacePermissions, OfPreemption)
{
    constexpr std::uint64_t allWait = 7;
    constexpr unsigned priority = 0xC0, running = 0xD0;
    const struct {
        const char *name;
        unsigned group;
        std::uint64_t common; // ICC_CTLR_EL3: Secure and Non-secure group 1 share the binary point of group 0
        std::string deciding;
    } cases[] = {{"group 0", 0, 3, "0"}, {"Secure group 1", 2, 2, "s"}, {"Secure group 1, common", 2, 1, "0"}, {"group 1", 1, 1, "n"}, {"group 1, common", 1, 2, "0"}};
    Interface interface;
    for (const auto &[name, group, common, expected] : cases) {
        std::string deciding;
        for (const auto &[point, reg, owner] : {std::tuple{'0', bpr0, firmware}, {'s', bpr1, firmware}, {'n', bpr1, firmwareForOthers}}) {
            interface.restart(false);
            interface.set(ctlrEL3, common);
            interface.enter(owner);
            interface.set(reg, allWait);
            interface.activate(group, running);
            interface.offer(group, priority);
            if (interface.signal() == '-')
                deciding += point;
        }
        EXPECT_EQ(deciding, expected) << name;
    }

    Interface withoutEL3(host::Settings{{"GICDISABLE", "0"}, {"gicv3.cpuintf-mmap-access-level", "2"}, {"has_el3", "0"}});
    withoutEL3.begin(false);
    for (const auto &[reg, value] : {std::pair(iccSreEL2, 1u), {iccSreEL1, 1}, {iccPmr, 0xF8}, {iccIgrpen1, 1}, {bpr1, 7}, {ap1r0, 1u << running / 8}})
        withoutEL3.set(reg, value);
    withoutEL3.offer(1, priority);
    EXPECT_EQ(withoutEL3.signal(), '-') << "without EL3";

    constexpr std::uint64_t isCommon = 0x10;
    for (const auto &[group, common, expected] : {std::tuple{0u, isCommon, "0"}, {1u, std::uint64_t{0}, "1"}, {1u, isCommon, "0"}}) {
        std::string deciding;
        for (const unsigned point : {0, 1}) {
            interface.restart(false);
            interface.set(ichHcr, 1);
            interface.set(ichVmcr, 0xF8000003 | common | allWait << (point ? 18 : 21));
            interface.set(group ? ichAp1r0 : ichAp0r0, 1u << running / 8);
            interface.set(ichLr0, isPendingForGuest | std::uint64_t{group} << 60 | std::uint64_t{priority} << 48 | sharedInterrupt);
            if (interface.signal(CoreSignal::VirtualFiq, CoreSignal::VirtualIrq) == '-')
                deciding += std::to_string(point);
        }
        EXPECT_EQ(deciding, expected) << "a guest's group " << group << (common ? ", common" : "");
    }
}

// What a guest reads from ICC_BPR0_EL1 and ICC_BPR1_EL1 after it has written the latter
TEST(InterfacePermissions, OfGuestsBinaryPoints)
{
    constexpr std::uint64_t isCommon = 0x10, before = 6 << 18 | 3 << 21;
    const struct {
        State state;
        std::uint64_t control, written;
        std::string values;
    } cases[] = {{guestKernel, 0, 5, "35"}, {guestKernel, 0, 0, "33"}, {guestKernel, isCommon, 5, "34"}, {secureGuest, 0, 5, "35"}, {secureGuest, 0, 0, "32"}, {secureGuest, isCommon, 5, "55"}};
    Interface interface(host::Settings{{"GICDISABLE", "0"}, {"has_qor_v8-4", "1"}});
    for (const auto &[state, control, written, expected] : cases) {
        interface.restart(false);
        interface.set(ichVmcr, control | before);
        EXPECT_EQ(interface.write(state, bpr1, written), 0u) << state.name;
        EXPECT_EQ(std::to_string(interface.read(state, bpr0).value) + std::to_string(interface.read(state, bpr1).value), expected) << state.name << ' ' << control << ' ' << written;
    }
}

// The interrupts that a hypervisor gives its guest, and the physical ones behind them. By which signal one comes; whether the guest sees it as pending
// (ICC_HPPIR) and takes it (ICC_IAR), by the registers for group 0, group 1 and, to take it, non-maskable interrupts; and the groups whose physical
// interrupts it ends by which registers (ICC_EOIR, and ICC_DIR)
TEST(InterfacePermissions, OfGuests)
{
    constexpr SysRegEncoding iar0{3, 0, 12, 8, 0}, nmiar1{3, 0, 12, 9, 5};
    constexpr std::uint64_t bothGroups = 0xF8000003, splitsEnds = 0x200, isNonMaskable = 1ull << 59, inGroup1 = 1ull << 60, hasInterruptBehind = 1ull << 61;
    const struct {
        const char *name;
        std::uint64_t control, list;
        std::string outcomes;
        bool hasOneState = false;
    } cases[] = {
        {"group 0", bothGroups, 0, "F=-=--n--"},
        {"group 0, one state", bothGroups, 0, "F=-=--0n--", true},
        {"group 1", bothGroups, inGroup1, "I-=-=--n-"},
        {"group 1, which is off", bothGroups - 2, inGroup1, "---------"},
        {"group 1, masked", bothGroups & 0x7FFFFFFF, inGroup1, "--=------"},
        {"group 1, ends are split", bothGroups | splitsEnds, inGroup1, "I-=-=---n"},
        {"group 1, non-maskable", bothGroups, inGroup1 | isNonMaskable, "I-=--=---"},
    };
    Interface interface(host::Settings{{"GICDISABLE", "0"}, {"has_nmi", "2"}});
    interface.set(sctlrEL1, 1ull << 61); // tells non-maskable interrupts from others
    for (const auto &[name, control, list, expected, hasOneState] : cases) {
        const auto begin = [&, control = control, list = list, hasOneState = hasOneState] {
            interface.restart(hasOneState);
            interface.set(ichHcr, 1);
            interface.set(ichVmcr, control);
            interface.set(ichLr0, list | isPendingForGuest | hasInterruptBehind | 0x80ull << 48 | std::uint64_t{sharedInterrupt} << 32 | sharedInterrupt);
        };
        begin();
        std::string outcomes{interface.signal(CoreSignal::VirtualFiq, CoreSignal::VirtualIrq)};
        for (const SysRegEncoding reg : {hppir0, hppir1, iar0, iccIar1, nmiar1}) {
            begin();
            outcomes += interface.read(guestKernel, reg).value == sharedInterrupt ? '=' : '-';
        }
        for (const SysRegEncoding reg : {eoir0, iccEoir1, dir}) {
            begin();
            interface.read(guestKernel, list ? iccIar1 : iar0);
            interface.write(guestKernel, reg, sharedInterrupt);
            outcomes += interface.deactivated();
        }
        EXPECT_EQ(outcomes, expected) << name;
    }

    // The hypervisor learns of ends of interrupts that it hasn't listed, if the guest has taken one.
    for (const bool hasTaken : {false, true}) {
        interface.restart(false);
        interface.set(ichHcr, 1);
        interface.set(ichAp1r0, hasTaken);
        interface.write(guestKernel, iccEoir1, sharedInterrupt);
        EXPECT_EQ(interface.read(firmwareForOthers, ichHcr).value >> 27, hasTaken);
    }
}

// Group 0 comes as an FIQ to guests that use system registers, which each security state decides for itself.
TEST(InterfacePermissions, OfGuestsInBothStates)
{
    Interface interface(host::Settings{{"GICDISABLE", "0"}, {"has_qor_v8-4", "1"}});
    interface.restart(false);
    interface.enter(firmwareForOthers);
    interface.set(iccSreEL1, 0);
    interface.set(ichHcr, 1);
    interface.set(ichVmcr, 0xF8000001);
    interface.set(ichLr0, isPendingForGuest | sharedInterrupt);
    for (const auto &[state, signal] : {std::pair(guestKernel, 'I'), {secureGuest, 'F'}}) {
        interface.enter(state);
        EXPECT_EQ(interface.signal(CoreSignal::VirtualFiq, CoreSignal::VirtualIrq), signal) << state.name;
    }
}

// The redistributor can offer an interrupt to a guest without its hypervisor, and gets back what the guest has switched off.
TEST(InterfacePermissions, OfInterruptsOfferedToGuests)
{
    constexpr std::uint64_t isOn = 1, masksOffers = 1 << 15, group0 = 0xF8000001, group1 = 0xF8000002;
    constexpr std::uint32_t messageInterrupt = 8195;
    const struct {
        const char *name;
        std::uint64_t ofHypervisor, ofGuest;
        const State &state;
        bool hasOneState, isGivenBack;
        char signal;
    } cases[] = {
        {"all is on", isOn, group1, guestKernel, false, false, 'I'},
        {"the interface is off", 0, group1, guestKernel, false, true, '-'},
        {"its group is off", isOn, group0, guestKernel, false, true, '-'},
        {"the hypervisor masks it", isOn | masksOffers, group1, guestKernel, false, false, '-'},
        {"firmware runs", isOn, group1, firmwareForOthers, false, false, '-'},
        {"the Secure state has another guest", isOn, group1, secureGuest, false, false, '-'},
        {"the Secure state is the same", isOn, group1, secureGuest, true, false, 'I'},
    };
    Interface interface(host::Settings{{"GICDISABLE", "0"}, {"has_qor_v8-4", "1"}, {"gicv3.virtual-lpi-support", "1"}, {"gicv4.mask-virtual-interrupt", "1"}});
    for (const auto &[name, ofHypervisor, ofGuest, state, hasOneState, isGivenBack, signal] : cases) {
        interface.restart(hasOneState);
        interface.enter(guestKernel);
        interface.set(ichHcr, ofHypervisor);
        interface.set(ichVmcr, ofGuest);
        Command offer(Command::VirtualSet, messageInterrupt, 0);
        offer.set(4, true); // in group 1
        offer.set(15, 8, 0x80);
        interface.comms.send(offer);
        interface.enter(state);
        EXPECT_EQ(interface.signal(CoreSignal::VirtualFiq, CoreSignal::VirtualIrq), signal) << name;
        EXPECT_EQ(interface.isGivenBack, isGivenBack) << name;
    }
}

// A guest handles interrupts that its hypervisor leaves to it. The groups whose interrupts it deactivates by ending one
TEST(InterfacePermissions, OfGuestsWithPhysicalInterrupts)
{
    const struct {
        const char *name;
        const State &guest;
        std::uint64_t ofHypervisor;
        unsigned group;
        bool hasOneState;
        std::string deactivated;
    } cases[] = {
        {"Secure IRQs", secureGuest, fiqsToEL2, 2, false, "sn"}, {"Secure FIQs", secureGuest, irqsToEL2, 0, false, "0"},
        {"Non-secure IRQs", guestKernel, fiqsToEL2, 1, true, "n"}, {"Non-secure FIQs", guestKernel, irqsToEL2, 0, true, "0"},
    };
    Interface interface(host::Settings{{"GICDISABLE", "0"}, {"has_qor_v8-4", "1"}});
    for (const auto &[name, guest, ofHypervisor, group, hasOneState, deactivated] : cases) {
        interface.restart(hasOneState);
        interface.activate(group, 0xC0);
        interface.write({name, guest.level, guest.scr, ofHypervisor}, group ? iccEoir1 : eoir0, sharedInterrupt);
        EXPECT_EQ(interface.deactivated(), deactivated) << name;
    }
}

// If a hypervisor uses registers in memory, its guest ends the interrupts of Non-secure software even if firmware takes them first.
TEST(InterfacePermissions, OfGuestsWhoseHypervisorUsesRegistersInMemory)
{
    Interface interface;
    interface.restart(false);
    interface.set(ichHcr, 1);
    interface.set(ichVmcr, 0xF8000003);
    interface.set(ichLr0, isPendingForGuest | 1ull << 61 | std::uint64_t{sharedInterrupt} << 32 | sharedInterrupt); // with an interrupt behind it
    interface.set(iccSreEL2, 0);
    interface.enter({"", el1, nonSecure | irqsToEL3 | fiqsToEL3, fiqsToEL2 | irqsToEL2});
    for (GICv3::CPUInterface::PageAccess access : {GICv3::CPUInterface::PageAccess{0xC, 4, false, 0}, {0x10, 4, true, sharedInterrupt}})
        EXPECT_TRUE(interface.interface.accessPage(GICv3::CPUInterface::Page::Guest, access, {.security = GICv3::nonSecure}));
    EXPECT_EQ(interface.deactivated(), "n");
}

// An offered interrupt goes back to the redistributor if its group is off, or if it is masked while the redistributor doesn't know the mask yet.
TEST(InterfacePermissions, OfOffers)
{
    constexpr std::uint64_t tellsMask = 1 << 6;
    constexpr unsigned mask = 0x80, higher = 0x40, lower = 0xC0;
    const struct {
        const char *name;
        bool isOn, comesFirst;
        unsigned priority;
        bool isGivenBack;
        const char *refusesMasked = "1";
    } cases[] = {
        {"off", false, false, higher, true}, {"before the mask", true, true, higher, false}, {"masked afterwards", true, true, lower, true},
        {"after the mask", true, false, higher, false}, {"masked", true, false, lower, true}, {"masked, on other products", true, false, lower, false, "0"},
    };
    for (const auto &[name, isOn, comesFirst, priority, isGivenBack, refusesMasked] : cases) {
        Interface interface(host::Settings{{"GICDISABLE", "0"}, {"gicv3.PMHE-release-set-packet", refusesMasked}});
        interface.restart(false);
        interface.set(igrpen0, isOn);
        interface.set(ctlrEL3, tellsMask);
        interface.answersWrites = false;
        if (comesFirst)
            interface.offer(0, priority);
        interface.set(iccPmr, mask);
        if (!comesFirst)
            interface.offer(0, priority);
        EXPECT_EQ(interface.isGivenBack, isGivenBack) << name;
    }
    for (const auto &[offersToGuests, groupsOn] : {std::pair("1", 2u), {"0", 0u}}) {
        Interface interface(host::Settings{{"GICDISABLE", "0"}, {"gicv3.virtual-lpi-support", offersToGuests}});
        interface.restart(false);
        interface.set(ichVmcr, 2);
        EXPECT_EQ(interface.guestsGroupsOn, groupsOn) << "known to a redistributor that offers interrupts to guests";
    }
}

// The groups whose interrupts software deactivates when it clears the active priority of one that it has taken
TEST(InterfacePermissions, OfClearedPriorities)
{
    constexpr SysRegEncoding iar0{3, 0, 12, 8, 0};
    const struct {
        State state;
        bool hasOneState;
        std::uint64_t group0On, group1On; // ICC_IGRPEN0_EL1 and ICC_IGRPEN1_EL3
        std::string deactivated;
    } cases[] = {
        {firmware, false, 1, 3, "0sn"}, {firmware, false, 0, 3, "n"}, {firmware, true, 1, 3, "0sn"}, {firmware, true, 1, 1, "0n"},
        {kernel, false, 1, 3, "0sn"}, {kernelWithoutFiqs, false, 1, 3, "n"},
    };
    Interface interface;
    for (const auto &[state, hasOneState, group0On, group1On, deactivated] : cases) {
        const bool isGroup1 = state.level != el3;
        interface.restart(hasOneState);
        interface.offer(isGroup1, 0xC0);
        EXPECT_EQ(interface.read(state, isGroup1 ? iccIar1 : iar0).value, sharedInterrupt);
        interface.enter(firmware);
        interface.set(igrpen0, group0On);
        interface.set(igrpen1EL3, group1On);
        interface.write(state, isGroup1 ? ap1r0 : ap0r0, 0);
        EXPECT_EQ(interface.deactivated(), deactivated) << state.name << hasOneState << group0On << group1On;
    }
}

// The IRQ and the FIQ of the platform that reach the core by themselves: while no group is on; while group 0, group 1 or Secure group 1 is; and
// while ICC_SRE_EL3 forbids it
TEST(InterfacePermissions, OfBypasses)
{
    constexpr std::uint64_t withoutBypasses = 0xF;
    const struct {
        State state;
        bool hasOneState;
        std::string outcomes;
    } cases[] = {
        {firmware, false, "IF I- I- I- --"}, {secureKernel, false, "IF I- I- -F --"}, {kernel, false, "IF I- -F I- --"}, {kernel, true, "IF I- -F IF --"},
    };
    Interface interface;
    for (const auto &[state, hasOneState, expected] : cases) {
        std::string outcomes;
        const auto add = [&, &state = state] {
            interface.enter(state);
            for (const CoreSignal signal : {CoreSignal::Irq, CoreSignal::Fiq})
                interface.interface.setBypass(signal, true);
            outcomes += interface.core.inputs[CoreSignal::Irq] ? 'I' : '-';
            outcomes += interface.core.inputs[CoreSignal::Fiq] ? 'F' : '-';
        };
        for (const unsigned group : {0, 1, 2, 4}) {
            interface.restart(hasOneState);
            interface.set(igrpen0, group & 1);
            interface.set(igrpen1EL3, group >> 1);
            EXPECT_EQ(interface.groupsOn, hasOneState ? group & 3 : group);
            add();
            outcomes += ' ';
        }
        interface.set(igrpen1EL3, 0);
        interface.set(iccSreEL3, withoutBypasses);
        add();
        EXPECT_EQ(outcomes, expected) << state.name << (hasOneState ? ", one state" : "");
    }
}

// Interrupts of Secure group 1 are IRQs for all Secure software in AArch32, Monitor mode included.
TEST(InterfacePermissions, OfMonitorMode)
{
    constexpr Cp15Encoding msre{12, 6, 12, 5}, sre{12, 0, 12, 5}, mask{4, 0, 6, 0}, enable{12, 6, 12, 7}, scr{1, 0, 1, 0};
    constexpr std::uint32_t monitor = 0x1D6, supervisor = 0x1D3;
    Interface interface(host::Settings{{"GICDISABLE", "0"}, {"cpu0.CONFIG64", "0"}});
    const auto set = [&](Cp15Encoding reg, std::uint32_t value) { interface.machine.getCore().getSystemRegisters().findRegister32(reg)->setValue(value, false); };
    interface.core.replacePstate(monitor, CoreStateRuvel::PstateLayout::AArch32);
    interface.begin(false);
    for (const auto &[reg, value] : {std::pair(msre, 9), {sre, 1}, {mask, 0xF8}, {enable, 3}})
        set(reg, value);
    interface.offer(2, 0x40);
    EXPECT_EQ(interface.signal(), 'I');
    set(scr, nonSecure);
    interface.core.exceptionReturn32To(0x10000, supervisor);
    EXPECT_EQ(interface.signal(), 'F') << "which Non-secure software leaves to Monitor mode";
}

// A character for each state: "s" if it sees that the core handles a non-maskable interrupt of its own, "o" if it sees one of the other state
TEST(InterfacePermissions, OfNonMaskableInterrupts)
{
    constexpr SysRegEncoding sctlrEL3{3, 6, 1, 0, 0};
    const struct {
        const char *name;
        unsigned group;
        bool hasOneState;
        std::string outcomes;
    } cases[] = {{"Secure group 1", 2, false, "s-s----"}, {"group 1", 1, false, "ososss-"}, {"group 1, one state", 1, true, "ssssss-"}};
    Interface interface(host::Settings{{"GICDISABLE", "0"}, {"has_nmi", "2"}});
    for (const auto &[name, group, hasOneState, expected] : cases) {
        interface.restart(hasOneState);
        interface.set(sctlrEL3, 1ull << 61); // tells them from others
        interface.offer(group, 0xFF);
        interface.enter(group == 1 ? firmwareForOthers : firmware);
        EXPECT_EQ(interface.interface.readICC_NMIAR1(true), sharedInterrupt) << name;
        std::string outcomes;
        for (const State &state : states)
            outcomes += "-os?"[interface.read(state, rpr).value >> 62];
        EXPECT_EQ(outcomes, expected) << name;
        const State &owner = group == 1 ? firmwareForOthers : firmware;
        interface.write(owner, iccEoir1, sharedInterrupt);
        EXPECT_EQ(interface.read(owner, rpr).value >> 62, 0u) << name << ", which has ended";
    }
}

// Without EL3, a core can't switch on groups of the other state, unless everybody is in one state.
TEST(InterfacePermissions, OfGroupsAreAskedWithoutEL3)
{
    constexpr std::uint32_t el2 = 0x3C9;
    Interface interface(host::Settings{{"GICDISABLE", "0"}, {"has_el3", "0"}});
    for (const bool hasOneState : {false, true}) {
        interface.core.replacePstate(el2, CoreStateRuvel::PstateLayout::AArch64);
        interface.begin(hasOneState);
        for (const SysRegEncoding reg : {iccSreEL2, iccSreEL1, igrpen0, iccIgrpen1})
            interface.set(reg, 1);
        EXPECT_EQ(interface.groupsOn, hasOneState ? 3u : 2u);
    }
    Interface secureCore(host::Settings{{"GICDISABLE", "0"}, {"has_el3", "0"}, {"has_el2", "0"}});
    for (const bool hasOneState : {false, true}) {
        secureCore.begin(hasOneState);
        for (const SysRegEncoding reg : {iccSreEL1, igrpen0, iccIgrpen1})
            secureCore.set(reg, 1);
        EXPECT_EQ(secureCore.groupsOn, hasOneState ? 3u : 5u);
        secureCore.begin(hasOneState);
        GICv3::CPUInterface::PageAccess bothGroups{0, 4, true, 3};
        EXPECT_TRUE(secureCore.interface.accessPage(GICv3::CPUInterface::Page::Own, bothGroups, {}));
        EXPECT_EQ(secureCore.groupsOn, hasOneState ? 3u : 1u);
    }
}

// Which exception level takes EL1's accesses to its own switch, which depends on the switches of the higher ones
TEST(InterfacePermissions, OfTheLowestSwitch)
{
    constexpr std::uint64_t isOn = 1, allowsLower = 8;
    const struct {
        std::uint64_t ofEL3, ofEL2;
        unsigned handler;
    } cases[] = {{isOn | allowsLower, isOn | allowsLower, 0}, {isOn, isOn, 2}, {isOn, isOn | allowsLower, 3}, {isOn, 0, 3}, {isOn | allowsLower, 0, 0}, {0, isOn, 0}};
    Interface interface;
    for (const auto &[ofEL3, ofEL2, handler] : cases) {
        interface.restart(false);
        interface.set(iccSreEL2, ofEL2);
        interface.set(iccSreEL3, ofEL3);
        EXPECT_EQ(interface.read(kernel, iccSreEL1).handler, handler) << ofEL3 << ' ' << ofEL2;
    }
}

// Whether Secure and Non-secure EL1 use system registers (-), or find them closed (1): while a switch is off, and when it is on again after they have
// switched theirs off. Without the higher switches, they can't.
TEST(InterfacePermissions, OfSwitches)
{
    const struct {
        const char *off;
        SysRegEncoding reg;
        const State &owner;
        std::string now, later;
    } cases[] = {
        {"EL3's", iccSreEL3, firmware, "11", "--"}, {"EL2's", iccSreEL2, firmwareForOthers, "-1", "1-"},
        {"Secure EL1's", iccSreEL1, firmware, "1-", "-1"}, {"Non-secure EL1's", iccSreEL1, firmwareForOthers, "-1", "1-"},
    };
    Interface interface;
    for (const auto &[off, reg, owner, now, later] : cases) {
        const auto look = [&] {
            std::string outcomes;
            for (const State &state : {secureKernel, kernel})
                outcomes += interface.read(state, iccPmr).handler ? '1' : '-';
            return outcomes;
        };
        interface.restart(false);
        EXPECT_EQ(look(), "--");
        interface.enter(owner);
        interface.set(reg, 8);
        EXPECT_EQ(look(), now) << off;
        interface.setBoth(iccSreEL1, 0);
        interface.enter(owner);
        interface.set(reg, 9);
        EXPECT_EQ(look(), later) << off;
    }
    interface.restart(false);
    for (const auto &[reg, value] : {std::pair(iccSreEL3, 8), {iccSreEL2, 8}, {iccSreEL3, 9}})
        interface.set(reg, value);
    EXPECT_EQ(interface.read(kernel, iccPmr).handler, 0u) << "EL2's is only changed while EL3's is on";
}

// Only Non-secure EL1 can switch the system registers off, and then uses those in memory. EL3 and EL2 can trap lower levels' accesses to these
// switches, except on some products.
TEST(InterfacePermissions, OfSwitchesAreAskedWhereSystemRegistersAreOn)
{
    constexpr std::uint64_t isOn = 1, allowsLower = 8;
    Interface interface(host::Settings{{"GICDISABLE", "0"}, {"gicv3.cpuintf-mmap-access-level", "1"}, {"gicv3.SRE-enable-action-on-mmap", "1"}, {"gicv3.SRE-EL3-enable-RAO", "1"}});
    interface.interface.reset(true);
    const struct {
        State state;
        SysRegEncoding encoding;
        std::uint64_t before, written, after;
    } cases[] = {
        {firmwareForOthers, iccSreEL2, isOn, isOn | allowsLower, isOn | allowsLower},
        {secureKernel, iccSreEL1, isOn, 0, isOn}, {kernel, iccSreEL1, 0, isOn, isOn}, {kernel, iccSreEL1, isOn, 0, 0},
        {firmwareForOthers, iccSreEL2, isOn | allowsLower, 0, isOn}, {firmwareForOthers, iccSreEL3, isOn | allowsLower, 0, isOn | allowsLower},
    };
    for (const auto &[state, encoding, before, written, after] : cases) {
        EXPECT_EQ(interface.read(state, encoding).value & (isOn | allowsLower), before) << state.name;
        EXPECT_EQ(interface.write(state, encoding, written), 0u) << state.name;
        EXPECT_EQ(interface.read(state, encoding).value & (isOn | allowsLower), after) << state.name;
    }
    using enum GICv3::CPUInterface::Page;
    for (const auto page : {Own, Hypervisor, Guest}) {
        GICv3::CPUInterface::PageAccess access{0, 4, false, 0};
        EXPECT_EQ(interface.interface.accessPage(page, access, {}), page == Guest) << "a guest of the Non-secure kernel, which doesn't use system registers";
        EXPECT_TRUE(interface.interface.accessPage(page, access, {.isDebugger = true})) << "debuggers always get there";
    }
    Interface ignoring(host::Settings{{"GICDISABLE", "0"}, {"gicv3.cpuintf-mmap-access-level", "1"}, {"gicv3.SRE-enable-action-on-mmap", "2"}, {"gicv3.SRE-EL3-enable-RAO", "1"}});
    ignoring.interface.reset(true);
    for (const bool isDebugger : {false, true}) {
        constexpr std::uint32_t identification = 0xFC;
        GICv3::CPUInterface::PageAccess access{identification, 4, false, 0};
        EXPECT_TRUE(ignoring.interface.accessPage(Own, access, {.isDebugger = isDebugger}));
        EXPECT_EQ(access.value != 0, isDebugger) << "software reads 0";
    }
    Interface openToEL1(host::Settings{{"GICDISABLE", "0"}, {"gicv3.cpuintf-mmap-access-level", "1"}, {"gicv3.SRE-EL3-enable-RAO", "1"}, {"gicv3.SRE-EL2-enable-RAO", "1"}});
    openToEL1.interface.reset(true);
    EXPECT_EQ(openToEL1.read(kernel, iccSreEL1).handler, 0u);
    openToEL1.set(iccSreEL2, isOn);
    EXPECT_EQ(openToEL1.read(kernel, iccSreEL1).handler, 0u);
}

// EL3 keeps the platform's IRQ and FIQ from reaching the core by themselves. With one security state, the highest level below it can do so, too.
TEST(InterfacePermissions, OfBypassesAreEL3s)
{
    constexpr std::uint64_t withoutBypasses = 6;
    constexpr State hypervisor{"EL2", 0x3C9, nonSecure, 0};
    for (const auto &[hasEL2, state, reg] : {std::tuple("0", kernel, iccSreEL1), {"1", hypervisor, iccSreEL2}}) {
        Interface interface(host::Settings{{"GICDISABLE", "0"}, {"gicv3.interrupt-bypass-support", "1"}, {"has_el2", hasEL2}});
        for (const bool hasOneState : {false, true}) {
            interface.restart(hasOneState);
            interface.write(state, reg, withoutBypasses | 1);
            EXPECT_EQ(interface.read(state, reg).value & withoutBypasses, hasOneState ? withoutBypasses : 0) << state.name;
        }
    }
}

// How many active priorities there are, and so registers for them, can differ between the core and its guests.
TEST(InterfacePermissions, OfManyPriorities)
{
    constexpr SysRegEncoding ap1r1{3, 0, 12, 9, 1};
    for (const auto &[corePriorities, guestPriorities] : {std::pair("0", "2"), {"2", "0"}}) {
        Interface interface(host::Settings{{"GICDISABLE", "0"}, {"gicv3.cpuintf-mmap-access-level", "2"}, {"gicv3.priority-bits", "8"}, {"gicv3.BPR-min", corePriorities},
                                           {"gicv3.virtual-priority-bits", "8"}, {"gicv3.VBPR-min", guestPriorities}});
        interface.restart(false);
        EXPECT_EQ(interface.read(kernel, ap1r1).handler, corePriorities[0] == '0' ? 0u : 1u);
        EXPECT_EQ(interface.read(guestKernel, ap1r1).handler, guestPriorities[0] == '0' ? 0u : 1u);
    }
}

// Trace tools learn which security state's copy of a register has changed. After a reset, they see the copies of the current state.
TEST(InterfacePermissions, OfTracedCopies)
{
    Interface interface;
    std::map<std::string, std::uint64_t> updates;
    bool isOfNonSecure = false;
    auto &traces = interface.machine.getCore().getTraceRegistry();
    const host::TraceListener updated(*traces.FindTraceSource("GICv3_RegUpdated32"),
                                      [&](const host::TraceEvent &event) { updates[event.text("REG_NAME")] = event.number("VALUE"); });
    const host::TraceListener activated(*traces.FindTraceSource("GICv3_CreateInterruptAPRWrite"),
                                        [&](const host::TraceEvent &event) { isOfNonSecure = event.number("NS_REG"); });
    for (const State &state : {firmwareForOthers, firmware}) {
        interface.restart(false);
        interface.write(state, ap1r0, 1 << 8);
        EXPECT_EQ(isOfNonSecure, state.scr & nonSecure) << state.name;
        interface.interface.reset(true);
        EXPECT_EQ(updates["ICC_BPR1_EL1"], 2 + (state.scr & nonSecure)) << state.name;
    }
    interface.restart(false);
    updates.clear();
    interface.write(firmware, igrpen1EL3, 2); // switches Non-secure group 1 off
    EXPECT_EQ(updates, (std::map<std::string, std::uint64_t>{{"GICC_CTLR_S", 1}, {"GICC_CTLR_NS", 0}, {"ICC_IGRPEN1_EL1_NS", 0}}));
}

// In Debug state, registers whose accesses EL3 takes are missing while Secure state is closed to debuggers, if the product wants that.
TEST(InterfacePermissions, OfDebuggers)
{
    using Input = V8DebugBackend::Input;
    const struct {
        const char *isHidden;
        bool isOpen;
        AccessOutcome outcome;
    } cases[] = {{"1", false, AccessOutcome::Undefined}, {"1", true, AccessOutcome::TrapToEl3}, {"0", false, AccessOutcome::TrapToEl3}};
    for (const auto &[isHidden, isOpen, outcome] : cases) {
        Interface interface(host::Settings{{"GICDISABLE", "0"}, {"gicv3.el3_trap_priority_when_secure_debug_disabled", isHidden}});
        interface.restart(false);
        interface.enter(kernelWithoutIrqs);
        V8DebugBackend &debug = *interface.core.debugBackend;
        debug.lock(false);
        for (const auto &[input, level] : {std::pair(Input::Enable, true), {Input::SecureEnable, isOpen}, {Input::HaltRequest, true}})
            debug.setInput(input, level);
        interface.machine.run(1);
        ASSERT_TRUE(interface.core.isHalted);
        for (const unsigned level : {1, 2})
            EXPECT_EQ(interface.machine.getCore().getSystemRegisters().findRuvelRegister(iccIar1.key())->checkRead(true, level), outcome) << isHidden << isOpen << level;
    }
}

// --- Version 2: the registers are in memory, and the security state of an access decides.

namespace {

constexpr std::uint32_t priorityIn(bool isGroup1) { return isGroup1 ? 0xC0 : 0x40; }

enum Software { Secure, NonSecure, Guest };

// A core's registers, and the controller behind them. A guest has registers of its own at the same offsets.
struct Page {
    virtual ~Page() = default;
    virtual std::uint32_t read(unsigned offset, Software by) = 0;
    virtual void write(unsigned offset, std::uint32_t value, Software by) = 0;
    virtual void restart() = 0;
    virtual void interrupt(bool isGroup1) = 0;
    virtual char signal(Software to) = 0; // 'F' for an FIQ, 'I' for an IRQ
    virtual bool hasEnded(bool isGroup1) = 0;
    virtual void lock() = 0;
    virtual void writeForHypervisor(unsigned offset, std::uint32_t value) = 0;
    virtual bool callsHypervisor() = 0; // by a maintenance interrupt

    // Uses a list register, which names the interrupt of Non-secure software behind the guest's.
    void giveToGuest(bool isGroup1)
    {
        constexpr std::uint32_t isOn = 1, hasInterruptBehind = 1u << 31, isPending = 1 << 28;
        writeForHypervisor(0, isOn);
        writeForHypervisor(0x100, hasInterruptBehind | isPending | isGroup1 << 30 | priorityIn(isGroup1) >> 3 << 23 | sharedInterrupt << 10 | sharedInterrupt);
    }
};

class PageOfInterface final : public Page {
public:
    explicit PageOfInterface(bool hasOneState, bool isVersion2 = false)
        : core(host::Settings{{"GICDISABLE", "0"}, {"gicv3.gicv2-only", isVersion2 ? "1" : "0"}})
        , hasOneState(hasOneState)
    {
        maintenance.setValue.addBehaviour<&PageOfInterface::call>(this);
        core.interface.maintenance.disconnectAll();
        kq::connectPorts(core.interface.maintenance, maintenance);
    }

    std::uint32_t read(unsigned offset, Software by) override { return access({offset, 4, false, 0}, by, pageOf(by)); }
    void write(unsigned offset, std::uint32_t value, Software by) override { access({offset, 4, true, value}, by, pageOf(by)); }
    void restart() override
    {
        core.interface.setLocked(false);
        core.restart(hasOneState);
        core.set(iccSreEL3, 0);
    }
    void interrupt(bool isGroup1) override { core.offer(isGroup1, priorityIn(isGroup1)); }
    char signal(Software to) override { return to == Guest ? core.signal(CoreSignal::VirtualFiq, CoreSignal::VirtualIrq) : core.signal(); }
    bool hasEnded(bool isGroup1) override { return core.received && core.received->get(isGroup1 ? 9 : 8); }
    void lock() override { core.interface.setLocked(true); }
    void writeForHypervisor(unsigned offset, std::uint32_t value) override { access({offset, 4, true, value}, NonSecure, GICv3::CPUInterface::Page::Hypervisor); }
    bool callsHypervisor() override { return isCalled; }

private:
    void call(kq::Signal::State level) { isCalled = level == kq::Signal::Set; }
    static GICv3::CPUInterface::Page pageOf(Software software) { return software == Guest ? GICv3::CPUInterface::Page::Guest : GICv3::CPUInterface::Page::Own; }
    std::uint32_t access(GICv3::CPUInterface::PageAccess access, Software by, GICv3::CPUInterface::Page page)
    {
        EXPECT_TRUE(core.interface.accessPage(page, access, {.security = by == Secure ? GICv3::secure : GICv3::nonSecure}));
        return static_cast<std::uint32_t>(access.value);
    }

    Interface core;
    kq::Signal maintenance;
    bool isCalled = false;
    const bool hasOneState;
};

class PageOfOlderController final : public Page {
public:
    PageOfOlderController(const char *style, unsigned version)
        : gic(*GICStyle::make(style, 1, 64, version), [](unsigned, const GIC::Outputs &) {}, nullptr)
    {
    }

    std::uint32_t read(unsigned offset, Software by) override
    {
        std::uint32_t value = 0;
        gic.read(frameOf(by), offset, 4, value, {0, by != Secure});
        return value;
    }
    void write(unsigned offset, std::uint32_t value, Software by) override { gic.write(frameOf(by), offset, 4, value, {0, by != Secure}); }
    void restart() override
    {
        gic.setLocked(false);
        gic.reset();
        for (const bool nonSecure : {false, true})
            gic.write(GIC::Frame::Distributor, 0, 4, 1, {0, nonSecure});
    }
    void interrupt(bool isGroup1) override
    {
        constexpr std::uint32_t bit = 1u << sharedInterrupt % 32;
        for (const auto &[offset, value] : {std::pair{0x84u, isGroup1 ? bit : 0}, {0x400 + sharedInterrupt, priorityIn(isGroup1)}, {0x104, bit}, {0x204, bit}})
            gic.write(GIC::Frame::Distributor, offset, 4, value, {});
    }
    bool hasEnded(bool) override
    {
        std::uint32_t active = 0;
        gic.read(GIC::Frame::Distributor, 0x304, 4, active, {});
        return !active;
    }
    char signal(Software to) override
    {
        const GIC::Outputs &outputs = gic.getOutputs(0);
        return (to == Guest ? outputs.virtualFiq : outputs.fiq) ? 'F' : (to == Guest ? outputs.virtualIrq : outputs.irq) ? 'I' : '-';
    }
    void lock() override { gic.setLocked(true); }
    void writeForHypervisor(unsigned offset, std::uint32_t value) override { gic.write(GIC::Frame::Hypervisor, offset, 4, value, {}); }
    bool callsHypervisor() override { return gic.getOutputs(0).maintenance; }

private:
    static GIC::Frame frameOf(Software software) { return software == Guest ? GIC::Frame::Guest : GIC::Frame::Interface; }

    GIC gic;
};

struct PagePermissions : testing::Test {
    PageOfInterface version3{false}, withOneState{true}, version2{false, true};
    PageOfOlderController older{"pravo-dimor", 8}, oldest{"pravo-dabro", 0};
    Page *const pages[5] = {&version3, &withOneState, &version2, &older, &oldest};
};

}

// A word for each page: version 3 with two security states and with one, version 2, and the older controllers of versions 2 and 1. After a
// write of Secure software, of Non-secure software, and of Secure software while the configuration is locked, Secure and Non-secure software
// read the written value ("="), another one ("~") or the old one ("-").
TEST_F(PagePermissions, OfRegisters)
{
    const struct {
        const char *name;
        std::uint32_t control; // GICC_CTLR
        unsigned offset;
        std::uint32_t before, written;
        std::string outcomes;
    } registers[] = {
        {"GICC_CTLR, bit 0", 0, 0, 0, 1, "=-~==- ====== =-~=-- =-~=-- =-~==-"},
        {"GICC_CTLR, bit 1", 0, 0, 0, 2, "=~--=~ ====== =~--=~ =~--=~ =~--=~"},
        {"GICC_CTLR, bit 3", 0, 0, 0, 8, "=---=- ====== =----- =----- =---=-"},
        {"GICC_CTLR, bit 4", 0, 0, 0, 0x10, "=---=- ====== =----- =----- =---=-"},
        {"GICC_CTLR, bit 9", 0, 0, 0, 0x200, "=-~==- ====== =-~=-- =-~=-- ------"},
        {"GICC_CTLR, bit 10", 0, 0, 0, 0x400, "=~--=~ ------ =~--=~ =~--=~ ------"},
        {"GICC_PMR", 0, 4, 0xF0, 0xC0, "=~~==~ ====== =~~==~ =~~==~ =~~==~"},
        {"GICC_PMR of Secure software", 0, 4, 0x40, 0x60, "=---=- ====== =---=- =---=- =---=-"},
        {"GICC_BPR", 0, 8, 3, 5, "=--==- ====== =--==- =--==- =--==-"},
        {"GICC_BPR, common", 0x10, 8, 3, 5, "=~--=~ ====== =~--=~ =~--=~ =~--=~"},
        {"GICC_ABPR", 0, 0x1C, 4, 5, "====== ====== =---=- =---=- =---=-"},
        {"GICC_APR0", 0, 0xD0, 0, 1 << 8, "=--==- ====== =--==- =--==- ------"},
        {"GICC_NSAPR0", 0, 0xE0, 0, 1 << 24, "=---=- ====== =---=- =---=- ------"},
    };
    for (const auto &[name, control, offset, before, written, expected] : registers) {
        std::string outcomes;
        for (Page *const page : pages) {
            outcomes += outcomes.empty() ? "" : " ";
            for (const auto &[writer, isLocked] : {std::pair{Secure, false}, {NonSecure, false}, {Secure, true}}) {
                page->restart();
                page->write(0, control, Secure);
                page->write(offset, before, Secure);
                const std::uint32_t old[] = {page->read(offset, Secure), page->read(offset, NonSecure)};
                if (isLocked)
                    page->lock();
                page->write(offset, written, writer);
                for (const Software reader : {Secure, NonSecure}) {
                    const std::uint32_t now = page->read(offset, reader);
                    outcomes += now == old[reader] ? '-' : (now & (before | written)) == written ? '=' : '~';
                }
            }
        }
        EXPECT_EQ(outcomes, expected) << name;
    }
}

// The same words. Their characters say by which signal the interrupt comes; whether software sees it as pending by a register and its alias for
// group 1 (GICC_HPPIR, GICC_AHPPIR), takes it (GICC_IAR, GICC_AIAR), and drops its priority (GICC_EOIR, GICC_AEOIR); whether it sees that priority
// (GICC_RPR), and ends the interrupt (GICC_DIR). That of a guest stands for an interrupt of Non-secure software, which ends, too. Version 1 has
// no guests.
TEST_F(PagePermissions, OfInterrupts)
{
    constexpr unsigned control = 0, mask = 4, acknowledge = 0xC, end = 0x10, running = 0x14, highest = 0x18, deactivate = 0x1000;
    constexpr unsigned aliasedAcknowledge = 0x20, aliasedEnd = 0x24, aliasedHighest = 0x28;
    constexpr std::uint32_t bothGroups = 3, fiqForGroup0 = 8, splitsEnds = 0x600, none = 1023;
    const struct {
        const char *name;
        Software software;
        bool isGroup1;
        std::string outcomes;
        std::uint32_t control = 0;
    } cases[] = {
        {"Secure software, group 0", Secure, false, "F=-=-=-== F=-=-=-== F=-=-=-== F=-=-=-== F=~=~=-=-"},
        {"Secure software, group 1", Secure, true, "I~=~=-=== I~=~=-=== I~=~=-=== I~=~=-=== I~~~~--=-"},
        {"Non-secure software, group 0", NonSecure, false, "F-------- F=-=-=-== F-~-~---- F-~-~---- F-~-~----"},
        {"Non-secure software, group 1", NonSecure, true, "I======~= I~=~=-=== I=~=~=-~= I=~=~=-~= I=~=~=-~-"},
        {"a guest, group 0", Guest, false, "F=-=-==== F=-=-==== F=-=-==== F=-=-==== -~~~~----"},
        {"a guest, group 1", Guest, true, "I~=~===== I~=~===== I~=~===== I~=~===== -~~~~----"},
        {"a guest, group 1 by the registers for both groups", Guest, true, "I======== I======== I======== I======== -~~~~----", 4},
    };
    for (const auto &[name, software, isGroup1, expected, ownControl] : cases) {
        std::string outcomes;
        const Software owner = software == Guest ? Guest : isGroup1 ? NonSecure : Secure;
        for (Page *const page : pages) {
            const auto begin = [&, software = software, isGroup1 = isGroup1, ownControl = ownControl](bool takes) {
                page->restart();
                for (const Software each : {Secure, Guest}) {
                    page->write(mask, 0xF8, each);
                    page->write(control, bothGroups | fiqForGroup0 | splitsEnds | (each == software ? ownControl : 0), each);
                }
                page->interrupt(isGroup1 || software == Guest);
                if (software == Guest) {
                    page->read(acknowledge, NonSecure);
                    page->giveToGuest(isGroup1);
                }
                if (takes)
                    for (const unsigned reg : {acknowledge, aliasedAcknowledge}) // with one state, everybody takes group 1 by the alias
                        page->read(reg, owner);
            };
            const auto addRead = [&, software = software](unsigned reg, std::uint32_t whole, std::uint32_t nothing) {
                const std::uint32_t value = page->read(reg, software);
                outcomes += value == whole ? '=' : value == nothing ? '-' : '~';
            };
            outcomes += outcomes.empty() ? "" : " ";
            begin(false);
            outcomes += page->signal(software);
            for (const unsigned reg : {highest, aliasedHighest, acknowledge, aliasedAcknowledge}) {
                begin(false);
                addRead(reg, sharedInterrupt, none);
            }
            for (const unsigned reg : {end, aliasedEnd}) {
                const auto isRunning = [&, software = software, isGroup1 = isGroup1] { return page->read(running, software == Guest ? Guest : Secure) == priorityIn(isGroup1); };
                begin(true);
                const bool hasBegun = isRunning();
                page->write(reg, sharedInterrupt, software);
                outcomes += hasBegun && !isRunning() ? '=' : '-';
            }
            begin(false);
            page->write(control, 0, software == Guest ? Guest : Secure);
            EXPECT_EQ(page->signal(software), '-') << name << ", which is off";
            EXPECT_NE(page->read(acknowledge, owner), sharedInterrupt) << name << ", which is off";
            begin(true);
            addRead(running, priorityIn(isGroup1), 0);
            page->write(deactivate, sharedInterrupt, software);
            outcomes += page->hasEnded(isGroup1 || software == Guest) ? '=' : '-';
        }
        EXPECT_EQ(outcomes, expected) << name;
    }
}

// A hypervisor has given its guest an interrupt, and wants to be called when there are few others.
TEST_F(PagePermissions, OfHypervisorsAndGuests)
{
    constexpr unsigned control = 0, guestControl = 8, acknowledgeGroup1 = 0x20, firstList = 0x100;
    constexpr std::uint32_t isOn = 1, callsWhenFewAreLeft = 2, isPending = 1 << 28, priority = 0x10 << 23, inGroup1 = 1 << 30;
    const struct {
        const char *what;
        std::uint32_t control, guestControl; // the guest's groups, and its priority mask
        bool isCalled, isInterrupted;
    } cases[] = {
        {"all is on", isOn | callsWhenFewAreLeft, 0xF8000002, true, true},
        {"no call is wanted", isOn, 0xF8000002, false, true},
        {"the interface is off", callsWhenFewAreLeft, 0xF8000002, false, false},
        {"the guest's group is off", isOn, 0xF8000001, false, false},
        {"the guest masks it", isOn, 0x80000002, false, false},
    };
    for (Page *const page : {pages[0], pages[2], pages[3]})
        for (const auto &[what, hypervisors, guests, isCalled, isInterrupted] : cases) {
            page->restart();
            page->writeForHypervisor(control, hypervisors);
            page->writeForHypervisor(guestControl, guests);
            page->writeForHypervisor(firstList, isPending | priority | inGroup1 | sharedInterrupt);
            EXPECT_EQ(page->callsHypervisor(), isCalled) << what;
            EXPECT_EQ(page->signal(Guest) != '-', isInterrupted) << what;
            EXPECT_EQ(page->read(acknowledgeGroup1, Guest) == sharedInterrupt, isInterrupted) << what;
        }
}
