#pragma once

#include "HostCode/HostOperands.h"
#include "Platform/HostCall.h"

#include <initializer_list>

class CodeGen;

// One argument of a call from generated code: a constant, a register or a memory operand. A memory operand needs its
// size; what is smaller than 4 bytes is zero-extended.
class HostArgument {
public:
    HostArgument() = default;
    HostArgument(HostRegister value)
        : kind(Kind::Register)
        , source(value)
    {
    }
    HostArgument(const HostMemory &value)
        : kind(Kind::Memory)
        , place(value)
    {
    }
    template <class Value>
        requires std::constructible_from<HostImmediate, Value>
    HostArgument(const Value &value)
        : kind(Kind::Immediate)
        , constant(HostImmediate(value).value)
    {
    }

    enum class Kind : std::uint8_t { Immediate, Register, Memory } kind = Kind::Immediate;
    HostRegister source{};
    HostMemory place{};
    std::int64_t constant = 0;

    bool reads(HostRegister) const;
    void load(CodeGen &, HostRegister target) const;
};

// Turns a member function, virtual or not, into a host routine: callHost(hostRoutine<&Timer::set>, timer, ecx).
template <auto method>
struct HostRoutine;

template <class Object, class Result, class... Parameters, Result (Object::*method)(Parameters...)>
struct HostRoutine<method> {
    static Result QUORIN_HOST_CALL call(Object *object, Parameters... arguments) { return (object->*method)(arguments...); }
};

template <class Object, class Result, class... Parameters, Result (Object::*method)(Parameters...) const>
struct HostRoutine<method> {
    static Result QUORIN_HOST_CALL call(const Object *object, Parameters... arguments) { return (object->*method)(arguments...); }
};

template <auto method>
inline constexpr auto hostRoutine = &HostRoutine<method>::call;

// Writes the call: arguments into their places whatever registers they come from, stack aligned, home space given.
// Arguments must not come from r10, which serves as scratch. Afterwards the result is in rax; rcx, rdx, r8 to r11,
// the vector registers and the flags are lost.
void emitHostCall(CodeGen &, const void *function, std::initializer_list<HostArgument> arguments);
