#pragma once

#include "FloatingPoint/Rounding.h"

#include <cstdint>
#include <memory>

class FloatingPointState;
class OperationsInMode;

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

    // --- Instances for the current modes
    OperationsInMode *currentScalar = nullptr;
    OperationsInMode *currentAdvSimd = nullptr; // default NaN, flush to zero, to nearest: vectors of AArch32
    OperationsInMode *currentBf16 = nullptr;
    // As currentScalar, but for an instruction that brings its own rounding.
    OperationsInMode &scalarWith(Rounding rounding) { return *scalarInstance(DN, FZ, FZ16, rounding); }
    OperationsInMode *scalarInstance(bool DN, bool FZ, bool FZ16, Rounding rounding);
    OperationsInMode *advSimdInstance(bool FZ16, Rounding rounding);

    // --- Between formats. ieeeHalf: half precision has infinities and NaNs, whatever AHP says.
    std::uint64_t convertF32ToF64(std::uint32_t a);
    std::uint64_t convertF16ToF64(std::uint16_t a, bool ieeeHalf);
    std::uint32_t convertF16ToF32(std::uint16_t a, bool ieeeHalf);
    std::uint32_t convertF64ToF32(std::uint64_t a, Rounding rounding);
    std::uint16_t convertF64ToF16(std::uint64_t a, Rounding rounding, bool ieeeHalf);
    std::uint16_t convertF32ToF16(std::uint32_t a, Rounding rounding, bool ieeeHalf);
    std::uint16_t convertF32ToBF16(std::uint32_t a, Rounding rounding);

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

    // --- Exceptions, raised and not committed yet. Each is its flag in FPSCR and, if it may trap, its trap enable 8 bits above.
    void raiseException(std::uint32_t mask, bool trapAllowed);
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
    std::unique_ptr<OperationsInMode> scalarInstances[40];
    std::unique_ptr<OperationsInMode> advSimdInstances[10];
    std::unique_ptr<OperationsInMode> bf16Instances[8];
    std::unique_ptr<OperationsInMode> roundToOddInstance;
};
