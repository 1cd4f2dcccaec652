#include "CodeGen/VectorRegisters.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <limits>
#include <type_traits>
#include <utility>

// From here on the compiler may use what other hosts lack. What is shared with other files has been included before.
#pragma GCC target("avx2")
#include "CodeGen/IntegerVectors.h"

VectorRoutine vector::findFasterIntegerRoutineForAvx2(VectorRoutine general, const VectorOperands &operands)
{
    return general == twoSource ? findTwoSource(operands) : general == oneSource ? findOneSource(operands)
        : general == acrossLanes ? findAcrossLanes(operands) : general == saturatingAccumulate ? findSaturatingAccumulate(operands) : nullptr;
}
