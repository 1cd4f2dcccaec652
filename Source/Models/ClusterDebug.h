#pragma once

#include "Debug/External/CrossTriggers.h"
#include "Debug/External/DebugBus.h"
#include "Debug/External/DebugRegisterBlock.h"
#include "Debug/External/DebugRomTable.h"
#include "Debug/External/MonitorRegisterBlock.h"
#include "Framework/JSONValue.h"
#include "Registry/ProcessorComponent.h"

#include <array>
#include <memory>
#include <string>
#include <vector>

// How debuggers reach the cores of a cluster: by signals, by registers on a debug bus with tables of what lies there, and by triggers
// that halt and restart several cores at once.
class ClusterDebug {
public:
    // Publishes the ports at the cluster. Throws for places that no unit can have.
    ClusterDebug(ProcessorComponent &cluster, const kq::ParameterMap &parameters, std::uint32_t cores);

    // In the order of their numbers. The parameters are the core's own.
    void addCore(CoreStateRuvel &state, SysCoproc &systemRegisters, const kq::ParameterMap &parameters);
    void reset();
    void serialize(cp::SerializationInterface &serializer);

private:
    using Input = V8DebugBackend::Input;
    using Signals = std::array<kq::Signal, ClusterConfiguration::maxCores>;
    static constexpr unsigned inputKinds = 8, externalTriggers = 4;

    struct Core {
        std::unique_ptr<DebugRegisterBlock> registers;
        CrossTriggerUnit *triggers;
        std::unique_ptr<MonitorRegisterBlock> monitors; // null where there are none
        std::unique_ptr<DebugRomTable> table; // null: the cluster's table has it all
    };

    void readPlaces(const kq::ParameterMap &parameters, std::uint32_t cores);
    std::uint64_t placeOf(std::uint32_t core, const char *unit, std::uint64_t usual) const;
    DebugRomTable &tableFor(std::uint32_t core, std::uint64_t &address);
    void list(DebugRomTable &table, std::uint64_t tableAddress, const char *unit, std::uint64_t address);

    void onInput(std::uint32_t kindAndCore, kq::Signal::State level);
    void onHalted(std::uint32_t core, kq::Signal::State level);
    void onMonitorInterrupt(std::uint32_t core, kq::Signal::State level);
    void onExternalTrigger(std::uint32_t triggerAndCore, kq::Signal::State level);
    void drive(std::uint32_t core, unsigned trigger, bool asserted);

    std::array<Signals, inputKinds> inputs;
    Signals halted, channelInterrupt, channelReceived, channelSent; // "dbgack", "commirq", "commrx", "commtx"
    Signals triggerInterrupt, monitorInterrupt;                     // "ctidbgirq"
    std::array<Signals, externalTriggers> externalInputs, externalOutputs; // "cti0extin" and so on

    kq::JSONValue places; // null: the usual ones
    enum class Tables { None, PerCore, Flat } tables;
    DebugRomTable::Identity tableIdentity;
    DebugRomTable table; // at the beginning of the bus
    DebugBus bus;
    CrossTriggers crossTriggers;
    std::vector<Core> cores;
};
