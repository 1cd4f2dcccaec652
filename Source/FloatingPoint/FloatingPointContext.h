#pragma once

#include "FloatingPoint/Rounding.h"

#include <array>
#include <cstdint>
#include <memory>

class FloatingPointState;
class OperationsInMode;

// The floating-point unit of one core: its modes, and for each combination of them an instance of the operations. Only the core's
// simulation thread uses it.
//
// An instruction calls operations, commits their exceptions, and writes its result only if none of them traps.
class FloatingPointContext {
public:
    FloatingPointContext(FloatingPointState &core, bool hasFp16, bool hasExtendedRecpEstimate);
    ~FloatingPointContext();

    // To be called after every change of RMode, DN, FZ, FZ16 or EBF.
    void selectImplementation();

    // --- Instances for the current modes
    OperationsInMode *currentScalar = nullptr;
    OperationsInMode *currentAdvSimd = nullptr; // for vectors of AArch32: default NaN, flush to zero, round to nearest
    OperationsInMode *currentBf16 = nullptr;
    // Like currentScalar, for an instruction with a rounding mode of its own.
    OperationsInMode &scalarWith(Rounding rounding) { return *scalarInstance(DN, FZ, FZ16, rounding); }
    OperationsInMode *scalarInstance(bool DN, bool FZ, bool FZ16, Rounding rounding);
    OperationsInMode *advSimdInstance(bool FZ16, Rounding rounding);

    // --- Conversions between formats. ieeeHalf: half precision has infinities and NaNs, even if AHP is set.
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
    bool AHP = false;  // conversions use the half precision without infinities and NaNs
    bool AH = false;   // alternate handling
    bool FIZ = false;  // flush inputs to zero
    bool NEP = false;
    bool EBF = false;
    std::uint32_t trapEnables = 0; // at the same bits as the exception flags
    std::array<std::uint8_t, 2> tellsEachFlag{}; // for each trace source that tells of every exception, even if its flag is set already: not 0 while a tool listens
    const bool hasFp16;
    const bool hasExtendedRecpEstimate;

    // --- Exceptions that were raised and not committed yet. Exceptions.h has their bits.
    void raiseException(std::uint32_t mask, bool trapAllowed);
    // To be called after an operation, or each element of a vector. True: an exception traps, so that no result may be written.
    bool commitExceptionFlags();
    // To be called at the end of an instruction: copies the flags to FPSCR. True: the instruction traps.
    bool coreExceptionPending();
    bool trapTaken() const;
    bool isUnderflowTrapEnabled() const;

    // --- Access to the core for operations
    void setCoreNZCV(std::uint32_t nzcv);
    bool altHandlingCoreQuery() const; // whether alternate handling is on and the core is in AArch64 state

    FloatingPointState &core;

private:
    std::unique_ptr<OperationsInMode> scalarInstances[40];
    std::unique_ptr<OperationsInMode> advSimdInstances[10];
    std::unique_ptr<OperationsInMode> bf16Instances[8];
    std::unique_ptr<OperationsInMode> roundToOddInstance;
};
