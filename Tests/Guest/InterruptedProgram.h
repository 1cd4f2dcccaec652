#pragma once

#include "Guest/LeveledProgram.h"

// Registers and addresses of the GICv3 interrupt controller, as host::Machine has it.
inline constexpr SysRegEncoding
    iccIar1{3, 0, 12, 12, 0}, iccEoir1{3, 0, 12, 12, 1}, iccPmr{3, 0, 4, 6, 0}, iccIgrpen1{3, 0, 12, 12, 7},
    iccSreEL1{3, 0, 12, 12, 5}, iccSreEL2{3, 4, 12, 9, 5}, iccSreEL3{3, 6, 12, 12, 5}, mpidr{3, 0, 0, 0, 5}, cntpTval{3, 3, 14, 2, 0}, cntpCtl{3, 3, 14, 2, 1};
inline constexpr std::uint32_t unmaskIrq = 0xD50342FF, wfi = 0xD503207F;

inline constexpr std::uint64_t distributor = 0x2C010000, redistributor = distributor + 0x10000, perCore = 0x20000, privateFrame = 0x10000;
inline constexpr std::uint64_t groups = 0x80, enables = 0x100, priorities = 0x400, pending = 0x200, routers = 0x6000;

// Has the program store a word. The barrier makes sure that it has arrived before the next instruction.
inline void writeWord(GuestProgram &program, std::uint64_t address, std::uint32_t value)
{
    program.mov(20, address);
    program.mov(21, value);
    program.store32(21, 20);
    program.dsb();
}

// A program at EL1 that takes interrupts. X27 is the core's number, and X28 the address of its redistributor. For each interrupt, the
// handler appends the last digit of its number (base 8) to X7.
struct InterruptedProgram : GuestProgram {
    static constexpr std::uint64_t irqVector = vectorsEL1 + fromSameLevel + 0x80;

    InterruptedProgram()
    {
        set(iccSreEL3, 0xF);
        isb();
        set(scrEL3, nonSecure | hypervisorCalls | lowerIsAArch64);
        set(hcrEL2, 1ull << 31);
        set(cnthctl, 3);
        set(iccSreEL2, 0xF);
        set(iccSreEL1, 1);
        mrs(27, mpidr);
        extract(27, 27, 0, 8);
        mov(28, redistributor);
        add(28, 28, 27, 17);
        write(distributor, 0x37);
        for (unsigned word = 1; word < 4; ++word)
            write(distributor + groups + 4 * word, ~0u);
        writeOwn(0x14, 0); // wakes the redistributor
        writeOwn(privateFrame + groups, ~0u);
        set(vbarEL1, vectorsEL1);
        set(vbarEL2, vectorsEL2);
        set(vbarEL3, vectorsEL3);
        set(elrEL3, codeEL1);
        set(spsrEL3, el1);
        eret();
        at(irqVector);
        mrs(6, iccIar1);
        extract(9, 6, 0, 3);
        add(7, 9, 7, 3);
        set(cntpCtl, 0);
        msr(iccEoir1, 6);
        eret();
        at(codeEL1);
        mov(7, 0);
        writeOwn(privateFrame + enables, ~0u);
        set(iccPmr, 0xF8);
        set(iccIgrpen1, 1);
    }
    void write(std::uint64_t address, std::uint32_t value) { writeWord(*this, address, value); }
    void writeOwn(std::uint64_t offset, std::uint32_t value)
    {
        mov(20, offset);
        add(20, 28, 20);
        mov(21, value);
        store32(21, 20);
        dsb();
    }
    // Sets an interrupt's priority as seen from Non-secure EL1. The controller maps that to the lower half of all priorities.
    void setPriority(unsigned id, std::uint8_t priority)
    {
        mov(20, id < 32 ? privateFrame + priorities + id : distributor + priorities + id);
        if (id < 32)
            add(20, 28, 20);
        mov(21, priority);
        word(0x39000000 | 20 << 5 | 21); // STRB
    }
    void exitWithResult()
    {
        mov(5, 0);
        add(5, 5, 7);
        exit(5);
    }
};
