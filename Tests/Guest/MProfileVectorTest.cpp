// Tests programs with the vector instructions of the M profile, also when exceptions interrupt them.

#include "Core/Component/Core.h"
#include "Guest/MProfileProgram.h"
#include "Host/TraceListener.h"
#include "Translator/OvalinInstructions.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <map>
#include <random>
#include <set>
#include <string>
#include <vector>

namespace {

constexpr const char *model = "QOR_Pravo-Plovo";
constexpr std::uint32_t coprocessorAccess = MProfileProgram::systemControl + 0xD88, source = 0x9000, other = 0x9400, target = 0x9800;

class VectorProgram : public MProfileProgram {
public:
    VectorProgram() { write(coprocessorAccess, 0xF << 20); }

    void word(std::uint32_t instruction) { code({static_cast<std::uint16_t>(instruction >> 16), static_cast<std::uint16_t>(instruction)}); }
    // Loads and stores of 16 bytes at a register
    void loadVector(unsigned q, unsigned rn) { word(0xED901F00 | rn << 16 | q << 13); }
    void storeVector(unsigned q, unsigned rn) { word(0xED801F00 | rn << 16 | q << 13); }
    // LETP, back to the begin of a loop; the distance lies in WLSTP in the same way
    void endLoop(std::uint32_t begin) { word(0xF01FC001 | distance(here() + 4 - begin)); }
    // Ends the program in a handler, with R4 if the handler would return to this address.
    void exitIfReturningTo(std::uint32_t address)
    {
        code({0x9806}); // ldr r0, [sp, #24]
        mov(1, address);
        code({0x1A40, 0x1900}); // subs r0, r0, r1; adds r0, r0, r4
        exit(0);
    }
    static std::uint32_t distance(std::uint32_t bytes) { return (bytes >> 2 & 0x3FF) << 1 | (bytes >> 1 & 1) << 11; }
};

} // namespace

TEST(MProfileVectors, ToolsSeeEachBeat)
{
    VectorProgram program;
    program.word(0xEF200842); // vadd.i32 q0, q0, q1
    program.mov(0, 7);
    program.exit(0);
    host::Machine machine(model, {});
    program.loadInto(machine);
    std::vector<std::uint64_t> beats;
    const host::TraceListener listener(*machine.getCore().getTraceRegistry().FindTraceSource("VECTOR_BEAT"),
                                       [&](const host::TraceEvent &event) { beats.push_back(event.number("BEAT") << 4 | event.number("ELEMENTS")); });
    EXPECT_EQ(MProfileProgram::outcome(machine.run(1000)), "7");
    EXPECT_EQ(beats, (std::vector<std::uint64_t>{0x0F, 0x1F, 0x2F, 0x3F}));
}

// An instruction counts once, even if the core's turn ends between its beats.
TEST(MProfileVectors, CountOnceHoweverLongTurnsAre)
{
    VectorProgram program;
    for (unsigned i = 0; i < 10; ++i)
        program.word(0xEF200842); // vadd.i32 q0, q0, q1
    program.mov(0, 7);
    program.exit(0);
    std::uint64_t counts[2];
    for (const bool isShort : {false, true}) {
        host::Machine machine(model, {});
        if (isShort)
            machine.setSliceLength(1);
        program.loadInto(machine);
        EXPECT_EQ(MProfileProgram::outcome(machine.run(1000)), "7");
        counts[isShort] = machine.instructionCount();
    }
    EXPECT_EQ(counts[0], counts[1]);
}

TEST(MProfileVectors, ToolsSeeWhichRegistersChangeAndWhereHandlersReturn)
{
    VectorProgram program;
    program.handler(11, 0x600, [&] { program.code({0x4770}); }); // SVCall: bx lr
    program.mov(0, 3);
    program.mov(1, 0);
    const std::uint32_t begin = program.here();
    program.word(0xEEA00B10); // vdup.32 q0, r0
    program.word(0xEEF98F00); // vaddv.u32 r8, q0
    program.word(0xEE104B10); // vmov.32 r4, q0[0]
    program.word(0xEA50014F); // lsll r0, r1, #1
    program.code({0xDF00}); // svc #0
    const std::uint32_t behindCall = program.here();
    program.exit(0);
    host::Machine machine(model, {{"MVE", "2"}});
    program.loadInto(machine);
    kq::ComponentTrace &registry = machine.getCore().getTraceRegistry();
    std::map<std::uint64_t, std::string> changes; // by the address of the instruction
    std::uint64_t pc = 0, target = 0, returnTarget = 0;
    const host::TraceListener instructions(*registry.FindTraceSource("VALDO_INST"), [&](const host::TraceEvent &event) { pc = event.number("PC"); }),
        registers(*registry.FindTraceSource("VALDO_REG"), [&](const host::TraceEvent &event) { changes[pc] += event.text("NAME") + "=" + std::to_string(event.number("VALUE")) + " "; }),
        branches(*registry.FindTraceSource("VALDO_BR"), [&](const host::TraceEvent &event) { target = event.number("TARGET_PC"); }),
        exceptions(*registry.FindTraceSource("VALDO_STEP"), [&](const host::TraceEvent &) { returnTarget = pc == 0x600 ? target : returnTarget; });
    machine.run(1000);
    constexpr const char *expected[] = {"FPSCR=262144 CONTROL_S=12 CONTROL_NS=4 Q0<63:0>=12884901891 Q0<127:64>=12884901891 ", "R8=12 ", "R4=3 ", "R0=6 R1=0 "};
    for (unsigned i = 0; i < std::size(expected); ++i)
        EXPECT_EQ(changes[begin + 4 * i], expected[i]) << i;
    EXPECT_EQ(returnTarget, behindCall);
}

// Trace tools see the accesses of vector registers like those of other registers.
TEST(MProfileVectors, ToolsSeeMemoryAccesses)
{
    const struct {
        const char *instruction;
        std::uint32_t word;
        bool isStore;
    } cases[] = {
        {"vldrw.u32 q1, [r4]", 0xED943F00, false},    {"vstrw.32 q1, [r4]", 0xED843F00, true},    {"vldrw.u32 q1, [r4, q0]", 0xFC942F40, false},
        {"vstrw.32 q1, [r4, q0]", 0xEC842F40, true},  {"vld20.32 {q0, q1}, [r4]", 0xFC941F00, false}, {"vst20.32 {q0, q1}, [r4]", 0xFC841F00, true},
        {"vldr vpr, [r4]", 0xEDD48F80, false},        {"vstr vpr, [r4]", 0xEDC48F80, true},
    };
    for (const auto &[instruction, word, isStore] : cases) {
        VectorProgram program;
        program.mov(4, source);
        program.word(word);
        program.mov(0, 7);
        program.exit(0);
        host::Machine machine(model, {});
        program.loadInto(machine);
        std::set<std::uint64_t> addresses;
        const host::TraceListener accesses(*machine.getCore().getTraceRegistry().FindTraceSource(isStore ? "CORE_STORES" : "CORE_LOADS"),
                                           [&](const host::TraceEvent &event) { addresses.insert(event.number("VADDR")); });
        ASSERT_EQ(MProfileProgram::outcome(machine.run(1000)), "7");
        EXPECT_TRUE(addresses.contains(source)) << instruction;
    }
}

TEST(MProfileVectors, ToolsSeeWhatDecidesWhichBytesCount)
{
    constexpr std::uint32_t chosen = 0xA5C3, tailOfWords = 2 << 16, noTail = 4 << 16;
    VectorProgram program;
    program.mov(3, 4);
    program.mov(5, chosen);
    program.mov(0, noTail);
    program.word(0xEEE10A10); // vmsr fpscr, r0
    program.word(0xEEEC5A10); // vmsr vpr, r5
    program.word(0xF023E001); // dlstp.32 lr, r3
    program.word(0xF00FE001); // lctp
    program.exit(3);
    host::Machine machine(model, {});
    program.loadInto(machine);
    std::vector<std::uint64_t> sizes, predicates;
    kq::ComponentTrace &registry = machine.getCore().getTraceRegistry();
    const host::TraceListener steps(*registry.FindTraceSource("VALDO_REG"), [&](const host::TraceEvent &event) {
        if (event.text("NAME") == "FPSCR")
            sizes.push_back(event.number("VALUE"));
    });
    const host::TraceListener updates(*registry.FindTraceSource("SYSREG_UPDATE32"), [&](const host::TraceEvent &event) {
        if (event.number("REG") == 0xF0000010)
            predicates.push_back(event.number("VALUE"));
    });
    EXPECT_EQ(MProfileProgram::outcome(machine.run(1000)), "4");
    EXPECT_EQ(sizes, (std::vector<std::uint64_t>{noTail, tailOfWords, noTail}));
    EXPECT_EQ(predicates, std::vector<std::uint64_t>{chosen});
}

TEST(MProfileVectors, ToolsSeeUnpredictableCases)
{
    for (const char *const choice : {"UNDEF", "OK"}) {
        VectorProgram program;
        program.handler(3, 0x600, [&] { program.exit(0); }); // HardFault
        program.mov(0, 7);
        program.code({0x2300, 0xBF08}); // movs r3, #0; it eq
        const std::uint32_t address = program.here();
        program.word(0xEF020844); // vadd.i8 q0, q1, q2
        program.exit(0);
        host::Machine machine(model, {{"mve_unpred_config_json", std::string("[[\"") + choice + "\",\"VADD_T1\"]]"}});
        program.loadInto(machine);
        std::vector<std::uint64_t> places;
        const host::TraceListener listener(*machine.getCore().getTraceRegistry().FindTraceSource("VECTOR_UNPREDICTABLE"),
                                           [&](const host::TraceEvent &event) { places.push_back(event.number("PC")); });
        EXPECT_EQ(MProfileProgram::outcome(machine.run(1000)), "7");
        EXPECT_EQ(places, std::vector<std::uint64_t>{address}) << choice;
    }
}

TEST(MProfileVectors, StopBehindWatchedWords)
{
    constexpr std::uint32_t monitorControl = MProfileProgram::systemControl + 0xDFC, monitorAndTrace = 1 << 16 | 1 << 24;
    constexpr std::uint32_t comparator = 0xE0001030, anyAccessOfAWord = 0x814;
    constexpr unsigned debugMonitor = 12;
    const struct {
        const char *instruction;
        std::uint32_t word;
    } cases[] = {
        {"vldrw.u32 q1, [r5]", 0xED953F00}, {"vstrw.32 q1, [r5]", 0xED853F00}, {"vldrw.u32 q1, [r5, q0]", 0xFC952F40},
        {"vstrw.32 q1, [r5, q0]", 0xEC852F40}, {"vld20.32 {q0, q1}, [r5]", 0xFC951F00}, {"vst20.32 {q0, q1}, [r5]", 0xFC851F00},
    };
    for (const auto &[instruction, word] : cases) {
        VectorProgram program;
        program.write(monitorControl, monitorAndTrace);
        program.write(comparator, source);
        program.write(comparator + 8, anyAccessOfAWord);
        program.mov(4, 0);
        program.mov(5, source);
        program.word(word);
        program.handler(debugMonitor, 0x600, [&, next = program.here()] { program.exitIfReturningTo(next); });
        program.code({0x3401, 0x3401}); // adds r4, #1, twice
        program.exit(4);
        for (const std::uint64_t turn : {10'000, 1}) {
            host::Machine machine(model, {});
            machine.setSliceLength(turn);
            program.loadInto(machine);
            EXPECT_EQ(MProfileProgram::outcome(machine.run(1000)), "0") << instruction << ", in turns of " << turn;
        }
    }
}

TEST(MProfileVectors, AddsArraysOfAnyLength)
{
    constexpr std::size_t space = 40 * 8;
    for (unsigned sizeOfLoop = 0; sizeOfLoop < 4; ++sizeOfLoop) {
        const unsigned size = std::min(sizeOfLoop, 2u); // no instruction calculates with elements of more than a word
        for (unsigned length = 0; length <= 40; ++length) {
            VectorProgram program;
            const unsigned bytes = length << sizeOfLoop;
            for (unsigned i = 0; i < space; i += 4) {
                program.data(source + i, 0x01020304 * (i + 1));
                program.data(other + i, 0x10203040 + i);
                program.data(target + i, 0x55555555);
            }
            program.mov(0, source);
            program.mov(1, other);
            program.mov(2, target);
            program.mov(3, length);
            if (length % 2) // the core then remembers the loop after its first turn
                program.write(MProfileProgram::systemControl + 0xD14, 1 << 19 | 1 << 9);
            if (length % 3) // exceptions then don't save floating-point registers, and CONTROL.FPCA stays 0
                program.write(MProfileProgram::systemControl + 0xF34, 0);
            constexpr std::uint32_t instructionsInLoop = 5;
            program.word(0xF003C001 | sizeOfLoop << 20 | VectorProgram::distance(instructionsInLoop * 4)); // wlstp lr, r3
            const std::uint32_t loop = program.here();
            const std::uint32_t element = size << 7 | 16 >> size;
            program.word(0xECB01E00 | element | 0 << 13); // vldr q0, [r0], #16
            program.word(0xECB11E00 | element | 1 << 13); // vldr q1, [r1], #16
            program.word(0xEF000842 | size << 20 | 2 << 13); // vadd q2, q0, q1
            program.word(0xECA21E00 | element | 2 << 13); // vstr q2, [r2], #16
            program.endLoop(loop);
            program.mov(0, 7);
            program.exit(0);

            host::Machine machine(model, {});
            program.loadInto(machine);
            ASSERT_EQ(MProfileProgram::outcome(machine.run(100'000)), "7") << sizeOfLoop << " " << length;
            std::array<std::uint8_t, space> a, b, result;
            machine.read(source, a.data(), a.size());
            machine.read(other, b.data(), b.size());
            machine.read(target, result.data(), result.size());
            for (unsigned i = 0; i < result.size(); i += 1u << size) {
                std::uint32_t x = 0, y = 0, sum = 0;
                std::memcpy(&x, &a[i], 1u << size);
                std::memcpy(&y, &b[i], 1u << size);
                std::memcpy(&sum, &result[i], 1u << size);
                const std::uint32_t mask = size == 2 ? ~0u : (1u << (8 << size)) - 1;
                ASSERT_EQ(sum, i < bytes ? (x + y) & mask : 0x55555555 & mask) << sizeOfLoop << " " << length << " " << i;
            }
        }
    }
}

namespace {

using Words = std::array<std::uint32_t, 4>;

// What an instruction finds, and what it leaves: Q0 to Q2, R0 to R3, and the status.
struct Registers {
    Words n{}, m{}, d{}, general{};
    std::uint32_t chosen = 0, status = 0; // VPR and FPSCR
};

Registers execute(const std::vector<std::uint32_t> &instructions, const Registers &before, const host::Settings &settings = {{"MVE", "2"}},
                  std::uint64_t sliceLength = 10'000)
{
    constexpr std::uint32_t registersAt = 0x9000;
    VectorProgram program;
    std::uint32_t place = registersAt;
    for (const Words &words : {before.n, before.m, before.d, before.general})
        for (const std::uint32_t word : words)
            program.data(std::exchange(place, place + 4), word);
    for (unsigned q = 0; q < 3; ++q) {
        program.mov(4, registersAt + q * 16);
        program.loadVector(q, 4);
    }
    program.mov(5, before.chosen);
    program.word(0xEEEC5A10); // vmsr vpr, r5
    program.mov(5, before.status | 4 << 16);
    program.word(0xEEE15A10); // vmsr fpscr, r5
    program.mov(4, registersAt + 48);
    program.word(0xE894000F); // ldm r4, {r0-r3}
    for (const std::uint32_t instruction : instructions)
        program.word(instruction);
    program.mov(4, registersAt + 48);
    program.word(0xE884000F); // stm r4, {r0-r3}
    program.word(0xEEFC5A10); // vmrs r5, vpr
    program.word(0xEEF16A10); // vmrs r6, fpscr
    program.word(0xE9C45604); // strd r5, r6, [r4, #16]
    program.mov(5, 0);
    program.word(0xEEEC5A10);
    for (unsigned q = 0; q < 3; ++q) {
        program.mov(4, registersAt + q * 16);
        program.storeVector(q, 4);
    }
    program.mov(0, 7);
    program.exit(0);

    host::Machine machine(model, settings);
    machine.setSliceLength(sliceLength);
    program.loadInto(machine);
    EXPECT_EQ(MProfileProgram::outcome(machine.run(10'000)), "7");
    Registers after;
    machine.read(registersAt, &after, sizeof after);
    return after;
}

constexpr std::uint32_t saturated = 1 << 27;
constexpr Words all(std::uint32_t word)
{
    return {word, word, word, word};
}

} // namespace

// The operands are Q0 and Q1, or one of them and R2. The result is in Q2.
TEST(MProfileVectors, CalculateWithIntegers)
{
    const struct {
        const char *name;
        std::uint32_t instruction;
        Words n, m;
        std::uint32_t general;
        Words result;
        bool saturates = false;
        Words d = {};
    } cases[] = {
        {"vhadd.s8", 0xEF004042, all(0xFF80FFFE), all(0xFE80FF00), 0, all(0xFE80FFFF)},
        {"vhadd.u8", 0xFF004042, all(0xFF80FFFE), all(0xFF80FF00), 0, all(0xFF80FF7F)},
        {"vhsub.u8", 0xFF004242, all(0), all(0xFFFFFFFF), 0, all(0x80808080)},
        {"vrhadd.s8", 0xEF004142, all(0x80FFFE80), all(0x8000FF80), 0, all(0x8000FF80)},
        {"vrhadd.u32", 0xFF204142, all(0xFFFFFFFF), all(1), 0, all(0x80000000)},
        {"vabd.s8", 0xEF004742, all(0x7F80007F), all(0x807F0000), 0, all(0xFFFF007F)},
        {"vmax.s16", 0xEF104642, all(0x80007FFF), all(0x00018000), 0, all(0x00017FFF)},
        {"vmin.u16", 0xFF104652, all(0x80007FFF), all(0x00018000), 0, all(0x00017FFF)},
        {"vqadd.s16", 0xEF104052, all(0x7FFF8000), all(0x0001FFFF), 0, all(0x7FFF8000), true},
        {"vqadd.u8 with r2", 0xFE004F62, all(0x01FF7F80), {}, 0x81, all(0x82FFFFFF), true},
        {"vqsub.u32", 0xFF204252, all(1), all(2), 0, all(0), true},
        {"vabs.s8", 0xFFB14342, {}, all(0x80FF7F01), 0, all(0x80017F01)},
        {"vqabs.s8", 0xFFB04742, {}, all(0x80FF7F01), 0, all(0x7F017F01), true},
        {"vqneg.s16", 0xFFB447C2, {}, all(0x80000001), 0, all(0x7FFFFFFF), true},
        {"vclz.i16", 0xFFB444C2, {}, all(0x00000100), 0, all(0x00100007)},
        {"vcls.s8", 0xFFB04442, {}, all(0x00FF0180), 0, all(0x07070600)},
        {"vmaxa.s8", 0xEE334E83, {}, all(0x80800102), 0, all(0x8080FF10), false, all(0x1000FF10)},
        {"vcadd.i16 by 90", 0xFE104F02, all(0x00050005), all(0x00010002), 0, all(0x00070004)},
        {"vcadd.i32 by 270", 0xFE205F02, {5, 5, 5, 5}, {1, 2, 1, 2}, 0, {7, 4, 7, 4}},
        {"vhcadd.s8 by 90", 0xEE004F02, all(0x80808080), all(0x7F7F7F7F), 0, all(0xFF80FF80)},
        {"vbrsr.8", 0xFE015E62, all(0x01020380), {}, 3, all(0x04020600)},
        {"vrev64.8", 0xFFB04042, {}, {0x04030201, 0x08070605, 3, 4}, 0, {0x05060708, 0x01020304, 0x04000000, 0x03000000}},
        {"vrev32.16", 0xFFB440C2, {}, all(0x11112222), 0, all(0x22221111)},
        {"vmul.i16", 0xEF104952, all(0x80000003), all(0x80000005), 0, all(0x0000000F)},
        {"vmulh.s8", 0xEE014E03, all(0xFF01FF80), all(0xFF808080), 0, all(0x00FF0040)},
        {"vrmulh.u32", 0xFE215E03, all(0xFFFFFFFF), all(0xFFFFFFFF), 0, all(0xFFFFFFFE)},
        {"vmullt.s32", 0xEE215E02, {0, 0xFFFFFFFF, 0, 3}, {0, 2, 0, 5}, 0, {0xFFFFFFFE, 0xFFFFFFFF, 15, 0}},
        {"vmullb.u8", 0xFE014E02, all(0xAAFFBBFF), all(0xCCFFDD02), 0, all(0xFE0101FE)},
        {"vmullb.p16", 0xFE314E02, all(0xFFFF), all(0xFFFF), 0, all(0x55555555)},
        {"vqdmullb.s16", 0xEE304F03, all(0x8000), all(0x8000), 0, all(0x7FFFFFFF), true},
        {"vqdmullb.s32", 0xFE304F03, {0x80000000, 0, 3, 0}, {0x80000000, 0, 4, 0}, 0, {0xFFFFFFFF, 0x7FFFFFFF, 24, 0}, true},
        {"vqdmulh.s16", 0xEF104B42, all(0x80008000), all(0x80007FFF), 0, all(0x7FFF8001), true},
        {"vqrdmulh.s16", 0xFF104B42, all(0x40000080), all(0x40000080), 0, all(0x20000001)},
        {"vqdmulh.s8 with r2", 0xEE014E62, all(0xFF0440C0), {}, 0x7701, all(0xFF0000FF)},
        {"vmla.i32", 0xEE214E42, all(0x80000001), {}, 2, all(3), false, all(1)},
        {"vmlas.i16", 0xEE115E42, all(0x00030002), {}, 7, all(0x0013000D), false, all(0x00040003)},
        {"vqdmlah.s16", 0xEE104E62, all(0x80008000), {}, 0x8000, all(0x7FFF7FFF), true, all(0x7FFF7FFF)},
        {"vqrdmlah.s8", 0xEE004E42, all(0x08080808), {}, 8, all(0x01010101)},
        {"vqdmladh.s8", 0xEE004E02, all(0x80808080), all(0x80808080), 0, all(0x557F557F), true, all(0x55555555)},
        {"vqdmladh.s32", 0xEE204E02, all(0x80000000), all(0x80000000), 0, {0x7FFFFFFF, 5, 0x7FFFFFFF, 5}, true, all(5)},
        {"vqdmlsdhx.s16", 0xFE105E02, all(0x40002000), all(0x20004000), 0, all(0x18000009), false, all(9)},
        {"vshl.s8 by vector", 0xEF004442, all(0xFF0108FF), all(0x80014081), 0, all(0xC00200C0)},
        {"vrshl.s8", 0xEF004542, all(0xFFFFF8FF), all(0x03FD7F01), 0, all(0x02FF0001)},
        {"vqrshl.u32", 0xFF204552, {1, 0xFFFFFFFF, 32, 0xFFFFFFE0}, {0x80000000, 3, 1, 0xFFFFFFFF}, 0, {0xFFFFFFFF, 2, 0xFFFFFFFF, 1}, true},
        {"vshr.s16 by 16", 0xEF904052, {}, all(0x80007FFF), 0, all(0xFFFF0000)},
        {"vrshr.u32 by 32", 0xFFA04252, {}, all(0xFFFFFFFF), 0, all(1)},
        {"vsli.8 by 4", 0xFF8C4552, {}, all(0xCDCDCDCD), 0, all(0xDBDBDBDB), false, all(0xABABABAB)},
        {"vsri.8 by 4", 0xFF8C4452, {}, all(0xCDCDCDCD), 0, all(0xACACACAC), false, all(0xABABABAB)},
        {"vqshlu.s8 by 1", 0xFF894652, {}, all(0x80FF7F01), 0, all(0x0000FE02), true},
        {"vshrnb.i16 by 8", 0xEE884FC3, {}, all(0xABCD1234), 0, all(0x55AB5512), false, all(0x55555555)},
        {"vrshrnt.i32 by 16", 0xFE905FC3, {}, all(0x12348000), 0, all(0x12355555), false, all(0x55555555)},
        {"vqshrunb.s16 by 1", 0xEE8F4FC2, {}, all(0xFFFF0400), 0, all(0x550055FF), true, all(0x55555555)},
        {"vqmovnt.s32", 0xEE375E03, {}, all(0x12345678), 0, all(0x7FFF5555), true, all(0x55555555)},
        {"vmovlt.s8", 0xEEA85F42, {}, all(0x7F228011), 0, all(0x007FFF80)},
        {"vshllb.u8 by 8", 0xFE314E03, {}, all(0x7F228011), 0, all(0x22001100)},
        {"vmov.i64", 0xFF804E71, {}, {}, 0, {0xFF, 0xFF000000, 0xFF, 0xFF000000}},
        {"vmvn.i32", 0xFF82407B, {}, {}, 0, all(0xFFFFFF54)},
        {"vdup.16", 0xEEA42B30, {}, {}, 0x12345678, all(0x56785678)},
    };
    for (const auto &test : cases) {
        const Registers after = execute({test.instruction}, {.n = test.n, .m = test.m, .d = test.d, .general = {0, 0, test.general, 0}});
        EXPECT_EQ(after.d, test.result) << test.name;
        EXPECT_EQ((after.status & saturated) != 0, test.saturates) << test.name;
    }
}

// Vector instructions ignore the usual modes: they return the default NaN, and take denormal numbers for zero. Operands and results are as
// above.
TEST(MProfileVectors, CalculateWithFloatingPoint)
{
    constexpr std::uint32_t one = 0x3F800000, two = 0x40000000, three = 0x40400000, half = 0x3F000000, nan = 0x7FC00000, signalling = 0x7F800001;
    constexpr std::uint32_t minus = 0x80000000, invalid = 1, denormal = 0x80, inexact = 0x10;
    const struct {
        const char *name;
        std::uint32_t instruction;
        Words n, m;
        std::uint32_t general;
        Words result;
        std::uint32_t raised = 0;
        Words d = {};
    } cases[] = {
        {"vadd.f32", 0xEF004D42, {one, 1, signalling, 0}, {two, 0, 0, minus}, 0, {three, 0, nan, 0}, invalid | denormal},
        {"vadd.f32 with r2", 0xEE304F42, all(one), {}, two, all(three)},
        {"vsub.f16", 0xEF304D42, all(0x3C004000), all(0x40003C00), 0, all(0xBC003C00)},
        {"vmul.f16", 0xFF104D52, all(0x40004200), all(0x3C004000), 0, all(0x40004600)},
        {"vabd.f32", 0xFF204D42, all(one), all(three), 0, all(two)},
        {"vfma.f32", 0xEF004C52, all(two), all(three), 0, all(0x40E00000), 0, all(one)},
        {"vfms.f32", 0xEF204C52, all(two), all(three), 0, all(0xC0A00000), 0, all(one)},
        {"vfmas.f32", 0xEE315E42, all(two), {}, one, all(0x40E00000), 0, all(three)},
        {"vmaxnm.f32", 0xFF004F52, {one, nan, nan, minus}, {two, one, nan, 0}, 0, {two, one, nan, 0}},
        {"vminnma.f32", 0xEE3F5E83, {}, {0xC0400000, one, 0, 0}, 0, {two, one, 0, 0}, 0, {0xC0000000, two, 0, one}},
        {"vabs.f32", 0xFFB94742, {}, {0xBF800000, signalling | minus, 0, 0}, 0, {one, signalling, 0, 0}},
        {"vneg.f16", 0xFFB547C2, {}, all(0x3C00BC00), 0, all(0xBC003C00)},
        {"vcadd.f32 by 90", 0xFC904842, {three, three, three, three}, {one, two, one, two}, 0, {one, 0x40800000, one, 0x40800000}},
        {"vcmul.f32 by 90", 0xFE304E03, {one, two, one, two}, {three, one, three, one}, 0, {0xC0000000, 0x40C00000, 0xC0000000, 0x40C00000}},
        {"vcmla.f32 by 0", 0xFC304842, {two, one, two, one}, {three, one, three, one}, 0, {0x40E00000, three, 0x40E00000, three}, 0, all(one)},
        {"vcvt.s32.f32", 0xFFBB4742, {}, {0xC0200000, 0x4F800000, nan, half}, 0, {0xFFFFFFFE, 0x7FFFFFFF, 0, 0}, invalid | inexact},
        {"vcvta.u32.f32", 0xFFBB40C2, {}, {0x40200000, 0xBF800000, one, half}, 0, {3, 0, 1, 1}, invalid | inexact},
        {"vcvt.f32.u32", 0xFFBB46C2, {}, {0xFFFFFFFF, 1, 2, 3}, 0, {0x4F800000, one, two, three}, inexact},
        {"vcvt.f16.s16 with 1 bit behind the point", 0xEFBF4C52, {}, all(0x0002FFFF), 0, all(0x3C00B800)},
        {"vcvtb.f16.f32", 0xEE3F4E03, {}, all(one), 0, all(0x55553C00), 0, all(0x55555555)},
        {"vcvtt.f32.f16", 0xFE3F5E03, {}, all(0x40000000), 0, all(two)},
        {"vrinta.f32", 0xFFBA4542, {}, {0x40200000, 0xC0200000, half, one}, 0, {three, 0xC0400000, one, one}},
        {"vrintx.f32", 0xFFBA44C2, {}, {0x40200000, two, two, two}, 0, all(two), inexact},
    };
    constexpr std::uint32_t flags = 0x9F;
    for (const auto &test : cases) {
        const Registers after = execute({test.instruction}, {.n = test.n, .m = test.m, .d = test.d, .general = {0, 0, test.general, 0}});
        EXPECT_EQ(after.d, test.result) << test.name;
        EXPECT_EQ(after.status & flags, test.raised) << test.name;
    }
}

// Sums and extremes go to R0 and R1, which may have a part of them already.
TEST(MProfileVectors, ReduceToGeneralRegisters)
{
    const struct {
        const char *name;
        std::uint32_t instruction;
        Words n, m;
        std::uint64_t before, after;
    } cases[] = {
        {"vaddv.u8", 0xFEF10F02, {}, all(0xFFFFFFFF), 9, 0xFF0},
        {"vaddv.s8", 0xEEF10F02, {}, all(0xFFFFFFFF), 9, 0xFFFFFFF0},
        {"vaddva.u32", 0xFEF90F22, {}, {1, 0, 0, 0}, 0xFFFFFFFF, 0},
        {"vaddlv.s32", 0xEE890F02, {}, {0xFFFFFFFF, 0xFFFFFFFF, 0, 1}, 9, 0xFFFFFFFFFFFFFFFF},
        {"vabav.s8", 0xEE800F03, all(0x7F000000), all(0x80000000), 1, 1021},
        {"vmaxv.s8", 0xEEE20F02, {}, all(0x80808080), 0x80, 0xFFFFFF80},
        {"vmaxav.s8", 0xEEE00F02, {}, all(0x80000000), 0x305, 0x80},
        {"vminv.u16", 0xFEE60F82, {}, all(0xFFFE0004), 3, 3},
        {"vmladav.s16", 0xEEF00E02, all(0x00020001), all(0x0014000A), 9, 200},
        {"vmladavx.s16", 0xEEF01E02, all(0x00020001), all(0x0014000A), 9, 160},
        {"vmladava.u8", 0xFEF00F22, all(0x01010101), all(0x02020202), 1, 33},
        {"vmlsdav.s16", 0xEEF00E03, all(0x00010001), all(0x00010003), 9, 8},
        {"vmlaldav.u32", 0xFE810E02, all(0xFFFFFFFF), all(0xFFFFFFFF), 9, 0xFFFFFFF800000004},
        {"vmlaldava.s16", 0xEE800E22, all(0xFFFF0001), all(0x00010001), 5, 5},
        {"vmlsldav.s32", 0xEE810E03, {2, 3, 2, 3}, {5, 1, 5, 1}, 9, 14},
        {"vrmlaldavh.s32", 0xEE800F02, all(0x100), all(0x180), 9, 0x600},
        {"vmaxnmv.f32", 0xEEEE0F02, {}, {0x3F800000, 0x40400000, 0x7FC00000, 0x40000000}, 0x40000000, 0x40400000},
        {"vminnmav.f32", 0xEEEC0F82, {}, {0xBF800000, 0xC0400000, 0x40400000, 0x40000000}, 0x40000000, 0x3F800000},
    };
    for (const auto &test : cases) {
        const auto low = static_cast<std::uint32_t>(test.before), high = static_cast<std::uint32_t>(test.before >> 32);
        const Registers after = execute({test.instruction}, {.n = test.n, .m = test.m, .general = {low, high, 0, 0}});
        EXPECT_EQ(std::uint64_t{after.general[1]} << 32 | after.general[0], test.after) << test.name;
    }
}

// In a loop over an array, LR has the number of elements that are left. An instruction may change it between its beats.
TEST(MProfileVectors, ReduceAsManyElementsAsWereLeft)
{
    for (const std::uint32_t reduction : {0xFEF1EF00u, 0xFEF0EF00u}) { // vaddv.u8 lr, q0; vmladav.u8 lr, q0, q0
        VectorProgram program;
        program.mov(0, 9);
        program.word(0xEF800E51); // vmov.i8 q0, #1
        program.word(0xF000E001); // dlstp.8 lr, r0
        program.word(reduction);
        program.code({0x4674}); // mov r4, lr
        program.exit(4);
        for (const std::uint64_t turn : {10'000, 1}) {
            host::Machine machine(model, {});
            machine.setSliceLength(turn);
            program.loadInto(machine);
            EXPECT_EQ(MProfileProgram::outcome(machine.run(1000)), "9") << std::hex << reduction << ", in turns of " << turn;
        }
    }
}

TEST(MProfileVectors, CompareWithZero)
{
    constexpr std::uint32_t equal = 0xFE210F4F, notEqual = 0xFE210FCF; // vcmp.i32 q0, zr
    for (const auto &[instruction, chosen] : {std::pair(equal, 0x0F0Fu), {notEqual, 0xF0F0}})
        EXPECT_EQ(execute({instruction}, {.n = {0, 1, 0, 2}}).chosen, chosen);
}

// Each of up to four instructions is for the bytes that a comparison has chosen, or for the others.
TEST(MProfileVectors, ObeyBlocks)
{
    constexpr std::uint32_t compare = 0xFE210F02; // vpt.i32 eq, q0, q1
    for (std::uint32_t mask = 1; mask < 16; ++mask) {
        for (const bool hasOthersBetween : {false, true}) {
            std::vector<std::uint32_t> instructions{compare | (mask & 8) << 19 | (mask & 7) << 13};
            Words expected{};
            bool isForOthers = false;
            std::uint32_t left = mask;
            for (unsigned i = 0; i < 5; ++i) {
                instructions.push_back(0xEE210F40 | 2 << 17 | 2 << 13 | i % 4); // vadd.i32 q2, q2, ri
                if (hasOthersBetween)
                    instructions.push_back(0xF3AF8000); // nop
                for (unsigned lane = 0; lane < 4; ++lane)
                    expected[lane] += left == 0 || (lane % 2 == 1) == isForOthers ? 1u << i % 4 * 4 : 0;
                isForOthers ^= left != 8 && left & 8;
                left = left << 1 & 15;
            }
            const Registers after = execute(instructions, {.n = {1, 2, 3, 4}, .m = {1, 0, 3, 0}, .general = {1, 0x10, 0x100, 0x1000}});
            EXPECT_EQ(after.d, expected) << mask << hasOthersBetween;
            EXPECT_EQ(after.chosen >> 16, 0u) << mask << hasOthersBetween;
        }
    }
}

// An interrupt comes at every place of a loop, also in the middle of instructions, and its handler uses the vectors itself.
TEST(MProfileVectors, GoOnAfterInterrupts)
{
    constexpr std::uint32_t tickTimer = MProfileProgram::systemControl + 0x10, count = 0x9C00, progress = 0x9C04, length = 203;
    std::uint32_t expected = 0;
    for (std::uint32_t i = 0; i < length; ++i)
        expected += i * 3 * (i * 5 + 1);
    for (const char *beatsPerTick : {"1", "2", "4"}) {
        VectorProgram program;
        for (std::uint32_t i = 0; i < length; i += 2) {
            program.data(0xA000 + i * 2, i * 3 | (i + 1) * 3 << 16);
            program.data(0xB000 + i * 2, (i * 5 + 1) | ((i + 1) * 5 + 1) << 16);
        }
        program.handler(15, 0x600, [&] {
            program.count(count);
            program.code({0x9807, 0xF400, 0x4070}); // ldr r0, [sp, #28]; and r0, r0, #0xF000
            program.read(1, progress);
            program.code({0x4301, 0x6031}); // orrs r1, r0; str r1, [r6]
            program.mov(0, 0xFFFF);
            program.word(0xEEEC0A10); // vmsr vpr, r0
            for (unsigned q = 0; q < 4; ++q)
                program.word(0xEF870E5F | q << 13); // vmov.i8 q, #127
            program.returnToCaller();
        });
        program.write(count, 0);
        program.write(progress, 0);
        program.write(tickTimer + 4, 22);
        program.write(tickTimer + 8, 0);
        program.write(tickTimer, 7);
        program.mov(5, 0);
        program.mov(8, 50); // times
        const std::uint32_t again = program.here();
        program.mov(0, 0xA000);
        program.mov(1, 0xB000);
        program.mov(2, length);
        program.mov(4, 0);
        program.word(0xF012E001); // dlstp.16 lr, r2
        const std::uint32_t loop = program.here();
        program.word(0xECB01E88); // vldrh.u16 q0, [r0], #16
        program.word(0xECB13E88); // vldrh.u16 q1, [r1], #16
        program.word(0xFEF04E22); // vmladava.u16 r4, q0, q1
        program.word(0xEF004846); // vadd.i8 q2, q0, q3
        program.endLoop(loop);
        program.mov(3, expected);
        program.code({0x429C, 0xBF18, 0x3501}); // cmp r4, r3; it ne; addne r5, #1
        program.code({0xF1B8, 0x0801}); // subs r8, r8, #1
        program.branchIf(MProfileProgram::NotEqual, again);
        program.write(tickTimer, 0);
        program.exit(5);

        host::Machine machine(model, {{"BEATS_PER_TICK", beatsPerTick}});
        program.loadInto(machine);
        EXPECT_EQ(MProfileProgram::outcome(machine.run(1'000'000)), "0") << beatsPerTick;
        std::array<std::uint32_t, 2> seen;
        machine.read(count, seen.data(), sizeof seen);
        EXPECT_GT(seen[0], 100u) << beatsPerTick;
        EXPECT_EQ(seen[1] != 0, *beatsPerTick != '4') << beatsPerTick;
    }
}

// The bus refuses a store, which the core only hears afterwards: it takes the fault before the next instruction, wherever a run stops. The
// store isn't repeated.
TEST(MProfileVectors, CauseLateFaultsAsSoonAsOtherStores)
{
    constexpr unsigned hardFault = 3;
    for (const std::uint32_t store : {0xF8C01000u, 0xED801F00u, 0xFC801F00u}) { // str r1, [r0]; vstrw.32 q0, [r0]; vst20.32 {q0, q1}, [r0]
        VectorProgram program;
        program.mov(0, 0x60000000);
        program.mov(4, 5);
        program.word(store);
        program.handler(hardFault, 0x600, [&, next = program.here()] { program.exitIfReturningTo(next); });
        for (int i = 0; i < 10; ++i)
            program.code({0x3401}); // adds r4, #1
        program.exit(4);
        std::uint64_t counts[2] = {};
        for (const bool isStepped : {false, true}) {
            host::Machine machine(model, {});
            program.loadInto(machine);
            host::Machine::Result result;
            do
                result = machine.run(isStepped ? 1 : 1000);
            while (result.end == host::Machine::Result::LimitReached);
            EXPECT_EQ(MProfileProgram::outcome(result), "5") << std::hex << store << isStepped;
            counts[isStepped] = machine.instructionCount();
        }
        EXPECT_EQ(counts[0], counts[1]) << std::hex << store;
    }
}

// The last word of a store is in read-only memory. The handler reads how far the instruction has come, and permits the access.
TEST(MProfileVectors, GoOnAfterFaults)
{
    constexpr std::uint32_t protection = MProfileProgram::systemControl + 0xD94, boundary = 0xA020, progress = 0x9C04;
    const struct {
        const char *beatsPerTick;
        std::uint32_t progress;
    } cases[] = {{"1", 0x4000}, {"2", 0x2000}, {"4", 0}};
    for (const auto &test : cases) {
        VectorProgram program;
        program.handler(4, 0x600, [&] {
            program.code({0x9807, 0xF400, 0x4070}); // ldr r0, [sp, #28]; and r0, r0, #0xF000
            program.mov(6, progress);
            program.store(0, 6);
            program.write(protection, 0);
            program.returnToCaller();
        });
        program.write(MProfileProgram::handlerControl, 7 << 16);
        program.write(protection + 8, boundary | 2 << 1); // only privileged code may read, and nobody write
        program.write(protection + 12, (boundary + 0x20) | 1);
        program.write(protection, 5);
        program.mov(0, boundary - 12);
        program.mov(1, 0x11111111);
        program.word(0xEEA01B10); // vdup.32 q0, r1
        program.word(0xECA01F04); // vstrw.32 q0, [r0], #16
        program.mov(1, boundary - 12);
        program.code({0x1A40}); // subs r0, r0, r1
        program.exit(0);

        host::Machine machine(model, {{"BEATS_PER_TICK", test.beatsPerTick}});
        program.loadInto(machine);
        EXPECT_EQ(MProfileProgram::outcome(machine.run(10'000)), "16") << test.beatsPerTick;
        std::uint32_t seen = 1;
        machine.read(progress, &seen, sizeof seen);
        EXPECT_EQ(seen, test.progress) << test.beatsPerTick;
        Words stored;
        machine.read(boundary - 12, stored.data(), sizeof stored);
        EXPECT_EQ(stored, all(0x11111111)) << test.beatsPerTick;
    }
}

// A calculation has raised a flag that nobody has read yet. The store of the status faults, and is made again.
TEST(MProfileVectors, KeepFloatingPointFlagsWhenTheirStoreFaults)
{
    constexpr std::uint32_t protection = MProfileProgram::systemControl + 0xD94, readOnly = 0xA020;
    VectorProgram program;
    program.handler(4, 0x600, [&] {
        program.write(protection, 0);
        program.returnToCaller();
    });
    program.write(MProfileProgram::handlerControl, 7 << 16);
    program.write(protection + 8, readOnly | 2 << 1);
    program.write(protection + 12, readOnly | 1);
    program.write(protection, 5);
    program.mov(0, readOnly);
    program.mov(1, 3);
    program.word(0xEE001A10); // vmov s0, r1
    program.word(0xEEB80A40); // vcvt.f32.u32 s0, s0
    program.word(0xEEF70A00); // vmov.f32 s1, #1.0
    program.word(0xEE800A80); // vdiv.f32 s0, s1, s0: inexact
    program.word(0xED802F80); // vstr fpscr, [r0]
    program.word(0xEEF10A10); // vmrs r0, fpscr
    program.code({0x06C0, 0x0EC0}); // lsls r0, #27; lsrs r0, #27
    program.exit(0);
    EXPECT_EQ(program.run(model), "16");
}

// Compilers use these instructions for numbers of 64 bits and for fractions.
TEST(MProfileVectors, ShiftPairsOfRegisters)
{
    const struct {
        const char *name;
        std::uint32_t instruction; // shifts R0 and R1 together, by R2 or a constant
        std::uint64_t before;
        std::uint32_t amount;
        std::uint64_t after;
        bool saturates = false;
    } cases[] = {
        {"asrl by 127", 0xEA50212D, 0x8000000000000000, 127, ~std::uint64_t{0}},
        {"asrl by -128", 0xEA50212D, 0x123456789ABCDEF0, 0x80, 0},
        {"lsll by 4", 0xEA50210D, 0x123456789ABCDEF0, 4, 0x23456789ABCDEF00},
        {"lsll by -64", 0xEA50210D, 0x123456789ABCDEF0, 0xC0, 0},
        {"lsll by #32", 0xEA50010F, 0x123456789ABCDEF0, 0, 0x9ABCDEF000000000},
        {"lsrl by #4", 0xEA50111F, 0x8234567800000000, 0, 0x0823456780000000},
        {"sqrshrl to 48 bits", 0xEA5121AD, 0x4000000000000000, 1, 0x00007FFFFFFFFFFF, true},
        {"uqrshll by -1", 0xEA51210D, 3, 0xFF, 2},
        {"uqrshll by 1", 0xEA51210D, 0x8000000000000000, 1, ~std::uint64_t{0}, true},
        {"sqshll by #1", 0xEA51017F, 0x8000000000000001, 0, 0x8000000000000000, true},
        {"srshrl by #1", 0xEA51016F, 3, 0, 2},
        {"sqrshr of r0", 0xEA502F2D, 0xFFFFFFFD, 1, 0xFFFFFFFF},
        {"urshr of r0 by #32", 0xEA500F1F, 0x80000000, 0, 1},
        {"uqshl of r0 by #1", 0xEA500F4F, 0x80000000, 0, 0xFFFFFFFF, true},
    };
    for (const auto &test : cases) {
        const auto low = static_cast<std::uint32_t>(test.before), high = static_cast<std::uint32_t>(test.before >> 32);
        // mrs r3, apsr
        const Registers after = execute({test.instruction, 0xF3EF8300}, {.general = {low, high, test.amount, 0}});
        EXPECT_EQ(std::uint64_t{after.general[1]} << 32 | after.general[0], test.after) << test.name;
        EXPECT_EQ((after.general[3] & saturated) != 0, test.saturates) << test.name;
    }
}

// Four vectors load and store the bytes of a block interleaved; then elements are loaded from all over it.
TEST(MProfileVectors, AccessMemoryInAllWays)
{
    VectorProgram program;
    for (std::uint32_t i = 0; i < 64; i += 4)
        program.data(source + i, 0x03020100 + i * 0x01010101);
    program.mov(0, source);
    program.mov(1, other);
    program.mov(2, target);
    for (std::uint32_t part = 0; part < 4; ++part)
        program.word(0xFC901E01 | part << 5); // vld4n.8 {q0-q3}, [r0]
    program.storeVector(1, 2);
    for (std::uint32_t part = 0; part < 4; ++part)
        program.word(0xFC811E01 | part << 5 | (part == 3) << 21); // vst4n.8 {q0-q3}, [r1], which moves r1 at last
    program.mov(4, 4);
    program.word(0xEE250FEF); // vidup.u32 q0, r4, #8
    program.word(0xFC902F40); // vldrw.u32 q1, [r0, q0]
    program.storeVector(1, 1);
    program.word(0xFC902F00); // vldrb.u32 q1, [r0, q0]
    program.word(0xED013F04); // vstrw.32 q1, [r1, #-16]
    program.mov(0, 7);
    program.exit(0);

    host::Machine machine(model, {});
    program.loadInto(machine);
    EXPECT_EQ(MProfileProgram::outcome(machine.run(10'000)), "7");
    std::array<std::uint8_t, 64> before, after;
    machine.read(source, before.data(), before.size());
    machine.read(other, after.data(), after.size());
    Words second, gathered;
    machine.read(target, second.data(), sizeof second);
    machine.read(other + 64, gathered.data(), sizeof gathered);
    EXPECT_EQ(second, (Words{0x0D090501, 0x1D191511, 0x2D292521, 0x3D393531}));
    EXPECT_TRUE(std::equal(before.begin(), before.begin() + 48, after.begin()));
    EXPECT_EQ(gathered, (Words{0x07060504, 0x0F0E0D0C, 0x17161514, 0x1F1E1D1C}));
    std::memcpy(gathered.data(), after.data() + 48, sizeof gathered);
    EXPECT_EQ(gathered, (Words{4, 12, 20, 28}));
}

// The host has guest memory in pieces of 64 MB, with nothing beyond them that a load could read.
TEST(MProfileVectors, ReadNothingBehindTheirElements)
{
    constexpr std::uint32_t last = 0x1FFFFFFC;
    VectorProgram program;
    program.write(last, 0x04030201);
    program.mov(0, last);
    program.mov(2, target);
    program.mov(3, 3);
    program.word(0xFD900F00);       // vldrb.u32 q0, [r0]
    program.code({0x3B01, 0xD1FB}); // subs r3, #1; bne back
    program.storeVector(0, 2);
    program.exit(3);
    host::Machine machine(model, {});
    program.loadInto(machine);
    EXPECT_EQ(MProfileProgram::outcome(machine.run(10'000)), "0");
    Words found;
    machine.read(target, found.data(), sizeof found);
    EXPECT_EQ(found, (Words{1, 2, 3, 4}));
}

// Compilers put this code around functions for Non-secure callers: it keeps the caller's floating-point state, and leaves nothing of the
// function's own.
TEST(MProfileVectors, KeepFloatingPointOfCallersApart)
{
    constexpr unsigned control = 20;
    VectorProgram program;
    program.mov(0, 5);
    program.word(0xEE000A10); // vmov s0, r0
    program.word(0xEE040A10); // vmov s8, r0
    program.word(0xED6DEF81); // vstr fpcxts, [sp, #-4]!
    program.mrs(1, control); // CONTROL is now as if nobody had used the unit
    program.word(0xECFDEF81); // vldr fpcxts, [sp], #4
    program.mrs(2, control);
    program.word(0xEC9F0A08); // vscclrm {s0-s7, vpr}
    program.word(0xEE103A10); // vmov r3, s0
    program.word(0xEE144A10); // vmov r4, s8
    program.code({0x08C9, 0x08D2, 0x0149, 0x0112, 0x1850, 0x18C0, 0x1900}); // lsrs r1, #3; lsrs r2, #3; lsls r1, #5; lsls r2, #4; add all to r0
    program.code({0x466B, 0xF5A3, 0x3300, 0x18C0}); // mov r3, sp; sub r3, #0x20000; adds r0, r3
    program.exit(0);
    EXPECT_EQ(program.run(model), "21");
    EXPECT_EQ(program.run("QOR_Lobrin"), "21");
    const host::Settings version8_1{{"baseline", "0"}, {"enable_ovalin_extension", "1"}};
    EXPECT_EQ(program.run("QOR_Sarnv8M", version8_1), "21");
    EXPECT_NE(program.run("QOR_Sarnv8M", {{"baseline", "0"}}), "21");
}

// Without a floating-point unit only the stack pointer moves, as the code around it expects.
TEST(MProfileVectors, MoveTheStackPointerWithoutAContext)
{
    VectorProgram program;
    program.code({0x466C}); // mov r4, sp
    program.word(0xED6DCF81); // vstr fpcxtns, [sp, #-4]!
    program.code({0x466D}); // mov r5, sp
    program.word(0xECFDCF81); // vldr fpcxtns, [sp], #4
    program.code({0x466E, 0x1B60, 0x1B31, 0x1840}); // mov r6, sp; subs r0, r4, r5; subs r1, r6, r4; adds r0, r0, r1
    program.exit(0);
    EXPECT_EQ(program.run(model, {{"FPU", "0"}, {"MVE", "0"}}), "4");
}

// Instructions of missing extensions are UNDEFINED, but most of them first check whether software may use the floating-point unit.
TEST(MProfileVectors, AreUndefinedWithoutTheirExtension)
{
    constexpr std::uint32_t add = 0xEF004842, addFloat = 0xEF004D42, addScalar = 0xEE300A00, addHalf = 0xEE300900, copyScalar = 0xEEB00A60, copyDouble = 0xEEB00B41, loop = 0xF042E001, tail = 0xF000E801;
    const struct {
        host::Settings settings;
        std::uint32_t instruction, coprocessors;
        const char *expected;
    } cases[] = {
        {{}, add, 15, "7"},
        {{}, add, 0, "8"},
        {{}, addFloat, 15, "1"},
        {{{"MVE", "2"}}, addFloat, 15, "7"},
        {{{"MVE", "0"}}, add, 15, "1"},
        {{{"FPU", "0"}}, add, 15, "7"},
        {{{"FPU", "0"}}, addScalar, 15, "1"},
        {{{"FPU", "0"}}, copyScalar, 15, "7"},
        {{{"FPU", "0"}}, copyDouble, 15, "7"},
        {{}, addHalf, 15, "7"},
        {{{"FPU", "0"}}, addHalf, 15, "1"},
        {{}, addScalar, 15, "7"},
        {{}, tail, 0, "8"},
        {{{"MVE", "0"}}, tail, 0, "1"},
        {{}, loop, 0, "7"},
        {{{"ID_ISAR0.CmpBranch", "1"}}, loop, 0, "1"},
    };
    for (const auto &[settings, instruction, coprocessors, expected] : cases) {
        VectorProgram program;
        program.handler(6, 0x600, [&] { program.exitWithCause(2); });
        program.write(MProfileProgram::handlerControl, 7 << 16);
        program.write(coprocessorAccess, coprocessors << 20);
        program.word(instruction);
        program.mov(0, 7);
        program.exit(0);
        EXPECT_EQ(program.run(model, settings), expected) << std::hex << instruction;
    }
}

TEST(MProfileVectors, LeaveTheUnitAloneWhenTheyAreUndefined)
{
    const struct {
        const char *what;
        std::uint32_t instruction;
        bool isNonSecure, asksFirst; // whether the unit may be used
    } cases[] = {
        {"an upper register", 0xEF420844, false, true},
        {"no status register", 0xEC3D6FC8, false, true},
        {"a wrong bit", 0xFDD2AF86, false, true},
        {"a context, which only Secure software saves", 0xEC7DCFC8, true, false},
        {"registers that only Secure software clears", 0xEC9F0A01, true, false},
    };
    for (const auto &[what, instruction, isNonSecure, asksFirst] : cases) {
        for (const bool isAllowed : {true, false}) {
            VectorProgram program;
            program.handler(6, 0x600, [&] {
                program.code({0x4674, 0x0924}); // mov r4, lr; lsrs r4, r4, #4
                program.read(0, MProfileProgram::faultStatus);
                program.code({0x0C00, 0x0040, 0x07E4, 0x0FE4, 0x4320}); // lsrs r0, #16; lsls r0, #1; lsls r4, #31; lsrs r4, #31; orrs r0, r4
                program.exit(0);
            });
            program.write(MProfileProgram::handlerControl, 7 << 16);
            program.write(coprocessorAccess, isAllowed ? 0xF << 20 : 0);
            program.word(instruction);
            program.exit(0);
            EXPECT_EQ(program.run(model, {{"SECEXT", isNonSecure ? "0" : "1"}}), isAllowed || !asksFirst ? "3" : "17")
                << "its cause twice, and 1 for a frame without floating point, after " << what;
        }
    }
}

TEST(MProfileVectors, EndABlockOfConditionsOnlyWhenTheyExecute)
{
    constexpr std::uint32_t nowhere = 0x60000000;
    const struct {
        const char *what;
        std::uint32_t address;
        std::uint8_t compared;
        const char *expected;
    } cases[] = {
        {"what follows has no condition any more", source, 5, "6"},
        {"a skipped instruction changes nothing", source, 4, "5"},
        {"nor is the handler's return address in a block", nowhere, 5, "0"},
    };
    for (const auto &[what, address, compared, expected] : cases) {
        VectorProgram program;
        for (const unsigned fault : {4u, 5u})
            program.handler(fault, 0x600 + fault * 0x40, [&] {
                program.code({0x9807, 0x0A80, 0x0680, 0x0E80}); // ldr r0, [sp, #28]; lsrs r0, #10; lsls r0, #26; lsrs r0, #26
                program.exit(0);
            });
        program.write(MProfileProgram::handlerControl, 7 << 16);
        program.mov(3, address);
        program.mov(0, 5);
        program.mov(4, 2); // twice, since the first time can change the condition
        const std::uint32_t begin = program.here();
        program.code({static_cast<std::uint16_t>(0x2800 | compared), 0xBF04, 0xED93, 0x1F00, 0x3001}); // cmp r0; itt eq; vldrw.32 q0, [r3]; addeq r0, #1
        program.code({0x3C01}); // subs r4, #1
        program.branchIf(MProfileProgram::NotEqual, begin);
        program.exit(0);
        EXPECT_EQ(program.run(model, {{"mve_unpred_config_json", R"([["CLEAR_IT","","InITBlock"]])"}}), expected) << what;
    }
}

// An interrupt that comes during a move of an element keeps the conditions of the next instructions.
TEST(MProfileVectors, KeepABlockOfConditionsWhenTheyAreInterrupted)
{
    constexpr std::uint32_t timer = MProfileProgram::systemControl + 0x10;
    for (unsigned time = 1; time < 8; ++time) {
        VectorProgram program;
        program.handler(15, 0x600, [&] {
            program.mov(3, timer);
            program.code({0x2100, 0x6019}); // movs r1, #0; str r1, [r3]
            program.returnToCaller();
        });
        program.mov(5, 7);
        program.write(timer + 4, time);
        program.write(timer, 7);
        program.code({0x2D00}); // cmp r5, #0
        for (unsigned i = 0; i < 4; ++i)
            program.code({0xBF14, 0xEE52, 0x7B10, 0x3501}); // ite ne; vmovne.s8 r7, q1[0]; addeq r5, #1
        program.exit(5);
        EXPECT_EQ(program.run(model), "7") << "interrupted after " << time;
    }
}

// The same for a load whose third element faults: it begins again when the handler has switched the memory protection off.
TEST(MProfileVectors, KeepABlockOfConditionsWhenTheyFault)
{
    constexpr std::uint32_t protection = MProfileProgram::systemControl + 0xD94;
    VectorProgram program;
    program.handler(4, 0x600, [&] {
        program.mov(3, protection);
        program.code({0x2100, 0x6019}); // movs r1, #0; str r1, [r3]
        program.returnToCaller();
    });
    program.write(MProfileProgram::handlerControl, 7 << 16);
    for (const std::uint32_t region : {0, 1}) { // nothing can be accessed where two regions overlap
        program.write(protection + 4, region);
        program.write(protection + 8, source);
        program.write(protection + 12, source | 1);
    }
    program.write(protection, 5);
    program.mov(5, 7);
    program.mov(4, source - 8);
    program.code({0x2D00, 0xBF14, 0xED94, 0x1F00, 0x3501}); // cmp r5, #0; ite ne; vldrwne.32 q0, [r4]; addeq r5, #1
    program.exit(5);
    EXPECT_EQ(program.run(model, {{"mve_unpred_config_json", R"([["OK","","InITBlock"]])"}}), "7");
}

// A return address that has been changed on the stack is detected before the core branches there.
TEST(MProfileVectors, CheckReturnAddresses)
{
    constexpr unsigned control = 20, firstKey = 32;
    const struct {
        host::Settings settings;
        bool hasKeys, isChanged;
        const char *expected;
    } cases[] = {
        {{{"ID_ISAR5.PACBTI", "1"}}, true, false, "7"},
        {{{"ID_ISAR5.PACBTI", "1"}}, true, true, "2"},
        {{}, false, true, "9"}, // a core without the extension checks nothing
        {{}, true, false, "1"}, // and has no registers for keys
    };
    for (const auto &[settings, hasKeys, isChanged, expected] : cases) {
        VectorProgram program;
        program.handler(6, 0x600, [&] { program.exitWithCause(2); });
        program.write(MProfileProgram::handlerControl, 7 << 16);
        program.mov(0, 0x12345678);
        if (hasKeys)
            program.msr(firstKey, 0);
        program.mov(0, 1 << 6);
        program.msr(control, 0);
        program.mov(12, 0);
        program.word(0xF3AF801D); // pac r12, lr, sp
        program.code({0x4664}); // mov r4, r12
        if (isChanged)
            program.code({0xF10E, 0x0E04}); // add lr, lr, #4
        program.word(0xF3AF802D); // aut r12, lr, sp
        program.code({0x2007, 0x2C00, 0xBF08, 0x2009}); // movs r0, #7; cmp r4, #0; it eq; moveq r0, #9
        program.exit(0);
        EXPECT_EQ(program.run("QOR_Lobrin", settings), expected);
    }
}

// Instructions of all kinds have the same results when something interrupts them between their beats.
TEST(MProfileVectors, DontMindWhereTheyAreInterrupted)
{
    std::mt19937 random(1);
    constexpr std::uint32_t spaces[][2] = {{0xEE000E00, 0x13FFF1FF}, {0xEF000040, 0x10FFFFBF}};
    const auto isHarmless = [](std::uint32_t word) {
        const OvalinInstruction *found = findOvalinInstruction(word);
        const auto holds = [word](const OvalinRule *rule) { return rule && rule->holds(word, false); };
        return found && found->isVector() && !(word & found->undefinedBits) && !holds(found->isUndefined) && (word & found->fixedMask) == found->fixedValue
               && std::ranges::none_of(found->unpredictable, holds) && found->encoding != OvalinEncoding::VIDUP_T1
               && found->encoding != OvalinEncoding::VDDUP_T1;
    };
    for (int round = 0; round < 60; ++round) {
        std::vector<std::uint32_t> instructions;
        while (instructions.size() < 50) {
            const auto &[fixed, free] = spaces[random() % 2];
            if (const std::uint32_t word = fixed | (random() & free); isHarmless(word))
                instructions.push_back(word);
        }
        Registers before;
        for (Words *words : {&before.n, &before.m, &before.d, &before.general})
            for (std::uint32_t &word : *words)
                word = static_cast<std::uint32_t>(random());
        before.chosen = random() & 0xFFFFFF;
        const Registers expected = execute(instructions, before, {{"MVE", "2"}, {"BEATS_PER_TICK", "4"}});
        for (const char *beatsPerTick : {"1", "2"}) {
            const Registers after = execute(instructions, before, {{"MVE", "2"}, {"BEATS_PER_TICK", beatsPerTick}}, 1);
            ASSERT_EQ(after.n, expected.n) << round;
            ASSERT_EQ(after.m, expected.m) << round;
            ASSERT_EQ(after.d, expected.d) << round;
            ASSERT_EQ(after.general, expected.general) << round;
            ASSERT_EQ(after.chosen, expected.chosen) << round;
            ASSERT_EQ(after.status, expected.status) << round;
        }
    }
}
