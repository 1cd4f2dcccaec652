#pragma once

#include "Core/State/FloatingPointState.h"
#include "FloatingPoint/OperationsInMode.h"

#include <utility>

// The control bits of FPCR that change results.
struct FpModes {
    Rounding rounding = Rounding::TiesToEven;
    bool DN = false;
    bool flush = false; // FZ, or FZ16 for half precision
    bool AH = false;
    bool FIZ = false;
};

// The floating-point unit of a core, without the rest of the core.
class TestUnit {
public:
    struct Core : FloatingPointState {
        bool isAArch64State() const override { return aarch64; }
        bool aarch64 = true;
    };

    void setModes(const FpModes &modes)
    {
        context.RMode = modes.rounding;
        context.DN = modes.DN;
        context.FZ = context.FZ16 = modes.flush;
        context.AH = modes.AH;
        context.FIZ = modes.FIZ;
        core.fpcrExtension = modes.AH ? 2 : 0;
        if (modes.rounding == Rounding::ToOdd)
            instance = context.currentBf16;
        else
            instance = context.scalarInstance(modes.DN, modes.flush, modes.flush, modes.rounding);
    }

    // Returns the flags that were raised since the last call, also by trapped exceptions.
    std::uint32_t takeFlags()
    {
        return std::exchange(core.fpCumulative, 0) | std::exchange(core.fpTrapped, 0) | std::exchange(core.fpDeferred, 0);
    }

    Core core;
    FloatingPointContext context{core, true, true};
    OperationsInMode *instance = context.currentScalar;
};
