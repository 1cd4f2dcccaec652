#pragma once

#include "Platform/HostCall.h"
#include "Translator/Reg.h"

#include <cstdint>

// Adds or subtracts the bytes or halfwords of two registers. The result is in the lower half; the upper half has the GE
// flags of a modular calculation, where the CPSR has them.
using ParallelRoutine = std::uint64_t(QUORIN_HOST_CALL *)(std::uint32_t n, std::uint32_t m);

ParallelRoutine parallelRoutine(ParallelCalculation calculation, ParallelMode mode, bool isUnsigned);
