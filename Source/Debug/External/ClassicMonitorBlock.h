#pragma once

#include "Debug/External/DebugWindow.h"

class CoreStateRuvel;
class QorRuvelPMU;

// The performance monitors of a core from before version 8 on a debug bus. Event counters are for the core alone.
class ClassicMonitorBlock final : public DebugWindow {
public:
    ClassicMonitorBlock(CoreStateRuvel &core, QorRuvelPMU &monitor, std::uint64_t peripheralId);

    bool read(std::uint32_t offset, unsigned bytes, std::uint64_t &value, const qx::RegisterAccess &access) override;
    bool write(std::uint32_t offset, unsigned bytes, std::uint64_t value, const qx::RegisterAccess &access) override;

    CoreStateRuvel &core;
    template <class Part>
    QorRuvelPMU &part(const qx::RegisterAccess &)
    {
        return monitor;
    }
    std::uint64_t readPeripheralId(unsigned byte) const { return peripheralId >> 8 * byte & 0xFF; }

private:
    QorRuvelPMU &monitor;
    const std::uint64_t peripheralId;
    qx::RegisterFrame<ClassicMonitorBlock> frame;
};
