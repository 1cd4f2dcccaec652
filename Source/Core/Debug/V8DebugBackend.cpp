/*
 * Keeps the debug registers of a core, and carries out what writes, resets, power changes and
 * locks do to them. A write that may be delayed goes through takeEffect(), which either queues it
 * or carries it out at once; completeWrites() empties the queue in order, and a reset does so
 * before it clears anything. Whether debug exceptions can occur is worked out on demand from the
 * exception level, the security state, the authentication inputs and the locks. Cores before
 * version 8 use the same fields, and isClassic and isOfVersion70() select what differs for them.
 */
#include "Core/Debug/V8DebugBackend.h"

#include "Core/Debug/DebugEventNames.h"
#include "Core/State/CoreTraceSources.h"
#include "Core/State/CoreWarnings.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/SystemRegisters/StandardAccessControls.h"
#include "Features/CoreFeatures.h"
#include "Framework/SerializedObjects.h"

#include <stdexcept>
#include <utility>

namespace {

// MDSCR
constexpr unsigned noUserChannel = 12, kernelDebug = 13, monitorDebug = 15;
// 0xB001 is the step bit 0 together with the three bits named above, 12, 13 and 15. The method of
// entry takes bits 5 to 2.
constexpr std::uint32_t writable = 0xB001, methodOfEntry = 15 << 2, upperInterruptMask = 1 << 23, extendedSamples = 1 << 19;
// Bits for an external debugger, which software can only save and restore.
constexpr std::uint32_t writableWhileLocked = 0x6CE04040, traceFilterOverride = 1u << 31;

constexpr std::uint32_t wasReset = 8, wasPoweredDown = 2; // EDPRSR.SR and SPD

constexpr kq::EnumName securityNames[] = {{0, "Secure"}, {1, "Non-Secure"}};

V8DebugBackend::MappedAccess mappedAccesses(const char *name, const char *description, const char *value)
{
    return {name, description,
            {{"ADDR", "address"}, {"NS", "Secure state of the access", securityNames},
             {"EXT", "Whether access is from an external device (such as the DAP)"}, {"VALUE", value},
             {"UNDEF", "The register accessed is undefined."}, {"CORE_NUM", "Core number in a multi processor."},
             {"REG_NAME", "Name of the debug register accessed."}}};
}

}

// A set bit in authenticationInputs means that the input starts low: 0b0010 starts with invasive
// debug enabled, but not that of the Secure state. Both traps capture this and look at the
// registers at each access, so the object must stay where it is.
V8DebugBackend::V8DebugBackend(CoreStateRuvel &core)
    : mappedWrites(mappedAccesses("MEMMAP_DEBUG_WRITE", "Memory mapped writes to the debug registers.", "The new value written."))
    , mappedReads(mappedAccesses("MEMMAP_DEBUG_READ", "Memory mapped reads to the debug registers.", "The value read."))
    , userChannelTrap(std::make_unique<SystemRegisterAccessControls::GenericSystemRegisterAccessControl>([this](bool, unsigned level) {
        // Only EL0 is kept from the channel, and only while bit 12 of MDSCR is set.
        return level == 0 && hasBit(monitorControl, noUserChannel) ? AccessOutcome::TrapToEl1 : AccessOutcome::Allowed;
    }))
    , softwareAccessTrap(std::make_unique<SystemRegisterAccessControls::GenericSystemRegisterAccessControl>([this](bool, unsigned) {
        return trapsSoftwareAccess() ? AccessOutcome::DebugTrap : AccessOutcome::Allowed;
    }))
    , core(core)
    , features(core.features.debug)
    , authentication{.invasive = !hasBit(features.authenticationInputs, 0), .secureInvasive = !hasBit(features.authenticationInputs, 1),
                     .realm = !hasBit(features.authenticationInputs, 2), .root = !hasBit(features.authenticationInputs, 3)}
    , romAddress(features.romAddress)
    , nextRomAddress(romAddress)
    , events("DEBUG_EVENT", "Hardware debug support event.", {{"EVENT", "Description of event", debugEventNames}, {"VALUE", "data value"}})
    , ignoredResetRequest("ArchMsg.Warning.IgnoredWarmResetRequest",
                          "Event fires when software attempts to request warm reset through write to deprecated DBGPRCR.CWRR", {})
    , powerChanges("CorePowerStateChange", "Core power-up state has changed.", {{"PU", "Whether the core powered up"}})
{
    core.debugBackend = this;
}

void V8DebugBackend::powerChanged(bool isOn)
{
    powerChanges.fire(isOn);
    // The bit stays set when the power comes back, so that the loss can still be seen. On version
    // 7.0, isClosedForSaving() holds for as long as it is set.
    if (!isOn)
        powerStatus |= wasPoweredDown;
}

bool V8DebugBackend::isOfVersion70() const
{
    // Among the cores before version 8, the lack of EL2 is what marks version 7.0.
    return features.isClassic && !core.features.hasEL2;
}

bool V8DebugBackend::isClosedForSaving() const
{
    return isOfVersion70() && (osLocked || powerStatus & wasPoweredDown);
}

SystemRegisterAccessControl &V8DebugBackend::makeRule(std::function<bool()> isUndefined)
{
    // The condition is evaluated at each access, not here. The rule lives on the heap and is owned
    // by ownRules, so the reference stays valid when more rules are added.
    return *ownRules.emplace_back(std::make_unique<SystemRegisterAccessControls::GenericSystemRegisterAccessControl>(
        [isUndefined = std::move(isUndefined)](bool, unsigned) { return isUndefined() ? AccessOutcome::Undefined : AccessOutcome::Allowed; }));
}

SystemRegisterAccessControl *V8DebugBackend::ruleOfChannel(SystemRegisterAccessControl *rule)
{
    using Rule = SystemRegisterAccessControls::GenericSystemRegisterAccessControl;
    // A register without a rule stays without one. Otherwise the new rule asks the given one
    // whenever the core isn't halted, so the given one has to live as long.
    if (!rule || !features.openChannelWhileHalted)
        return rule;
    return ownRules.emplace_back(std::make_unique<Rule>([this, rule](bool nonSecure, unsigned level) {
        return isHalted() ? AccessOutcome::Allowed : rule->checkRead(nonSecure, level); // the rules are the same for reads and writes
    })).get();
}

// A debugger's settings outlive a warm reset.
void V8DebugBackend::reset(bool powerOn)
{
    // Writes from before the reset have to be done now; left in the queue, they would change
    // registers after these have been cleared.
    completeWrites();
    const bool isHeld = core.isHeldInReset(); // then this is a reset of the whole simulation, and the core starts later
    // The note is left out in one case: resetChanged() has already made it, and the core isn't
    // held.
    if (!std::exchange(knowsReset, isHeld) || isHeld)
        noteReset(powerOn);
    // Settings that a debugger has made while it held the core in reset stay, as they are for the core's start.
    const bool isAfterHold = std::exchange(hasForgotten, false) && !(powerControl & holdsInReset);
    // heldAfterPowerOn() has cleared the settings already. From here on this counts as a warm
    // reset, which skips forgetSettings() below.
    powerOn &= !isAfterHold;
    osDoubleLock = channelInterrupts = watchpointFaultAddress = 0;
    monitorControl &= ~1u;
    // A reset ends Debug state without a restart, so the status, the transfer state and the output
    // have to change here together.
    if (core.isHalted) {
        core.isHalted = 0;
        haltStatus = running;
        transferStatus = HasAdvanced;
        ports.halted.drive(false);
    }
    reportedEvent.reset();
    constexpr unsigned haltingDebug = 14; // of MDSCR
    // Before version 8, the reset is a vector that can be caught.
    const bool isVectorCaught = features.isClassic && !powerOn && hasBit(caughtVectors, 0), halts = hasBit(monitorControl, haltingDebug);
    const bool isResetCaught = features.isClassic ? isVectorCaught && isHaltingEnabled() : *caughtEvents & Reset;
    // The exception is only for a core with bit 14 of MDSCR clear. With the bit set, the catch can
    // only lead to a halt, by way of the pending events below.
    if (isVectorCaught && !halts && areDebugExceptionsEnabled())
        core.catchVector();
    // Requests to halt that were made while the core was held in reset
    const std::uint32_t requested = features.isClassic && !powerOn ? pendingEvents & (Request | InputRequest) : 0;
    // The assignment drops all other events that were pending. HaltingStep has the same bit in
    // both registers, so a step that is switched on becomes pending with the reset.
    pendingEvents = (isResetCaught ? +Reset : 0u) | (eventControl & HaltingStep) | requested;
    hasSampled = false;
    if (powerOn) {
        forgetSettings();
        // The hold ends here and not in forgetSettings(), because heldAfterPowerOn() calls that
        // while the hold still has to last.
        setPowerControl(powerControl & ~holdsInReset);
    }
    updateChannelSignals();
    reportChanges();
}

void V8DebugBackend::noteReset(bool powerOn)
{
    // On version 7.0, the power-down bit would make isClosedForSaving() true after each power-on
    // reset, so it is left alone there.
    powerStatus |= wasReset | (powerOn && !isOfVersion70() ? wasPoweredDown : 0);
}

void V8DebugBackend::resetChanged(bool powerOn)
{
    noteReset(powerOn);
    // Tells the next reset() that this one has been noted.
    knowsReset = true;
}

void V8DebugBackend::heldAfterPowerOn()
{
    forgetSettings();
    hasForgotten = true;
}

// Clears what a power-on reset clears: when the core starts or, if a debugger keeps it from starting, already when the reset is over.
void V8DebugBackend::forgetSettings()
{
    monitorControl = debuggersStatus = 0;
    osLocked = features.isLockedAtReset;
    setEDECCR(0);
    setDBGVCR(0);
    const bool isWanted = options.isOverPowerDown ? isPowerWanted : powerControl & wantsPower;
    // The bool goes to bit 0, so the register starts with its power request set exactly if power
    // is wanted.
    setPowerControl((powerControl & ~keepsPower) | isWanted);
    // clearRegisters() also clears eventControl, which is meant to outlive a power-on reset; only
    // a debug reset clears it for good.
    const std::uint32_t events = eventControl;
    clearRegisters();
    eventControl = events;
}

bool V8DebugBackend::setDebugReset(bool isAsserted)
{
    // Each change of the signal is traced and clears the registers, and so does asserting it
    // again, though without a trace. Releasing it when it wasn't asserted does nothing and returns
    // false.
    if (std::exchange(isInDebugReset, isAsserted) != isAsserted)
        core.traces->fire(CoreTrace::Signal, CoreSignal::DebugReset, isAsserted);
    else if (!isAsserted)
        return false;
    noteReset(false);
    clearRegisters();
    setPowerControl(powerControl & ~holdsInReset);
    reportChanges();
    return true;
}

void V8DebugBackend::clearRegisters()
{
    // An address given to setRomAddress() comes into use here.
    romAddress = nextRomAddress;
    received = sent = claimTags = eventControl = 0;
    monitorControl &= ~(receiveFull | transmitFull);
    lastSeen = LastCompleted;
    updateChannelSignals();
    watchedAddress = auxiliaryControl = 0;
    constexpr std::uint64_t unused = 7;
    // This covers the whole arrays, however many points the core has. The low three bits of the
    // value are cleared: an unknownAddress of 0xFFFF gives 0xFFF8.
    for (std::uint32_t number = 0; number < maxBreakpoints; ++number) {
        setDBGBCR(0, number);
        setDBGWCR(0, number);
        setDBGBVR(options.unknownAddress & ~unused, number);
        setDBGWVR(options.unknownAddress & ~unused, number);
    }
    // Whatever the setters have queued takes effect before the caller goes on.
    completeWrites();
}

void V8DebugBackend::serialize(cp::SerializationInterface &serializer)
{
    // Pending writes and requests belong to the state that is being replaced, and would otherwise
    // act on the restored one.
    if (!serializer.is_saving()) {
        lateWrites.clear();
        softwareControl = debuggerControl = {};
        instructions.clear();
        reportedEvent.reset();
        restartRequested = false;
    }
    fieldAs<std::uint32_t>(serializer, "oslar_el1", osLocked);
    serializer.field("osdlr_el1", &osDoubleLock);
    serializer.field("mdscr_el1", &monitorControl);
    serializer.field("dbgdscr", &debuggersStatus);
    serializer.field("dbgclaim_el1", &claimTags);
    serializer.field("dbgdtrrx_el0", &received);
    serializer.field("dbgdtrtx_el0", &sent);
    serializer.field("mdccint_el1", &channelInterrupts);
    serializer.field("dbgwfar", &watchpointFaultAddress);
    fieldBy(serializer, "oseccr_el1", exceptionCatch, [&](std::uint32_t value) { setEDECCR(value); });
    fieldBy(serializer, "dbgprcr_el1", powerControl, [&](std::uint32_t value) {
        powerControl = value;
        // This follows from bit 0 unless a write to it was still queued when the state was saved;
        // then serializeWrites() restores the actual value afterwards.
        staysPowered = value & 1;
    });
    fieldAs<std::uint32_t>(serializer, "power_wanted", isPowerWanted);
    if (serializer.has("in_debug_reset"))
        fieldAs<std::uint32_t>(serializer, "in_debug_reset", isInDebugReset);
    // A state without this field counts as one where nothing was forgotten; otherwise the flag of
    // the current run would survive the restore.
    if (serializer.has("has_forgotten"))
        fieldAs<std::uint32_t>(serializer, "has_forgotten", hasForgotten);
    else
        hasForgotten = false;
    fieldAs<std::uint32_t>(serializer, "halted", core.isHalted);
    serializer.field("edscr_status", &haltStatus);
    serializer.field("edscr", &transferStatus);
    serializer.field("edecr", &eventControl);
    serializer.field("edesr", &pendingEvents);
    serializer.field("edprsr", &powerStatus);
    serializer.field("edwar", &watchedAddress);
    serializer.field("edacr", &auxiliaryControl);
    serializer.field("dlr_el0", &core.restartAddress);
    serializer.field("dspsr_el0", &core.restartStatus);
    serializer.field("unknown_restart_parts", &core.debugState.unknownRestartParts);
    serializer.field("rom_address", &romAddress);
    fieldAs<std::uint32_t>(serializer, "edbgrq", haltRequested);
    fieldAs<std::uint32_t>(serializer, "dbgen", authentication.invasive);
    fieldAs<std::uint32_t>(serializer, "spiden", authentication.secureInvasive);
    fieldAs<std::uint32_t>(serializer, "hiden", authentication.hypInvasive);
    for (const auto &[name, input] : {std::pair{"niden", &authentication.nonInvasive}, {"spniden", &authentication.secureNonInvasive}, {"rlpiden", &authentication.realm},
                                      {"rtpiden", &authentication.root}, {"hniden", &authentication.hypNonInvasive}})
        serializer.field(name, input);
    fieldBy(serializer, "dbgvcr32_el2", caughtVectors, [&](std::uint32_t value) { setDBGVCR(value); });
    // One function serves both kinds of points, with their setters as member pointers. The value
    // comes before the control, so that no point is enabled with its old address.
    const auto points = [&](const char *name, std::array<Point, maxBreakpoints> &all, auto setValue, auto setControl) {
        serializer.start_array(name, nullptr);
        for (std::uint32_t number = 0; number < all.size(); ++number) {
            serializer.start_object(nullptr);
            fieldBy(serializer, "value", all[number].value, [&](std::uint64_t value) { (this->*setValue)(value, number); });
            fieldBy(serializer, "control", all[number].control, [&](std::uint32_t value) { (this->*setControl)(value, number); });
            serializer.end_object(nullptr);
        }
        serializer.end_array(name);
    };
    points("breakpoints", breakpoints, &V8DebugBackend::setDBGBVR, &V8DebugBackend::setDBGBCR);
    points("watchpoints", watchpoints, &V8DebugBackend::setDBGWVR, &V8DebugBackend::setDBGWCR);
    // The queue has to be empty before serializeWrites() fills it with the saved writes, or those
    // of the setters above would mix with them.
    if (!serializer.is_saving())
        completeWrites();
    if (serializer.has("late_debug_writes"))
        serializeWrites(serializer);
    if (serializer.has("given_instructions"))
        serializeRequests(serializer);
    if (!serializer.is_saving())
        reportedWords = readTracedWords();
}

// Requests that the core has yet to handle.
void V8DebugBackend::serializeRequests(cp::SerializationInterface &serializer)
{
    cp::elementsField<std::uint32_t>(serializer, "given_instructions", instructions, [&](std::uint32_t &instruction) { serializer.field(nullptr, &instruction); });
    serializer.field("restart_requested", &restartRequested);
    // Stands for no event in the saved state. Other numbers beyond the last event are refused, as
    // the cast would accept them.
    constexpr std::uint32_t none = ~0u;
    fieldBy(serializer, "reported_event", reportedEvent ? static_cast<std::uint32_t>(*reportedEvent) : none, [this](std::uint32_t event) {
        if (event != none && event > static_cast<std::uint32_t>(DebugEvent::ExceptionCatch))
            throw std::runtime_error("there is no such debug event");
        reportedEvent = event == none ? std::nullopt : std::optional(static_cast<DebugEvent>(event));
    });
    serializer.field("knows_reset", &knowsReset);
    serializer.field("has_sampled", &hasSampled);
    saver.serialize(serializer);
}

// --- Who may be debugged

bool V8DebugBackend::isAArch32Kernel() const
{
    // EL0 in AArch32 under an AArch64 kernel doesn't count, since EL1 decides.
    return core.isAArch32State() && core.exceptionLevel != 2 && !core.isEL1AArch64();
}

bool V8DebugBackend::isSecure() const
{
    // A core without EL3 never counts as Secure here, even if nonSecure is clear.
    return core.features.hasEL3 && !core.nonSecure && !hasOneState();
}

bool V8DebugBackend::hasOneState() const
{
    return features.isClassic && !core.features.hasSecurityExtension;
}

std::uint32_t V8DebugBackend::exceptionLevel() const
{
    // Where EL3 is in AArch32, the Secure kernel runs at EL3. It is treated as level 1, so that
    // isEnabledFrom() applies the rules for kernels to it.
    return core.exceptionLevel == 3 && !core.isEL3AArch64() ? 1 : core.exceptionLevel;
}

bool V8DebugBackend::isRoutedToEL2() const
{
    constexpr unsigned trapDebugExceptions = 8;
    return core.isEL2Enabled() && (hasBit(core.hdcr.applied, trapDebugExceptions) || core.isTgeSet());
}

std::uint32_t V8DebugBackend::targetLevel() const
{
    if (core.exceptionLevel >= 2)
        return core.exceptionLevel;
    // The order matters: with EL3 in AArch32, the Secure state has its kernel at EL3, so routing
    // to EL2 isn't considered for it.
    return isSecure() && !core.isEL3AArch64() ? 3 : isRoutedToEL2() ? 2 : 1;
}

// AArch64 kernels enable their own debugging in MDSCR; AArch32 kernels can always be debugged, except in the Secure state.
bool V8DebugBackend::isKernelDebugEnabled() const
{
    if (core.isEL1AArch64())
        return hasBit(monitorControl, kernelDebug);
    if (!isSecure() || core.isSecureEL2Enabled())
        return true;
    const std::uint32_t secureDebug = core.readMdcrEl3() >> 14 & 3; // SPD32: 2 disabled, 3 enabled
    // With the upper bit set, the lower one decides: 2 gives false and 3 gives true. With 0 or 1,
    // the enables for Secure invasive debug decide.
    return secureDebug & 2 ? secureDebug & 1 : isSecureInvasiveEnabled();
}

bool V8DebugBackend::isEnabledFrom(std::uint32_t level) const
{
    constexpr unsigned secureDebugDisabled = 16;
    const bool secureUsersAllowed = core.getEffectiveSder() & 1, hasAArch32Kernel = !core.isEL1AArch64();
    // Bit 16 of MDCR_EL3 shuts off debug exceptions in the Secure state, but not for EL0 under an
    // AArch32 kernel if bit 0 of SDER allows them there.
    if (isSecure() && hasBit(core.readMdcrEl3(), secureDebugDisabled)
        && (core.isSecureEL2Enabled() || core.registerWidthOfLevel(targetLevel())) && !(level == 0 && hasAArch32Kernel && secureUsersAllowed))
        return false;
    switch (level) {
    case 0:
        return !hasAArch32Kernel || isKernelDebugEnabled() || secureUsersAllowed;
    case 1:
        // Exceptions routed to EL2 go to a higher level, so the kernel's own enable doesn't
        // matter. At EL2 they stay at the same level and need the kernelDebug bit.
        return isRoutedToEL2() || isKernelDebugEnabled();
    case 2:
        return isRoutedToEL2() && hasBit(monitorControl, kernelDebug) && core.isEL2AArch64();
    default:
        return false;
    }
}

bool V8DebugBackend::areDebugExceptionsEnabled(Kind kind) const
{
    // Bit 15 of MDSCR is only needed for Points; other kinds do without it.
    if (osLocked || isDoubleLocked() || core.isHalted || (kind == Points && !hasBit(monitorControl, monitorDebug)))
        return false;
    if (features.isClassic && !authentication.invasive)
        return false;
    const std::uint32_t target = targetLevel();
    if (!isEnabledFrom(exceptionLevel()) || (kind == Steps && !core.registerWidthOfLevel(target)))
        return false;
    // The D mask only works on exceptions that stay at the current level, and only in AArch64. At
    // EL0 with EL1 as the target, it is ignored.
    return core.exceptionLevel != target || core.isAArch32State() || !hasBit(core.getPstateAsSpsr(), Pstate::D);
}

bool V8DebugBackend::isDoubleLocked() const
{
    // The double lock has no effect while power is to be kept or the core is halted.
    return osDoubleLock && !staysPowered && !core.isHalted;
}

// Bits 1 and 0 for invasive debug of Non-secure software, 5 and 4 for that of Secure software, and the two bits above each for non-invasive
// debug. Hypervisors of real-time cores have the bits from 8 on, Realms from 12 on, Root from 24 on.
std::uint32_t V8DebugBackend::getAuthenticationStatus() const
{
    const bool secure = isSecureInvasiveEnabled();
    // The upper bit of each pair is fixed and says that the lower one is implemented. With one
    // state and everything enabled, the result is 0xF0; with two states it is 0xFF, or 0xAF if
    // Secure debug is disabled.
    if (hasOneState())
        return 0xA0 | secure << 4 | isNonSecureWatched() << 6;
    const bool bothStates = core.features.hasEL3 || core.features.hasSecureEL2;
    const std::uint32_t ofSecure = 0xA0 | secure << 4 | isSecureWatched() << 6, ofNonSecure = 0xA | authentication.invasive | isNonSecureWatched() << 2;
    // Without EL3 and Secure EL2, only the state that the core is in is described.
    std::uint32_t status = (bothStates || !core.nonSecure ? ofSecure : 0) | (bothStates || core.nonSecure ? ofNonSecure : 0);
    if (hasHypEnables())
        status |= 0xA00 | isHypOpen() << 8 | isHypWatched() << 10;
    if (core.features.hasRealmManagement) {
        // Root needs the Secure and Realm enables as well as its own. The 5 sets the invasive and
        // the non-invasive bit of a group at once, which makes the group 0xF.
        const bool realm = authentication.invasive && authentication.realm, root = realm && secure && authentication.root;
        status |= 0xA00A000 | (realm ? 5u << 12 : 0) | (root ? 5u << 24 : 0);
    }
    return status;
}

// --- Status and locks

// Writes DBGDSCR, before version 8. On cores with Hyp mode, software can only write the debugger's bits while the OS lock is set, in order
// to restore them.
void V8DebugBackend::setClassicStatus(std::uint64_t value)
{
    constexpr std::uint32_t haltingDebug = 1 << 14, transferModes = 3 << 20, sendsInstructions = 1 << 13;
    const bool isOpen = !core.features.hasEL2;
    const std::uint32_t open = isOpen ? ofDebuggers : osLocked ? ofDebuggers & ~sendsInstructions : 0;
    // The value 3 is reserved for the transfer mode. The field then keeps its old value, while the
    // other open bits are still written.
    const bool isReserved = (value & transferModes) == transferModes;
    debuggersStatus = mergeBits(debuggersStatus, value, isReserved ? open & ~transferModes : open);
    monitorControl = mergeBits(monitorControl, value, 1u << monitorDebug | 1u << noUserChannel | methodOfEntry | (isOpen || osLocked ? haltingDebug : 0)
                                                          | (osLocked ? receiveFull | transmitFull : 0));
    core.debugRequestsChanged();
    reportStatus();
}

// The method of entry only exists where kernels can be in AArch32. The format of samples belongs to debuggers: software only sees it while
// the OS lock is set, in order to save it.
std::uint32_t V8DebugBackend::getMDSCR() const
{
    const std::uint32_t hidden = (core.features.max32BitEL >= 1 ? 0 : methodOfEntry) | (osLocked ? 0 : extendedSamples);
    return softwareControl.shownIn(monitorControl) & ~hidden;
}

void V8DebugBackend::setMDSCR(std::uint64_t value)
{
    if (features.isClassic)
        return setClassicStatus(value);
    std::uint32_t mask = writable | (core.features.max32BitEL >= 1 ? methodOfEntry : 0);
    // From level 6 on, bit 23 can't be written even under the lock, which leaves 0x6C604040 of the
    // mask.
    if (osLocked)
        mask |= (writableWhileLocked & ~(features.level >= 6 ? upperInterruptMask : 0)) | (core.features.hasSelfHostedTraceExtension ? traceFilterOverride : 0)
                | (hasExtendedSamples() ? extendedSamples : 0);
    constexpr std::uint32_t step = 1;
    // Warns only when the bit goes from 0 to 1 in the register as it is now, before this write is
    // applied.
    if (!(monitorControl & step) && value & step && areDebugExceptionsEnabled(Steps))
        warn(core, UnpredictableWarning::StepWhileEnabled);
    softwareControl.add(value, mask);
    // The bits that aren't in delayedMonitorControl take effect at once. If any remain, they wait
    // in softwareControl for the queued write.
    softwareControl.apply(monitorControl, ~features.delayedMonitorControl);
    if (softwareControl.mask)
        takeEffect(true, {LateWrite::SoftwareControl});
    reportStatus();
}

// --- Writes that take effect at the next context synchronization

void V8DebugBackend::takeEffect(bool isDelayed, const LateWrite &write)
{
    // A core that is off or in reset won't reach a synchronization, so its writes are done at
    // once. If others are already waiting, a delayed write still queues behind them to keep the
    // order. One that isn't delayed goes ahead of the queue.
    const bool synchronizes = isPowered() && core.getRunState() != CoreRunState::InReset;
    if (isDelayed && (synchronizes || !lateWrites.empty()))
        lateWrites.push_back(write);
    else
        carryOut(write);
}

void V8DebugBackend::carryOut(const LateWrite &write)
{
    // The two Control effects carry no value, since their bits wait in softwareControl and
    // debuggerControl. PowerDown sets staysPowered and gives the port the same value.
    switch (write.effect) {
    case LateWrite::OsLock: return lock(write.registers.value);
    case LateWrite::SoftwareControl: softwareControl.apply(monitorControl); return reportStatus();
    case LateWrite::DebuggerControl: debuggerControl.apply(monitorControl); core.debugRequestsChanged(); return reportStatus();
    case LateWrite::Receipt: monitorControl &= ~receiveFull; updateChannelSignals(); return reportStatus();
    case LateWrite::Transmission: monitorControl |= transmitFull; updateChannelSignals(); return reportStatus();
    case LateWrite::PowerDown: return ports.noPowerDown.drive(staysPowered = write.registers.value);
    case LateWrite::Breakpoint: return setBreakpoint(write.number, write.registers);
    case LateWrite::Watchpoint: return setWatchpoint(write.number, write.registers);
    case LateWrite::VectorCatch: return catchVectors(static_cast<std::uint32_t>(write.registers.value));
    case LateWrite::Triggers: return synchronizeTriggers();
    case LateWrite::effects: break;
    }
}

void V8DebugBackend::completeWrites()
{
    // The queue is taken out before it is walked, so that a write which queues another doesn't
    // disturb the loop. The outer loop then handles the new ones.
    while (!lateWrites.empty())
        for (const LateWrite &write : std::exchange(lateWrites, {}))
            carryOut(write);
}

void V8DebugBackend::serializeWrites(cp::SerializationInterface &serializer)
{
    for (auto &[name, bits] : {std::pair("software_control", &softwareControl), std::pair("debugger_control", &debuggerControl)}) {
        serializer.start_object(name);
        serializer.field("value", &bits->value);
        serializer.field("mask", &bits->mask);
        serializer.end_object(name);
    }
    serializer.field("stays_powered", &staysPowered);
    cp::elementObjectsField<LateWrite>(serializer, "late_debug_writes", lateWrites, [&](LateWrite &write) {
        fieldBy(serializer, "effect", std::uint32_t{write.effect}, [&](std::uint32_t effect) { write.effect = static_cast<LateWrite::Effect>(effect); });
        serializer.field("number", &write.number);
        serializer.field("value", &write.registers.value);
        serializer.field("control", &write.registers.control);
        // The number selects an element of the arrays of points once the write is carried out, so
        // a larger one must not get into the queue.
        if (write.effect >= LateWrite::effects || write.number >= maxBreakpoints)
            throw std::runtime_error("there is no such write of debug registers");
        if (write.effect == LateWrite::VectorCatch)
            vectorCatch = static_cast<std::uint32_t>(write.registers.value);
    });
    const auto points = [&](const char *name, std::array<Point, maxBreakpoints> &all) {
        objectsField(serializer, name, all, [&](Point &point) {
            serializer.field("value", &point.written.value);
            serializer.field("control", &point.written.control);
            fieldAs<std::uint32_t>(serializer, "writer", point.writer);
        });
    };
    points("written_breakpoints", breakpoints);
    points("written_watchpoints", watchpoints);
}

void V8DebugBackend::writeOSLAR(std::uint64_t value)
{
    takeEffect(features.delaysLock, {LateWrite::OsLock, 0, {value & 1}});
}

void V8DebugBackend::setMethodOfEntry(DebugEvent event)
{
    // The event's number goes into bits 5 to 2, so 4 is stored as 0x10. Numbers above 15 would
    // spill into other bits.
    monitorControl = (monitorControl & ~methodOfEntry) | static_cast<std::uint32_t>(event) << 2;
    reportStatus();
}

namespace {

std::uint32_t securityFlags(bool nonSecure, bool isSecureDebugged)
{
    // Bits 17 and 16 are inverted: they are set when Secure debug is disabled. A Non-secure core
    // with it disabled gives 0x70000.
    return nonSecure << 18 | !isSecureDebugged << 17 | !isSecureDebugged << 16;
}

}

std::uint32_t V8DebugBackend::getDBGDSCRint() const
{
    if (features.isClassic)
        return getDBGDSCRext();
    // Beside the method of entry, these are the two channel flags in bits 30 and 29, and bits 15
    // and 12.
    constexpr std::uint32_t forUsers = 0x60009000 | methodOfEntry;
    return (monitorControl & forUsers) | securityFlags(core.nonSecure, isSecureInvasiveEnabled());
}

std::uint32_t V8DebugBackend::getDBGDSCRext() const
{
    constexpr std::uint32_t haltedOrRestarted = 3;
    const std::uint32_t ofVersion7 = features.isClassic ? debuggersStatus | (haltStatus & haltedOrRestarted) : 0;
    // On version 7.1 without invasive debug, bit 15 reads as zero, as areDebugExceptionsEnabled()
    // is false then. Under the OS lock the real bit shows, so that it can be saved.
    const bool hidesExceptions = features.isClassic && !isOfVersion70() && !authentication.invasive && !core.isHalted && !osLocked;
    return (hidesExceptions ? monitorControl & ~(1u << monitorDebug) : monitorControl) | ofVersion7 | securityFlags(core.nonSecure, isSecureInvasiveEnabled());
}

void V8DebugBackend::setOSDLR(std::uint64_t value)
{
    osDoubleLock = features.hasDoubleLock && value & 1;
    reportChanges();
}

void V8DebugBackend::setOSECCR(std::uint64_t value)
{
    // Without the lock, the write is ignored.
    if (osLocked)
        setEDECCR(value);
}

std::uint32_t V8DebugBackend::getOSLSR() const
{
    const bool isSavedInOrder = features.isClassic && !core.features.hasEL2;
    // A locked core reads as 0b1010, or as 0b0011 on version 7.0.
    return osLocked << 1 | (isSavedInOrder ? 1 : 8);
}

std::uint32_t V8DebugBackend::countBreakpoints() const { return core.features.breakpointCount; }
std::uint32_t V8DebugBackend::countWatchpoints() const { return core.features.watchpointCount; }

void V8DebugBackend::lock(bool isLocked)
{
    // Setting the lock again also starts the saving sequence afresh.
    if (isLocked)
        saver.restart();
    // The event needs a real change from locked to unlocked. An unlock while the core is halted
    // leaves none pending.
    if (std::exchange(osLocked, isLocked) && !isLocked && *caughtEvents & OsUnlock && !core.isHalted) {
        pendingEvents |= OsUnlock;
        core.debugRequestsChanged();
    }
    reportChanges();
}

void V8DebugBackend::setClaimTags(std::uint64_t tags)
{
    claimTags |= tags & 0xFF;
    reportChanges();
}

void V8DebugBackend::clearClaimTags(std::uint64_t tags)
{
    claimTags &= ~tags;
    reportChanges();
}

// The address of the ROM table, which lists the debug units.
std::uint64_t V8DebugBackend::getMDRAR() const
{
    constexpr std::uint64_t isValid = 3;
    // The two low bits only count together: 0x80000003 is returned as it is, but 0x80000001 as
    // 0x80000000.
    return (romAddress & ~std::uint64_t{0xFFF}) | ((romAddress & isValid) == isValid ? isValid : 0);
}

void V8DebugBackend::setRomAddress(std::uint64_t address)
{
    // getMDRAR() keeps giving the old address until clearRegisters() runs, at a power-on or debug
    // reset.
    nextRomAddress = address;
}

// --- The channel

void V8DebugBackend::transfer(LateWrite::Effect effect)
{
    // While the core is halted, the flags of the channel change at once.
    takeEffect(features.delaysPoints && !core.isHalted, {effect});
}

void V8DebugBackend::setReceived(std::uint64_t value)
{
    received = static_cast<std::uint32_t>(value);
    reportChanges();
}

void V8DebugBackend::setSent(std::uint64_t value)
{
    sent = static_cast<std::uint32_t>(value);
    reportChanges();
}

std::uint32_t V8DebugBackend::readDTRRX()
{
    // This only affects the flag that a word has arrived. The word itself stays, and reading it
    // again gives the same value.
    transfer(LateWrite::Receipt);
    return received;
}

void V8DebugBackend::writeDTRTX(std::uint64_t value)
{
    // The word is stored before the flag is set, so the flag never announces an old word.
    setSent(value);
    transfer(LateWrite::Transmission);
}

std::uint64_t V8DebugBackend::readDBGDTR()
{
    // The halves are swapped against writeDBGDTR(): after writing 0x1111111122222222, received is
    // 0x11111111 and sent is 0x22222222, and a read gives 0x2222222211111111.
    return std::uint64_t{sent} << 32 | readDTRRX();
}

void V8DebugBackend::writeDBGDTR(std::uint64_t value)
{
    // The upper half replaces the received word without marking it as full; only the transmit flag
    // is set.
    setReceived(value >> 32);
    writeDTRTX(value);
}
