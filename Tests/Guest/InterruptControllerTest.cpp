// Tests interrupts in programs for version 2 of the interrupt controller (GICv2), on both controllers that a core can have: one of version
// 2, and one of version 3 that is compatible with it.

#include "Guest/LeveledProgram.h"

#include <gtest/gtest.h>

namespace {

constexpr std::uint64_t peripherals = 0x13080000, cpuInterface = peripherals + 0x2000;
constexpr std::uint32_t unmaskIrq = 0xD50342FF, wfi = 0xD503207F;

// The two controllers have the same registers, but their distributors lie at different addresses. Version 3 also has a redistributor for
// each core, which firmware has to wake.
struct Controller {
    const char *setting, *value;
    std::uint64_t distributor;
    std::uint64_t redistributor = 0;
};
constexpr Controller controllers[] = {
    {"internal_vgic", "1", peripherals + 0x1000},
    {"GICDISABLE", "0", 0x2C010000, 0x2C020000},
};

// A program at EL3, which takes IRQs there. The code of a test begins at "code", its handler at "irqVector".
struct Version2Program : GuestProgram {
    static constexpr std::uint64_t irqVector = vectorsEL3 + 0x280, code = 0x400;

    explicit Version2Program(const Controller &controller)
        : distributor(controller.distributor)
    {
        constexpr std::uint64_t irqToEL3 = 2, perCore = 0x20000;
        set(vbarEL3, vectorsEL3);
        set(scrEL3, irqToEL3 | lowerIsAArch64);
        if (controller.redistributor) {
            write(controller.redistributor + 0x14, 0);
            write(controller.redistributor + perCore + 0x14, 0);
        }
        write(distributor + 0x100, 0xFFFF); // enables the interrupts that software generates
        write(distributor, 1);
        write(cpuInterface + 4, 0xF0); // priority mask
        write(cpuInterface, 1);
        branch(code);
        at(code);
    }
    void write(std::uint64_t address, std::uint32_t value)
    {
        mov(20, address);
        mov(21, value);
        store32(21, 20);
        dsb();
    }
    void read(unsigned rt, std::uint64_t address)
    {
        mov(20, address);
        word(0xB9400000 | 20 << 5 | rt);
    }

    const std::uint64_t distributor;
};

// Runs the program with each controller, and expects the same exit code.
template <class MakeProgram>
void expectOutcome(unsigned outcome, const MakeProgram &makeProgram, host::Settings settings = {})
{
    for (const Controller &controller : controllers) {
        SCOPED_TRACE(controller.setting);
        host::Settings all = settings;
        all.push_back({controller.setting, controller.value});
        EXPECT_EQ(outcomeOf(makeProgram(controller), all), std::to_string(outcome));
    }
}

}

TEST(InterruptController, DeliversTimerInterruptsOnce)
{
    constexpr SysRegEncoding cntpTval{3, 3, 14, 2, 0}, cntpCtl{3, 3, 14, 2, 1};
    constexpr std::uint32_t timer = 30;
    const auto makeProgram = [&](const Controller &controller) {
        Version2Program program(controller);
        program.at(Version2Program::irqVector);
        program.read(6, cpuInterface + 0x0C);
        program.set(cntpCtl, 0);
        program.mov(20, cpuInterface + 0x10);
        program.store32(6, 20); // ends the interrupt
        program.addConstant(7, 7, 1);
        program.eret();
        program.at(Version2Program::code);
        program.mov(7, 0);
        program.write(program.distributor + 0x100, 1u << timer);
        program.set(cntpTval, 1000);
        program.set(cntpCtl, 1);
        program.word(unmaskIrq);
        program.word(wfi);
        program.add(5, 6, 7, 6); // the interrupt's number, and 64 for each time that it was taken
        program.exit(5);
        return program;
    };
    expectOutcome(timer + 64, makeProgram);
}

TEST(InterruptController, HoldsTimerInterruptsBackUntilEnabled)
{
    constexpr SysRegEncoding cntpTval{3, 3, 14, 2, 0}, cntpCtl{3, 3, 14, 2, 1};
    const auto makeProgram = [&](const Controller &controller) {
        Version2Program program(controller);
        program.at(Version2Program::irqVector);
        program.mov(5, 99);
        program.exit(5);
        program.at(Version2Program::code);
        program.write(cpuInterface, 0);
        program.set(cntpTval, 0);
        program.set(cntpCtl, 1);
        program.word(unmaskIrq);
        for (int i = 0; i < 100; ++i)
            program.isb();
        program.mov(5, 1);
        program.exit(5);
        return program;
    };
    expectOutcome(1, makeProgram);
}

TEST(InterruptController, SoftwareInterruptsHavePriorities)
{
    constexpr std::uint32_t toItself = 2 << 24, low = 3, high = 5;
    const auto makeProgram = [&](const Controller &controller) {
        Version2Program program(controller);
        program.at(Version2Program::irqVector);
        program.read(6, cpuInterface + 0x0C);
        program.add(7, 6, 7, 3); // the numbers of the interrupts as the digits of a number in base 8
        program.mov(20, cpuInterface + 0x10);
        program.store32(6, 20);
        program.dsb(); // the interrupt has ended before ERET, so that the next one comes at once
        program.eret();
        program.at(Version2Program::code);
        program.mov(7, 0);
        program.write(program.distributor + 0x400, 0x80u << 24); // priority of interrupt 3
        program.write(program.distributor + 0x404, 0x40u << 8);  // priority of interrupt 5
        program.write(program.distributor + 0xF00, toItself | low);
        program.write(program.distributor + 0xF00, toItself | high);
        program.word(unmaskIrq);
        program.mov(5, 0);
        program.add(5, 5, 7);
        program.exit(5);
        return program;
    };
    expectOutcome(high * 8 + low, makeProgram);
}

TEST(InterruptController, CoresInterruptEachOther)
{
    constexpr SysRegEncoding mpidr{3, 0, 0, 0, 5};
    constexpr std::uint32_t toAllOthers = 1 << 24, number = 9;
    constexpr std::uint64_t second = 0x600;
    const auto makeProgram = [&](const Controller &controller) {
        Version2Program program(controller);
        program.at(Version2Program::irqVector);
        program.read(6, cpuInterface + 0x0C);
        program.exit(6);
        program.at(Version2Program::code);
        program.mrs(5, mpidr);
        program.extract(5, 5, 0, 16);
        const std::uint64_t test = program.here();
        program.branchIfZero(5, test + 8);
        program.branch(second);
        program.mov(9, 20000); // long enough for the other core to wait by then
        program.word(0xD1000529); // SUB X9, X9, #1
        program.word(0xB5FFFFE9); // CBNZ X9
        program.write(program.distributor + 0xF00, toAllOthers | number);
        program.word(wfi);
        program.branch(program.here() - 4);
        program.at(second);
        program.word(unmaskIrq);
        program.word(wfi);
        program.branch(program.here() - 4);
        return program;
    };
    expectOutcome(number, makeProgram, {{"NUM_CORES", "2"}});
}

TEST(InterruptController, HypervisorsGiveInterruptsToTheirGuests)
{
    constexpr std::uint64_t hypervisor = peripherals + 0x4000, guest = peripherals + 0x6000, virtualIrqs = 1 << 4;
    constexpr std::uint32_t number = 77, isPending = 1u << 28;
    const auto makeProgram = [&](const Controller &) {
        LeveledProgram program;
        const auto write = [&](std::uint64_t address, std::uint32_t value) {
            program.mov(20, address);
            program.mov(21, value);
            program.store32(21, 20);
        };
        program.at(vectorsEL2 + fromLowerLevel);
        program.set(hcrEL2, 1ull << 31 | virtualIrqs);
        write(hypervisor, 1);
        write(hypervisor + 0x100, number | isPending | 5 << 23); // list register: gives the guest this interrupt
        program.eret();
        program.at(vectorsEL1 + fromSameLevel + 0x80);
        program.mov(20, guest + 0x0C);
        program.word(0xB9400000 | 20 << 5 | 6);
        program.exit(6);
        program.at(codeEL1);
        write(guest + 4, 0xF8);
        write(guest, 1);
        program.word(unmaskIrq);
        program.hvc(0);
        program.word(wfi);
        program.mov(5, 0);
        program.exit(5);
        return program;
    };
    expectOutcome(number, makeProgram);
}
