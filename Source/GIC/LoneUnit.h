#pragma once

#include "Bus/BusSlave.h"
#include "Debug/Checkpoint/CheckpointHarness.h"
#include "Debug/Checkpoint/SavedParameters.h"
#include "Framework/Component.h"
#include "Framework/ComponentTrace.h"
#include "Framework/ParameterMap.h"
#include "GIC/Configuration.h"
#include "GIC/Consolidator.h"
#include "GIC/ControllerTables.h"
#include "GIC/ControllerView.h"
#include "GIC/InterruptTranslationService.h"

#include <functional>

namespace GICv3 {

// Base of those units of an interrupt controller that platforms can also have by themselves. Ports: "qxbus_s" to its registers, and
// "qxbus_m" to where it writes.
class LoneUnit : public kq::Component, private cp::Serializable {
public:
    // Tells debuggers which model this is, and its parameters.
    void describeAs(const ModelPart &model, const kq::ParameterMap &values) { view.describeAs(model, values, *this); }

protected:
    using Access = std::function<bool(bool isWrite, std::uint32_t offset, unsigned bytes, std::uint64_t &value, const qx::RegisterAccess &by)>;

    LoneUnit(const std::string &instanceName, kq::SimulationContext *context, const char *typeName, std::uint64_t size, bool hasSecurity, const kq::ParameterMap &parameters);

    // To be called by the derived class, which has the unit as a member. Returns the trace registry, so that more sources can be added.
    template <class Unit>
    kq::ComponentTrace &show(Unit &unit, const std::string &group, const std::string &tracePrefix)
    {
        auto &registers = unit.getRegisters();
        access = [&registers](bool isWrite, std::uint32_t offset, unsigned bytes, std::uint64_t &value, const qx::RegisterAccess &by) {
            return isWrite ? registers.write(offset, bytes, value, by) : registers.read(offset, bytes, value, by);
        };
        transfer = [&unit](cp::SerializationInterface &serializer) { unit.serialize(serializer); };
        view.addUnit(group, registers);
        unit.getMonitor().publish(traces, tracePrefix);
        return traces;
    }
    virtual void onReset() {}
    virtual void forget() {} // a reset that fires no trace event, to test checkpoints

    ControllerTables memory; // by "qxbus_m": the unit's tables, and registers to which it writes its messages

private:
    template <bool isDebugger>
    qx::Tx_Result read(qx::ReadTransaction transaction);
    template <bool isDebugger>
    qx::Tx_Result write(qx::WriteTransaction transaction);
    qx::RegisterAccess describe(const qx::MemoryAttributes *attributes, bool isDebugger) const;
    void serialize(const char *, cp::SerializationInterface *serializer) override { transfer(*serializer); }
    void reset(int) { onReset(); }
    void resetByPort(kq::Signal::State level) { level == kq::Signal::Set ? onReset() : void(); }

    const bool hasSecurity;
    const kq::ParameterMap parameters;
    Access access;
    std::function<void(cp::SerializationInterface &)> transfer; // saves or restores the unit's state
    qx::BusSlave slave;
    qx::Device device;
    kq::Signal resetInput, powerOnResetInput;
    kq::ComponentTrace traces;
    ControllerView view;
    SavedParameters savedParameters{parameters};
    std::unique_ptr<CheckpointVector> checkpoint;
};

// A consolidator by itself. Port: "interruptLine[n]" for the lines that it turns into messages. A reset changes nothing in it.
class LoneConsolidator final : public LoneUnit {
public:
    LoneConsolidator(const std::string &instanceName, kq::SimulationContext *context, const Consolidator::Settings &settings, std::uint32_t implementation, bool hasSecurity);

private:
    Consolidator consolidator;
};

// A translation service by itself. It writes its orders into registers of redistributors, whose addresses its commands contain.
class LoneTranslationService final : public LoneUnit, private OrderReceiver {
public:
    // Takes the same parameters as the whole controller.
    LoneTranslationService(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &parameters);

private:
    void onReset() override { service.reset(); }
    void forget() override { service.forget(); }
    void carryOut(const MessageOrder &order) override;
    bool takesMessages(std::uint32_t core) const override;
    bool hasOwnCore(std::uint32_t) const override { return true; }

    const Configuration configuration;
    const InterruptTranslationService::Settings settings;
    const InterruptTranslationService::Services others; // empty: this service is the only one
    UnitMonitor router; // for trace events of orders to redistributors; this model doesn't offer them to tools
    InterruptTranslationService service;
};

}
