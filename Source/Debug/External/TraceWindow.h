#pragma once

#include "Core/Component/TraceUnitSlot.h"
#include "Debug/External/DebugWindow.h"

// The registers of a core's trace unit on the debug bus. It refuses everything while there is no unit.
class TraceWindow final : public DebugWindow {
public:
    // toldSecurity: the bits of a debugger's security state that the trace unit gets.
    TraceWindow(TraceUnitSlot &slot, std::uint8_t toldSecurity)
        : slot(slot)
        , toldSecurity(toldSecurity)
    {
    }

    bool read(std::uint32_t offset, unsigned bytes, std::uint64_t &value, const qx::RegisterAccess &access) override
    {
        return isWhole(offset, bytes) && slot.read(offset / 4, bytes, value, requesterOf(access));
    }
    bool write(std::uint32_t offset, unsigned bytes, std::uint64_t value, const qx::RegisterAccess &access) override
    {
        return isWhole(offset, bytes) && slot.write(offset / 4, bytes, value, requesterOf(access));
    }

private:
    static bool isWhole(std::uint32_t offset, unsigned bytes) { return (bytes == 4 || bytes == 8) && offset % 4 == 0; }
    kq::TraceUnit::Requester requesterOf(const qx::RegisterAccess &access) const
    {
        return access.requester == System ? kq::TraceUnit::Bus : static_cast<kq::TraceUnit::Requester>(kq::TraceUnit::SecureDebugger + (access.security & toldSecurity));
    }

    TraceUnitSlot &slot;
    const std::uint8_t toldSecurity;
};
