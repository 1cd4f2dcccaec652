/*
 * Passes an access along the rules in the order in which they were added and returns the first
 * outcome other than Allowed, without asking the rest. A list is itself a rule, so lists can nest.
 * The queries for translated code need the consent of all rules instead, each of which adds the
 * state bits that would make it object.
 */
#include "Core/SystemRegisters/AccessControl.h"

#include <algorithm>

SystemRegisterAccessList::SystemRegisterAccessList(std::initializer_list<SystemRegisterAccessControl *> rules)
{
    for (auto *rule : rules)
        add(rule);
}

void SystemRegisterAccessList::add(SystemRegisterAccessControl *rule)
{
    // A null rule leaves no gap: of {null, a, b}, a becomes first().
    if (!rule)
        return;
    constexpr std::size_t common = 4; // most registers have no more
    if (controls.empty())
        controls.reserve(common);
    controls.push_back(rule);
}

template <class Check>
AccessOutcome SystemRegisterAccessList::firstObjection(Check check)
{
    for (auto *control : controls) {
        const AccessOutcome outcome = check(*control);
        if (outcome != AccessOutcome::Allowed)
            return outcome;
    }
    return AccessOutcome::Allowed;
}

AccessOutcome SystemRegisterAccessList::checkRead(bool nonSecure, unsigned level)
{
    return firstObjection([&](auto &control) { return control.checkRead(nonSecure, level); });
}

AccessOutcome SystemRegisterAccessList::checkWrite(bool nonSecure, unsigned level)
{
    return firstObjection([&](auto &control) { return control.checkWrite(nonSecure, level); });
}

bool SystemRegisterAccessList::allowsReadsUnless(std::vector<ObjectingBits> &unless, unsigned level) const
{
    // Stops at the first false, when earlier rules may already have added bits, so the vector is
    // of use only after true. An empty list gives true without bits.
    return std::ranges::all_of(controls, [&](const auto *control) { return control->allowsReadsUnless(unless, level); });
}

bool SystemRegisterAccessList::allowsWritesUnless(std::vector<ObjectingBits> &unless, unsigned level) const
{
    return std::ranges::all_of(controls, [&](const auto *control) { return control->allowsWritesUnless(unless, level); });
}

AccessOutcome SystemRegisterAccessList::checkReadValue(std::uint64_t value, bool nonSecure, unsigned level)
{
    // Rules that ignore the value still count here, as their default passes the call to checkRead.
    return firstObjection([&](auto &control) { return control.checkReadValue(value, nonSecure, level); });
}

AccessOutcome SystemRegisterAccessList::checkWriteValue(std::uint64_t value, bool nonSecure, unsigned level)
{
    return firstObjection([&](auto &control) { return control.checkWriteValue(value, nonSecure, level); });
}
