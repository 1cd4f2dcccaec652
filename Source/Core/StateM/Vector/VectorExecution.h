#pragma once

#include "Core/StateM/CoreStateM.h"
#include "Core/StateM/VectorUnit.h"
#include "Translator/OvalinInstructions.h"

#include <array>
#include <cstdint>
#include <cstring>
#include <span>
#include <type_traits>

// The elements of a vector, beginning with the lowest
template <class Element>
using Lanes = std::array<Element, 16 / sizeof(Element)>;

// A vector instruction while it executes: its fields, its operands, and the bytes that it may change. The function of the instruction gets
// it, and returns a VectorUnit::Stop: Finished, or why it couldn't finish.
struct VectorExecution {
    VectorUnit &unit;
    CoreStateM &core;
    const std::uint32_t word;
    unsigned beat = 0, end = VectorUnit::beats; // the beats to execute now: up to end, but without it
    std::uint32_t active = 0;                   // the bytes that these beats may change, a bit for each byte of a vector
    bool isOutsideBlocks = false;               // set by instructions that don't count as one of a VPT block, such as VPT itself
    // A load or store is first tried with memory that the host can access directly. If it needs a device, or fails, it is executed again
    // without this limit.
    bool onlyHostMemory = false;
    bool isAccessTraced = false;
    std::uint32_t pageAddress = 1;              // guest address of the last page that was found in host memory; 1: none
    std::uint8_t *page = nullptr;

    // --- Fields
    std::uint32_t bits(unsigned high, unsigned low) const { return word >> low & ((2u << (high - low)) - 1); }
    bool bit(unsigned number) const { return word >> number & 1; }
    unsigned d() const { return bits(15, 13); }
    unsigned n() const { return bits(19, 17); }
    unsigned m() const { return bits(3, 1); }

    // --- General registers; as an operand, the PC reads as zero
    std::uint32_t general(unsigned number) const { return number == 15 ? 0 : core.r[number]; }
    void setGeneral(unsigned number, std::uint32_t value) const { core.writeGeneral(number, value); }
    template <class Element>
    Element scalar() const { return static_cast<Element>(general(bits(3, 0))); }

    // --- Vectors
    template <class Element>
    Lanes<Element> read(unsigned vector) const
    {
        Lanes<Element> lanes;
        std::memcpy(lanes.data(), core.vectorRegister(vector), sizeof lanes);
        return lanes;
    }
    template <class Element>
    void write(unsigned vector, const Lanes<Element> &lanes) const { writeBytes(vector, lanes.data(), active); }
    void writeBytes(unsigned vector, const void *lanes, std::uint32_t changed) const;
    // For trace tools. Only needed where a function changes a vector without write() or writeBytes().
    void noteWrite(unsigned vector, std::uint32_t bytes) const { unit.writtenBytes[vector] |= bytes; }
    // Whether the instruction takes part with this element: its lowest byte decides.
    template <class Element>
    bool isActive(unsigned element) const { return active >> element * sizeof(Element) & 1; }

    void noteSaturation() const { core.accumulateFpscrStatus(1u << 27); }
};

// Calls the function with an element of this size: 0 for bytes, 1 for halfwords, 2 for words.
template <class Use>
std::uint32_t withUnsigned(std::uint32_t size, const Use &use)
{
    switch (size) {
    case 0: use(std::uint8_t{}); break;
    case 1: use(std::uint16_t{}); break;
    case 2: use(std::uint32_t{}); break;
    default: break;
    }
    return VectorUnit::Finished;
}
template <class Use>
std::uint32_t withSigned(std::uint32_t size, const Use &use)
{
    return withUnsigned(size, [&](auto element) { use(std::make_signed_t<decltype(element)>{}); });
}
template <class Use>
std::uint32_t withElement(std::uint32_t size, bool isUnsigned, const Use &use)
{
    return isUnsigned ? withUnsigned(size, use) : withSigned(size, use);
}

// For instructions whose beats read elements of other beats. If the destination is also an operand, earlier beats may have changed those
// elements: then the beats are executed one after the other.
template <OvalinFunction *function>
std::uint32_t beatByBeat(VectorExecution &execution)
{
    if (execution.d() != execution.n() && execution.d() != execution.m())
        return function(execution);
    const unsigned end = execution.end;
    const std::uint32_t active = execution.active;
    for (; execution.beat < end; ++execution.beat) {
        execution.end = execution.beat + 1;
        execution.active = active & 0xF << execution.beat * VectorUnit::beatBytes;
        function(execution);
    }
    return VectorUnit::Finished;
}

struct OvalinRow {
    OvalinEncoding encoding;
    OvalinFunction *function;
};
std::span<const OvalinRow> vectorCalculations();
std::span<const OvalinRow> vectorShifts();
std::span<const OvalinRow> vectorProducts();
std::span<const OvalinRow> vectorSums();
std::span<const OvalinRow> vectorMoves();
std::span<const OvalinRow> vectorComparisons();
std::span<const OvalinRow> vectorFloatingPoint();
std::span<const OvalinRow> vectorAccesses(); // the only ones that access memory
