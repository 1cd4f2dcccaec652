#include "FloatingPoint/Arithmetic.h"

namespace {

// The operations for one combination of the modes that results depend on. Each goes on in the function for its format.
template <bool FZ, bool FZ16, Rounding RMode>
class OperationsInMode final : public FloatingPointOperations {
    using F64 = Arithmetic<DoublePrecision, FZ, RMode>;
    using F32 = Arithmetic<SinglePrecision, FZ, RMode>;
    using F16 = Arithmetic<HalfPrecision, FZ16, RMode>;

public:
    OperationsInMode(FloatingPointContext &context, bool defaultNaN, Kind kind) : FloatingPointOperations(context, defaultNaN, kind) {}

#define VALUE std::uint64_t
#define INTEGER std::int64_t
#define OPERATION(Result, name, parameters, ...) Result name##F64 parameters override { return F64::name(*this, __VA_ARGS__); }
#define TO_FIXED(Type, name) Type f64ToFixed##name(VALUE a, unsigned fractionBits) override { return F64::toFixed##name(*this, a, fractionBits); }
#define FROM_FIXED(Type, name, integer) VALUE fixed##name##ToF64(Type value, unsigned fractionBits) override { return F64::fixed##name(*this, value, fractionBits); }
#include "FloatingPoint/Operations.inc"

#define VALUE std::uint32_t
#define INTEGER std::int32_t
#define OPERATION(Result, name, parameters, ...) Result name##F32 parameters override { return F32::name(*this, __VA_ARGS__); }
#define TO_FIXED(Type, name) Type f32ToFixed##name(VALUE a, unsigned fractionBits) override { return F32::toFixed##name(*this, a, fractionBits); }
#define FROM_FIXED(Type, name, integer) VALUE fixed##name##ToF32(Type value, unsigned fractionBits) override { return F32::fixed##name(*this, value, fractionBits); }
#include "FloatingPoint/Operations.inc"

#define VALUE std::uint16_t
#define INTEGER std::int16_t
#define OPERATION(Result, name, parameters, ...) Result name##F16 parameters override { return F16::name(*this, __VA_ARGS__); }
#define TO_FIXED(Type, name) Type f16ToFixed##name(VALUE a, unsigned fractionBits) override { return F16::toFixed##name(*this, a, fractionBits); }
#define FROM_FIXED(Type, name, integer) VALUE fixed##name##ToF16(Type value, unsigned fractionBits) override { return F16::fixed##name(*this, value, fractionBits); }
#include "FloatingPoint/Operations.inc"
};

template <Rounding rounding>
std::unique_ptr<FloatingPointOperations> createRounding(FloatingPointContext &context, FloatingPointOperations::Modes modes, FloatingPointOperations::Kind kind)
{
    if (modes.FZ)
        return modes.FZ16 ? std::unique_ptr<FloatingPointOperations>(new OperationsInMode<true, true, rounding>(context, modes.DN, kind))
                          : std::unique_ptr<FloatingPointOperations>(new OperationsInMode<true, false, rounding>(context, modes.DN, kind));
    return modes.FZ16 ? std::unique_ptr<FloatingPointOperations>(new OperationsInMode<false, true, rounding>(context, modes.DN, kind))
                      : std::unique_ptr<FloatingPointOperations>(new OperationsInMode<false, false, rounding>(context, modes.DN, kind));
}

}

std::unique_ptr<FloatingPointOperations> FloatingPointOperations::create(FloatingPointContext &context, Modes modes, Kind kind)
{
    switch (modes.RMode) {
    case Rounding::TiesToEven: return createRounding<Rounding::TiesToEven>(context, modes, kind);
    case Rounding::TowardsPlus: return createRounding<Rounding::TowardsPlus>(context, modes, kind);
    case Rounding::TowardsMinus: return createRounding<Rounding::TowardsMinus>(context, modes, kind);
    case Rounding::TowardsZero: return createRounding<Rounding::TowardsZero>(context, modes, kind);
    case Rounding::TiesAway: return createRounding<Rounding::TiesAway>(context, modes, kind);
    case Rounding::ToOdd: break;
    }
    // Only BFloat16 arithmetic rounds to odd, and it always flushes.
    return std::make_unique<OperationsInMode<true, true, Rounding::ToOdd>>(context, modes.DN, kind);
}
