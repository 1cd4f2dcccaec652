#pragma once

#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/SystemRegisters/SystemRegister.h"
#include "Features/CoreFeatures.h"

// An identification register with fields for cryptographic instructions. A plug-in computes these fields, which can happen after the core
// has been built: they are zero until then, and while an input of the core forbids the instructions.
class CryptographicIdentification : public RuvelSystemRegister {
public:
    CryptographicIdentification(SystemRegisterAccessList access, const CoreFeatures &features, std::uint64_t value, std::uint64_t fields,
                                unsigned width = 64)
        : RuvelSystemRegister(std::move(access))
        , features(features)
        , value(value)
        , fields(fields)
        , width(width)
    {
    }

    AccessOutcome read(CoreState &core, std::uint64_t &result, std::uint32_t) override
    {
        result = features.cryptoRoutines.oneSource && !core.asCoreStateRuvel()->cryptographyDisabled ? value : value & ~fields;
        return AccessOutcome::Allowed;
    }
    AccessOutcome write(CoreState &, std::uint64_t, std::uint32_t) override { return AccessOutcome::Allowed; }
    unsigned getWidth() const override { return width; }

private:
    const CoreFeatures &features;
    const std::uint64_t value;
    const std::uint64_t fields;
    const unsigned width;
};
