// The performance monitor of Qualdo, which counts nothing but cycles. While it is disabled, its counters are timers that drive outputs,
// with which software tests the platform.

#include "Models/Pravo32/QualdoMonitor.h"

#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Framework/Component.h"
#include "Framework/SerializationInterface.h"

#include <memory>
#include <string>

namespace {

using Monitor = QualdoMonitor;

// Gives software a set of coprocessor registers over three counters that have two lives. While the
// monitor is on, the cycle counter is derived from firstCycle and the other two just hold what was
// written. While it is off, a started counter runs with the clock, and an alarm at its highest
// value drives its output. Each row of the table becomes a CounterRegister, which checks the
// access by the row's rule and passes it on to the monitor. Counts are computed from the alarms'
// clock when read, so nothing happens per cycle.
struct Row {
    // Chooses who gets access in CounterRegister::isOpen(), apart from what the register does.
    enum Rule : std::uint8_t { Access, Control, Count, Operation };

    const char *name;
    Cp15Encoding encoding;
    Rule rule;
    // Null for registers that can only be written; checkRead() refuses those.
    std::uint32_t (*read)(Monitor &counters);
    void (*write)(Monitor &counters, std::uint32_t value);
};

// Turns a member function into a plain function, whose address fits the pointers in Row.
template <auto get>
std::uint32_t read(Monitor &counters) { return (counters.*get)(); }
template <auto set>
void write(Monitor &counters, std::uint32_t value) { (counters.*set)(value); }
template <Monitor::Counter counter>
constexpr Row countRow(const char *name, unsigned number)
{
    return {name, {15, 0, 12, number}, Row::Count, read<&Monitor::read<counter>>, write<&Monitor::write<counter>>};
}
// set: a bit for each counter that the register starts or stops
template <unsigned set>
constexpr Row startRow(const char *name)
{
    // The set is a template argument because a lambda with a capture wouldn't convert to the
    // function pointer. Its bits are the counters' numbers: 5 is bits 0 and 2, the reset and the
    // FIQ counter.
    return {name, {15, 0, 13, set}, Row::Operation, nullptr, [](Monitor &counters, std::uint32_t) { counters.start(set); }};
}
template <unsigned set>
constexpr Row stopRow(const char *name)
{
    return {name, {15, 2, 13, set}, Row::Operation, nullptr, [](Monitor &counters, std::uint32_t) { counters.stop(set); }};
}

// CounterRegister keeps references to these rows, so they need static storage.
constexpr Row rows[] = {
    {"Access Validation Ctrl", {15, 0, 9, 0}, Row::Access, [](Monitor &counters) { return counters.isOpenToUsers; },
     [](Monitor &counters, std::uint32_t value) { counters.isOpenToUsers = value & 1; }},
    {"Performance Monitor Ctrl", {15, 0, 12, 0}, Row::Control, read<&Monitor::readControl>, write<&Monitor::writeControl>},
    countRow<Monitor::Cycles>("Cycle Counter", 1),
    countRow<Monitor::First>("Count 0", 2),
    countRow<Monitor::Second>("Count 1", 3),
    startRow<1>("Start Reset counter"),
    startRow<2>("Start IRQ counter"),
    startRow<3>("Start Reset, IRQ counters"),
    startRow<4>("Start FIQ counter"),
    startRow<5>("Start FIQ, Reset counters"),
    startRow<6>("Start FIQ, IRQ counters"),
    startRow<7>("Start FIQ, IRQ, Reset Counters"),
    stopRow<1>("Stop Reset counter"),
    stopRow<2>("Stop IRQ counter"),
    stopRow<3>("Stop Reset, IRQ counters"),
    stopRow<4>("Stop FIQ counter"),
    stopRow<5>("Stop FIQ, Reset counters"),
    stopRow<6>("Stop FIQ, IRQ counters"),
    stopRow<7>("Stop FIQ, IRQ, Reset Counters"),
};

class CounterRegister final : public SystemRegister<std::uint32_t> {
public:
    CounterRegister(Monitor &counters, const Row &row)
        : SystemRegister({}, {}), counters(counters), row(row)
    {
    }

    std::uint32_t getValue(std::uint32_t) override { return row.read ? row.read(counters) : 0; }
    AccessOutcome setValue(std::uint32_t value, std::uint32_t) override
    {
        // Refuses nothing itself: who may write is decided in checkWrite().
        row.write(counters, value);
        return AccessOutcome::Allowed;
    }
    AccessOutcome checkRead(std::uint32_t, bool isNonSecure, unsigned level) override { return outcome(row.read && isOpen(isNonSecure, level)); }
    AccessOutcome checkWrite(std::uint32_t, bool isNonSecure, unsigned level) override { return outcome(isOpen(isNonSecure, level)); }

private:
    static AccessOutcome outcome(bool isAllowed) { return isAllowed ? AccessOutcome::Allowed : AccessOutcome::Undefined; }
    bool isOpen(bool isNonSecure, unsigned level) const
    {
        // Comes before the test of isOpenToUsers, so that opening the counters to users doesn't
        // let them, or non-secure code, change that very setting.
        if (row.rule == Row::Access)
            return !isNonSecure && level > 0;
        if (counters.isOpenToUsers || level > 1)
            return true;
        // Level 1 always reaches the control register, but the counts only while the monitor is
        // on, and the start and stop operations not at all unless isOpenToUsers is set.
        return level == 1 && (row.rule == Row::Control || (row.rule == Row::Count && counters.isOn()));
    }

    Monitor &counters;
    const Row &row;
};

}

// The registers refer back to this monitor, so it must live as long as they are used. There is one
// alarm for each counter, under the counter's number, and endOfReset is the highest alarm number.
QualdoMonitor::QualdoMonitor(kq::Component &cluster, CoreStateRuvel &core, SysCoproc &registers)
    : alarms(cluster.colonQualifiedName("val_clock"), cluster.getSimulationContext(), {&core}, endOfReset + 1)
{
    alarms.onEnd = [this](unsigned, unsigned alarm) { ended(alarm); };
    for (const Row &row : rows)
        registers.addRegister32(row.name, row.encoding, std::make_shared<CounterRegister>(*this, row));
    // The names must stand in the order of the Counter values, since ended() uses an alarm's
    // number as the index of its output.
    for (unsigned counter = Cycles; const char *const name : {"val_reset", "val_irq", "val_fiq"})
        cluster.publishPeerPort(name, outputs[counter++]);
}

// --- Counting

template <Monitor::Counter counter>
std::uint32_t QualdoMonitor::read()
{
    const Count &count = counts[counter];
    // If shift() is 6, the cycle counter reads 10 once 640 cycles have passed since firstCycle.
    // The result is cut to 32 bits, so it wraps.
    if (isOn())
        return counter == Cycles ? static_cast<std::uint32_t>((alarms.now(0) - firstCycle) >> shift()) : count.held;
    return count.isRunning ? static_cast<std::uint32_t>(alarms.now(0) - count.zero) : count.held;
}

template <Monitor::Counter counter>
void QualdoMonitor::write(std::uint32_t value)
{
    counts[counter].held = value;
    // Moves the origin back so that read() returns the value at once: with a shift of 6, writing 5
    // puts firstCycle 320 cycles ago. The shift is done in 64 bits to keep the upper bits of large
    // values.
    if (isOn() && counter == Cycles)
        firstCycle = alarms.now(0) - (std::uint64_t{value} << shift());
    else if (!isOn() && counts[counter].isRunning)
        runFrom(counter, value);
}

void QualdoMonitor::runFrom(Counter counter, std::uint32_t value)
{
    Count &count = counts[counter];
    count.isRunning = true;
    count.zero = alarms.now(0) - value;
    // The alarm is due when the count reads 0xFFFFFFFF: a start from 0xFFFFFFF0 gives 15 cycles.
    // Software chooses the delay by the value it writes first.
    alarms.set(0, counter, count.zero + 0xFFFFFFFF);
}

// The counter stays marked as running, so its count goes on and wraps to 0.
void QualdoMonitor::ended(unsigned alarm)
{
    if (alarm == endOfReset)
        return outputs[Cycles].drive(false);
    outputs[alarm].drive(true);
    // The reset output is a pulse that ends one tick later by itself. The other two stay high
    // until writeControl() lowers them.
    if (alarm == Cycles)
        alarms.set(0, endOfReset, alarms.now(0) + 1);
}

// --- Registers

// The register also clears counts and, while the monitor is disabled, ends the interrupts of its timers.
void QualdoMonitor::writeControl(std::uint32_t value)
{
    enum Bit : std::uint32_t { ClearCounts = 1 << 1, ClearCycles = 1 << 2, EndIrq = 1 << 8, EndFiq = 1 << 9 };
    // Tests the state before this write, as control is stored last: a write that turns the monitor
    // on can still end the interrupts.
    if (!isOn()) {
        if (value & EndIrq)
            outputs[First].drive(false);
        if (value & EndFiq)
            outputs[Second].drive(false);
    }
    if (value & ClearCycles) {
        counts[Cycles].held = 0;
        // With the origin at the present, the cycle counter reads 0 whatever the shift is.
        firstCycle = alarms.now(0);
    }
    if (value & ClearCounts)
        counts[First].held = counts[Second].held = 0;
    control = value;
}

void QualdoMonitor::start(unsigned set)
{
    // Counters that already run are left alone, as runFrom() would throw them back to their old
    // held value.
    for (unsigned counter = Cycles; counter < CounterCount; ++counter)
        if (set >> counter & 1 && !counts[counter].isRunning)
            runFrom(static_cast<Counter>(counter), counts[counter].held);
}

void QualdoMonitor::stop(unsigned set)
{
    for (unsigned counter = Cycles; counter < CounterCount; ++counter) {
        Count &count = counts[counter];
        if (!(set >> counter & 1) || !count.isRunning)
            continue;
        // Keeps the count so that a later start() goes on from here.
        count.held = static_cast<std::uint32_t>(alarms.now(0) - count.zero);
        count.isRunning = false;
        // Otherwise the alarm would still drive the output of a stopped counter.
        alarms.cancel(0, counter);
    }
}

void QualdoMonitor::serialize(cp::SerializationInterface &serializer)
{
    serializer.start_object("validation_counters");
    alarms.serializeClock(serializer);
    serializer.field("control", &control);
    serializer.field("is_open_to_users", &isOpenToUsers);
    serializer.field("first_cycle", &firstCycle);
    // Belongs to the state because a reset pulse may be under way.
    serializer.field("end_of_reset", &alarms.endOf(0, endOfReset));
    serializer.start_array("counts", nullptr);
    for (unsigned counter = Cycles; counter < CounterCount; ++counter) {
        Count &count = counts[counter];
        // The array has no names inside, so these four fields are told apart by their order alone.
        serializer.field(nullptr, &count.held);
        serializer.field(nullptr, &count.isRunning);
        serializer.field(nullptr, &count.zero);
        serializer.field(nullptr, &alarms.endOf(0, counter));
    }
    serializer.end_array("counts");
    serializer.end_object("validation_counters");
}
