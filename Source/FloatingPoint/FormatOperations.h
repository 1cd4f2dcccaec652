/*
 * Lets code that is a template over the raw pattern call an operation without the suffix of its
 * format. Each specialization wraps a reference to an operations object and passes calls straight
 * on: the general ones to instance.context.general, the others to the object itself.
 * Operations.inc expands the macros defined before it into member functions, so the formats share
 * one list of names.
 */
#pragma once

#include "FloatingPoint/FloatingPointContext.h"

// The operations of FloatingPointOperations for one format, which is told by its raw pattern and not by their names: addF64 is
// add of FormatOperations<std::uint64_t>. Conversions from integers are told apart by the integer: fromFixed.
template <class Value>
struct FormatOperations;

// VALUE is expanded where this macro is used, so it has to be defined before that. The true
// arguments are fpscrControlled: these calls follow the modes of the context, not the standard
// ones. relation gives -1, 0 or 1, and 2 if an operand is a NaN.
#define GENERAL_OPERATIONS(Format) \
    VALUE max(VALUE a, VALUE b, unsigned kind) { return instance.context.general->max##Format(a, b, kind, true); } \
    VALUE min(VALUE a, VALUE b, unsigned kind) { return instance.context.general->min##Format(a, b, kind, true); } \
    VALUE compareEqual(VALUE a, VALUE b) { return instance.context.general->compareEqual##Format(a, b, true); } \
    std::int32_t relation(VALUE a, VALUE b) { return instance.context.general->compareRelation##Format(a, b, true); } \
    VALUE recipEstimate(VALUE a) { return instance.context.general->recipEstimate##Format(a, true); } \
    VALUE rsqrtEstimate(VALUE a) { return instance.context.general->rsqrtEstimate##Format(a, true); } \
    VALUE recipExponent(VALUE a) { return instance.context.general->recipExponent##Format(a); } \
    VALUE recipStep(VALUE a, VALUE b) { return instance.context.general->recipStep##Format(a, b); } \
    VALUE rsqrtStep(VALUE a, VALUE b) { return instance.context.general->rsqrtStep##Format(a, b); }

template <>
struct FormatOperations<std::uint64_t> {
// Operations.inc has to undefine VALUE again, since the next specialization defines it with
// another type.
#define VALUE std::uint64_t
#define INTEGER std::int64_t
    // Not owned: the object must outlive this wrapper.
    FloatingPointOperations &instance;

    GENERAL_OPERATIONS(F64)
#define OPERATION(Result, name, parameters, ...) \
    Result name parameters { return instance.name##F64(__VA_ARGS__); }
#define TO_FIXED(Type, name) \
    Type toFixed##name(VALUE a, unsigned fractionBits) { return instance.f64ToFixed##name(a, fractionBits); }
#define FROM_FIXED(Type, name, integer) \
    VALUE fromFixed(Type value, unsigned fractionBits) { return instance.fixed##name##ToF64(value, fractionBits); }
#include "FloatingPoint/Operations.inc"
};

template <>
struct FormatOperations<std::uint32_t> {
#define VALUE std::uint32_t
#define INTEGER std::int32_t
    FloatingPointOperations &instance;

    GENERAL_OPERATIONS(F32)
#define OPERATION(Result, name, parameters, ...) \
    Result name parameters { return instance.name##F32(__VA_ARGS__); }
#define TO_FIXED(Type, name) \
    Type toFixed##name(VALUE a, unsigned fractionBits) { return instance.f32ToFixed##name(a, fractionBits); }
#define FROM_FIXED(Type, name, integer) \
    VALUE fromFixed(Type value, unsigned fractionBits) { return instance.fixed##name##ToF32(value, fractionBits); }
#include "FloatingPoint/Operations.inc"
};

template <>
struct FormatOperations<std::uint16_t> {
// The general operations behind the suffix F16 work on half precision, so a brain float, which
// also has 16 bits, would be misread by them.
#define VALUE std::uint16_t
#define INTEGER std::int16_t
    FloatingPointOperations &instance;

    GENERAL_OPERATIONS(F16)
#define OPERATION(Result, name, parameters, ...) \
    Result name parameters { return instance.name##F16(__VA_ARGS__); }
#define TO_FIXED(Type, name) \
    Type toFixed##name(VALUE a, unsigned fractionBits) { return instance.f16ToFixed##name(a, fractionBits); }
#define FROM_FIXED(Type, name, integer) \
    VALUE fromFixed(Type value, unsigned fractionBits) { return instance.fixed##name##ToF16(value, fractionBits); }
#include "FloatingPoint/Operations.inc"
};

#undef GENERAL_OPERATIONS
