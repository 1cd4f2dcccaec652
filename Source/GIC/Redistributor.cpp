#include "GIC/Redistributor.h"

#include "Core/Interrupts/Affinity.h"
#include "GIC/Distributor.h"
#include "GIC/ErrorRecords.h"

#include <algorithm>
#include <bit>
#include <numeric>
#include <utility>

namespace GICv3 {

namespace {

constexpr unsigned senderShift = 10; // the number of an interrupt that software of version 2 has sent holds the sender from this bit on
constexpr std::uint8_t nonMaskablePriority = 0xFF; // marks a non-maskable interrupt in messages to the CPU interface

}

Redistributor::Redistributor(Distributor &distributor, std::uint32_t affinity, std::uint32_t number)
    : distributor(distributor)
    , configuration(distributor.getConfiguration())
    , affinity(affinity)
    , number(number)
    , interrupts(0, firstShared, configuration.implementedPriority(), [this](std::uint32_t id) { interruptChanged(id); })
    , extendedInterrupts(firstExtendedPrivate, configuration.extendedPrivateInterrupts, configuration.implementedPriority(), [this](std::uint32_t id) { interruptChanged(id); })
    , messages(distributor.getMemory(), configuration, monitor)
    , waiting(*this, configuration.offersOneAtATime, monitor)
    , guests(*this, distributor.getMemory(), configuration)
    , identification(configuration.redistributorId, 0x493, configuration.architecture())
    , monitor("GICR", configuration.hasStatus)
    , frame(*this, registerRows(), &monitor)
{
    for (std::uint32_t id = firstPrivate; id < firstShared; ++id)
        interrupts[id].isImplemented = configuration.privateInterrupts >> (id - firstPrivate) & 1;
    messages.report = [this](SoftwareError error, std::uint32_t id) { this->distributor.report(error, (id & 0xFFFF) | this->distributor.numberOf(*this) << 16); };
    comms.sendTowardsTopLevel.addBehaviour<&Redistributor::receive>(this);
    comms.setAXIMasterID.addBehaviour<&Redistributor::setMasterId>(this);
    comms.getGICv3Settings.addBehaviour<&Redistributor::tellRouting>(this);
    activity.setValue.addBehaviour<&Redistributor::setActivity>(this);
    for (std::uint32_t input = 0; input < privateInputs; ++input)
        inputs[input].setValue.addOwnedBehaviour<&Redistributor::setInput>(this, firstPrivate + input);
    for (std::uint32_t input = 0; input < configuration.extendedPrivateInterrupts; ++input)
        extendedInputPorts[input].setValue.addOwnedBehaviour<&Redistributor::setInput>(this, firstExtendedPrivate + input);
}

template <class Visit>
void Redistributor::forEachPrivate(Visit visit)
{
    for (DistributorInterruptSet *const set : {&interrupts, &extendedInterrupts})
        for (std::uint32_t id = set->begin(); id != set->end(); ++id)
            visit(id);
}

void Redistributor::reset()
{
    partition = {};
    for (const std::uint32_t offered : offeredAs)
        waiting.remove(offered);
    forEachPrivate([this](std::uint32_t id) { waiting.remove(id); });
    waiting.removeMessages();
    std::iota(offeredAs.begin(), offeredAs.end(), 0);
    interrupts.reset(configuration.privateKinds.reset);
    interrupts.setKinds(0, configuration.softwareKinds.reset);
    extendedInterrupts.reset(configuration.privateKinds.reset);
    for (std::uint32_t id = 0; id < firstShared; ++id) {
        interrupts[id].isGroup1 = configuration.privateGroups.reset >> id & 1;
        interrupts[id].isEnabled = id < firstPrivate && configuration.alwaysEnablesSoftwareInterrupts && !configuration.isRoutingFixed;
    }
    guests.reset();
    messages.reset();
    const std::uint64_t properties = implementedProperties(configuration.propertiesReset);
    messages.setPropertiesTable(properties, attributesOf(properties));
    monitor.resetStatus();
    control = functions = 0;
    enabledByCPU = {};
    sleeps = wakeAsked = false;
    settingsSent = settingsNeeded = false;
    isPoweredDown = !configuration.startsAwake;
    power = configuration.startsAwake ? WakingUp : Asleep;
    waiting.quiesced();
    if (configuration.startsAwake)
        sendSettings();
    updateWakeRequest();
    tellOfReset();
}

// --- The link

void Redistributor::send(const Command &command)
{
    if (monitor.isSilent)
        return;
    if (comms.sendTowardsCPU.isUnconnected())
        monitor.fire(UnitEvent::DroppedUnconnected, 0);
    comms.send(command);
}

void Redistributor::receive(std::uint8_t length, const std::uint8_t *bytes)
{
    const auto command = Command::receive(false, length, bytes);
    if (!command) {
        const unsigned kind = length ? bytes[0] & 15 : 0;
        return monitor.fire(UnitEvent::WrongMessageOfCore, 0, kind, Command::shortestLength(false, kind), length, kq::TraceBytes{bytes, length});
    }
    if (power == Asleep) {
        monitor.fire(UnitEvent::HeardWhileAsleep);
        distributor.warn("CPU command arrived at redistributor when GICR_WAKER indicates that core is asleep, which is UNPREDICTABLE.");
    }
    switch (command->kind()) {
    case Command::Activate:
        handleActivate(*command);
        break;
    case Command::Release:
        command->get(4) ? guests.released(command->interruptId()) : waiting.released(command->interruptId());
        break;
    case Command::ClearAcknowledge:
        command->get(4) ? guests.cleared() : waiting.cleared();
        break;
    case Command::Deactivate:
        handleDeactivate(*command);
        break;
    case Command::GenerateSGI:
        handleGenerateSGI(*command);
        break;
    case Command::UpstreamWrite:
        handleUpstreamWrite(*command);
        break;
    case Command::QuiesceAcknowledge:
        if (power == FallingAsleep) {
            power = Asleep;
            waiting.quiesced();
            guests.quiesced();
            distributor.coreChanged();
        }
        break;
    case Command::DownstreamWriteAcknowledge:
        handleSettingsAcknowledge(*command);
        break;
    }
    updateWakeRequest();
}

void Redistributor::handleActivate(const Command &activate)
{
    if (activate.get(4)) {
        guests.activated(activate.interruptId());
        Command answer(Command::ActivateAcknowledge);
        answer.set(4, true);
        return send(answer);
    }
    const std::uint32_t id = activate.interruptId(), plain = plainId(id);
    if (hasSender(id) && !isLegacySGI(plain)) {
        monitor.fire(plain < firstPrivate ? UnitEvent::ActivateWithoutSender : UnitEvent::WrongActivate);
    } else if (contains(plain)) {
        DistributorInterrupt &interrupt = setOf(plain)[plain];
        interrupt.isActive = true;
        if (isLegacySGI(plain)) {
            interrupt.setSenders(interrupt.senders & ~(1u << (id >> senderShift)));
            if (offeredAs[plain] != id) // the same interrupt from another sender has to wait until this one ends
                waiting.remove(offeredAs[plain]);
        } else {
            interrupt.clearLatch();
        }
        tellOfUpdate(InterruptField::SetActive, plain);
        if (!interrupt.isPending())
            tellOfUpdate(InterruptField::SetPending, plain);
    } else if (id >= firstMessage) {
        messages.setPending(id, false); // messages have no active state
    } else if (configuration.isSharedNumber(id)) {
        distributor.activated(id, *this);
    } else {
        monitor.fire(UnitEvent::WrongActivate);
    }
    waiting.activated(id);
    send(Command(Command::ActivateAcknowledge));
}

void Redistributor::handleDeactivate(const Command &deactivate)
{
    const std::uint32_t id = plainId(deactivate.interruptId());
    const GroupFlags allowed{deactivate.get(8), deactivate.get(10), deactivate.get(9)};
    if (hasSender(deactivate.interruptId()) && !isLegacySGI(id)) {
        monitor.fire(id < firstPrivate ? UnitEvent::DeactivateWithoutSender : UnitEvent::WrongDeactivate);
    } else if ((id >= endOfShared && id <= none) || id >= firstMessage) {
        monitor.fire(UnitEvent::DeactivateOfSpecial);
    } else if (!contains(id)) {
        distributor.deactivated(id, allowed);
    } else if (allowed[setOf(id)[id].group(distributor.hasSecureGroup1())]) {
        setOf(id)[id].isActive = false;
        tellOfUpdate(InterruptField::SetActive, id);
        interruptChanged(id);
    }
    send(Command(Command::DeactivateAcknowledge));
}

void Redistributor::handleGenerateSGI(Command request)
{
    const bool isForAll = request.get(7), hasLevel3 = request.get(8);
    if (!isForAll && hasLevel3 && !configuration.hasAffinity3) {
        monitor.fire(UnitEvent::SGIWithLevel3);
    } else if (configuration.ignoresUnroutedSGIs && !distributor.isRouted(true) && !distributor.isRouted(false)) {
        monitor.fire(UnitEvent::SGIWithoutRouting);
    } else {
        if (isForAll && (hasLevel3 || request.get(47, 32)))
            monitor.fire(UnitEvent::SGIToAllAndSome);
        if (!isForAll && request.get(55, 48) && !configuration.hasAffinity3)
            monitor.fire(UnitEvent::Level3Ignored, request.get(55, 48));
        if (!isForAll && request.get(9) && request.get(59, 56) && !configuration.hasRangeSelector)
            monitor.fire(UnitEvent::RangeIgnored);
        if (!request.get(9) || !configuration.hasRangeSelector)
            request.set(59, 56, 0);
        distributor.sendSGI(*this, request);
    }
    send(Command(Command::GenerateSGIAcknowledge));
}

void Redistributor::handleUpstreamWrite(const Command &write)
{
    monitor.fire(UnitEvent::PacketFromCore, write.kind(), write.get(11, 4), 0, write.length(), kq::TraceBytes{write.data(), write.length()});
    if (write.get(11, 4) == Command::PhysicalInterfaceEnables) {
        // Software of version 2 doesn't know GICR_WAKER: a core that uses its CPU interface is awake.
        if (configuration.isVersion2 && power == Asleep)
            setProcessorSleep(false);
        enabledByCPU = {write.get(16), write.get(18), write.get(17)};
        waiting.returnAsked({!enabledByCPU.group0, !enabledByCPU.secureGroup1, !enabledByCPU.nonSecureGroup1});
        waiting.update();
        distributor.coreChanged();
    } else if (write.get(11, 4) == Command::VirtualInterfaceEnables) {
        guests.setEnables(write.get(16), write.get(17));
    } else if (write.get(11, 4) != Command::PriorityChanged) {
        monitor.fire(UnitEvent::UnknownWrite);
    }
    send(Command(Command::UpstreamWriteAcknowledge));
}

void Redistributor::handleSettingsAcknowledge(const Command &acknowledge)
{
    settingsSent = false;
    idLength = acknowledge.get(5, 4);
    virtualIdLength = acknowledge.get(7, 6);
    if (settingsNeeded)
        return sendSettings();
    if (power == WakingUp) {
        power = Awake;
        distributor.coreChanged();
    }
    waiting.update();
    guests.update();
}

void Redistributor::sendSettings()
{
    settingsNeeded = settingsSent;
    if (settingsSent)
        return;
    settingsSent = true;
    hadSecurity = distributor.hasSecurity();
    Command settings(Command::DownstreamWrite);
    settings.set(16, !hadSecurity);
    settings.set(17, configuration.hasRangeSelector);
    settings.set(21, 20, configuration.idBits > 16);
    settings.set(23, 22, configuration.idBits > 16);
    monitor.fire(UnitEvent::PacketToCore, settings.kind(), settings.get(11, 4), 0, settings.length(), kq::TraceBytes{settings.data(), settings.length()});
    send(settings);
}

// --- Guests

ResidentProcessor &Redistributor::serverOf(std::uint64_t pendingTable)
{
    Redistributor *const host = distributor.hostOf(pendingTable);
    return (host ? *host : *this).guests;
}

void Redistributor::guestChanged(std::uint64_t pendingTable, bool isHere)
{
    distributor.setHost(pendingTable, isHere ? this : nullptr);
}

void Redistributor::sendToGuest(const Interrupt &interrupt)
{
    Command set(Command::VirtualSet, interrupt.id, virtualIdLength);
    set.set(4, interrupt.group == Group::NonSecureOne);
    set.set(15, 8, interrupt.priority.isNonMaskable ? nonMaskablePriority : interrupt.priority.value);
    send(set);
}

void Redistributor::takeFromGuest(std::uint32_t id)
{
    send(Command(Command::VirtualClear, id, virtualIdLength));
}

// --- Offers

void Redistributor::sendSet(const Interrupt &interrupt)
{
    Command set(Command::Set, interrupt.id, idLength);
    set.set(4, interrupt.group == Group::NonSecureOne);
    set.set(5, interrupt.group == Group::SecureOne);
    set.set(15, 8, interrupt.priority.isNonMaskable ? nonMaskablePriority : interrupt.priority.value);
    send(set);
}

void Redistributor::sendClear(std::uint32_t id)
{
    send(Command(Command::Clear, id, idLength));
}

void Redistributor::returnToDistributor(std::uint32_t id)
{
    distributor.released(id, *this);
}

// --- Interrupts

GroupFlags Redistributor::enabledGroups() const
{
    const GroupFlags enabled = distributor.enabledGroups();
    return {enabled.group0 && enabledByCPU.group0, enabled.secureGroup1 && enabledByCPU.secureGroup1,
            enabled.nonSecureGroup1 && enabledByCPU.nonSecureGroup1};
}

void Redistributor::offer(Type type, const Interrupt &interrupt)
{
    waiting.add(type, interrupt);
}

bool Redistributor::isLegacySGI(std::uint32_t id) const
{
    return id < firstPrivate && !configuration.hasExtendedInterrupts() && !distributor.isRouted(interrupts[id].isGroup1);
}

bool Redistributor::isAlwaysEnabled(std::uint32_t id) const
{
    return id < firstPrivate && configuration.alwaysEnablesSoftwareInterrupts && !distributor.isRouted(interrupts[id].isGroup1);
}

bool Redistributor::hasSender(std::uint32_t id) const
{
    return id > none && id < firstMessage && !configuration.hasExtendedInterrupts();
}

std::uint32_t Redistributor::plainId(std::uint32_t id) const
{
    return hasSender(id) ? id & none : id;
}

void Redistributor::interruptChanged(std::uint32_t id)
{
    const DistributorInterrupt &interrupt = setOf(id)[id];
    std::uint32_t offered = id;
    if (id < firstPrivate) {
        if (isLegacySGI(id))
            offered |= interrupt.senders ? std::countr_zero(interrupt.senders) << senderShift : 0;
        if (offeredAs[id] != offered)
            waiting.remove(std::exchange(offeredAs[id], offered));
    }
    const Group group = interrupt.group(distributor.hasSecureGroup1());
    const bool isOn = distributor.enabledGroups()[group], isReady = interrupt.isPending() && (interrupt.isEnabled || isAlwaysEnabled(id)) && !interrupt.isActive;
    // This software-generated interrupt became pending while it was routed by affinity, so no sender is known. Software of version 2
    // couldn't end it.
    if (isReady && isLegacySGI(id) && !interrupt.senders) {
        monitor.fire(UnitEvent::PendingWithoutSender, id);
        return waiting.remove(offered);
    }
    if (isReady && !isOn)
        monitor.fire(UnitEvent::GroupIsOff, id, interrupt.isGroup1, group != Group::Zero);
    else if (isReady && interrupt.isGroup1 && interrupt.isSecureGroup1)
        monitor.fire(UnitEvent::ReservedGroup, id);
    if (interrupt.isImplemented && isReady && isOn)
        offer(Type::Set, {offered, group, interrupt.priorityIn(group)});
    else
        waiting.remove(offered);
}

void Redistributor::setInput(std::uint32_t id, kq::Signal::State level)
{
    if (setOf(id)[id].line != (level == kq::Signal::Set))
        monitor.fire(UnitEvent::PrivateInputChanged, id, level == kq::Signal::Set);
    const bool wasPending = setOf(id)[id].isPending();
    setOf(id)[id].setLine(level == kq::Signal::Set);
    if (setOf(id)[id].isPending() != wasPending) {
        if (!setOf(id)[id].isImplemented)
            monitor.fire(UnitEvent::PrivateAbsent, id);
        tellOfUpdate(InterruptField::SetPending, id);
    }
    interruptChanged(id);
}

// Tells trace tools a register's new value when the interrupt has changed without a write to that register.
void Redistributor::tellOfUpdate(InterruptField field, std::uint32_t id) const
{
    if (!monitor.isWanted(UnitEvent::RegisterUpdated))
        return;
    const std::uint32_t first = id & ~31u;
    const DistributorInterruptSet &set = id >= firstShared ? extendedInterrupts : interrupts;
    monitor.fire(UnitEvent::RegisterUpdated, set.read(field, first, {}), registerName(field, first));
}

std::string Redistributor::registerName(InterruptField field, std::uint32_t firstId)
{
    const std::string name = std::string("GICR_") + nameOf(field);
    if (field == InterruptField::NonSecureAccess)
        return name;
    const bool isExtended = firstId >= firstShared;
    return name + std::to_string((isExtended ? firstId - firstExtendedPrivate + firstShared : firstId) * bitsOf(field) / 32) + (isExtended ? "E" : "");
}

void Redistributor::withdraw(std::uint32_t id)
{
    if (power == Asleep && waiting.contains(id))
        monitor.fire(UnitEvent::DroppedAsleep, 0);
    waiting.remove(id);
}

// Tells trace tools the registers after a reset, by the names that they expect. Each register of interrupts is told twice: with the
// interrupts that are routed by affinity, then with the others.
void Redistributor::tellOfReset() const
{
    if (!monitor.isWanted(UnitEvent::RegisterUpdated))
        return;
    using enum InterruptField;
    monitor.fire(UnitEvent::RegisterUpdated, control, "GICR_CTLR");
    monitor.fire(UnitEvent::RegisterUpdated, readWaker(), "GICR_WAKER");
    const auto tell = [this](const std::string &name, InterruptField field, std::uint32_t firstId) {
        for (const bool areRouted : {true, false})
            monitor.fire(UnitEvent::RegisterUpdated, interrupts.read(field, firstId, {false, distributor.isRouted(true) == areRouted, distributor.isRouted(false) == areRouted}), "GICR_" + name);
    };
    for (const InterruptField field : {Group1, SecureGroup1, SetPending, Enable, SetActive})
        tell(std::string(nameOf(field)) + '0', field, 0);
    for (std::uint32_t word = 0; word < 8; ++word)
        tell("IPRIORITYR" + std::to_string(word), Priority, 4 * word);
    tell("NSACR0", NonSecureAccess, 0);
    tell("ICFR0", Kind, 0);
    tell("ICFR1", Kind, 16);
}

void Redistributor::setActivity(kq::Signal::State level)
{
    isCoreActive = !configuration.hasActivityInputs || level == kq::Signal::Set;
    distributor.coreChanged();
}

bool Redistributor::declines(Group group, bool isRouted) const
{
    constexpr unsigned groupBits[] = {24, 26, 25}; // bits of GICR_CTLR, in the order of Group
    return control >> groupBits[static_cast<unsigned>(group)] & 1 && (isRouted || !configuration.selectsRoutedOnly);
}

void Redistributor::settingsChanged()
{
    if (power != Asleep && hadSecurity != distributor.hasSecurity())
        sendSettings();
    forEachPrivate([this](std::uint32_t id) { interruptChanged(id); });
    updateMessages();
    waiting.update();
}

std::uint32_t Redistributor::readPrivateInterrupts(InterruptField field, std::uint32_t firstId, const InterruptView &view) const
{
    const DistributorInterruptSet &set = firstId < firstShared ? interrupts : extendedInterrupts;
    return set.read(field, firstId, view);
}

void Redistributor::writePrivateInterrupts(InterruptField field, std::uint32_t firstId, std::uint32_t value, const InterruptView &view, std::uint32_t bits)
{
    DistributorInterruptSet &set = setOf(firstId);
    std::uint32_t writable = ~0u;
    if (field == InterruptField::Group1 && firstId == 0)
        writable = configuration.privateGroups.writable;
    else if (field == InterruptField::Kind && firstId < firstShared)
        writable = firstId ? configuration.privateKinds.writable : configuration.softwareKinds.writable;
    set.write(field, firstId, (value & writable) | (set.read(field, firstId, view) & ~writable), view, bits);
}

// --- Interrupts that software sends

void Redistributor::receiveSGI(std::uint32_t id, unsigned reg, bool isNonSecure)
{
    using enum Command::SGIRegister;
    DistributorInterrupt &interrupt = interrupts[id];
    const bool hasSecurity = distributor.hasSecurity();
    const Group group = interrupt.group(hasSecurity);
    bool isAllowed;
    if (isNonSecure) {
        if (group == Group::NonSecureOne)
            isAllowed = reg == SGI1R;
        else if (group == Group::SecureOne)
            isAllowed = reg != SGI0R && interrupt.nonSecureAccess == 2;
        else
            isAllowed = !hasSecurity || interrupt.nonSecureAccess != 0;
    } else {
        isAllowed = reg == SGI0R ? group == Group::Zero
            : reg == SGI1R ? group == Group::SecureOne || (group == Group::Zero && !hasSecurity)
                           : group == Group::NonSecureOne;
        isAllowed |= reg == SGI1R && !hasSecurity && configuration.isSecureWithOneState;
    }
    if (!isAllowed || reg > ASGI1R || isLegacySGI(id))
        return monitor.fire(UnitEvent::SGIDropped, id, interrupt.isEnabled || isAlwaysEnabled(id), interrupt.isGroup1, interrupt.isGroup1 || interrupt.isSecureGroup1, reg, isNonSecure,
                            interrupt.nonSecureAccess, isLegacySGI(id));
    if (interrupt.isPending()) {
        constexpr const char *names[] = {"ICC_SGI0R_EL1", "ICC_SGI1R_EL1", "ICC_ASGI1R_EL1"}; // in the order of SGIRegister
        return monitor.fire(UnitEvent::PendingUnchanged, id, true, names[reg]);
    }
    interrupt.isLatched = true;
    tellOfUpdate(InterruptField::SetPending, id);
    interruptChanged(id);
}

bool Redistributor::receiveLegacySGI(std::uint32_t id, std::uint8_t sender, bool forGroup1, bool isNonSecure)
{
    DistributorInterrupt &interrupt = interrupts[id];
    if (interrupt.isGroup1 != forGroup1 && !(isNonSecure && interrupt.nonSecureAccess))
        return false;
    if (isLegacySGI(id))
        interrupt.setSenders(interrupt.senders | sender);
    else
        interrupt.isLatched = true;
    interruptChanged(id);
    return true;
}

// An interrupt for group 1 is checked as if Non-secure software had sent it, even though Secure software did.
void Redistributor::receiveLegacySGIForAll(std::uint32_t id, std::uint8_t sender, bool forGroup1)
{
    const DistributorInterrupt &interrupt = interrupts[id];
    if (!receiveLegacySGI(id, sender, forGroup1, forGroup1))
        monitor.fire(UnitEvent::LegacySGIDropped, id, interrupt.isEnabled || isAlwaysEnabled(id), interrupt.isGroup1,
                     interrupt.isGroup1 || interrupt.isSecureGroup1, forGroup1, interrupt.nonSecureAccess);
}

// --- Messages

void Redistributor::receiveMessage(std::uint32_t id)
{
    if (sleeps)
        monitor.fire(UnitEvent::RedistributorSleeps, "GICR_SETLPIR");
    else
        setMessage(id, true);
}

void Redistributor::setMessage(std::uint32_t id, bool pending)
{
    const char *const reg = pending ? "GICR_SETLPIR" : "GICR_CLRLPIR";
    if (refusesMessage(id, pending ? SoftwareError::SetWrongMessage : SoftwareError::ClearWrongMessage))
        return;
    if (!messages.isEnabled()) {
        monitor.fire(UnitEvent::MessageWhileOff, id, pending);
        return monitor.fire(UnitEvent::MessagesAreOff, false, reg);
    }
    if (!messages.isInRange(id))
        return monitor.fire(UnitEvent::WrongMessage, id, reg);
    messages.setPending(id, pending);
    offerMessage(id);
}

// Messages are Non-secure interrupts: with security, theirs is the lower half of all priorities.
LPITableHandler::Properties Redistributor::ranked(LPITableHandler::Properties properties) const
{
    const unsigned priority = distributor.hasSecurity() ? properties.priority >> 1 | 0x80 : properties.priority;
    return {properties.isEnabled, static_cast<std::uint8_t>(priority & configuration.implementedPriority())};
}

void Redistributor::offerMessage(std::uint32_t id)
{
    if (!messages.isPending(id) || !messages.isEnabled() || sleeps)
        return waiting.remove(id);
    if (const auto [isEnabled, priority] = ranked(messages.readProperties(id)); isEnabled)
        offer(Type::Set, {id, Group::NonSecureOne, {priority}});
    else
        waiting.remove(id);
}

bool Redistributor::refusesMessage(std::uint32_t id, SoftwareError error) const
{
    constexpr unsigned whileOff = 3; // added to the code of an error, gives that of the same error while messages are off
    if (messages.isEnabled() && id >= firstMessage)
        return false;
    const auto code = static_cast<unsigned>(error) + (messages.isEnabled() ? 0 : whileOff);
    return distributor.report(static_cast<SoftwareError>(code), (id & 0xFFFF) | accessInformation(0));
}

void Redistributor::messageChanged(std::uint32_t id, bool isTraced)
{
    if (!messages.isInRange(id))
        return monitor.fire(UnitEvent::WrongMessage, id, "GICR_INVLPIR");
    if (!sleeps) // otherwise the table of pending messages is for others to use
        messages.writeBack(id);
    messages.reloadProperties(id, isTraced);
    offerMessage(id);
}

void Redistributor::allMessagesChanged()
{
    messages.forgetAllProperties();
    // The loop has a copy of the list, since the CPU interface may activate messages as soon as they are offered.
    for (const std::uint32_t id : messages.allPending())
        offerMessage(id);
}

void Redistributor::updateMessages()
{
    const bool on = control & 1 && distributor.isRouted(true);
    if (on == messages.isEnabled())
        return;
    if (!on && !sleeps) // a sleeping redistributor has done so before, and others may use the table since then
        messages.writeBack();
    messages.setEnabled(on);
    if (on)
        allMessagesChanged();
    else
        waiting.removeMessages();
}

// --- Power

// GICR_WAKER: firmware puts the core to sleep first, then the redistributor, and wakes them in reverse order.
void Redistributor::writeWaker(std::uint32_t value)
{
    if (const bool sleeping = value & processorSleep; sleeping != isProcessorAsleep()) {
        if (power == FallingAsleep)
            distributor.report(SoftwareError::ChangeWhileFallingAsleep, distributor.numberOf(*this));
        if (const GroupFlags groups = groupsOfCPU(); groups.group0 || groups.secureGroup1 || groups.nonSecureGroup1)
            distributor.report(SoftwareError::SleepWithGroupsOn, distributor.numberOf(*this));
    }
    if (!sleeps)
        setProcessorSleep(value & processorSleep);
    else if (!(value & processorSleep))
        monitor.fire(UnitEvent::WakeIgnored);
    if (isProcessorAsleep())
        setSleep(value & sleepBit);
    else if (value & sleepBit) {
        monitor.fire(UnitEvent::SleepIgnored);
        distributor.report(SoftwareError::SleepBeforeProcessor, distributor.numberOf(*this));
    }
}

std::uint32_t Redistributor::accessInformation(std::uint32_t requester) const
{
    return (distributor.numberOf(*this) & 0x1FF) << 16 | (requester & 0x1FF);
}

void Redistributor::writePower(std::uint32_t value, const qx::RegisterAccess &access)
{
    const bool wantsDown = value & 1;
    if (wantsDown && power != Asleep)
        distributor.report(SoftwareError::PowerDownWhileAwake, accessInformation(access.requester));
    isPoweredDown = wantsDown && power == Asleep;
    if (!wantsDown)
        setSleep(false);
}

void Redistributor::noteAccess(std::uint32_t offset, const qx::RegisterAccess &access) const
{
    constexpr std::uint32_t wakerOffset = 0x14, powerOffset = 0x24;
    if (isPoweredDown && offset != wakerOffset && offset != powerOffset && !access.isDebugger)
        distributor.report(SoftwareError::AccessWhilePoweredDown, accessInformation(access.requester));
}

std::uint32_t Redistributor::readWaker() const
{
    return (sleeps ? sleepBit | quiescent : 0) | (isProcessorAsleep() ? processorSleep : 0) | (power == Asleep ? childrenAsleep : 0);
}

void Redistributor::setSleep(bool sleep)
{
    if (sleep == sleeps)
        return;
    sleeps = sleep;
    // While the redistributor sleeps, others may use its table of pending messages.
    if (messages.isEnabled())
        sleep ? messages.writeBack() : messages.readPendingTable();
    allMessagesChanged();
}

void Redistributor::setProcessorSleep(bool sleep)
{
    if (sleep == isProcessorAsleep())
        return;
    if (sleep) {
        power = FallingAsleep;
        send(Command(Command::Quiesce));
    } else {
        if (comms.sendTowardsCPU.isUnconnected())
            distributor.warn(("Core " + affinityText(affinity) + " gets no interrupts: its port \"redistributor_m\" isn't connected.").c_str());
        if (const std::function<void()> told = std::exchange(distributor.onFirstWake, nullptr))
            told();
        power = WakingUp;
        wakeAsked = false;
        enabledByCPU = {};
        sendSettings();
    }
    updateWakeRequest();
}

void Redistributor::wake()
{
    wakeAsked = power == Asleep;
    updateWakeRequest();
}

void Redistributor::updateWakeRequest()
{
    const bool canSleep = power == Asleep || configuration.isVersion2; // software of version 2 tells only the power controller that a core sleeps
    const bool needed = canSleep && (wakeAsked || !waiting.isEmpty());
    if (needed == wakeRequested || monitor.isSilent)
        return;
    wakeRequest.drive(wakeRequested = needed);
    monitor.fire(UnitEvent::WakeRequestChanged, 0, needed);
}

}
