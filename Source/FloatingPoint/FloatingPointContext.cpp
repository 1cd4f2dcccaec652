/*
 * Builds the operation objects for the combinations of modes once, so that a change of modes only
 * has to pick other pointers. The constructor fills the tables and selects the first current
 * instances; afterwards selectImplementation() must follow each change of a mode it reads, or
 * operations go on with the old modes. Raised exceptions go to the core, which the commit
 * functions then ask for a trap.
 */
#include "FloatingPoint/FloatingPointContext.h"

#include "Core/State/FloatingPointState.h"
#include "FloatingPoint/Exceptions.h"
#include "FloatingPoint/OperationsInMode.h"

namespace {

constexpr int roundings = 5; // all modes but ToOdd

int scalarIndex(bool DN, bool FZ, bool FZ16, Rounding rounding)
{
    // Each combination has a slot of its own: DN and FZ16 set, FZ clear and rounding 2 give 2 + 5
    // * (1 + 4) = 27. The greatest index is 4 + 5 * 7 = 39.
    return static_cast<int>(rounding) + roundings * (FZ16 + 2 * FZ + 4 * DN);
}

} // namespace

FloatingPointContext::FloatingPointContext(FloatingPointState &core, bool hasFp16, bool hasExtendedRecpEstimate)
    : hasFp16(hasFp16)
    , hasExtendedRecpEstimate(hasExtendedRecpEstimate)
    , core(core)
{
    for (int i = 0; i < roundings; ++i) {
        const auto rounding = static_cast<Rounding>(i);
        for (const bool FZ16 : {false, true}) {
            advSimdInstances[i + roundings * FZ16] = std::make_unique<OperationsInMode>(*this, true, true, FZ16, rounding, true);
            if (FZ16 && !hasFp16)
                continue; // FZ16 can't be set on this core
            for (const bool FZ : {false, true}) {
                for (const bool DN : {false, true})
                    scalarInstances[scalarIndex(DN, FZ, FZ16, rounding)] = std::make_unique<OperationsInMode>(*this, DN, FZ, FZ16, rounding);
            }
        }
    }
    for (int i = 0; i < 8; ++i)
        bf16Instances[i] = std::make_unique<OperationsInMode>(*this, true, i >= 4, true, static_cast<Rounding>(i % 4), true);
    roundToOddInstance = std::make_unique<OperationsInMode>(*this, true, true, true, Rounding::ToOdd, true);
    selectImplementation();
}

FloatingPointContext::~FloatingPointContext() = default;

void FloatingPointContext::selectImplementation()
{
    currentScalar = scalarInstance(DN, FZ, FZ16, RMode);
    currentAdvSimd = advSimdInstance(FZ16, Rounding::TiesToEven);
    // The table holds four rounding modes for each value of FZ, so RMode must be below 4 here.
    currentBf16 = EBF ? bf16Instances[static_cast<int>(RMode) + 4 * FZ].get() : roundToOddInstance.get();
}

// Returns null if FZ16 is set and the core lacks hasFp16, as the constructor leaves those slots
// empty.
OperationsInMode *FloatingPointContext::scalarInstance(bool DN, bool FZ, bool FZ16, Rounding rounding)
{
    return scalarInstances[scalarIndex(DN, FZ, FZ16, rounding)].get();
}

OperationsInMode *FloatingPointContext::advSimdInstance(bool FZ16, Rounding rounding)
{
    return advSimdInstances[static_cast<int>(rounding) + roundings * FZ16].get();
}

void FloatingPointContext::raiseException(std::uint32_t mask, bool trapAllowed)
{
    // The shift binds tighter than the &: for DivideByZero, 0x202, with trap enable 0x2, 0x202 &
    // 0x200 is not 0, so it may trap.
    core.accumulateFpExceptions(mask & FloatingPointState::exceptionFlags, trapAllowed ? mask & trapEnables << 8 : 0);
    if (mask & UnderflowDespiteTrap)
        core.fpDeferred |= Underflow & FloatingPointState::exceptionFlags;
}

bool FloatingPointContext::commitExceptionFlags()
{
    return core.finishFpElement();
}

bool FloatingPointContext::coreExceptionPending()
{
    return core.finishFpInstruction();
}

bool FloatingPointContext::trapTaken() const
{
    return core.fpExceptionPending;
}

bool FloatingPointContext::isUnderflowTrapEnabled() const
{
    return trapEnables & 8;
}

void FloatingPointContext::setCoreNZCV(std::uint32_t nzcv)
{
    if (core.isAArch64State())
        core.setNZCV(nzcv << 28);
    else
        core.writeFpscrNzcv(nzcv);
}

bool FloatingPointContext::altHandlingCoreQuery() const
{
    return AH && core.isAArch64State();
}
