#pragma once

#include "Bus/QXBusLogger.h"

// A cluster's bus where it leaves. Memory that the cluster shares with nobody outside isn't presented as shared there.
class ExternalBus final : public qx::QXBusLogger {
public:
    using QXBusLogger::QXBusLogger;

    struct Sharing {
        bool inner = true, outer = true; // whether others in these domains are outside the cluster
        bool takesAtomics = true;        // of Device and Non-cacheable memory; else they fail
    };
    void setSharing(const Sharing &newSharing);

private:
    std::uint32_t convert(qx::MemoryAttributes &attributes) override;

    Sharing sharing;
    bool isChecked = false;
};
