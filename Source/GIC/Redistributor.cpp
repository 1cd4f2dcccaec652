#include "GIC/Redistributor.h"

#include "GIC/Distributor.h"

namespace GICv3 {

namespace {

constexpr unsigned interruptFrame = 0x10000, partNumber = 0x493;
enum Register : unsigned {
    CTLR = 0x00,
    IIDR = 0x04,
    TYPER = 0x08,
    TYPERHigh = 0x0C,
    WAKER = 0x14,
    SETLPIR = 0x40,
    CLRLPIR = 0x48,
    PROPBASER = 0x70,
    PROPBASERHigh = 0x74,
    PENDBASER = 0x78,
    PENDBASERHigh = 0x7C,
    INVLPIR = 0xA0,
    INVALLR = 0xB0,
};
constexpr std::uint32_t sleepBit = 1 << 0, processorSleep = 1 << 1, childrenAsleep = 1 << 2, quiescent = 1u << 31; // GICR_WAKER

}

Redistributor::Redistributor(Distributor &distributor, std::uint32_t affinity, std::uint32_t number, std::uint8_t implementedPriority)
    : distributor(distributor)
    , affinity(affinity)
    , number(number)
    , implementedPriority(implementedPriority)
    , interrupts(0, firstShared, implementedPriority, [this](std::uint32_t id) { interruptChanged(id); })
    , messages(distributor.getMemory(), distributor.getConfiguration().idBits)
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
    waiting.removeMessages();
    interrupts.reset();
    messages.reset();
    enabledByCPU = {};
    power = Asleep;
    sleeps = false;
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
    } else if (id >= firstMessage) {
        messages.clearPending(id); // they are never active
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
    settings.set(21, 20, distributor.getConfiguration().idBits > 16);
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
    if (interrupt.isReady() && distributor.enabledGroups()[group])
        offer(Type::Set, {id, group, interrupt.priority});
    else
        waiting.remove(id);
}

void Redistributor::setInput(std::uint32_t input, kq::Signal::State level)
{
    const std::uint32_t id = firstPrivate + input;
    interrupts[id].setLine(level == kq::Signal::Set);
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
    using enum Command::SGIRegister;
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

// --- Messages

void Redistributor::setMessage(std::uint32_t id, bool pending)
{
    if (!messages.isEnabled() || !messages.isInRange(id))
        return;
    pending ? messages.setPending(id) : messages.clearPending(id);
    messageChanged(id);
}

void Redistributor::messageChanged(std::uint32_t id)
{
    if (!messages.isPending(id) || sleeps)
        return waiting.remove(id);
    const LPITableHandler::Properties properties = messages.readProperties(id);
    const unsigned priority = distributor.hasSecurity() ? properties.priority >> 1 | 0x80 : properties.priority;
    if (properties.isEnabled)
        offer(Type::Set, {id, Group::NonSecureOne, static_cast<std::uint8_t>(priority & implementedPriority)});
    else
        waiting.remove(id);
}

void Redistributor::allMessagesChanged()
{
    // The CPU interface may take some of them meanwhile.
    const std::set<std::uint32_t> pending = messages.allPending();
    for (const std::uint32_t id : pending)
        messageChanged(id);
}

void Redistributor::moveMessage(std::uint32_t id, Redistributor &to)
{
    if (!messages.isPending(id))
        return;
    setMessage(id, false);
    to.setMessage(id, true);
}

void Redistributor::moveAllMessages(Redistributor &to)
{
    const std::set<std::uint32_t> pending = messages.allPending();
    for (const std::uint32_t id : pending)
        moveMessage(id, to);
}

// --- Power

// Firmware puts the core to sleep first, then the redistributor, and wakes them in the other order.
void Redistributor::writeWaker(std::uint32_t value)
{
    if (!sleeps)
        setProcessorSleep(value & processorSleep);
    if (isProcessorAsleep())
        setSleep(value & sleepBit);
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
    allMessagesChanged();
}

void Redistributor::setProcessorSleep(bool sleep)
{
    if (sleep == isProcessorAsleep())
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
    if (offset >= Distributor::identificationOffset && offset < interruptFrame)
        return Distributor::readIdentification(offset, partNumber);
    switch (offset) {
    case CTLR:
        return messages.isEnabled();
    case IIDR:
        return distributor.getConfiguration().identification;
    case TYPER:
        return distributor.getConfiguration().hasMessages | distributor.getConfiguration().hasDirectMessages << 3 | isLast << 4 | number << 8;
    case TYPERHigh:
        return affinity;
    case WAKER:
        return nonSecure ? 0 : readWaker();
    case PROPBASER:
    case PROPBASERHigh:
        return messages.readBase(offset == PROPBASERHigh);
    case PENDBASER:
    case PENDBASERHigh:
        return messages.readPendingBase(offset == PENDBASERHigh);
    default:
        return 0;
    }
}

void Redistributor::write(unsigned offset, std::uint32_t value, unsigned bytes, bool nonSecure)
{
    nonSecure &= distributor.hasSecurity();
    if (offset >= interruptFrame && DistributorInterruptSet::hasRegister(offset - interruptFrame))
        return interrupts.write(offset - interruptFrame, value, bytes, nonSecure);
    const Distributor::Configuration &configuration = distributor.getConfiguration();
    if (offset == WAKER && !nonSecure)
        writeWaker(value);
    if (configuration.hasMessages)
        writeForMessages(offset, value, configuration.hasDirectMessages);
}

void Redistributor::writeForMessages(unsigned offset, std::uint32_t value, bool isDirect)
{
    switch (offset) {
    case CTLR:
        if (value & 1 && !messages.isEnabled()) {
            messages.enable();
            allMessagesChanged();
        }
        return;
    case PROPBASER:
    case PROPBASERHigh:
        return messages.writeBase(value, offset == PROPBASERHigh);
    case PENDBASER:
    case PENDBASERHigh:
        return messages.writePendingBase(value, offset == PENDBASERHigh);
    case SETLPIR:
    case CLRLPIR:
        if (isDirect)
            setMessage(value, offset == SETLPIR);
        return;
    case INVLPIR:
        if (isDirect)
            messageChanged(value);
        return;
    case INVALLR:
        if (isDirect)
            allMessagesChanged();
        return;
    }
}

}
