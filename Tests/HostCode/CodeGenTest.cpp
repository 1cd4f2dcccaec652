// Tests the x86-64 assembler that writes translated code, by executing what it writes.

#include "HostCode/Routine.h"

#include <gtest/gtest.h>

#include <bit>
#include <functional>

using namespace x64;
using C = HostCondition;

namespace {

using U64 = std::uint64_t;
using U32 = std::uint32_t;

struct Case {
    const char *instruction;
    U64 (*expected)(U64 a, U64 b);
    void (*emit)(CodeGen &); // a in rcx, b in rdx
};

constexpr U64 samples[] = {0, 1, 0x7f, 0x80, 0x8000, 0x7fffffff, 0x80000000, 0xffffffff, 0x123456789abcdef0,
    0x7fffffffffffffff, 0x8000000000000000, ~U64{0}};

const Case cases[] = {
    {"mov 64", [](U64 a, U64) { return a; }, [](CodeGen &c) { c.mov(rax, rcx); }},
    {"mov 32 clears the upper half", [](U64 a, U64) { return U64{U32(a)}; }, [](CodeGen &c) { c.mov(rax, rcx); c.mov(eax, eax); }},
    {"high registers", [](U64 a, U64 b) { return a + b; },
        [](CodeGen &c) { c.mov(r8, rcx); c.mov(r11, rdx); c.add(r8, r11); c.mov(rax, r8); }},
    {"add constants", [](U64 a, U64) { return a + 5 + 0x12345678 - 100; },
        [](CodeGen &c) { c.add(rcx, 5); c.add(rcx, 0x12345678); c.add(rcx, -100); c.mov(rax, rcx); }},
    {"add constants to the first register", [](U64 a, U64) { return U64{U32(a + 0x12345678)} - 0x23456789; },
        [](CodeGen &c) { c.mov(eax, ecx); c.add(eax, 0x12345678); c.sub(rax, 0x23456789); }},
    {"32-bit constant above the signed range", [](U64 a, U64) { return U64{U32(a) ^ 0xfffffff0u}; },
        [](CodeGen &c) { c.mov(eax, ecx); c.xor_(eax, 0xfffffff0u); }},
    {"sub, neg, not", [](U64 a, U64 b) { return ~(0 - (a - b)); },
        [](CodeGen &c) { c.sub(rcx, rdx); c.neg(rcx); c.not_(rcx); c.mov(rax, rcx); }},
    {"and, or, xor", [](U64 a, U64 b) { return ((a & b) | 0x55) ^ a; },
        [](CodeGen &c) { c.mov(rax, rcx); c.and_(rax, rdx); c.or_(rax, 0x55); c.xor_(rax, rcx); }},
    {"adc takes the carry", [](U64 a, U64 b) { return U64{a + b < a}; },
        [](CodeGen &c) { c.mov(eax, 0); c.add(rcx, rdx); c.adc(rax, 0); }},
    {"sbb takes the borrow", [](U64 a, U64 b) { return a < b ? ~U64{0} : 0; },
        [](CodeGen &c) { c.mov(eax, 0); c.cmp(rcx, rdx); c.sbb(rax, 0); }},
    {"movzx", [](U64 a, U64 b) { return (a & 0xff) + (b & 0xffff); },
        [](CodeGen &c) { c.mov(rsi, rcx); c.movzx(eax, sil); c.movzx(rdx, dx); c.add(rax, rdx); }},
    {"movsx", [](U64 a, U64 b) { return U64(std::int8_t(a)) + U64(std::int32_t(b)); },
        [](CodeGen &c) { c.movsx(rax, cl); c.movsx(rdx, edx); c.add(rax, rdx); }},
    {"ror into another register", [](U64 a, U64 b) { return std::rotr(a, 9) ^ std::rotr(U32(b), 8); },
        [](CodeGen &c) { c.ror(r9, rcx, 9); c.ror(eax, edx, 8); c.xor_(rax, r9); }},
    {"bextr", [](U64 a, U64 b) { return (a >> 40 & 0xfff) ^ (U32(b) >> 27 & 0xff); },
        [](CodeGen &c) { c.mov(r10, 0x770c28); c.bextr(r9, rcx, 40, 12, r10); c.mov(r8, 0x81b); c.bextr(eax, edx, 27, 8, r8); c.xor_(rax, r9); }},
    {"shifts by a constant", [](U64 a, U64) { return (a << 3) ^ (a >> 1) ^ U64(std::int64_t(a) >> 7) ^ std::rotr(a, 13); },
        [](CodeGen &c) {
            c.mov(rax, rcx); c.shl(rax, 3); c.mov(rdx, rcx); c.shr(rdx, 1); c.xor_(rax, rdx);
            c.mov(rdx, rcx); c.sar(rdx, 7); c.xor_(rax, rdx); c.ror(rcx, 13); c.xor_(rax, rcx);
        }},
    {"shift by cl", [](U64 a, U64 b) { return U64{U32(b) << (a & 31)}; }, [](CodeGen &c) { c.shlCl(edx); c.mov(eax, edx); }},
    {"shrd", [](U64 a, U64 b) { return a >> 9 | b << 55; }, [](CodeGen &c) { c.shrd(rcx, rdx, 9); c.mov(rax, rcx); }},
    {"mul high", [](U64 a, U64 b) { return U64((unsigned __int128)a * b >> 64); },
        [](CodeGen &c) { c.mov(rax, rcx); c.mul(rdx); c.mov(rax, rdx); }},
    {"imul high", [](U64 a, U64 b) { return U64((__int128)std::int64_t(a) * std::int64_t(b) >> 64); },
        [](CodeGen &c) { c.mov(rax, rcx); c.imul(rdx); c.mov(rax, rdx); }},
    {"imul low", [](U64 a, U64 b) { return a * b; }, [](CodeGen &c) { c.imul(rcx, rdx); c.mov(rax, rcx); }},
    {"div", [](U64 a, U64 b) { return b ? a / b * 3 + a % b : 0; },
        [](CodeGen &c) {
            CGLabel zero;
            c.mov(eax, 0); c.mov(r8, rdx); c.test(r8, r8); c.jump(C::Zero, zero);
            c.mov(rax, rcx); c.mov(edx, 0); c.div(r8); c.lea(rax, memory(rax, rax, 2)); c.add(rax, rdx);
            c.bind(zero);
        }},
    {"idiv", [](U64 a, U64) { return U64(std::int64_t(a) / -7); },
        [](CodeGen &c) { c.mov(rax, rcx); c.signExtendRax(8); c.mov(r9, -7); c.idiv(r9); }},
    {"bswap", [](U64 a, U64 b) { return __builtin_bswap64(a) + __builtin_bswap32(U32(b)); },
        [](CodeGen &c) { c.bswap(rcx); c.bswap(edx); c.mov(rax, rcx); c.add(rax, rdx); }},
    {"set and cmov", [](U64 a, U64 b) { return (std::int64_t(a) < std::int64_t(b) ? a : b) + (a < b); },
        [](CodeGen &c) { c.mov(esi, 0); c.mov(rax, rdx); c.cmp(rcx, rdx); c.set(C::Below, sil); c.cmov(C::Less, rax, rcx); c.add(rax, rsi); }},
    {"bt, bsr", [](U64 a, U64 b) { return (a >> 40 & 1) + (b ? 63 - std::countl_zero(b) : 0) * 2; },
        [](CodeGen &c) {
            CGLabel zero;
            c.mov(eax, 0); c.bsr(r9, rdx); c.jump(C::Zero, zero); c.lea(rax, memory(r9, r9, 1)); c.bind(zero);
            c.bt(rcx, 40); c.adc(rax, 0);
        }},
    {"push, pop", [](U64 a, U64 b) { return a - b; },
        [](CodeGen &c) { c.push(rcx); c.push(rdx); c.pop(r9); c.pop(r8); c.sub(r8, r9); c.mov(rax, r8); }},
    {"vector moves", [](U64 a, U64) { return a; }, [](CodeGen &c) { c.movq(xmm3, rcx); c.movq(rax, xmm3); }},
};

TEST(CodeGen, InstructionsComputeWhatTheySay)
{
    for (const Case &test : cases) {
        Routine routine;
        routine.code.push(rsi);
        test.emit(routine.code);
        routine.code.pop(rsi);
        routine.code.ret();
        for (U64 a : samples) {
            for (U64 b : samples)
                EXPECT_EQ(routine(a, b), test.expected(a, b)) << test.instruction << std::hex << " of " << a << ", " << b;
        }
    }
}

struct Block {
    U64 values[16]{};
    std::uint8_t small = 0x90;
    std::uint16_t half = 0x8765;
    U32 word = 0x87654321;
};

// Every base register has an encoding of its own when there is no displacement, and rsp and r12 always do.
TEST(CodeGen, AddressesMemoryThroughEveryRegister)
{
    Block block;
    for (unsigned i = 0; i < 16; ++i)
        block.values[i] = 100 + i;
    for (unsigned number = 0; number < 16; ++number) {
        if (number == rsp.number)
            continue;
        for (int displacement : {0, 8, -8, 1 << 20}) {
            const HostRegister base{std::uint8_t(number), 8};
            const HostRegister index = base == rdx ? r9 : rdx;
            const HostRegister result = base == r10 ? r11 : r10;
            Routine routine;
            CodeGen &code = routine.code;
            code.push(base);
            code.mov(base, rcx);
            code.mov(index, 2);
            code.mov(result, memory(base, displacement));
            code.add(result, memory(base, index, 8, displacement));
            code.pop(base);
            code.mov(rax, result);
            code.ret();
            EXPECT_EQ(routine(U64(&block.values[4]) - displacement), 104u + 106u)
                << "base " << number << ", displacement " << displacement;
        }
    }
}

TEST(CodeGen, ReachesVariablesNearTheBaseAndFarAway)
{
    Block near, before = near;
    static Block far;
    for (bool relative : {false, true}) {
        for (Block *block : {&near, &far}) {
            *block = before;
            Routine routine(&near.values[8]);
            CodeGen &code = routine.code;
            code.push(rbx);
            code.setBaseRelative(false);
            code.mov(rbx, static_cast<const void *>(&near.values[8]));
            code.setBaseRelative(relative);
            code.movsx(rax, variable(&block->small));
            code.movsx(rdx, variable(&block->word));
            code.add(rax, rdx);
            code.movzx(edx, variable(&block->half));
            code.add(rax, rdx);
            code.mov(variable(&block->values[0]), -2);
            code.add(variable(&block->values[0]), rax);
            code.mov(variable(&block->half), 7);
            code.cmp(variable(&block->small), 0x90);
            code.set(C::Equal, variable(&block->small));
            code.pop(rbx);
            code.ret();
            const U64 sum = U64(std::int8_t(0x90)) + U64(std::int32_t(0x87654321)) + 0x8765;
            EXPECT_EQ(routine(), sum);
            EXPECT_EQ(block->values[0], sum - 2);
            EXPECT_EQ(block->half, 7);
            EXPECT_EQ(block->small, 1);
        }
    }
}

TEST(CodeGen, LoadsConstantsOfEverySize)
{
    int object = 0;
    for (U64 value : {U64{0}, U64{0x7fffffff}, U64{0x80000000}, U64{0xffffffff}, U64{0x100000000}, ~U64{0}, ~U64{0x7fffffff},
             ~U64{0x80000000}, U64(&object) + 12}) {
        Routine routine(&object);
        routine.code.push(rbx);
        routine.code.setBaseRelative(false);
        routine.code.mov(rbx, static_cast<const void *>(&object));
        routine.code.setBaseRelative(true);
        routine.code.mov(r9, value);
        routine.code.mov(rax, r9);
        routine.code.pop(rbx);
        routine.code.ret();
        EXPECT_EQ(routine(), value);
    }
}

// Loops backwards and jumps forwards over more code than one block holds.
TEST(CodeGen, GoesOnInTheNextBlockUnnoticed)
{
    Routine routine;
    CodeGen &code = routine.code;
    CGLabel again, done, skipped;
    code.mov(eax, 0);
    code.bind(again);
    code.cmp(rcx, 0);
    code.jump(C::Equal, done);
    for (int i = 0; i < 5000; ++i)
        code.add(rax, i);
    code.jump(skipped);
    code.mov(eax, 0);
    code.bind(skipped);
    code.sub(rcx, 1);
    code.jump(again);
    code.bind(done);
    code.ret();
    EXPECT_EQ(routine(3), 3u * 4999 * 5000 / 2);
}

// However near the end of a block they begin.
TEST(CodeGen, KeepsShortJumpsInOneBlock)
{
    Routine routine;
    CodeGen &code = routine.code;
    code.mov(eax, 0);
    for (int i = 0; i < 500; ++i) {
        NearLabel isSmall;
        code.keepTogether(40);
        code.cmp(rcx, i);
        code.jump(C::LessOrEqual, isSmall);
        code.cmp(rcx, 2 * i);
        code.jump(C::LessOrEqual, isSmall);
        code.add(rax, 1);
        code.bind(isSmall);
        code.lea(rcx, memory(rcx, i % 3 - 1));
    }
    code.ret();
    EXPECT_EQ(routine(400), 200u);
}

U64 QUORIN_HOST_CALL digits(U64 a, U32 b, int c, U64 d, U64 e, U32 f)
{
    alignas(16) volatile char aligned[16];
    if (reinterpret_cast<U64>(aligned) % 16)
        return 0;
    return a + 10 * b + 100 * c + 1000 * d + 10000 * e + 100000 * f;
}

struct Counter {
    virtual ~Counter() = default;
    virtual int add(int n) { return total += n; }
    int total = 0;
};

TEST(HostCall, PutsArgumentsInPlaceWhereverTheyComeFrom)
{
    U32 two = 2;
    for (unsigned pushed : {0, 1}) {
        Routine routine;
        CodeGen &code = routine.code;
        for (unsigned i = 0; i < pushed; ++i)
            code.push(rcx);
        // rcx, rdx and r8 change places.
        code.callHost(digits, rdx, r8d, ecx, 4, variable(&two), r9d);
        for (unsigned i = 0; i < pushed; ++i)
            code.pop(rcx);
        code.ret();
        EXPECT_EQ(routine(3, 1ull << 40 | 1, 2, 6), (1ull << 40) + 624321);
    }
}

// In one block of code and the next, and where a jump comes right after.
TEST(HostCall, RestoresR10AsFarVariablesDo)
{
    static U64 far;
    U64 kept = 3;
    Counter counter;
    Routine routine(&kept);
    CodeGen &code = routine.code;
    code.push(rbx);
    code.setBaseRelative(false);
    code.mov(rbx, static_cast<const void *>(&kept));
    code.setBaseRelative(true);
    code.inR10 = &kept;
    code.restoreR10();
    for (int i = 0; i < 200; ++i) {
        CGLabel next;
        code.add(variable(&far), 100);
        code.jump(C::NotZero, next);
        code.bind(next);
        code.mov(rdx, r10);
        code.add(variable(&far), rdx);
        code.callHost(hostRoutine<&Counter::add>, &counter, edx);
    }
    code.mov(rax, r10);
    code.pop(rbx);
    code.ret();
    EXPECT_EQ(routine(), 3u);
    EXPECT_EQ(far, 200u * 103);
    EXPECT_EQ(counter.total, 200 * 3);
}

TEST(HostCall, CallsMemberFunctions)
{
    Counter counter;
    Routine routine;
    routine.code.callHost(hostRoutine<&Counter::add>, &counter, ecx);
    routine.code.ret();
    routine(5);
    EXPECT_EQ(routine(7), 12u);
}

} // namespace
