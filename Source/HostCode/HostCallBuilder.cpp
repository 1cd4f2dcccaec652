// Writes calls of the simulator's functions (QUORIN_HOST_CALL) into generated code. The first four arguments are passed in registers, the
// others on the stack. With more than four arguments, none may be a memory operand relative to rsp, which changes before they are read.

#include "HostCode/HostCallBuilder.h"

#include "HostCode/CodeGen.h"

#include <algorithm>
#include <array>
#include <utility>

using namespace x64;

namespace {

constexpr std::array<HostRegister, 4> argumentRegisters{rcx, rdx, r8, r9};
constexpr unsigned homeSpace = 32; // bytes on the stack in which the function can keep these registers

struct Move {
    HostRegister target;
    HostArgument argument;
};

// Loads all registers as if at once: none is overwritten while another argument still has to be read from it.
void placeInRegisters(CodeGen &code, Move *moves, std::size_t count)
{
    while (count > 0) {
        std::size_t next = 0;
        const auto isStillRead = [&](std::size_t candidate) {
            for (std::size_t other = 0; other < count; ++other) {
                if (other != candidate && moves[other].argument.reads(moves[candidate].target))
                    return true;
            }
            return false;
        };
        while (next < count && isStillRead(next))
            ++next;
        if (next == count) {
            // Each register is still needed for another: move the value of the first one to r10.
            next = 0;
            const HostRegister wanted = moves[0].target;
            code.mov(r10, wanted);
            for (std::size_t other = 1; other < count; ++other) {
                HostArgument &argument = moves[other].argument;
                if (!argument.reads(wanted))
                    continue;
                if (argument.kind == HostArgument::Kind::Register)
                    argument.source.number = r10.number;
                if (argument.place.base == wanted.number)
                    argument.place.base = r10.number;
                if (argument.place.index == wanted.number)
                    argument.place.index = r10.number;
            }
        }
        moves[next].argument.load(code, moves[next].target);
        moves[next] = moves[--count];
    }
}

} // namespace

bool HostArgument::reads(HostRegister r) const
{
    switch (kind) {
    case Kind::Register:
        return source.number == r.number;
    case Kind::Memory:
        return place.base == r.number || place.index == r.number;
    default:
        return false;
    }
}

void HostArgument::load(CodeGen &code, HostRegister target) const
{
    switch (kind) {
    case Kind::Immediate:
        code.mov(target, constant);
        break;
    case Kind::Register:
        if (source != target)
            code.movzx(target.as(source.size), source);
        break;
    case Kind::Memory:
        code.movzx(target, place);
        break;
    }
}

void emitHostCall(CodeGen &code, const void *function, std::initializer_list<HostArgument> arguments)
{
    const std::size_t inRegisters = std::min(arguments.size(), argumentRegisters.size());
    const std::size_t onStack = arguments.size() - inRegisters;
    const unsigned depth = code.stackDepth;
    ++code.hostCalls;
    const void *const inR10 = std::exchange(code.inR10, nullptr);
    // The stack has to be aligned to 16 bytes. "depth" counts the words that the generated code has pushed; the return address of the call
    // that entered this code is one more.
    const unsigned padding = (depth + 1 + onStack) % 2 * 8;

    if (onStack && padding)
        code.sub(rsp, padding);
    for (std::size_t i = arguments.size(); i > inRegisters; --i) {
        arguments.begin()[i - 1].load(code, r10);
        code.push(r10);
    }

    std::array<Move, argumentRegisters.size()> moves;
    for (std::size_t i = 0; i < inRegisters; ++i)
        moves[i] = {argumentRegisters[i], arguments.begin()[i]};
    placeInRegisters(code, moves.data(), inRegisters);

    code.sub(rsp, homeSpace + (onStack ? 0 : padding));
    code.call(function);
    code.lea(rsp, memory(rsp, static_cast<std::int32_t>(homeSpace + 8 * onStack + padding)));
    code.stackDepth = depth;
    code.inR10 = inR10;
    code.restoreR10();
}
