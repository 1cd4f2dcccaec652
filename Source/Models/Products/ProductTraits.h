#pragma once

#include <cstdint>
#include <string_view>

class CoreFeatures;
namespace kq { class ParameterMap; }

// The 64-bit products, a bit for each, for the tables that say which of them have something.
using Products = std::uint32_t;

namespace product {

enum : Products {
    Gadrel = 1u << 0, Gorsk = 1u << 1, Folby = 1u << 2, Fiskel = 1u << 3, Fenwi = 1u << 4, Dornal = 1u << 5, Gumbra = 1u << 6,
    Halvo = 1u << 7, Furno = 1u << 8, Kiplo = 1u << 9, Hestra = 1u << 10, Hibbet = 1u << 11, Hodra = 1u << 12, Hurlo = 1u << 13,
    Ivrel = 1u << 14, Izmo = 1u << 15, Jubra = 1u << 16, Gesmo = 1u << 17, Kuvra = 1u << 18, Kelbin = 1u << 19, Gelmo = 1u << 20,
    Gilvo = 1u << 21, Kaldo = 1u << 22, Jentik = 1u << 23, Korsi = 1u << 24, Vindar = 1u << 25, Torvik = 1u << 26, Pellin = 1u << 27,
    Jarlo = 1u << 28, Lurvo = 1u << 29, Lysko = 1u << 30, Obrin = 1u << 31,
};

// Those that one design unites.
constexpr Products gadrels = Gadrel | Gorsk, folbys = Folby | Fiskel | Fenwi | Dornal, hurlos = Hurlo | Ivrel | Izmo, jubras = Jubra | Gesmo,
                   extendedKiplos = Kuvra | hurlos | jubras, kiplos = Kiplo | Hestra | Hibbet | Hodra | extendedKiplos,
                   kelbins = Kelbin | Gelmo | Gilvo, kaldos = Kaldo | Jentik | Korsi, torviks = Torvik | Pellin, vindars = Vindar | torviks,
                   lurvos = Lurvo | Lysko, realTimes = lurvos | Obrin;
// By the unit that their cores share. The second kind has a utility bus.
constexpr Products meskos = Halvo | Furno | kelbins, lirras = kaldos | vindars | Jarlo;

}

// In which way a product's cores differ from the architecture's model.
struct ProductTraits {
    const char *name;
    Products bit;
    // The bits of ACTLR_EL2 and ACTLR_EL3, each of which lets lower levels write some of the product's registers.
    std::uint64_t gates;
    // What a Non-secure EL1 may write is for ACTLR_EL2 alone to say.
    bool isEL2Sovereign = false;
    // A core that comes out of reset takes part in coherency, whatever CPUECTLR says.
    bool startsCoherent = false;
    // SPSR of the mode in which a core comes out of reset shows its CPSR.
    bool savesStatusAtReset = false;
};

// Replaces the parameters that the product's cores don't follow.
void imposeOwnSettings(const ProductTraits &product, kq::ParameterMap &parameters);

// FPSID
std::uint32_t identifyFloatingPoint(const ProductTraits &product, const CoreFeatures &features);
// The upper half of PMCR.
std::uint32_t identifyMonitors(const ProductTraits &product, const CoreFeatures &features, const kq::ParameterMap &parameters);

// What the product's cores have that no parameter says. The events that their monitors announce depend on the caches above
// the first level.
void configureCore(const ProductTraits &product, bool hasLevel2, bool hasLevel3, CoreFeatures &features);

// Null for a name that isn't a product's.
const ProductTraits *findProductTraits(std::string_view name);
