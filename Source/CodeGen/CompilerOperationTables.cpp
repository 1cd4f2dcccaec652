#include "CodeGen/Compiler.h"

// The operations that differ only in a few parameters. Each row of the included tables becomes a function of the compiler.

#define SHIFTED_REGISTER(name, width, calculation, second) \
    void Compiler::name(bool setFlags, Reg rd, Reg rn, Reg rm, ShiftType shift, std::uint32_t amount) \
    { \
        calculateShifted(Calculation::calculation, width, SecondOperand::second, setFlags, rd, rn, rm, shift, amount); \
    }
#define CONSTANT(name, width, calculation) \
    void Compiler::name(bool setFlags, Reg rd, Reg rn, std::uint##width##_t value) \
    { \
        calculateConstant(Calculation::calculation, width / 8, setFlags, rd, rn, value); \
    }
#define CONDITIONAL_SELECT(name, width, otherwise) \
    void Compiler::name(Reg rd, Reg rm, Reg rn, std::uint32_t condition) \
    { \
        select(width, Otherwise::otherwise, rd, rm, rn, condition); \
    }
#define CONDITIONAL_COMPARE_REGISTER(name, width, calculation) \
    void Compiler::name(Reg rn, Reg rm, std::uint32_t condition, std::uint32_t nzcv) \
    { \
        compareIf(condition, nzcv, [&] { \
            calculateShifted(Calculation::calculation, width, SecondOperand::AsItIs, true, {}, rn, rm, shiftNone, 0); \
        }); \
    }
#define CONDITIONAL_COMPARE_CONSTANT(name, width, calculation) \
    void Compiler::name(std::uint32_t value, Reg rn, std::uint32_t condition, std::uint32_t nzcv) \
    { \
        compareIf(condition, nzcv, [&] { calculateConstant(Calculation::calculation, width, true, {}, rn, value); }); \
    }
#define BITFIELD_MOVE(name, width, outside) \
    void Compiler::name(Reg rd, Reg rn, std::uint32_t immr, std::uint32_t imms) \
    { \
        moveBitfield(width, OutsideField::outside, rd, rn, immr, imms); \
    }
#include "CodeGen/ArithmeticOperations.inc"

#define ONE_SOURCE(name, host, result) \
    void Compiler::name(Reg rd, Reg rn, FpFormat format) { calculateFp(fp::name, host, format, rd, rn, rn, rd); }
#define TWO_SOURCES(name, host, result) \
    void Compiler::name(Reg rd, Reg rn, Reg rm, FpFormat format) { calculateFp(fp::name, host, format, rd, rn, rm, rn); }
#define EXTREME(name, host, result) \
    void Compiler::name(Reg rd, Reg rn, Reg rm, FpFormat format) { calculateExtreme(fp::name, host, format, rd, rn, rm); }
#define THREE_SOURCES(name, host, result) \
    void Compiler::name(Reg rd, Reg rn, Reg rm, Reg ra, FpFormat format) \
    { \
        calculateFused(fp::name, host, format, rd, rn, rm, ra); \
    }
#define ROUTINE(name, result)
#define COMPARISON(name, result)
#define CONVERSION(name, From, To, result) \
    void Compiler::name(Reg rd, Reg rn) { convertFormat(fp::name, sizeof(From), sizeof(To), rd, rn); }
#define TO_INTEGER(name, Integer) \
    void Compiler::fpConvertToInt##name(Reg rd, Reg rn, std::uint32_t rounding, FpFormat format) \
    { \
        convertToInteger(fp::to##name, {sizeof(Integer), std::is_signed_v<Integer>}, format, rd, rn, rounding, 0); \
    } \
    void Compiler::fpConvertToFixed##name(Reg rd, Reg rn, std::uint32_t fractionBits, FpFormat format) \
    { \
        convertToInteger(fp::to##name, {sizeof(Integer), std::is_signed_v<Integer>}, format, rd, rn, towardsZero, fractionBits); \
    }
#define FROM_INTEGER(name, Integer) \
    void Compiler::fpConvertFromInt##name(Reg rd, Reg rn, FpFormat format) \
    { \
        convertFromInteger(fp::from##name, {sizeof(Integer), std::is_signed_v<Integer>}, format, rd, rn, 0); \
    } \
    void Compiler::fpConvertFromFixed##name(Reg rd, Reg rn, std::uint32_t fractionBits, FpFormat format) \
    { \
        convertFromInteger(fp::from##name, {sizeof(Integer), std::is_signed_v<Integer>}, format, rd, rn, fractionBits); \
    }
#include "CodeGen/FloatingPointOperations.inc"
