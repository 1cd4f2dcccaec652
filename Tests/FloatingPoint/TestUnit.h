#pragma once

#include "Core/State/FloatingPointState.h"
#include "FloatingPoint/OperationsInMode.h"

#include <utility>

// The control bits that decide results.
struct FpModes {
    Rounding rounding = Rounding::TiesToEven;
    bool DN = false;
    bool flush = false; // FZ or FZ16, as the format has it
    bool AH = false;
    bool FIZ = false;
};

// A floating-point unit in a core without anything else.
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

    // The flags since the last call, trapped or not.
    std::uint32_t takeFlags()
    {
        return std::exchange(core.fpCumulative, 0) | std::exchange(core.fpTrapped, 0) | std::exchange(core.fpDeferred, 0);
    }

    Core core;
    FloatingPointContext context{core, true, true};
    OperationsInMode *instance = context.currentScalar;
};
