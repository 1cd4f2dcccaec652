// Tests the operations of the code generator that calculate, by comparison with the architecture's definitions.

#include "CodeGen/GuestMachine.h"

#include <gtest/gtest.h>

#include <bit>

namespace {

using U64 = std::uint64_t;
using U32 = std::uint32_t;
using I64 = std::int64_t;
using I32 = std::int32_t;

constexpr Reg zero{guest::zero}, stackPointer{guest::sp};
// All pairs of these serve as a and b. They sit at the edges of bytes, words and doublewords,
// where signs and carries change; 31, 33 and 64 also try shift amounts around the limits of the
// two widths.
constexpr U64 samples[] = {0, 1, 2, 31, 33, 64, 0x7f, 0x80, 0xffff8000, 0x7fffffff, 0x80000000, 0xffffffff, 0x100000000,
    0x123456789abcdef0, 0x7fffffffffffffff, 0x8000000000000000, ~U64{0}};

// What an instruction should leave in x0 and in the flags, packed as N = 8, Z = 4, C = 2 and V =
// 1.
struct Result {
    U64 value;
    unsigned nzcv;
};

// The architecture's definitions, with the width in bits.
U64 truncate(unsigned width, U64 value)
{
    // A shift by 64 would be undefined in C++, so the full width is treated apart.
    return width == 64 ? value : value & ((U64{1} << width) - 1);
}

I64 asSigned(unsigned width, U64 value)
{
    // Moves the sign bit of the narrow value up to bit 63 and lets the arithmetic shift copy it
    // back down: 0x80000000 with a width of 32 becomes 0xffffffff80000000. Bits above the width
    // are pushed out and don't matter.
    return I64(value << (64 - width)) >> (64 - width);
}

// Subtractions are expected through here too: they pass ~b and a carry of 1, because a + ~b + 1 is
// a - b. The sums are formed in 128 bits, where they can't overflow, so comparing them with the
// narrow result tells whether it lost anything.
Result addWithCarry(unsigned width, U64 a, U64 b, unsigned carry)
{
    using Wide = unsigned __int128;
    // Callers hand in ~b in 64 bits, and its ones above bit 31 would spoil the carry of a 32-bit
    // sum if they stayed.
    a = truncate(width, a);
    b = truncate(width, b);
    const Wide unsignedSum = Wide{a} + b + carry;
    const __int128 signedSum = __int128{asSigned(width, a)} + asSigned(width, b) + carry;
    const U64 result = truncate(width, U64(unsignedSum));
    // C says that the unsigned sum didn't fit, V that the signed one didn't. For 0x7fffffff + 1 in
    // 32 bits the result is 0x80000000: the unsigned sum fits, but the signed sum is positive and
    // the result reads as negative, so N and V are set and the flags are 9.
    const unsigned n = result >> (width - 1), z = result == 0, c = unsignedSum != result, v = signedSum != asSigned(width, result);
    return {result, n << 3 | z << 2 | c << 1 | v};
}

Result logical(unsigned width, U64 value)
{
    value = truncate(width, value);
    return {value, unsigned(value >> (width - 1)) << 3 | unsigned(value == 0) << 2};
}

// The upper three bits of the condition choose a test and the lowest bit inverts it, except that
// 15 holds like 14. For condition 1 (not equal) with Z set, base[0] is true and the inversion
// makes the answer false.
bool holds(unsigned condition, unsigned nzcv)
{
    const bool n = nzcv & 8, z = nzcv & 4, c = nzcv & 2, v = nzcv & 1;
    const bool base[] = {z, c, n, v, c && !z, n == v, n == v && !z, true};
    return base[condition / 2] != (condition % 2 && condition != 15);
}

// x0 becomes the result for a in x1 and b in x2.
struct Case {
    const char *instruction;
    std::function<void(Compiler &)> emit;
    std::function<Result(U64 a, U64 b, unsigned nzcv)> expected;
};

// Translates each case once and runs it for 17 * 17 * 3 = 867 combinations of operands and flags.
// A failed ASSERT returns from this function and so skips the remaining cases of the call, but the
// calling test goes on.
void check(const std::vector<Case> &cases)
{
    for (const Case &test : cases) {
        GuestMachine machine({test.emit});
        for (U64 a : samples) {
            for (U64 b : samples) {
                for (unsigned nzcv : {0u, 15u, 2u}) {
                    // Cases whose instruction doesn't write x0 expect to find this pattern again,
                    // and a 32-bit instruction that fails to clear the upper half of x0 is given
                    // away by it.
                    machine.x(0) = 0x5555555555555555;
                    machine.x(1) = a;
                    machine.x(2) = b;
                    machine.core.state.setNZCV(nzcv << 28);
                    machine.run();
                    const Result expected = test.expected(a, b, nzcv);
                    ASSERT_EQ(machine.x(0), expected.value) << test.instruction << std::hex << " of " << a << ", " << b << ", flags " << nzcv;
                    ASSERT_EQ(machine.nzcv(), expected.nzcv) << test.instruction << std::hex << " of " << a << ", " << b << ", flags " << nzcv;
                }
            }
        }
    }
}

using C = Compiler;

TEST(Calculations, AddAndSubtractWithAllFlags)
{
    std::vector<Case> cases;
    const struct {
        const char *name;
        void (C::*narrow)(bool, Reg, Reg, Reg, ShiftType, U32);
        void (C::*wide)(bool, Reg, Reg, Reg, ShiftType, U32);
        bool subtract, withCarry;
    } operations[] = {
        {"ADD", &C::addShiftedRegister, &C::addShiftedRegister64, false, false},
        {"SUB", &C::subShiftedRegister, &C::subShiftedRegister64, true, false},
        {"ADC", &C::adcShiftedRegister, &C::adcShiftedRegister64, false, true},
        {"SBC", &C::sbcShiftedRegister, &C::sbcShiftedRegister64, true, true},
    };
    for (const auto &operation : operations) {
        for (unsigned width : {32u, 64u}) {
            for (bool setFlags : {false, true}) {
                const auto method = width == 32 ? operation.narrow : operation.wide;
                // The lambdas run later, inside check(), so they copy the loop's variables, the
                // table entry included, instead of referring to them.
                cases.push_back({operation.name, [=](C &c) { (c.*method)(setFlags, x(0), x(1), x(2), shiftNone, 0); },
                    [=](U64 a, U64 b, unsigned nzcv) {
                        // Operations with carry take C, bit 1 of the packed flags; the others take
                        // the constant that makes a plain addition (0) or subtraction (1). SBC of
                        // 5 and 3 gives 5 + ~3 + 0 = 1 with C clear, and 2 with C set.
                        const unsigned carry = operation.withCarry ? nzcv >> 1 & 1 : operation.subtract;
                        const Result result = addWithCarry(width, a, operation.subtract ? ~b : b, carry);
                        return Result{result.value, setFlags ? result.nzcv : nzcv};
                    }});
            }
        }
    }
    check(cases);
}

TEST(Calculations, LogicClearsCarryAndOverflow)
{
    std::vector<Case> cases;
    const struct {
        const char *name;
        void (C::*narrow)(bool, Reg, Reg, Reg, ShiftType, U32);
        void (C::*wide)(bool, Reg, Reg, Reg, ShiftType, U32);
        U64 (*result)(U64, U64);
    } operations[] = {
        {"AND", &C::andShiftedRegister, &C::andShiftedRegister64, [](U64 a, U64 b) { return a & b; }},
        {"BIC", &C::bicShiftedRegister, &C::bicShiftedRegister64, [](U64 a, U64 b) { return a & ~b; }},
        {"ORR", &C::orrShiftedRegister, &C::orrShiftedRegister64, [](U64 a, U64 b) { return a | b; }},
        {"ORN", &C::ornShiftedRegister, &C::ornShiftedRegister64, [](U64 a, U64 b) { return a | ~b; }},
        {"EOR", &C::eorShiftedRegister, &C::eorShiftedRegister64, [](U64 a, U64 b) { return a ^ b; }},
        {"EON", &C::eonShiftedRegister, &C::eonShiftedRegister64, [](U64 a, U64 b) { return a ^ ~b; }},
    };
    for (const auto &operation : operations) {
        for (unsigned width : {32u, 64u}) {
            for (bool setFlags : {false, true}) {
                const auto method = width == 32 ? operation.narrow : operation.wide;
                cases.push_back({operation.name, [=](C &c) { (c.*method)(setFlags, x(0), x(1), x(2), shiftNone, 0); },
                    [=](U64 a, U64 b, unsigned nzcv) {
                        // Calculating in 64 bits serves both widths, because no bit influences
                        // another here and logical() cuts the result.
                        const Result result = logical(width, operation.result(a, b));
                        return Result{result.value, setFlags ? result.nzcv : nzcv};
                    }});
            }
        }
    }
    check(cases);
}

TEST(Calculations, ShiftTheSecondOperand)
{
    std::vector<Case> cases;
    // The result can have stray bits above a width of 32, which the callers cut off. The amount
    // has to be less than the width.
    const auto shifted = [](unsigned width, ShiftType type, U64 b, unsigned amount) -> U64 {
        const U64 value = truncate(width, b);
        switch (type) {
        case shiftLsl: return b << amount;
        case shiftLsr: return value >> amount;
        case shiftAsr: return asSigned(width, b) >> amount;
        // For an amount of 0 the left shift would be by the whole width, which is undefined in 64
        // bits.
        case shiftRor: return amount ? value >> amount | value << (width - amount) : value;
        case extendUxtb: return U64(std::uint8_t(b)) << amount;
        case extendUxth: return U64(std::uint16_t(b)) << amount;
        case extendUxtw: return U64(U32(b)) << amount;
        // The extension comes before the shift: 0x80 as a signed byte, shifted by 4, gives
        // 0xfffffffffffff800.
        case extendSxtb: return U64(I64(std::int8_t(b))) << amount;
        case extendSxth: return U64(I64(std::int16_t(b))) << amount;
        case extendSxtw: return U64(I64(I32(b))) << amount;
        default: return b;
        }
    };
    for (ShiftType type : {shiftLsl, shiftLsr, shiftAsr, shiftRor, extendUxtb, extendUxth, extendUxtw, extendSxtb, extendSxth, extendSxtw}) {
        for (unsigned width : {32u, 64u}) {
            for (unsigned amount : {0u, 1u, 4u, 17u, width - 1}) {
                // Relies on the enumeration listing the extensions behind the shifts. An extended
                // operand can be shifted left by 4 places at most.
                if (type >= extendUxtb && amount > 4)
                    continue;
                // EOR lets each bit of the second operand show in the result, where AND or ORR
                // would hide some.
                cases.push_back({"EOR, shifted",
                    [=](C &c) {
                        if (width == 32)
                            c.eorShiftedRegister(false, x(0), x(1), x(2), type, amount);
                        else
                            c.eorShiftedRegister64(false, x(0), x(1), x(2), type, amount);
                    },
                    [=](U64 a, U64 b, unsigned nzcv) { return Result{truncate(width, a ^ shifted(width, type, b, amount)), nzcv}; }});
            }
        }
        if (type > shiftRor)
            continue;
        // Here a is the value and b the amount, of which the remainder by the width counts: 33
        // shifts by 1 in 32 bits but by 33 in 64, and 64 shifts by nothing in either.
        cases.push_back({"shift by a register, 32", [=](C &c) { c.moveRegisterShiftedRegister(x(0), x(1), type, x(2)); },
            [=](U64 a, U64 b, unsigned nzcv) { return Result{truncate(32, shifted(32, type, a, b % 32)), nzcv}; }});
        cases.push_back({"shift by a register, 64", [=](C &c) { c.shiftVariable64(x(0), x(1), type, x(2)); },
            [=](U64 a, U64 b, unsigned nzcv) { return Result{shifted(64, type, a, b % 64), nzcv}; }});
    }
    check(cases);
}

TEST(Calculations, TakeConstants)
{
    std::vector<Case> cases;
    for (U64 constant : {U64{0}, U64{1}, U64{0xfff000}, U64{0xffffffff}, U64{0x80000000}, U64{0x00ff00ff00ff00ff}, ~U64{0xff}}) {
        const U32 narrow = U32(constant);
        // Adds three cases per operation: 32 bits with flags, 64 bits without and 64 bits with
        // them. The lambdas it stores copy constant and narrow, which are gone by the time check()
        // runs.
        const auto all = [&](const char *name, void (C::*narrowMethod)(bool, Reg, Reg, U32), void (C::*wideMethod)(bool, Reg, Reg, U64),
                             std::function<Result(unsigned, U64, U64)> result) {
            cases.push_back({name, [=](C &c) { (c.*narrowMethod)(true, x(0), x(1), narrow); },
                [=](U64 a, U64, unsigned) { return result(32, a, narrow); }});
            cases.push_back({name, [=](C &c) { (c.*wideMethod)(false, x(0), x(1), constant); },
                [=](U64 a, U64, unsigned nzcv) { return Result{result(64, a, constant).value, nzcv}; }});
            cases.push_back({name, [=](C &c) { (c.*wideMethod)(true, x(0), x(1), constant); },
                [=](U64 a, U64, unsigned) { return result(64, a, constant); }});
        };
        all("AND", &C::andImmediate, &C::andImmediate64, [](unsigned width, U64 a, U64 b) { return logical(width, a & b); });
        all("ORR", &C::orrImmediate, &C::orrImmediate64, [](unsigned width, U64 a, U64 b) { return logical(width, a | b); });
        all("EOR", &C::eorImmediate, &C::eorImmediate64, [](unsigned width, U64 a, U64 b) { return logical(width, a ^ b); });
        all("ADD", &C::addImmediate, &C::addImmediate64, [](unsigned width, U64 a, U64 b) { return addWithCarry(width, a, b, 0); });
        // Subtracting 0 must set C, since a + ~0 + 1 carries out: 5 - 0 gives 5 with flags 2.
        all("SUB", &C::subImmediate, &C::subImmediate64, [](unsigned width, U64 a, U64 b) { return addWithCarry(width, a, ~b, 1); });
        cases.push_back({"MOV 64", [=](C &c) { c.moveImmediate64(x(0), constant); }, [=](U64, U64, unsigned nzcv) { return Result{constant, nzcv}; }});
        cases.push_back({"MOV 32", [=](C &c) { c.moveImmediate(x(0), narrow); }, [=](U64, U64, unsigned nzcv) { return Result{narrow, nzcv}; }});
    }
    for (unsigned index = 0; index < 4; ++index) {
        // The multiplication binds before the shift. For index 1 the field is 0xffff0000 and the
        // value 0x92340000, so the pattern that check() puts into x0 becomes 0x5555555592345555.
        const U64 field = U64{0xffff} << 16 * index, value = U64{0x9234} << 16 * index;
        cases.push_back({"MOVK 64", [=](C &c) { c.moveKeepHalfword64(x(0), 0x9234, index); },
            [=](U64, U64, unsigned nzcv) { return Result{(0x5555555555555555 & ~field) | value, nzcv}; }});
        // A 32-bit register has just two halfwords, and writing one also clears the upper half of
        // x0.
        if (index < 2)
            cases.push_back({"MOVK 32", [=](C &c) { c.moveKeepHalfword(x(0), 0x9234, index); },
                [=](U64, U64, unsigned nzcv) { return Result{(0x55555555 & ~field) | value, nzcv}; }});
    }
    // The code starts at 0x4000. ADRP counts pages of 0x1000 bytes, so -3 leads to 0x1000; ADR
    // below counts bytes, so -5 leads to 0x3ffb.
    cases.push_back({"ADRP", [](C &c) { c.addressOfPage(x(0), -3); }, [](U64, U64, unsigned nzcv) { return Result{0x1000, nzcv}; }});
    cases.push_back({"ADR", [](C &c) { c.addressOfAlignedPc(x(0), -5); }, [](U64, U64, unsigned nzcv) { return Result{0x3ffb, nzcv}; }});
    check(cases);
}

// The zero register reads as zero and swallows results; the stack pointer is a register like any other.
TEST(Calculations, KnowTheSpecialRegisters)
{
    check({
        {"CMP", [](C &c) { c.subShiftedRegister64(true, zero, x(1), x(2), shiftNone, 0); },
            [](U64 a, U64 b, unsigned) { return Result{0x5555555555555555, addWithCarry(64, a, ~b, 1).nzcv}; }},
        {"NEGS", [](C &c) { c.subShiftedRegister(true, x(0), zero, x(2), shiftNone, 0); }, [](U64, U64 b, unsigned) { return addWithCarry(32, 0, ~b, 1); }},
        {"MOV 32 clears the upper half", [](C &c) { c.orrShiftedRegister(false, x(0), zero, x(1), shiftNone, 0); },
            [](U64 a, U64, unsigned nzcv) { return Result{U32(a), nzcv}; }},
        {"MVN", [](C &c) { c.ornShiftedRegister64(false, x(0), zero, x(1), shiftNone, 0); }, [](U64 a, U64, unsigned nzcv) { return Result{~a, nzcv}; }},
    });

    // check() doesn't set the stack pointer, so this runs apart. The first instruction has it as
    // source and target, the second copies it to x0: 0x1000 + 16 = 0x1010.
    GuestMachine machine({[](C &c) { c.addImmediate64(false, stackPointer, stackPointer, 16); }, [](C &c) { c.addImmediate64(false, x(0), stackPointer, 0); }});
    machine.core.state.sp = 0x1000;
    machine.run();
    EXPECT_EQ(machine.x(0), 0x1010u);
}

TEST(Calculations, SelectAndCompareUnderEveryCondition)
{
    for (unsigned condition = 0; condition < 16; ++condition) {
        std::vector<Case> cases;
        // The last register, x1, is taken if the condition holds; the middle one, x2, is altered
        // and taken if it fails. The alteration is calculated in 64 bits and cut to the width
        // afterwards.
        const auto select = [&](const char *name, unsigned width, void (C::*method)(Reg, Reg, Reg, U32), U64 (*otherwise)(U64)) {
            cases.push_back({name, [=](C &c) { (c.*method)(x(0), x(2), x(1), condition); },
                [=](U64 a, U64 b, unsigned nzcv) { return Result{truncate(width, holds(condition, nzcv) ? a : otherwise(b)), nzcv}; }});
        };
        select("CSEL", 64, &C::conditionalSelect64, [](U64 b) { return b; });
        select("CSINC", 32, &C::conditionalSelectIncrement, [](U64 b) { return b + 1; });
        select("CSINV", 32, &C::conditionalSelectInvert, [](U64 b) { return ~b; });
        select("CSNEG", 64, &C::conditionalSelectNegate64, [](U64 b) { return 0 - b; });
        // The last argument is the set of flags to load when the condition fails and no comparison
        // takes place.
        cases.push_back({"CCMP", [=](C &c) { c.conditionalCompareRegister(x(1), x(2), condition, 9); },
            [=](U64 a, U64 b, unsigned nzcv) { return Result{0x5555555555555555, holds(condition, nzcv) ? addWithCarry(32, a, ~b, 1).nzcv : 9}; }});
        cases.push_back({"CCMN, constant", [=](C &c) { c.conditionalCompareNegativeImmediate64(31, x(1), condition, 6); },
            [=](U64 a, U64, unsigned nzcv) { return Result{0x5555555555555555, holds(condition, nzcv) ? addWithCarry(64, a, 31, 0).nzcv : 6}; }});
        check(cases);

        // check() tries three sets of flags, this loop all sixteen. With 1 in x1 and 0 in x2, x0
        // says directly whether the condition held.
        for (unsigned nzcv = 0; nzcv < 16; ++nzcv) {
            GuestMachine machine({[=](C &c) { c.conditionalSelect64(x(0), x(2), x(1), condition); }});
            machine.x(1) = 1;
            machine.core.state.setNZCV(nzcv << 28);
            machine.run();
            EXPECT_EQ(machine.x(0), holds(condition, nzcv)) << "condition " << condition << ", flags " << nzcv;
        }
    }
}

TEST(Calculations, ConditionsHoldBehindTheComparisonAndWhenEnteredFromElsewhere)
{
    constexpr U64 lowest = U64{1} << 63;
    const U64 values[] = {0, 1, 2, lowest - 1, lowest, ~U64{0}};
    const std::function<void(C &)> comparisons[] = {
        [](C &c) { c.subShiftedRegister64(true, zero, x(1), x(2), shiftNone, 0); },
        [](C &c) { c.addShiftedRegister64(true, zero, x(1), x(2), shiftNone, 0); },
        [](C &c) { c.andShiftedRegister64(true, zero, x(1), x(2), shiftNone, 0); },
    };
    for (const auto &comparison : comparisons)
        for (unsigned condition = 0; condition < 16; ++condition) {
            // The second instruction branches by 0x2000 if the condition holds. If it fails,
            // conditionalSkip goes to the label and the block ends at start + 8, which is how
            // branches() below tells the two apart.
            GuestMachine machine({comparison, [=](C &c) {
                                      CGLabel failed;
                                      c.conditionalSkip(condition, failed, BranchType::Immediate);
                                      c.branchImmediate(false, 0x2000);
                                      c.placeLabel(failed);
                                  }});
            const auto branches = [&] { return machine.core.state.pc != GuestMachine::start + 8; };
            for (U64 a : values)
                for (U64 b : values) {
                    machine.x(1) = a;
                    machine.x(2) = b;
                    machine.run();
                    // The expectation uses the flags that the comparison itself left, so this
                    // checks that the branch agrees with them, not that the flags are right.
                    EXPECT_EQ(branches(), holds(condition, machine.nzcv())) << "condition " << condition << ": " << a << ", " << b;
                }
            for (unsigned nzcv = 0; nzcv < 16; ++nzcv) {
                machine.core.state.setNZCV(nzcv << 28);
                // Enters at the branch, so no comparison has run. The condition has to come from
                // the flags in the state; code that relied on what the comparison leaves behind
                // would fail here.
                machine.run(GuestMachine::start + 4);
                EXPECT_EQ(branches(), holds(condition, nzcv)) << "condition " << condition << ", flags " << nzcv;
            }
        }
}

TEST(Calculations, ChangeTheConditionFlagsAlone)
{
    constexpr U64 unchanged = 0x5555555555555555;
    // N is the top bit of the small value, Z tells that it is 0, C stays, and V is set if the next
    // higher bit differs from the top one. For SETF8 of 0x80 these bits are 1 and 0, so N and V
    // are set: 9, or 11 if C was set.
    const auto small = [](unsigned width) {
        return [=](U64 a, U64, unsigned nzcv) {
            const unsigned sign = a >> (width - 1) & 1, above = a >> width & 1;
            return Result{unchanged, sign << 3 | unsigned(truncate(width, a) == 0) << 2 | (nzcv & 2) | (sign ^ above)};
        };
    };
    // RMIF with a mask of 6 replaces Z and C and keeps N and V. A shift can stand for the rotation
    // because bits 2 and 1 of the result come from bits 7 and 6 of x1.
    check({
        {"CFINV", [](C &c) { c.invertCarryFlag(); }, [](U64, U64, unsigned nzcv) { return Result{unchanged, nzcv ^ 2}; }},
        {"SETF8", [](C &c) { c.setFlagsFromByte(x(1)); }, small(8)},
        {"SETF16", [](C &c) { c.setFlagsFromHalfword(x(1)); }, small(16)},
        {"RMIF", [](C &c) { c.rotateMaskInsertFlags(5, x(1), 6); },
            [](U64 a, U64, unsigned nzcv) { return Result{unchanged, (nzcv & 9) | (unsigned(a >> 5) & 6)}; }},
    });

    // The flags for less, equal, greater and unordered, as comparisons of this architecture set them, and in the external format (AXFLAG).
    const unsigned own[] = {8, 6, 2, 3}, external[] = {0, 6, 2, 4};
    for (unsigned i = 0; i < 4; ++i) {
        GuestMachine machine({[](C &c) { c.convertFlagsToExternal(); }});
        machine.core.state.setNZCV(own[i] << 28);
        machine.run();
        EXPECT_EQ(machine.core.state.getNZCV() >> 28, external[i]);
        GuestMachine other({[](C &c) { c.convertFlagsFromExternal(); }});
        other.core.state.setNZCV(external[i] << 28);
        other.run();
        EXPECT_EQ(other.core.state.getNZCV() >> 28, own[i]);
    }
}

TEST(Calculations, MoveBitFields)
{
    for (unsigned width : {32u, 64u}) {
        for (unsigned immr : {0u, 1u, 7u, 8u, 16u, 24u, width - 1}) {
            for (unsigned imms : {0u, 6u, 7u, 15u, 23u, 30u, 31u, width - 1}) {
                // The architecture's way: rotate, then mask what is inside the field and what is below its top.
                const auto rotated = [=](U64 a) { return truncate(width, immr ? truncate(width, a) >> immr | a << (width - immr) : a); };
                // The unsigned difference may wrap, which is harmless as the width is a power of
                // two. With width 32, immr 24 and imms 7 the remainder is 15 and the length 16, so
                // top is 0xffff.
                const unsigned length = (imms - immr) % width + 1;
                const U64 top = truncate(width, length == 64 ? ~U64{0} : (U64{1} << length) - 1);
                const U64 ones = imms + 1 == 64 ? ~U64{0} : (U64{1} << (imms + 1)) - 1;
                // Shows where the lowest imms + 1 bits of the source land. With immr 24 and imms
                // 7, 0xff goes to 0xff00: a byte moved left by 8.
                const U64 inside = rotated(ones);
                // Below the top, bits outside the field are 0; above it they take the sign. In the
                // same example a source of 0x80 gives 0x8000 by UBFM and 0xffff8000 by SBFM.
                const auto extend = [=](U64 a, U64 sign) { return (rotated(a) & inside & top) | (sign & ~top); };
                const auto form = [&](auto narrow, auto wide) {
                    return [=](C &c) { (c.*(width == 32 ? narrow : wide))(x(0), x(1), immr, imms); };
                };
                check({
                    {"UBFM", form(&C::unsignedBitfieldMove32, &C::unsignedBitfieldMove64),
                        [=](U64 a, U64, unsigned nzcv) { return Result{extend(a, 0), nzcv}; }},
                    {"SBFM", form(&C::signedBitfieldMove32, &C::signedBitfieldMove64),
                        [=](U64 a, U64, unsigned nzcv) { return Result{truncate(width, extend(a, a >> imms & 1 ? ~U64{0} : 0)), nzcv}; }},
                    {"BFM", form(&C::bitfieldMove32, &C::bitfieldMove64),
                        [=](U64 a, U64, unsigned nzcv) {
                            // BFM keeps what x0 held outside the field: with a mask of 0xff00 and
                            // a source of 0x80, 0x55555555 becomes 0x55558055.
                            const U64 old = truncate(width, 0x5555555555555555), mask = inside & top;
                            return Result{(old & ~mask) | (rotated(a) & mask), nzcv};
                        }},
                });
            }
        }
    }
}

// Fetches each bit from the position with the mask's bits inverted. In 32 bits, 31 reverses all
// bits, 24 the bytes of the word and 8 the bytes of each halfword. The mask must be less than the
// width, so that bit ^ mask stays inside.
U64 reversed(U64 value, unsigned width, unsigned mask)
{
    U64 result = 0;
    for (unsigned bit = 0; bit < width; ++bit)
        result |= (value >> (bit ^ mask) & 1) << bit;
    return result;
}

TEST(Calculations, CountExtractAndReverseBits)
{
    // For 0, CLZ gives the whole width and CLS one less, since the sign bit itself isn't counted.
    // EXTR by 0 has an expectation of its own because a << 64 would be undefined.
    std::vector<Case> cases{
        {"CLZ 32", [](C &c) { c.countLeadingZeros32(x(0), x(1)); }, [](U64 a, U64, unsigned f) { return Result{U64(std::countl_zero(U32(a))), f}; }},
        {"CLZ 64", [](C &c) { c.countLeadingZeros64(x(0), x(1)); }, [](U64 a, U64, unsigned f) { return Result{U64(std::countl_zero(a)), f}; }},
        {"CLS 32", [](C &c) { c.countLeadingSignBits32(x(0), x(1)); }, [](U64 a, U64, unsigned f) { return Result{U64(__builtin_clrsb(int(a))), f}; }},
        {"CLS 64", [](C &c) { c.countLeadingSignBits64(x(0), x(1)); }, [](U64 a, U64, unsigned f) { return Result{U64(__builtin_clrsbll(I64(a))), f}; }},
        {"EXTR 32", [](C &c) { c.extractRegister32(x(0), x(1), x(2), 9); }, [](U64 a, U64 b, unsigned f) { return Result{U32(U32(b) >> 9 | a << 23), f}; }},
        {"EXTR 64", [](C &c) { c.extractRegister64(x(0), x(1), x(2), 40); }, [](U64 a, U64 b, unsigned f) { return Result{b >> 40 | a << 24, f}; }},
        {"ROR", [](C &c) { c.extractRegister64(x(0), x(1), x(1), 40); }, [](U64 a, U64, unsigned f) { return Result{std::rotr(a, 40), f}; }},
        {"EXTR by 0", [](C &c) { c.extractRegister64(x(0), x(1), x(2), 0); }, [](U64, U64 b, unsigned f) { return Result{b, f}; }},
    };
    for (unsigned mask : {31u, 8u, 24u})
        cases.push_back({"reverse 32", [=](C &c) { c.reverse32(x(0), x(1), mask); }, [=](U64 a, U64, unsigned f) { return Result{reversed(a, 32, mask), f}; }});
    for (unsigned mask : {63u, 8u, 24u, 56u})
        cases.push_back({"reverse 64", [=](C &c) { c.reverse64(x(0), x(1), mask); }, [=](U64 a, U64, unsigned f) { return Result{reversed(a, 64, mask), f}; }});
    check(cases);
}

TEST(Calculations, MultiplyAndDivide)
{
    // Two quotients that C++ leaves undefined are spelled out: division by zero gives 0, and the
    // lowest number divided by -1 gives itself. Dividing by -1 is done as an unsigned negation:
    // -2^31 becomes 2^31, which read as 32 bits is -2^31 again. The check for a negative -1 keeps
    // unsigned types out of that branch.
    const auto quotient = [](auto a, auto b) { return b == 0 ? decltype(a){0} : b == decltype(b)(-1) && decltype(a)(-1) < 0 ? decltype(a)(0 - U64(a)) : decltype(a)(a / b); };
    // In several cases x1 is a factor and also the number added to, so a turns up twice in the
    // expectation. SMADDL and UMSUBL extend the lower halves of the factors but use all 64 bits of
    // that number.
    check({
        {"MADD 32", [](C &c) { c.multiply(false, true, x(0), x(1), x(2), x(1)); }, [](U64 a, U64 b, unsigned f) { return Result{U32(a * b + a), f}; }},
        {"MSUB 32", [](C &c) { c.multiplySubtract(x(0), x(1), x(2), x(1)); }, [](U64 a, U64 b, unsigned f) { return Result{U32(a - a * b), f}; }},
        {"MADD 64", [](C &c) { c.multiplyAdd64(true, x(0), x(1), x(2), x(1), true, false); }, [](U64 a, U64 b, unsigned f) { return Result{a + a * b, f}; }},
        {"MNEG 64", [](C &c) { c.multiplyAdd64(false, x(0), x(1), x(2), zero, true, false); }, [](U64 a, U64 b, unsigned f) { return Result{0 - a * b, f}; }},
        {"SMADDL", [](C &c) { c.multiplyAdd64(true, x(0), x(1), x(2), x(1), false, true); },
            [](U64 a, U64 b, unsigned f) { return Result{a + U64(I64(I32(a)) * I32(b)), f}; }},
        {"UMSUBL", [](C &c) { c.multiplyAdd64(false, x(0), x(1), x(2), x(1), false, false); },
            [](U64 a, U64 b, unsigned f) { return Result{a - U64(U32(a)) * U32(b), f}; }},
        {"SMULH", [](C &c) { c.signedMultiplyHigh64(x(0), x(1), x(2)); }, [](U64 a, U64 b, unsigned f) { return Result{U64(__int128{I64(a)} * I64(b) >> 64), f}; }},
        {"UMULH", [](C &c) { c.unsignedMultiplyHigh64(x(0), x(1), x(2)); }, [](U64 a, U64 b, unsigned f) { return Result{U64((unsigned __int128){a} * b >> 64), f}; }},
        {"UDIV 32", [](C &c) { c.unsignedDivide(x(0), x(1), x(2)); }, [=](U64 a, U64 b, unsigned f) { return Result{quotient(U32(a), U32(b)), f}; }},
        {"UDIV 64", [](C &c) { c.unsignedDivide64(x(0), x(1), x(2)); }, [=](U64 a, U64 b, unsigned f) { return Result{quotient(a, b), f}; }},
        {"SDIV 32", [](C &c) { c.signedDivide(x(0), x(1), x(2)); }, [=](U64 a, U64 b, unsigned f) { return Result{U32(quotient(I32(a), I32(b))), f}; }},
        {"SDIV 64", [](C &c) { c.signedDivide64(x(0), x(1), x(2)); }, [=](U64 a, U64 b, unsigned f) { return Result{U64(quotient(I64(a), I64(b))), f}; }},
    });
}

// Published check values of "123456789": the instructions neither start from nor end with an inversion.
TEST(Calculations, Crc32)
{
    for (bool castagnoli : {false, true}) {
        GuestMachine machine({
            [=](C &c) { c.crc32(castagnoli, 3, x(0), x(0), x(1)); },
            [=](C &c) { c.crc32(castagnoli, 0, x(0), x(0), x(2)); },
        });
        // The customary checksum starts from all ones and is inverted at the end. The start is
        // made by hand here and the inversion is left out, so the expectation is the complement of
        // the check value.
        machine.x(0) = 0xffffffff;
        // On a little-endian host '1' becomes the lowest byte, which the instruction takes first.
        std::memcpy(&machine.x(1), "12345678", 8);
        machine.x(2) = '9';
        machine.run();
        EXPECT_EQ(machine.x(0), castagnoli ? ~0xE3069283u : ~0xCBF43926u);
    }
}

} // namespace
