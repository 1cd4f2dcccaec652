#pragma once

#include "Debug/External/DebugWindow.h"

class CoreStateRuvel;
class ActivityMonitors;

// The activity monitors of a core on a bus, for a system controller that only reads them.
class ActivityRegisterBlock final : public DebugWindow {
public:
    ActivityRegisterBlock(CoreStateRuvel &core, ActivityMonitors &monitor, std::uint64_t peripheralId, std::uint32_t implementation);

    bool read(std::uint32_t offset, unsigned bytes, std::uint64_t &value, const qx::RegisterAccess &access) override;
    bool write(std::uint32_t offset, unsigned bytes, std::uint64_t value, const qx::RegisterAccess &access) override;

    CoreStateRuvel &core;
    ActivityMonitors &monitor;
    const std::uint64_t peripheralId;
    const std::uint32_t implementation;

private:
    qx::RegisterFrame<ActivityRegisterBlock> frame;
};
