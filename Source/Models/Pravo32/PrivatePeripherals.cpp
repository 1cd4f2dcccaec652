// The units that cores without generic timers find at the cluster's peripheral base: snoop control unit, interrupt controller,
// timers and watchdogs.

#include "Models/Pravo32/PrivatePeripherals.h"

#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Debug/PeripheralView.h"
#include "Framework/Component.h"
#include "Framework/EnvironmentVariables.h"
#include "Framework/ParameterMap.h"
#include "Framework/SerializedObjects.h"
#include "VGIC/VGICRegisters.h"
#include "VGIC/VGIC_Component.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace {

// Numbers from 16 to 31 belong to interrupts that a GIC keeps separately for each core, so even
// the shared global timer signals each core by itself.
enum Interrupt : unsigned { OfGlobalTimer = 27, OfPrivateTimer = 29, OfWatchdog = 30 };

// Offsets from the peripheral base, where the snoop control unit begins. The distributor has the second page, and every other unit has
// unitSize bytes.
constexpr std::uint32_t interruptInterface = 0x100, globalTimerFrame = 0x200, privateTimerFrame = 0x600, distributor = 0x1000, unitSize = 0x100;

// An access without attributes counts as Secure, since the null check leaves security false.
qx::RegisterAccess accessBy(std::uint32_t core, const qx::MemoryAttributes *attributes, bool isDebugger)
{
    return {.requester = core, .security = attributes && attributes->attributes & qx::MemoryAttributes::NonSecure, .isDebugger = isDebugger};
}

}

// Units are built first, then their reset values are read from the parameters, then each core gets
// its timer, debugger view and window. Handlers and ports come last, because both depend on the
// number of private timers. Only the R profile can have its units hidden by the environment
// variable; on other products they are reachable whatever it says.
PrivatePeripherals::PrivatePeripherals(kq::Component &cluster, const kq::ParameterMap &parameters, Products model, const SnoopControlUnit::Kind &kind, qx::Bus &mainBus,
                                       std::vector<CoreStateRuvel *> cores, VGIC_Component &controller)
    : cluster(cluster)
    , model(model)
    , controller(controller)
    , clock(cluster.colonQualifiedName("periph_clock"), cluster.getSimulationContext(), cores)
    , snoopControl(cluster, static_cast<unsigned>(cores.size()), kind,
                   std::array{&mainBus, &filteredBus, &peripheralBus, &fastBuses[0], &fastBuses[1], &fastBuses[2], &fastBuses[3]})
    , globalTimer(clock, static_cast<unsigned>(cores.size()), kind.isOfRProfile)
    , areReachable(!kind.isOfRProfile || !EnvironmentVariables::is_env_present("KORVEX_DISABLE_INTERNAL_PERIPHS"))
    , failsBetweenUnits(kind.isOfRProfile && kind.fastPorts == 0)
{
    // The number goes behind START or END, not behind the name: fast port 0 reads FPFILTERSTART0
    // and FPFILTEREND0.
    const auto windowOf = [&](const std::string &name, const std::string &number = {}) -> SnoopControlUnit::Window {
        return {parameters.getUint32(name + "START" + number), parameters.getUint32(name + "END" + number)};
    };
    snoopControl.filtersAtReset = parameters.getBool("FILTEREN");
    snoopControl.windowsAtReset[SnoopControlUnit::mainWindow] = windowOf("FILTER");
    if (kind.isOfRProfile)
        snoopControl.windowsAtReset[SnoopControlUnit::peripheralWindow] = windowOf("PFILTER");
    for (unsigned port = 0; port < kind.fastPorts; ++port)
        snoopControl.windowsAtReset[SnoopControlUnit::fastWindows + port] = windowOf("FPFILTER", std::to_string(port));
    // The timers, like the windows, are appended in the order of the cores, so that a core's
    // number is also its index in both lists. Units that the cores share enter the views with the
    // core's number in the top four bits, 0x20000000 for core 2; the private timers are separate
    // objects and need no such offset.
    for (std::uint32_t core = 0; core < cores.size(); ++core) {
        privateTimers.push_back(std::make_unique<PrivateTimer>(clock, core));
        PeripheralView &view = cores[core]->addUnit<PeripheralView>();
        view.add("Timer_WD", privateTimers[core]->registers, 0, core);
        view.add("SCU", snoopControl.registers, core << 28, core);
        VGICRegisterGroup::addTo(view, controller.getController(), core, true);
        view.add("Global_Timer", globalTimer.registers, core << 28, core);
        add(core);
    }
    if (!areReachable)
        std::fputs("Disabling_internal_periphs\n", stderr);
    connectTimers();
    publishPorts(cluster);
}

// The windows are allocated one by one, so the returned reference stays valid when the vector
// grows. The owner is bound to the device handlers as their first argument, while route does
// without it, because it answers alike for all windows.
qx::CoreWindow &PrivatePeripherals::add(std::uint32_t owner)
{
    const std::string name = cluster.colonQualifiedName("ppb" + std::to_string(windows.size()));
    qx::CoreWindow &window = *windows.emplace_back(std::make_unique<qx::CoreWindow>(name, cluster.getSimulationContext(), size));
    window.control.remap.addBehaviour<&PrivatePeripherals::route>(this);
    // read is overloaded, and the cast picks the version without the debugger flag.
    window.device.read.addOwnedBehaviour<static_cast<qx::Tx_Result (PrivatePeripherals::*)(std::uint32_t, qx::ReadTransaction)>(&PrivatePeripherals::read)>(this, owner);
    window.device.debugRead.addOwnedBehaviour<&PrivatePeripherals::debugRead>(this, owner);
    window.device.write.addOwnedBehaviour<&PrivatePeripherals::write>(this, owner);
    // Debuggers' writes take the same path as the cores' and have the same effects.
    window.device.debugWrite.addOwnedBehaviour<&PrivatePeripherals::write>(this, owner);
    return window;
}

// Links the units through callbacks, so that timers and snoop control unit needn't know the
// interrupt controller, the ports or each other. The callbacks capture this, so the object must
// stay where it is.
void PrivatePeripherals::connectTimers()
{
    clock.onWake = [this] { updateTimers(); };
    globalTimer.onInterrupt = [this](unsigned core, bool level) { controller.setPrivateInput(core, OfGlobalTimer, level); };
    for (std::uint32_t core = 0; core < privateTimers.size(); ++core) {
        privateTimers[core]->onInterrupt = [this, core](PrivateTimer::Unit unit, bool level) {
            controller.setPrivateInput(core, unit == PrivateTimer::Timer ? OfPrivateTimer : OfWatchdog, level);
        };
        // A pulse without duration: the line is high only while the first call runs, so a receiver
        // has to act on the rising edge.
        privateTimers[core]->onResetRequest = [this, core] {
            resetRequests[core].drive(true);
            resetRequests[core].drive(false);
        };
    }
    // The snoop control unit holds the permissions, but the timers do the checking, so each change
    // is passed on to them. The global timer needs one flag for each core, as the cores share it.
    snoopControl.onTimerPermission = [this](unsigned core, bool ofPrivateTimer, bool ofGlobalTimer) {
        privateTimers[core]->isOpenToNonSecure = ofPrivateTimer;
        globalTimer.isOpenToNonSecure[core] = ofGlobalTimer;
    };
    snoopControl.onPowerStatus = [this](unsigned core, std::uint32_t status) { powerOutputs[core].drive(status); };
}

void PrivatePeripherals::publishPorts(kq::Component &cluster)
{
    cluster.publishPeerPort("qxbus_m1", filteredBus);
    cluster.publishPeerPort("periphclk_in", clockIn);
    cluster.publishPeerPort("periphreset", peripheralReset);
    cluster.publishPeerPort("scureset", snoopControlReset);
    const bool isOfRProfile = snoopControl.kind.isOfRProfile;
    // The window's number is bound to both handlers, so that one pair of them serves all windows.
    // With a number, the port names are formed like fpfilterstart0.
    const auto publishWindow = [&](const std::string &name, std::uint32_t window, const std::string &number = {}) {
        cluster.publishPeerPort(name + "start" + number, filterStarts[window]);
        cluster.publishPeerPort(name + "end" + number, filterEnds[window]);
        filterStarts[window].setValue.addOwnedBehaviour<&PrivatePeripherals::onFilterStart>(this, window);
        filterEnds[window].setValue.addOwnedBehaviour<&PrivatePeripherals::onFilterEnd>(this, window);
    };
    cluster.publishPeerPort(isOfRProfile ? "mfilteren" : "filteren", filterEnable);
    publishWindow(isOfRProfile ? "mfilter" : "filter", SnoopControlUnit::mainWindow);
    if (isOfRProfile) {
        cluster.publishPeerPort("qxbus_mp", peripheralBus);
        publishWindow("pfilter", SnoopControlUnit::peripheralWindow);
    }
    for (unsigned port = 0; port < snoopControl.kind.fastPorts; ++port) {
        cluster.publishPeerPort("qxbus_mfp" + std::to_string(port), fastBuses[port]);
        publishWindow("fpfilter", static_cast<std::uint32_t>(SnoopControlUnit::fastWindows + port), std::to_string(port));
    }
    // The ports exist for the greatest possible number of cores, whatever the cluster has. Input
    // handlers are added just for the cores present, because onWatchdogReset uses the number as an
    // index into privateTimers without a check.
    for (std::uint32_t core = 0; core < maxCores; ++core) {
        cluster.publishPeerPortIndexed("wdresetreq", resetRequests[core], core);
        cluster.publishPeerPortIndexed("wdreset", timerResets[core], core);
        cluster.publishPeerPortIndexed("pwrctli", powerInputs[core], core);
        cluster.publishPeerPortIndexed("pwrctlo", powerOutputs[core], core);
        if (core < privateTimers.size()) {
            timerResets[core].setValue.addOwnedBehaviour<&PrivatePeripherals::onWatchdogReset>(this, core);
            powerInputs[core].setValue.addOwnedBehaviour<&PrivatePeripherals::onPowerStatus>(this, core);
        }
    }
    peripheralReset.setValue.addBehaviour<&PrivatePeripherals::onPeripheralReset>(this);
    snoopControlReset.setValue.addBehaviour<&PrivatePeripherals::onSnoopControlReset>(this);
    filterEnable.setValue.addBehaviour<&PrivatePeripherals::onFilterEnable>(this);
}

void PrivatePeripherals::interconnect(kq::ClockSignal &coreClock)
{
    // The choice is made once, at this call, so a clock for periphclk_in has to be connected
    // before. Without one, the timers run from the core clock.
    clock.connect(clockIn.getClock() ? clockIn : coreClock);
}

// The list of bases is left alone, so the units stay at the places announced before.
void PrivatePeripherals::reset()
{
    for (const auto &timer : privateTimers)
        timer->reset();
    globalTimer.reset();
    snoopControl.reset();
}

// The clock's wake-up doesn't say which timer is due, so all of them are brought up to date.
void PrivatePeripherals::updateTimers()
{
    for (const auto &timer : privateTimers)
        timer->update();
    globalTimer.update();
}

void PrivatePeripherals::addPlace(std::uint64_t base)
{
    // The mask works because size is a power of two. If it were 0x2000, a base of 0x1F001234 would
    // become 0x1F000000, and another one within the same block would be dropped as a duplicate.
    base &= ~std::uint64_t{size - 1};
    if (std::ranges::find(bases, base) != bases.end())
        return;
    bases.push_back(base);
    announceNewPlaces();
}

// Tells the windows that earlier answers of route no longer hold. Without this, accesses to a new
// place could still go the direct way to the bus.
void PrivatePeripherals::announceNewPlaces()
{
    for (const auto &window : windows)
        window->control.allBusMapChanging();
}

// --- Accesses

// Decides for each page whether accesses go to these units or on to the bus. Which bus that is, the snoop control unit decides later.
std::uint32_t PrivatePeripherals::route(qx::RemapRequest &request)
{
    constexpr std::uint64_t pageSize = 0x1000;
    if (!areReachable || std::ranges::find(bases, request.address & ~std::uint64_t{size - 1}) == bases.end()) {
        request.allowDirectAccess = true;
        return qx::CoreWindow::bus;
    }
    // Keeps just the page's number within the block, so that read and write get an offset from the
    // base, whichever of the bases was used. With a size of 0x2000, 0x1F001234 leads to page
    // 0x1000.
    request.targetPage = request.address & (size - pageSize);
    return qx::CoreWindow::registers;
}

// The snoop control unit only takes accesses to words and bytes.
static bool isRefusedBySnoopControl(std::uint32_t offset, unsigned bytes)
{
    return offset < unitSize && bytes != 1 && bytes != 4;
}

// Returns false if the access fails. Accesses between the units are ignored, or fail if failsBetweenUnits is set.
template <class Act>
bool PrivatePeripherals::withFrame(std::uint32_t core, std::uint32_t offset, const Act &act)
{
    // The interrupt controller's two ranges must have been handled by the caller, as they'd count
    // here as space between the units. The callback gets the register block and the offset within
    // it; it is generic because the blocks differ in type.
    if (offset < unitSize)
        return act(snoopControl.registers, offset);
    // The subtraction is unsigned, so one comparison checks both ends: 0x1F0 - 0x200 wraps to
    // 0xFFFFFFF0 and is refused, while 0x204 gives 4.
    if (offset - globalTimerFrame < unitSize)
        return act(globalTimer.registers, offset - globalTimerFrame);
    return offset - privateTimerFrame >= unitSize ? !failsBetweenUnits : act(privateTimers[core]->registers, offset - privateTimerFrame);
}

qx::Tx_Result PrivatePeripherals::read(std::uint32_t owner, const qx::ReadTransaction &transaction, bool isDebugger)
{
    // The private timer and the identity of the requester follow from coreOf, which also looks at
    // the attributes, and not from the window's owner alone.
    const std::uint32_t core = coreOf(owner, transaction.attributes);
    const auto offset = static_cast<std::uint32_t>(transaction.address);
    qx::ReadTransaction moved = transaction;
    // The controller expects offsets within its own frames: 0x10C becomes 0xC of the interface,
    // and 0x1100 becomes 0x100 of the distributor. The access is changed in a copy, as the
    // caller's is const.
    if (offset - interruptInterface < unitSize || offset >= distributor) {
        const bool isInterface = offset < distributor;
        moved.address = offset - (isInterface ? interruptInterface : distributor);
        return controller.read(isInterface ? GIC::Frame::Interface : GIC::Frame::Distributor, core, moved, isDebugger);
    }
    const auto bytes = static_cast<unsigned>(transaction.record->beatSize());
    if (isRefusedBySnoopControl(offset, bytes))
        return qx::Tx_Result::SlaveError;
    // Stays zero if the access falls between the units and is ignored, so that such a read returns
    // zero.
    std::uint64_t value = 0;
    if (!withFrame(core, offset, [&](auto &frame, std::uint32_t place) { return frame.read(place, bytes, value, accessBy(core, transaction.attributes, isDebugger)); }))
        return qx::Tx_Result::SlaveError;
    std::memcpy(transaction.record->data, &value, bytes);
    return qx::Tx_Result::Ok;
}

// The transaction comes by value, so its address can be changed in place before the controller
// gets it.
qx::Tx_Result PrivatePeripherals::write(std::uint32_t owner, qx::WriteTransaction transaction)
{
    const std::uint32_t core = coreOf(owner, transaction.attributes);
    const auto offset = static_cast<std::uint32_t>(transaction.address);
    if (offset - interruptInterface < unitSize || offset >= distributor) {
        const bool isInterface = offset < distributor;
        transaction.address = offset - (isInterface ? interruptInterface : distributor);
        return controller.write(isInterface ? GIC::Frame::Interface : GIC::Frame::Distributor, core, transaction);
    }
    const auto bytes = static_cast<unsigned>(transaction.record->beatSize());
    if (isRefusedBySnoopControl(offset, bytes))
        return qx::Tx_Result::SlaveError;
    // Starts at zero, so that the bytes above a narrow write are defined: on a little-endian host,
    // a byte of 0x80 arrives as 0x80.
    std::uint64_t value = 0;
    std::memcpy(&value, transaction.record->data, bytes);
    const bool isAccepted
        = withFrame(core, offset, [&](auto &frame, std::uint32_t place) { return frame.write(place, bytes, value, accessBy(core, transaction.attributes, false)); });
    return isAccepted ? qx::Tx_Result::Ok : qx::Tx_Result::SlaveError;
}

// --- Inputs

// What this input resets depends on the product.
void PrivatePeripherals::onPeripheralReset(kq::Signal::State level)
{
    const bool isSet = level == kq::Signal::Set;
    // BexilMP resets the private timers alone, DabroMP the interrupt controller and the global
    // timer, and other products all of them. The controller follows the level, so it must hear of
    // the release too; the timers are reset once, when the signal is set.
    if (model != product::BexilMP) {
        controller.setResetInput(isSet);
        if (isSet)
            globalTimer.reset();
    }
    if (model != product::DabroMP && isSet)
        for (const auto &timer : privateTimers)
            timer->reset();
}

void PrivatePeripherals::onSnoopControlReset(kq::Signal::State level)
{
    if (level == kq::Signal::Set)
        snoopControl.reset();
}

void PrivatePeripherals::onWatchdogReset(std::uint32_t core, kq::Signal::State level)
{
    // Resets the watchdog half alone; the private timer in the same object runs on.
    if (level == kq::Signal::Set)
        privateTimers[core]->reset(PrivateTimer::Watchdog);
}

void PrivatePeripherals::serialize(cp::SerializationInterface &serializer)
{
    clock.serialize(serializer);
    serializer.start_object("snoop_control_unit");
    snoopControl.serialize(serializer);
    serializer.end_object("snoop_control_unit");
    serializer.start_object("global_timer");
    globalTimer.serialize(serializer);
    serializer.end_object("global_timer");
    objectsField(serializer, "private_timers", privateTimers, [&](const auto &timer) { timer->serialize(serializer); });
    // A state without this entry leaves the present bases as they are. After loading, the windows
    // must be told, since the list was changed without addPlace.
    if (serializer.has("bases")) {
        cp::elementsField<std::uint64_t>(serializer, "bases", bases, [&](std::uint64_t &base) { serializer.field(nullptr, &base); });
        if (!serializer.is_saving())
            announceNewPlaces();
    }
}
