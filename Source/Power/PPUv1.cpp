/*
 * Models a unit that controls the power and operating modes of a device. Software writes a policy,
 * the device reports its activity, and both lead to a request on the device's channel, whose
 * answer becomes status, interrupts and trace events. Policy writes run through applyPolicy and
 * evaluatePolicy, activity and wake requests through handleActivity. The device may report again
 * while it answers, which is only noted then, so a path that can send a request ends with
 * updateLater to catch up. The policy is what software wants, the status what the device has; they
 * differ while a transition waits or activity holds a higher mode.
 */
#include "Power/PPUv1.h"

#include "Framework/ParameterMap.h"
#include "Framework/SimulationContext.h"
#include "Framework/Version.h"
#include "Power/PPUv1Factory.h"
#include "Registry/ComponentRuntimeParameters.h"
#include "Registry/TargetInfoPeripheral.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

namespace {

// Sets of modes are words with one bit for each mode, at the position of the mode's number. The
// device's activity has the same form in its low bits, so the two can be combined directly.
constexpr std::uint32_t bitOf(PowerMode mode) { return 1u << static_cast<unsigned>(mode); }
// The power modes above this one, a bit for each
constexpr std::uint32_t above(PowerMode mode) { return 0x7FF & ~(2 * bitOf(mode) - 1); }

// Leaving an emulated mode for the real one is a case of its own: a lock doesn't hold it back, it
// doesn't engage the lock, and it has its own interrupts for acceptance and denial.
constexpr bool isEmulatedExit(PowerMode from, PowerMode to)
{
    return (from == PowerMode::OffEmulated && to == PowerMode::Off)
        || (from == PowerMode::MemoryRetentionEmulated && to == PowerMode::MemoryRetention);
}

std::uint32_t resetValue(const kq::ParameterMap &parameters, const char *name, std::uint32_t otherwise = 0)
{
    return parameters.findNumber(name, otherwise);
}

// The bits of PPU_IDR0 that tell whether a mode is supported, as a static policy and as a dynamic one, and the parameter that decides it.
// Without a parameter, the parameter for the whole register does.
const struct ModeRow {
    PowerMode mode;
    std::uint8_t staticBit, dynamicBit; // 0: there is none
    const char *parameter;
} modeRows[] = {
    {PowerMode::Off, 8, 20, "dynamic_off"},
    {PowerMode::OffEmulated, 9, 21, nullptr},
    {PowerMode::MemoryRetention, 10, 22, "mem_ret"},
    {PowerMode::MemoryRetentionEmulated, 11, 23, nullptr},
    {PowerMode::LogicRetention, 12, 24, "logic_ret"},
    {PowerMode::MemoryOff, 13, 25, "mem_off"},
    {PowerMode::FullRetention, 14, 26, "full_ret"},
    {PowerMode::FunctionalRetention, 15, 27, "func_ret"},
    {PowerMode::On, 16, 28, "dynamic_on"},
    {PowerMode::WarmReset, 17, 29, "dynamic_warm_reset"},
    {PowerMode::DebugRecovery, 18, 0, nullptr},
};

std::uint32_t identify(const kq::ParameterMap &parameters)
{
    // The mask keeps the mode bits, 8 to 18 and 20 to 29, of the configured value. Bits 4 to 7 are
    // the highest operating mode that writePolicy accepts, and bits 0 to 3 the number of device
    // channels.
    std::uint32_t word = (resetValue(parameters, "ppu_idr0_reset_value") & 0x3FF7FF00)
                       | (parameters.getUint32("num_opmode_cfg") & 15) << 4 | (parameters.getUint32("device_channels") & 15);
    for (const ModeRow &row : modeRows) {
        if (!row.parameter)
            continue;
        // Parameters named "dynamic_" are booleans and can't take the static policy away: false
        // gives 1, true gives 2. The others are numbers, where 0 means that the mode isn't
        // supported at all.
        const bool isPlain = std::string_view(row.parameter).starts_with("dynamic_");
        std::uint32_t support = parameters.getUint32(row.parameter); // 1: static policy only, 2: dynamic, too
        if (isPlain)
            support = parameters.getBool(row.parameter) ? 2 : 1;
        else if (row.mode == PowerMode::LogicRetention && parameters.getUint32("device_channels"))
            support = 0;
        // Both bits are replaced, whatever the configured value had. For "mem_ret", 2 sets bits 10
        // and 22, 1 sets bit 10 and clears 22, and 0 clears both. A row with a parameter needs a
        // dynamicBit other than 0, or this would change the number of device channels.
        const std::uint32_t bits = 1u << row.staticBit | 1u << row.dynamicBit;
        word = (word & ~bits) | (support ? 1u << row.staticBit : 0) | (support == 2 ? 1u << row.dynamicBit : 0);
    }
    return word;
}

// Turns one column of the table into a set of modes. With the column dynamicBit, a set bit 22 in
// the identification becomes bitOf(MemoryRetention). A column entry of 0 is skipped, since bit 0
// of the register belongs to another field.
std::uint32_t modesIn(std::uint32_t identification, std::uint8_t ModeRow::*bit)
{
    std::uint32_t modes = 0;
    for (const ModeRow &row : modeRows)
        if (row.*bit && identification >> row.*bit & 1)
            modes |= bitOf(row.mode);
    return modes;
}

}

const kq::EnumName PPUv1::transitionNames[] = {
    {0, "TRANS_START"}, {1, "TRANS_PEND"}, {2, "TRANS_RESUME"}, {3, "TRANS_ACCEPT"}, {4, "TRANS_DENY"}, {5, "TRANS_UNSUPPORTED"}, {6, "TRANS_IGNORED"},
};
const kq::EnumName PPUv1::lockNames[] = {{0, "LOCK_ENABLE"}, {1, "LOCK_DISABLE"}, {2, "LOCK_DISABLE_ONETIME"}, {3, "LOCK_ACTIVE"}};
const kq::EnumName PPUv1::activityNames[] = {{0, "RECEIVE_SIG"}, {1, "SEND_SIG"}, {2, "RECEIVE_WAKEUP_SIG"}};

// Debuggers use the same accesses as the guest.
struct PPUv1::View final : kq::OskiBase, private kq::ComponentRuntimeParameters {
    explicit View(PPUv1 &unit)
        : OskiBase(unit.getHierarchicalName(), unit.getSimulationContext()->getHostComponent(), unit.traces)
        , ComponentRuntimeParameters(powerPolicyUnitParameters(), unit.parameters, getComponentPort(), unit)
    {
        zorvane::copyText(features.targetName, "PPUv1");
        zorvane::copyText(features.targetVersion, quorinVersion);
        describe(getPowerUnits().front().getParts("", 0).front());
        // The registers share these two functions. A register's id is its offset, and the offset
        // passed in tells them apart.
        const auto functions = std::make_shared<RegisterFunctions>(RegisterFunctions{
            .read = [&unit](std::uint32_t offset, std::uint64_t *value) {
                unit.frame.read(offset, 4, *value, {});
                return zorvane::OskiStatusOk;
            },
            .write = [&unit](std::uint32_t offset, const std::uint64_t *value) {
                unit.frame.write(offset, 4, *value, {});
                return zorvane::OskiStatusOk;
            },
        });
        unit.frame.forEachRegister([&](const char *, const qx::FrameRegister &reg) {
            AddRegister({.name = reg.name(), .description = reg.description(), .groups = "Default", .id = reg.offset,
                         .access = reg.canWrite ? zorvane::OskiAccess::ReadWrite : zorvane::OskiAccess::ReadOnly, .functions = functions});
        });
    }
};

// Members are initialised in the order of their declaration in the class, so that order matters
// here: identification0 has to come before the two mode sets taken from it, accessTraces before
// the frame that is given its address, and frame and traces before view, whose constructor uses
// both. In identification1, the mask 0x373 leaves bits 2 and 10 free for the two parameters.
PPUv1::PPUv1(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &given)
    : Component(instanceName, context)
    , parameters(given)
    , isForCore(parameters.getBool("is_core_ppu"))
    , deviceStartsItself(resetValue(parameters, "device_starts_itself") != 0)
    , hasLock(parameters.getBool("lock_support"))
    , reportsOnlyLocks(parameters.getBool("RevD_support"))
    , identification0(identify(parameters))
    , identification1((resetValue(parameters, "ppu_idr1_reset_value") & 0x373) | hasLock << 2 | parameters.getBool("op_active_cfg") << 10)
    , implementer(resetValue(parameters, "ppu_iidr_reset_value", 0x43B))
    , staticModes(modesIn(identification0, &ModeRow::staticBit))
    , dynamicModes(modesIn(identification0, &ModeRow::dynamicBit))
    , slave(colonQualifiedName("busslave"), context, 0x10000, 3)
    , delayedWake(colonQualifiedName("delayed wake request"), context)
    , statusUpdate(colonQualifiedName("notify ppuhwstat update"), context)
    , transitionTrace("transition_status", "The current PPU transition status is %{STATUS}.", {{"STATUS", "The status of PPU transition", transitionNames}})
    , lockTrace("lock_status", "The current PPU OFF lock status is %{STATUS}.", {{"STATUS", "The status of PPU OFF lock", lockNames}})
    , activityTrace("pactive_port_status", "Detected PACTIVE port signal change %{PORT_STATUS} with value %{SIG_VALUE:x}.",
                    {{"PORT_STATUS", "The status of PPU PACTIVE port", activityNames}, {"SIG_VALUE", "The value of PACTIVE signal"}})
    , wakeFailureTrace("wakerequest_failed", "The wakerequest failed and PPU_ISR is %{PPU_ISR}, PPU_IESR is %{PPU_IESR}.",
                       {{"PPU_ISR", "The value of PPU_ISR when wakerequest is failed"}, {"PPU_IESR", "The value of PPU_IESR when wakerequest is failed"}})
    , registersTrace("key_registers_value_when_power_state_change", "trace the key register value when power state may change",
                     {{"Source", ""}, {"PPU_PWSR", ""}, {"PPU_PWPR", ""}, {"PPU_IESR", ""}, {"PPU_ISR", ""}, {"PPU_DISR", ""}})
    , wakeTrace("receive_wakerequest", "trace the wakerequest event", {{"Wakerequest", "PPU is receiving Wakerequest"}})
    , accessTraces("PPU")
    , frame(*this, registerRows(), &accessTraces)
    , traces("PPUv1", quorinVersion)
    , view(std::make_unique<View>(*this))
    , checkpoint(std::make_unique<CheckpointVector>(*view))
{
    publishPeerPort("qxbus_s", slave.findPort("qxbus_s"));
    publishPeerPort("devpactive", channel);
    publishPeerPort("wakerequest", wakeInput);
    publishPeerPort("irq", interruptOutput);
    publishPeerPort("powerdown", powerDownOutput);
    publishPeerPort("ppuhwstat", statusOutput);
    publishPeerPort("reset_in", resetInput);
    // Joins the bus slave's inner side to this unit, so that bus accesses arrive in read and
    // write. Debug accesses get the same functions.
    kq::connectPorts(slave.findPort("device"), device);
    device.read.addBehaviour<&PPUv1::read>(this);
    device.debugRead.addBehaviour<&PPUv1::read>(this);
    device.write.addBehaviour<&PPUv1::write>(this);
    device.debugWrite.addBehaviour<&PPUv1::write>(this);
    channel.pactive.addBehaviour<&PPUv1::onDeviceActive>(this);
    wakeInput.setValue.addBehaviour<&PPUv1::onWakeRequest>(this);
    resetInput.setValue.addBehaviour<&PPUv1::onReset>(this);
    delayedWake.callback.signal.addBehaviour<&PPUv1::onDelayedWake>(this);
    statusUpdate.callback.signal.addBehaviour<&PPUv1::reportStatus>(this);
    control.reset.addBehaviour<[](PPUv1 *unit, int) { unit->reset(); }>(this);
    control.populateOskiMap.addBehaviour<&PPUv1::populateOskiMap>(this);

    accessTraces.publish(traces);
    for (kq::EventSourceBase *const source : std::initializer_list<kq::EventSourceBase *>{&transitionTrace, &lockTrace, &activityTrace, &wakeFailureTrace, &registersTrace, &wakeTrace})
        traces.addTraceSource(source);
    checkpoint->add(*this, nullptr, &savedParameters);
    view->registerInterface("CheckpointInterface0", 0, checkpoint.get());
    registerOskiInterface("", view.get());
}

// Defined here because View is only a complete type in this file, and destroying it needs that.
PPUv1::~PPUv1() = default;

// Only the start of the reset signal counts; its release changes nothing.
void PPUv1::onReset(kq::Signal::State level)
{
    if (level == kq::Signal::Set)
        reset();
}

// deviceActive keeps its value, since the device only reports changes.
void PPUv1::reset()
{
    // wasOn has to be read before status is cleared below.
    const bool isOn = parameters.getBool("default_power_state_on"), wasOn = status.power == PowerMode::On;
    isPowerDynamic = parameters.getBool("default_pwr_dyn_en");
    isOperatingDynamic = parameters.getBool("default_op_dyn_en");
    isPending = isLockEngaged = wasLocked = isWakeDelayed = false;
    status = {};
    policy = {};
    policy.power = isOn ? PowerMode::On : PowerMode::Off;
    policy.operating = parameters.getUint32("default_op_policy") & 15;
    policy.isPowerDynamic = isPowerDynamic;
    policy.isOperatingDynamic = isOperatingDynamic;
    // A set bit suppresses its interrupt in raise. The ones named here start suppressed whatever
    // the parameters say.
    interruptMask = (resetValue(parameters, "ppu_imr_reset_value") & 0x3F) | StaticAccepted | EmulatedAccepted | EmulatedDenied | LockedOff;
    additionalMask = (resetValue(parameters, "ppu_aimr_reset_value") & 0x1F) | DynamicAccepted | DynamicDenied | StaticPowerPolicy | StaticOperatingPolicy;
    interrupts = additionalInterrupts = powerEdges = operatingEdges = 0;
    stored = {};
    stored[PowerControl] = resetValue(parameters, "ppu_pwcr_reset_value") & 0xFF07FFFF;
    // Neither Off nor On, the two modes that a reset can set up, so the next reportStatus finds a
    // difference and sends the mode even if it was the last one sent.
    reportedStatus = PowerMode::OffEmulated;

    powerDownOutput.drive(!isOn);
    if (!isOn)
        return;
    // A core that a reset of the simulation has started refuses the request to switch it on. Software finds the registers as if it had accepted.
    const bool startsItself = isForCore && deviceStartsItself;
    // Makes status and policy agree on On without asking the device, and raises the interrupts and
    // drives the output as for an accepted request.
    const auto noteThatItIsOn = [this] {
        const Modes before = status;
        status.power = policy.power = PowerMode::On;
        reportAccepted(before, status);
    };
    // A core that was on is taken to be on still, so evaluatePolicy doesn't ask it to switch on.
    if (startsItself && wasOn)
        noteThatItIsOn();
    evaluatePolicy();
    // The refusal has left interrupts behind and has set a static policy back to the old mode. The
    // interrupts go first, so that those raised by noteThatItIsOn are the ones that stay.
    if (startsItself && status.power != PowerMode::On) {
        clearInterrupts(~0u);
        clearAdditionalInterrupts(~0u);
        noteThatItIsOn();
    }
    updateLater();
}

void PPUv1::serialize(const char *, cp::SerializationInterface *serializer)
{
    // A policy is stored as its register word, so word and of have to remain inverses, or a
    // checkpoint would restore other values.
    const auto policyField = [serializer](const char *name, Policy &value) { cp::fieldBy(*serializer, name, value.word(), [&](std::uint32_t word) { value = Policy::of(word); }); };
    policyField("policy", policy);
    policyField("status", status);
    for (const auto &[name, value] : std::initializer_list<std::pair<const char *, bool *>>{
             {"is_power_dynamic", &isPowerDynamic}, {"is_operating_dynamic", &isOperatingDynamic}, {"is_pending", &isPending},
             {"is_lock_engaged", &isLockEngaged}, {"was_locked", &wasLocked}, {"is_wake_delayed", &isWakeDelayed}})
        serializer->field(name, value);
    for (const auto &[name, value] : std::initializer_list<std::pair<const char *, std::uint32_t *>>{
             {"interrupt_mask", &interruptMask}, {"additional_mask", &additionalMask}, {"interrupts", &interrupts},
             {"additional_interrupts", &additionalInterrupts}, {"power_edges", &powerEdges}, {"operating_edges", &operatingEdges},
             {"device_active", &deviceActive}, {"active", &active}})
        serializer->field(name, value);
    cp::arrayField(*serializer, "registers", stored);
    cp::fieldAs<std::uint32_t>(*serializer, "reported_status", reportedStatus);
    enum : std::uint32_t { unknown, clear, set };
    // Three states are kept, because a wake input that has never reported a level differs from one
    // that is clear: onWakeRequest handles the first level in any case.
    cp::fieldBy(*serializer, "wake_request", isWoken ? *isWoken ? +set : +clear : +unknown,
                [this](std::uint32_t value) { isWoken = value == unknown ? std::nullopt : std::optional(value == set); });
    // Signals that were pending when the checkpoint was saved are sent now.
    if (!serializer->is_saving()) {
        // Signalling without need does no harm, since reportStatus compares with the mode reported
        // last.
        statusUpdate.signal();
        if (isWakeDelayed)
            delayedWake.signal();
    }
}

// --- Transitions

PPUv1::Policy PPUv1::Policy::of(std::uint32_t word)
{
    // For example, 0x01031108 is power mode 8, dynamic and locked, with operating mode 3, also
    // dynamic. Other bits are dropped.
    Policy policy;
    policy.power = static_cast<PowerMode>(word & 15);
    policy.isPowerDynamic = word >> 8 & 1;
    policy.isLocked = word >> 12 & 1;
    policy.operating = word >> 16 & 15;
    policy.isOperatingDynamic = word >> 24 & 1;
    return policy;
}

std::uint32_t PPUv1::Policy::word() const
{
    return static_cast<std::uint32_t>(power) | isPowerDynamic << 8 | isLocked << 12 | operating << 16 | isOperatingDynamic << 24;
}

void PPUv1::writePolicy(std::uint32_t value)
{
    const Policy wanted = Policy::of(value);
    const std::uint32_t modes = wanted.isPowerDynamic ? dynamicModes : staticModes;
    // The set to check depends on the kind of policy, as a mode may be supported as a static
    // policy only. A policy that fails leaves the old one in force and sends no request. If bits 4
    // to 7 of the identification are 2, operating modes 0 to 2 pass.
    if (!(modes & bitOf(wanted.power)) || wanted.operating > (identification0 >> 4 & 15)) {
        transitionTrace.fire(Transition::Unsupported);
        return raise(UnsupportedPolicy);
    }
    policy = wanted;
    // The flags have to be taken over first, because evaluatePolicy chooses the target by
    // isPowerDynamic and isOperatingDynamic, not by the flags in the policy.
    applyPolicy();
    evaluatePolicy();
    updateLater();
    traceRegisters("doPWPRWrite(chk passed)");
}

void PPUv1::applyPolicy()
{
    // While a static step down waits, the flags of a new policy are held back, and evaluatePolicy
    // goes on with the old ones. The exception is a change to a dynamic policy that is still below
    // the current mode and blocked by the device's activity: it ends the wait, since a dynamic
    // target follows that activity anyway.
    if (isPending) {
        if (!policy.isPowerDynamic || isPowerDynamic || status.power <= policy.power || mayGoDown())
            return;
        isPending = false;
    }
    status.isPowerDynamic = isPowerDynamic = policy.isPowerDynamic;
    status.isOperatingDynamic = isOperatingDynamic = policy.isOperatingDynamic;
    // A lock needs a dynamic power policy. With a static one, the lock bit stays readable in the
    // policy but has no effect.
    isLockEngaged = hasLock && isPowerDynamic && policy.isLocked;
    if (isLockEngaged) {
        lockTrace.fire(Lock::Enabled);
        // In a mode this low the lock takes hold at once. From a higher one it does so when a
        // transition gets down here, through locksAt.
        if (status.power <= PowerMode::MemoryRetentionEmulated)
            lock();
    } else {
        wasLocked = std::exchange(status.isLocked, false);
        lockTrace.fire(Lock::Disabled);
    }
}

// Brings the status towards the policy, as far as the device's activity, a lock and the device's
// answer permit. The target is worked out first, then at most one request is sent for power and
// operating mode together.
void PPUv1::evaluatePolicy()
{
    transitionTrace.fire(Transition::Started);
    const Modes from = status;
    Modes to = policy;
    if (isPowerDynamic) {
        // With a dynamic policy, the policy's mode is only the lower limit, and activity can raise
        // the target above it.
        to.power = dynamicPowerMode();
    } else if (from.power > policy.power && !mayGoDown()) {
        // No request is sent yet. The next activity in handleActivity clears the flag and
        // evaluates the policy again.
        isPending = true;
        return transitionTrace.fire(Transition::Pending);
    }
    if (isOperatingDynamic)
        to.operating = dynamicOperatingMode();
    // A lock holds the power mode, but the operating mode may still change, so such a request goes
    // on with the old power mode. If there is nothing else to change, LockedOff is raised, though
    // not when the device had been locked before the latest change of the lock.
    if (status.isLocked && !isEmulatedExit(from.power, to.power)) {
        if (to.operating == from.operating) {
            if (!wasLocked)
                raise(LockedOff);
            return;
        }
        to.power = from.power;
    }
    // A device that stays off isn't asked. Its operating mode is simply noted, without an
    // interrupt.
    if (from.power == PowerMode::Off && to.power == PowerMode::Off) {
        status.operating = to.operating;
        return transitionTrace.fire(Transition::Ignored);
    }

    if (!request(to)) {
        // After a refusal, the static parts of the policy fall back to what the device has, so
        // software reads the mode that is really in force. Dynamic parts keep their lower limit
        // for the next activity.
        if (!isPowerDynamic)
            policy.power = status.power;
        if (!isOperatingDynamic)
            policy.operating = status.operating;
        if (locksAt(from.power, from.power, to.power))
            lock();
        reportDenied(from, to);
        return transitionTrace.fire(Transition::Denied);
    }
    // Only the power and operating modes are assigned; the flags in status for dynamic policies
    // and the lock stay. This has to come before reportAccepted, which drives "powerdown" from the
    // new status.
    static_cast<Modes &>(status) = to;
    if (locksAt(to.power, from.power, to.power))
        lock();
    reportAccepted(from, to);
    transitionTrace.fire(Transition::Accepted);
    // A dynamic policy may have been held back by applyPolicy while a static step was waiting. It
    // takes effect now that the step is done. The second evaluation can't get here again, because
    // isPowerDynamic is set by then.
    if (!isPending && !isPowerDynamic && policy.isPowerDynamic) {
        status.isPowerDynamic = isPowerDynamic = true;
        if (dynamicPowerMode() != status.power) // the device has asked for another mode before
            evaluatePolicy();
    }
}

// Changes to the modes that the device itself has asked for.
void PPUv1::changeDynamically(Modes to)
{
    transitionTrace.fire(Transition::Started);
    const Modes from = status;
    if (!request(to)) {
        raise(DynamicDenied);
        if (locksAt(from.power, from.power, to.power))
            lock();
        return transitionTrace.fire(Transition::Denied);
    }
    static_cast<Modes &>(status) = to;
    // Needs the new status, which it compares with the old mode.
    drivePowerDown(from.power);
    raise(DynamicAccepted);
    const bool locks = locksAt(to.power, from.power, to.power);
    // Coming down to the policy's mode raises LockedOff even without a lock, unless
    // reportsOnlyLocks is set. Then the lock has to take hold as well.
    if ((locks || !reportsOnlyLocks) && isPowerDynamic && to.power == policy.power)
        raise(LockedOff);
    if (locks)
        lock();
    transitionTrace.fire(Transition::Accepted);
}

bool PPUv1::request(Modes wanted)
{
    // Compares the power and operating modes only. A device that already has them isn't asked, and
    // the answer counts as accepted.
    if (wanted == status)
        return true;
    activityTrace.fire(Activity::Sent, wanted.word());
    // The device may call onDeviceActive before prequest returns. With the flag set, such a call
    // only stores the word and can't start a second request inside this one.
    isRequesting = true;
    const kq::PChannel::presp_t answer = channel.prequest(wanted.word());
    isRequesting = false;
    return answer == kq::PChannel::Accept;
}

// Drives "powerdown". A device that starts by itself needs it, too, to be released.
void PPUv1::drivePowerDown(PowerMode before)
{
    // Modes between On and Off leave the output as it is. On the way from On through a retention
    // mode to Off, it changes only at Off.
    if (status.power != before && (status.power == PowerMode::On || status.power == PowerMode::Off))
        powerDownOutput.drive(status.power == PowerMode::Off);
}

void PPUv1::reportAccepted(Modes from, Modes to)
{
    drivePowerDown(from.power);
    // Such an exit raises this one interrupt and none of those below.
    if (isEmulatedExit(from.power, to.power))
        return raise(EmulatedAccepted);

    // A part of the policy is reached if this transition changed the mode and it now equals the
    // policy's. Power and operating mode are judged apart, so if a static power mode and a dynamic
    // operating mode change together, both StaticAccepted and DynamicAccepted are raised.
    const bool powerChanged = from.power != to.power, operatingChanged = from.operating != to.operating;
    const bool reachesPower = !isPowerDynamic && powerChanged && to.power == policy.power;
    const bool reachesOperating = !isOperatingDynamic && operatingChanged && to.operating == policy.operating;
    if (reachesPower || reachesOperating)
        raise(StaticTransition);
    if (reachesPower)
        raise(StaticPowerPolicy);
    if (reachesOperating)
        raise(StaticOperatingPolicy);
    if ((!isPowerDynamic && powerChanged) || (!isOperatingDynamic && operatingChanged))
        raise(StaticAccepted);
    if ((isPowerDynamic && powerChanged) || (isOperatingDynamic && operatingChanged)) {
        raise(DynamicAccepted);
        if ((locksAt(to.power, from.power, to.power) || !reportsOnlyLocks) && isPowerDynamic && to.power == policy.power)
            raise(LockedOff);
    }
}

void PPUv1::reportDenied(Modes from, Modes to)
{
    if (isEmulatedExit(from.power, to.power))
        return raise(EmulatedDenied);
    // Compares with the target that was asked for and not with the policy, since evaluatePolicy
    // has already set the static parts of the policy back.
    const bool powerChanges = from.power != to.power, operatingChanges = from.operating != to.operating;
    if (!isPowerDynamic && powerChanges)
        raise(StaticPowerPolicy);
    if (!isOperatingDynamic && operatingChanges)
        raise(StaticOperatingPolicy);
    if ((!isPowerDynamic && powerChanges) || (!isOperatingDynamic && operatingChanges)) {
        raise(StaticTransition);
        raise(StaticDenied);
    }
    if ((isPowerDynamic && powerChanges) || (isOperatingDynamic && operatingChanges))
        raise(DynamicDenied);
}

// False if the device still needs a mode above that of the policy, or one that only a static policy can give it.
bool PPUv1::mayGoDown() const
{
    // With the device in mode 8 and a policy of mode 2, the second part looks for activity in
    // modes 3 to 8, and the first for activity in modes 9 and 10, as far as a static policy
    // supports them. Activity at or below the policy's mode doesn't hold anything up.
    return !(active & staticModes & above(status.power)) && !(active & above(policy.power) & ~above(status.power));
}

PowerMode PPUv1::dynamicPowerMode() const
{
    // A core with an active wake request isn't switched off, since it would be woken at once.
    const bool staysOn = isForCore && status.power == PowerMode::On && isWoken.value_or(false);
    // The highest active mode wins, if it is above the policy's and supported dynamically.
    // Activity for modes 3 and 5 is 0x28, whose bit width of 6 gives mode 5. Without such
    // activity, the policy's mode applies.
    const std::uint32_t modes = (active | (staysOn ? bitOf(PowerMode::On) : 0)) & dynamicModes & above(policy.power);
    return modes ? static_cast<PowerMode>(std::bit_width(modes) - 1) : policy.power;
}

// The device's inputs are either the number of the mode, or one for each mode.
std::uint8_t PPUv1::dynamicOperatingMode() const
{
    // Inputs of 0x04 mean mode 4 if they are a number. As one input for each mode, they have a bit
    // width of 3 and mean mode 3. No input gives 0, and the policy's mode is the lower limit.
    constexpr std::uint32_t inputsAreNumber = 1 << 10;
    const std::uint32_t inputs = active >> 16 & 0xFF;
    return std::max<std::uint8_t>(policy.operating, identification1 & inputsAreNumber ? inputs & 15 : std::bit_width(inputs));
}

// reached is the mode the device has after its answer: the old one if it refused, the new one if
// it accepted. So a refused request to leave a low mode locks the device again.
bool PPUv1::locksAt(PowerMode reached, PowerMode from, PowerMode to) const
{
    return isLockEngaged && reached <= PowerMode::MemoryRetentionEmulated && !isEmulatedExit(from, to);
}

void PPUv1::lock()
{
    // wasLocked keeps the state from before this call. It becomes true if the device was locked
    // already, which stops evaluatePolicy from raising LockedOff again and again.
    wasLocked = std::exchange(status.isLocked, true);
    lockTrace.fire(Lock::Active);
}

// Unlocks the device once. It is locked again when it is off the next time.
void PPUv1::unlock(std::uint32_t value)
{
    stored[Unlock] = value;
    if (!value)
        return;
    // isLockEngaged stays set, so evaluatePolicy may lock the device again at once if it doesn't
    // get out of the low modes.
    wasLocked = std::exchange(status.isLocked, false);
    evaluatePolicy();
    lockTrace.fire(Lock::DisabledOnce);
    updateLater();
}

// --- Activity that the device reports, and wake requests

std::uint32_t PPUv1::wakeBits() const
{
    // A wake request enters the activity word as if the device had asked for On. Without one, the
    // bit for Off is given.
    return bitOf(isWoken.value_or(false) ? PowerMode::On : PowerMode::Off);
}

// What the device reports during a request is handled when the request has changed the mode.
void PPUv1::onDeviceActive(std::uint32_t word)
{
    const std::uint32_t before = std::exchange(deviceActive, word);
    if (isRequesting) {
        // Several reports during one request add up to one flag, and only the last word is kept. A
        // word that was already known needs no second look.
        hasReportedMeanwhile |= word != before;
        return;
    }
    handleActivity(word | (isForCore && !isOff() ? 0 : wakeBits()));
}

void PPUv1::onWakeRequest(kq::Signal::State level)
{
    const bool isAsserted = level == kq::Signal::Set;
    // Before the first level arrives, isWoken is empty and equals neither value, so even an
    // initial clear level is handled.
    if (isWoken == isAsserted)
        return;
    isWoken = isAsserted;
    wakeTrace.fire(isAsserted ? "Set" : "CLR");
    if (isAsserted)
        activityTrace.fire(Activity::Woken, 1u);
    if (isRequesting) { // handled later, like reports of the device
        hasReportedMeanwhile = true;
        return;
    }
    // A core that isn't off wakes up by itself.
    const bool isHeldBack = isAsserted && isForCore && !isOff();
    handleActivity(deviceActive | (isHeldBack ? 0 : wakeBits()));
    if (isAsserted && status.power != PowerMode::On)
        wakeFailureTrace.fire(interrupts, powerEdges);
}

void PPUv1::handleActivity(std::uint32_t word)
{
    activityTrace.fire(Activity::Received, word);
    const std::uint32_t before = std::exchange(active, word);
    // The wait is over for now. If the new activity still forbids the step down, evaluatePolicy
    // starts it again.
    if (!isPowerDynamic && isPending) {
        transitionTrace.fire(Transition::Resumed);
        isPending = false;
        evaluatePolicy();
    } else if (isPowerDynamic || isOperatingDynamic) {
        // Only a part with a dynamic policy follows the activity; the other keeps its present
        // mode.
        const Modes to{isPowerDynamic ? dynamicPowerMode() : status.power, isOperatingDynamic ? dynamicOperatingMode() : status.operating};
        // A locked device gets no request from activity, except to leave an emulated mode.
        if (!status.isLocked || isEmulatedExit(status.power, to.power))
            changeDynamically(to);
    }
    reportEdges(before, word);
    updateLater();
    traceRegisters("handle_pactive");
}

void PPUv1::reportEdges(std::uint32_t before, std::uint32_t after)
{
    // Each input has two bits in chosen: 1 for a rising edge, 2 for a falling one, 3 for both. If
    // powerEdges is 8, input 1 has the value 2, so its fall from 1 to 0 sets edge bit 1, which
    // becomes interrupt bit 9.
    const auto edgesOf = [&](unsigned firstInput, unsigned count, std::uint32_t chosen) {
        std::uint32_t edges = 0;
        for (unsigned input = 0; input < count; ++input, chosen >>= 2) {
            const bool was = before >> (firstInput + input) & 1, is = after >> (firstInput + input) & 1;
            edges |= (chosen & (is && !was ? 1 : was && !is ? 2 : 0) ? 1u : 0) << input;
        }
        return edges;
    };
    const std::uint32_t edges = edgesOf(0, 10, powerEdges) << 8 | edgesOf(16, 8, operatingEdges) << 24;
    // The interrupt mask isn't asked here. These interrupts are switched on and off by the two
    // edge registers.
    interrupts |= edges;
    if (edges)
        interruptOutput.drive(true);
}

// Signals to the platform are only sent when the current call has returned. If a core has been switched off despite a wake request, it is
// woken by one of them.
void PPUv1::updateLater()
{
    // The flag is cleared before the stored word is replayed, so the replay ends unless the device
    // reports something new again. It runs through handleActivity and so comes back here, which is
    // why the signals below are left to that call.
    if (std::exchange(hasReportedMeanwhile, false))
        return onDeviceActive(deviceActive);
    statusUpdate.signal();
    if (isForCore && isWoken.value_or(false) && !isWakeDelayed && isOff()) {
        // Keeps further calls from signalling a second wake-up before the first has been handled.
        isWakeDelayed = true;
        delayedWake.signal();
    }
}

void PPUv1::onDelayedWake()
{
    isWakeDelayed = true; // a reset may have cleared it in between
    // The core may have left Off since the signal was sent. The flag remains set during
    // handleActivity, so its call of updateLater can't order yet another wake-up for a core that
    // refuses to wake.
    if (isForCore && isOff()) {
        handleActivity(deviceActive | wakeBits());
        if (isOff())
            wakeFailureTrace.fire(interrupts, powerEdges);
    }
    isWakeDelayed = false;
}

void PPUv1::reportStatus()
{
    // The connection is tested first, so that a mode counts as reported only if it could be sent.
    // The value has one bit for the mode: mode 8 is sent as 0x100.
    if (!statusOutput.setValue.isUnconnected() && std::exchange(reportedStatus, status.power) != status.power)
        statusOutput.drive(bitOf(status.power));
}

// --- Interrupts

void PPUv1::raise(Interrupt interrupt)
{
    // A masked interrupt is dropped, not kept back: clearing its mask bit later doesn't bring it
    // up.
    if (interruptMask & interrupt)
        return;
    interrupts |= interrupt;
    interruptOutput.drive(true);
}

void PPUv1::raise(AdditionalInterrupt interrupt)
{
    if (additionalMask & interrupt)
        return;
    additionalInterrupts |= interrupt;
    // This bit stands for all additional interrupts together. clearAdditionalInterrupts takes it
    // away with the last of them.
    interrupts |= Additional;
    interruptOutput.drive(true);
}

void PPUv1::clearInterrupts(std::uint32_t ones)
{
    interrupts &= ~ones;
    updateInterrupt();
}

void PPUv1::clearAdditionalInterrupts(std::uint32_t ones)
{
    additionalInterrupts &= ~ones;
    if (!additionalInterrupts)
        interrupts &= ~Additional;
    updateInterrupt();
}

void PPUv1::updateInterrupt()
{
    // The line falls only when both words are empty, so clearing one interrupt doesn't hide
    // another.
    if (!interrupts && !additionalInterrupts)
        interruptOutput.drive(false);
}

// --- Registers

void PPUv1::writePowerEdges(std::uint32_t value)
{
    constexpr unsigned on = static_cast<unsigned>(PowerMode::On);
    powerEdges = value;
    // If neither edge of the input for On is chosen any more, its interrupt is withdrawn. Bit 8 +
    // on is where reportEdges puts it.
    if (!(value >> 2 * on & 3))
        clearInterrupts(1u << (8 + on));
}

std::uint32_t PPUv1::readActivity() const
{
    // Moves the operating inputs from bits 16 to 23 up to bits 24 to 31, and leaves out the power
    // input for mode 0. Activity of 0x00020101 reads as 0x02000100.
    return (active >> 16 & 0xFF) << 24 | (active & 0x3FE);
}

void PPUv1::traceRegisters(const char *cause)
{
    registersTrace.fire(cause, status.word(), policy.word(), powerEdges, interrupts, readActivity());
}

template <PPUv1::Stored reg>
constexpr qx::FrameRow<PPUv1> PPUv1::storedRegister(std::uint32_t offset, const char *name, std::uint32_t mask)
{
    // The register is a template parameter, so the two functions need no captures.
    return {offset, name, [](PPUv1 &unit, const qx::RegisterAccess &) -> std::uint64_t { return unit.stored[reg]; },
            [](PPUv1 &unit, std::uint64_t value, const qx::RegisterAccess &) { unit.stored[reg] = static_cast<std::uint32_t>(value); },
            {.writable = mask}};
}

std::uint8_t PPUv1::readIdentification(const qx::RegisterAccess &access) const
{
    // PIDR0 to PIDR7: part 0x01D, revision 1, the implementer, and revisions of the chip
    const std::uint32_t company = 0x43B;
    // The implementer's number is spread over three bytes: 0x43B gives 0xB0 in byte 1, the low
    // bits of 0x1B in byte 2, and 0x04 in byte 4. Indices 5 to 7 read as 0.
    const std::uint8_t bytes[] = {0x1D, static_cast<std::uint8_t>((company & 15) << 4), static_cast<std::uint8_t>(1 << 4 | 1 << 3 | (company >> 4 & 7)), 0x10,
                                  static_cast<std::uint8_t>(company >> 8)};
    return access.index < std::size(bytes) ? bytes[access.index] : 0;
}

std::span<const qx::FrameRow<PPUv1>> PPUv1::registerRows()
{
    using P = PPUv1;
    using Access = qx::RegisterAccess;
    constexpr auto policyWord = [](P &unit, const Access &) -> std::uint64_t { return unit.policy.word(); };
    constexpr auto statusWord = [](P &unit, const Access &) -> std::uint64_t { return unit.status.word(); };
    constexpr auto nothing = qx::constant<0>;
    // Gives one byte for each register, lowest first: index 0 reads 0x0D, index 3 reads 0xB1.
    constexpr auto component = [](P &, const Access &access) -> std::uint64_t { return 0xB105F00D >> 8 * access.index & 0xFF; };
    // The table has to be static, since the span returned refers to it after the call. PPU_PIDR_#
    // has two rows, because numbers 4 to 7 lie at lower offsets than 0 to 3.
    static constexpr qx::FrameRow<P> rows[] = {
        {0x000, "PPU_PWPR", policyWord, qx::set<&P::writePolicy>, {.writable = 0x010F110F}},
        storedRegister<Emulation>(0x004, "PPU_PMER", 1),
        {0x008, "PPU_PWSR", statusWord, nullptr},
        {0x010, "PPU_DISR", qx::get<&P::readActivity>, nullptr},
        {0x014, "PPU_MISR", nothing, nullptr},
        {0x018, "PPU_STSR", nothing, nullptr},
        {0x01C, "PPU_UNLK", [](P &unit, const Access &) -> std::uint64_t { return unit.stored[Unlock]; }, qx::set<&P::unlock>, {.writable = 1}},
        storedRegister<PowerControl>(0x020, "PPU_PWCR", 0xFF07FFFF),
        storedRegister<PowerTest>(0x024, "PPU_PTCR", 3),
        {0x030, "PPU_IMR", qx::get<&P::interruptMask>, qx::set<&P::interruptMask>, {.writable = 0x3F}},
        {0x034, "PPU_AIMR", qx::get<&P::additionalMask>, qx::set<&P::additionalMask>, {.writable = 0x1F}},
        {0x038, "PPU_ISR", qx::get<&P::interrupts>, qx::set<&P::clearInterrupts>, {.merging = qx::Merging::Zero, .writable = 0xFF07FFBF}},
        {0x03C, "PPU_AISR", qx::get<&P::additionalInterrupts>, qx::set<&P::clearAdditionalInterrupts>, {.merging = qx::Merging::Zero, .writable = 0x1F}},
        {0x040, "PPU_IESR", qx::get<&P::powerEdges>, qx::set<&P::writePowerEdges>, {.writable = 0x3FFFFF}},
        {0x044, "PPU_OPSR", qx::get<&P::operatingEdges>, qx::set<&P::operatingEdges>, {.writable = 0xFFFF}},
        storedRegister<FunctionalRatio>(0x050, "PPU_FUNRR", 0xFF),
        storedRegister<FullRatio>(0x054, "PPU_FULRR", 0xFF),
        storedRegister<MemoryRatio>(0x058, "PPU_MEMRR", 0xFF),
        storedRegister<EntryDelay0>(0x160, "PPU_EDTR0", 0xFFFFFFFF),
        storedRegister<EntryDelay1>(0x164, "PPU_EDTR1", 0xFFFF),
        storedRegister<DeviceDelay0>(0x170, "PPU_DCDR0", 0xFFFFFF),
        storedRegister<DeviceDelay1>(0x174, "PPU_DCDR1", 0xFFFF),
        {0xFB0, "PPU_IDR0", qx::get<&P::identification0>, nullptr},
        {0xFB4, "PPU_IDR1", qx::get<&P::identification1>, nullptr},
        {0xFC8, "PPU_IIDR", qx::get<&P::implementer>, nullptr},
        {0xFCC, "PPU_AIDR", qx::constant<0x11>, nullptr},
        {0xFD0, "PPU_PIDR_#", qx::get<&P::readIdentification>, nullptr, {.count = 4, .first = 4}},
        {0xFE0, "PPU_PIDR_#", qx::get<&P::readIdentification>, nullptr, {.count = 4}},
        {0xFF0, "PPU_CIDR_#", component, nullptr, {.count = 4}},
    };
    return rows;
}

// Accesses have to be of whole registers. Those of debuggers are no different.
qx::Tx_Result PPUv1::read(qx::ReadTransaction transaction)
{
    const std::uint64_t bytes = transaction.record->beatSize();
    std::uint64_t value = 0;
    // Checked before the frame is asked, so that a refused access has no effect on a register and
    // leaves no trace event.
    if (bytes != 4 || transaction.address % 4)
        return qx::Tx_Result::SlaveError;
    frame.read(static_cast<std::uint32_t>(transaction.address), 4, value, {});
    std::memcpy(transaction.record->data, &value, 4);
    return qx::Tx_Result::Ok;
}

qx::Tx_Result PPUv1::write(qx::WriteTransaction transaction)
{
    const std::uint64_t bytes = transaction.record->beatSize();
    std::uint32_t value = 0;
    if (bytes != 4 || transaction.address % 4)
        return qx::Tx_Result::SlaveError;
    // The data is copied only after the size check, which makes sure that it has the four bytes
    // read here.
    std::memcpy(&value, transaction.record->data, 4);
    frame.write(static_cast<std::uint32_t>(transaction.address), 4, value, {});
    return qx::Tx_Result::Ok;
}
