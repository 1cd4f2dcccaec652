// The timer and the watchdog of one 32-bit core.

#include "Models/Pravo32/PrivateTimer.h"

#include "Models/Pravo32/PeripheralClock.h"

#include <algorithm>

using qx::get, qx::set, qx::Merging;

// Two down-counters that are worked out rather than ticked: a running one keeps only the clock
// count at which it reaches 0. Register accesses go through the table of rows, which isOpen()
// guards for non-secure masters, to the handlers. Those that depend on time call update() first,
// so that an expiry already due takes effect before the access. Starting a counter asks the clock
// for a wake at its zero, and an expiry leaves through onInterrupt or onResetRequest, which the
// owner must set before use.
static bool isOpen(const PrivateTimer &timer, const qx::RegisterAccess &access)
{
    return !access.security || timer.isOpenToNonSecure;
}

using T = PrivateTimer;
static constexpr qx::FrameRow<T>::Shape whole(const char *description)
{
    return {.merging = Merging::Refuse, .isOpen = isOpen, .description = description};
}
// The first four registers of both units differ only by 0x20 in offset and by the template
// argument. The disable register has no read handler.
static constexpr qx::FrameRow<T> rows[] = {
    {0x00, "TWD_T_LOAD", get<&T::readLoad<T::Timer>>, set<&T::writeLoad<T::Timer>>, whole("Timer Load Register")},
    {0x04, "TWD_T_CNT", get<&T::readCount<T::Timer>>, set<&T::writeCount<T::Timer>>, whole("Timer Counter Register")},
    {0x08, "TWD_T_CTRL", get<&T::readControl<T::Timer>>, set<&T::writeControl<T::Timer>>, whole("Timer Control Register")},
    {0x0C, "TWD_T_IS", get<&T::readStatus<T::Timer>>, set<&T::writeStatus<T::Timer>>, whole("Timer Interrupt Status Register")},
    {0x20, "TWD_WD_LOAD", get<&T::readLoad<T::Watchdog>>, set<&T::writeLoad<T::Watchdog>>, whole("Watchdog Load Register")},
    {0x24, "TWD_WD_CNT", get<&T::readCount<T::Watchdog>>, set<&T::writeCount<T::Watchdog>>, whole("Watchdog Counter Register")},
    {0x28, "TWD_WD_CTRL", get<&T::readControl<T::Watchdog>>, set<&T::writeControl<T::Watchdog>>, whole("Watchdog Control Register")},
    {0x2C, "TWD_WD_IS", get<&T::readStatus<T::Watchdog>>, set<&T::writeStatus<T::Watchdog>>, whole("Watchdog Interrupt Status Register")},
    {0x30, "TWD_WD_RST", get<&T::readResetStatus>, set<&T::writeResetStatus>, whole("Watchdog Reset Status Register")},
    {0x34, "TWD_WD_DISA", nullptr, set<&T::writeDisable>, whole("Watchdog Disable Register")},
};

PrivateTimer::PrivateTimer(PeripheralClock &clock, unsigned core)
    : registers(*this, rows)
    , clock(clock)
    , core(core)
{
}

void PrivateTimer::reset()
{
    reset(Timer);
    reset(Watchdog);
}

// Calls onInterrupt even if no interrupt was raised, so it must be set by then. A wake asked for
// earlier does no harm, as update() skips counters that stand still.
void PrivateTimer::reset(Unit unit)
{
    counters[unit] = {};
    if (unit == Watchdog) {
        hasRequestedReset = false;
        lastDisableWord = 0;
    }
    onInterrupt(unit, false);
}

// --- Counting

std::uint32_t PrivateTimer::count(Unit unit)
{
    update();
    const Counter &counter = counters[unit];
    // With a prescaler field of 3 the period is 4: a start from 10 puts zero 40 ticks ahead, and 8
    // ticks later 32 / 4 gives 8.
    return counter.isCounting ? static_cast<std::uint32_t>((counter.zero - clock.ownNow(core)) / counter.period()) : counter.held;
}

void PrivateTimer::start(Unit unit, std::uint32_t from)
{
    // Must precede the new values, or an expiry that is due under the old ones would be lost.
    update();
    Counter &counter = counters[unit];
    counter.held = from;
    // A start from 0 leaves the counter still and doesn't count as an expiry.
    counter.isCounting = counter.control & Enable && from;
    if (!counter.isCounting)
        return;
    counter.zero = clock.ownNow(core) + from * counter.period();
    clock.wakeAt(core, counter.zero);
}

// Counters that aren't due ask for their wake again, which also covers state that came in through
// serialize(), as that asks for none.
void PrivateTimer::update()
{
    const std::uint64_t now = clock.ownNow(core);
    for (const Unit unit : {Timer, Watchdog})
        if (counters[unit].isCounting && now >= counters[unit].zero)
            expire(unit, now);
        else if (counters[unit].isCounting)
            clock.wakeAt(core, counters[unit].zero);
}

void PrivateTimer::expire(Unit unit, std::uint64_t now)
{
    Counter &counter = counters[unit];
    counter.held = 0;
    counter.isCounting = false;
    // In watchdog mode an expiry neither reloads nor sets the status. The reset is requested once,
    // until hasRequestedReset is cleared.
    if (counter.isWatchdog) {
        if (unit == Watchdog && !std::exchange(hasRequestedReset, true))
            onResetRequest();
        return;
    }
    const std::uint64_t period = counter.load * counter.period();
    // Skips the periods that have passed and keeps the phase: with a period of 10, zero at 100 and
    // now at 125, the next zero is 130. A load of 0 would divide by zero, hence the check.
    if (counter.control & AutoReload && period) {
        counter.isCounting = true;
        counter.zero += ((now - counter.zero) / period + 1) * period;
        clock.wakeAt(core, counter.zero);
    }
    counter.hasExpired = true;
    if (counter.control & InterruptEnable)
        onInterrupt(unit, true);
}

// --- Registers

void PrivateTimer::writeLoad(Unit unit, std::uint32_t value)
{
    counters[unit].load = value;
    start(unit, value);
}

// The count stays the same when the prescaler changes.
void PrivateTimer::writeControl(Unit unit, std::uint32_t value)
{
    // Taken before control changes, because the division needs the old prescaler.
    const std::uint32_t present = count(unit);
    counters[unit].control = value;
    // Only ever set here: clearing the bit in the register doesn't leave watchdog mode.
    counters[unit].isWatchdog |= (value & WatchdogMode) != 0;
    start(unit, present);
}

bool PrivateTimer::hasExpired(Unit unit)
{
    update();
    return counters[unit].hasExpired;
}

void PrivateTimer::clearStatus(Unit unit, bool isCleared)
{
    if (!isCleared)
        return;
    // An expiry due by now is recorded first, so this write clears it as well.
    update();
    counters[unit].hasExpired = false;
    onInterrupt(unit, false);
}

std::uint64_t PrivateTimer::readResetStatus()
{
    update();
    return hasRequestedReset;
}

void PrivateTimer::writeResetStatus(std::uint64_t value)
{
    update();
    if (value & 1)
        hasRequestedReset = false;
}

// Two certain words in a row end the watchdog mode.
void PrivateTimer::writeDisable(std::uint64_t value)
{
    constexpr std::uint32_t first = 0x12345678, second = 0x87654321;
    update();
    // 0x12345678 is remembered; if 0x87654321 is the very next word, the test passes and 0 is left
    // behind. Another word in between breaks the pair.
    if (std::exchange(lastDisableWord, lastDisableWord == first ? 0 : static_cast<std::uint32_t>(value)) != first || value != second)
        return;
    counters[Watchdog].isWatchdog = false;
    counters[Watchdog].control &= ~WatchdogMode;
}

// The zero fields are absolute counts of the clock, so they mean something only together with the
// clock's own state.
void PrivateTimer::serialize(cp::SerializationInterface &serializer)
{
    for (Counter &counter : counters) {
        const char *const name = &counter == &counters[Timer] ? "timer" : "watchdog";
        serializer.start_object(name);
        serializer.field("load", &counter.load);
        serializer.field("control", &counter.control);
        serializer.field("is_watchdog", &counter.isWatchdog);
        serializer.field("is_counting", &counter.isCounting);
        serializer.field("has_expired", &counter.hasExpired);
        serializer.field("held", &counter.held);
        serializer.field("zero", &counter.zero);
        serializer.end_object(name);
    }
    serializer.field("has_requested_reset", &hasRequestedReset);
    serializer.field("last_disable_word", &lastDisableWord);
}
