#pragma once

#include "Features/Products.h"

#include <cstdint>

class CoreFeatures;
namespace kq { class ParameterMap; }

// In which way a product's cores differ from the architecture's model.
struct ProductTraits {
    Products bit;
    // The bits of ACTLR_EL2 and ACTLR_EL3, each of which lets lower levels write some of the product's registers.
    std::uint64_t gates;
    // What a Non-secure EL1 may write is for ACTLR_EL2 alone to say.
    bool isEL2Sovereign = false;
    // A core that comes out of reset takes part in coherency, whatever CPUECTLR says.
    bool startsCoherent = false;
    // SPSR of the mode in which a core comes out of reset shows its CPSR.
    bool savesStatusAtReset = false;

    bool isRealTime() const { return bit & product::realTimes; }
    // The unit that the cores share, by its name
    bool hasMesko() const { return bit & product::meskos; }
    bool hasLirra() const { return bit & product::lirras; }
    bool countsEventsOfUnit() const { return bit & (product::meskos | product::lirras | product::kiplos); }
    bool sharesInnerDomain() const { return bit & product::vindars; }  // with all caches up to where data agree
    bool knowsAllErrorNumbers() const { return bit & product::Jarlo; } // also of records that aren't there
    bool roundsPortSizes() const { return bit & product::Lysko; }
    bool takesOwnMemoriesForNormal() const { return bit & product::lurvos; } // whatever the protection unit says of them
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

// Null for 32-bit products, and for none.
const ProductTraits *findProductTraits(Products product);
