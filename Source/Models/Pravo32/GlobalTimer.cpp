// The timer that the 32-bit cores of a cluster share. It counts up, and interrupts each core when it reaches the value that this core has
// set.

#include "Models/Pravo32/GlobalTimer.h"

#include "Framework/SerializedObjects.h"
#include "Models/Pravo32/PeripheralClock.h"

#include <algorithm>

using qx::get, qx::set, qx::Merging;

static bool isOpen(const GlobalTimer &timer, const qx::RegisterAccess &access)
{
    return !access.security || timer.isOpenToNonSecure[access.requester];
}

using G = GlobalTimer;
// A register that can only be written as a whole
static constexpr qx::FrameRow<G>::Shape writtenAsWhole(const char *description)
{
    return {.merging = Merging::Refuse, .isOpen = isOpen, .description = description};
}
static constexpr qx::FrameRow<G> rows[] = {
    {0x00, "GT_TIMER_LO", get<&G::readLow>, set<&G::writeLow>, writtenAsWhole("Global Timer Counter Low Register")},
    {0x04, "GT_TIMER_HI", get<&G::readHigh>, set<&G::writeHigh>, writtenAsWhole("Global Timer Counter High Register")},
    {0x08, "GT_TCR", get<&G::readControl>, set<&G::writeControl>, writtenAsWhole("Global Timer Control Register")},
    {0x0C, "GT_TSR", get<&G::readStatus>, set<&G::writeStatus>, writtenAsWhole("Global Timer Status Register")},
    {0x10, "GT_COMP_LO", get<&G::readComparatorLow>, set<&G::writeComparatorLow>, writtenAsWhole("Global Timer Comparator Register")},
    {0x14, "GT_COMP_HI", get<&G::readComparatorHigh>, set<&G::writeComparatorHigh>, writtenAsWhole("Global Timer Comparator Register")},
    {0x18, "GT_AUTOINC", get<&G::readIncrement>, set<&G::writeIncrement>, writtenAsWhole("Global Timer Auto Increment Register")},
};

GlobalTimer::GlobalTimer(PeripheralClock &clock, unsigned cores, bool holdsInterrupts)
    : isOpenToNonSecure(cores)
    , registers(*this, rows)
    , clock(clock)
    , holdsInterrupts(holdsInterrupts)
    , comparators(cores)
{
}

void GlobalTimer::reset()
{
    std::ranges::fill(comparators, Comparator{});
    isEnabled = false;
    prescaler = 0;
    countAtStart = 0;
    for (unsigned core = 0; core < comparators.size(); ++core)
        onInterrupt(core, false);
}

std::uint64_t GlobalTimer::count(unsigned core)
{
    return isEnabled ? countAtStart + (clock.now(core) - start) / (prescaler + 1) : countAtStart;
}

// Before software sees a count, comparators that it has reached must show that, too.
std::uint64_t GlobalTimer::updateAndCount(unsigned core)
{
    update();
    return count(core);
}

// The prescaler goes on, so that what has passed of the present count isn't lost.
void GlobalTimer::setCount(unsigned core, std::uint64_t value)
{
    const std::uint64_t now = clock.now(core);
    countAtStart = value;
    start = now - (now - start) % (prescaler + 1);
    for (unsigned each = 0; each < comparators.size(); ++each)
        schedule(each);
}

void GlobalTimer::schedule(unsigned core)
{
    const Comparator &own = comparators[core];
    const std::uint64_t now = count(core);
    if (isEnabled && own.control & ComparatorEnable && own.value > now)
        clock.wakeAt(core, start + (own.value - countAtStart) * (prescaler + 1));
}

void GlobalTimer::update()
{
    for (unsigned core = 0; core < comparators.size() && isEnabled; ++core) {
        Comparator &own = comparators[core];
        if (!(own.control & ComparatorEnable) || own.hasFired)
            continue;
        if (own.value > count(core)) {
            schedule(core);
            continue;
        }
        own.hasMatched = true;
        own.hasFired = !(own.control & AutoIncrement) || !own.increment;
        if (own.control & AutoIncrement && own.increment)
            own.value += ((count(core) - own.value) / own.increment + 1) * own.increment;
        schedule(core);
        if (!(own.control & InterruptEnable))
            continue;
        onInterrupt(core, true);
        if (!holdsInterrupts)
            onInterrupt(core, false);
    }
}

void GlobalTimer::writeHigh(std::uint64_t value, const qx::RegisterAccess &access)
{
    setCount(access.requester, value << 32 | (updateAndCount(access.requester) & 0xFFFFFFFF));
}

void GlobalTimer::writeControl(std::uint64_t value, const qx::RegisterAccess &access)
{
    Comparator &own = comparators[access.requester];
    const std::uint64_t present = updateAndCount(access.requester);
    own.control = value & (ComparatorEnable | InterruptEnable | AutoIncrement);
    own.hasFired = false;
    const std::uint32_t newPrescaler = value >> 8 & 0xFF;
    if (!isEnabled || prescaler != newPrescaler)
        start = clock.now(access.requester);
    prescaler = newPrescaler;
    isEnabled = value & Enable;
    setCount(access.requester, present);
}

std::uint64_t GlobalTimer::readStatus(const qx::RegisterAccess &access)
{
    update();
    return comparators[access.requester].hasMatched;
}

void GlobalTimer::writeStatus(std::uint64_t value, const qx::RegisterAccess &access)
{
    update();
    if (!(value & 1))
        return;
    comparators[access.requester].hasMatched = false;
    onInterrupt(access.requester, false);
}

void GlobalTimer::setComparator(unsigned core, std::uint64_t value)
{
    comparators[core].value = value;
    comparators[core].hasFired = false;
    schedule(core);
}

void GlobalTimer::writeComparatorHigh(std::uint64_t value, const qx::RegisterAccess &access)
{
    setComparator(access.requester, value << 32 | (comparators[access.requester].value & 0xFFFFFFFF));
}

void GlobalTimer::serialize(cp::SerializationInterface &serializer)
{
    objectsField(serializer, "comparators", comparators, [&](Comparator &own) {
        serializer.field("control", &own.control);
        serializer.field("increment", &own.increment);
        serializer.field("value", &own.value);
        serializer.field("has_matched", &own.hasMatched);
        serializer.field("has_fired", &own.hasFired);
    });
    serializer.field("is_enabled", &isEnabled);
    serializer.field("prescaler", &prescaler);
    serializer.field("count_at_start", &countAtStart);
    serializer.field("start", &start);
}
