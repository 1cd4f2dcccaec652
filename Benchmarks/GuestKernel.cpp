// What operating systems do all the time, in nanoseconds each: a small kernel at EL1 serves an application at EL0.

#include "Guest/InterruptedProgram.h"

#include <benchmark/benchmark.h>

#include <functional>

namespace {

constexpr std::uint64_t counter = 0x9000, stackTop = 0xA000;
// The application's code and data: "applicationCode" is a physical address, the other two are virtual.
constexpr std::uint64_t applicationCode = 0x30000, application = 0x40000000, applicationData = application + 0x100000;
constexpr std::uint64_t freePages = 0x1000000;

constexpr std::uint64_t page = 3, notGlobal = 1 << 11, forApplications = 1 << 6, readOnly = 1 << 7;
constexpr std::uint64_t dataPage = page | TranslatedProgram::accessed | TranslatedProgram::innerShareable | notGlobal | forApplications;

constexpr SysRegEncoding tlbiVae1is{1, 0, 8, 3, 1};

class Kernel : public TranslatedProgram {
public:
    static constexpr unsigned savedPairs = 10;

    Kernel()
    {
        data(level2, level3 | table);
        data(level3, applicationCode | dataPage | readOnly);
        for (unsigned i = 0; i < 4; ++i)
            data(level3 + 8 * (256 + i), (freePages + i * 0x1000) | dataPage);
        mov(17, stackTop);
        word(0x9100023F); // mov sp, x17
        mov(20, counter);
        set(elrEL1, application);
        set(spsrEL1, 0x340); // EL0, IRQs can come
    }

    // Writes an exception handler that saves the application's registers, executes the body and returns to the application. The return, which
    // restores the registers, is written first, at a place of its own.
    void handler(std::uint64_t vector, const std::function<void()> &body)
    {
        constexpr std::uint64_t restore = 0x3800;
        at(restore);
        for (unsigned i = 0; i < savedPairs; ++i)
            word(0xA9400000 | i << 16 | (2 * i + 1) << 10 | 31 << 5 | 2 * i); // ldp
        word(0x910283FF);                                                     // add sp, sp, #160
        eret();
        at(vectorsEL1 + vector);
        word(0xD10283FF); // sub sp, sp, #160
        for (unsigned i = 0; i < savedPairs; ++i)
            word(0xA9000000 | i << 16 | (2 * i + 1) << 10 | 31 << 5 | 2 * i); // stp
        body();
        branch(restore);
    }
    void done() // counts a finished operation, in memory where "run" reads the number
    {
        addConstant(21, 21, 1);
        store(21, 20);
    }
    // Ends the kernel's start by entering the application, whose code the body writes. It is repeated for ever.
    void atApplication(const std::function<void()> &body)
    {
        eret();
        at(applicationCode);
        const std::uint64_t start = here();
        body();
        branch(start);
    }

    static constexpr std::uint64_t level3 = 0x12000;
};

Kernel systemCalls()
{
    Kernel kernel;
    kernel.atApplication([&] { kernel.svc(0); });
    kernel.handler(fromLowerLevel, [&] {
        kernel.mrs(0, esrEL1);
        kernel.extract(0, 0, 26, 6);
        kernel.done();
    });
    return kernel;
}

// The kernel switches from process to process. Each process has translation tables and an address space identifier (ASID) of its own, and
// works on four pages of its own. Few and many processes are measured, as the simulator keeps some of its tables only for the address spaces
// that were used last.
template <unsigned processes>
Kernel processSwitches()
{
    Kernel kernel;
    constexpr std::uint64_t turns = 0xE000, tables = 0x4000000;
    for (unsigned process = 0; process < processes; ++process) {
        const std::uint64_t level1 = tables + process * 0x3000, level2 = level1 + 0x1000, level3 = level1 + 0x2000;
        kernel.data(turns + 8 * process, level1 | std::uint64_t{process + 1} << 48);
        kernel.data(level1, Kernel::memory);
        kernel.data(level1 + 8, level2 | Kernel::table);
        kernel.data(level2, level3 | Kernel::table);
        kernel.data(level3, applicationCode | dataPage | readOnly);
        for (unsigned i = 0; i < 4; ++i)
            kernel.data(level3 + 8 * (256 + i), (freePages + 0x10000 * (process + 1) + i * 0x1000) | dataPage);
    }
    kernel.mov(22, turns);
    kernel.mov(23, turns + 8 * processes);
    kernel.mov(24, turns);
    kernel.atApplication([&] {
        kernel.mov(1, applicationData);
        for (unsigned i = 0; i < 4; ++i) {
            kernel.load(2, 1);
            kernel.addConstant(2, 2, 1);
            kernel.store(2, 1);
            kernel.word(0x91400421); // add x1, x1, #4096
        }
        kernel.svc(0);
    });
    kernel.handler(fromLowerLevel, [&] {
        kernel.word(0xF84086C0); // ldr x0, [x22], #8
        kernel.msr(ttbr0EL1, 0);
        kernel.isb();
        kernel.word(0xEB1702DF); // cmp x22, x23
        kernel.word(0x9A960316); // csel x22, x24, x22, eq
        kernel.done();
    });
    return kernel;
}

// The application touches a page that isn't mapped: the kernel clears a free page and maps it there. Then the application has it unmapped
// by a system call.
Kernel pageFaults()
{
    Kernel kernel;
    kernel.mov(22, Kernel::level3 + 8 * 260); // descriptor
    kernel.mov(23, freePages + 0x100000);
    kernel.mov(24, dataPage);
    kernel.atApplication([&] {
        kernel.mov(1, applicationData + 0x4000);
        kernel.store(1, 1);
        kernel.load(2, 1);
        kernel.svc(0);
    });
    kernel.handler(fromLowerLevel, [&] {
        constexpr std::uint64_t map = 0x3000;
        kernel.mrs(0, esrEL1);
        kernel.extract(0, 0, 26, 6);
        kernel.word(0xF100541F);                                                // cmp x0, #0x15: a system call
        kernel.word(0x54000001 | ((map - kernel.here()) / 4 & 0x7FFFF) << 5);   // b.ne
        kernel.store(31, 22);
        kernel.dsb();
        kernel.mov(6, (applicationData + 0x4000) >> 12);
        kernel.msr(tlbiVae1is, 6);
        kernel.dsb();
        kernel.word(0x914006F7); // add x23, x23, #4096
        kernel.word(0x924062F7); // and x23, x23, #0x1FFFFFF
        kernel.word(0xB26802F7); // orr x23, x23, #0x1000000
        const std::uint64_t end = kernel.here();

        kernel.at(map);
        kernel.word(0xAA1703E3); // mov x3, x23
        kernel.mov(4, 4);
        const std::uint64_t clear = kernel.here();
        kernel.word(0xD50B7423); // dc zva, x3: 1 KB
        kernel.addConstant(3, 3, 1024);
        kernel.word(0xF1000484);                                                // subs x4, x4, #1
        kernel.word(0x54000001 | ((clear - kernel.here()) / 4 & 0x7FFFF) << 5); // b.ne
        kernel.add(5, 23, 24);
        kernel.store(5, 22);
        kernel.dsb();
        kernel.done();
        kernel.branch(end);
        kernel.at(end);
    });
    return kernel;
}

Kernel timerInterrupts()
{
    Kernel kernel;
    kernel.mov(22, 200);
    kernel.msr(cntpTval, 22);
    kernel.set(cntpCtl, 1);
    kernel.atApplication([&] { kernel.addConstant(0, 0, 1); });
    kernel.handler(fromLowerLevel + 0x80, [&] {
        kernel.msr(cntpTval, 22);
        kernel.isb();
        kernel.done();
    });
    return kernel;
}

// There is no application here: the kernel makes a shared peripheral interrupt pending at the interrupt controller, and takes it itself.
InterruptedProgram sharedInterrupts()
{
    InterruptedProgram program;
    const std::uint64_t code = program.here();
    program.at(InterruptedProgram::irqVector);
    program.mrs(0, iccIar1);
    program.msr(iccEoir1, 0);
    program.addConstant(23, 23, 1);
    program.store(23, 22);
    program.eret();
    program.at(code);
    program.write(distributor + enables + 4, ~0u);
    program.mov(22, counter);
    program.mov(20, distributor + pending + 4);
    program.mov(21, 2);
    program.word(unmaskIrq);
    const std::uint64_t start = program.here();
    program.store32(21, 20);
    program.branch(start);
    return program;
}

Kernel locks()
{
    Kernel kernel;
    kernel.mov(1, 0xB000);
    kernel.mov(2, 1);
    const std::uint64_t take = kernel.here();
    kernel.word(0x885FFC20);                // ldaxr w0, [x1]
    kernel.word(0x35FFFFE0);                // cbnz w0, take
    kernel.word(0x88037C22);                // stxr w3, w2, [x1]
    kernel.word(0x35000000 | 0x7FFFD << 5 | 3); // cbnz w3, take
    kernel.done();
    kernel.word(0x889FFC3F); // stlr wzr, [x1]
    kernel.branch(take);
    return kernel;
}

// Sixteen instructions are written over the old ones, and called.
Kernel newCode()
{
    constexpr std::uint64_t place = 0xC000;
    constexpr std::uint32_t add = 0x91000000, ret = 0xD65F03C0; // add x0, x0, #0
    Kernel kernel;
    kernel.mov(25, add);
    kernel.mov(23, ret);
    kernel.mov(1, place);
    const std::uint64_t start = kernel.here();
    kernel.word(0x11000718); // add w24, w24, #1: another constant each time
    kernel.word(0x12002F18); // and w24, w24, #0xFFF
    kernel.word(0x2A182B36); // orr w22, w25, w24, lsl #10
    for (unsigned i = 0; i < 15; ++i)
        kernel.word(0xB9000000 | i << 10 | 1 << 5 | 22); // str w22, [x1, #4 * i]
    kernel.word(0xB9000000 | 15 << 10 | 1 << 5 | 23);
    kernel.word(0xD50B7B21); // dc cvau, x1
    kernel.dsb();
    kernel.word(0xD50B7521); // ic ivau, x1
    kernel.dsb();
    kernel.isb();
    kernel.word(0xD63F0020); // blr x1
    kernel.done();
    kernel.branch(start);
    return kernel;
}

template <class Program>
void run(benchmark::State &state, Program (*make)(), const host::Settings &settings = {})
{
    constexpr std::uint64_t instructions = 1'000'000;
    host::Machine machine("QOR_Sarnv8-A_MP", settings);
    make().loadInto(machine);
    machine.run(instructions);
    const auto operations = [&] {
        std::uint64_t count = 0;
        machine.read(counter, &count, sizeof count);
        return count;
    };
    const std::uint64_t before = operations();
    for ([[maybe_unused]] auto _ : state)
        machine.run(instructions);
    const auto done = static_cast<double>(operations() - before);
    state.counters["each"] = benchmark::Counter(done, benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
    state.counters["instructions"] = static_cast<double>(state.iterations() * instructions) / done;
}

} // namespace

BENCHMARK_CAPTURE(run, systemCall, systemCalls);
BENCHMARK_CAPTURE(run, processSwitch, processSwitches<2>);
BENCHMARK_CAPTURE(run, switchAmongTwenty, processSwitches<20>);
BENCHMARK_CAPTURE(run, switchAmongForty, processSwitches<40>);
BENCHMARK_CAPTURE(run, pageFaultAndUnmapping, pageFaults);
BENCHMARK_CAPTURE(run, timerInterrupt, timerInterrupts);
BENCHMARK_CAPTURE(run, sharedInterrupt, sharedInterrupts, {{"GICDISABLE", "0"}});
BENCHMARK_CAPTURE(run, lock, locks);
BENCHMARK_CAPTURE(run, newCode, newCode);
