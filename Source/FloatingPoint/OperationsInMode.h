#pragma once

#include "FloatingPoint/FloatingPointOperations.h"

#include <memory>
#include <tuple>

// The operations of all formats for one combination of modes.
class OperationsInMode {
public:
    // For vectors, exceptions set flags but never trap.
    OperationsInMode(FloatingPointContext &context, bool DN, bool FZ, bool FZ16, Rounding rounding, bool isVector = false);

    template <class Format>
    FloatingPointOperations<Format> &of() const { return *std::get<Of<Format>>(formats); }

private:
    template <class Format>
    using Of = std::unique_ptr<FloatingPointOperations<Format>>;

    std::tuple<Of<DoublePrecision>, Of<SinglePrecision>, Of<HalfPrecision>> formats;
};
