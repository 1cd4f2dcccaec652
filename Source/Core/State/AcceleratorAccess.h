#pragma once

#include "Bus/AcceleratorAtomicPayload.h"

// What an instruction that loads or stores 64 bytes at once says (FEAT_LS64). It fits a register of translated code.
struct AcceleratorAccess {
    // Numbers of registers: the first of eight with the data, and the one for the result of a store, 31 for none.
    std::uint8_t data, result;
    qx::AcceleratorAtomicPayload::Operation operation;
    bool withAcceleratorData; // ACCDATA_EL1 takes the place of the lowest 32 bits
};
static_assert(sizeof(AcceleratorAccess) == 4);
