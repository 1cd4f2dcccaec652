#include "Core/Interrupts/CPUInterface.h"

#include "Core/Interrupts/Affinity.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/CoreFeatures.h"
#include "Framework/ParameterMap.h"

#include <algorithm>
#include <utility>

namespace GICv3 {

namespace {

constexpr std::uint8_t nonSecureHalf = 0x80; // Non-secure software only has the lower half of all priorities

// Whether the priority mask holds an interrupt back; the redistributor compares in the same way. A non-maskable interrupt is only masked if
// the mask excludes its whole half of the priorities.
bool isMaskedBy(std::uint8_t mask, const Priority &priority)
{
    return priority.isNonMaskable ? (priority.value & nonSecureHalf) > (mask & nonSecureHalf) : priority.value > mask;
}

unsigned lowestFittingBinaryPoint(const kq::ParameterMap &parameters, unsigned priorityBits)
{
    return std::max(parameters.getUint32("BPR-min"), 7 - std::min(priorityBits, 7u));
}

std::uint32_t identificationOf(const kq::ParameterMap &parameters)
{
    const unsigned version = parameters.getBool("gicv2-only") ? 2 : parameters.getBool("virtual-lpi-support") ? 4 : 3;
    return (parameters.getUint32("IIDR_base") & ~(0xFu << 16)) | version << 16;
}

}

CPUInterface::CPUInterface(const kq::ParameterMap &parameters, CoreStateRuvel &core)
    : hasNonMaskable(core.features.hasNmi)
    , extendedRange(parameters.getBool("extended-interrupt-range-support"))
    , ignoresOutOfOrder(parameters.getBool("EOI-ignore-out-of-order"))
    , idleReadsAsFF(parameters.getBool("idle-is-ff"))
    , identification(identificationOf(parameters))
    , isVersion2(parameters.getBool("gicv2-only"))
    , ignoresUnexpectedDeactivation(!isVersion2 || parameters.getBool("ignore-DIR-write-when-EOImode-not-set"))
    , priorityBits(std::clamp(parameters.getUint32("priority-bits"), 4u, 8u))
    , lowestBinaryPoint(lowestFittingBinaryPoint(parameters, priorityBits))
    , isHiddenWithoutSecureDebug(parameters.getBool("el3_trap_priority_when_secure_debug_disabled"))
    , injectsVirtual(!isVersion2 && parameters.getBool("virtual-lpi-support"))
    , delaysEffects(parameters.getBool("has_delayed_sysreg"))
    , guest(parameters, core, *this)
    , access(core, *this)
    , core(core)
    , affinity3(parameters.getBool("A3-affinity-supported"))
    , rangeSelector(parameters.getBool("sgi-range-selector-support"))
    , longIds(parameters.getUint32("physical-ID-bits") == 24)
    , reportsErrors(parameters.getBool("local-SEIs"))
    , hasFixedSwitches(parameters.getUint32("cpuintf-mmap-access-level") != 0)
    , hasFixedGuestSwitch(parameters.getUint32("cpuintf-mmap-access-level") == 2)
    , neverTrapsToEL3(hasFixedSwitches && parameters.getBool("SRE-EL3-enable-RAO"))
    , neverTrapsToEL2(hasFixedSwitches && parameters.getBool("SRE-EL2-enable-RAO"))
    , switchesOnce(parameters.getBool("SRE-EL3-set-once"))
    , pagesInUse(parameters.getUint32("SRE-enable-action-on-mmap"))
    , hasBypass(parameters.getBool("interrupt-bypass-support"))
    , hasFixedFiqEnable(core.features.hasEL3 && parameters.getBool("FIQEn-RAO"))
    , hasFixedSecurity(parameters.getBool("without-DS-support"))
    , hasFixedPriorityHint(parameters.getBool("PMHE-RAO-WI") || parameters.getBool("PMHE-RAZ-WI"))
    , fixedPriorityHint(!parameters.getBool("PMHE-RAZ-WI"))
    , tellsChangesOnly(parameters.getBool("send-PMHE-command-only-when-priority-changes"))
    , returnsMasked(parameters.getBool("PMHE-release-set-packet"))
    , deactivatesAny(parameters.getBool("EOI-deactivate-any-interrupt"))
    , checksNumber(parameters.getBool("EOI-check-ID"))
    , checksSender(parameters.getBool("EOI-check-CPUID"))
    , tellsGuestEnables(injectsVirtual || !parameters.getBool("suppress-virtual-enables-comms"))
    , implementedPriority(static_cast<std::uint8_t>(0xFF << (8 - priorityBits)))
    , active(lowestBinaryPoint + 1)
    , accesses("GICC", InvalidAccessRecorder(!isVersion2 && parameters.getBool("STATUSR-implemented"), true))
    , registers(*this, registerRows(), &accesses)
{
    redistributor.sendTowardsCPU.addBehaviour<&CPUInterface::receive>(this);
    redistributor.getAffinity.addBehaviour<[](CoreStateRuvel *core) { return affinityOf(core->mpidr); }>(&core);
    redistributor.portConnectionChanged.addBehaviour<&CPUInterface::introduce>(this);
    for (AccessMonitor *const monitor : {&accesses, &guest.accesses})
        monitor->registerChanged = [this](std::uint32_t value, const std::string &name) { tellOfUpdate({name, value}); };
    core.interruptInterface = this;
    reset(true);
}

void CPUInterface::publishTraceSources(kq::ComponentTrace &registry)
{
    traces.publish(registry);
    accesses.publish(registry, "GICv3_CPUInterface.GICC");
    guest.hypervisorAccesses.publish(registry, "GICv3_CPUInterface.GICH");
    guest.accesses.publish(registry, "GICv3_CPUInterface.GICV");
}

void CPUInterface::reset(bool isPowerOn)
{
    contextChanged();
    introduce();
    release();
    active.reset();
    enabled = {};
    priorityMask = 0;
    binaryPoint0 = lowestBinaryPoint;
    for (const bool isNonSecureCopy : {false, true}) {
        Bank &copy = banks[isNonSecureCopy];
        if (isPowerOn)
            copy = {};
        copy.binaryPoint1 = std::min(lowestBinaryPoint + isNonSecureCopy, 7u);
        copy.usesSystemRegisters = isNonSecureCopy ? hasFixedGuestSwitch : hasFixedSwitches;
    }
    if (isPowerOn) {
        endModeEL3 = DeactivatesToo;
        routingModifier = false;
    }
    priorityHint = hasFixedPriorityHint && fixedPriorityHint;
    fiqEnabled = hasFixedFiqEnable;
    acknowledgesAll = false;
    systemRegistersEL3 = hasFixedSwitches || !core.features.hasEL3;
    systemRegistersEL2 = hasFixedSwitches || !core.features.hasEL2;
    trapsToEL3 = core.features.hasEL3 && !neverTrapsToEL3;
    trapsToEL2 = core.features.hasEL2 && !neverTrapsToEL2;
    for (Bypass *const bypass : {&irqBypass, &fiqBypass}) {
        bypass->isDisabled = !hasBypass;
        bypass->isDisabledFor = {};
    }
    idLength = longIds;
    virtualIdLength = guest.hasLongIds();
    deactivations = softwareInterrupts = writes = {};
    core.unansweredMessages = 0;
    finishQuiescing();
    redistributorHasRange = false;
    traces.forget();
    accesses.resetStatus();
    guest.reset();
    update();
    if (traces.hears(InterfaceEvent::RegisterUpdated) || traces.hears(InterfaceEvent::LongRegisterUpdated))
        tellOfReset();
}

void CPUInterface::forget()
{
    traces.isSilent = true;
    guest.forgetOutputs();
    reset(true);
    traces.isSilent = false;
}

void CPUInterface::setLocked(bool locked)
{
    if (std::exchange(isLocked, locked) == locked)
        return;
    traces.fire(InterfaceEvent::LockChanged, locked);
    if (locked && !isVersion2)
        traces.fire(InterfaceEvent::LockUnsupported);
}

// --- The link

// Tells the controller the core's master number. Software of version 2 finds each core's registers at the same address, so that the
// controller has to know who accesses them.
void CPUInterface::introduce()
{
    if (!redistributor.setAXIMasterID.isUnconnected())
        redistributor.setAXIMasterID(core.features.busMasterId());
}

void CPUInterface::receive(std::uint8_t length, const std::uint8_t *bytes)
{
    using enum InterfaceEvent;
    const UpdateWatch watch(*this);
    const auto command = Command::receive(true, length, bytes);
    if (!command) {
        const unsigned kind = length ? bytes[0] & 15 : 0;
        return traces.fire(WrongPacket, kind, Command::shortestLength(true, kind), length, kq::TraceBytes{bytes, length});
    }
    const auto answered = [&](Queue *queue) {
        if (core.unansweredMessages == 0)
            traces.fire(UnexpectedAcknowledgement, command->kind());
        else
            acknowledged(queue);
    };
    switch (command->kind()) {
    case Command::Set:
        offer(*command);
        break;
    case Command::Clear:
        if (pending.id == none) {
            traces.fire(ClearOfNone, command->interruptId());
        } else if (command->interruptId() == pending.id) {
            release();
        } else {
            traces.fire(ClearOfOther, command->interruptId(), pending.id);
        }
        send(Command(Command::ClearAcknowledge));
        break;
    case Command::VirtualSet:
        if (injectsVirtual) {
            const bool isGroup1 = command->get(4), isNonMaskable = isGroup1 && command->get(15, 8) == 0xFF;
            guest.receiveInterrupt(command->interruptId(), isGroup1, isNonMaskable ? std::uint8_t{0} : static_cast<std::uint8_t>(command->get(15, 8)));
        } else {
            traces.fire(GuestCommandRefused, "VSet");
        }
        break;
    case Command::VirtualClear:
        if (injectsVirtual) {
            guest.withdrawInterrupt(command->interruptId());
            Command answer(Command::ClearAcknowledge);
            answer.set(4, true);
            send(answer);
        } else {
            traces.fire(GuestCommandRefused, "VClear");
        }
        break;
    case Command::Quiesce:
        release();
        guest.returnInterrupt();
        quiescing = true;
        finishQuiescing();
        break;
    case Command::DownstreamWrite:
        traces.fire(PacketIn, command->kind(), command->get(11, 4), length, kq::TraceBytes{bytes, length});
        applySettings(*command);
        break;
    case Command::GenerateSGIAcknowledge:
        answered(&softwareInterrupts);
        break;
    case Command::DeactivateAcknowledge:
        answered(&deactivations);
        break;
    case Command::UpstreamWriteAcknowledge:
        toldPriorityMask.reset();
        answered(&writes);
        break;
    case Command::ActivateAcknowledge:
        answered(nullptr);
        break;
    }
}

void CPUInterface::offer(const Command &set)
{
    if (set.get(4) && set.get(5))
        traces.fire(InterfaceEvent::ReservedGroup);
    const bool isGroup1 = set.get(4), isSecureGroup1 = set.get(5) && !isGroup1 && hasSecureGroup1();
    const std::uint32_t id = set.interruptId() & (idLength ? 0xFFFFFF : 0xFFFF);
    // In messages, the lowest priority marks a non-maskable interrupt.
    const bool isNonMaskable = hasNonMaskable && (set.get(4) || set.get(5)) && set.get(15, 8) == 0xFF;
    const std::uint8_t priority = isNonMaskable ? isGroup1 && hasSecurity() ? +nonSecureHalf : 0 : static_cast<std::uint8_t>(set.get(15, 8));
    // The redistributor can offer an interrupt before it knows the new priority mask: it is given back.
    const bool isShared = (id >= 32 && id < 1020) || (extendedRange && id >= 4096 && id < 5120);
    if (returnsMasked && priorityHint && toldPriorityMask && isShared && isMaskedBy(*toldPriorityMask, {priority, isNonMaskable}))
        return send(Command(Command::Release, id, idLength));
    const Interrupt offered{id, isGroup1 ? Group::NonSecureOne : isSecureGroup1 ? Group::SecureOne : Group::Zero, {priority, isNonMaskable}};
    const Interrupt replaced = std::exchange(pending, offered);
    if (replaced.id != none)
        send(Command(Command::Release, replaced.id, idLength));
    if (!enabled[offered.group])
        release();
    update();
}

void CPUInterface::applySettings(const Command &write)
{
    Command answer(Command::DownstreamWriteAcknowledge);
    if (write.get(11, 4) == Command::Settings) {
        distributorHasNoSecurity = write.get(16);
        redistributorHasRange = write.get(17);
        idLength = std::min(write.get(21, 20), std::uint32_t{longIds});
        virtualIdLength = std::min(write.get(23, 22), std::uint32_t{guest.hasLongIds()});
        update();
    } else {
        traces.fire(InterfaceEvent::UnknownSettings);
    }
    answer.set(5, 4, idLength);
    answer.set(7, 6, virtualIdLength);
    send(answer);
}

void CPUInterface::release()
{
    if (pending.id == none)
        return;
    const std::uint32_t id = std::exchange(pending, {}).id;
    update();
    send(Command(Command::Release, id, idLength));
}

void CPUInterface::send(const Command &command)
{
    if (traces.isSilent)
        return;
    if (command.kind() == Command::UpstreamWrite && command.get(11, 4) == Command::PriorityChanged)
        toldPriorityMask = static_cast<std::uint8_t>(command.get(23, 16));
    if (command.needsAcknowledgement() && redistributor.isConnected())
        ++core.unansweredMessages;
    if (command.kind() == Command::UpstreamWrite && !command.isTowardsCPU())
        traces.fire(InterfaceEvent::PacketOut, command.kind(), command.get(11, 4), command.length(), kq::TraceBytes{command.data(), command.length()});
    redistributor.send(command);
}

void CPUInterface::submit(Queue &queue, const Command &command)
{
    if (!redistributor.isConnected())
        return;
    if (queue.isBusy) {
        queue.waiting.push_back(command);
    } else {
        queue.isBusy = true;
        send(command);
    }
}

void CPUInterface::acknowledged(Queue *queue)
{
    if (queue) {
        queue->isBusy = false;
        if (!queue->waiting.empty()) {
            const Command next = queue->waiting.front();
            queue->waiting.pop_front();
            submit(*queue, next);
        }
    }
    if (core.unansweredMessages > 0)
        --core.unansweredMessages;
    finishQuiescing();
    if (core.unansweredMessages == 0 && core.getRunState() == CoreRunState::BarrierWait)
        core.wakeScheduler();
}

void CPUInterface::finishQuiescing()
{
    if (!quiescing || core.unansweredMessages > 0)
        return;
    quiescing = false;
    traces.fire(InterfaceEvent::Quiesced);
    send(Command(Command::QuiesceAcknowledge));
}

void CPUInterface::sendEnables()
{
    // Without EL3, only the core's own security state has software, so that the other's groups can't be enabled.
    const bool isSingleState = !core.features.hasEL3, sharesGroups = distributorHasNoSecurity, isNonSecureCore = isNonSecureBank();
    Command write(Command::UpstreamWrite);
    write.set(11, 4, Command::PhysicalInterfaceEnables);
    write.set(16, enabled.group0 && !(isSingleState && isNonSecureCore && !sharesGroups));
    write.set(17, enabled.nonSecureGroup1 && !(isSingleState && !isNonSecureCore && !sharesGroups));
    write.set(18, enabled.secureGroup1 && !sharesGroups); // a Non-secure core has no register that enables this group
    submit(writes, write);
}

void CPUInterface::sendGuestEnables()
{
    if (!tellsGuestEnables)
        return;
    Command write(Command::UpstreamWrite);
    write.set(11, 4, Command::VirtualInterfaceEnables);
    write.set(16, guest.readICV_IGRPEN(0));
    write.set(17, guest.readICV_IGRPEN(1));
    submit(writes, write);
}

void CPUInterface::answerForGuest(bool isTaken, std::uint32_t id)
{
    Command answer(isTaken ? Command::Activate : Command::Release, id, virtualIdLength);
    answer.set(4, true);
    send(answer);
}

// --- What register writes lead to

void CPUInterface::causeEffects(unsigned effects)
{
    if (collectedEffects)
        *collectedEffects |= effects;
    else
        carryOut(effects);
}

void CPUInterface::carryOut(unsigned effects)
{
    if (effects & Signals)
        update();
    if (effects & Enables)
        sendEnables();
    if (!enabled[pending.group])
        release();
    if (effects & GuestSignals)
        guest.settingsChanged();
    if (effects & GuestEnables)
        sendGuestEnables();
}

// --- Security

bool CPUInterface::isAtEL3() const
{
    if (lateWriter)
        return lateWriter->isAtEL3;
    return core.exceptionLevel == 3 && (core.isEL3AArch64() || core.getCurrentMode() == MonitorMode);
}

bool CPUInterface::isNonSecureBank() const
{
    if (lateWriter)
        return lateWriter->isNonSecure;
    return hasBit(core.scr, Scr::NS);
}

bool CPUInterface::hasSecurity() const
{
    return core.features.hasEL3 && !distributorHasNoSecurity;
}

bool CPUInterface::hasSecureGroup1() const
{
    return hasSecurity() && usesSystemRegisters(1, false);
}

Group CPUInterface::groupOf(unsigned number) const
{
    if (number == 0)
        return Group::Zero;
    return isNonSecureBank() || (distributorHasNoSecurity && !core.features.hasEL3) ? Group::NonSecureOne : Group::SecureOne;
}

bool CPUInterface::usesSystemRegisters(unsigned level, bool nonSecure) const
{
    const bool byEL2 = systemRegistersEL3 && systemRegistersEL2;
    return level == 3 ? systemRegistersEL3 : level == 2 ? byEL2 : (nonSecure ? byEL2 : systemRegistersEL3) && banks[nonSecure].usesSystemRegisters;
}

bool CPUInterface::isVirtualGroup0Access() const
{
    return core.exceptionLevel == 1 && core.isEL2Enabled() && hasBit(core.hcr.applied, Hcr::FMO);
}

bool CPUInterface::isVirtualGroup1Access() const
{
    return core.exceptionLevel == 1 && core.isEL2Enabled() && hasBit(core.hcr.applied, Hcr::IMO);
}

bool CPUInterface::isGroup0RoutedToEL3() const
{
    return hasBit(core.scr, Scr::FIQ) && !isVirtualGroup0Access();
}

bool CPUInterface::isGroup1RoutedToEL3() const
{
    return hasBit(core.scr, Scr::IRQ) && !isVirtualGroup1Access();
}

bool CPUInterface::isSREOfEL1Trapped(bool nonSecure) const
{
    return core.isEL2EnabledIn(nonSecure) && systemRegistersEL3 && systemRegistersEL2 && trapsToEL2;
}

bool CPUInterface::isSRETrappedToEL3() const
{
    return core.features.hasEL3 && systemRegistersEL3 && trapsToEL3;
}

// --- Signalling

// Software that doesn't use system registers gets all interrupts as IRQ, unless it asks for FIQs.
bool CPUInterface::signalsFiqs() const
{
    if (fiqEnabled)
        return true;
    if (core.features.hasEL3)
        return usesSystemRegisters(1, false);
    return core.features.hasEL2 ? usesSystemRegisters(2, true) : usesSystemRegisters(1, isNonSecureBank());
}

unsigned CPUInterface::preemptionLevel(unsigned priority, Group group) const
{
    // On cores that only have Secure state, system registers access the Secure copy, but GICC_ABPR the other one.
    const bool isAlwaysSecure = !core.features.hasEL3 && !isNonSecureBank();
    const bool isNonSecureCopy = group == Group::NonSecureOne && !(isAlwaysSecure && usesSystemRegisters(1, false));
    if (group == Group::Zero || banks[isNonSecureCopy].commonBinaryPoint)
        return priority >> (binaryPoint0 + 1);
    // Non-secure software sees its priorities shifted by one bit, and its binary point counts accordingly.
    return priority >> (banks[isNonSecureCopy].binaryPoint1 + !isNonSecureCopy);
}

bool CPUInterface::isSignalled(const Interrupt &interrupt) const
{
    return interrupt.id != none && interrupt.priority < Priority{priorityMask}
           && (active.isIdle() || preemptionLevel(interrupt.priority.value, interrupt.group) < preemptionLevel(active.running(), interrupt.group));
}

// Interrupts of group 0 are FIQs, and so are those for the other security state, which go to EL3.
bool CPUInterface::isSignalledAsFiq(Group group) const
{
    if (group == Group::Zero)
        return true;
    if (group == Group::SecureOne)
        return !hasSecureGroup1() || isNonSecure() || (isAtEL3() && core.isEL3AArch64());
    return hasSecureGroup1() && !isNonSecure();
}

void CPUInterface::drive(CoreSignal signal, bool &line, bool level)
{
    if (line == level)
        return;
    line = level;
    const bool isNonMaskable = signal == CoreSignal::NmiIrq || signal == CoreSignal::NmiFiq, isVirtual = signal == CoreSignal::VirtualIrq || signal == CoreSignal::VirtualFiq;
    const bool isFiq = signal == CoreSignal::Fiq || signal == CoreSignal::NmiFiq || signal == CoreSignal::VirtualFiq;
    traces.fire(isNonMaskable ? InterfaceEvent::NonMaskableSignalOut : InterfaceEvent::SignalOut, level, isFiq, isVirtual);
    core.inputs.drive(signal, level);
}

bool CPUInterface::seesNonMaskable() const
{
    return hasNonMaskable && hasBit(core.currentSctlr, Sctlr::NMI);
}

void CPUInterface::update()
{
    bool newIrq = false, newFiq = false, newNonMaskableIrq = false, newNonMaskableFiq = false;
    const bool usesFiqs = signalsFiqs();
    if (isSignalled(pending) && enabled[pending.group])
        (pending.priority.isNonMaskable ? newNonMaskableIrq : usesFiqs && isSignalledAsFiq(pending.group) ? newFiq : newIrq) = true;

    // A bypass input reaches the core until software enables a group of interrupts that uses the same line.
    if (irqBypass.isSet() || fiqBypass.isSet()) {
        const auto isInUse = [this](bool asFiq) {
            return (enabled.nonSecureGroup1 && isSignalledAsFiq(Group::NonSecureOne) == asFiq)
                   || (enabled.secureGroup1 && hasSecureGroup1() && isSignalledAsFiq(Group::SecureOne) == asFiq);
        };
        // Whether a bypass may reach the core: depending on the configuration, its line serves both groups or only one.
        const auto passes = [&](const Bypass &bypass, bool servesBoth, unsigned ownGroup) {
            const auto &disabled = bypass.isDisabledFor;
            return bypass.isSet() && (!systemRegistersEL3 || !bypass.isDisabled)
                   && (servesBoth ? !(disabled[0] && disabled[1]) : !enabled.group0 && !disabled[ownGroup]);
        };
        const bool irqPasses = passes(irqBypass, usesFiqs, 1) && !isInUse(false), fiqPasses = passes(fiqBypass, !usesFiqs, 0) && !isInUse(true);
        if (irqPasses)
            (irqBypass.nonMaskableLine ? newNonMaskableIrq : newIrq) = true;
        if (fiqPasses)
            (fiqBypass.nonMaskableLine ? newNonMaskableFiq : newFiq) = true;
        tellOfLegacy(irqBypass, irqBypass.isSet() && !irqPasses, false);
        tellOfLegacy(fiqBypass, fiqBypass.isSet() && !fiqPasses, true);
    } else {
        tellOfLegacy(irqBypass, false, false);
        tellOfLegacy(fiqBypass, false, true);
    }

    drive(CoreSignal::NmiIrq, nonMaskableIrq, newNonMaskableIrq);
    drive(CoreSignal::NmiFiq, nonMaskableFiq, newNonMaskableFiq);
    drive(CoreSignal::Irq, irq, newIrq);
    drive(CoreSignal::Fiq, fiq, newFiq);
}

// Controllers of version 2 have separate outputs for legacy interrupts that bypass them without reaching the core.
void CPUInterface::tellOfLegacy(Bypass &bypass, bool level, bool isFiq)
{
    if (!isVersion2 || traces.isSilent || std::exchange(bypass.isLegacyOutput, level) == level)
        return;
    (isFiq ? legacyFiq : legacyIrq).drive(level);
    traces.fire(InterfaceEvent::LegacySignalOut, level, isFiq);
}

void CPUInterface::setBypass(CoreSignal signal, bool level)
{
    const bool isFiq = signal == CoreSignal::Fiq || signal == CoreSignal::NmiFiq, isNonMaskable = signal == CoreSignal::NmiIrq || signal == CoreSignal::NmiFiq;
    Bypass &bypass = isFiq ? fiqBypass : irqBypass;
    if (std::exchange(isNonMaskable ? bypass.nonMaskableLine : bypass.line, level) != level)
        traces.fire(isNonMaskable ? InterfaceEvent::NonMaskableBypassIn : InterfaceEvent::BypassIn, level, isFiq);
    update();
}

// --- Taking interrupts

std::uint32_t CPUInterface::viewOfGroup0() const
{
    if (pending.id == none)
        return none;
    if (!isAtEL3())
        return pending.group == Group::Zero && (distributorHasNoSecurity || !isNonSecureBank()) ? pending.id : none;
    switch (pending.group) {
    case Group::Zero:
        return routingModifier ? otherGroup0 : pending.id;
    case Group::SecureOne:
        return distributorHasNoSecurity ? otherGroup1 : otherGroup0;
    default:
        return otherGroup1;
    }
}

std::uint32_t CPUInterface::viewOfGroup1() const
{
    if (pending.id == none)
        return none;
    const bool isLeftToOthers = isAtEL3() && routingModifier;
    switch (pending.group) {
    case Group::Zero:
        return isLeftToOthers ? otherGroup0 : none;
    case Group::SecureOne:
        return isLeftToOthers ? otherGroup1 : isNonSecure() ? none : pending.id;
    default:
        if (isLeftToOthers)
            return otherGroup1;
        return isAtEL3() || groupOf(1) == Group::NonSecureOne ? pending.id : none;
    }
}

std::uint32_t CPUInterface::acknowledge(std::uint32_t view, bool takes)
{
    if (isSpecial(view))
        return view;
    if (!isSignalled(pending))
        return none;
    if (takes) {
        traces.took({view, pending.group, pending.priority.value}, active.isIdle());
        active.activate(pending.group, pending.priority);
        pending = {};
        update();
        send(Command(Command::Activate, view, idLength));
    }
    return view;
}

std::uint32_t CPUInterface::readICC_IAR(unsigned group, bool takes)
{
    const std::uint32_t view = readICC_HPPIR(group);
    const bool hasOwnRegister = group == 1 && !isSpecial(view) && pending.priority.isNonMaskable && seesNonMaskable();
    return hasOwnRegister && isSignalled(pending) ? +nonMaskable : acknowledge(view, takes);
}

std::uint32_t CPUInterface::readICC_NMIAR1(bool takes)
{
    const std::uint32_t view = viewOfGroup1();
    return isSpecial(view) || !pending.priority.isNonMaskable || !seesNonMaskable() ? +none : acknowledge(view, takes);
}

std::uint32_t CPUInterface::fitId(std::uint32_t id, bool isLong, const char *reg) const
{
    const std::uint32_t fitting = id & (isLong ? 0xFFFFFF : 0xFFFF);
    if (fitting != id)
        traces.fire(InterfaceEvent::NumberTooLong, id, fitting, reg);
    return fitting;
}

// Drops the priority of an interrupt that software has ended. Its number isn't needed to find the priority, but some interfaces check it.
ActivePriorities::Dropped CPUInterface::dropPriority(std::uint32_t id, GroupFlags ended, Accessor by)
{
    const auto &taken = traces.all();
    const auto meant = std::find_if(taken.rbegin(), taken.rend(), [&](const InterfaceTraces::Handled &interrupt) {
        const bool isSameNumber = by.withoutSender(interrupt.id) == by.withoutSender(id), isSameSender = by.senderOf(interrupt.id) == by.senderOf(id);
        return ended[interrupt.group] && (isSameNumber || !checksNumber) && (isSameSender || !checksSender);
    });
    if (taken.empty() || meant == taken.rbegin() || !(checksNumber || checksSender))
        return active.drop(ended, ignoresOutOfOrder);
    if (meant == taken.rend() || ignoresOutOfOrder)
        return ActivePriorities::Dropped::Nothing;
    active.drop(meant->group, meant->priority);
    return ActivePriorities::Dropped::Lower;
}

void CPUInterface::end(std::uint32_t id, GroupFlags ended, EOIMode mode, GroupFlags rights, Accessor by)
{
    using enum InterfaceEvent;
    const unsigned sender = by.senderOf(id);
    if (isSpecial(id))
        return traces.fire(EndOfSpecial, id, sender, by.isNonSecure, false);
    const bool wasIdle = active.isIdle();
    const std::uint32_t latest = traces.latest().id;
    const ActivePriorities::Dropped dropped = dropPriority(id, ended, by);
    const bool isInOrder = dropped == ActivePriorities::Dropped::Highest, isNone = dropped == ActivePriorities::Dropped::Nothing;
    if (!wasIdle && !isInOrder)
        traces.fire(EndOutOfOrder, id, sender, latest, 0, by.isNonSecure);
    if (isNone && std::ranges::none_of(traces.all(), [&](const InterfaceTraces::Handled &interrupt) { return ended[interrupt.group]; }))
        traces.fire(EndOfNone, id, sender, by.isNonSecure, false);
    if (isNone && (wasIdle || ignoresOutOfOrder))
        return;

    const InterfaceTraces::Handled interrupt = traces.ended(id, isInOrder);
    if (isInOrder && interrupt.id != id)
        traces.fire(EndOfOther, interrupt.id, id, by.isNonSecure);
    const bool deactivates = mode == DeactivatesToo && id < firstMessage && (isInOrder || isNone || deactivatesAny);
    if (id < firstMessage)
        traces.waits({id, interrupt.group});
    if (deactivates)
        deactivate(id, rights, by);
    traces.fire(Ended, id, sender, interrupt.group != Group::Zero, deactivates, by.isNonSecure);
    update();
}

void CPUInterface::writeICC_EOIR(std::uint32_t id, unsigned group)
{
    id = fitId(id, longIds, group ? "ICC_EOIR1_EL1" : "ICC_EOIR0_EL1");
    GroupFlags ended;
    if (group == 1 && isAtEL3())
        ended.secureGroup1 = ended.nonSecureGroup1 = true;
    else
        ended[groupOf(group)] = true;
    end(id, ended, endMode(), deactivationRights(false), {isNonSecure()});
}

void CPUInterface::writeICC_DIR(std::uint32_t id)
{
    deactivateById(fitId(id, longIds, "ICC_DIR_EL1"), endMode(), deactivationRights(false), {isNonSecure()});
}

void CPUInterface::deactivateById(std::uint32_t id, EOIMode mode, GroupFlags rights, Accessor by)
{
    using enum InterfaceEvent;
    const unsigned sender = by.senderOf(id);
    if (mode == DeactivatesToo) {
        traces.fire(DeactivationUnexpected, id, sender, by.isNonSecure, false, by.isPage);
        if (ignoresUnexpectedDeactivation)
            return;
    }
    if (id >= firstMessage)
        traces.fire(DeactivationOfMessage, id, false);
    else if (isSpecial(id))
        traces.fire(DeactivationOfSpecial, id, sender, by.isNonSecure, false, by.isPage);
    else
        deactivate(id, rights, by);
}

// The groups whose interrupts software may deactivate: not those that a higher exception level takes. If the hypervisor uses registers in memory,
// its guests may deactivate those of Non-secure software wherever they are taken.
GroupFlags CPUInterface::deactivationRights(bool forGuest) const
{
    if (forGuest && !usesSystemRegisters(2, true))
        return {distributorHasNoSecurity, false, true};
    const bool secureGroup1 = !distributorHasNoSecurity;
    if (isAtEL3())
        return {true, secureGroup1, true};
    const bool irqs = !hasBit(core.scr, Scr::IRQ) && (forGuest || !isVirtualGroup1Access());
    const bool fiqs = !hasBit(core.scr, Scr::FIQ) && (forGuest || !isVirtualGroup0Access());
    return isNonSecureBank() ? GroupFlags{fiqs && distributorHasNoSecurity, false, irqs} : GroupFlags{fiqs, irqs && secureGroup1, irqs};
}

void CPUInterface::deactivate(std::uint32_t id, GroupFlags rights, Accessor by)
{
    const std::optional<Group> group = traces.deactivated(id);
    const unsigned sender = by.senderOf(id);
    if (!group)
        traces.fire(InterfaceEvent::DeactivationWithoutEnd, id, sender, by.isNonSecure);
    traces.fire(rights.any() ? InterfaceEvent::Deactivated : InterfaceEvent::DeactivationWithoutRights, id, sender, group && *group != Group::Zero,
                group == Group::NonSecureOne, by.isNonSecure);
    submitDeactivation(id, rights);
}

void CPUInterface::submitDeactivation(std::uint32_t id, GroupFlags rights)
{
    if (!rights.any())
        return;
    Command command(Command::Deactivate, id, 0);
    command.set(8, rights.group0);
    command.set(9, rights.nonSecureGroup1);
    command.set(10, rights.secureGroup1);
    submit(deactivations, command);
}

// --- Priorities

std::uint8_t CPUInterface::seenPriority(std::uint8_t priority, bool fromNonSecure)
{
    if (!fromNonSecure)
        return priority;
    return priority < nonSecureHalf ? 0 : static_cast<std::uint8_t>(priority << 1);
}

// The upper bits say that the core handles a non-maskable interrupt: one of the current security state, or for Secure software also one of
// the other state.
std::uint64_t CPUInterface::readICC_RPR() const
{
    if (isVirtualAccess())
        return guest.readICV_RPR();
    const auto isHandled = [this](Group group) { return std::uint64_t{active.isNonMaskable(group)}; };
    const std::uint64_t own = isHandled(Group::Zero) | isHandled(Group::SecureOne), others = isHandled(Group::NonSecureOne);
    const std::uint64_t flags = distributorHasNoSecurity ? (own | others) << 63 : isNonSecureBank() ? others << 63 : own << 63 | others << 62;
    return flags | (active.isIdle() ? idlePriority : seenPriority(active.running(), seesNonSecurePriorities()));
}

void CPUInterface::setPriorityMask(std::uint32_t value, bool fromNonSecure, const char *reg)
{
    if (fromNonSecure) {
        if (priorityMask < nonSecureHalf)
            return traces.fire(InterfaceEvent::WriteIgnored, value, reg);
        value = (value & 0xFF) >> 1 | nonSecureHalf;
    }
    const std::uint8_t old = std::exchange(priorityMask, value & implementedPriority);
    if (old != priorityMask) {
        traces.fire(InterfaceEvent::RegisterUpdated, std::uint64_t{priorityMask}, reg);
        update();
    }
    if (priorityHint && !(tellsChangesOnly && old == priorityMask)) {
        Command write(Command::UpstreamWrite);
        write.set(11, 4, Command::PriorityChanged);
        write.set(23, 16, priorityMask);
        submit(writes, write);
        // Gives an interrupt back that is now masked. The redistributor, which doesn't know the new mask yet, would leave it to this core,
        // though others could take it.
        if (writes.isBusy && isMaskedBy(priorityMask, pending.priority))
            release();
    }
}

std::uint32_t CPUInterface::readICC_BPR(unsigned group) const
{
    if (group == 0)
        return binaryPoint0;
    return bank().commonBinaryPoint && !isAtEL3() ? std::min(binaryPoint0 + isNonSecureBank(), 7u) : bank().binaryPoint1;
}

void CPUInterface::writeICC_BPR(std::uint32_t value, unsigned group)
{
    const bool isCommon = group == 1 && bank().commonBinaryPoint && !isAtEL3();
    if (group == 0 || (isCommon && !isNonSecureBank()))
        binaryPoint0 = std::max(value & 7, lowestBinaryPoint);
    else if (!isCommon)
        bank().binaryPoint1 = std::max(value & 7, std::min(lowestBinaryPoint + isNonSecureBank(), 7u));
    else
        traces.fire(InterfaceEvent::WriteIgnored, value, "ICC_BPR1_EL1");
    causeEffects(Signals);
}

std::uint64_t CPUInterface::readICC_APR(unsigned group, unsigned index) const
{
    if (group == 0)
        return active.read(Group::Zero, index);
    const Group own = groupOf(group);
    const bool isNonMaskable = index == 0 && hasNonMaskable && active.isNonMaskable(own);
    return std::uint64_t{isNonMaskable} << 63 | active.read(own, index, isNonSecure() && hasSecurity());
}

void CPUInterface::writeICC_APR(std::uint32_t value, unsigned group, unsigned index)
{
    const bool isOwn = group == 1 && isNonSecureBank();
    wrote(group ? "ICC_AP1R" : "ICC_AP0R", index, "_EL1");
    writePriorities(value, groupOf(group), index, group == 1 && isNonSecure() && hasSecurity(), isOwn);
    update();
}

// --- Control

std::uint32_t CPUInterface::readICC_IGRPEN(unsigned group) const
{
    return enabled[groupOf(group)];
}

void CPUInterface::writeICC_IGRPEN(std::uint32_t value, unsigned group)
{
    enabled[groupOf(group)] = value & 1;
    causeEffects(Signals | Enables);
}

void CPUInterface::writeICC_IGRPEN1_EL3(std::uint32_t value)
{
    enabled.nonSecureGroup1 = value & 1;
    enabled.secureGroup1 = value >> 1 & 1;
    causeEffects(Signals | Enables);
}

std::uint32_t CPUInterface::commonControl() const
{
    return priorityHint << 6 | (priorityBits - 1) << 8 | longIds << 11 | reportsErrors << 14 | affinity3 << 15 | rangeSelector << 18 | extendedRange << 19;
}

void CPUInterface::setPriorityHint(std::uint32_t control)
{
    if (!hasFixedPriorityHint)
        priorityHint = control >> 6 & 1;
}

std::uint32_t CPUInterface::readICC_CTLR_EL1() const
{
    return commonControl() | bank().commonBinaryPoint | bank().endMode << 1;
}

void CPUInterface::writeICC_CTLR_EL1(std::uint32_t value)
{
    bank().endMode = value & 2 ? DropsPriorityOnly : DeactivatesToo;
    if (!hasSecurity()) {
        bank().commonBinaryPoint = value & 1;
        setPriorityHint(value);
    }
    causeEffects(Signals);
}

std::uint32_t CPUInterface::readICC_CTLR_EL3() const
{
    return commonControl() | banks[false].commonBinaryPoint | banks[true].commonBinaryPoint << 1 | endModeEL3 << 2 | banks[false].endMode << 3
           | banks[true].endMode << 4 | routingModifier << 5 | hasFixedSecurity << 17;
}

void CPUInterface::writeICC_CTLR_EL3(std::uint32_t value)
{
    const auto modeAt = [value](unsigned bit) { return value >> bit & 1 ? DropsPriorityOnly : DeactivatesToo; };
    banks[false].commonBinaryPoint = value & 1;
    banks[true].commonBinaryPoint = value >> 1 & 1;
    endModeEL3 = modeAt(2);
    banks[false].endMode = modeAt(3);
    banks[true].endMode = modeAt(4);
    routingModifier = value >> 5 & 1 && !hasFixedSwitches;
    setPriorityHint(value);
    causeEffects(Signals);
}

void CPUInterface::setBypassSwitches(std::uint32_t value)
{
    fiqBypass.isDisabled = value >> 1 & 1 || !hasBypass;
    irqBypass.isDisabled = value >> 2 & 1 || !hasBypass;
}

// Called when ICC_SRE is written. It also concerns the guest, which can't choose how interrupts are signalled to it if it uses system
// registers.
void CPUInterface::systemRegisterEnablesChanged()
{
    guest.systemRegistersChanged();
    causeEffects(Signals | GuestSignals);
}

std::uint32_t CPUInterface::readICC_SRE_EL1() const
{
    return usesSystemRegisters(1, isNonSecureBank()) | switches();
}

void CPUInterface::writeICC_SRE_EL1(std::uint32_t value)
{
    if (!core.features.hasEL2 && (!core.features.hasEL3 || distributorHasNoSecurity))
        setBypassSwitches(value);
    const bool isFixed = isNonSecureBank() ? hasFixedGuestSwitch : hasFixedSwitches;
    if (!isFixed && usesSystemRegisters(isNonSecureBank() ? 2 : 3, isNonSecureBank()))
        bank().usesSystemRegisters = value & 1;
    systemRegisterEnablesChanged();
}

std::uint32_t CPUInterface::readICC_SRE_EL2() const
{
    return usesSystemRegisters(2, true) | switches() | !trapsToEL2 << 3;
}

void CPUInterface::writeICC_SRE_EL2(std::uint32_t value)
{
    trapsToEL2 = !(value >> 3 & 1) && !neverTrapsToEL2;
    if (!core.features.hasEL3 || distributorHasNoSecurity)
        setBypassSwitches(value);
    if (!hasFixedSwitches && systemRegistersEL3)
        systemRegistersEL2 = value & 1;
    systemRegisterEnablesChanged();
}

std::uint32_t CPUInterface::readICC_SRE_EL3() const
{
    return systemRegistersEL3 | switches() | !trapsToEL3 << 3;
}

void CPUInterface::writeICC_SRE_EL3(std::uint32_t value)
{
    trapsToEL3 = !(value >> 3 & 1) && !neverTrapsToEL3;
    setBypassSwitches(value);
    if (!hasFixedSwitches && !(switchesOnce && systemRegistersEL3))
        systemRegistersEL3 = value & 1;
    systemRegisterEnablesChanged();
}

// --- Software-generated interrupts

void CPUInterface::writeICC_SGIR(std::uint64_t value, SGIRegister reg)
{
    const auto field = [value](unsigned msb, unsigned lsb) { return value >> lsb & ((1u << (msb - lsb + 1)) - 1); };
    const bool toAllOthers = field(40, 40);
    Command command(Command::GenerateSGI);
    command.set(5, 4, reg);
    command.set(6, !isAtEL3() && groupOf(1) == Group::NonSecureOne);
    command.set(7, toAllOthers);
    command.set(15, 12, field(27, 24));
    if (!toAllOthers) {
        command.set(31, 16, field(15, 0));
        command.set(39, 32, field(23, 16));
        command.set(47, 40, field(39, 32));
        if (affinity3) {
            command.set(8, field(55, 48) != 0);
            command.set(55, 48, field(55, 48));
        }
        if (rangeSelector) {
            if (field(47, 44) && !redistributorHasRange)
                traces.fire(InterfaceEvent::RangeUnsupported);
            command.set(9, field(47, 44) != 0);
            command.set(59, 56, field(47, 44));
        }
    }
    if (delaysEffects)
        waitingInterrupts.push_back(command.word());
    else
        submit(softwareInterrupts, command);
}

}
