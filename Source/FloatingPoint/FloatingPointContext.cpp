#include "FloatingPoint/FloatingPointContext.h"

#include "Core/State/FloatingPointState.h"

namespace {

constexpr int roundings = 5; // all but ToOdd

int scalarIndex(bool DN, bool FZ, bool FZ16, Rounding rounding)
{
    return static_cast<int>(rounding) + roundings * (FZ16 + 2 * FZ + 4 * DN);
}

} // namespace

FloatingPointContext::FloatingPointContext(FloatingPointState &core, bool hasFp16, bool hasExtendedRecpEstimate)
    : general(std::make_unique<GeneralOperations>(*this))
    , hasFp16(hasFp16)
    , hasExtendedRecpEstimate(hasExtendedRecpEstimate)
    , core(core)
{
    const auto advSIMD = FloatingPointOperations::Kind::AdvSIMD;
    for (int i = 0; i < roundings; ++i) {
        const auto rounding = static_cast<Rounding>(i);
        for (const bool FZ16 : {false, true}) {
            advSimdInstances[i + roundings * FZ16]
                = FloatingPointOperations::create(*this, {true, true, FZ16, rounding}, advSIMD);
            if (FZ16 && !hasFp16)
                continue; // the core can't set FZ16
            for (const bool FZ : {false, true}) {
                for (const bool DN : {false, true})
                    scalarInstances[scalarIndex(DN, FZ, FZ16, rounding)]
                        = FloatingPointOperations::create(*this, {DN, FZ, FZ16, rounding});
            }
        }
    }
    roundToOddInstance = FloatingPointOperations::create(*this, {true, true, true, Rounding::ToOdd}, advSIMD);
    selectImplementation();
}

FloatingPointContext::~FloatingPointContext() = default;

void FloatingPointContext::selectImplementation()
{
    currentScalar = scalarInstance(DN, FZ, FZ16, RMode);
    currentAdvSimd = advSimdInstance(FZ16, Rounding::TiesToEven);
    currentBf16 = EBF ? bf16Instances[static_cast<int>(RMode) + 4 * FZ].get() : roundToOddInstance.get();
}

void FloatingPointContext::enableExtendedBf16(bool enable)
{
    if (enable) {
        for (int i = 0; i < 8; ++i)
            bf16Instances[i] = FloatingPointOperations::create(*this, {true, i >= 4, true, static_cast<Rounding>(i % 4)},
                                                       FloatingPointOperations::Kind::AdvSIMD);
    }
    selectImplementation();
}

FloatingPointOperations *FloatingPointContext::scalarInstance(bool DN, bool FZ, bool FZ16, Rounding rounding)
{
    return scalarInstances[scalarIndex(DN, FZ, FZ16, rounding)].get();
}

FloatingPointOperations *FloatingPointContext::advSimdInstance(bool FZ16, Rounding rounding)
{
    return advSimdInstances[static_cast<int>(rounding) + roundings * FZ16].get();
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
