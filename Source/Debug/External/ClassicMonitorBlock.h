#pragma once

#include "Debug/External/DebugWindow.h"

class CoreStateRuvel;
class PerformanceMonitors;

// The performance monitors of a core from before version 8 on a debug bus. Event counters are only accessible to the core.
class ClassicMonitorBlock final : public DebugWindow {
public:
    ClassicMonitorBlock(CoreStateRuvel &core, PerformanceMonitors &monitor, std::uint64_t peripheralId);

    bool read(std::uint32_t offset, unsigned bytes, std::uint64_t &value, const qx::RegisterAccess &access) override;
    bool write(std::uint32_t offset, unsigned bytes, std::uint64_t value, const qx::RegisterAccess &access) override;

    CoreStateRuvel &core;
    template <class Part>
    PerformanceMonitors &part(const qx::RegisterAccess &)
    {
        return monitor;
    }
    std::uint64_t readPeripheralId(unsigned byte) const { return peripheralId >> 8 * byte & 0xFF; }

private:
    PerformanceMonitors &monitor;
    const std::uint64_t peripheralId;
    qx::RegisterFrame<ClassicMonitorBlock> frame;
};
