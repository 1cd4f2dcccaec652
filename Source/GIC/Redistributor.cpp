#include "GIC/Redistributor.h"

#include "GIC/Distributor.h"

namespace GICv3 {

namespace {

constexpr unsigned interruptFrame = 0x10000, identificationOffset = 0xFFD0, partNumber = 0x493;
enum Register : unsigned { CTLR = 0x00, IIDR = 0x04, TYPER = 0x08, TYPERHigh = 0x0C, WAKER = 0x14 };
constexpr std::uint32_t processorSleep = 1 << 1, childrenAsleep = 1 << 2;

}

Redistributor::Redistributor(Distributor &distributor, std::uint32_t affinity, std::uint32_t number, std::uint8_t implementedPriority)
    : distributor(distributor)
    , affinity(affinity)
    , number(number)
    , interrupts(0, firstShared, implementedPriority, [this](std::uint32_t id) { interruptChanged(id); })
    , waiting(*this)
{
    comms.sendTowardsTopLevel.addBehaviour<&Redistributor::receive>(this);
    for (std::uint32_t input = 0; input < privateInputs; ++input)
        inputs[input].setValue.addOwnedBehaviour<&Redistributor::setInput>(this, input);
}

void Redistributor::reset()
{
    for (std::uint32_t id = interrupts.begin(); id != interrupts.end(); ++id)
        waiting.remove(id);
    interrupts.reset();
    enabledByCPU = {};
    power = Asleep;
    settingsSent = settingsNeeded = false;
    waiting.quiesced();
    updateWakeRequest();
}

// --- The link

void Redistributor::receive(std::uint8_t length, const std::uint8_t *bytes)
{
    const auto command = Command::receive(false, length, bytes);
    if (!command)
        return;
    switch (command->kind()) {
    case Command::Activate:
        handleActivate(*command);
        break;
    case Command::Release:
        waiting.released(command->interruptId());
        break;
    case Command::ClearAcknowledge:
        waiting.cleared();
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
    const std::uint32_t id = activate.interruptId();
    if (interrupts.contains(id)) {
        interrupts[id].isActive = true;
        interrupts[id].isLatched = false;
    } else {
        distributor.activated(id, *this);
    }
    waiting.activated(id);
    comms.send(Command(Command::ActivateAcknowledge));
}

void Redistributor::handleDeactivate(const Command &deactivate)
{
    const std::uint32_t id = deactivate.interruptId();
    const GroupFlags allowed{deactivate.get(8), deactivate.get(10), deactivate.get(9)};
    if (!interrupts.contains(id)) {
        distributor.deactivated(id, allowed);
    } else if (allowed[interrupts[id].group(distributor.hasSecurity())]) {
        interrupts[id].isActive = false;
        interruptChanged(id);
    }
    comms.send(Command(Command::DeactivateAcknowledge));
}

void Redistributor::handleGenerateSGI(const Command &request)
{
    distributor.sendSGI(*this, request);
    comms.send(Command(Command::GenerateSGIAcknowledge));
}

void Redistributor::handleUpstreamWrite(const Command &write)
{
    if (write.get(11, 4) == Command::PhysicalInterfaceEnables) {
        enabledByCPU = {write.get(16), write.get(18), write.get(17)};
        waiting.returnAsked({!enabledByCPU.group0, !enabledByCPU.secureGroup1, !enabledByCPU.nonSecureGroup1});
        waiting.update();
        distributor.coreChanged();
    }
    comms.send(Command(Command::UpstreamWriteAcknowledge));
}

void Redistributor::handleSettingsAcknowledge(const Command &acknowledge)
{
    settingsSent = false;
    idLength = acknowledge.get(5, 4);
    if (settingsNeeded)
        return sendSettings();
    if (power == WakingUp) {
        power = Awake;
        distributor.coreChanged();
    }
    waiting.update();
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
    comms.send(settings);
}

void Redistributor::sendSet(const Interrupt &interrupt)
{
    Command set(Command::Set, interrupt.id, idLength);
    set.set(4, interrupt.group == Group::NonSecureOne);
    set.set(5, interrupt.group == Group::SecureOne);
    set.set(15, 8, interrupt.priority);
    comms.send(set);
}

void Redistributor::sendClear(std::uint32_t id)
{
    comms.send(Command(Command::Clear, id, idLength));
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
    updateWakeRequest();
}

void Redistributor::interruptChanged(std::uint32_t id)
{
    const DistributorInterrupt &interrupt = interrupts[id];
    const Group group = interrupt.group(distributor.hasSecurity());
    if (interrupt.isPending() && interrupt.isEnabled && !interrupt.isActive && distributor.enabledGroups()[group])
        offer(Type::Set, {id, group, interrupt.priority});
    else
        waiting.remove(id);
}

void Redistributor::setInput(std::uint32_t input, kq::Signal::State level)
{
    const std::uint32_t id = firstPrivate + input;
    DistributorInterrupt &interrupt = interrupts[id];
    const bool isSet = level == kq::Signal::Set, rises = isSet && !interrupt.line;
    interrupt.line = isSet;
    interrupt.isLatched |= interrupt.isEdgeTriggered && rises;
    interruptChanged(id);
}

void Redistributor::settingsChanged()
{
    if (power != Asleep && hadSecurity != distributor.hasSecurity())
        sendSettings();
    for (std::uint32_t id = interrupts.begin(); id != interrupts.end(); ++id)
        interruptChanged(id);
    waiting.update();
}

void Redistributor::receiveSGI(std::uint32_t id, unsigned reg, bool nonSecure)
{
    enum { SGI0R, SGI1R, ASGI1R };
    DistributorInterrupt &interrupt = interrupts[id];
    const bool hasSecurity = distributor.hasSecurity();
    const Group group = interrupt.group(hasSecurity);
    bool isAllowed;
    if (nonSecure) {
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
    }
    if (!isAllowed)
        return;
    interrupt.isLatched = true;
    interruptChanged(id);
}

// --- Power

void Redistributor::setProcessorSleep(bool sleep)
{
    if (sleep == (power == FallingAsleep || power == Asleep))
        return;
    if (sleep) {
        power = FallingAsleep;
        comms.send(Command(Command::Quiesce));
    } else {
        power = WakingUp;
        enabledByCPU = {};
        sendSettings();
    }
    updateWakeRequest();
}

void Redistributor::updateWakeRequest()
{
    const bool needed = power == Asleep && !waiting.isEmpty();
    if (needed != wakeRequested)
        wakeRequest.drive(wakeRequested = needed);
}

// --- Registers

std::uint32_t Redistributor::read(unsigned offset, bool nonSecure) const
{
    nonSecure &= distributor.hasSecurity();
    if (offset >= interruptFrame && DistributorInterruptSet::hasRegister(offset - interruptFrame))
        return interrupts.read(offset - interruptFrame, nonSecure);
    if (offset >= identificationOffset && offset < interruptFrame)
        return Distributor::readIdentification(offset, partNumber);
    switch (offset) {
    case IIDR:
        return distributor.readIIDR();
    case TYPER:
        return isLast << 4 | number << 8;
    case TYPERHigh:
        return affinity;
    case WAKER:
        return nonSecure ? 0 : (power == FallingAsleep || power == Asleep ? processorSleep : 0) | (power == Asleep ? childrenAsleep : 0);
    default:
        return 0;
    }
}

void Redistributor::write(unsigned offset, std::uint32_t value, unsigned bytes, bool nonSecure)
{
    nonSecure &= distributor.hasSecurity();
    if (offset >= interruptFrame && DistributorInterruptSet::hasRegister(offset - interruptFrame))
        interrupts.write(offset - interruptFrame, value, bytes, nonSecure);
    else if (offset == WAKER && !nonSecure)
        setProcessorSleep(value & processorSleep);
}

}
