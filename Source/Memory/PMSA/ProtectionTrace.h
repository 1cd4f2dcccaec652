#pragma once

#include "Framework/EventSource.h"

#include <cstdint>
#include <functional>

class TLBEntry;

// Tells trace tools which region of a protection unit an access to a page found: the source MPU_TRANS.
class ProtectionTrace final : public kq::EventSourceBase {
public:
    ProtectionTrace(std::uint32_t core, bool isVersion8);

    // When tools begin or cease to listen
    std::function<void()> onActivation;

    void tell(std::uint64_t address, bool isData, const TLBEntry &entry);

    // Of version 8: a region that ends before it begins, and so protects nothing
    kq::EventSourceBase emptyRegion;

private:
    void activationChanged(bool) override { onActivation(); }

    const std::uint32_t core;
    const bool isVersion8;
};
