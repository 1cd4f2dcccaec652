#pragma once

#include "FloatingPoint/FloatingPointOperations.h"
#include "FloatingPoint/GeneralOperations.h"

#include <memory>

class FloatingPointState;

// The floating-point unit of one core: its modes, and an instance of the operations for each combination of them.
// It belongs to the core's simulation thread.
//
// An instruction calls operations, commits their exceptions, and writes its result only if none of them traps.
class FloatingPointContext {
public:
    FloatingPointContext(FloatingPointState &core, bool hasFp16, bool hasExtendedRecpEstimate);
    ~FloatingPointContext();

    // After every change of RMode, DN, FZ, FZ16 or EBF.
    void selectImplementation();
    // BFloat16 arithmetic can follow EBF from now on.
    void enableExtendedBf16(bool enable);

    // --- Instances for the current modes
    FloatingPointOperations *currentScalar = nullptr;
    FloatingPointOperations *currentAdvSimd = nullptr; // default NaN, flush to zero, to nearest: vectors of AArch32
    FloatingPointOperations *currentBf16 = nullptr;
    // As currentScalar, but for an instruction that brings its own rounding.
    FloatingPointOperations &scalarWith(Rounding rounding) { return *scalarInstance(DN, FZ, FZ16, rounding); }
    FloatingPointOperations *scalarInstance(bool DN, bool FZ, bool FZ16, Rounding rounding);
    FloatingPointOperations *advSimdInstance(bool FZ16, Rounding rounding);
    // Conversions between formats, and other operations that look at the modes themselves.
    std::unique_ptr<GeneralOperations> general;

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
    // After an operation, or each element of a vector. True: a trap is pending, write no result and stop here.
    bool commitExceptionFlags();
    // At the end of an instruction: moves the flags to FPSCR. True: the instruction must trap.
    bool coreExceptionPending();
    bool trapTaken() const;
    bool isUnderflowTrapEnabled() const;

    // --- What operations ask of the core
    void setCoreNZCV(std::uint32_t nzcv);
    bool altHandlingCoreQuery() const; // alternate handling, and the core is in AArch64 state

    FloatingPointState &core;

private:
    std::unique_ptr<FloatingPointOperations> scalarInstances[40];
    std::unique_ptr<FloatingPointOperations> advSimdInstances[10];
    std::unique_ptr<FloatingPointOperations> bf16Instances[8];
    std::unique_ptr<FloatingPointOperations> roundToOddInstance;
};
