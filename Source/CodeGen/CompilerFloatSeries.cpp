#include "CodeGen/Compiler.h"

#include "Core/Component/PowerMitigation.h"

#include <utility>

// Floating-point calculations of the host. In A64 code they join a series, whose results are checked and stored together at its end.

using namespace x64;

void Compiler::checkFloat(HostVector place, const FloatSeries::Result &result, CGLabel &fails)
{
    if (result.bytes == result.elementBytes)
        checkResult(place, result.bytes, result.maybeTiny, fails);
    else
        checkResults(place, result.elementBytes, result.bytes, result.maybeTiny ? Zeros::Refused : Zeros::Exact, fails);
}

void Compiler::calculateFloat(const void *routine, std::uint64_t operands, const FloatSeries::Result &result, const std::vector<Reg> &sources,
                              const std::function<HostVector()> &calculate)
{
    const bool isScalar = result.bytes == result.elementBytes;
    if (!isA64() || singleInstruction || isFpTraced() || !usesVectorInstructions || (mitigation && mitigation->isActive())) {
        executeRoutine(routine, operands, true, [&](CGLabel &fails) {
            const HostVector value = calculate();
            checkFloat(value, result, fails);
            isScalar ? storeScalar(result.rd, value, result.bytes) : storeVector(result.rd, value, result.bytes);
        });
        return;
    }
    // The result needs a host register that has no result of the series. A fused calculation overwrites a copy of one source, and keeps all
    // three.
    const std::size_t needed = sources.size() == 3 ? 4 : 1;
    if (!series.hasRoomFor(result, needed, copies.count))
        finishSeries();
    series.read(sources);
    const HostVector place = calculate();
    series.add({routine, operands, result, place, currentPc, code.debt()});
    copies.drop(result.rd);
    copies.keep(result.rd, place, result.bytes);
}

void Compiler::finishSeries()
{
    if (series.isEmpty())
        return;
    CGLabel fails, done;
    if (series.isSingle())
        checkFloat(series.first().place, series.first().result, fails);
    else
        series.writeCheck(code, state, fails);
    if (!state.usesHostArithmetic)
        checkModes(fails);
    const std::vector<FloatSeries::Step> steps = series.take();
    for (const FloatSeries::Step &step : steps) {
        if (step.isLast)
            code.movdqu(variable(state.vectorRegister(step.result.rd.number())), step.place);
    }
    code.bindOwing(done);
    cold.bind(fails);
    if (!state.usesHostArithmetic)
        cold.ldmxcsr(variable(&state.hostStatus));
    const std::uint64_t next = currentPc;
    std::int32_t paid = 0;
    for (const FloatSeries::Step &step : steps) {
        currentPc = step.address;
        cold.owe(step.debt - std::exchange(paid, step.debt));
        callRoutine(cold, step.routine, step.operands);
    }
    currentPc = next;
    copies.restore(state);
    cold.owe(-paid);
    cold.jump(done);
}

// Writes code that jumps to the label if the host has calculated in its own modes in place of the guest's, as it does after some calls, or
// if it has raised flags that the guest perhaps doesn't: it flushes denormal numbers to zero in other cases. Changes edx and r8.
void Compiler::checkModes(CGLabel &fails)
{
    constexpr std::uint32_t sameFlags = 0x29; // invalid operation, overflow, inexact
    code.cmp(variable(&state.hostHasModes), 0);
    code.jumpOwing(HostCondition::Equal, fails);
    code.stmxcsr(variable(&state.newHostStatus));
    code.mov(edx, variable(&state.newHostStatus));
    code.mov(r8d, edx);
    code.xor_(r8d, variable(&state.hostModes));
    code.test(r8d, ~sameFlags);
    code.jumpOwing(HostCondition::NotZero, fails);
    code.mov(variable(&state.hostStatus), edx);
}
