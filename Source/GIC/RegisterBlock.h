#pragma once

#include "Core/Interrupts/InvalidAccessRecorder.h"

// Registers that all units of an interrupt controller have.
namespace GICv3 {

// The identification registers at the end of a frame: PIDR4 to PIDR7, PIDR0 to PIDR3, and CIDR. If the product's bytes are 0, the
// architecture's own are used.
struct Identification {
    Identification(std::uint64_t product, unsigned part, unsigned architecture);

    std::uint8_t read(unsigned index) const { return static_cast<std::uint8_t>(bytes >> 8 * index); }
    static std::uint8_t readComponent(unsigned index);
    // The designer's fields in these bytes
    static constexpr std::uint64_t designer = 4ull << 32 | 1 << 19 | 0x3B << 12;

    std::uint64_t bytes;
};

// Register rows for PIDR and CIDR
template <class Unit, Identification Unit::*identification>
constexpr qx::FrameRow<Unit> identificationRegisters(std::uint32_t offset, const char *name, std::uint16_t first)
{
    return {offset, name, [](Unit &unit, const qx::RegisterAccess &access) -> std::uint64_t { return (unit.*identification).read(access.index); }, nullptr, {.count = 4, .first = first}};
}
template <class Unit>
constexpr qx::FrameRow<Unit> componentRegisters(std::uint32_t offset, const char *name)
{
    return {offset, name, [](Unit &, const qx::RegisterAccess &access) -> std::uint64_t { return Identification::readComponent(access.index); }, nullptr, {.count = 4}};
}

}
