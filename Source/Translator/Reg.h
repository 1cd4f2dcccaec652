#pragma once

#include "Features/RegisterId.h"

#include <cstdint>

// The types of the arguments that decoders pass to the operations of a code generator (Operations.inc).

// A guest register.
struct Reg {
    RegisterId id = guest::zero;

    // The field that names the register in an instruction; 31 stands for both the zero register and the stack pointer.
    constexpr std::uint32_t number() const
    {
        if (id < guest::x0)
            return id;
        if (guest::isInClass(id, guest::x0, 31))
            return id - guest::x0;
        if (guest::isInClass(id, guest::z0, 4 * 32))
            return (id - guest::z0) % 32;
        return 31;
    }

    friend constexpr bool operator==(Reg, Reg) = default;
};

enum ShiftType : std::uint32_t {
    shiftNone,
    shiftLsl,      // also the extensions that change nothing: UXTX and SXTX, and to 32 bits UXTW and SXTW
    shiftLsr,
    shiftAsr,
    shiftRor,
    shiftRrx,
    extendUxtb = 10, // extend, then shift left by the amount
    extendUxth,
    extendUxtw,
    extendSxtb,
    extendSxth,
    extendSxtw,
};

// Data processing of AArch32, numbered as in the opcodes of A32; ORN only exists in T32.
enum class DataOperation : std::uint8_t { And, Eor, Sub, Rsb, Add, Adc, Sbc, Rsc, Tst, Teq, Cmp, Cmn, Orr, Mov, Bic, Mvn, Orn };

constexpr bool isComparison(DataOperation operation)
{
    return operation >= DataOperation::Tst && operation <= DataOperation::Cmn;
}

// The second operand of an AArch32 calculation: a register, shifted by a constant or by another register, or a constant that is rotated
// right.
struct ShifterOperand {
    static constexpr ShifterOperand constant(std::uint32_t value, std::uint32_t rotation = 0) { return {.amount = rotation, .value = value}; }

    Reg rm{}; // the register; if it is the zero register, the operand is the constant "value"
    ShiftType shift = shiftNone;
    std::uint32_t amount = 0;
    Reg rs{}; // the register with the shift's distance; if it is the zero register, that is "amount"
    std::uint32_t value = 0;
};

// The address of a load or store: a base register and an offset. A post-indexed access uses the base alone, and adds the offset to it
// afterwards.
struct GuestAddress {
    Reg base;
    std::int32_t offset = 0;
    Reg index{};                // added or subtracted too, unless it is the zero register
    ShiftType extend = shiftNone;
    std::uint32_t amount = 0;
    bool before = true;         // false: post-indexed
    bool writeback = false;
    bool add = true;            // false: the index is subtracted
};

// Instructions that multiply halfwords can add or subtract the product of the other two halfwords of their operands.
enum class SecondProduct : std::uint8_t { None, Added, Subtracted };

// Parallel additions and subtractions of the halfwords or bytes of two registers, as A32 numbers them. Exchanged: the halfwords of the
// second register are swapped first, and the names tell what happens in the upper half, then in the lower half.
enum class ParallelCalculation : std::uint8_t { Add16, AddSubtractExchanged, SubtractAddExchanged, Subtract16, Add8, Subtract8 = 7 };
enum class ParallelMode : std::uint8_t { Modular, Saturating, Halving }; // the first sets the GE flags

enum class ExtendedPart : std::uint8_t { Halfword, Byte, BytesToHalfwords };

enum class MemoryBarrierDomain_t : std::uint32_t { OuterShareable, NonShareable, InnerShareable, FullSystem };
enum class MemoryBarrierTypes_t : std::uint32_t { All, Loads, Stores };

enum class AcquireReleaseSemantic_t : std::uint32_t {
    None,
    Ordered,
    LimitedOrdering, // ordered within the regions that software set up
};

// The kind of branch that a conditional instruction is if its condition holds, for trace tools and performance monitors.
enum class BranchType : std::uint32_t { None, Immediate, Indirect, Return };

// How an instruction takes part in the translation of its page.
enum class InstCompileMode : std::uint32_t {
    EntryPoint,    // translated code may be entered here
    InsideItBlock, // in an IT block, where translated code can't be entered
    StraddlesPage, // the instruction continues in the next page, and can't be translated with this one
    FetchFailed,
};

// What an instruction is as the target of an indirect branch.
enum class BranchTargetValidity : std::uint8_t {
    NotChecked,
    Bti,
    BtiJ,
    BtiC,
    BtiJC,
    SignsReturnAddress,
    Breakpoint,
    Halt,
    Other,
};

enum class FpFormat : std::uint32_t { Half = 1, Single, Double };
// Rounding modes of floating-point instructions, numbered as in the control register. fpscrRounding: the mode that the control register
// says when the instruction is executed.
constexpr std::uint32_t toNearest = 0, towardsZero = 3, nearestAway = 4, fpscrRounding = 0xff;

// AArch32 converts to and from either half of a register.
enum class FpHalfConversion : std::uint8_t { ToSingle, ToDouble, FromSingle, FromDouble, BFloat16FromSingle };

namespace mte {
enum class MemoryTagAccessExtent : std::uint8_t { OneGranule, TwoGranules, Block, GranuleAndPair };
}
