/*
 * Gives software activity counters without incrementing any of them. An enabled counter is its
 * stored value plus a running total that countOf() takes from the core or the timer; a disabled
 * one is the stored value alone. Changes to the enabled set go through enable(), which converts
 * between these forms.
 */
#include "Core/Performance/QorRuvelAMU.h"

#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/Timer/TimerComponent.h"
#include "Features/CoreFeatures.h"
#include "Framework/SerializationInterface.h"

namespace {

class UserAccess final : public SystemRegisterAccessControl {
public:
    explicit UserAccess(QorRuvelAMU &monitor)
        : monitor(monitor)
    {
    }
    AccessOutcome checkRead(bool, unsigned level) override { return check(level); }
    AccessOutcome checkWrite(bool, unsigned level) override { return check(level); }

private:
    AccessOutcome check(unsigned level) { return level || monitor.readUserEnable() ? AccessOutcome::Allowed : AccessOutcome::TrapToEl1; }

    QorRuvelAMU &monitor;
};

class WriteAccess final : public SystemRegisterAccessControl {
public:
    // The one level that may write is 3 with EL3, else 2 with EL2, else 1. With EL3, a write from
    // level 2 is Undefined.
    explicit WriteAccess(const CoreFeatures &features)
        : highest(features.hasEL3 ? 3 : features.hasEL2 ? 2 : 1)
    {
    }
    AccessOutcome checkWrite(bool, unsigned level) override { return level == highest ? AccessOutcome::Allowed : AccessOutcome::Undefined; }

private:
    const unsigned highest;
};

}

QorRuvelAMU::QorRuvelAMU(CoreStateRuvel &core)
    : userAccess(std::make_unique<UserAccess>(*this))
    , writeAccess(std::make_unique<WriteAccess>(core.features))
    , core(core)
{
}

void QorRuvelAMU::reset(bool)
{
    control = enabled = 0;
    isUserAllowed = false;
    values = {};
}

void QorRuvelAMU::serialize(cp::SerializationInterface &serializer)
{
    serializer.start_object("amu");
    serializer.field("amcr_el0", &control);
    serializer.field("amcntenset0_el0", &enabled);
    serializer.field("amuserenr_el0", &isUserAllowed);
    arrayField(serializer, "counters", values);
    serializer.end_object("amu");
}

void QorRuvelAMU::writeControl(std::uint64_t value)
{
    constexpr std::uint32_t haltsWithCore = 1 << 10;
    control = value & haltsWithCore;
}

std::uint64_t QorRuvelAMU::countOf(std::uint32_t index)
{
    switch (index) {
    case 0:
    case 2: return core.instructionCount;
    case 1: return core.timer ? core.timer->getSystemCount() : 0;
    default: return 0;
    }
}

std::uint64_t QorRuvelAMU::readCounter(std::uint32_t index)
{
    return values[index] + (enabled >> index & 1 ? countOf(index) : 0);
}

void QorRuvelAMU::writeCounter(std::uint64_t value, std::uint32_t index)
{
    // The difference may wrap below zero, which the addition in readCounter() undoes: 50 written
    // at a total of 1000 reads as 350 at 1300.
    values[index] = value - (enabled >> index & 1 ? countOf(index) : 0);
}

void QorRuvelAMU::enable(std::uint64_t set)
{
    // Counts are read under the old set and written back under the new one, so switching a counter
    // doesn't make it jump by the whole running total.
    std::array<std::uint64_t, counterCount> counts;
    for (std::uint32_t i = 0; i < counterCount; ++i)
        counts[i] = readCounter(i);
    enabled = set & ((1u << counterCount) - 1);
    for (std::uint32_t i = 0; i < counterCount; ++i)
        writeCounter(counts[i], i);
}
