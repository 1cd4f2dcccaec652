/*
 * Decides whether the instruction at the PC, a memory access or an AArch32 exception vector hits
 * one of the core's debug points. The setDBG functions mask what software writes, keep it apart
 * from the values in force and pass it to takeEffect, while setBreakpoint, setWatchpoint and
 * catchVectors replace the values in force. Breakpoints become software breakpoints of the
 * debugger, whose callbacks test level, security state, link and address anew, since these can
 * change after installation. Watchpoints are tested per access in matchesWatchpoint, with the same
 * tests for state and link. Vectors are caught either by a callback or in catchesVector, depending
 * on the core's features.
 */
#include "Core/Debug/V8DebugBackend.h"

#include "Core/Debug/DebuggerImpl.h"
#include "Core/Debug/PointMistakes.h"
#include "Core/State/CoreWarnings.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/CoreFeatures.h"
#include "Features/ForcedEvents.h"
#include "Features/UnpredictablePolicy.h"
#include "Memory/MemorySpace.h"
#include "Memory/VMSA/VMSA.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace {

// The type field without its lowest bit, which tells whether the breakpoint is linked.
enum BreakpointType : std::uint32_t {
    // The order gives the values 0 to 7 of control bits 21 to 23, so the entries must not be
    // moved. Single bits count as well: breakpointType clears AddressMismatch (2) or
    // VirtualMachine (4) to turn a type into a simpler one. NoType is 8, which three bits can't
    // hold, so no register value collides with it.
    Address,
    ContextId, // of the host where one runs, otherwise of EL1
    AddressMismatch,
    ContextIdOfEL1,
    VirtualMachine,
    VirtualMachineAndContextId,
    ContextIdOfEL2,
    BothContextIds,
    NoType,
};

// As the second part of a place, this is a mask of address bits to disregard: 3 there covers one
// word, and all ones cover every address.
constexpr std::uint64_t everywhere = ~std::uint64_t{0};

constexpr unsigned haltingDebug = 14, monitorDebug = 15; // bits of MDSCR

constexpr std::uint32_t wholeWord = 0b1111, secondHalfword = 0b1100; // that a breakpoint selects

}

std::uint64_t V8DebugBackend::extendAddress(std::uint64_t value) const
{
    // The shift moves the highest address bit into bit 63, and the signed shift back copies it
    // downwards. With 48 bits, 63 - 48 = 15, so bit 48 becomes the sign: 0x0001000000000000 turns
    // into 0xFFFF000000000000. Whatever stood above that bit is lost.
    const unsigned above = 63 - (options.hasLargeAddresses ? 52 : 48); // how many bits lie above an address
    return static_cast<std::uint64_t>(static_cast<std::int64_t>(value << above) >> above);
}

// AArch32 applications of an AArch64 kernel have 32-bit addresses, but the kernel's breakpoints and watchpoints compare all 64 bits.
std::uint64_t V8DebugBackend::differenceOf(const Point &point, std::uint64_t address) const
{
    // The result has a one wherever the two addresses differ, so callers can drop low bits by a
    // mask or shift and compare the rest with 0.
    const std::uint64_t difference = extendAddress(address) ^ extendAddress(point.value);
    return core.isAArch64State() || core.isEL1AArch64() ? difference : static_cast<std::uint32_t>(difference);
}

// --- The states that a point is for

struct V8DebugBackend::StateSelection {
    // Kept as the raw register value, as the tables below compare whole bit patterns at their
    // places in the register.
    std::uint32_t control;

    std::uint32_t securityStates() const { return control >> 14 & 3; } // SSC
    bool higherLevels() const { return control >> 13 & 1; }            // HMC
    bool atEL1() const { return control >> 1 & 1; }
    bool atEL0() const { return control >> 2 & 1; }
    bool isOfRealms() const { return control >> 29 & 1; } // SSCE
    bool hasLevels() const { return control & 6; }

    // Combinations without a meaning match nothing.
    bool isReserved(const CoreFeatures &features, bool isBreakpoint) const
    {
        // 0xE006 holds the security states, the bit for higher levels and those for EL1 and EL0.
        // 0xE002 leaves out EL0, for patterns that are reserved with or without it. For example,
        // 0xC004 is security state 3 with EL0 alone.
        const std::uint32_t all = control & 0xE006, withoutUsers = control & 0xE002;
        if (all == 0xC004 || all == 0x6004 || all == 0xA004 || all == 0xE004 || withoutUsers == 0x2000)
            return true;
        // A selection without levels has a use for breakpoints, where matchesState reads it as the
        // modes of an AArch32 kernel. For watchpoints it is reserved, with security states 0 and 1
        // by the first test and 2 by the second.
        if (!isBreakpoint && (!(control & 0xA006) || all == 0x8000))
            return true;
        if (!features.hasSecureEL2
            && (all == 0xC000 || all == 0x6000 || all == 0xC006 || all == 0xE006 || withoutUsers == 0xC002 || withoutUsers == 0xE002))
            return true;
        const bool choosesState = securityStates() == 1 || securityStates() == 2;
        // Without EL3 there is no choice between security states, so 1 and 2 are reserved. The
        // pattern 0x6000 is left out here because the test above already judges it by
        // hasSecureEL2. If EL2 is missing too, none of the three upper bits may be set.
        if (!features.hasEL3 && ((choosesState && all != 0x6000) || (!features.hasEL2 && control & 0xE000)))
            return true;
        // 0xE000 selects EL2 alone, which can't match where there is no EL2.
        return !features.hasEL2 && all == 0xE000;
    }
    // The selection without the parts that only have a meaning with EL3.
    StateSelection withoutEL3(bool hasEL2) const
    {
        constexpr std::uint32_t statesAndLevels = 7 << 13, lowerState = 1 << 14;
        // With EL2, the lower bit of the security state is copied over the upper one: 1 becomes 3,
        // 2 becomes 0, and 0 and 3 stay. Without EL2, both bits and the one for higher levels are
        // cleared, which leaves just EL1 and EL0.
        return {hasEL2 ? (control & ~(lowerState << 1)) | (control & lowerState) << 1 : control & ~statesAndLevels};
    }
    bool isReservedForRealms() const
    {
        // A selection of realms needs security state 1. With higher levels, EL0 must not be chosen
        // without EL1; without them, at least one of EL1 and EL0 must be chosen.
        return isOfRealms() && (securityStates() != 1 || (higherLevels() ? (control & 6) == 4 : !hasLevels()));
    }
};

namespace {

enum SecurityState { Secure, NonSecure, Root, Realm };

}

// Works in three steps: reserved selections are rewritten or refused, then the level is compared,
// then the security state. The level is a parameter because an access can count as made from
// another level than the core's.
bool V8DebugBackend::matchesState(const Point &point, std::uint32_t level, bool isBreakpoint) const
{
    StateSelection wanted{point.control};
    const CoreFeatures &has = core.features;
    // The rewriting has to come before the test for reserved selections below, or these points
    // would be refused instead of matching with the bits that remain.
    if (!has.hasEL3 && !has.debug.ignoresReservedStates && wanted.isReserved(has, isBreakpoint))
        wanted = wanted.withoutEL3(has.hasEL2);
    const std::uint32_t states = wanted.securityStates();
    const bool higher = wanted.higherLevels(), forAArch32Kernel = isBreakpoint && isAArch32Kernel();
    if (wanted.isReserved(has, isBreakpoint) || (has.hasRealmManagement && wanted.isReservedForRealms()))
        return false;

    if (!higher && !wanted.hasLevels() && states != 3) {
        // AArch32 kernels can select User, Supervisor and System mode.
        const std::uint32_t mode = core.getCurrentMode();
        // Level 0 passes in any mode, while a higher level must be in Supervisor or System mode.
        // Other breakpoints and all watchpoints with this selection are refused.
        if (!forAArch32Kernel || (level && mode != SupervisorMode && mode != SystemMode))
            return false;
    } else {
        const bool onlyEL3 = states == 2 && !wanted.hasLevels();
        // EL2 is matched through the bit for higher levels unless the selection means EL3 alone,
        // or without that bit through security state 3. EL3 needs the bit and an even security
        // state: 0 with the bit matches EL2 and EL3, 2 without EL1 and EL0 only EL3, and 3 only
        // EL2.
        const bool matches = level == 0   ? wanted.atEL0()
                             : level == 1 ? wanted.atEL1()
                             : level == 2 ? (higher ? !onlyEL3 : states == 3)
                                          : higher && !(states & 1);
        if (!matches)
            return false;
    }

    // Without realms there are two security states. Value 0 matches both, 1 only Non-secure and 2
    // only Secure; 3 matches Secure, and Non-secure as well if the bit for higher levels is set.
    if (!has.hasRealmManagement)
        return core.nonSecure ? states <= 1 || (states == 3 && higher) : states != 1;
    // The order matters: EL3 counts as Root whatever the other flags say, and a realm is
    // recognised before nonSecure is looked at.
    const SecurityState state = core.exceptionLevel == 3 ? Root : core.isRealm() ? Realm : core.nonSecure ? NonSecure : Secure;
    const bool ofRealms = wanted.isOfRealms();
    if (states == 0 || (higher && states == 3))
        return true;
    switch (state) {
    case Secure:
        return states & 2;
    case NonSecure:
        return !ofRealms && states == 1;
    case Root:
        return true; // selections without EL3 don't match its level
    default:
        // The value of the security state needs no test here, since isReservedForRealms has
        // already refused selections of realms with anything but 1.
        return ofRealms;
    }
}

void V8DebugBackend::warnOfState(const Point &point, bool isBreakpoint) const
{
    if (point.isEnabled() && StateSelection{point.control}.isReserved(core.features, isBreakpoint))
        warn(core, UnpredictableWarning::ReservedPointState, isBreakpoint);
}

// --- Breakpoints

bool V8DebugBackend::canMatchContext(std::uint32_t number) const
{
    const CoreFeatures &has = core.features;
    // Only the last breakpoints can compare contexts: with 6 of which 2 can, these are 4 and 5, as
    // 4 + 2 >= 6 but 3 + 2 < 6. The first test matters for numbers from a link field, which can
    // name a breakpoint that the core doesn't have. Adding rather than subtracting keeps the
    // unsigned arithmetic from wrapping.
    return number < has.breakpointCount && number + has.contextBreakpointCount >= has.breakpointCount;
}

// Whether breakpoints can compare CONTEXTIDR_EL2: from version 8.1 on, even if EL2 can't host kernels.
static bool hasContextOfEL2(const CoreFeatures &has)
{
    return has.hasEL2 && has.debug.level >= 4;
}

// Gives the type that takes effect, which can be simpler than the one in the register. Code that
// acts on a type should ask here and not read the control bits.
std::uint32_t V8DebugBackend::breakpointType(std::uint32_t number) const
{
    const CoreFeatures &has = core.features;
    std::uint32_t type = breakpoints[number].control >> 21 & 7;
    if (!canMatchContext(number)) {
        const bool ignoresContext = features.ignoresContextOfBreakpoints || (core.unpredictablePolicy && core.unpredictablePolicy->ignoresContextOfBreakpoints());
        // Bits other than AddressMismatch ask for a context or a virtual machine. A breakpoint
        // that can't compare these either gets no type and matches nothing, or loses the bits
        // below: type 3 then acts as 2, and type 5 as 0.
        if (type & ~AddressMismatch && !ignoresContext)
            return NoType;
        type &= AddressMismatch;
    }
    else if (!has.hasEL2)
        type &= ~VirtualMachine;
    // If neither an AArch32 EL1 nor contexts of EL2 exist, the bit has no meaning and is dropped:
    // 2 becomes a plain address, 3 becomes ContextId and 7 becomes VirtualMachineAndContextId.
    if (has.max32BitEL < 1 && !hasContextOfEL2(has))
        type &= ~AddressMismatch;
    return type;
}

// A breakpoint for address mismatch matches all instructions except the one at its address. AArch32 software single-steps by it. From
// version 8 on it matches its address, like others, while an external debugger can halt the core, as debuggers step in another way.
bool V8DebugBackend::isAddressMismatch(std::uint32_t number) const
{
    return breakpointType(number) == AddressMismatch && (features.isClassic || (isAArch32Kernel() && !isHaltingEnabled()));
}

bool V8DebugBackend::isT32() const
{
    return core.isAArch32State() && core.getInstructionSetState() != 0;
}

// Whether the breakpoint selects the instruction at this address or, in T32, the halfword.
bool V8DebugBackend::selectsBytes(const Point &breakpoint, std::uint64_t place) const
{
    // The lowest two bits are masked out because they only choose bytes within the word; any other
    // difference means another word.
    if (differenceOf(breakpoint, place) & ~3ull)
        return false;
    // One selected byte of the instruction or halfword is enough. In T32, bit 1 of the place
    // decides: 0x1002 looks at bytes 2 and 3, 0x1000 at bytes 0 and 1. Without AArch32 the byte
    // selection plays no part.
    return core.features.max32BitEL < 0 || bytesOf(breakpoint) & (!isT32() ? wholeWord : place & 2 ? secondHalfword : secondHalfword >> 2);
}

// The architecture leaves open whether an instruction is hit whose second halfword alone is selected, or a T32 one in the second
// half of a whole word.
bool V8DebugBackend::matchesAddress(std::uint32_t number) const
{
    const Point &breakpoint = breakpoints[number];
    const std::uint64_t here = core.getCurrentPC();
    const std::uint32_t bytes = bytesOf(breakpoint);
    // isBehind means that the start of the instruction isn't selected. A hit is then still
    // possible for a 32-bit T32 instruction whose second halfword is.
    const bool isMismatch = isAddressMismatch(number), isT32 = this->isT32(), isBehind = !selectsBytes(breakpoint, here);
    // A mismatch only looks at the start of an instruction, so that steps go from one to the next.
    if (isBehind && (isMismatch || !isT32 || core.debugger->currentInstructionSize() == 2 || !selectsBytes(breakpoint, here + 2)))
        return false;
    // For example, a breakpoint at 0x1000 with all four bytes and a T32 instruction at 0x1002 is
    // an open case, and so is an instruction outside T32 if only bytes 2 and 3 are selected.
    const bool isOpen = isT32 ? isBehind || (here & 2 && bytes == wholeWord) : bytes == secondHalfword;
    if (!isOpen || features.isClassic || core.features.max32BitEL < 0)
        return true;
    if (!core.isAArch64State())
        warn(core, isT32 ? UnpredictableWarning::BreakpointWithinT32 : UnpredictableWarning::BreakpointWithinInstruction, here, isBehind, bytes, isMismatch, number, breakpoint.value);
    // Without a policy, open cases count as hits. For a mismatch, a match here means that isHere
    // reports nothing, so the answer works the other way round.
    return !core.unpredictablePolicy || core.unpredictablePolicy->matchesPartialBreakpoint({here, extendAddress(breakpoint.value), bytes, isT32, isMismatch});
}

bool V8DebugBackend::matchesContext(std::uint32_t number) const
{
    constexpr std::uint32_t ofEL2 = 2;
    // ofEL1 is the bank of the context register to read: 1 in Non-secure state or with an AArch64
    // EL3, otherwise 0.
    const std::uint32_t ofEL1 = core.nonSecure || core.isEL3AArch64(), level = core.exceptionLevel;
    // Tells whether the context of EL1 applies. Below EL2 it does unless a host runs there, at EL2
    // it doesn't, and at EL3 it does only if that level uses AArch32.
    const bool isHosted = core.isHostRegime(), isBelowEL2 = level < 2 ? !isHosted : level == 3 && !core.isEL3AArch64();
    // The lower half is compared with the context of EL1 or of a host, the upper half with the
    // virtual machine or the context of EL2. Types that combine two comparisons use both halves.
    const auto low = static_cast<std::uint32_t>(breakpoints[number].value), high = static_cast<std::uint32_t>(breakpoints[number].value >> 32);
    const auto isContext = [&](std::uint32_t bank, std::uint32_t value) { return core.mmu->readContextId(bank) == value; };
    const auto isContextOfEL1 = [&] { return isBelowEL2 && isContext(ofEL1, low); };
    const auto isContextOfEL2 = [&] { return hasContextOfEL2(core.features) && level != 3 && core.isEL2Enabled() && isContext(ofEL2, high); };
    const auto isMachine = [&] { return isBelowEL2 && core.isEL2Enabled() && core.mmu->getVirtualisation().isVmid(high); };
    switch (breakpointType(number)) {
    case ContextId:
        return isHosted ? isContext(ofEL2, low) : isContextOfEL1();
    case ContextIdOfEL1:
        return hasContextOfEL2(core.features) && isContextOfEL1();
    case VirtualMachine:
        return isMachine();
    case VirtualMachineAndContextId:
        return isMachine() && isContextOfEL1();
    case ContextIdOfEL2:
        return isContextOfEL2();
    case BothContextIds:
        return isContextOfEL2() && isContextOfEL1();
    default:
        return false;
    }
}

// A linked breakpoint or watchpoint only matches in the context of the breakpoint that it refers to.
bool V8DebugBackend::matchesPartner(const Point &point) const
{
    if (!point.isLinked())
        return true;
    const std::uint32_t number = point.partner();
    // The partner must be enabled and marked as linked itself. If its type compares addresses,
    // matchesContext answers false, so a link to such a breakpoint keeps the point from matching.
    return breakpoints[number].isEnabled() && breakpoints[number].isLinked() && matchesContext(number);
}

bool V8DebugBackend::isOfAddress(std::uint32_t number) const
{
    const std::uint32_t type = breakpointType(number);
    return type == Address || type == AddressMismatch;
}

// Doesn't test whether the breakpoint is enabled, so callers must: install adds checks for enabled
// ones only, and isHiddenByBreakpoint tests it first.
bool V8DebugBackend::isHere(std::uint32_t number) const
{
    const Point &breakpoint = breakpoints[number];
    if (!isPointEnabled() || !matchesState(breakpoint, exceptionLevel(), true) || !matchesPartner(breakpoint))
        return false;
    // The comparison inverts the result for a mismatch: it hits if the address doesn't match,
    // while an ordinary breakpoint hits if it does.
    return isOfAddress(number) ? matchesAddress(number) != isAddressMismatch(number) : matchesContext(number);
}

bool V8DebugBackend::matchesBreakpoint(std::uint32_t number)
{
    // Everything that can refuse the hit comes before reportPoint, so a breakpoint that doesn't
    // take effect isn't reported.
    if (!isHere(number) || (core.forced && core.forced->prevents(ForcedEvents::Breakpoint)))
        return false;
    reportPoint(DebugEvent::Breakpoint, number);
    return true;
}

void V8DebugBackend::install(std::uint32_t number)
{
    Point &breakpoint = breakpoints[number];
    // The old checks go first, and the list is emptied with them. Calling this again therefore
    // leaves no duplicates, and a disabled breakpoint ends up with no checks.
    for (const std::uint32_t point : std::exchange(breakpoint.installed, {}))
        core.debugger->remove(point);
    if (!breakpoint.isEnabled())
        return;
    const auto installAt = [&](DebuggerImpl::Place place) {
        // The callback keeps the number and reads the registers when it runs. The vector test
        // comes first, since matchesBreakpoint would already report a breakpoint that gives way to
        // a vector catch.
        breakpoint.installed.push_back(core.debugger->addSoftwareBreakpoint(
            place, [this, number](std::uint32_t) { return !isHiddenByVector() && matchesBreakpoint(number) ? BreakpointAnswer::RaiseException : BreakpointAnswer::GoOn; }));
    };
    switch (breakpointType(number)) {
    case Address: {
        const std::uint64_t address = extendAddress(breakpoint.value) & ~3ull, inAArch32 = address & 0xFFFFFFFF;
        installAt({address, 3});
        // In AArch32 only the lower 32 bits are compared, so a value such as 0xFFFF000000001000
        // can also be hit at 0x1000 and needs a second place. The callback then decides by the
        // state of the core whether that is a hit.
        if (inAArch32 != address)
            installAt({inAArch32, 3});
        return;
    }
    case AddressMismatch:
        // The check can't be limited to the breakpoint's address, because a mismatch hits at the
        // others. Whether the type acts as a mismatch at all can change with the state of the
        // core, and is decided at each check.
        installAt({0, everywhere});
        return;
    case NoType:
        return;
    default:
        // A linked context breakpoint only restricts others, and needs no check itself.
        if (!breakpoint.isLinked())
            installAt({0, everywhere});
    }
}

void V8DebugBackend::setDBGBVR(std::uint64_t value, std::uint32_t number)
{
    constexpr std::uint32_t hasContextsOfEL2 = 4; // the level of the debug architecture
    const bool isOfContexts = canMatchContext(number);
    const std::uint64_t extended = isOfContexts && features.level >= hasContextsOfEL2 ? value : extendAddress(value);
    constexpr std::uint64_t withOldGuest = 0xFF'FFFFFFFF;
    // A breakpoint that can compare contexts keeps its lowest two bits, as they belong to the
    // identifier; for an address they are cleared. On classic cores the upper half is cut to 8
    // bits, the part that matchesContext compares with the virtual machine.
    write(breakpoints[number]).value = features.isClassic && isOfContexts ? value & withOldGuest : isOfContexts ? extended : extended & ~3ull;
    takeEffect(features.delaysPoints, {LateWrite::Breakpoint, number, breakpoints[number].written});
}

// Replaces the number of the linked breakpoint, as the policy says, if that one can't compare contexts, or if the point has a number
// without being linked.
std::uint32_t V8DebugBackend::withPartner(std::uint32_t control, bool isOfBreakpoint) const
{
    constexpr unsigned linked = 20, partner = 16;
    const std::uint32_t number = control >> partner & 15;
    const bool isLinked = hasBit(control, linked);
    // With 6 breakpoints of which the last 2 compare contexts, a link to 5 stays and a link to 3
    // goes to the policy. So does the number 5 in a point that isn't linked.
    if (isOfVersion70() || !core.unpredictablePolicy || (canMatchContext(number) && (isLinked || number == 0)))
        return control;
    // The policy's number must be below 16, or it would spill into the bit that marks the point as
    // linked.
    return (control & ~(15u << partner)) | core.unpredictablePolicy->replaceBreakpointLink(number, isLinked, isOfBreakpoint) << partner;
}

void V8DebugBackend::warnOfOldPoint(std::uint64_t written, std::uint32_t number, bool isBreakpoint) const
{
    constexpr std::uint32_t mask = 31 << 24; // the address mask, which only watchpoints have here
    const Point &point = (isBreakpoint ? breakpoints : watchpoints)[number];
    // setDBGBCR has already removed the mask bits from a breakpoint's control, so they are taken
    // from the value as software wrote it. Otherwise a mask in a breakpoint couldn't be reported.
    const std::uint32_t control = isBreakpoint ? point.written.control | (written & mask) : point.written.control;
    // Compares the control in force with the written one, so this has to run after the write but
    // before takeEffect, which may make the two equal.
    if (!features.isClassic || !(control & 1) || point.control == point.written.control)
        return;
    WrittenPoint described{isBreakpoint ? WrittenPoint::Breakpoint : WrittenPoint::Watchpoint, isOfVersion70(), control, static_cast<std::uint32_t>(point.written.value),
                           isBreakpoint && canMatchContext(number), hasBit(monitorControl, monitorDebug) && !hasBit(monitorControl, haltingDebug)};
    const auto warnOfPartner = [&](std::uint32_t partner, std::uint32_t itsControl) {
        const std::uint8_t roles = WrittenPoint::Partner | (itsControl & 1 ? WrittenPoint::EnabledPartner : 0);
        reportMistakes({roles, isOfVersion70(), itsControl, 0, canMatchContext(partner), false});
    };
    // A linked context breakpoint does nothing by itself, so its mistakes only count once another
    // enabled point refers to it. Whichever of the two is written last, the pair gets described.
    const bool isOnlyPartner = described.isOfContext() && described.isLinked() && !described.isMismatch();
    if (!isOnlyPartner) {
        reportMistakes(described);
        if (described.isLinked())
            warnOfPartner(described.partner(), breakpoints[described.partner()].control);
        return;
    }
    const auto needsThis = [&](const Point &other) { return &other != &point && other.isEnabled() && other.isLinked() && other.partner() == number; };
    if (std::ranges::any_of(breakpoints, needsThis) || std::ranges::any_of(watchpoints, needsThis))
        warnOfPartner(number, control);
}

void V8DebugBackend::setDBGBCR(std::uint64_t value, std::uint32_t number)
{
    // Bits outside this mask read as zero later: it keeps the enable bit, levels, four byte bits,
    // states, partner, link and type. Bit 29 is only kept on cores with realms.
    const std::uint32_t implemented = 0x00FFE1E7 | (core.features.hasRealmManagement ? 1u << 29 : 0);
    std::uint32_t control = value & implemented;
    // From version 8 on, software selects whole halfwords, and without AArch32 always the whole word.
    if (!features.isClassic) {
        constexpr std::uint32_t firstBytes = 0b0101 << 5, allBytes = 0b1111 << 5;
        const std::uint32_t selected = core.features.max32BitEL < 0 ? firstBytes : control & firstBytes;
        // The lower byte of each halfword decides for both: 0b0001 becomes 0b0011 and 0b0100
        // becomes 0b1100, while 0b0010 selects nothing.
        control = (control & ~allBytes) | selected | selected << 1;
    }
    write(breakpoints[number]).control = withPartner(control, true);
    warnOfOldPoint(value, number, true);
    takeEffect(features.delaysPoints, {LateWrite::Breakpoint, number, breakpoints[number].written});
}

void V8DebugBackend::setBreakpoint(std::uint32_t number, const PointRegisters &registers)
{
    Point &breakpoint = breakpoints[number];
    const bool isOtherState = breakpoint.control != registers.control;
    // Must come before the copy below, as it needs both the old and the new registers;
    // isOtherState is worked out early for the same reason.
    reportChange(breakpoint, registers, BreakpointValue + number, UpperBreakpointValue + number, BreakpointControl + number);
    // The cast copies the registers alone. The list of installed checks has to survive, because
    // install needs it to remove them.
    static_cast<PointRegisters &>(breakpoint) = registers;
    if (isOtherState)
        warnOfState(breakpoint, true);
    install(number);
}

// --- Watchpoints

bool V8DebugBackend::hasWatchpoints()
{
    return (core.forced && core.forced->raises(ForcedEvents::Watchpoint)) || std::ranges::any_of(watchpoints, [](const Point &watchpoint) { return watchpoint.isEnabled(); });
}

// A coarse test for a whole block: it disregards byte selection, direction and state, so it can
// say yes where matchesWatchpoint finds no hit. log2Size must be below 32, since a 32-bit value is
// shifted by it.
bool V8DebugBackend::hasWatchpointIn(std::uint64_t address, std::uint32_t log2Size)
{
    if (core.forced && core.forced->raises(ForcedEvents::Watchpoint))
        return true;
    return std::ranges::any_of(watchpoints, [&](const Point &watchpoint) {
        const std::uint64_t difference = extendAddress(address) ^ extendAddress(watchpoint.value);
        // The larger of the two blocks decides. For a block of 4096 bytes (12) and a mask of 5, it
        // is enough that both lie in the same 4096 bytes; with a mask of 20, both must lie in the
        // same megabyte.
        const unsigned size = std::max(log2Size, watchpoint.control >> 24 & 31);
        // The second comparison takes the lower 32 bits alone, for accesses from AArch32, as
        // differenceOf does. The state at the time of the access isn't known here, so either match
        // counts.
        return watchpoint.isEnabled() && (difference >> size == 0 || static_cast<std::uint32_t>(difference) >> size == 0);
    });
}

bool V8DebugBackend::covers(const Point &watchpoint, std::uint64_t byte) const
{
    const std::uint32_t mask = watchpoint.control >> 24 & 31, bytes = watchpoint.control >> 5 & 0xFF;
    const std::uint64_t difference = differenceOf(watchpoint, byte);
    constexpr std::uint32_t allBytes = 0xFF;
    // Masks of 1 and 2 are treated like no mask and go on to the comparison at the end.
    if (mask >= 3) {
        using enum UnpredictablePolicy::MaskedWatchpoint;
        const auto choice = bytes != allBytes && core.unpredictablePolicy ? core.unpredictablePolicy->maskedWatchpoint() : UsesMask;
        // With value 0x1000 and mask 5, UsesMask covers 0x1000 to 0x101F. RepeatsBytes applies the
        // byte selection to each 8 bytes of that range: with 0x0F, 0x1008 is covered but 0x100C
        // isn't. Choices not handled here or below disregard the mask.
        if (choice == UsesMask || choice == RepeatsBytes)
            return difference >> mask == 0 && (choice == UsesMask || hasBit(bytes, byte & 7));
        if (choice == RepeatsBytesOfValue)
            return difference >> mask == 0 && hasBit(bytes, byte & (watchpoint.value & 4 ? 3 : 7));
    }
    // If the watchpoint's address isn't a multiple of 8, its control register selects among the four bytes from there.
    const unsigned unit = watchpoint.value & 4 ? 2 : 3;
    // Value 0x1004 with bytes 0x0F covers 0x1004 to 0x1007, and so does 0x1000 with bytes 0xF0. In
    // the first case the upper four byte bits are never looked at.
    return difference >> unit == 0 && hasBit(bytes, byte & ((1u << unit) - 1));
}

// The address goes in as the start of the access and, on a hit, comes out as the one to report.
// Without a hit it is unchanged.
bool V8DebugBackend::matchesWatchpoint(std::uint64_t &address, std::uint32_t size, bool isWrite, std::uint32_t accessLevel)
{
    std::uint64_t watched = address;
    if (core.forced && core.forced->raises(ForcedEvents::Watchpoint)) {
        noteWatchedAddress(address);
        return true;
    }
    if (!isPointEnabled() || (core.forced && core.forced->prevents(ForcedEvents::Watchpoint)))
        return false;
    const unsigned direction = isWrite ? 4 : 3;
    // The level of the access can differ from that of the core: a guest hypervisor's registers in memory are accessed by EL2.
    const std::uint32_t level = accessLevel == 3 ? exceptionLevel() : accessLevel;
    // The search ends at the first watchpoint that hits, so the lowest number is reported, and
    // watched is left at the first byte of the access that it covers.
    const auto hit = std::ranges::find_if(watchpoints, [&](const Point &watchpoint) {
        if (!watchpoint.isEnabled() || !hasBit(watchpoint.control, direction) || !matchesState(watchpoint, level, false) || !matchesPartner(watchpoint))
            return false;
        // On version 7.0, a partner number without a link keeps the watchpoint from matching.
        if (isOfVersion70() && !watchpoint.isLinked() && watchpoint.partner())
            return false;
        for (watched = address; watched < address + size; ++watched)
            if (covers(watchpoint, watched))
                return true;
        return false;
    });
    const bool isHit = hit != watchpoints.end();
    if (isHit) {
        reportPoint(DebugEvent::Watchpoint, static_cast<std::uint32_t>(hit - watchpoints.begin()));
        std::uint64_t last = address + size - 1;
        // Ends at watched at the latest, as that byte is covered. If an access to 8 bytes at
        // 0x1000 meets a watchpoint for 0x1002 and 0x1003, watched is 0x1002 and last becomes
        // 0x1003.
        while (!covers(*hit, last))
            --last;
        warn(core, UnpredictableWarning::WatchpointAddress, address, last);
        // Without a policy the start of the access is reported, even if the first watched byte
        // lies further on.
        address = core.unpredictablePolicy ? core.unpredictablePolicy->watchpointAddress(address, watched) : address;
        noteWatchedAddress(address);
    }
    return isHit;
}

void V8DebugBackend::noteWatchedAddress(std::uint64_t address)
{
    watchedAddress = address;
    // Adds the distance at which AArch32 code sees its own PC: 8 bytes in A32 and 4 in T32.
    setWatchpointFaultAddress(core.getCurrentPC() + (core.getInstructionSetState() ? 4 : 8));
}

void V8DebugBackend::setWatchpointFaultAddress(std::uint64_t value)
{
    watchpointFaultAddress = static_cast<std::uint32_t>(value);
    reportChanges();
}

void V8DebugBackend::setDBGWVR(std::uint64_t value, std::uint32_t number)
{
    // Bit 2 has to stay, because covers uses it to choose between units of four and eight bytes.
    write(watchpoints[number]).value = extendAddress(value) & ~3ull;
    if (value & 4)
        warn(core, UnpredictableWarning::WatchpointHalfDoubleword, number, watchpoints[number].written.value);
    takeEffect(features.delaysPoints, {LateWrite::Watchpoint, number, watchpoints[number].written});
}

void V8DebugBackend::setDBGWCR(std::uint64_t value, std::uint32_t number)
{
    const std::uint32_t implemented = 0x1F1FFFFF | (core.features.hasRealmManagement ? 1u << 29 : 0);
    write(watchpoints[number]).control = withPartner(value & implemented, false);
    warnOfOldPoint(value, number, false);
    takeEffect(features.delaysPoints, {LateWrite::Watchpoint, number, watchpoints[number].written});
}

void V8DebugBackend::setWatchpoint(std::uint32_t number, const PointRegisters &registers)
{
    Point &watchpoint = watchpoints[number];
    // Both values depend on the old registers and must be taken before the copy below.
    const bool wasEnabled = watchpoint.isEnabled(), isOtherState = watchpoint.control != registers.control;
    reportChange(watchpoint, registers, WatchpointValue + number, UpperWatchpointValue + number, WatchpointControl + number);
    static_cast<PointRegisters &>(watchpoint) = registers;
    if (isOtherState)
        warnOfState(watchpoint, false);
    warnOfWatchpoint(watchpoint);
    // Disabling a watchpoint matters here as much as enabling one. If it was off and stays off,
    // the mappings can remain.
    if (wasEnabled || watchpoint.isEnabled())
        core.memory->dropAllMappings();
}

void V8DebugBackend::warnOfWatchpoint(const Point &watchpoint) const
{
    using enum UnpredictableWarning;
    constexpr std::uint32_t allBytes = 0xFF, smallestMask = 3;
    const std::uint32_t mask = watchpoint.control >> 24 & 31, bytes = watchpoint.control >> 5 & allBytes;
    if (!watchpoint.isEnabled())
        return;
    if (mask && mask < smallestMask)
        warn(core, WatchpointMaskReserved);
    if (mask && bytes != allBytes)
        warn(core, WatchpointMaskAndBytes);
    // Selected bytes that lie together become a power of two when moved down to bit 0 and
    // increased by 1: 0b0110 gives 3 + 1 = 4, but 0b0101 gives 5 + 1 = 6. The test for zero comes
    // first, as the shift would otherwise be by 32.
    if (bytes && !std::has_single_bit((bytes >> std::countr_zero(bytes)) + 1))
        warn(core, WatchpointBytesApart);
    // The value must be a multiple of the masked block: with a mask of 5, 0x1010 has bit 4 set
    // within the 32 bytes and leads to the warning.
    if (mask >= smallestMask && watchpoint.value & ((std::uint64_t{1} << mask) - 1))
        warn(core, WatchpointMaskedAddress);
}

// --- Vectors of AArch32

void V8DebugBackend::setDBGVCR(std::uint64_t value)
{
    constexpr std::uint32_t ofOneState = 0xDE, ofReset = 1, ofHyp = 0xFE0000;
    const CoreFeatures &has = core.features;
    // Each group of eight bits belongs to one vector table. The group for Monitor mode, from bit
    // 8, is only kept if EL3 can use AArch32, and the bits for reset and Hyp mode only on classic
    // cores. vectorCatch is the register as software sees it; caughtVectors is what takes effect.
    vectorCatch = value & ((!has.hasEL3 || hasOneState() ? ofOneState : has.max32BitEL >= 3 ? 0xDE00DCDE : 0xDE0000DE)
                           | (!features.isClassic ? 0 : has.hasEL2 ? ofReset | ofHyp : ofReset));
    takeEffect(features.delaysPoints, {LateWrite::VectorCatch, 0, {vectorCatch}});
}

void V8DebugBackend::catchVectors(std::uint32_t vectors)
{
    if (std::exchange(caughtVectors, vectors) != vectors)
        reportRegister(VectorCatches, vectors);
    // Such cores catch vectors in catchesVector and need no check at each instruction.
    if (features.catchesVectorsByException)
        return;
    if (vectorPoint)
        core.debugger->remove(*std::exchange(vectorPoint, std::nullopt));
    // The check exists only while some vector is caught, and isHiddenByVector relies on
    // vectorPoint being empty otherwise. isReported belongs to this one check, so the mistake can
    // be reported again after a new one is added.
    if (vectors)
        vectorPoint = core.debugger->addSoftwareBreakpoint({0, everywhere}, [this, isReported = false](std::uint32_t) mutable {
            const auto vector = findCaughtVector();
            if (!vector || isHiddenByBreakpoint())
                return BreakpointAnswer::GoOn;
            if (isCaughtForEver(*vector) && !std::exchange(isReported, true))
                reportMistake("Abort vector catch detected");
            reportVector(*vector);
            setMethodOfEntry(DebugEvent::VectorCatch);
            return BreakpointAnswer::RaiseException;
        });
}

// DBGVCR has eight bits for each vector table, one for each vector. The first one of the table is firstBit.
bool V8DebugBackend::isVectorCaught(std::uint32_t offset, std::uint32_t firstBit) const
{
    // Vectors are four bytes apart: offset 0x0C in the table from bit 24 is bit 24 + 3 = 27.
    return hasBit(caughtVectors, firstBit + offset / 4);
}

// Whether the catch would repeat forever: it is reported by an abort, which is taken to a vector that is caught, too.
bool V8DebugBackend::isCaughtForEver(std::uint32_t vector) const
{
    constexpr std::uint32_t prefetchAbort = 0x0C, dataAbort = 0x10, tableSize = 32;
    // Takes a plain offset as well as the numbers of findCaughtVector, whose tables are 32 apart:
    // 108 is table 3 with offset 12, the prefetch abort.
    const std::uint32_t offset = vector % tableSize;
    return (offset == prefetchAbort || offset == dataAbort) && targetLevel() == core.exceptionLevel;
}

std::optional<std::uint32_t> V8DebugBackend::findCaughtVector() const
{
    constexpr std::uint32_t ofMonitor = 8, ofNonSecure = 24, tableSize = 32;
    if (!isAArch32Kernel() || !areDebugExceptionsEnabled())
        return {};
    const std::uint64_t here = core.getCurrentPC();
    // A 32-bit T32 instruction is also caught if only its second halfword lies at the vector.
    const std::uint32_t offset = here % 4 == 2 && core.debugger->currentInstructionSize() == 4 ? 2 : 0;
    const auto findIn = [&](std::uint32_t table, std::uint32_t firstBit) -> std::optional<std::uint32_t> {
        // If the PC lies below the table, the unsigned difference wraps to a large number and
        // fails the first test. For a 32-bit T32 instruction at 0x0A and a table at 0, place is
        // 0x0A + 2 = 0x0C.
        const std::uint64_t place = here + offset - table;
        if (place >= tableSize || place % 4 || !isVectorCaught(static_cast<std::uint32_t>(place), firstBit))
            return {};
        if (offset)
            warn(core, UnpredictableWarning::VectorCatchWithinT32, here, 1);
        return 4 * firstBit + static_cast<std::uint32_t>(place);
    };
    if (const auto vector = findIn(core.vectorAddress(SupervisorMode, 0), core.features.hasEL3 && core.nonSecure ? ofNonSecure : 0))
        return vector;
    // The table of Monitor mode is only searched in Secure state with an AArch32 EL3, and after
    // the ordinary one, which wins if both would match.
    return isSecure() && !core.isEL3AArch64() ? findIn(core.vectorAddress(MonitorMode, 0), ofMonitor) : std::nullopt;
}

// Whether a vector catch at the PC is taken in place of a breakpoint there: only one of them is.
bool V8DebugBackend::isHiddenByVector() const
{
    // Asks the same question of the policy as isHiddenByBreakpoint, with the opposite sense, so
    // that one of the two gives way and not both. Without a policy the vector catch is taken.
    return vectorPoint && findCaughtVector() && !(core.unpredictablePolicy && core.unpredictablePolicy->breakpointsComeBeforeVectors());
}

// Whether a breakpoint at the PC is taken in place of a vector catch there.
bool V8DebugBackend::isHiddenByBreakpoint()
{
    for (std::uint32_t number = 0; number < core.features.breakpointCount; ++number)
        if (breakpoints[number].isEnabled() && isHere(number)) {
            warn(core, UnpredictableWarning::BreakpointAtCaughtVector);
            return core.unpredictablePolicy && core.unpredictablePolicy->breakpointsComeBeforeVectors();
        }
    return false;
}

// True tells the caller to take a debug exception. A catch that halts the core is reported and
// carried out here and still returns false.
bool V8DebugBackend::catchesVector(std::uint32_t vectorOffset)
{
    constexpr std::uint32_t ofMonitor = 8, ofHyp = 16, ofNonSecure = 24;
    if (!caughtVectors || !features.catchesVectorsByException)
        return false;
    // From version 8 on, vector catches don't halt the core.
    const bool halts = features.isClassic && isHaltingEnabled();
    // Halting doesn't depend on the kernel's state or on whether debug exceptions are enabled; an
    // exception needs both.
    if (!halts && (!isAArch32Kernel() || !areDebugExceptionsEnabled()))
        return false;
    const std::uint32_t mode = core.getCurrentMode();
    const std::uint32_t firstBit = mode == MonitorMode ? ofMonitor : mode == HypMode ? ofHyp : core.features.hasEL3 && core.nonSecure ? ofNonSecure : 0;
    if (!isVectorCaught(vectorOffset, firstBit))
        return false;
    if (halts) {
        reportVector(4 * firstBit + vectorOffset);
        haltsFor(DebugEvent::VectorCatch);
        return false;
    }
    const bool isEndless = isCaughtForEver(vectorOffset);
    if (isEndless)
        warn(core, UnpredictableWarning::ReentrantVectorCatch, core.vectorAddress(core.getCurrentMode(), vectorOffset));
    // An endless catch is dropped with a warning, while findCaughtVector's callback reports it and
    // raises the exception all the same. Testing isEndless first also spares the search through
    // the breakpoints and its warning.
    if (isEndless || isHiddenByBreakpoint())
        return false;
    reportVector(4 * firstBit + vectorOffset);
    return true;
}
