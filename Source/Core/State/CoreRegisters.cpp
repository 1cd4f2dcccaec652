#include "Core/State/CoreRegisters.h"

#include "Codec/A64Comparison.h"

#include <iterator>

// Where registers are stored that cores of all profiles have: R0 to R14, the vector registers with their parts, and the translator's
// scratch registers. CoreRegisters.h says for which width each function is. CoreStateRuvel adds the registers of AArch64.

using namespace guest;

void *CoreRegisters::getRegisterAddress(RegisterId id)
{
    if (isInClass(id, d0))
        return packedDRegister(id - d0);
    if (isInClass(id, temporary0, 2))
        return &temporaries64[id - temporary0];
    return nullptr;
}

void *CoreRegisters::getNarrowRegisterAddress(RegisterId id)
{
    if (id == spAlternative)
        id = r13;
    if (isInClass(id, v0))
        return vectorRegister(id - v0);
    if (isInClass(id, d0))
        return packedDRegister(id - d0);
    return registerAddress32(id);
}

void *CoreRegisters::registerAddress32(RegisterId id)
{
    if (id == guest::sp)
        id = r13;
    if (isInClass(id, r0, 15))
        return &r[id];
    if (isInClass(id, s0))
        return packedSRegister(id - s0);
    if (isInClass(id, temporary0, 2))
        return &temporaries32[id - temporary0];
    return nullptr;
}

void *CoreRegisters::getVectorRegisterAddress(RegisterId id)
{
    if (isInClass(id, v0))
        return vectorRegister(id - v0);
    if (isInClass(id, d0))
        return packedDRegister(id - d0);
    if (isInClass(id, s0))
        return packedSRegister(id - s0);
    if (isInClass(id, z0))
        return vectorRegister(id - z0);
    return nullptr;
}

// R0 to R14. The base is in the middle of them, so that translated code reaches all with short offsets.
CoreRegisters::HotRegisterBlock CoreRegisters::getHotRegisterBlock(unsigned)
{
    return {r, r + std::size(r) / 2};
}

int CoreRegisters::coreRegisterIndex(RegisterId id) const
{
    if (id == guest::sp)
        return r13;
    return isInClass(id, r0, 15) ? static_cast<int>(id) : -1;
}

// The flags of the comparison that hostFlags names in their place, calculated from its operands.
std::uint32_t CoreRegisters::flagsOfComparison() const
{
    const A64Comparison comparison = *findComparison(std::rotr(hostFlags, std::countr_zero(nameOf(1))));
    std::uint64_t a = x[comparison.first], b = comparison.constant ? *comparison.constant : x[comparison.second];
    if (comparison.width == 4) {
        a <<= 32;
        b <<= 32;
    }
    if (comparison.isLogical)
        return static_cast<std::uint32_t>((a & b) >> 63 << 31 | std::uint64_t{(a & b) == 0} << 30);
    if (comparison.replacesFirst())
        a += b;
    const std::uint64_t difference = a - b, overflow = (a ^ b) & (a ^ difference);
    return static_cast<std::uint32_t>(difference >> 63 << 31 | std::uint64_t{difference == 0} << 30 | std::uint64_t{a >= b} << 29 | overflow >> 63 << 28);
}

std::uint32_t CoreRegisters::getNZCV() const
{
    if (hostFlags & NamesComparison)
        return flagsOfComparison();
    return (hostFlags & HostFlagN ? 0x80000000u : 0) | (hostFlags & HostFlagZ ? 0x40000000u : 0)
        | (hostFlags & HostBorrow ? 0 : 0x20000000u) | (hostFlags & HostFlagV ? 0x10000000u : 0);
}

void CoreRegisters::setNZCV(std::uint32_t word)
{
    hostFlags = (word & 0x80000000 ? HostFlagN : 0) | (word & 0x40000000 ? HostFlagZ : 0) | (word & 0x20000000 ? 0 : HostBorrow)
        | (word & 0x10000000 ? HostFlagV : 0);
}

void CoreRegisters::advanceItState()
{
    const std::uint32_t old = getItState();
    const std::uint32_t next = old & 7 ? (old & 0xE0) | (old << 1 & 0x1F) : 0;
    itWord = (next & 3) << 25 | (next & 0xFC) << 8;
}
