#pragma once

#include "Core/State/RegisterId.h"

#include <cstdint>

// The operands of translator operations (Operations.inc).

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

enum class MemoryBarrierDomain_t : std::uint32_t { OuterShareable, NonShareable, InnerShareable, FullSystem };
enum class MemoryBarrierTypes_t : std::uint32_t { All, Loads, Stores };

enum class AcquireReleaseSemantic_t : std::uint32_t {
    None,
    Ordered,
    LimitedOrdering, // ordered within the regions that software set up
};

// What a conditional instruction does when its condition holds, for whoever watches branches and waits.
enum class BranchType : std::uint32_t { None, Immediate, Indirect, Return };
enum class WFXType : std::uint32_t { Event, Interrupt, None };

enum class InstCompileMode : std::uint32_t {
    EntryPoint,    // translated code may be entered here
    InsideItBlock, // ... and may not
    StraddlesLine, // not fetched whole: the rest lies beyond the line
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

enum class RuvelFpFormat : std::uint32_t { Half = 1, Single, Double };

namespace mte {
enum class MemoryTagAccessExtent : std::uint8_t { OneGranule, TwoGranules, Block, GranuleAndPair };
}
