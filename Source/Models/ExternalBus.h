#pragma once

#include "Debug/BusUnits.h"

#include <functional>

// The point where a cluster's bus leaves it. Memory that no master outside shares with the cluster goes out as non-shareable, and exclusive
// accesses to it as ordinary ones.
class ExternalBus final : public LoggerComponent {
public:
    using LoggerComponent::LoggerComponent;

    struct Sharing {
        bool inner = true, outer = true; // whether these shareability domains include masters outside the cluster
        bool takesAtomics = true;        // memory performs atomic accesses itself; otherwise those that reach the bus fail
    };
    void setSharing(const Sharing &newSharing);
    // Called once, when the bus routes the next access.
    std::function<void()> onNextRoute;
    std::function<void(bool isWatched)> onWatch; // trace tools begin or end to watch the bus

private:
    std::uint32_t convert(qx::MemoryAttributes &attributes) override;
    void watchChanged(bool isWatched) override { onWatch(isWatched); }

    Sharing sharing;
    bool isChecked = false;
};
