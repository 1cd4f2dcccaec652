#pragma once

#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/CoreFeatures.h"

// A version 8.0 core with all exception levels, AArch64 only and without memory, after its first reset.
// A test can give it a state class of its own.
template <class State = CoreStateRuvel>
struct BasicCoreAR {
    using Adjust = void(CoreFeatures &);

    explicit BasicCoreAR(Adjust *adjust = nullptr)
        : state("core", configure(adjust))
    {
        state.registerTraceSources();
        state.writeRvbar(resetAddress);
        state.reset(false, true);
    }

    // Goes to an exception level or mode by an exception return. SCR_EL3 is set so that every level can be reached.
    void enter(std::uint32_t mode)
    {
        state.writeScrEl3(state.scr | 0x101);
        state.exceptionReturnTo(0x4000, mode);
    }

    static constexpr std::uint64_t resetAddress = 0x80000;

    CoreFeatures features;
    State state;

private:
    const CoreFeatures &configure(Adjust *adjust)
    {
        features.architectureVersion = ArchitectureVersion::V8;
        features.profile = CoreFeatures::SixtyFourBitProfile;
        features.hasAArch64 = features.hasEL2 = features.hasEL3 = true;
        features.max32BitEL = -1;
        if (adjust)
            adjust(features);
        return features;
    }
};

using CoreAR = BasicCoreAR<>;
