#pragma once

#include "Core/StateM/MProfileFeatures.h"

#include <cstdint>
#include <vector>

namespace cp {
class SerializationInterface;
}

// Says for each address of an M-profile core with the Security Extension to which security state it belongs.
class SecurityAttributionUnit {
public:
    explicit SecurityAttributionUnit(const MProfileFeatures &features);

    void reset();

    enum Kind { Secure, NonSecureCallable, NonSecure, Exempt }; // the last belongs to the state that accesses it
    struct Attribution {
        static constexpr std::uint32_t noRegion = ~0u;

        Kind kind = Secure;
        std::uint32_t region = noRegion;
    };
    Attribution attributionOf(std::uint32_t address, bool isData) const;
    // A region ends within the page.
    bool splits(std::uint32_t page, std::uint32_t size) const;
    // Grows with each change of a register.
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

    void serialize(cp::SerializationInterface &serializer);

private:
    const MProfileFeatures &features;
    std::vector<MProfileFeatures::AttributedRegion> regions;
    std::uint32_t control = 0;
    std::uint32_t regionNumber = 0;
    std::uint32_t generation = 0;
};
