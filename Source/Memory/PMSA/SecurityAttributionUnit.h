#pragma once

#include "Features/MProfileFeatures.h"
#include "Memory/PMSA/PlatformAttribution.h"

#include <cstdint>
#include <vector>

namespace cp {
class SerializationInterface;
}

// Tells which security state an address of an M-profile core with the Security Extension belongs to. If software and the platform disagree,
// the more secure answer counts.
class SecurityAttributionUnit {
public:
    explicit SecurityAttributionUnit(const MProfileFeatures &features);

    void reset();

    // Exempt addresses belong to the state that accesses them. Overlap and SecureByPlatform are Secure, too: regions overlap there, or the
    // platform has said so.
    enum Kind { Secure, Exempt, NonSecureCallable, NonSecure, Overlap, SecureByPlatform };
    struct Attribution {
        enum : std::uint32_t { NoRegion = 0xBBBB, UnitIsOff = 0xDDDD, Unknown = 0xEEEE, Fixed = 0xFFFF }; // stand for a region's number if there is none
        static constexpr bool isRegion(std::uint32_t number) { return number < 256; }

        Kind kind = Secure;
        std::uint32_t region = NoRegion;
        std::uint32_t platformRegion = Unknown;
    };
    Attribution attributionOf(std::uint32_t address, bool isData);
    // The next address from which on the answer may differ within a page
    std::uint64_t edgeBehind(std::uint32_t address);
    // Grows whenever answers may have changed: by a write to a register, a restored checkpoint or forgetPlatform().
    std::uint32_t getGeneration() const { return generation; }

    std::uint32_t readSauCtrl() const { return control; }
    void writeSauCtrl(std::uint32_t value);
    std::uint32_t readSauType() const { return static_cast<std::uint32_t>(regions.size()); }
    std::uint32_t readSauRnr() const { return regionNumber; }
    void writeSauRnr(std::uint32_t value);
    std::uint32_t readSauRbar() const { return regions.empty() ? 0 : regions[regionNumber].base; }
    void writeSauRbar(std::uint32_t value);
    std::uint32_t readSauRlar() const { return regions.empty() ? 0 : regions[regionNumber].limit; }
    void writeSauRlar(std::uint32_t value);

    PlatformAttribution &getPlatform() { return platform; }
    void forgetPlatform(); // asks the platform anew, whose answers may have changed

    void serialize(cp::SerializationInterface &serializer);

private:
    bool isExempt(std::uint32_t address) const;
    Attribution attributionBySoftware(std::uint32_t address) const;

    const MProfileFeatures &features;
    std::vector<MProfileFeatures::AttributedRegion> regions;
    PlatformAttribution platform;
    std::uint32_t control = 0;
    std::uint32_t regionNumber = 0;
    std::uint32_t generation = 0;
};
