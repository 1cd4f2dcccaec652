/*
 * Builds an operations object for each supported mode combination up front, so that a mode change
 * only swaps pointers. The tables own the objects, and selectImplementation() points the three
 * current pointers into them from the mode fields. Committing exceptions, writing condition flags
 * and asking for the execution state are passed on to the core.
 */
#include "FloatingPoint/Dovo_Context.h"

#include "Core/State/CoreStateDovo.h"

namespace {

constexpr int roundings = 5; // all but ToOdd

int scalarIndex(bool DN, bool FZ, bool FZ16, Rounding rounding)
{
    // Rounding varies fastest, then FZ16, FZ and DN: rounding 2 with DN and FZ gives 2 + 5 * 6 =
    // 32, and the largest index is 39.
    return static_cast<int>(rounding) + roundings * (FZ16 + 2 * FZ + 4 * DN);
}

} // namespace

Dovo_Context::Dovo_Context(CoreStateDovo &core, bool hasFp16, bool hasExtendedRecpEstimate)
    : general(std::make_unique<Dovo_General_Implementations>(*this))
    , hasFp16(hasFp16)
    , hasExtendedRecpEstimate(hasExtendedRecpEstimate)
    , core(core)
{
    const auto advSIMD = Dovo_Operations::Kind::AdvSIMD;
    for (int i = 0; i < roundings; ++i) {
        const auto rounding = static_cast<Rounding>(i);
        for (const bool FZ16 : {false, true}) {
            // Filled before the check for hasFp16, so both halves of this table exist on every
            // core, while scalar entries with FZ16 stay null without it.
            advSimdInstances[i + roundings * FZ16]
                = Dovo_Operations::create(*this, {true, true, FZ16, rounding}, advSIMD);
            if (FZ16 && !hasFp16)
                continue; // the core can't set FZ16
            for (const bool FZ : {false, true}) {
                for (const bool DN : {false, true})
                    scalarInstances[scalarIndex(DN, FZ, FZ16, rounding)]
                        = Dovo_Operations::create(*this, {DN, FZ, FZ16, rounding});
            }
        }
    }
    roundToOddInstance = Dovo_Operations::create(*this, {true, true, true, Rounding::ToOdd}, advSIMD);
    selectImplementation();
}

Dovo_Context::~Dovo_Context() = default;

void Dovo_Context::selectImplementation()
{
    currentScalar = scalarInstance(DN, FZ, FZ16, RMode);
    currentAdvSimd = advSimdInstance(FZ16, Rounding::TiesToEven);
    // With EBF set, RMode must be below 4, or the index would run into the FZ half.
    currentBf16 = EBF ? bf16Instances[static_cast<int>(RMode) + 4 * FZ].get() : roundToOddInstance.get();
}

void Dovo_Context::enableExtendedBf16(bool enable)
{
    if (enable) {
        // The order must match selectImplementation(): i = 6 is rounding 2 with FZ, found there as
        // 2 + 4.
        for (int i = 0; i < 8; ++i)
            bf16Instances[i] = Dovo_Operations::create(*this, {true, i >= 4, true, static_cast<Rounding>(i % 4)},
                                                       Dovo_Operations::Kind::AdvSIMD);
    }
    // Enabling again destroys the old instances, so currentBf16 must be set anew.
    selectImplementation();
}

Dovo_Operations *Dovo_Context::scalarInstance(bool DN, bool FZ, bool FZ16, Rounding rounding)
{
    return scalarInstances[scalarIndex(DN, FZ, FZ16, rounding)].get();
}

Dovo_Operations *Dovo_Context::advSimdInstance(bool FZ16, Rounding rounding)
{
    return advSimdInstances[static_cast<int>(rounding) + roundings * FZ16].get();
}

bool Dovo_Context::commitExceptionFlags()
{
    return core.finishFpElement(-1, 0);
}

bool Dovo_Context::shouldStopElementLoop(std::int32_t index, bool multipleElements)
{
    return core.finishFpElement(index, multipleElements);
}

bool Dovo_Context::coreExceptionPending()
{
    return core.finishFpInstruction();
}

bool Dovo_Context::trapTaken() const
{
    return core.fpExceptionPending;
}

bool Dovo_Context::isUnderflowTrapEnabled() const
{
    return trapEnables & 8;
}

void Dovo_Context::setCoreNZCV(std::uint32_t nzcv)
{
    // AArch64 state takes the four flags in bits 31 to 28, so 0b0110 becomes 0x60000000; AArch32
    // state gets them unshifted, for FPSCR.
    if (core.isAArch64State())
        core.setNZCV(nzcv << 28);
    else
        core.writeFpscrNzcv(nzcv);
}

bool Dovo_Context::altHandlingCoreQuery() const
{
    return AH && core.isAArch64State();
}
