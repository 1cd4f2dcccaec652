#include "Models/Pravo32/Pravo32Traits.h"

#include "Core/SystemRegisters/IdentificationValues.h"
#include "Features/CoreFeatures.h"
#include "Framework/ParameterMap.h"

#include <algorithm>
#include <iterator>

static constexpr Pravo32Traits products[] = {
    {"QOR_Pravo-Dimor", pravo32::Dimor, 0x10201105, 0x20000000, 0x10011142, 0x10000, 0x410340F0},
};

const Pravo32Traits *findPravo32Traits(std::string_view name)
{
    const auto found = std::ranges::find(products, name, &Pravo32Traits::name);
    return found == std::end(products) ? nullptr : found;
}

void Pravo32Traits::configure(const kq::ParameterMap &core, CoreFeatures &features) const
{
    features.architectureVersion = 70;
    features.profile = CoreFeatures::ClassicProfile;
    features.hasHalt = features.hasSevl = false;
    features.hasHalfDoubleConversion = features.hasSimdDirectedRounding = features.hasSimdMaxMinNumber = false;
    features.fpsid = floatingPointId;

    // Who lacks vectors finds the bits that forbid them set.
    constexpr std::uint64_t coprocessors = 0xF00000, ofNonSecure = 0xC00, noVectors = 1u << 31, noVectorsInNonSecure = 1 << 15, ofProduct = 0x60000;
    const bool hasFloatingPoint = core.getBool("dovo-present"), hasVectors = hasFloatingPoint && core.getBool("ase-present");
    ControlRegisterResets &registers = features.controlRegisters;
    registers.cpacr = {!hasFloatingPoint || hasVectors ? 0 : noVectors, hasFloatingPoint ? coprocessors | (hasVectors ? noVectors : 0) : 0};
    registers.nsacr = {!hasFloatingPoint || hasVectors ? 0 : noVectorsInNonSecure,
                       ofProduct | (hasFloatingPoint ? ofNonSecure | (hasVectors ? noVectorsInNonSecure : 0) : 0)};
    if (hasFloatingPoint) {
        features.floatingPointVersion = 5;
        features.mvfr0 = 0x10110222;
        features.mvfr1 = hasVectors ? 0x11111111 : 0x11000011;
        features.mvfr2 = 0;
    }
}

void Pravo32Traits::identify(IdentificationValues &values) const
{
    values.pfr0 = 0x1131;
    values.pfr1 = 0x11011;
    values.dfr0 = 0x02010555;
    values.afr0 = 0;
    values.mmfr0 = memoryFeatures0;
    values.mmfr1 = memoryFeatures1;
    values.mmfr2 = 0x01240000;
    values.mmfr3 = 0x02102211;
    values.isar0 = 0x02101110;
    values.isar1 = 0x13112111;
    values.isar2 = 0x21232041;
    values.isar3 = 0x11112131;
    values.isar4 = instructions4;
    values.isar5 = 0;
    values.pfr2 = values.mmfr4 = values.mmfr5 = values.isar6 = 0;
}
