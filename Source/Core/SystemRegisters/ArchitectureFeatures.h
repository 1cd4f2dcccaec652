#pragma once

#include "Core/SystemRegisters/IdentificationValues.h"
#include "Features/ControlRegisterResets.h"

#include <cstdint>
#include <span>

// The configuration of a core, from which decoders, registers and memory take what it has.
struct CoreRecords {
    const CoreFeatures &features;
    const CoreMemoryConfiguration &memory;
    const CoreCacheConfiguration &caches;
};

// A feature of the architecture, and how software finds and uses it. ArchitectureFeatures.inc has one row for each, from
// which the identification registers and the writable bits of the control registers follow: no core announces what it
// lacks or hides what it has. A feature gets its row when all of it works.
struct ArchitectureFeature {
    // A field of four bits in an identification register. Where features share one, the highest value counts.
    struct Identification {
        std::uint64_t IdentificationValues::*reg = nullptr;
        unsigned lsb = 0;
        unsigned value = 0;
    };
    // Bits of a control register that software can write if the core has the feature.
    struct Control {
        RegisterReset ControlRegisterResets::*reg = nullptr;
        std::uint64_t writable = 0;
        bool (*exists)(const CoreRecords &core) = nullptr; // null: on every core that has the feature
    };

    const char *name;
    bool (*isPresent)(const CoreRecords &core);
    Identification identification[3] = {};
    Control control[6] = {};
};

std::span<const ArchitectureFeature> getArchitectureFeatures();
