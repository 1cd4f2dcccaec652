/*
 * Turns modes known at run time into template arguments, so that each Arithmetic object has its
 * flushing and rounding compiled in. The constructor calls create for each format, which picks the
 * rounding, and createRounding then picks the flushing. DN and isVector stay ordinary arguments of
 * the object.
 */
#include "FloatingPoint/OperationsInMode.h"

#include "FloatingPoint/Arithmetic.h"

namespace {

// Both branches return the common base, which hides the mode from the caller.
template <class Format, Rounding rounding>
std::unique_ptr<FloatingPointOperations<Format>> createRounding(FloatingPointContext &context, bool DN, bool FZ, bool isVector)
{
    if (FZ)
        return std::make_unique<Arithmetic<Format, true, rounding>>(context, DN, isVector);
    return std::make_unique<Arithmetic<Format, false, rounding>>(context, DN, isVector);
}

template <class Format>
std::unique_ptr<FloatingPointOperations<Format>> create(FloatingPointContext &context, bool DN, bool FZ, Rounding rounding, bool isVector)
{
    switch (rounding) {
    case Rounding::TiesToEven: return createRounding<Format, Rounding::TiesToEven>(context, DN, FZ, isVector);
    case Rounding::TowardsPlus: return createRounding<Format, Rounding::TowardsPlus>(context, DN, FZ, isVector);
    case Rounding::TowardsMinus: return createRounding<Format, Rounding::TowardsMinus>(context, DN, FZ, isVector);
    case Rounding::TowardsZero: return createRounding<Format, Rounding::TowardsZero>(context, DN, FZ, isVector);
    case Rounding::TiesAway: return createRounding<Format, Rounding::TiesAway>(context, DN, FZ, isVector);
    // Leaves the switch for the return below, where the argument FZ is ignored.
    case Rounding::ToOdd: break;
    }
    // Only BFloat16 arithmetic rounds to odd, and it always flushes to zero.
    return std::make_unique<Arithmetic<Format, true, Rounding::ToOdd>>(context, DN, isVector);
}

}

// Half precision gets FZ16 in the place of FZ, so it flushes independently of the other two
// formats.
OperationsInMode::OperationsInMode(FloatingPointContext &context, bool DN, bool FZ, bool FZ16, Rounding rounding, bool isVector)
    : formats(create<DoublePrecision>(context, DN, FZ, rounding, isVector), create<SinglePrecision>(context, DN, FZ, rounding, isVector),
              create<HalfPrecision>(context, DN, FZ16, rounding, isVector))
{
}
