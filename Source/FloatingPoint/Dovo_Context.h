#pragma once

#include "FloatingPoint/Dovo_General_Implementations.h"
#include "FloatingPoint/Dovo_Operations.h"

#include <memory>

class CoreStateDovo;

// The floating-point unit of one core: its modes, and an instance of the operations for each combination of them.
// It belongs to the core's simulation thread.
//
// An instruction calls operations, commits their exceptions, and writes its result only if none of them traps.
class Dovo_Context {
public:
    Dovo_Context(CoreStateDovo &core, bool hasFp16, bool hasExtendedRecpEstimate);
    ~Dovo_Context();

    // After every change of RMode, DN, FZ, FZ16 or EBF.
    void selectImplementation();
    // BFloat16 arithmetic can follow EBF from now on.
    void enableExtendedBf16(bool enable);

    // --- Instances for the current modes
    Dovo_Operations *currentScalar = nullptr;
    Dovo_Operations *currentAdvSimd = nullptr; // default NaN, flush to zero, to nearest: vectors of AArch32
    Dovo_Operations *currentBf16 = nullptr;
    // As currentScalar, but for an instruction that brings its own rounding.
    Dovo_Operations &scalarWith(Rounding rounding) { return *scalarInstance(DN, FZ, FZ16, rounding); }
    Dovo_Operations *scalarInstance(bool DN, bool FZ, bool FZ16, Rounding rounding);
    Dovo_Operations *advSimdInstance(bool FZ16, Rounding rounding);
    // Conversions between formats, and other operations that look at the modes themselves.
    std::unique_ptr<Dovo_General_Implementations> general;

    // --- Modes, as in the control register
    Rounding RMode = Rounding::TiesToEven;
    bool DN = false;   // every NaN result is the default NaN
    bool FZ = false;   // flush to zero, single and double precision
    bool FZ16 = false; // the same for half precision
    bool AHP = false;  // half precision without infinities and NaNs, in conversions
    bool AH = false;   // alternate handling
    bool FIZ = false;  // flush inputs to zero
    bool NEP = false;
    bool EBF = false;
    std::uint32_t trapEnables = 0; // at the places of the exception flags
    std::uint8_t tellsEachFlag = 0; // somebody hears of flags that are raised again, too
    const bool hasFp16;
    const bool hasExtendedRecpEstimate;

    // --- Exceptions, raised and not committed yet
    // After an operation. True: a trap is pending, write no result.
    bool commitExceptionFlags();
    // After each element of a vector. True: stop here. A negative index isn't recorded.
    bool shouldStopElementLoop(std::int32_t index, bool multipleElements);
    // At the end of an instruction: moves the flags to FPSCR. True: the instruction must trap.
    bool coreExceptionPending();
    bool trapTaken() const;
    bool isUnderflowTrapEnabled() const;

    // --- What operations ask of the core
    void setCoreNZCV(std::uint32_t nzcv);
    bool altHandlingCoreQuery() const; // alternate handling, and the core is in AArch64 state

    CoreStateDovo &core;

private:
    std::unique_ptr<Dovo_Operations> scalarInstances[40];
    std::unique_ptr<Dovo_Operations> advSimdInstances[10];
    std::unique_ptr<Dovo_Operations> bf16Instances[8];
    std::unique_ptr<Dovo_Operations> roundToOddInstance;
};
