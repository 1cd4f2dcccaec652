#pragma once

#include "Framework/EventSource.h"

#include <cstdint>
#include <functional>

class TLBEntry;

// The trace source MPU_TRANS: which region of a protection unit an access to a page has found.
class ProtectionTrace final : public kq::EventSourceBase {
public:
    ProtectionTrace(std::uint32_t core, bool isVersion8);

    // Called when the first tool begins to listen, or the last one ends
    std::function<void()> onActivation;

    void tell(std::uint64_t address, bool isData, const TLBEntry &entry);

    // Only in version 8: a region ends before it begins, so that it protects nothing
    kq::EventSourceBase emptyRegion;

private:
    void activationChanged(bool) override { onActivation(); }

    const std::uint32_t core;
    const bool isVersion8;
};
