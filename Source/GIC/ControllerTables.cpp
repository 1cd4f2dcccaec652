/*
 * Packs three register fields into one word of bus attributes, and keeps no state.
 */
#include "GIC/ControllerTables.h"

namespace GICv3 {

qx::MemoryAttributes ControllerTables::attributesOf(unsigned shareability, unsigned inner, unsigned outer)
{
    using Attributes = qx::MemoryAttributes;
    // Bits 1 and 2 move up one place, bit 1 is set and bit 0 stays: 7 gives 15, 2 gives 6 and 0
    // gives 2.
    const auto memoryType = [](unsigned field) { return ((field & 6) | 1) * 2 | (field & 1); };
    const bool isShared = inner <= 1 && outer <= 1; // uncached memory counts as shared by all
    const std::uint32_t domain = isShared ? +Attributes::OuterShareable : shareability == 1 ? +Attributes::InnerShareable : shareability == 2 ? +Attributes::OuterShareable : 0;
    return {.attributes = Attributes::NonSecure | memoryType(inner) | memoryType(outer ? outer : inner) << Attributes::outerShift | domain};
}

}
