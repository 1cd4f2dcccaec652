// How fast a core executes translated code, and translates it.

#include "Host/Machine.h"

#include <benchmark/benchmark.h>

#include <memory>
#include <vector>

using host::Machine;

namespace {

using Code = std::vector<std::uint32_t>;

// Guest programs as words. Each ends in a branch to its start, or to its loop.
const Code addLoop = {
    0x91000400, // add x0, x0, #1
    0x8b000021, // add x1, x1, x0
    0xd1000442, // sub x2, x2, #1
    0x17fffffd, // b 0
};
const Code loadStoreLoop = {
    0xd2a00021, // mov x1, #0x10000
    0xf9400020, // ldr x0, [x1]
    0x91000400, // add x0, x0, #1
    0xf9000020, // str x0, [x1]
    0x17fffffd, // b 4
};
const Code callLoop = {
    0x94000002, // bl 8
    0x17ffffff, // b 0
    0x91000400, // add x0, x0, #1
    0xd65f03c0, // ret
};
// 1 / 10 is inexact, so that the flag for inexact results is soon set, as in most programs.
const Code floatLoop = {
    0xd51e115f, // msr cptr_el3, xzr
    0xd5033fdf, // isb
    0x1e6e1001, // fmov d1, #1.0
    0x1e649002, // fmov d2, #10.0
    0x1e621823, // fdiv d3, d1, d2
    0x1e632820, // fadd d0, d1, d3
    0x1e630804, // fmul d4, d0, d3
    0x1f430c85, // fmadd d5, d4, d3, d3
    0x1e6020a0, // fcmp d5, d0
    0x17fffffc, // b 14
};

const Code vectorIntegerLoop = {
    0xd51e115f, // msr cptr_el3, xzr
    0xd5033fdf, // isb
    0x4ea18400, // add v0.4s, v0.4s, v1.4s
    0x4ea09c02, // mul v2.4s, v0.4s, v0.4s
    0x6e221c21, // eor v1.16b, v1.16b, v2.16b
    0x6f3d0422, // ushr v2.4s, v1.4s, #3
    0x17fffffc, // b 8
};
const Code vectorFloatLoop = {
    0xd51e115f, // msr cptr_el3, xzr
    0xd5033fdf, // isb
    0x4f03f601, // fmov v1.4s, #1.0
    0x4f01f482, // fmov v2.4s, #10.0
    0x6e22fc23, // fdiv v3.4s, v1.4s, v2.4s
    0x4e23d420, // fadd v0.4s, v1.4s, v3.4s
    0x6e23dc04, // fmul v4.4s, v0.4s, v3.4s
    0x4e23cc64, // fmla v4.4s, v3.4s, v3.4s
    0x17fffffc, // b 10
};
// The same loop, with FPCR set to round towards zero and to flush denormal numbers.
Code inOtherModes(Code loop)
{
    loop.insert(loop.begin() + 2, {0xd2a03800 /* mov x0, #0x1c00000 */, 0xd51b4400 /* msr fpcr, x0 */});
    return loop;
}
const Code copyLoop = {
    0xd51e115f, // msr cptr_el3, xzr
    0xd5033fdf, // isb
    0xd2a00021, // mov x1, #0x10000
    0xd2a00042, // mov x2, #0x20000
    0xad400420, // ldp q0, q1, [x1]
    0xad000440, // stp q0, q1, [x2]
    0x17fffffe, // b 10
};

// Vector instructions that the host can't execute by a single one: counts of bits, shifts by registers, products of fractions, and upper
// halves of sums.
const Code vectorRoutineLoop = {
    0xd51e115f, // msr cptr_el3, xzr
    0xd5033fdf, // isb
    0x6ea04805, // clz v5.4s, v0.4s
    0x6ea14406, // ushl v6.4s, v0.4s, v1.4s
    0x4e61b407, // sqdmulh v7.8h, v0.8h, v1.8h
    0x0e214008, // addhn v8.8b, v0.8h, v1.8h
    0x17fffffc, // b 8
};
// A loop of vector instructions. V0 and V1 have elements that are ordinary numbers in every format. V2 gets the results, and is set anew
// before each instruction.
Code onVectors(const Code &instructions, std::uint32_t control = 0)
{
    Code code = {
        0xd51e115f, // msr cptr_el3, xzr
        0xd5033fdf, // isb
        0xd2a00003 | control >> 16 << 5, // mov x3, #control
        0xd51b4403, // msr fpcr, x3
        0x5287c000, // mov w0, #0x3e00
        0x5287e801, // mov w1, #0x3f40
        0x4e020c00, // dup v0.8h, w0
        0x4e020c21, // dup v1.8h, w1
    };
    for (const std::uint32_t instruction : instructions)
        code.insert(code.end(), {0x4ea01c02 /* mov v2.16b, v0.16b */, instruction});
    code.push_back(0x18000000 - 2 * static_cast<std::uint32_t>(instructions.size())); // b to the first of them
    return code;
}
const Code ofHalves = {0x4e410c02, 0x6e413c02, 0x6ef9f802, 0x4e413402, 0x4ef9b802, 0x4e21ec02}; // fmla, fdiv, fsqrt, fmax, fcvtzs, fmlal
const Code ofProducts = {0x4e819402, 0x4e81a402, 0x6e41fc02, 0x6e41ec02, 0x6e81c402};            // sdot, smmla, bfdot, bfmmla, fcmla
const Code ofIntegers = {0x6ea04802, 0x6e605802, 0x4e614c02, 0x6e210402, 0x4ea10c02,             // clz, rbit, sqshl, uhadd, sqadd
                         0x0e214002, 0x2e303802, 0x0e21e002, 0x6ea1b402, 0x4e607802};            // addhn, uaddlv, pmull, sqrdmulh, sqabs
const Code ofNumbers = {0x4ea1d802, 0x6ea1d802, 0x4e21fc02, 0x4e21c802, 0x4f3fe402,              // frecpe, frsqrte, frecps, fcvtas, scvtf
                        0x5e21dc02, 0x6e30f802, 0x6e21ec02, 0x6e21e402};                         // fmulx, fmaxv, facge, fcmge
const Code ofScalars = {0x1e664002, 0x9e640002, 0x1e23c002, 0x1ee24002, 0x1e7e0002, 0x1ee12802}; // frinta, fcvtas, fcvt to and from h, fjcvtzs, fadd h
constexpr std::uint32_t flushToZero = 1u << 24;
const Code structureLoop = {
    0xd51e115f, // msr cptr_el3, xzr
    0xd5033fdf, // isb
    0xd2a00021, // mov x1, #0x10000
    0x4c400020, // ld4 {v0.16b - v3.16b}, [x1]
    0x4c000020, // st4 {v0.16b - v3.16b}, [x1]
    0x4c408020, // ld2 {v0.16b, v1.16b}, [x1]
    0x4e013002, // tbx v2.16b, {v0.16b, v1.16b}, v1.16b
    0x17fffffc, // b c
};
const Code checksumLoop = {
    0x9ac15c00, // crc32cx w0, w0, x1
    0x9ac14c42, // crc32x w2, w2, x1
    0x17fffffe, // b 0
};
const Code systemRegisterLoop = {
    0xd53bd040, // mrs x0, tpidr_el0
    0xd5384101, // mrs x1, sp_el0
    0xd5384242, // mrs x2, currentel
    0x17fffffd, // b 0
};
const Code barrierLoop = {
    0xd5033bbf, // dmb ish
    0xd5033f9f, // dsb sy
    0x17fffffe, // b 0
};
const Code signedReturnLoop = {
    0xd53e1000, // mrs x0, sctlr_el3
    0xb2610000, // orr x0, x0, #0x80000000
    0xd51e1000, // msr sctlr_el3, x0
    0xd5033fdf, // isb
    0xd503233f, // paciasp
    0xd50323bf, // autiasp
    0x17fffffe, // b 10
};

// --- In A32 and T32

const host::Settings version8_6 = {{"has_qor_v8-6", "1"}};
const host::Settings aarch32 = {{"cpu0.CONFIG64", "0"}};
const Code addLoop32 = {
    0xE2800001, // add r0, r0, #1
    0xE0811000, // add r1, r1, r0
    0xE2522001, // subs r2, r2, #1
    0x10211003, // eorne r1, r1, r3
    0xEAFFFFFA, // b 0
};
const Code loadStoreLoop32 = {
    0xE3A01801, // mov r1, #0x10000
    0xE5910000, // ldr r0, [r1]
    0xE2800001, // add r0, r0, #1
    0xE5810000, // str r0, [r1]
    0xEAFFFFFB, // b 4
};
const Code callLoop32 = {
    0xE3A0D802, // mov sp, #0x20000
    0xEB000000, // bl c
    0xEAFFFFFD, // b 4
    0xE92D40F0, // push {r4-r7, lr}
    0xE2800001, // add r0, r0, #1
    0xE8BD80F0, // pop {r4-r7, pc}
};
const Code exchangeLoop32 = {
    0xFA000000, // blx 8
    0xEAFFFFFD, // b 0
    0xBF004770, // in T32: bx lr; nop
};
// The results are exact, so that no instruction has to set a flag.
const Code vectorFloatLoop32 = {
    0xEE110F50, // mrc p15, 0, r0, c1, c0, 2
    0xE380060F, // orr r0, r0, #0xF00000
    0xEE010F50, // mcr p15, 0, r0, c1, c0, 2
    0xF57FF06F, // isb
    0xE3A00101, // mov r0, #0x40000000
    0xEEE80A10, // vmsr fpexc, r0
    0xF200AD42, // vadd.f32 q5, q0, q1
    0xF300CD52, // vmul.f32 q6, q0, q1
    0xEEB40B41, // vcmp.f64 d0, d1
    0xEEF1FA10, // vmrs apsr_nzcv, fpscr
    0xEAFFFFFA, // b 18
};
// For a core of the R profile: the loop lies on a page of which a memory region covers 32 bytes.
const Code dividedPageLoop = {
    0xE3A00C02, // mov r0, #0x200
    0xEE060F11, // mcr p15, 0, r0, c6, c1, 0
    0xE3A00C03, // mov r0, #0x300
    0xE380000B, // orr r0, r0, #0xB
    0xEE060F91, // mcr p15, 0, r0, c6, c1, 4
    0xE3A00009, // mov r0, #9
    0xEE060F51, // mcr p15, 0, r0, c6, c1, 2
    0xEE110F10, // mrc p15, 0, r0, c1, c0, 0
    0xE3800001, // orr r0, r0, #1
    0xE3800802, // orr r0, r0, #0x20000
    0xEE010F10, // mcr p15, 0, r0, c1, c0, 0
    0xF57FF06F, // isb
    0xE2800001, // add r0, r0, #1
    0xE0811000, // add r1, r1, r0
    0xEAFFFFFC, // b 30
};
// On the same core, a memory region moves to the page that the loop reads, and away from it.
const Code regionChangeLoop = {
    0xE3A03801, // mov r3, #0x10000
    0xE3A04A11, // mov r4, #0x11000
    0xE3A00C03, // mov r0, #0x300
    0xE380000B, // orr r0, r0, #0xB
    0xEE060F91, // mcr p15, 0, r0, c6, c1, 4
    0xE3A00009, // mov r0, #9
    0xEE060F51, // mcr p15, 0, r0, c6, c1, 2
    0xEE110F10, // mrc p15, 0, r0, c1, c0, 0
    0xE3800001, // orr r0, r0, #1
    0xE3800802, // orr r0, r0, #0x20000
    0xEE010F10, // mcr p15, 0, r0, c1, c0, 0
    0xEE063F11, // mcr p15, 0, r3, c6, c1, 0
    0xF57FF06F, // isb
    0xE5930000, // ldr r0, [r3]
    0xEE064F11, // mcr p15, 0, r4, c6, c1, 0
    0xF57FF06F, // isb
    0xE5930000, // ldr r0, [r3]
    0xEAFFFFF8, // b 2c
};
// An instruction that crosses the boundary of two pages of translated code.
const Code pageEndLoop = [] {
    Code code(0x101);
    code[0] = 0xFA0000FD;     // blx 3fc
    code[0xFF] = 0xF8D13001;  // adds r0, #1; ldr.w r2, [r1]
    code[0x100] = 0xE7FB2000; // b 3fc
    return code;
}();

void runLoop(benchmark::State &state, const Code &code, const host::Settings &settings = {}, const char *model = "QOR_Sarnv8-A_MP")
{
    constexpr std::uint64_t instructions = 10'000'000;
    Machine machine(model, settings);
    machine.write(0, code.data(), code.size() * 4);
    machine.run(instructions);
    for ([[maybe_unused]] auto _ : state)
        machine.run(instructions);
    state.SetItemsProcessed(static_cast<std::int64_t>(state.iterations() * instructions));
}

// Measures translation: the guest runs through blocks of four instructions, each once. An item is a block.
void translate(benchmark::State &state)
{
    constexpr std::uint32_t blocks = 20'000, size = 4;
    Code code;
    for (std::uint32_t i = 0; i < blocks; ++i)
        code.insert(code.end(), {0x91000400, 0x8b000021, 0xf100043f /* cmp x1, #1 */, 0x54000021 /* b.ne .+4 */});
    for ([[maybe_unused]] auto _ : state) {
        state.PauseTiming();
        auto machine = std::make_unique<Machine>("QOR_Sarnv8-A_MP", host::Settings{});
        machine->write(0, code.data(), code.size() * 4);
        state.ResumeTiming();
        machine->run(blocks * size);
        state.PauseTiming();
        machine.reset();
        state.ResumeTiming();
    }
    state.SetItemsProcessed(static_cast<std::int64_t>(state.iterations() * blocks));
}

} // namespace

BENCHMARK_CAPTURE(runLoop, add, addLoop);
BENCHMARK_CAPTURE(runLoop, loadStore, loadStoreLoop);
BENCHMARK_CAPTURE(runLoop, call, callLoop);
BENCHMARK_CAPTURE(runLoop, floatingPoint, floatLoop);
BENCHMARK_CAPTURE(runLoop, vectorInteger, vectorIntegerLoop);
BENCHMARK_CAPTURE(runLoop, vectorFloat, vectorFloatLoop);
BENCHMARK_CAPTURE(runLoop, floatingPointInOtherModes, inOtherModes(floatLoop));
BENCHMARK_CAPTURE(runLoop, vectorFloatInOtherModes, inOtherModes(vectorFloatLoop));
BENCHMARK_CAPTURE(runLoop, copy, copyLoop);
BENCHMARK_CAPTURE(runLoop, vectorRoutine, vectorRoutineLoop);
BENCHMARK_CAPTURE(runLoop, halves, onVectors(ofHalves), version8_6);
BENCHMARK_CAPTURE(runLoop, products, onVectors(ofProducts), version8_6);
BENCHMARK_CAPTURE(runLoop, integers, onVectors(ofIntegers));
BENCHMARK_CAPTURE(runLoop, numbers, onVectors(ofNumbers));
BENCHMARK_CAPTURE(runLoop, numbersFlushed, onVectors(ofNumbers, flushToZero));
BENCHMARK_CAPTURE(runLoop, scalars, onVectors(ofScalars), version8_6);
BENCHMARK_CAPTURE(runLoop, structures, structureLoop);
BENCHMARK_CAPTURE(runLoop, checksum, checksumLoop, version8_6);
BENCHMARK_CAPTURE(runLoop, systemRegister, systemRegisterLoop);
BENCHMARK_CAPTURE(runLoop, barrier, barrierLoop);
BENCHMARK_CAPTURE(runLoop, signedReturn, signedReturnLoop, {{"has_qor_v8-3", "1"}});
BENCHMARK_CAPTURE(runLoop, add32, addLoop32, aarch32);
BENCHMARK_CAPTURE(runLoop, loadStore32, loadStoreLoop32, aarch32);
BENCHMARK_CAPTURE(runLoop, call32, callLoop32, aarch32);
BENCHMARK_CAPTURE(runLoop, pageEnd, pageEndLoop, aarch32);
BENCHMARK_CAPTURE(runLoop, exchange32, exchangeLoop32, aarch32);
BENCHMARK_CAPTURE(runLoop, vectorFloat32, vectorFloatLoop32, aarch32);
BENCHMARK_CAPTURE(runLoop, dividedPage, dividedPageLoop, {}, "QOR_Pravo-Lefto");
BENCHMARK_CAPTURE(runLoop, regionChange, regionChangeLoop, {}, "QOR_Pravo-Lefto");
BENCHMARK(translate);
