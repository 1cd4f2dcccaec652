/*
 * Wraps the interrupt controller as a component: signals and bus accesses come in through ports,
 * are traced and go on to the controller, and the outputs it changes come back through
 * onOutputsChanged, which traces them and drives the output ports. Debuggers reach the registers
 * through a view that is filled when one first asks for it. Ports exist only after publishPorts
 * has been called. The levels last seen on each core's outputs are kept in "driven", whose size
 * also serves as the number of cores when accesses and ports are checked.
 */
#include "VGIC/VGIC_Component.h"

#include "Framework/SimulationContext.h"
#include "Framework/Version.h"
#include "VGIC/VGICRegisters.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <utility>

// --- What debuggers see

class VGIC_Component::View final : public kq::OskiBase {
public:
    // Without a simulation context there is no host component to ask for, so the base class gets
    // null. The view refers to the component's controller and must not outlive it.
    View(VGIC_Component &component, const std::string &description)
        : OskiBase(component.getHierarchicalName(), component.getSimulationContext() ? component.getSimulationContext()->getHostComponent() : nullptr, component.traceRegistry)
        , controller(component.controller)
    {
        zorvane::copyText(features.targetName, description.c_str());
        zorvane::copyText(features.targetVersion, "1.0");
    }

    // The registers are listed when a debugger comes.
    CAInterface *ObtainInterface(const char *name, std::uint32_t revision, std::uint32_t *found) override
    {
        // The registers are added before the base class hands out the interface, so a debugger
        // finds them from the start. Requests for other interfaces don't cause the listing, and
        // call_once keeps repeated or simultaneous requests from adding the registers twice.
        if (std::strcmp(name, "zorvane.Oski2") == 0 || std::strcmp(name, "zorvane.SOski2") == 0)
            std::call_once(listed, [this] {
                for (const VGICRegisterGroup &group : VGICRegisterGroup::listAll(controller.getStyle()))
                    group.addTo(*this, controller);
            });
        return OskiBase::ObtainInterface(name, revision, found);
    }

private:
    GIC &controller;
    std::once_flag listed;
};

// --- Ports with behaviours of their own

// Reports mistakes of software to a peer, which switches on the kinds that it wants.
struct VGIC_Component::ReportingPort : kq::Port {
    ReportingPort()
    {
        registerBehaviour("logWarnings", logWarnings);
        registerBehaviour("logErrors", logErrors);
        registerBehaviour("logFatal", logFatal);
        registerBehaviour("setEnables", setEnables);
        setEnables.addBehaviour<&ReportingPort::enable>(this);
    }

    // Replaces the set of kinds that the peer wants and returns the set before. Kinds without a
    // connected peer are dropped: a mask of 7 with just logErrors connected leaves 2. Connections
    // are looked at during this call, so they have to be made before it.
    std::uint32_t enable(std::uint32_t mask)
    {
        // In the order of the bits in the mask.
        const bool canHear[] = {!logWarnings.isUnconnected(), !logErrors.isUnconnected(), !logFatal.isUnconnected()};
        const std::uint32_t old = std::exchange(enabled, 0);
        for (unsigned kind = 0; kind < std::size(canHear); ++kind)
            enabled |= canHear[kind] ? mask & 1u << kind : 0;
        return old;
    }

    kq::MasterConnector<void(const std::string &)> logWarnings, logErrors, logFatal;
    kq::SlaveConnector<std::uint32_t(std::uint32_t)> setEnables; // bits: 1 for warnings, 2 for errors, 4 for what ends the simulation
    std::uint32_t enabled = 0;
};

// Lets a peer bring a registry of its own for the traces if the constructor hasn't registered
// them.
struct VGIC_Component::ExportPort : kq::Port {
    ExportPort() { registerBehaviour("exportTrace", exportTrace); }
    kq::SlaveConnector<void(kq::ComponentTrace *)> exportTrace;
};

// --- Building

const char *const VGIC_Component::outputNames[outputCount] = {"irq_out", "fiq_out", "wakeup_irq", "wakeup_fiq", "virq", "vfiq"};

// The traces are exported unless export_trace_to_oski is given and off. In the initializers,
// this->parameters is the member, which the argument of the same name hides otherwise.
VGIC_Component::VGIC_Component(const std::string &instanceName, const std::string &description, kq::SimulationContext *context, const GICStyle &style,
                               const kq::ParameterMap &parameters)
    : kq::Component(instanceName, context)
    , parameters(parameters)
    , traces(style)
    , driven(style.cores)
    , controller(style, [this](unsigned core, const GIC::Outputs &outputs) { onOutputsChanged(core, outputs); }, this)
    , reporting(std::make_unique<ReportingPort>())
    , exporting(std::make_unique<ExportPort>())
    , areTracesExported(!parameters.contains("export_trace_to_oski") || parameters.getBool("export_trace_to_oski"))
    , traceRegistry("VGIC_Component", quorinVersion)
    , view(std::make_unique<View>(*this, description))
    , savedParameters(this->parameters)
    , checkpoint(std::make_unique<CheckpointVector>(*view))
{
    if (areTracesExported)
        traces.addTo(traceRegistry);
    exporting->exportTrace.addBehaviour<&VGIC_Component::exportTrace>(this);
    publishPeerPort("reporting_interface", *reporting);
    publishPeerPort("export_trace", *exporting);

    checkpoint->add(*this, nullptr, &savedParameters);
    view->registerInterface("CheckpointInterface0", 0, checkpoint.get());
    registerOskiInterface("", view.get());
    control.reset.addBehaviour<&VGIC_Component::reset>(this);
    control.populateOskiMap.addBehaviour<&VGIC_Component::populateOskiMap>(this);
}

// Defined here, where View, ReportingPort and ExportPort are complete types, because
// std::unique_ptr needs that to delete them.
VGIC_Component::~VGIC_Component() = default;

void VGIC_Component::exportTrace(kq::ComponentTrace *registry)
{
    // VGICTraces::addTo is to be called once, so the first call sets the flag and later ones do
    // nothing. The same goes for every call if the constructor has already exported the traces.
    if (!std::exchange(areTracesExported, true))
        traces.addTo(*registry);
}

kq::OskiProtocol &VGIC_Component::getComponentPort()
{
    return view->getComponentPort();
}

void VGIC_Component::serialize(const char *, cp::SerializationInterface *serializer)
{
    controller.serialize(*serializer);
    // Loading a state can change the outputs without a call of onOutputsChanged. Taking over the
    // levels here makes the next change compare with the loaded state; no port is driven and no
    // event fired.
    for (unsigned core = 0; core < driven.size(); ++core)
        driven[core] = controller.getOutputs(core);
}

void VGIC_Component::publishPorts(bool withOutputs)
{
    constexpr const char *frameNames[] = {"cpu_if", "distributor_if", "vcpu_if_hyp", "vcpu_if_vm"}; // in the order of GIC::Frame
    ports = std::make_unique<Ports>();
    // Publishes the whole array, but binds behaviours only for cores that the style has. The ports
    // beyond them exist without one.
    const auto publishAll = [this](const std::string &name, auto &each, const auto &bind) {
        for (std::uint32_t index = 0; index < each.size(); ++index) {
            publishPeerPortIndexed(name, each[index], index);
            if (index < driven.size())
                bind(each[index], index);
        }
    };
    for (std::uint32_t frame = 0; frame < ports->frames.size(); ++frame)
        publishAll(frameNames[frame], ports->frames[frame], [&](qx::Device &device, std::uint32_t core) {
            // One number carries both values to the behaviour: readPort and the others divide by
            // GIC::maxCores to get the frame and take the remainder as the core. This works
            // because a core's number is below GIC::maxCores.
            const std::uint32_t frameAndCore = frame * GIC::maxCores + core;
            device.read.addOwnedBehaviour<&VGIC_Component::readPort>(this, frameAndCore);
            device.debugRead.addOwnedBehaviour<&VGIC_Component::debugReadPort>(this, frameAndCore);
            device.write.addOwnedBehaviour<&VGIC_Component::writePort>(this, frameAndCore);
            // A debugger's write takes the same path as any other, so it is traced and can fail.
            device.debugWrite.addOwnedBehaviour<&VGIC_Component::writePort>(this, frameAndCore);
        });
    publishAll("irq_in", ports->irqIn, [this](kq::Signal &signal, std::uint32_t core) { signal.setValue.addOwnedBehaviour<&VGIC_Component::onBypassIrq>(this, core); });
    publishAll("fiq_in", ports->fiqIn, [this](kq::Signal &signal, std::uint32_t core) { signal.setValue.addOwnedBehaviour<&VGIC_Component::onBypassFiq>(this, core); });
    for (std::uint32_t input = 0; input < ports->privateInputs.size(); ++input) {
        const std::uint32_t id = firstPrivateInput + input;
        publishAll("ppi" + std::to_string(id), ports->privateInputs[input], [&](kq::Signal &signal, std::uint32_t core) { connectPrivateInput(signal, core, id); });
    }
    for (std::uint32_t number = 0; number < ports->shared.size(); ++number) {
        publishPeerPortIndexed("spi", ports->shared[number], number);
        // Port 0 is the first interrupt after the private ones. Ports past the last interrupt of
        // the style are published but not connected.
        if (GIC::privateInterrupts + number < controller.getStyle().interrupts)
            connectSharedInput(ports->shared[number], number);
    }
    publishPeerPort("cfgsdisable", ports->lock);
    publishPeerPort("reset_signal", ports->reset);
    ports->lock.setValue.addBehaviour<&VGIC_Component::onLock>(this);
    ports->reset.setValue.addBehaviour<&VGIC_Component::onResetInput>(this);
    // There is nothing to bind, since driveOutput drives these ports from this side.
    for (unsigned output = 0; withOutputs && output < outputCount; ++output)
        publishAll(outputNames[output], ports->outputs[output], [](kq::Signal &, std::uint32_t) {});
}

// --- Inputs and outputs

void VGIC_Component::setBypassIrq(std::uint32_t core, bool level)
{
    // Fired before the controller learns of the level, so that the trace shows an input ahead of
    // the outputs that it changes. A level that is the same as before is traced as well.
    traces.fire(VGICTraces::LegacyIrqIn, core, level);
    controller.setBypassIrq(core, level);
}

void VGIC_Component::setBypassFiq(std::uint32_t core, bool level)
{
    traces.fire(VGICTraces::LegacyFiqIn, core, level);
    controller.setBypassFiq(core, level);
}

void VGIC_Component::setSharedInput(std::uint32_t id, bool level)
{
    traces.fire(VGICTraces::SharedInput, id, level);
    controller.setSharedInput(id, level);
}

void VGIC_Component::setLocked(bool level)
{
    // A repeated level ends here, so the trace has an event only for a real change.
    if (controller.isHeldInReset() || level == controller.isConfigurationLocked())
        return;
    traces.fire(VGICTraces::Lock, level);
    controller.setLocked(level);
}

void VGIC_Component::setResetInput(bool level)
{
    // Asked before the controller gets the level, because that call can change the answer. Just
    // the beginning of a reset is traced, neither its end nor a repeated level.
    if (level && !controller.isHeldInReset())
        traces.fire(VGICTraces::Reset, level);
    controller.setResetInput(level);
}

void VGIC_Component::onShared(std::uint32_t number, kq::Signal::State level)
{
    setSharedInput(GIC::privateInterrupts + number, level == kq::Signal::Set);
}

void VGIC_Component::onPrivate(std::uint32_t idAndCore, kq::Signal::State level)
{
    // The number is id * GIC::maxCores + core, so the remainder is the core and the quotient the
    // interrupt.
    setPrivateInput(idAndCore % GIC::maxCores, idAndCore / GIC::maxCores, level == kq::Signal::Set);
}

void VGIC_Component::onOutputsChanged(unsigned core, const GIC::Outputs &outputs)
{
    // Stored before any port is driven: a peer may answer by changing an input, and a nested call
    // then has to compare with these levels, not with the older ones.
    const GIC::Outputs before = std::exchange(driven[core], outputs);
    // In the order of the events from VGICTraces::IrqOut on, which the loop finds by adding the
    // index, and of outputNames. The last one, maintenance, has no name there: it is traced and
    // handed to onOutputs, but no port is driven for it.
    constexpr bool GIC::Outputs::*inOrder[] = {&GIC::Outputs::irq, &GIC::Outputs::fiq, &GIC::Outputs::wakeIrq, &GIC::Outputs::wakeFiq,
                                               &GIC::Outputs::virtualIrq, &GIC::Outputs::virtualFiq, &GIC::Outputs::maintenance};
    for (unsigned output = 0; output < std::size(inOrder); ++output) {
        const bool level = outputs.*inOrder[output];
        if (level == before.*inOrder[output])
            continue;
        traces.fire(static_cast<VGICTraces::Event>(VGICTraces::IrqOut + output), core, level);
        if (output < outputCount)
            driveOutput(output, core, level);
    }
    // Called with the full set of outputs, even if no level differs from before.
    if (onOutputs)
        onOutputs(core, outputs);
}

void VGIC_Component::driveOutput(unsigned output, std::uint32_t core, bool level)
{
    // The controller can change outputs before publishPorts has made the ports; such changes are
    // traced but drive nothing.
    if (ports)
        ports->outputs[output][core].drive(level);
}

// --- Registers

// An access of 8 bytes is made as two of 4 bytes. If the first one fails, the second one isn't made.

qx::Tx_Result VGIC_Component::read(GIC::Frame frame, std::uint32_t core, const qx::ReadTransaction &transaction, bool isDebugger)
{
    const GIC::Access access{core, isNonSecure(transaction.attributes), isDebugger};
    const auto offset = static_cast<std::uint32_t>(transaction.address);
    const auto bytes = static_cast<unsigned>(transaction.record->beatSize());
    std::uint32_t words[2] = {};
    // Accesses of more than 8 bytes and cores that don't exist fail for debuggers too, before
    // anything is read or traced.
    if (bytes > sizeof words || core >= driven.size())
        return qx::Tx_Result::SlaveError;
    // An access of 8 bytes gets a width of 4 and two passes, which fill words[0] and words[1]. One
    // of 2 bytes gets a width of 2 and a single pass.
    const unsigned width = std::min(bytes, 4u);
    bool isAccepted = true;
    for (unsigned done = 0; done < bytes && isAccepted; done += width) {
        // During a reset the controller isn't asked at all, and the words keep their initial 0.
        isAccepted = !controller.isHeldInReset() && controller.read(frame, offset + done, width, words[done / 4], access);
        // Traced after the read because the value isn't known earlier. Refused reads are traced as
        // well, those of debuggers are not.
        if (!isDebugger)
            traces.fireAccess(frame, access, offset + done, width, words[done / 4], true);
    }
    // Copies from the low end of the words, which counts on a little-endian host.
    std::memcpy(transaction.record->data, words, bytes);
    // A debugger gets Ok even for a refused read, together with whatever is in the words.
    return isAccepted || isDebugger ? qx::Tx_Result::Ok : qx::Tx_Result::SlaveError;
}

qx::Tx_Result VGIC_Component::write(GIC::Frame frame, std::uint32_t core, const qx::WriteTransaction &transaction)
{
    const GIC::Access access{core, isNonSecure(transaction.attributes)};
    const auto offset = static_cast<std::uint32_t>(transaction.address);
    const auto bytes = static_cast<unsigned>(transaction.record->beatSize());
    std::uint32_t words[2] = {};
    if (bytes > sizeof words || core >= driven.size())
        return qx::Tx_Result::SlaveError;
    std::memcpy(words, transaction.record->data, bytes);
    const unsigned width = std::min(bytes, 4u);
    bool isAccepted = true;
    for (unsigned done = 0; done < bytes && isAccepted; done += width) {
        // Traced before the write takes effect, so the events of outputs that it changes come
        // afterwards. A refused write leaves its event too.
        traces.fireAccess(frame, access, offset + done, width, words[done / 4], false);
        isAccepted = !controller.isHeldInReset() && controller.write(frame, offset + done, width, words[done / 4], access);
    }
    return isAccepted ? qx::Tx_Result::Ok : qx::Tx_Result::SlaveError;
}

bool VGIC_Component::isNonSecure(const qx::MemoryAttributes *attributes) const
{
    // An access without attributes counts as Secure.
    return attributes && attributes->attributes & qx::MemoryAttributes::NonSecure;
}

// Turns the address at a port into an offset within the frame. The change is made to a copy, so
// the caller's address stays as it was, but the copy points to the same record, through which the
// data still reaches the caller.
template <class Transaction>
Transaction VGIC_Component::inFrame(std::uint32_t frame, Transaction transaction) const
{
    // Each mask has to reach the frame's last register: GICV_DIR at 0x1000 needs 0x1FFF, and 0x1FF
    // leaves room for 64 list registers from 0x100 on.
    const std::uint32_t masks[] = {interfaceMask, 0xFFF, 0x1FF, 0x1FFF}; // in the order of GIC::Frame
    transaction.address = (transaction.address - frameOffsets[frame]) & masks[frame];
    return transaction;
}

qx::Tx_Result VGIC_Component::readPort(std::uint32_t frameAndCore, qx::ReadTransaction transaction)
{
    const std::uint32_t frame = frameAndCore / GIC::maxCores;
    return read(static_cast<GIC::Frame>(frame), frameAndCore % GIC::maxCores, inFrame(frame, transaction), false);
}

qx::Tx_Result VGIC_Component::debugReadPort(std::uint32_t frameAndCore, qx::ReadTransaction transaction)
{
    const std::uint32_t frame = frameAndCore / GIC::maxCores;
    return read(static_cast<GIC::Frame>(frame), frameAndCore % GIC::maxCores, inFrame(frame, transaction), true);
}

qx::Tx_Result VGIC_Component::writePort(std::uint32_t frameAndCore, qx::WriteTransaction transaction)
{
    const std::uint32_t frame = frameAndCore / GIC::maxCores;
    return write(static_cast<GIC::Frame>(frame), frameAndCore % GIC::maxCores, inFrame(frame, transaction));
}

// --- Software's mistakes

bool VGIC_Component::wants(GICSeverity severity)
{
    // Trace texts are for trace tools alone. They must not get to isReported, which would treat
    // them as warnings.
    return traces.hearsTexts(severity) || (severity != GICSeverity::Trace && isReported(severity));
}

void VGIC_Component::report(GICSeverity severity, const std::string &text)
{
    traces.fireText(severity, text);
    if (severity != GICSeverity::Trace)
        passOn(severity, text);
}

bool VGIC_Component::isReported(GICSeverity severity) const
{
    // The comparison serves as the shift: errors test bit 1 and everything else bit 0, as in the
    // mask that ReportingPort::enable stores.
    return reporting->enabled >> (severity == GICSeverity::Error) & 1;
}

void VGIC_Component::passOn(GICSeverity severity, const std::string &text)
{
    auto &hear = severity == GICSeverity::Error ? reporting->logErrors : reporting->logWarnings;
    if (!hear.isUnconnected())
        hear(text);
}
