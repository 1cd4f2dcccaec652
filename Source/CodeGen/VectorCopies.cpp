/*
 * Keeps a table of ten host registers with the number of the guest register that each one holds,
 * or none. Lookups fail once a host call has been added to either code stream; renew then starts
 * an empty table from the present call counts. placeForResult picks a place and clears its entry,
 * and keep fills it in.
 */
#include "CodeGen/VectorCopies.h"

#include "CodeGen/FloatSeries.h"
#include "Core/State/CoreState.h"

#include <algorithm>

// Keeps track of which host registers have copies of the guest's vector registers while A64 code is translated.

std::optional<HostVector> VectorCopies::find(Reg reg) const
{
    const auto place = std::ranges::find(known.registers, reg.number());
    if (!areValid() || !guest::isVector(reg.id) || place == known.registers.end())
        return {};
    return hostOf(static_cast<std::size_t>(place - known.registers.begin()));
}

void VectorCopies::renew()
{
    if (!areValid())
        known = {.callsInCode = code.hostCalls, .callsInCold = cold.hostCalls};
}

HostVector VectorCopies::placeForResult(std::initializer_list<Reg> kept)
{
    if (!isInUse)
        return x64::xmm2;
    renew();
    const auto isKept = [&](std::uint8_t number) {
        return std::ranges::any_of(kept, [&](Reg reg) { return guest::isVector(reg.id) && reg.number() == number; });
    };
    std::size_t place;
    // Places are taken in turn. At least one must be neither kept nor needed by the series, or the
    // loop doesn't end.
    do
        place = known.next++ % count;
    while (isKept(known.registers[place]) || series.needs(hostOf(place)));
    known.registers[place] = none;
    return hostOf(place);
}

void VectorCopies::keep(Reg reg, HostVector from, unsigned bytes)
{
    if (!isInUse || !guest::isVector(reg.id))
        return;
    // A value in xmm6 or above is in a place of the table already; one in a lower register is
    // copied to a new place.
    const bool isInPlace = from.number >= firstHost;
    const HostVector copy = isInPlace ? from : placeForResult();
    renew();
    known.registers[copy.number - firstHost] = static_cast<std::uint8_t>(reg.number());
    known.bytes[copy.number - firstHost] = static_cast<std::uint8_t>(bytes);
    if (!isInPlace)
        code.movdqa(copy, from);
}

void VectorCopies::drop(Reg reg)
{
    if (guest::isVector(reg.id))
        std::ranges::replace(known.registers, static_cast<std::uint8_t>(reg.number()), none);
}

void VectorCopies::restore(CoreState &state)
{
    for (std::size_t place = 0; place < count; ++place) {
        if (const unsigned number = known.registers[place]; number != none)
            cold.movdqu(hostOf(place), variable(state.vectorRegister(number)));
    }
    // Accepts the calls made in the cold code so far, so that the copies stay valid after it.
    known.callsInCold = cold.hostCalls;
}
