#pragma once

#include "Bus/Bus.h"
#include "Debug/Checkpoint/CheckpointVector.h"
#include "Debug/Checkpoint/SavedParameters.h"
#include "Debug/OskiBase.h"
#include "Framework/Component.h"
#include "Framework/ComponentTrace.h"
#include "Framework/ParameterMap.h"
#include "Framework/Signal.h"
#include "VGIC/GIC.h"
#include "VGIC/VGICTraces.h"

#include <array>
#include <functional>
#include <memory>
#include <string>
#include <vector>

// An interrupt controller of version 1 or 2 as a component of its own: for clusters, which bring it to their cores
// themselves, and for platforms, by these ports. Of those with an index there is one for each core, but for "spi":
//     cpu_if, distributor_if, vcpu_if_vm, vcpu_if_hyp   the device behind a bus slave that only this core reaches
//     irq_in, fiq_in       pass to the core while the controller doesn't use the same output
//     ppi16 to ppi31       private interrupts
//     spi                  shared interrupts, from 32 on
//     irq_out, fiq_out, virq, vfiq
//     wakeup_irq, wakeup_fiq   there is an interrupt for the core, even if its interface is off
//     cfgsdisable, reset_signal
//     reporting_interface  who wants to hear of software's mistakes
//     export_trace         who wants the trace sources, if debuggers don't get them
class VGIC_Component : public kq::Component, public cp::Serializable, private GICReporter {
public:
    // The parameters may contain "export_trace_to_oski". Checkpoints only fit a controller with the same parameters. The description is
    // shown to debuggers.
    VGIC_Component(const std::string &instanceName, const std::string &description, kq::SimulationContext *context, const GICStyle &style,
                   const kq::ParameterMap &parameters = {});
    ~VGIC_Component() override;

    GIC &getController() { return controller; }
    // Called when a core's outputs change, for clusters, which don't use the ports.
    std::function<void(unsigned core, const GIC::Outputs &outputs)> onOutputs;

    // --- Inputs
    void setBypassIrq(std::uint32_t core, bool level);
    void setBypassFiq(std::uint32_t core, bool level);
    void setSharedInput(std::uint32_t id, bool level);
    void setPrivateInput(std::uint32_t core, std::uint32_t id, bool level) { controller.setPrivateInput(core, id, level); }
    // Lets a signal of another component drive the interrupt.
    void connectSharedInput(kq::Signal &signal, std::uint32_t number) { signal.setValue.addOwnedBehaviour<&VGIC_Component::onShared>(this, number); }
    void connectPrivateInput(kq::Signal &signal, std::uint32_t core, std::uint32_t id) { signal.setValue.addOwnedBehaviour<&VGIC_Component::onPrivate>(this, id * GIC::maxCores + core); }
    void setLocked(bool level);
    void setResetInput(bool level);

    // --- Registers. The transaction's address is an offset in the frame.
    qx::Tx_Result read(GIC::Frame frame, std::uint32_t core, const qx::ReadTransaction &transaction, bool isDebugger);
    qx::Tx_Result write(GIC::Frame frame, std::uint32_t core, const qx::WriteTransaction &transaction);

    // --- Ports
    // To be called once. Components with output ports of their own don't publish these.
    void publishPorts(bool withOutputs);

    // Where the frames lie on their buses; to be set before publishPorts().
    std::array<std::uint32_t, 4> frameOffsets{};
    std::uint32_t interfaceMask = 0x1FFF; // the address bits that count in a core's interface frame, which repeats beyond them

    void serialize(const char *name, cp::SerializationInterface *serializer) override;

protected:
    static constexpr unsigned outputCount = 6, firstPrivateInput = GIC::softwareInterrupts;
    using Signals = std::array<kq::Signal, GIC::maxCores>;
    struct Ports {
        std::array<std::array<qx::Device, GIC::maxCores>, 4> frames;
        Signals irqIn, fiqIn;
        std::array<Signals, 16> privateInputs;
        std::array<kq::Signal, 988> shared;
        std::array<Signals, outputCount> outputs; // in the order of outputNames
        kq::Signal lock, reset;
    };
    Ports &getPorts() { return *ports; }

    // --- Reports of software's mistakes, beside those to trace tools
    bool wants(GICSeverity severity) override;
    void report(GICSeverity severity, const std::string &text) override;
    virtual bool isReported(GICSeverity severity) const;
    virtual void passOn(GICSeverity severity, const std::string &text);

    // Called when an output has changed; "output" is its index in outputNames.
    virtual void driveOutput(unsigned output, std::uint32_t core, bool level);
    static const char *const outputNames[outputCount];

    kq::OskiProtocol &getComponentPort();

private:
    class View;
    struct ReportingPort;
    struct ExportPort;

    void reset(int) { controller.reset(); }
    void onOutputsChanged(unsigned core, const GIC::Outputs &outputs);
    void exportTrace(kq::ComponentTrace *registry);
    bool isNonSecure(const qx::MemoryAttributes *attributes) const;
    template <class Transaction>
    Transaction inFrame(std::uint32_t frame, Transaction transaction) const;
    qx::Tx_Result readPort(std::uint32_t frameAndCore, qx::ReadTransaction transaction);
    qx::Tx_Result debugReadPort(std::uint32_t frameAndCore, qx::ReadTransaction transaction);
    qx::Tx_Result writePort(std::uint32_t frameAndCore, qx::WriteTransaction transaction);
    void onBypassIrq(std::uint32_t core, kq::Signal::State level) { setBypassIrq(core, level == kq::Signal::Set); }
    void onBypassFiq(std::uint32_t core, kq::Signal::State level) { setBypassFiq(core, level == kq::Signal::Set); }
    void onShared(std::uint32_t number, kq::Signal::State level);
    void onPrivate(std::uint32_t idAndCore, kq::Signal::State level);
    void onLock(kq::Signal::State level) { setLocked(level == kq::Signal::Set); }
    void onResetInput(kq::Signal::State level) { setResetInput(level == kq::Signal::Set); }

    const kq::ParameterMap parameters;
    VGICTraces traces;
    std::vector<GIC::Outputs> driven;
    GIC controller;

    std::unique_ptr<Ports> ports;
    std::unique_ptr<ReportingPort> reporting;
    std::unique_ptr<ExportPort> exporting;
    bool areTracesExported;

    kq::ComponentTrace traceRegistry;
    std::unique_ptr<View> view;
    SavedParameters savedParameters;
    std::unique_ptr<CheckpointVector> checkpoint;
};
