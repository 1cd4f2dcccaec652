/*
 * Checks what software wrote to a breakpoint or watchpoint control register against a table of
 * rules, and prints a notice on standard error for each rule that the write breaks. Each rule
 * names the versions and roles it holds for, a text and a predicate on the written point.
 * reportMistakes() walks the whole table, so one write can give several notices, and leaves the
 * printing of those with a text to reportMistake(). Nothing is remembered between calls, and the
 * point itself isn't changed.
 */
#include "Core/Debug/PointMistakes.h"

#include <cstdio>

namespace {

using Point = WrittenPoint;

// The versions of a rule are a set of bits: Both is V70 | V71, so one AND with the version of the
// point tells whether the rule holds.
enum Version : std::uint8_t { V70 = 1, V71 = 2, Both = 3 };
// allBytes is the full four-bit byte select field. reserved and everywhere are both 3, but belong
// to different two-bit fields: the security states and the levels.
constexpr std::uint32_t allBytes = 15, reserved = 3, everywhere = 3;

// The order of the rows is the order of the notices, and a null message stands for a rule without
// a text. The predicates test neither version nor role, so each row has to name the right ones. In
// the rules on ignoredBits(), a mask of 5 ignores the low five bits (31), so a value of 0x1010 is
// reported; without a mask or a context the low two bits are ignored, so 0x1002 is reported, but
// 0x1004 isn't.
constexpr struct {
    Version versions;
    std::uint8_t roles;
    const char *message;
    bool (*isMade)(const Point &point);
} mistakes[] = {
    {V70, Point::Breakpoint, "Non-zero address mask (mismatch) in DBGBCR and core has no breakpoint-address-matching", [](const Point &p) { return p.mask() && p.isMismatch(); }},
    {V70, Point::Breakpoint, "Non-zero address mask in DBGBCR and core has no breakpoint-address-matching", [](const Point &p) { return p.mask() && !p.isMismatch() && !p.isOfContext(); }},
    {V70, Point::Breakpoint, nullptr, [](const Point &p) { return p.isOfContext() && (p.isMismatch() || !p.canMatchContext || p.bytes() != allBytes || p.mask()); }},
    {V70, Point::Breakpoint, "Value in the breakpoint value register is not compatible with the mask selected", [](const Point &p) { return !p.isOfContext() && p.value & p.ignoredBits(); }},
    {V70, Point::Breakpoint, "Reserved value in DBGBCR security field", [](const Point &p) { return p.securityStates() == reserved; }},
    {V70, Point::Breakpoint, "Link field of DBGBCR should be zero when unlinked matching in use", [](const Point &p) { return !p.isLinked() && p.partner(); }},
    {V70, Point::Breakpoint, nullptr, [](const Point &p) { return (p.isOfContext() || p.isMismatch()) && p.raisesExceptions && p.levels() & 1; }},

    {V70, Point::Watchpoint, "Privilege mode control bits of DBGWCR are 0b00", [](const Point &p) { return !p.levels(); }},
    {Both, Point::Watchpoint, "Load/store access control bits of DBGWCR are 0b00", [](const Point &p) { return !p.accesses(); }},
    {V70, Point::Watchpoint, "Security state control bits of DBGWCR have reserved value", [](const Point &p) { return p.securityStates() == reserved; }},
    {V70, Point::Watchpoint, "Link enable bit not set in DBGWCR, but linked BRP field is not zero", [](const Point &p) { return !p.isLinked() && p.partner(); }},

    {V71, Point::Breakpoint | Point::Watchpoint, "01", [](const Point &p) { return p.isForHyp() && p.securityStates() < 2 && !(p.levels() & 1); }},
    {V71, Point::Breakpoint | Point::Watchpoint, "02", [](const Point &p) { return p.isForHyp() && p.securityStates() == 2; }},
    {V71, Point::Breakpoint | Point::Watchpoint, "03", [](const Point &p) { return p.isForHyp() && p.securityStates() == 3 && p.levels(); }},
    {V71, Point::Breakpoint | Point::Watchpoint, "04", [](const Point &p) { return !p.isForHyp() && p.securityStates() == 3; }},
    {V71, Point::Breakpoint | Point::Watchpoint, "04a", [](const Point &p) { return !p.isLinked() && p.partner(); }},
    {V71, Point::Watchpoint, "05", [](const Point &p) { return !p.isForHyp() && p.securityStates() != 3 && !p.levels(); }},
    {V71, Point::Breakpoint, "06", [](const Point &p) { return (p.isOfContext() ? !p.isLinked() : p.isMismatch()) && p.raisesExceptions && p.levels() & 1; }},
    {V71, Point::Breakpoint, "2", [](const Point &p) { return p.mask() == 1 || p.mask() == 2; }},
    {V71, Point::Breakpoint, "3", [](const Point &p) { return p.mask() >= 3 && p.bytes() != allBytes; }},
    {V71, Point::Breakpoint, "8", [](const Point &p) { return p.mask() >= 3 && !p.isOfContext(); }},
    {V71, Point::Breakpoint, "BVR has non-zeros in bits which are masked-out in address or CID", [](const Point &p) { return (p.value & p.ignoredBits()) != 0; }},
    {V71, Point::Breakpoint, "4", [](const Point &p) { return p.isOfContext() && !p.canMatchContext; }},
    {V71, Point::Breakpoint, "5", [](const Point &p) { return p.isOfContext() && p.bytes() != allBytes; }},
    {V71, Point::Breakpoint, "6", [](const Point &p) { return p.isOfContext() && p.ignoredBits(); }},
    {V71, Point::Breakpoint, "12", [](const Point &p) { return p.isOfContext() && p.isMismatch(); }},

    {Both, Point::Partner, "The number of breakpoints which can be used for ContextID comparison is greater than the number of breakpoints", [](const Point &p) { return !p.canMatchContext; }},
    {Both, Point::EnabledPartner, "Privilege mode control bits should be 0b11 in linked DBGBCR", [](const Point &p) { return p.levels() != everywhere; }},
    {Both, Point::EnabledPartner, "Byte address select bits should be 0b1111 in linked DBGBCR", [](const Point &p) { return p.bytes() != allBytes; }},
    {Both, Point::EnabledPartner, "Security state control bits should be 0b00 in linked DBGBCR", [](const Point &p) { return p.securityStates() != 0; }},
    {V71, Point::EnabledPartner, "Hyp mode bit should be 0b0 in linked DBGBCR", [](const Point &p) { return p.isForHyp(); }},
    {Both, Point::EnabledPartner, "Linked breakpoint number field should be 0b0000 in linked DBGBCR ", [](const Point &p) { return p.partner() != 0; }},
    {V70, Point::EnabledPartner, "DBGBVR meaning field should be 0b011 in linked DBGBCR", [](const Point &p) { return !p.isOfContext() || !p.isLinked() || p.isMismatch(); }},
    {V71, Point::EnabledPartner, "Address matching", [](const Point &p) { return !p.isOfContext(); }},
    {V71, Point::EnabledPartner, "Not Linked", [](const Point &p) { return !p.isLinked(); }},
};

}

// The message must not be null, as it is printed with %s; reportMistakes() handles rules without a
// text itself.
void reportMistake(const char *message)
{
    std::fprintf(stderr, "DEBUG COPRO UNPREDICTABLE BEHAVIOUR:\n%s\n", message);
}

void reportMistakes(const WrittenPoint &point)
{
    for (const auto &[versions, roles, message, isMade] : mistakes) {
        // The roles of a point are a set too. A point with Partner | EnabledPartner, which is 12,
        // meets the rules for partners (4) as well as those for enabled ones (8). The predicate is
        // called last, and only for rules that hold for this version and role.
        if (!(versions & (point.isOfVersion70 ? V70 : V71)) || !(roles & point.roles) || !isMade(point))
            continue;
        // Without a text, the heading is printed alone, and without the colon that would introduce
        // one.
        if (message)
            reportMistake(message);
        else
            std::fputs("DEBUG COPRO UNPREDICTABLE BEHAVIOUR\n", stderr);
    }
}
