/*
 * Passes new register values on to trace tools. Changes by the unit are reported at once, while
 * software's writes leave a bit in written until reportWritten sends their values. The
 * constructor's names decide which registers are known to report.
 */
#include "Core/Performance/RegisterUpdates.h"

#include "Core/State/CoreTraceSources.h"
#include "Core/StateRuvel/CoreStateRuvel.h"

#include <bit>
#include <utility>

RegisterUpdates::RegisterUpdates(const CoreStateRuvel &core, std::uint32_t firstNumber, std::initializer_list<std::string> names)
    : core(core)
    , firstNumber(firstNumber)
{
    std::uint32_t index = 0;
    for (const std::string &name : names) {
        if (!name.empty()) {
            (*core.traces)[CoreTrace::SysregUpdate64]->addFieldEnumValue(0, firstNumber + index, name.c_str());
            existing |= 1u << index;
        }
        ++index;
    }
}

bool RegisterUpdates::isWatched() const
{
    return core.traces->isActive(CoreTrace::SysregUpdate64);
}

void RegisterUpdates::report(std::uint32_t index, std::uint64_t value) const
{
    if (existing >> index & 1)
        core.traces->fire(CoreTrace::SysregUpdate64, firstNumber + index, value, 0, core.nonSecure != 0);
}

void RegisterUpdates::reportComputed(std::uint32_t index, std::uint64_t value)
{
    // One value is remembered, so this serves a single computed register. It starts at 0, and a
    // first value of 0 goes unreported.
    if (std::exchange(computed, value) != value)
        report(index, value);
}

void RegisterUpdates::reportWritten(std::span<const std::uint64_t> values)
{
    // Clears the lowest set bit each time: 0b1010 reports 1, then 3.
    for (; written; written &= written - 1) {
        const auto index = static_cast<std::uint32_t>(std::countr_zero(written));
        report(index, values[index]);
    }
}
