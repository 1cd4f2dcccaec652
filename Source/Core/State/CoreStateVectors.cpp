#include "Core/State/CoreState.h"

#include "Core/State/CoreTraceSources.h"
#include "Features/CoreFeatures.h"
#include "FloatingPoint/FloatingPointContext.h"

#include <cstring>

// Access to the vector registers as S, D and Q registers, and their traces. In the wide layout, that of AArch64, each vector register has
// one S and one D register, and a write to it clears the rest of the 128 bits. In AArch32, the rest of a vector register holds other S and
// D registers, which keep their values.

bool CoreState::isWideLayout(RegisterLayout layout) const
{
    return layout == RegisterLayout::Current ? isAArch64State() : layout == RegisterLayout::AArch64;
}

std::uint32_t CoreState::readSRegister(unsigned number, RegisterLayout layout)
{
    std::uint32_t value;
    std::memcpy(&value, isWideLayout(layout) ? vectorRegister(number) : packedSRegister(number), sizeof value);
    return value;
}

std::uint64_t CoreState::readDRegister(unsigned number, RegisterLayout layout)
{
    std::uint64_t value;
    std::memcpy(&value, isWideLayout(layout) ? vectorRegister(number) : packedDRegister(number), sizeof value);
    return value;
}

void CoreState::writeSRegister(unsigned number, std::uint32_t value, RegisterLayout layout)
{
    const bool wide = isWideLayout(layout);
    if (traces->isActive(CoreTrace::DovoSRegs))
        traces->fire(CoreTrace::DovoSRegs, number, value, readSRegister(number, layout), coreNumber, wide ? 2 : 1, ~0u);
    if (wide)
        writeWideRegister(number, value);
    else
        std::memcpy(packedSRegister(number), &value, sizeof value);
}

void CoreState::writeDRegister(unsigned number, std::uint64_t value, RegisterLayout layout)
{
    const bool wide = isWideLayout(layout);
    if (traces->isActive(CoreTrace::DovoDRegs))
        traces->fire(CoreTrace::DovoDRegs, number, value, readDRegister(number, layout), coreNumber, wide ? 2 : 1, ~0ull);
    if (wide)
        writeWideRegister(number, value);
    else
        std::memcpy(packedDRegister(number), &value, sizeof value);
}

// Places are those of vectorPlace(): they count words of 32 bits, so that they can stand for registers of any size.
void CoreState::writeScalarResult(unsigned place, std::uint64_t value, unsigned bytes, unsigned mergedPlace)
{
    if (!isAArch64State()) {
        if (bytes == 8)
            writeDRegister(place / 2, value, RegisterLayout::AArch32);
        else
            writeSRegister(place, static_cast<std::uint32_t>(value), RegisterLayout::AArch32);
        return;
    }
    const unsigned number = place / 4;
    std::byte merged[16];
    const bool merges = fpContext->NEP;
    if (merges) {
        std::memcpy(merged, vectorPlace(mergedPlace), sizeof merged);
        std::memcpy(merged, &value, bytes);
        if (features.tracesMergedVectors && traces->isActive(CoreTrace::DovoQRegs)) {
            constexpr std::uint32_t allBytes = 0xFFFF;
            rememberVectorRegisters(number, 1);
            std::memcpy(vectorRegister(number), merged, sizeof merged);
            return reportQuadWrites(number, 1, allBytes);
        }
    }
    if (bytes == 8)
        writeDRegister(number, value, RegisterLayout::AArch64);
    else
        writeSRegister(number, static_cast<std::uint32_t>(value), RegisterLayout::AArch64);
    if (merges)
        std::memcpy(vectorRegister(number), merged, sizeof merged);
}

void CoreState::writeWideRegister(unsigned number, std::uint64_t low)
{
    const std::uint64_t words[2] = {low, 0};
    std::memcpy(vectorRegister(number), words, sizeof words);
}

void CoreState::rememberVectorRegisters(unsigned first, unsigned count)
{
    for (unsigned i = 0; i < count; ++i) {
        const unsigned number = (first + i) % 32;
        if (isAArch64State())
            std::memcpy(rememberedVectors[number], vectorRegister(number), sizeof rememberedVectors[number]);
        else
            rememberedVectors[number][0] = readDRegister(number);
    }
}

// For AArch32: writes in AArch64 are reported as those of Q registers. The remembered values are reported as the old ones.
void CoreState::reportDoubleWrites(unsigned first, unsigned count, std::uint32_t writtenBytes)
{
    std::uint64_t bits = 0;
    for (unsigned byte = 0; byte < 8; ++byte)
        bits |= writtenBytes >> byte & 1 ? 0xFFull << 8 * byte : 0;
    for (unsigned number = first; number < first + count; ++number)
        traces->fire(CoreTrace::DovoDRegs, number % 32, readDRegister(number % 32), rememberedVectors[number % 32][0], coreNumber, 1, bits);
}

// In AArch32, a single Q register is reported, and "first" is the number of the lower one of its two D registers.
void CoreState::reportQuadWrites(unsigned first, unsigned count, std::uint32_t writtenBytes)
{
    if (!isAArch64State()) {
        traces->fire(CoreTrace::DovoQRegs, first / 2, readDRegister(first), readDRegister(first + 1), rememberedVectors[first][0], rememberedVectors[first + 1][0],
                     coreNumber, 1, writtenBytes);
        return;
    }
    for (unsigned i = 0; i < count; ++i) {
        const unsigned number = (first + i) % 32;
        std::uint64_t value[2];
        std::memcpy(value, vectorRegister(number), sizeof value);
        traces->fire(CoreTrace::DovoQRegs, number, value[0], value[1], rememberedVectors[number][0], rememberedVectors[number][1], coreNumber, 2,
                     writtenBytes);
    }
}
