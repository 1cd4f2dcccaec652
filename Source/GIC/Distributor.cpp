/*
 * Decides which core handles an interrupt that the cores share. A changed input line, a message,
 * another chip or a core's answer updates the interrupt's state and then goes through
 * offerInterrupt, which picks a core or a chip, renews the offer or takes it back. The interrupt's
 * Destination remembers who holds it: a core in offeredTo, or another chip in chip, with isTaken
 * set once it is active there. Cores answer through activated, released and deactivated. Messages,
 * orders for guests and SGIs bypass this path and go straight to the redistributors. Cores have to
 * be added before setTurns looks them up.
 */
#include "GIC/Distributor.h"

#include "GIC/ErrorRecords.h"
#include "GIC/MessageOrder.h"

#include <algorithm>
#include <array>
#include <bit>
#include <utility>

namespace GICv3 {

// Both sets of shared interrupts get a callback into offerInterrupt that captures this, so the
// distributor has to stay at its address. resetControl reads the configuration member, which
// therefore has to be initialised before control.
Distributor::Distributor(const Configuration &configuration, ControllerTables &memory)
    : configuration(configuration)
    , memory(memory)
    , interrupts(firstShared, configuration.sharedInterrupts, configuration.implementedPriority(), [this](std::uint32_t id) { offerInterrupt(id); })
    , extendedInterrupts(firstExtendedShared, configuration.extendedSharedInterrupts, configuration.implementedPriority(), [this](std::uint32_t id) { offerInterrupt(id); })
    , destinations(configuration.sharedInterrupts + configuration.extendedSharedInterrupts)
    , control(resetControl())
    , identification(configuration.distributorId, 0x492, configuration.architecture())
    , monitor("GICD", configuration.hasStatus)
    , frame(*this, registerRows(), &monitor)
{
    // link stays null on a single chip, so code that deals with other chips tests it first.
    if (configuration.hasOtherChips)
        link = std::make_unique<ChipLink>(*this, memory, configuration);
    // The ranges include both ends and may name interrupts that aren't there, which contains
    // skips. The bound at firstMessage also ends the loop if high is the largest 32-bit number,
    // where id <= high could never fail.
    for (const auto &[low, high] : configuration.missing)
        for (std::uint32_t id = low; id <= high && id < firstMessage; ++id)
            if (contains(id))
                setOf(id)[id].isImplemented = false;
}

// The redistributor is held by a unique_ptr, so pointers to it in coresByAffinity, legacyCores and
// turns stay valid when the vector grows. If two cores have the same affinity, try_emplace keeps
// the first for lookups.
Redistributor &Distributor::addRedistributor(std::uint32_t affinity, std::uint32_t number)
{
    Redistributor &core = *redistributors.emplace_back(std::make_unique<Redistributor>(*this, affinity, number));
    coresByAffinity.try_emplace(affinity, &core);
    legacyCores.clear();
    // Bit i of a target mask means legacyCores[i], so the list must follow the core numbers
    // without gaps, in whatever order cores are added. With cores 0 and 2 it holds only core 0.
    // Once core 1 is added, it holds all three.
    for (std::uint32_t next = 0; next < configuration.legacyCores; ++next) {
        const auto numbered = std::ranges::find(redistributors, next, &Redistributor::getNumber);
        if (numbered == redistributors.end())
            break;
        legacyCores.push_back(numbered->get());
    }
    return core;
}

// Sets the order in which chooseCore passes interrupts around. Calls add to the list, and a core
// that is in it already keeps its place. Each affinity has to belong to a core that was added
// before.
void Distributor::setTurns(const std::vector<std::uint32_t> &affinities)
{
    for (const std::uint32_t affinity : affinities)
        if (Redistributor *const core = findCore(affinity); std::ranges::find(turns, core) == turns.end())
            turns.push_back(core);
}

std::uint32_t Distributor::resetControl() const
{
    // These bits follow from the configuration, so they are set from the start: one for a single
    // security state, both routing bits where routing is fixed.
    return (configuration.hasTwoSecurityStates ? 0 : +securityDisabled) | (configuration.isRoutingFixed ? routesSecure | routesNonSecure : 0);
}

void Distributor::reset()
{
    if (link)
        link->reset();
    control = resetControl();
    // Only this bit is cleared. The rest of accessControl outlives a reset.
    accessControl &= ~testAccess;
    interrupts.reset(configuration.sharedKinds.reset);
    extendedInterrupts.reset(configuration.sharedKinds.reset);
    // Runs after the interrupts' own reset, because withdrawInterrupt looks at isActive to decide
    // whether an interrupt stays with another chip.
    forEachShared([this](std::uint32_t id, const DistributorInterrupt &) {
        withdrawInterrupt(id);
        const auto routeIn = [id](const std::map<std::uint32_t, Route> &routes, const Route &otherwise) {
            const auto found = routes.find(id);
            return found == routes.end() ? otherwise : found->second;
        };
        // A fixed route wins over a reset route, and that over the default. The lambda returns a
        // copy, so the result of the inner call can serve as the fallback of the outer one.
        destinationOf(id).route = routeIn(configuration.fixedRoutes, routeIn(configuration.resetRoutes, configuration.defaultRoute));
    });
    tellOfReset();
    monitor.resetStatus();
    for (const auto &redistributor : redistributors)
        redistributor->reset();
}

// Does a full reset without trace events. The monitors of the distributor and of all its cores are
// silenced first, since reset reaches the cores too, and are switched on again afterwards.
void Distributor::forget()
{
    const auto setSilent = [this](bool isSilent) {
        monitor.isSilent = isSilent;
        for (const auto &core : redistributors)
            core->getMonitor().isSilent = isSilent;
    };
    setSilent(true);
    reset();
    setSilent(false);
}

void Distributor::setLocked(bool locked)
{
    // Setting the same state again does nothing, so events report real changes only.
    if (std::exchange(isLocked, locked) == locked)
        return;
    monitor.fire(UnitEvent::LockChanged, locked);
    // This only tells of the lock. The interrupts below are locked all the same.
    if (locked && !configuration.isVersion2)
        monitor.fire(UnitEvent::LockUnsupported);
    // Locks the first shared interrupts, up to lockableInterrupts or the first number that isn't
    // there. With a value of 4 these are firstShared to firstShared + 3.
    for (std::uint32_t id = firstShared; id < firstShared + configuration.lockableInterrupts && interrupts.contains(id); ++id)
        interrupts[id].isLocked = locked;
}

bool Distributor::report(SoftwareError error, std::optional<std::uint64_t> information) const
{
    if (errorRecords)
        errorRecords->report(error, information);
    // Tells whether error records exist at all, not what became of this error.
    return errorRecords != nullptr;
}

void Distributor::reportRefusal(std::uint32_t offset, unsigned bytes, bool isWrite) const
{
    if (errorRecords)
        errorRecords->reportRefusal(offset, bytes, isWrite);
}

void Distributor::reportCommand(bool hasOwnCode, std::uint32_t error) const
{
    if (errorRecords)
        errorRecords->reportCommand(hasOwnCode, error);
}

// --- Where interrupts go

GroupFlags Distributor::enabledGroups() const
{
    // The flags are filled by position, so their order has to fit the Group values that callers
    // index them with.
    return {(control & EnableGroup0) != 0, (control & EnableGroup1Secure) != 0, (control & EnableGroup1NonSecure) != 0};
}

// Brings the offer in line with the interrupt's present state, so it can be called after any
// change and as often as needed. An interrupt that is no longer wanted is withdrawn. One that is
// wanted keeps its core, or gets a new destination if it has none.
void Distributor::offerInterrupt(std::uint32_t id, ChipLink::Reason reason)
{
    DistributorInterrupt &interrupt = setOf(id)[id];
    const Group group = interrupt.group(hasSecureGroup1());
    const Interrupt offered{id, group, interrupt.priorityIn(group)};
    const bool isWanted = interrupt.isReady() && enabledGroups()[group];
    Destination &destination = destinationOf(id);
    // With another chip, an interrupt that was taken is left alone while it is active. One that
    // wasn't taken is left alone while number, group and priority equal what was given. If its
    // priority changes from 0xA0 to 0x80, the comparison fails, and it is taken back and given
    // anew below.
    if (destination.chip != ChipLink::nobody && (destination.isTaken ? interrupt.isActive : isWanted && offered == destination.given))
        return;
    if (!isWanted) {
        if (interrupt.isReady())
            monitor.fire(UnitEvent::GroupIsOff, id, group == Group::NonSecureOne, group != Group::Zero);
        // Without a last taker, chooseCore starts again with the first core that takes part.
        if (destination.offeredTo && interrupt.isActive) // no core has acknowledged it: software has made it active by a register
            destination.lastTaker = nullptr;
        return withdrawInterrupt(id, reason);
    }
    // Both group bits are set. This is only traced, and the interrupt is still offered in the
    // group that was worked out above.
    if (interrupt.isGroup1 && interrupt.isSecureGroup1)
        monitor.fire(UnitEvent::ReservedGroup, id);
    // If the interrupt was taken there, it is no longer active, or the check at the top would have
    // returned. So this always clears the chip.
    if (destination.chip != ChipLink::nobody)
        withdrawInterrupt(id);
    // A core that has the offer keeps it, and the renewed offer at the end only updates it.
    // Whoever changes the route therefore has to withdraw the interrupt first, as receiveInterrupt
    // does.
    if (!destination.offeredTo)
        chooseCore(interrupt, destination);
    // Only an interrupt for one particular core that wasn't found here can go to another chip.
    // belongsHere keeps an interrupt that came from another chip from being passed on again.
    const bool isElsewhere = link && !destination.offeredTo && isRouted(interrupt.isGroup1) && !destination.route.toAny && link->belongsHere(id);
    if (const std::uint8_t chip = isElsewhere ? link->chipOf(destination.route.affinity) : +ChipLink::nobody; chip != ChipLink::nobody) {
        destination.chip = chip;
        // Kept for the comparison at the top, which spares the other chip repeated offers.
        destination.given = offered;
        monitor.fire(UnitEvent::InterruptLeaves, link->getNumber(), chip, id, true, interrupt.isGroup1, interrupt.line);
        link->give(chip, offered, destination.route.affinity, !interrupt.line);
    } else if (!destination.offeredTo) {
        const bool isLegacy = !isRouted(interrupt.isGroup1);
        // A legacy interrupt that has targets but got no core isn't reported, since chooseCore has
        // asked its candidates to wake. An affinity route counts as missing only if it names a
        // single core. A route to any core leads to the other report.
        if (isLegacy ? !configuration.hasFixedTargets && !interrupt.targets : !destination.route.toAny) {
            monitor.fire(UnitEvent::NoDestination, id);
            // The event takes the affinity level by level, highest first: 0x01020304 becomes 1, 2,
            // 3, 4.
            if (const std::uint32_t to = destination.route.affinity; !isLegacy)
                closestTo(to).getMonitor().fire(UnitEvent::SPIToAbsentCore, id, to >> 24, to >> 16 & 0xFF, to >> 8 & 0xFF, to & 0xFF);
            report(SoftwareError::NoDestination, id);
        } else if (!isLegacy) {
            report(SoftwareError::NobodyTakesPart, id);
        }
    }
    // Ask goes to a core that was picked in turn among several, Set to one that was the only
    // choice. isAsked stays as chooseCore left it when the same offer is renewed.
    if (destination.offeredTo)
        destination.offeredTo->offer(destination.isAsked ? Redistributor::Type::Ask : Redistributor::Type::Set, offered);
}

// Tells trace tools that a device or software has changed an interrupt that another chip has already.
void Distributor::tellOfAway(std::uint32_t id, bool on, bool isByLine)
{
    const std::uint8_t chip = destinationOf(id).chip;
    if (chip == ChipLink::nobody)
        return;
    const DistributorInterrupt &interrupt = setOf(id)[id];
    // link needs no test here, because offerInterrupt sets a chip only where link exists.
    monitor.fire(UnitEvent::InterruptLeaves, link->getNumber(), chip, id, on, interrupt.isGroup1, isByLine);
    if (on)
        monitor.fire(UnitEvent::InterruptIsAway, link->getNumber(), chip, id);
}

// Takes back an interrupt that was offered to a core or given to another chip. If a core of that chip has activated it, it stays there
// until its end.
void Distributor::withdrawInterrupt(std::uint32_t id, ChipLink::Reason reason)
{
    Destination &destination = destinationOf(id);
    // The offer is cleared before the core hears of it, so released ignores a late answer from
    // that core.
    if (Redistributor *const core = std::exchange(destination.offeredTo, nullptr))
        core->withdraw(id);
    if (destination.chip == ChipLink::nobody || (destination.isTaken && setOf(id)[id].isActive))
        return;
    destination.isTaken = false;
    // The chip is forgotten before it is told. A late message from it no longer matches in
    // takenThere or returned and is dropped.
    link->takeBack(std::exchange(destination.chip, ChipLink::nobody), id, reason);
}

// The redistributor with the closest affinity, which reports requests for a core that doesn't exist
Redistributor &Distributor::closestTo(std::uint32_t affinity) const
{
    // The exclusive or leaves the bits that differ, so a difference in a higher level outweighs
    // all lower ones. For 0x00010200, a core at 0x00010000 has distance 0x200 and one at
    // 0x00000200 has 0x10000, so the first is closer. The lowest level doesn't count, and among
    // equals the core added first wins. There has to be at least one core.
    return **std::ranges::min_element(redistributors, {}, [affinity](const auto &core) { return (core->getAffinity() ^ affinity) & ~0xFFu; });
}

Redistributor *Distributor::findCore(std::uint32_t affinity) const
{
    const auto core = coresByAffinity.find(affinity);
    return core == coresByAffinity.end() ? nullptr : core->second;
}

// Chooses the core that an interrupt is offered to. One that is routed to a single core goes there even if the core sleeps. Others go in
// turn to the cores that accept them.
void Distributor::chooseCore(const DistributorInterrupt &interrupt, Destination &destination)
{
    // Cleared first because the early returns below mean that no core is asked.
    destination.isAsked = false;
    const bool isLegacy = !isRouted(interrupt.isGroup1);
    if (!isLegacy && !destination.route.toAny) {
        // This may be null. offerInterrupt then looks for the core on other chips or reports it.
        destination.offeredTo = findCore(destination.route.affinity);
        return;
    }
    // With fixed targets every legacy interrupt goes to the first legacy core, whatever its own
    // mask says.
    const std::uint8_t targets = configuration.hasFixedTargets ? 1 : interrupt.targets;
    const Group group = interrupt.group(hasSecureGroup1());
    unsigned candidates = 0;
    bool areAllAsleep = true, isAnyActive = false;
    Redistributor *only = nullptr;
    const auto forEachCandidate = [&](auto visit) {
        if (isLegacy) {
            // Mask bits beyond the last legacy core are ignored.
            for (unsigned i = 0; i < legacyCores.size(); ++i)
                if (targets >> i & 1)
                    visit(*legacyCores[i]);
        } else {
            for (Redistributor *const core : turns)
                visit(*core);
        }
    };
    // The first pass only gathers facts about all candidates, because whether one core may take
    // part depends on the state of the others.
    forEachCandidate([&](Redistributor &core) {
        ++candidates;
        only = &core;
        areAllAsleep &= core.isAsleep();
        isAnyActive |= core.isActive();
    });
    const auto wakeAll = [&] { forEachCandidate([](Redistributor &core) { core.wake(); }); };
    // Nobody gets the interrupt yet. It stays pending, and coreChanged can offer it again when a
    // core is awake.
    if (isLegacy && areAllAsleep)
        return wakeAll();
    // A single candidate gets the interrupt without the checks below, even if it sleeps, and isn't
    // asked.
    if (candidates == 1) {
        destination.offeredTo = only;
        return;
    }
    // If all cores sleep and software allows it, a sleeping core may be chosen, and the checks for
    // sleep, activity and enabled groups are waived.
    const bool mayWake = areAllAsleep && configuration.hasGroupSelection && control & wakesForAny;
    Redistributor *first = nullptr, *next = nullptr;
    bool isBehindLast = false;
    forEachCandidate([&](Redistributor &core) {
        // A core must not decline the group or belong to a prohibited class. Unless one may be
        // woken, it also has to be awake with the group enabled, and idle cores are passed over as
        // soon as any candidate is active.
        const bool takesPart = !core.declines(group, isRouted(interrupt.isGroup1)) && !(interrupt.prohibitedClasses >> core.getClass() & 1)
            && (mayWake || (!core.isAsleep() && (core.isActive() || !isAnyActive) && core.groupsOfCPU()[group]));
        if (!takesPart)
            return;
        first = first ? first : &core;
        // With turns A, B, C, D and B as the last taker, first becomes A and next becomes C. If
        // neither C nor D takes part, A gets the interrupt. The mark is set after this line, so B
        // isn't its own successor, but it gets the interrupt again if it is the only one. If B
        // itself doesn't take part, the search starts over at the first core.
        next = isBehindLast && !next ? &core : next;
        isBehindLast |= &core == destination.lastTaker;
    });
    destination.offeredTo = next ? next : first;
    destination.isAsked = true;
    // Some candidates may be awake without taking part, so the others are woken to find a taker
    // later.
    if (isLegacy && !destination.offeredTo)
        wakeAll();
}

void Distributor::coreChanged()
{
    forEachShared([this](std::uint32_t id, const DistributorInterrupt &interrupt) {
        // Looks only at pending interrupts that neither a core nor a chip holds. Whether one is
        // enabled and its group is on is left to offerInterrupt.
        if (const Destination &destination = destinationOf(id); interrupt.isPending() && !destination.offeredTo && destination.chip == ChipLink::nobody)
            offerInterrupt(id);
    });
}

void Distributor::activated(std::uint32_t id, const Redistributor &core)
{
    if (!contains(id))
        return;
    setOf(id)[id].isActive = true;
    // Only the latch is cleared. If something else keeps the interrupt pending, its pending bit
    // hasn't changed and no update is told for it below.
    setOf(id)[id].isLatched = false;
    tellOfUpdate(InterruptField::SetActive, id);
    if (!setOf(id)[id].isPending())
        tellOfUpdate(InterruptField::SetPending, id);
    // The offer is used up by the activation, so the next one chooses a core afresh.
    Redistributor *const last = std::exchange(destinationOf(id).offeredTo, nullptr);
    if (last && last != &core)
        last->withdraw(id); // software has just rerouted the interrupt to that core
    destinationOf(id).lastTaker = &core;
    // The interrupt was received from another chip, which has to learn that a core has taken it.
    if (link && !link->belongsHere(id))
        link->taken(id);
}

void Distributor::released(std::uint32_t id, const Redistributor &core)
{
    // Ignores a core that no longer has the offer, for example because the interrupt was withdrawn
    // meanwhile.
    if (!contains(id) || destinationOf(id).offeredTo != &core)
        return;
    destinationOf(id).offeredTo = nullptr;
    // Counts the core as last taker although it gave the interrupt back, so that the search goes
    // on behind it. With turns A, B, C and A giving up, B is considered next.
    destinationOf(id).lastTaker = &core;
    offerInterrupt(id);
}

void Distributor::deactivated(std::uint32_t id, GroupFlags allowed, bool isOfCore)
{
    if (!contains(id))
        return;
    // Only reported. The steps below still run.
    if (!setOf(id)[id].isActive)
        report(SoftwareError::EndOfInactive);
    // If the caller may not end this group, the interrupt stays active.
    if (!allowed[setOf(id)[id].group(hasSecureGroup1())])
        return;
    if (link && !link->belongsHere(id)) {
        setOf(id)[id].isActive = false;
        // The copy on this chip is dropped, along with any new offer. The link is told whether it
        // had been latched again in the meantime.
        return link->ended(id, dropInterrupt(id));
    }
    setOf(id)[id].isActive = false;
    tellOfUpdate(InterruptField::SetActive, id);
    // Both fields are cleared so that offerInterrupt below treats the interrupt as free and can
    // send it to the same chip again.
    if (std::exchange(destinationOf(id).isTaken, false))
        link->endThere(std::exchange(destinationOf(id).chip, ChipLink::nobody), id);
    else if (const std::uint8_t target = link && !destinationOf(id).route.toAny ? link->chipOf(destinationOf(id).route.affinity) : +ChipLink::nobody; target != ChipLink::nobody)
        monitor.fire(UnitEvent::EndOfUngiven, id, isOfCore, link->getNumber(), target);
    // An interrupt that is still pending, or has become so while it was active, is offered again.
    offerInterrupt(id);
}

// Takes the number of an input, which the link turns into an interrupt number when several chips
// are online. The chip that owns the interrupt handles the change.
void Distributor::setSharedInput(std::uint32_t id, bool level)
{
    if (link && link->isOnline()) {
        const std::optional<std::uint32_t> own = link->interruptOfInput(id);
        if (!own)
            return;
        // The first false tells the link that a line has changed. setByMessage passes true there.
        if (!link->belongsHere(*own))
            return link->forwardInput(*own, level, false, false);
        id = *own;
    } else if (link) {
        // The number is then used unchanged, as on a single chip.
        report(SoftwareError::ChipIsOffline, link->getNumber());
    }
    if (contains(id))
        setOwnInput(id, level);
    else
        setAbsentInput(id, level);
}

// A platform may connect inputs of interrupts that don't exist. They are only reported.
void Distributor::setAbsentInput(std::uint32_t id, bool level)
{
    // The set holds the absent inputs that are high. A level that was seen already changes
    // nothing, and neither does a low level before the first high one.
    if (!(level ? absentInputs.insert(id).second : absentInputs.erase(id) != 0))
        return;
    monitor.fire(UnitEvent::SharedInputChanged, id, level);
    // One warning is given for all absent inputs together. It can speak of a raised interrupt,
    // because the first change to get here is always a rise.
    if (!std::exchange(isAbsentInputReported, true))
        warn(("Interrupt " + std::to_string(id) + " is raised, but the controller is set to have only "
              + (id < endOfShared ? std::to_string(configuration.sharedInterrupts) : std::to_string(configuration.extendedSharedInterrupts) + " extended") + " SPIs").c_str());
    // A number in the valid range isn't an error of the sender, even if this controller lacks the
    // interrupt.
    if (configuration.isSharedNumber(id))
        return;
    report(SoftwareError::WrongSharedInterrupt, id);
    monitor.fire(UnitEvent::WrongSharedInterrupt, id, false, "SPI signal");
}

void Distributor::setOwnInput(std::uint32_t id, bool level)
{
    if (!contains(id))
        return;
    DistributorInterrupt &interrupt = setOf(id)[id];
    if (interrupt.line != level)
        monitor.fire(UnitEvent::SharedInputChanged, id, level);
    // Both are read before setLine changes them. The line can change without changing the pending
    // state, so the two are told separately.
    const bool wasPending = interrupt.isPending(), isNew = interrupt.line != level;
    interrupt.setLine(level);
    if (isNew)
        tellOfAway(id, level, true);
    if (interrupt.isPending() != wasPending)
        tellOfUpdate(InterruptField::SetPending, id);
    offerInterrupt(id, ChipLink::Reason::Line);
}

// --- Several chips

void Distributor::receiveInterrupt(const Interrupt &received, std::uint32_t affinity)
{
    const auto &[id, group, priority] = received;
    if (!contains(id))
        return;
    DistributorInterrupt &interrupt = setOf(id)[id];
    // This chip only keeps a copy of the interrupt, so its registers' state is overwritten with
    // what the owner sent.
    interrupt.isImplemented = interrupt.isEnabled = interrupt.isLatched = true;
    interrupt.isActive = false;
    interrupt.priority = priority.value;
    interrupt.isNonMaskable = priority.isNonMaskable;
    interrupt.isGroup1 = group == Group::NonSecureOne;
    interrupt.isSecureGroup1 = group == Group::SecureOne;
    // No line here belongs to the copy. As an edge it is pending by its latch alone, which
    // activation clears.
    interrupt.setEdgeTriggered(true);
    // Has to come before the new route, because a core that still had the offer would otherwise
    // keep it.
    withdrawInterrupt(id);
    destinationOf(id).route = {affinity, false};
    offerInterrupt(id);
}

bool Distributor::dropInterrupt(std::uint32_t id)
{
    if (!contains(id))
        return false;
    withdrawInterrupt(id);
    setOf(id)[id].isActive = false;
    // Tells whether the interrupt was still pending by its latch, which deactivated passes to the
    // owner.
    return std::exchange(setOf(id)[id].isLatched, false);
}

void Distributor::takenThere(std::uint32_t id, std::uint8_t chip)
{
    // The chip no longer matches if the interrupt was taken back before this answer came.
    if (!contains(id) || destinationOf(id).chip != chip)
        return;
    DistributorInterrupt &interrupt = setOf(id)[id];
    // The owner mirrors the state of the other chip, as activated does for a core of its own.
    // isTaken then keeps the interrupt there until its end.
    interrupt.isActive = destinationOf(id).isTaken = true;
    interrupt.isLatched = false;
}

// An interrupt comes back from another chip, unless it was withdrawn from there before.
void Distributor::returned(std::uint32_t id, std::uint8_t chip)
{
    if (!contains(id) || destinationOf(id).chip != chip)
        return;
    // Without this, offerInterrupt would take the interrupt as still given and return. If it
    // wasn't taken, its latch is still set and it finds a new destination now.
    destinationOf(id).chip = ChipLink::nobody;
    if (std::exchange(destinationOf(id).isTaken, false))
        setOf(id)[id].isActive = false;
    offerInterrupt(id);
}

void Distributor::endInterrupt(std::uint32_t id)
{
    // All groups are allowed, so the group check in deactivated can't stop an end that comes from
    // another chip.
    deactivated(id, {true, true, true}, false);
}

// The message has the fields of a CPU interface's command in other places.
void Distributor::receiveRemoteSGI(std::uint64_t message)
{
    // Takes the bits from msb down to lsb: field(11, 8) of 0x500 is 5.
    const auto field = [message](unsigned msb, unsigned lsb) { return message >> lsb & ((1ull << (msb - lsb + 1)) - 1); };
    Command request(Command::GenerateSGI);
    request.set(5, 4, field(13, 12));
    request.set(6, field(4, 4) != 0);
    request.set(7, field(7, 7) != 0);
    request.set(15, 12, field(11, 8));
    request.set(47, 16, field(47, 16));
    request.set(59, 56, field(51, 48));
    // If the chip number is the highest affinity level, the message's targets are completed with
    // the number of this chip.
    if (configuration.chipLevel == 3) {
        request.set(8, true);
        request.set(55, 48, link->getNumber());
    }
    // Without a source, a request for all others reaches every core here, as the sender is on
    // another chip. This overload doesn't forward to the link, so the request doesn't travel on.
    sendSGI(nullptr, request);
}

std::uint32_t Distributor::numberOf(const Redistributor &core) const
{
    // With several chips the link turns the local number into one that other chips can use as
    // well. Orders name cores by that number.
    return link ? link->numberOf(core.getNumber()) : core.getNumber();
}

Redistributor *Distributor::coreOfNumber(std::uint32_t number) const
{
    const auto found = std::ranges::find_if(redistributors, [&](const auto &core) { return numberOf(*core) == number; });
    return found == redistributors.end() ? nullptr : found->get();
}

bool Distributor::takesMessages(std::uint32_t number) const
{
    const Redistributor *const core = coreOfNumber(number);
    return core && core->takesMessages();
}

LPITableHandler::Properties Distributor::propertiesOfMessage(std::uint32_t id) const
{
    // Any core that takes messages will do. Without one, the properties are the defaults.
    const auto core = std::ranges::find_if(redistributors, [](const auto &one) { return one->takesMessages(); });
    return core == redistributors.end() ? LPITableHandler::Properties{} : (*core)->propertiesInMemory(id);
}

bool Distributor::hasCore(std::uint32_t number) const
{
    return coreOfNumber(number) || (link && link->isElsewhere(number));
}

// --- Orders of translation services

void Distributor::carryOut(const MessageOrder &order)
{
    Redistributor *const core = coreOfNumber(order.core);
    // A core that isn't here may be on another chip. On a single chip the order is dropped.
    if (!core)
        return link ? link->send(order) : void();
    if (configuration.hasVirtualCoreTable)
        traceForGuest(order, core->getMonitor());
    ResidentProcessor &own = core->getGuests();
    // These orders concern a guest's SGIs and count on the guest's number alone, so its pending
    // table is looked up in what the core has mapped. Other orders bring the full guest with them.
    const bool isForSoftware = order.kind == MessageOrder::ConfigureGuest || ((order.kind == MessageOrder::SetForGuest || order.kind == MessageOrder::ClearForGuest) && order.id < firstPrivate);
    const ResidentProcessor::Guest guest = isForSoftware ? own.find(order.guest.number) : order.guest;
    // The guest isn't mapped here, so there is nothing to act on.
    if (isForSoftware && !guest.pendingTable)
        return;
    // Pending state is changed through the server for that table, while mapping orders below go to
    // the core's own guests.
    ResidentProcessor &server = core->serverOf(guest.pendingTable);
    switch (order.kind) {
    case MessageOrder::Set:
        return core->receiveMessage(order.id);
    case MessageOrder::Clear:
        return core->setMessage(order.id, false);
    case MessageOrder::Move:
        if (!core->takesMessages())
            return;
        // The other core may have cached older properties of these messages.
        if (order.newId != none && (!hasOwnCore(order.otherCore) || takesMessages(order.otherCore)))
            carryOut({MessageOrder::Reload, order.otherCore, order.newId ? order.newId : order.id});
        // An id of 0 stands for all messages of the core. The loop runs over a temporary list, so
        // clearing messages doesn't disturb it.
        for (const std::uint32_t id : order.id ? std::vector{order.id} : core->allMessages()) {
            if (!core->hasMessage(id))
                continue;
            core->setMessage(id, false);
            // A newId of 0 keeps the number, and none drops the message: it has been cleared here
            // and is set nowhere.
            const std::uint32_t newId = order.newId ? order.newId : id;
            if (newId != none && link && link->isElsewhere(order.otherCore))
                link->sendMoved(order.core, order.otherCore, newId);
            else if (newId != none)
                carryOut({MessageOrder::Set, order.otherCore, newId});
        }
        return;
    case MessageOrder::Reload:
        // An id of 0 reloads everything, as for guests below.
        return order.id ? core->messageChanged(order.id) : core->allMessagesChanged();
    case MessageOrder::SetForGuest:
        return server.setPending(guest, order.id, order.doorbell);
    case MessageOrder::ClearForGuest:
        return server.clearPending(guest, order.id);
    case MessageOrder::ReloadForGuest:
        return order.id ? server.propertiesChanged(guest, order.id) : server.allPropertiesChanged(guest);
    case MessageOrder::ConfigureGuest:
        return server.configure(guest, order.id, order.settings);
    case MessageOrder::MapGuest:
        if (order.isFirstOrLast && order.isEmpty && !own.promisesEmptyTables())
            core->getMonitor().fire(UnitEvent::GuestMappedToUsedMemory, order.guest.number);
        return own.map(order.guest.number, {order.properties, order.guest.pendingTable, order.address, order.idBits, order.doorbell, order.isFirstOrLast});
    case MessageOrder::UnmapGuest:
        // Other unmappings leave the guest in place.
        return order.isFirstOrLast ? own.unmap(order.guest.number) : void();
    case MessageOrder::ReloadDoorbell:
        return own.doorbellChanged(order.guest.number);
    case MessageOrder::MoveGuest:
        // The order goes to the guest's new core, with the old one in otherCore, which is why the
        // Move order below swaps the two. If the guest is already mapped just so, nothing is taken
        // over.
        if (own.isMappedAs(order.guest.number, order.address, order.doorbell, order.rings))
            return core->getMonitor().fire(UnitEvent::GuestMovedNowhere, order.guest.number, order.oldAddress, order.address, order.rings, order.doorbell);
        // A doorbell that is pending at the old core moves to the new one, or is dropped if the command says so.
        if (const std::uint32_t old = own.take(order.guest.number, order.address, order.doorbell, order.rings); old != none)
            carryOut({MessageOrder::Move, order.otherCore, old, order.core, order.rings ? order.doorbell : +none});
        return;
    }
}

void Distributor::traceForGuest(const MessageOrder &order, const UnitMonitor &core) const
{
    using enum UnitEvent;
    const auto &[isEnabled, isGroup1, isNonMaskable, priority] = order.settings;
    switch (order.kind) {
    case MessageOrder::MapGuest:
    case MessageOrder::UnmapGuest:
        return core.fire(GuestMapped, order.guest.number, order.properties, order.guest.pendingTable, order.doorbell, order.kind == MessageOrder::MapGuest, order.isEmpty, order.isFirstOrLast,
                         order.idBits);
    case MessageOrder::MoveGuest:
        return core.fire(GuestMoved, order.guest.number, order.oldAddress, order.address, order.rings, order.doorbell);
    case MessageOrder::ConfigureGuest:
        if (configuration.hasNonMaskable)
            return core.fire(GuestSGIConfiguredWithNMI, order.guest.number, order.id, isEnabled, isGroup1, priority, isNonMaskable);
        return core.fire(GuestSGIConfigured, order.guest.number, order.id, isEnabled, isGroup1, priority);
    case MessageOrder::SetForGuest:
    case MessageOrder::ClearForGuest:
        // Numbers below firstPrivate are SGIs. Other interrupts for a guest leave no event here.
        return order.id < firstPrivate ? core.fire(GuestSGIReceived, order.kind == MessageOrder::SetForGuest, order.guest.number, order.id) : void();
    default:
        return;
    }
}

Redistributor *Distributor::hostOf(std::uint64_t pendingTable) const
{
    const auto host = guestHosts.find(pendingTable);
    return host == guestHosts.end() ? nullptr : host->second;
}

void Distributor::setHost(std::uint64_t pendingTable, Redistributor *host)
{
    // A null host removes the entry, so the map holds no null pointers and hostOf returns null
    // only for a table without a host.
    if (host)
        guestHosts[pendingTable] = host;
    else
        guestHosts.erase(pendingTable);
}

void Distributor::setByMessage(std::uint32_t id, bool on, bool isNonSecure, const char *reg)
{
    // The number is checked before the owner is sought, so a wrong one is reported on the chip
    // where it was written.
    if (!configuration.isSharedNumber(id)) {
        report(SoftwareError::WrongSharedInterrupt, id);
        return monitor.fire(UnitEvent::WrongSharedInterrupt, id, false, reg);
    }
    if (link && !link->belongsHere(id))
        return link->forwardInput(id, on, true, isNonSecure);
    if (!contains(id))
        return;
    DistributorInterrupt &interrupt = setOf(id)[id];
    // Non-secure software needs level 1 to set an interrupt outside its group and level 2 to clear
    // it. With nonSecureAccess at 1, a set goes through, and a clear ends here with an event.
    if (isNonSecure && !interrupt.isGroup1 && interrupt.nonSecureAccess < (on ? 1 : 2))
        return monitor.fire(UnitEvent::SecureInterruptKept, id, reg);
    if (interrupt.isPending() == on)
        monitor.fire(UnitEvent::PendingUnchanged, id, on, reg);
    // An edge is latched. A level is held in a field apart from the line, so that neither
    // overwrites the other.
    const bool wasPending = interrupt.isPending();
    (interrupt.isEdgeTriggered ? interrupt.isLatched : interrupt.isHeldByMessage) = on;
    tellOfAway(id, on, false);
    if (interrupt.isPending() != wasPending)
        tellOfUpdate(InterruptField::SetPending, id);
    offerInterrupt(id, ChipLink::Reason::Message);
}

void Distributor::setBySecureMessage(std::uint32_t id, bool on)
{
    const char *const reg = on ? "GICD_SETSPI_SR" : "GICD_CLRSPI_SR";
    // With a single security state these registers do nothing but leave an event.
    if (hasSecurity())
        setByMessage(id, on, false, reg);
    else
        monitor.fire(UnitEvent::SecureMessageWithoutSecurity, id, reg);
}

// --- Interrupts that software sends

void Distributor::sendSGI(const Redistributor &source, const Command &request)
{
    // Serves the cores of this chip first. The link then passes the request to the other chips.
    sendSGI(&source, request);
    if (link && link->isOnline())
        link->sendSGI(request.word(), request.get(7));
}

void Distributor::sendSGI(const Redistributor *source, const Command &request)
{
    const bool toAllOthers = request.get(7);
    // The 16 bits of the list start at firstTarget. With a range selector of 2, they stand for
    // cores 32 to 47.
    const std::uint32_t targets = request.get(31, 16), firstTarget = configuration.hasRangeSelector ? request.get(59, 56) * 16 : 0;
    const std::uint32_t cluster = request.get(39, 32) << 8 | request.get(47, 40) << 16 | (configuration.hasAffinity3 ? request.get(55, 48) << 24 : 0);
    // A list for another chip leaves missing at 0, so its cores aren't reported as absent here.
    const bool hasList = !toAllOthers && !(link && link->chipOf(cluster) != ChipLink::nobody); // a list of cores on this chip
    std::uint32_t missing = hasList ? targets : 0;
    for (const auto &core : redistributors) {
        // The subtraction is unsigned. For core 5 and a first target of 16 it wraps to 0xFFFFFFF5,
        // which the test for target < 16 rejects before the shift.
        const std::uint32_t affinity = core->getAffinity(), target = (affinity & 0xFF) - firstTarget;
        const bool isTarget = toAllOthers ? core.get() != source : (affinity & ~0xFFu) == cluster && target < 16 && targets >> target & 1;
        missing &= ~(isTarget && !toAllOthers ? 1u << target : 0);
        if (isTarget)
            core->receiveSGI(request.get(15, 12), request.get(5, 4), request.get(6));
    }
    // No core of the list was found, which includes an empty list. Requests from other chips have
    // no source and aren't reported.
    if (hasList && missing == targets && source)
        report(SoftwareError::SGIWithoutTarget, source->getAffinity());
    tellOfAbsent(cluster, missing, request);
}

// Tells trace tools of cores that software has sent an interrupt to, but that don't exist. The report comes from the closest
// redistributor, or from the distributor if none shares the highest affinity level.
void Distributor::tellOfAbsent(std::uint32_t cluster, std::uint32_t missing, const Command &request) const
{
    Redistributor &closest = closestTo(cluster);
    // 0 means that the cluster exists here and only single cores are absent.
    const std::uint32_t distance = (closest.getAffinity() ^ cluster) & ~0xFFu;
    const std::uint32_t targets = request.get(31, 16), id = request.get(15, 12);
    const auto level = [cluster](unsigned number) { return cluster >> 8 * number & 0xFF; };
    if (missing && distance >> 24)
        return monitor.fire(UnitEvent::SGIWithoutCore, level(3), level(2), level(1), targets, id);
    // If the cluster is absent, one event covers the whole list. Otherwise each absent core gets
    // its own, as left &= left - 1 removes one bit per round: 0b0101 gives two events.
    for (std::uint32_t left = distance ? missing != 0 : missing; left; left &= left - 1)
        closest.getMonitor().fire(UnitEvent::SGIToAbsentCore, level(3), level(2), level(1), targets, request.get(59, 56), id);
}

// GICD_SGIR, by which software of version 2 sends interrupts
void Distributor::sendLegacySGI(std::uint32_t value, const qx::RegisterAccess &access)
{
    enum { Listed, AllOthers, Itself };
    const Redistributor *const source = requesterOf(access);
    // 0 if the requester is unknown or isn't among the legacy cores. Such a core can't be named as
    // sender.
    const std::uint8_t sender = legacyBitOf(source);
    if (isRouted(access.security == nonSecure))
        return tellOfRouting(access, false, "GICD_SGIR");
    if (!sender)
        return monitor.fire(UnitEvent::CoreWithoutBit, "GICD_SGIR");
    const unsigned id = value & 15, filter = value >> 24 & 3;
    if (filter > Itself)
        return monitor.fire(UnitEvent::WrongSGIFilter, value, "GICD_SGIR");
    // Non-secure software always sends in group 1. Others choose by bit 15.
    const bool isNonSecure = access.security == nonSecure, forGroup1 = isNonSecure || value >> 15 & 1;
    // "All others" includes cores beyond the eight that software of version 2 can address.
    if (filter == AllOthers && control & routesNonSecure) {
        for (const auto &core : redistributors)
            if (core.get() != source)
                core->receiveLegacySGIForAll(id, sender, forGroup1);
        return;
    }
    // Bits for cores that don't exist are cut off. With four legacy cores, 0x00050003 sends
    // interrupt 3 to the cores 0 and 2.
    const std::uint32_t all = (1u << legacyCores.size()) - 1, targets = filter == Listed ? value >> 16 & all : filter == AllOthers ? all & ~sender : sender;
    if (!targets)
        return monitor.fire(UnitEvent::SGIWithoutTargets, value, "GICD_SGIR");
    bool isNew = false;
    for (std::uint32_t left = targets; left; left &= left - 1) {
        const unsigned target = std::countr_zero(left);
        Redistributor &core = *legacyCores[target];
        // Read before the interrupt is sent, since afterwards it couldn't be told from one that
        // was pending already.
        const bool wasPending = core.readPrivateInterrupts(InterruptField::SetPending, 0, {}) >> id & 1;
        if (core.receiveLegacySGI(id, sender, forGroup1, isNonSecure))
            isNew |= !wasPending;
        else
            monitor.fire(UnitEvent::SGIForOtherGroup, value, id, std::countr_zero(sender), target, !forGroup1, "GICD_SGIR");
    }
    // The register is read only if a trace tool wants the event.
    if (isNew && monitor.isWanted(UnitEvent::RegisterUpdated))
        monitor.fire(UnitEvent::RegisterUpdated, readSent({}), "GICD_ISPENDR0");
}

std::uint8_t Distributor::legacyBitOf(const Redistributor *core) const
{
    const auto found = std::ranges::find(legacyCores, core);
    // The bit is the core's place in the list: the third core has 4.
    return found == legacyCores.end() ? 0 : static_cast<std::uint8_t>(1 << (found - legacyCores.begin()));
}

// CPU interfaces tell the number that their core has on the bus. A number that none has told is taken as an affinity.
Redistributor *Distributor::requesterOf(const qx::RegisterAccess &access)
{
    const std::uint32_t id = access.requester;
    const auto known = std::ranges::find_if(redistributors, [id](const auto &core) { return core->getMasterId() == id; });
    if (known != redistributors.end())
        return known->get();
    const auto field = [id](unsigned lsb, unsigned width) { return id >> lsb & ((1u << width) - 1); };
    // Bit 14 selects between two layouts. 0x4123 has it set and gives affinity 0x1203, while
    // 0x0405 gives 0x10101. The result is null if no core has that affinity.
    return findCore(field(14, 1) ? field(12, 2) << 16 | field(4, 8) << 8 | field(0, 4) : field(10, 5) << 16 | field(2, 8) << 8 | field(0, 2));
}

}
