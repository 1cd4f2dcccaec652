#include "CodeGen/Compiler.h"

#include "Core/Component/PowerMitigation.h"

#include <algorithm>

// Most programs calculate with several floating-point numbers in a row. To look at each result would take longer than to
// calculate it, so that is done for all of them together.

using namespace x64;

namespace {

struct Encoding {
    std::uint32_t mask, bits;
};

// Calculations of AArch64 that the host makes: single and double precision, scalars and whole vectors.
constexpr Encoding calculations[] = {
    {0xFFA0CC00, 0x1E200800}, // FMUL, FDIV, FADD, FSUB
    {0xFFBFFC00, 0x1E21C000}, // FSQRT
    {0xFF800000, 0x1F000000}, // FMADD and its like
    {0xFFA0FC00, 0x4E20D400}, // FADD of vectors
    {0xFFA0FC00, 0x4EA0D400}, // FSUB
    {0xFFA0FC00, 0x6E20DC00}, // FMUL
    {0xFFA0FC00, 0x6E20FC00}, // FDIV
    {0xFFA0FC00, 0x4E20CC00}, // FMLA
    {0xFFA0FC00, 0x4EA0CC00}, // FMLS
    {0xFF80F400, 0x4F809000}, // FMUL by an element
    {0xFF80B400, 0x4F801000}, // FMLA, FMLS by an element
};

constexpr unsigned upperWords = 0xDD, evenWords = 0x88; // selections of both sources

}

bool Compiler::continuesSeries() const
{
    return std::ranges::any_of(calculations, [&](const Encoding &row) { return (currentOpcode & row.mask) == row.bits; });
}

bool Compiler::isInSeries(HostVector place) const
{
    return std::ranges::any_of(series.steps, [&](const FloatSeries::Step &step) { return step.place == place && (step.isLast || !step.isChecked()); });
}

bool Compiler::isInSeries(Reg reg) const
{
    return std::ranges::any_of(series.steps, [&](const FloatSeries::Step &step) { return guest::isVector(reg.id) && step.isLast && step.result.rd.number() == reg.number(); });
}

void Compiler::calculateFloat(const void *routine, std::uint64_t operands, const FloatResult &result, const std::vector<Reg> &sources,
                              const std::function<HostVector()> &calculate)
{
    const bool isScalar = result.bytes == result.elementBytes;
    if (!isA64() || singleInstruction || isFpTraced() || !usesVectorInstructions || (mitigation && mitigation->isActive())) {
        executeRoutine(routine, operands, true, [&](CGLabel &fails) {
            const HostVector value = calculate();
            if (isScalar)
                return storeResult(result.rd, value, result.bytes, result.maybeTiny, fails);
            checkResults(value, result.elementBytes, result.bytes, result.maybeTiny ? Zeros::Refused : Zeros::Exact, fails);
            storeVector(result.rd, value, result.bytes);
        });
        return;
    }
    // What isn't stored yet must stay, and of fused calculations also the sources, as the result grows in its place.
    const std::size_t needed = sources.size() == 3 ? 4 : 1;
    const auto hasPlace = [&](const FloatSeries::Step &step) { return isInSeries(step.place); };
    const bool isFull = static_cast<std::size_t>(std::ranges::count_if(series.steps, hasPlace)) + needed > copies.registers.size();
    const auto hasOtherForm = [&](const FloatResult &first) { return first.elementBytes != result.elementBytes || first.bytes != result.bytes; };
    if (isFull || (!series.steps.empty() && hasOtherForm(series.steps.front().result)))
        finishSeries();
    for (const Reg source : sources) {
        for (FloatSeries::Step &step : series.steps)
            step.isSource |= step.isLast && step.result.rd.number() == source.number();
    }
    const HostVector place = calculate();
    for (FloatSeries::Step &step : series.steps)
        step.isLast &= step.result.rd.number() != result.rd.number();
    series.steps.push_back({routine, operands, result, place, currentPc, code.debt()});
    dropCopy(result.rd);
    keepCopy(result.rd, place, result.bytes);
}

void Compiler::finishSeries()
{
    if (series.steps.empty())
        return;
    CGLabel fails, done;
    checkSeries(fails);
    if (!state.usesHostArithmetic)
        checkModes(fails);
    const std::vector<FloatSeries::Step> steps = std::exchange(series.steps, {});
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
    restoreCopies();
    cold.owe(-paid);
    cold.jump(done);
}

// With the guest's modes, the host differs where numbers are denormal: it flushes other ones to zero, with other flags. Behind
// some calls it still has the usual modes. Changes edx and r8.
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

void Compiler::checkSeries(CGLabel &fails)
{
    const auto &[rd, elementBytes, bytes, maybeTiny] = series.steps.front().result;
    if (series.steps.size() == 1) {
        const HostVector result = series.steps.front().place;
        return bytes == elementBytes ? checkResult(result, bytes, maybeTiny, fails)
                                     : checkResults(result, elementBytes, bytes, maybeTiny ? Zeros::Refused : Zeros::Exact, fails);
    }
    // What is found accumulates in xmm2.
    bool isFirst = true;
    const auto find = [&](const std::function<void(HostVector found)> &write) {
        write(isFirst ? xmm2 : xmm1);
        if (!std::exchange(isFirst, false))
            code.vector(VectorInstruction::por, xmm2, xmm1);
    };
    const HostMemory smallestNormals = elementBytes == 8 ? variable(&state.upperHalvesOfSmallestDoubles) : variable(&state.smallestNormals[0]);
    for (std::size_t next = 0; next < series.steps.size();) {
        const std::optional<HostVector> words = gatherTinyResults(next);
        if (!words)
            break;
        find([&](HostVector found) {
            code.packed(PackedInstruction::andp, found, *words, variable(&state.magnitudes[0]), 4);
            code.vector(VectorInstruction::pcmpeqd, found, smallestNormals);
        });
    }
    std::vector<HostVector> last;
    for (const FloatSeries::Step &step : series.steps) {
        if (!step.isSource)
            last.push_back(step.place);
    }
    for (std::size_t i = 0; i < last.size(); i += 2)
        find([&](HostVector found) { code.cmpp(CodeGen::IsUnordered, found, last[i], inRegister(last[std::min(i + 1, last.size() - 1)], 16), elementBytes); });
    code.pmovmskb(eax, xmm2);
    code.test(eax, eax);
    code.jumpOwing(HostCondition::NotZero, fails);
}

// The words that tell whether it is the smallest normal number, of as many results as fit a register. None: there are no more.
std::optional<HostVector> Compiler::gatherTinyResults(std::size_t &next)
{
    const FloatResult &form = series.steps.front().result;
    const std::size_t room = form.bytes == form.elementBytes ? 4 : form.elementBytes / 4;
    HostVector places[4];
    std::size_t count = 0;
    for (; next < series.steps.size() && count < room; ++next) {
        if (series.steps[next].result.maybeTiny)
            places[count++] = series.steps[next].place;
    }
    if (count == 0)
        return {};
    if (room == 1)
        return places[0];
    const unsigned ofEach = form.elementBytes == 8 ? upperWords : evenWords;
    code.shuffleWords(xmm0, places[0], places[count > 1], ofEach);
    if (count > 2) {
        code.shuffleWords(xmm3, places[2], places[count - 1], ofEach);
        code.shuffleWords(xmm0, xmm0, xmm3, evenWords);
    }
    return xmm0;
}
