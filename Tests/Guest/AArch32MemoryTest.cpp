#include "Core/Component/Core.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Guest/AArch32Program.h"

#include <gtest/gtest.h>

#include <array>

// Tests loads and stores of AArch32 applications (EL0) under an AArch64 kernel: alignment, byte order, the end of the address space,
// aborts, and exclusive accesses.

namespace {

constexpr SysRegEncoding vtcrEL2{3, 4, 2, 1, 2}, vttbrEL2{3, 4, 2, 1, 0};

// An AArch32 application, whose code and data lie in the second gigabyte of virtual addresses. The kernel also maps a page at "missing", to
// which the hypervisor gives no memory.
struct UserProgram : TranslatedProgram {
    static constexpr std::uint32_t start = 0x40000000, bytes = start + 0x1FF8, missing = 0x80000000;
    static constexpr std::uint64_t physical = 0x200000, user = 1 << 6;
    static constexpr std::uint64_t stage2 = 0x12000; // the hypervisor's page table
    static constexpr std::uint32_t bigEndian = 1 << 9;

    // status: further bits of the application's CPSR. control: of the kernel's SCTLR_EL1.
    explicit UserProgram(std::uint32_t status = 0, std::uint64_t control = 0)
    {
        data(level2, physical | memory | user);
        data(level1 + 16, missing | memory | user);
        data(stage2, 0x7FD);
        mov(18, 0);
        hvc(0);
        if (control)
            set(sctlrEL1, 0x30D00801 | 1 << 2 | 1 << 12 | control);
        set(elrEL1, start);
        set(spsrEL1, AArch32Program::userMode | status);
        eret();

        at(vectorsEL2 + fromLowerLevel); // the first exception to EL2 enables its translation (stage 2), the second one ends the program
        branchIfZero(18, here() + 0x40);
        exit(18);
        at(vectorsEL2 + fromLowerLevel + 0x40);
        mov(18, 1);
        set(vtcrEL2, 0x20059); // 39 bits from level 1, pages of 4 KB
        set(vttbrEL2, stage2);
        set(hcrEL2, 1ull << 31 | 1);
        eret();
        at(vectorsEL1 + 0x600); // an exception from the application to EL1 ends the program at once
        exit(31);
        for (unsigned i = 0; i < 16; ++i)
            data(physical + (bytes - start) + 8 * i, 0x0706050403020100 + 0x0808080808080808 * i);
        at(physical);
    }
    void set32(unsigned rd, std::uint32_t value)
    {
        const auto move = [&](std::uint32_t opcode, std::uint32_t half) { word(opcode | half >> 12 << 16 | rd << 12 | (half & 0xFFF)); };
        move(0xE3000000, value & 0xFFFF);
        move(0xE3400000, value >> 16);
    }
};

// R4, R5 and the syndrome of the exception that ended the program
struct Outcome {
    std::uint32_t r4, r5, syndrome;
};

Outcome runToException(UserProgram program)
{
    program.word(0xEF000000); // svc
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    program.loadInto(machine);
    EXPECT_EQ(machine.run(10000).end, host::Machine::Result::Exited);
    const CoreStateRuvel &state = machine.getCore().getRuvelState();
    const std::uint32_t syndrome = state.exceptionLevel == 2 ? state.esr[2].low : state.esr[1].low;
    return {static_cast<std::uint32_t>(state.x[4]), static_cast<std::uint32_t>(state.x[5]), syndrome};
}

constexpr std::uint32_t dataAbort = 0x24, untouched = 0x55;

TEST(AArch32Memory, AlignmentAndByteOrder)
{
    constexpr std::uint32_t strict = 2, big = UserProgram::bigEndian, aligned = 0x21, permission = 0x0D;
    const struct {
        const char *rule;
        std::uint32_t word, offset;
        std::uint32_t r4, r5;
        std::uint32_t fault;
        std::uint32_t status = 0, control = 0;
    } cases[] = {
        {"a word may lie anywhere", 0xE5914000, 1, 0x04030201, untouched, 0},                     // ldr r4, [r1]
        {"unless software checks", 0xE5914000, 1, untouched, untouched, aligned, 0, strict},
        {"addresses begin anew behind 4 GB", 0xE5914004, 0xFFFFFFFC - UserProgram::bytes, untouched, untouched, permission}, // ldr r4, [r1, #4]
        {"a halfword may lie anywhere", 0xE1D140B0, 3, 0x0403, untouched, 0},                     // ldrh r4, [r1]
        {"several registers are aligned", 0xE8910030, 2, untouched, untouched, aligned},          // ldm r1, {r4, r5}
        {"a pair needs aligned words", 0xE1C140D0, 4, 0x07060504, 0x0B0A0908, 0},                 // ldrd r4, r5, [r1]
        {"not less", 0xE1C140D0, 2, untouched, untouched, aligned},
        {"an exclusive word is aligned", 0xE1914F9F, 2, untouched, untouched, aligned},           // ldrex r4, [r1]
        {"an exclusive pair is aligned as a whole", 0xE1B14F9F, 4, untouched, untouched, aligned}, // ldrexd r4, r5, [r1]
        {"it loads two words", 0xE1B14F9F, 8, 0x0B0A0908, 0x0F0E0D0C, 0},
        {"a load-acquire is aligned", 0xE1914C9F, 2, untouched, untouched, aligned},              // lda r4, [r1]
        {"a big-endian word", 0xE5914000, 0, 0x00010203, untouched, 0, big},
        {"an unaligned one", 0xE5914000, 1, 0x01020304, untouched, 0, big},
        {"one that goes on in the next page", 0xE5914000, 6, 0x06070809, untouched, 0, big},
        {"big-endian words keep their order", 0xE8910030, 0, 0x00010203, 0x04050607, 0, big},
        {"in exclusive pairs too", 0xE1B14F9F, 0, 0x00010203, 0x04050607, 0, big},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.rule);
        UserProgram program(c.status, c.control);
        program.set32(1, UserProgram::bytes + c.offset);
        program.set32(4, untouched);
        program.set32(5, untouched);
        for (int i = 0; i < 3; ++i) // translated code remembers the pages then
            program.word(c.word);
        const Outcome outcome = runToException(program);
        EXPECT_EQ(outcome.r4, c.r4);
        EXPECT_EQ(outcome.r5, c.r5);
        const std::uint32_t fault = outcome.syndrome >> 26 == dataAbort ? outcome.syndrome & 0x3F : 0;
        EXPECT_EQ(fault, c.fault);
    }
}

// A 64-bit process has used the page after 4 GB. When its 32-bit code goes beyond the last address, it must get to address 0, and not to
// that page.
TEST(AArch32Memory, AddressesWrapAt4GBDespitePagesBehind)
{
    using P = TranslatedProgram;
    constexpr std::uint64_t user = 1 << 6, physical = 0x200000, code64 = P::gigabyte + 0x1000, code32 = code64 + 0x1000, offset = 0x900;
    // Only the first loads that a core translates, fewer than this, each keep a note of the page that they used last. The load under test
    // has to come after them: it looks for its page among those that the 64-bit code has used, too.
    constexpr unsigned others = 80;
    P program;
    program.data(P::level2, physical | P::memory | user);
    program.data(P::level1 + 8 * 4, P::memory | user);
    program.set(elrEL1, code64);
    program.set(spsrEL1, el0);
    program.eret();
    program.at(vectorsEL1 + fromLowerLevel);
    program.set(elrEL1, code32);
    program.set(spsrEL1, AArch32Program::userMode);
    program.eret();
    program.exitWith(vectorsEL1 + 0x600, esrEL1, 26, 6);

    program.at(physical + code64 % P::gigabyte);
    program.mov(1, 4 * P::gigabyte + offset);
    program.load(2, 1);
    program.svc(0);
    program.at(physical + code32 % P::gigabyte);
    program.word(0xE3E01000); // mvn r1, #0
    program.word(0xE1A0300F); // mov r3, pc
    for (unsigned i = 0; i < others; ++i)
        program.word(0xE5932000); // ldr r2, [r3]
    program.word(0xE5912000 | (offset + 1)); // ldr r2, [r1, #0x901]
    program.word(0xEF000000); // svc #0
    EXPECT_EQ(outcomeOf(program), std::to_string(dataAbort));
}

// The syndrome says what a hypervisor needs to know to emulate the access.
TEST(AArch32Memory, AbortsDescribeTheInstruction)
{
    constexpr std::uint32_t valid = 1 << 24, halfword = 1 << 22, word = 2 << 22, isSigned = 1 << 21, ordered = 1 << 14, write = 1 << 6,
                            longInstruction = 1 << 25;
    const auto reg = [](std::uint32_t number) { return number << 16; };
    const struct {
        const char *instruction;
        std::uint32_t word;
        std::uint32_t syndrome;
    } cases[] = {
        {"ldr r4, [r1]", 0xE5914000, longInstruction | valid | word | reg(4)},
        {"ldrsh r9, [r1]", 0xE1D190F0, longInstruction | valid | halfword | isSigned | reg(9)},
        {"ldrb sp, [r1, r3]", 0xE7D1D003, longInstruction | valid | reg(13)},
        {"strb lr, [r1]", 0xE5C1E000, longInstruction | valid | reg(14) | write},
        {"lda r4, [r1]", 0xE1914C9F, longInstruction | valid | word | reg(4) | ordered},
        {"ldr r4, [r1], #4", 0xE4914004, longInstruction},
        {"ldr pc, [r1]", 0xE591F000, longInstruction},
        {"ldm r1, {r4, r5}", 0xE8910030, longInstruction},
        {"push {r4, r5}", 0xE92D0030, longInstruction | write},
        {"strd r4, r5, [r1]", 0xE1C140F0, longInstruction | write},
        {"ldrex r4, [r1]", 0xE1914F9F, longInstruction},
        {"T32 ldr r4, [r1]", 0x680C, valid | word | reg(4)},
        {"T32 str.w r4, [r1]", 0x4000F8C1, longInstruction | valid | word | reg(4) | write},
        {"T32 pop {r4}", 0xBC10, longInstruction},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.instruction);
        UserProgram program;
        program.set32(1, UserProgram::missing);
        program.set32(3, 0);
        program.set32(13, UserProgram::missing + 0x100);
        program.set32(4, untouched);
        program.set32(5, untouched);
        if (c.instruction[0] == 'T')
            program.word(0xFAFFFFFF); // blx to what follows
        program.word(c.word);
        const Outcome outcome = runToException(program);
        constexpr std::uint32_t ofTheInstruction = 0x03FFC040;
        EXPECT_EQ(outcome.syndrome >> 26, dataAbort);
        EXPECT_EQ(outcome.syndrome & ofTheInstruction, c.syndrome);
        EXPECT_EQ(outcome.r4, untouched);
        EXPECT_EQ(outcome.r5, untouched);
    }
}

// The first words of the list can be read, the others can't.
TEST(AArch32Memory, AbortedListsChangeNothing)
{
    UserProgram program;
    program.set32(4, UserProgram::start + 0x200000 - 4);
    program.set32(5, untouched);
    program.word(0xE8B4FFE0); // ldm r4!, {r5-r15}
    const Outcome outcome = runToException(program);
    EXPECT_EQ(outcome.syndrome >> 26, dataAbort);
    EXPECT_EQ(outcome.r4, UserProgram::start + 0x200000 - 4);
    EXPECT_EQ(outcome.r5, untouched);
}

TEST(AArch32Memory, ListsReachOverPages)
{
    constexpr unsigned times = 50;
    UserProgram program;
    program.set32(0, times);
    program.set32(1, UserProgram::bytes);
    std::array<std::uint32_t, 4> list{1, 2, 3, 4};
    for (unsigned i = 0; i < list.size(); ++i)
        program.set32(4 + i, list[i]);
    program.word(0xE88100F0); // again: stm r1, {r4-r7}
    program.word(0xE89101E0); // ldm r1, {r5-r8}
    program.word(0xE0844008); // add r4, r4, r8
    program.word(0xE2500001); // subs r0, r0, #1
    program.word(0x1AFFFFFA); // bne again
    for (unsigned i = 0; i < times; ++i)
        list = {list[0] + list[3], list[0], list[1], list[2]};
    const Outcome outcome = runToException(program);
    EXPECT_EQ(outcome.r4, list[0]);
    EXPECT_EQ(outcome.r5, list[1]);
}

TEST(AArch32Memory, ExclusiveStoresNeedTheirLoad)
{
    UserProgram program;
    program.set32(1, UserProgram::bytes);
    program.word(0xE1812F93); // strex r2, r3, [r1]             fails
    program.word(0xE1B16F9F); // ldrexd r6, r7, [r1]
    program.word(0xE2866001); // add r6, r6, #1
    program.word(0xE1A14F96); // strexd r4, r6, r7, [r1]        succeeds
    program.word(0xE5915000); // ldr r5, [r1]
    program.word(0xE0844102); // add r4, r4, r2, lsl #2
    const Outcome outcome = runToException(program);
    EXPECT_EQ(outcome.r4, 4u);
    EXPECT_EQ(outcome.r5, 0x03020101u);
}

TEST(AArch32Memory, ExclusiveAccessesOfT32)
{
    UserProgram program;
    program.set32(1, UserProgram::bytes);
    program.set32(5, untouched);
    program.word(0xFAFFFFFF); // blx to what follows
    for (const std::uint16_t unit : {
        0xE851, 0x4F02, // ldrex r4, [r1, #8]
        0xE841, 0x4502, // strex r5, r4, [r1, #8]               succeeds
        0xE8D1, 0x60DF, // ldaexh r6, [r1]                      a halfword
        0xE8C1, 0x60D7, // stlexh r7, r6, [r1]                  succeeds
        0x19A4,         // adds r4, r4, r6
        0x19ED,         // adds r5, r5, r7
        0xE8C1, 0x6F57, // strexh r7, r6, [r1]                  fails
        0x19ED,         // adds r5, r5, r7
        0xDF00,         // svc
        0xDF00,
    })
        program.halfword(unit);
    const Outcome outcome = runToException(program);
    EXPECT_EQ(outcome.r4, 0x0B0A0908u + 0x0100);
    EXPECT_EQ(outcome.r5, 1u);
}

TEST(AArch32Memory, BranchesThroughTables)
{
    UserProgram program(AArch32Program::t32State);
    for (const std::uint16_t unit : {
        0x2001,         // movs r0, #1
        0x2400,         // movs r4, #0
        0x2500,         // movs r5, #0
        0xE8DF, 0xF000, // tbb [pc, r0]
        0x0501,         // the offsets of the first and the second
        0x3401,         // first: adds r4, #1
        0x3401,         // adds r4, #1
        0x3401,         // adds r4, #1
        0x3401,         // adds r4, #1
        0x3501,         // second: adds r5, #1
        0x2802,         // cmp r0, #2
        0xBF1C,         // itt ne
        0x2002,         // movne r0, #2
        0xE8DF, 0xF010, // tbhne [pc, r0, lsl #1]
        0x0000, 0x0000, 0x0003, // the table: entry 2 leads to its end
        0xDF00,         // svc
        0xDF00,
    })
        program.halfword(unit);
    const Outcome outcome = runToException(program);
    EXPECT_EQ(outcome.r4, 0u);
    EXPECT_EQ(outcome.r5, 1u);
}

} // namespace
