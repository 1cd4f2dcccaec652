#pragma once

#include "Guest/MProfileProgram.h"
#include "Guest/TransactionalProgram.h"

// Programs that do what debuggers, trace listeners and checkpoints disturb most easily: they wait for locks without SEV, change a function
// that they call, and take timer interrupts meanwhile. The exit code is always the same, whatever the tools do and whichever core is
// faster.

// The beginning of a program for cores with a memory protection unit in place of an MMU (R profile): goes to EL1, with one region of
// ordinary memory.
struct ProtectedProgram : GuestProgram {
    ProtectedProgram()
    {
        constexpr SysRegEncoding elrEL2{3, 4, 4, 0, 1}, spsrEL2{3, 4, 4, 0, 0}, base{3, 0, 6, 8, 0}, limit{3, 0, 6, 8, 1};
        constexpr std::uint64_t readWrite = 1 << 2, innerShareable = 3 << 4, last = 0xFFFFFC0, enabled = 1;
        set(hcrEL2, 1ull << 31);
        set(cnthctl, 3);
        set(vbarEL1, vectorsEL1);
        set(vbarEL2, vectorsEL2);
        set(mairEL1, 0xFF);
        set(base, readWrite | innerShareable);
        set(limit, last | enabled);
        set(sctlrEL1, 0x30D00801 | 1 << 2 | 1 << 12);
        set(elrEL2, codeEL1);
        set(spsrEL2, el1);
        eret();
        at(codeEL1);
    }
};

// For two A64 cores. Each takes a lock, adds 1 to a counter, and changes a function so that it returns the count. The function's results
// are added up. Interrupts are counted without the lock.
struct BusyProgram : GuestProgram {
    static constexpr std::uint64_t lock = 0x20000, counter = 0x20100, sum = 0x20180, interrupts = 0x20200, ownInterrupts = 0x20300, finished = 0x20400, table = 0x20800, function = 0x30000;
    static constexpr std::uint64_t sharedData[] = {lock, counter, interrupts, function}; // addresses at which tests have tools interfere
    // Turns of each core, and the sum of the function's results: in the n-th turn of both together, it returns n - 1, then n.
    static constexpr int turns = 150, exitCode = 2 * turns * 2 * turns;
    static constexpr unsigned tableSize = 20;

    // Appends the program to a beginning, which has brought the core to EL1. With transactions, cores also change the table without the
    // lock.
    explicit BusyProgram(const GuestProgram &beginning, bool hasTransactions = false)
        : GuestProgram(beginning)
    {
        constexpr std::uint64_t return0 = 0xD280000D, ret = 0xD65F03C0; // MOV X13, #0
        data(function, ret << 32 | return0);
        writeHandler();
        mrs(Core, mpidr);
        extract(5, Core, 8, 8); // some models count their cores in Aff1 of MPIDR, others in Aff0
        extract(Core, Core, 0, 8);
        add(Core, Core, 5);
        mov(Lock, lock);
        mov(Counter, counter);
        mov(Sum, sum);
        mov(Function, function);
        mov(Left, turns);
        mov(Interrupts, interrupts);
        mov(OwnInterrupts, ownInterrupts);
        add(OwnInterrupts, OwnInterrupts, Core, 3);
        set(cntpTval, period);
        set(cntpCtl, 1);
        word(0xD50342FF); // MSR DAIFClr, #2

        const std::uint64_t turn = here();
        takeLock();
        isb();
        callFunction(); // the function still returns the previous owner's count
        load(3, Counter);
        addConstant(3, 3, 1);
        store(3, Counter);
        mov(5, return0);
        add(5, 5, 3, 5);
        store32(5, Function);
        word(0xD50B7B20 | Function); // DC CVAU
        dsb();
        word(0xD50B7520 | Function); // IC IVAU
        dsb();
        isb();
        callFunction();
        incrementTable();
        word(0xD508831F); // TLBI VMALLE1IS, only to disturb both cores
        dsb();
        releaseLock();
        if (hasTransactions)
            incrementTableInTransaction();
        word(0xD1000400 | Left << 5 | Left); // SUB Left, Left, #1
        branchUnlessZero(Left, turn);

        set(cntpCtl, 0);
        isb();
        mov(5, finished);
        increment(5, 3, 4);
        // The second core sleeps from here on. The first one waits until both have finished, and ends the program.
        const std::uint64_t sleep = here();
        branchIfZero(Core, sleep + 12);
        word(0xD503207F); // WFI
        branch(sleep);
        const std::uint64_t wait = here();
        word(0xC85F7CA3); // LDXR X3, [X5]
        word(0xD1000863); // SUB X3, X3, #2
        branchIfZero(3, wait + 20);
        word(0xD503205F); // WFE
        branch(wait);

        // The exit code is wrong if the counts of interrupts differ, or if an entry of the table has missed an increment.
        load(20, Interrupts);
        for (const std::uint64_t core : {0, 1}) {
            mov(5, ownInterrupts + 8 * core);
            load(6, 5);
            subtract(20, 20, 6);
        }
        mov(5, table);
        mov(6, 2 * turns * (hasTransactions ? 2 : 1));
        for (unsigned entry = 0; entry < tableSize; ++entry) {
            load(21, 5);
            subtract(21, 21, 6);
            add(20, 20, 21);
            addConstant(5, 5, 8);
        }
        load(21, Sum);
        add(20, 21, 20, 20);
        exit(20);
    }

private:
    enum Register { Lock = 9, Counter, Function, Left, Returned, Sum, Core = 19, HandlerData = 24, HandlerStatus, OwnInterrupts, Interrupts };
    static constexpr SysRegEncoding mpidr{3, 0, 0, 0, 5}, cntpTval{3, 3, 14, 2, 0}, cntpCtl{3, 3, 14, 2, 1};
    static constexpr std::uint64_t period = 500;

    void increment(unsigned address, unsigned value, unsigned status)
    {
        const std::uint64_t again = here();
        word(0xC85F7C00 | address << 5 | value); // LDXR
        addConstant(value, value, 1);
        word(0xC8007C00 | status << 16 | address << 5 | value); // STXR
        branchUnlessZero(status, again);
    }
    void writeHandler()
    {
        const std::uint64_t back = here();
        at(vectorsEL1 + fromSameLevel + 0x80);
        load(HandlerData, OwnInterrupts);
        addConstant(HandlerData, HandlerData, 1);
        store(HandlerData, OwnInterrupts);
        increment(Interrupts, HandlerData, HandlerStatus);
        mov(HandlerData, period);
        msr(cntpTval, HandlerData);
        eret();
        at(back);
    }
    void takeLock()
    {
        branch(here() + 8);
        const std::uint64_t sleep = here(), again = sleep + 4;
        word(0xD503205F);                     // WFE
        word(0xC85FFC00 | Lock << 5 | 3);     // LDAXR X3, [Lock]
        branchUnlessZero(3, sleep);
        word(0xC8047C00 | Lock << 5 | Left);  // STXR W4, Left, [Lock]
        branchUnlessZero(4, again);
    }
    void releaseLock() { word(0xC89FFC1F | Lock << 5); } // STLR XZR, [Lock]
    // Changes the table in a transaction. If that fails, it takes the lock.
    void incrementTableInTransaction()
    {
        word(0xD5233065); // TSTART X5
        const std::uint64_t hasBegun = here();
        at(hasBegun + 4);
        load(3, Lock);
        branchIfZero(3, here() + 8);
        word(0xD4600000); // TCANCEL #0: another core has the lock
        incrementTable();
        word(0xD503307F); // TCOMMIT
        const std::uint64_t end = here(), failed = end + 4;
        at(failed);
        takeLock();
        incrementTable();
        releaseLock();
        const std::uint64_t after = here();
        at(hasBegun);
        branchUnlessZero(5, failed);
        at(end);
        branch(after);
        at(after);
    }
    // Adds 1 to each entry of the table.
    void incrementTable()
    {
        mov(5, table);
        mov(6, tableSize);
        const std::uint64_t again = here();
        load(3, 5);
        addConstant(3, 3, 1);
        word(0xF80084A3); // STR X3, [X5], #8
        word(0xD10004C6); // SUB X6, X6, #1
        branchUnlessZero(6, again);
    }
    void callFunction()
    {
        word(0xD63F0000 | Function << 5); // BLR
        load(3, Sum);
        add(3, 3, Returned);
        store(3, Sum);
    }
};

// For a single M-profile core. Each interrupt of its timer adds 1 to openTurns. The program waits for that, takes the turn by subtracting
// 1, and changes a function.
struct BusyProgramM : MProfileProgram {
    static constexpr std::uint32_t openTurns = 0x9000, interrupts = 0x9100, function = 0xA000;
    static constexpr std::uint64_t sharedData[] = {openTurns, function};
    static constexpr int turns = 150, exitCode = turns * (turns + 1) / 2; // the sum of what the function returned

    BusyProgramM()
    {
        constexpr std::uint32_t return0 = 0x2300, period = 300; // movs r3, #0
        constexpr unsigned systemTimer = 15;
        data(function, 0x4770 << 16 | return0); // bx lr
        handler(systemTimer, 0x800, [&] {
            mov(1, interrupts);
            code({0x6808, 0x3001, 0x6008}); // ldr r0, [r1]; adds r0, #1; str r0, [r1]
            mov(1, openTurns);
            code({0xE851, 0x0F00, 0x3001, 0xE841, 0x0200, 0x2A00, 0xD1F8, 0x4770}); // ldrex r0, [r1]; adds r0, #1; strex r2, r0, [r1]; cmp r2, #0; bne; bx lr
        });
        write(systemControl + 0xD14, 0x30200); // switches both caches on
        write(systemControl + 0x14, period);
        write(systemControl + 0x10, 7);
        mov(4, openTurns);
        mov(5, function);
        mov(8, turns);
        mov(9, 0);
        const std::uint32_t turn = here();
        code({0xE000, 0xBF20});                         // b, over the wfe
        code({0xE854, 0x0F00, 0x2800, 0xD0FA, 0x3801}); // ldrex r0, [r4]; cmp r0, #0; beq, to the wfe; subs r0, #1
        code({0xE844, 0x0200, 0x2A00, 0xD1F5});         // strex r2, r0, [r4]; cmp r2, #0; bne, to the ldrex
        mov(0, return0);
        code({0x4440, 0x8028}); // add r0, r8; strh r0, [r5]
        for (const std::uint32_t maintenance : {0xF64, 0xF58}) { // DCCMVAU, ICIMVAU
            write(systemControl + maintenance, function);
            code({0xF3BF, 0x8F4F, 0xF3BF, 0x8F6F}); // dsb; isb
        }
        mov(1, function | 1);
        code({0x4788, 0x4499, 0xF1B8, 0x0801}); // blx r1; add r9, r3; subs r8, #1
        branchIf(NotEqual, turn);

        code({0xB672}); // cpsid i
        read(0, interrupts);
        read(1, openTurns);
        code({0x1A40}); // subs r0, r0, r1
        mov(1, turns);
        code({0x1A40, 0x0500, 0x4448}); // subs r0, r0, r1; lsls r0, #20; add r0, r9
        exit(0);
    }
};
