/*
 * Merges data into the masked bits of a reset value; random numbers repeat from run to run, as the
 * generator's seed is a parameter.
 */
#include "Models/Configuration/UnknownBits.h"

UnknownBits::UnknownBits(const ArchitectureOptions &options)
    : randomize(options.randomizeUnknownsAtReset)
    , scramble(options.scrambleUnknownsAtReset)
    , data(options.registerResetData)
    , generator(options.registerResetData)
{
}

void UnknownBits::mark(RegisterReset &reg, std::uint64_t bits)
{
    if (randomize || scramble)
        reg.value = (reg.value & ~bits) | ((randomize ? generator() : data) & bits);
    reg.unknown |= bits;
}
