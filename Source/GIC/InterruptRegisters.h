#pragma once

#include "Bus/RegisterFrame.h"
#include "GIC/DistributorInterruptSet.h"

namespace GICv3 {

// Rows for registers that hold a field of each interrupt, the lowest one of register 0 for the interrupt firstId.
// The unit has readInterrupts(field, firstId, access) and writeInterrupts(field, firstId, value, access).
template <class Unit, InterruptField field, std::uint32_t firstId = 0>
constexpr qx::FrameRow<Unit> interruptRegisters(std::uint32_t offset, const char *name, typename qx::FrameRow<Unit>::Shape shape = {})
{
    constexpr unsigned perRegister = 32 / bitsOf(field);
    if (onlyOnesCount(field))
        shape.merging = qx::Merging::Zero;
    return {offset, name,
            [](Unit &unit, const qx::RegisterAccess &access) -> std::uint64_t { return unit.readInterrupts(field, firstId + access.index * perRegister, access); },
            [](Unit &unit, std::uint64_t value, const qx::RegisterAccess &access) {
                unit.writeInterrupts(field, firstId + access.index * perRegister, static_cast<std::uint32_t>(value), access);
            },
            shape};
}

}
