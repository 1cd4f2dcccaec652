#pragma once

#include "Debug/BusUnits.h"

#include <functional>

// A cluster's bus where it leaves. Memory that the cluster shares with nobody outside isn't presented as shared there,
// nor are exclusive accesses to it.
class ExternalBus final : public LoggerComponent {
public:
    using LoggerComponent::LoggerComponent;

    struct Sharing {
        bool inner = true, outer = true; // whether others in these domains are outside the cluster
        bool takesAtomics = true;        // of Device and Non-cacheable memory; else they fail
    };
    void setSharing(const Sharing &newSharing);
    // Called once, when the next access looks for its way.
    std::function<void()> onNextRoute;
    std::function<void(bool isWatched)> onWatch; // by trace tools

private:
    std::uint32_t convert(qx::MemoryAttributes &attributes) override;
    void watchChanged(bool isWatched) override { onWatch(isWatched); }

    Sharing sharing;
    bool isChecked = false;
};
