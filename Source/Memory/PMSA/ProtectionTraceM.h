#pragma once

#include "Framework/EventSource.h"
#include "Memory/PMSA/ProtectionUnitM.h"
#include "Memory/PMSA/SecurityAttributionUnit.h"

#include <cstdint>
#include <deque>
#include <functional>
#include <string>
#include <vector>

// MPU_TRANS for M-profile cores, which also has the security attribution of the address.
class ProtectionTraceM final : public kq::EventSourceBase {
public:
    explicit ProtectionTraceM(const CoreFeatures &features);

    // Called when the first tool begins to listen, or the last one ends
    std::function<void()> onActivation;

    struct Access {
        std::uint32_t address;
        bool isData, isNonSecure;
    };
    void tell(const Access &access, const ProtectionUnitM::Area &area, const SecurityAttributionUnit::Attribution &attribution);

    // The Secure vector table is in memory of the Non-secure state.
    kq::EventSourceBase nonSecureVector;

private:
    // Names for the region numbers of an attribution unit
    struct RegionNames {
        RegionNames(const std::string &unit, std::size_t count);
        std::deque<std::string> texts;
        std::vector<kq::EnumName> names;
    };

    void activationChanged(bool) override { onActivation(); }

    const CoreFeatures &features;
    const RegionNames ofSoftware, ofPlatform;
};
