/*
 * Decides whether memory locations hold awaited values. A condition reads its location through the
 * port or takes the value from a list shared within one poll; a combination polls its children and
 * hands that list on.
 */
#include "Debug/External/DebugAccessEvents.h"

#include <algorithm>

bool MatchCondition::poll(bool marks, Readings *readings)
{
    const auto isSame = [this](const Reading &reading) { return reading.address == condition.address && reading.width == condition.width; };
    std::uint64_t value = 0;
    bool isRead = true;
    if (const auto known = readings ? std::ranges::find_if(*readings, isSame) : Readings::iterator(); readings && known != readings->end()) {
        value = known->value;
    } else {
        isRead = port.read(condition.accessPort, condition.address, condition.width, 1, &value, condition.attributes);
        if (readings)
            readings->push_back({condition.address, value, condition.width});
    }
    // Only bits in the mask count: with mask 0xFF and value 0x12, a reading of 0x3412 matches. A
    // value with bits outside the mask never matches.
    const bool matches = isRead && (value & condition.mask) == condition.value;
    if (matches && marks)
        mark();
    return matches;
}

CombinedEvent::CombinedEvent(Rule rule, Event *const *events, std::size_t count)
    : rule(rule)
{
    for (std::size_t i = 0; i < count; ++i)
        children.push_back(static_cast<DebugAccessEvent *>(events[i]));
}

// With Any, each event that has happened is marked. With All, none is marked before all have happened.
bool CombinedEvent::poll(bool marks, Readings *readings)
{
    Readings own;
    // This list lives for one poll, so the next poll reads memory again.
    if (rule == AnyReadOnce)
        readings = &own;
    // Without children, All counts as happened and the other rules don't.
    bool matches = rule == All;
    for (DebugAccessEvent *const child : children) {
        // No short circuit: children after the first match are polled and marked too.
        if (rule != All)
            matches |= child->poll(marks, readings);
        else if (!child->poll(false, readings))
            return false;
    }
    if (matches && marks) {
        if (rule == All)
            for (DebugAccessEvent *const child : children)
                child->mark();
        mark();
    }
    return matches;
}

void CombinedEvent::reset()
{
    for (DebugAccessEvent *const child : children)
        child->reset();
    DebugAccessEvent::reset();
}
