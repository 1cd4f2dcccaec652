#include "Models/Pravo32/UnpredictableChoices.h"

#include "Core/Unpredictable/QORv8UnpredictablePolicy.h"

using namespace pravo32;

void chooseForPravo32(Pravo32Models model, QORv8UnpredictableConfiguration &choices)
{
    constexpr Pravo32Models likeDelso = Delso | Dovra;
    choices.absentCachesReadAsZero = model & (likeDelso | Bluvo);
    if (model == Bluvo) // CSSELR keeps every level.
        choices.absentCacheLevels = 7;
    if (model & likeDelso)
        choices.reservedMemoryTypes = {.values = 1 << 6, .remapped = 1 << 6, .attributes = {.type = MemoryAttributes::DeviceNGnRnE, .shareability = MemoryAttributes::OuterShareable}, .setsShareability = true};
}
