#pragma once

#include "Core/StateM/CoreStateM.h"
#include "Core/StateM/SystemControlSpace.h"
#include "Core/StateM/VectorUnit.h"
#include "Guest/MProfileProgram.h"
#include "Random/SequenceRunner.h"

// Runs sequences on a core of the M profile, as an unprivileged thread. Its memory protection unit shows it the same pages as others have.
class MicrocontrollerRunner final : public SequenceRunner {
public:
    MicrocontrollerRunner(const MachineSetting &setting, bool translatesAlone)
        : SequenceRunner(setting, {{"baseline", "0"}, {"enable_ovalin_extension", "1"}, {"semihosting-enable", "0"}})
        , core(static_cast<CoreStateM &>(state))
    {
        begin(translatesAlone);
    }

private:
    void load() override { makeProgram().loadInto(machine); }
    void enter(const Start &start) override
    {
        constexpr std::uint32_t saturation = 1 << 27, greaterOrEqual = 0xF << 16, usualVectorLength = 4 << 16;
        state.itWord = 0;
        state.cpsrWord &= ~(saturation | greaterOrEqual);
        state.setNZCV(start.flags);
        for (unsigned i = 0; i < 15; ++i)
            state.r[i] = static_cast<std::uint32_t>(start.general[i]);
        state.r[13] = stackTop();
        core.writeRegisterByIndex(CoreStateM::IndexMsp, exceptions);
        core.writeFpscr(start.fpcr | usualVectorLength);
        if (core.vectors)
            core.vectors->setPredicates(0);
        for (auto &bank : core.banked)
            bank.memManageAddress = 0;
        state.setPC(entry);
        if (setting.isInterrupted)
            startTimer(5 + (start.flags >> 28));
    }
    void startTimer(std::uint32_t interval)
    {
        constexpr std::uint32_t interruptControl = MProfileProgram::systemControl + 0xD04, isNotPending = 1 << 25, runs = 7;
        const auto write = [&](std::uint32_t address, std::uint32_t value) {
            core.controlSpace->write(address - SystemControlSpace::base, sizeof value, value, SystemControlSpace::Source::Privileged, core.getSecurityState());
        };
        write(timer, 0);
        write(interruptControl, isNotPending);
        write(timer + 4, interval);
        write(timer + 8, 0);
        write(timer, runs);
    }
    // Interrupts leave what depends on their moments on the stack. It lies behind all that is compared then.
    std::uint32_t stackTop() const
    {
        return static_cast<std::uint32_t>(setting.isInterrupted ? addressOf(stack) + pageSize : addressOf(Data) + pageSize / 2);
    }
    std::uint64_t findEndOfExceptions() const override { return core.readRegisterByIndex(CoreStateM::IndexMsp); }
    std::uint64_t getMore() override { return core.vectors ? core.vectors->predicates : 0; }
    std::uint64_t placeOf(std::uint64_t address) const override { return address; }

    MProfileProgram makeProgram() const
    {
        constexpr std::uint32_t space = MProfileProgram::systemControl, allFaults = 7 << 16, psp = 9, control = 20, handler = 0x800, timerException = 15;
        const auto addressOf = [&](std::uint32_t page) { return static_cast<std::uint32_t>(SequenceRunner::addressOf(page)); };
        MProfileProgram program;
        for (unsigned exception = 2; exception < 16; ++exception)
            program.vector(exception, handler);
        program.write(space + 0xD88, 0xF << 20 | 0xFF); // CPACR: floating point
        program.write(MProfileProgram::handlerControl, allFaults);
        program.write(space + 0xDC0, 0x00FF); // MPU_MAIR0: memory, device
        constexpr std::uint32_t readWrite = 1 << 1, readOnly = 3 << 1, neverExecuted = 1, device = 1 << 1, enabled = 1, withUsualMap = 4;
        for (std::uint32_t page = 0; page < Missing; ++page) { // a region for each
            program.write(space + 0xD98, page);
            program.write(space + 0xD9C, addressOf(page) | (isWritable(page) ? readWrite : readOnly) | (hasCode(page) ? 0 : neverExecuted));
            program.write(space + 0xDA0, (addressOf(page) + 0xFE0) | (page == Device ? device : 0) | enabled);
        }
        program.write(space + 0xD98, +Missing);
        program.write(space + 0xD9C, addressOf(stack) | readWrite | neverExecuted);
        program.write(space + 0xDA0, (addressOf(stack) + 0xFE0) | enabled);
        program.write(space + 0xD94, enabled | withUsualMap);
        program.mov(0, stackTop());
        program.msr(psp, 0);
        program.mov(0, 3); // an unprivileged thread with its own stack
        program.msr(control, 0);
        program.branchTo(addressOf(Waits) | 1);

        // Notes an exception at the main stack pointer, and returns behind the instruction, or to the end if none can be fetched there.
        program.at(handler);
        program.mrs(0, psp);
        program.mov(3, MProfileProgram::faultStatus);
        program.load(1, 3);
        program.store(1, 3);
        program.code({0x68DA, 0x6983}); // ldr r2, [r3, #12]; ldr r3, [r0, #24]: the address of the fault, and that of the instruction
        program.code({0x46EC, 0xE8AC, 0x000E, 0xF42C, 0x6C00, 0x46E5}); // mov r12, sp; stmia r12!, {r1-r3}; bic r12, #0x800; mov sp, r12
        program.mov(2, CoreStateM::InstructionAccess | CoreStateM::InstructionBus | CoreStateM::InvalidState | CoreStateM::InvalidPc);
        program.code({0x4211}); // tst r1, r2
        const std::uint32_t notFetched = program.here() + 16;
        program.branchIf(MProfileProgram::NotEqual, notFetched);
        program.code({0x881A, 0x0AD2, 0x2A1D, 0xD300, 0x3302, 0x3302, 0xE003}); // adds 2 or 4 to r3, by the highest 5 bits of the instruction
        program.mov(3, addressOf(Waits));
        program.code({0x6183, 0x69C1}); // str r3, [r0, #24]; ldr r1, [r0, #28]: the status, which gets no IT block, but always T32
        program.mov(2, 0x0600FC00);
        program.code({0x4391}); // bics r1, r2
        program.mov(2, 1 << 24);
        program.code({0x4311, 0x61C1, 0x4770}); // orrs r1, r2; str r1, [r0, #28]; bx lr

        // Lets the timer interrupt the sequence up to ten times, at ever longer intervals.
        program.handler(timerException, 0xC00, [&] {
            program.mov(3, timer);
            program.code({0x6859, 0x088A, 0x1889, 0x3103}); // ldr r1, [r3, #4]; lsrs r2, r1, #2; adds r1, r2; adds r1, #3
            program.code({0x6059, 0x6099, 0x09C9}); // str r1, [r3, #4]; str r1, [r3, #8]; lsrs r1, #7
            program.branchIf(MProfileProgram::Equal, program.here() + 6);
            program.code({0x2100, 0x6019, 0x4770}); // movs r1, #0; str r1, [r3]; bx lr
        });
        return program;
    }

    static constexpr std::uint32_t timer = MProfileProgram::systemControl + 0x10, stack = 0x100; // far from data, to whose addresses sequences add halfwords
    CoreStateM &core;
};
