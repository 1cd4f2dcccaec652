#include "CodeGen/FloatSeries.h"

#include "Core/State/CoreState.h"

#include <algorithm>
#include <functional>

// Chooses the instructions that can join a series of floating-point calculations, and writes the check at its end. A NaN or the smallest
// normal number among the results shows that the guest's may differ: routines then calculate again.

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

constexpr unsigned upperWords = 0xDD, evenWords = 0x88; // for shuffleWords: words 1 and 3, or 0 and 2, of both sources

}

bool FloatSeries::canHave(std::uint32_t instruction)
{
    return std::ranges::any_of(calculations, [=](const Encoding &row) { return (instruction & row.mask) == row.bits; });
}

bool FloatSeries::hasRoomFor(const Result &result, std::size_t needed, std::size_t registers) const
{
    if (steps.empty())
        return true;
    const auto isNeeded = [&](const Step &step) { return needs(step.place); };
    const Result &present = steps.front().result;
    return static_cast<std::size_t>(std::ranges::count_if(steps, isNeeded)) + needed <= registers && present.elementBytes == result.elementBytes
           && present.bytes == result.bytes;
}

void FloatSeries::read(const std::vector<Reg> &sources)
{
    for (const Reg source : sources) {
        for (Step &step : steps)
            step.isSource |= step.isLast && step.result.rd.number() == source.number();
    }
}

void FloatSeries::add(const Step &newStep)
{
    for (Step &step : steps)
        step.isLast &= step.result.rd.number() != newStep.result.rd.number();
    steps.push_back(newStep);
}

bool FloatSeries::needs(HostVector place) const
{
    return std::ranges::any_of(steps, [&](const Step &step) { return step.place == place && step.isNeeded(); });
}

bool FloatSeries::has(Reg reg) const
{
    return std::ranges::any_of(steps, [&](const Step &step) { return guest::isVector(reg.id) && step.isLast && step.result.rd.number() == reg.number(); });
}

void FloatSeries::writeCheck(CodeGen &code, const CoreState &state, CGLabel &fails) const
{
    const unsigned elementBytes = steps.front().result.elementBytes;
    // Each comparison leaves ones where it has found such a result. xmm2 collects them.
    bool isFirst = true;
    const auto find = [&](const std::function<void(HostVector found)> &write) {
        write(isFirst ? xmm2 : xmm1);
        if (!std::exchange(isFirst, false))
            code.vector(VectorInstruction::por, xmm2, xmm1);
    };
    const HostMemory smallestNormals = elementBytes == 8 ? variable(&state.upperHalvesOfSmallestDoubles) : variable(&state.smallestNormals[0]);
    for (std::size_t next = 0; next < steps.size();) {
        const std::optional<HostVector> words = gatherTinyResults(code, next);
        if (!words)
            break;
        find([&](HostVector found) {
            code.packed(PackedInstruction::andp, found, *words, variable(&state.magnitudes[0]), 4);
            code.vector(VectorInstruction::pcmpeqd, found, smallestNormals);
        });
    }
    // A NaN also makes those results NaNs that are calculated from it: only results that no later step reads are searched.
    std::vector<HostVector> last;
    for (const Step &step : steps) {
        if (!step.isSource)
            last.push_back(step.place);
    }
    for (std::size_t i = 0; i < last.size(); i += 2)
        find([&](HostVector found) { code.cmpp(CodeGen::IsUnordered, found, last[i], inRegister(last[std::min(i + 1, last.size() - 1)], 16), elementBytes); });
    code.pmovmskb(eax, xmm2);
    code.test(eax, eax);
    code.jumpOwing(HostCondition::NotZero, fails);
}

// Puts words of as many results as possible into one register, to compare them with the smallest normal number. Returns nothing if no more
// results can be that small.
std::optional<HostVector> FloatSeries::gatherTinyResults(CodeGen &code, std::size_t &next) const
{
    const Result &form = steps.front().result;
    const std::size_t room = form.bytes == form.elementBytes ? 4 : form.elementBytes / 4;
    HostVector places[4];
    std::size_t count = 0;
    for (; next < steps.size() && count < room; ++next) {
        if (steps[next].result.maybeTiny)
            places[count++] = steps[next].place;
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
