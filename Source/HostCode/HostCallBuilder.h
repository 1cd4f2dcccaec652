#pragma once

#include "HostCode/HostOperands.h"
#include "Platform/HostCall.h"

#include <initializer_list>

class CodeGen;

// One argument of a call from generated code: a constant, a register or a memory operand. A memory operand needs a size; less than
// 4 bytes are zero-extended.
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

// Writes a call of a host function: moves the arguments into their places and aligns the stack. Arguments can be in any register but
// r10, which is scratch. The result is in rax. The call changes rcx, rdx, r8 to r11, the vector registers and the flags.
void emitHostCall(CodeGen &, const void *function, std::initializer_list<HostArgument> arguments);
