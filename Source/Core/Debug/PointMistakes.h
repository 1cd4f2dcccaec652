#pragma once

#include <cstdint>

// What software writes to the control register of a breakpoint or a watchpoint before version 8. Values without a defined meaning are
// reported on standard error.
struct WrittenPoint {
    // A partner is the breakpoint that a linked point refers to for its context. Some rules hold for each partner, others only for an
    // enabled one.
    enum Role : std::uint8_t { Breakpoint = 1, Watchpoint = 2, Partner = 4, EnabledPartner = 8 };
    std::uint8_t roles;
    bool isOfVersion70;
    std::uint32_t control, value;
    bool canMatchContext;
    bool raisesExceptions; // instead of halting the core

    std::uint32_t field(unsigned lsb, unsigned width) const { return control >> lsb & ((1u << width) - 1); }
    bool isEnabled() const { return field(0, 1); }
    std::uint32_t levels() const { return field(1, 2); }
    std::uint32_t accesses() const { return field(3, 2); }
    std::uint32_t bytes() const { return field(5, 4); }
    bool isForHyp() const { return field(13, 1); }
    std::uint32_t securityStates() const { return field(14, 2); }
    std::uint32_t partner() const { return field(16, 4); }
    bool isLinked() const { return field(20, 1); }
    bool isOfContext() const { return field(21, 1) || (!isOfVersion70 && field(23, 1)); }
    bool isMismatch() const { return field(22, 1); }
    std::uint32_t mask() const { return field(24, 5); }
    // The bits of the value that aren't compared
    std::uint32_t ignoredBits() const { return mask() >= 3 ? (1u << mask()) - 1 : mask() || isOfContext() ? 0 : 3; }
};

void reportMistakes(const WrittenPoint &point);
void reportMistake(const char *message);
