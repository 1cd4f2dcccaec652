#pragma once

#include "Framework/EventSource.h"
#include "Memory/PMSA/ProtectionUnitM.h"
#include "Memory/PMSA/SecurityAttributionUnit.h"

#include <cstdint>
#include <deque>
#include <functional>
#include <string>
#include <vector>

// The same as ProtectionTrace for M-profile cores, with what says to which security state an address belongs.
class ProtectionTraceM final : public kq::EventSourceBase {
public:
    explicit ProtectionTraceM(const CoreFeatures &features);

    // When tools begin or cease to listen
    std::function<void()> onActivation;

    struct Access {
        std::uint32_t address;
        bool isData, isNonSecure;
    };
    void tell(const Access &access, const ProtectionUnitM::Area &area, const SecurityAttributionUnit::Attribution &attribution);

    // A vector of the Secure state lies in memory of the other one.
    kq::EventSourceBase nonSecureVector;

private:
    // Of a unit that attributes addresses
    struct RegionNames {
        RegionNames(const std::string &unit, std::size_t count);
        std::deque<std::string> texts;
        std::vector<kq::EnumName> names;
    };

    void activationChanged(bool) override { onActivation(); }

    const CoreFeatures &features;
    const RegionNames ofSoftware, ofPlatform;
};
