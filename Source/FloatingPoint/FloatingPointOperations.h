#pragma once

#include "FloatingPoint/Rounding.h"

#include <cstdint>
#include <memory>

class FloatingPointContext;

// Floating-point arithmetic on raw patterns, right to the bit and the exception flag. Operations.inc lists the
// operations; each exists for double, single and half precision: addF64, addF32, addF16.
//
// Every combination of default NaN, flush to zero and rounding has its own instance. The core's FloatingPointContext owns
// them and points to those that match the core's modes. Exceptions go to the core when they arise; whoever calls
// asks the context afterwards whether one of them traps, and writes the result only if none does.
class FloatingPointOperations {
public:
    struct Modes {
        bool DN;   // every NaN result is the default NaN
        bool FZ;   // flush to zero, single and double precision
        bool FZ16; // the same for half precision
        Rounding RMode;
    };

    // For vectors: exceptions set flags, but never trap.
    enum class Kind { Scalar, AdvSIMD };

    static std::unique_ptr<FloatingPointOperations> create(FloatingPointContext &context, Modes modes, Kind kind = Kind::Scalar);
    FloatingPointOperations(const FloatingPointOperations &) = delete;
    FloatingPointOperations &operator=(const FloatingPointOperations &) = delete;
    virtual ~FloatingPointOperations() = default;

#define VALUE std::uint64_t
#define INTEGER std::int64_t
#define OPERATION(Result, name, parameters, ...) virtual Result name##F64 parameters = 0;
#define TO_FIXED(Type, name) virtual Type f64ToFixed##name(VALUE a, unsigned fractionBits) = 0;
#define FROM_FIXED(Type, name, integer) \
    virtual VALUE fixed##name##ToF64(Type value, unsigned fractionBits) = 0; \
    VALUE integer##ToF64(Type value) { return fixed##name##ToF64(value, 0); }
#include "FloatingPoint/Operations.inc"

#define VALUE std::uint32_t
#define INTEGER std::int32_t
#define OPERATION(Result, name, parameters, ...) virtual Result name##F32 parameters = 0;
#define TO_FIXED(Type, name) virtual Type f32ToFixed##name(VALUE a, unsigned fractionBits) = 0;
#define FROM_FIXED(Type, name, integer) \
    virtual VALUE fixed##name##ToF32(Type value, unsigned fractionBits) = 0; \
    VALUE integer##ToF32(Type value) { return fixed##name##ToF32(value, 0); }
#include "FloatingPoint/Operations.inc"

#define VALUE std::uint16_t
#define INTEGER std::int16_t
#define OPERATION(Result, name, parameters, ...) virtual Result name##F16 parameters = 0;
#define TO_FIXED(Type, name) virtual Type f16ToFixed##name(VALUE a, unsigned fractionBits) = 0;
#define FROM_FIXED(Type, name, integer) \
    virtual VALUE fixed##name##ToF16(Type value, unsigned fractionBits) = 0; \
    VALUE integer##ToF16(Type value) { return fixed##name##ToF16(value, 0); }
#include "FloatingPoint/Operations.inc"

    bool isAdvSIMD() const { return kind == Kind::AdvSIMD; }
    bool hasDefaultNaN() const { return defaultNaN; }

    FloatingPointContext &context;

protected:
    FloatingPointOperations(FloatingPointContext &context, bool defaultNaN, Kind kind) : context(context), defaultNaN(defaultNaN), kind(kind) {}

private:
    const bool defaultNaN;
    const Kind kind;
};
