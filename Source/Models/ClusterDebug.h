#pragma once

#include "Debug/External/ActivityRegisterBlock.h"
#include "Debug/External/CrossTriggerComponent.h"
#include "Debug/External/DebugBus.h"
#include "Debug/External/DebugRegisterBlock.h"
#include "Debug/External/DebugRomTable.h"
#include "Debug/External/MonitorRegisterBlock.h"
#include "Debug/External/TraceWindow.h"
#include "Framework/HeldInputs.h"
#include "Framework/JSONValue.h"
#include "Framework/ValuePort.h"
#include "Models/ClusterUnit.h"
#include "Models/DebugPower.h"
#include "Registry/ProcessorComponent.h"

#include <array>
#include <memory>
#include <optional>
#include <string>
#include <vector>

class Cluster;

// How debuggers reach the cores of a cluster: by signals, by registers on a debug bus with tables of what lies there, and by triggers
// that halt and restart several cores at once.
class ClusterDebug final : public ClusterUnit {
public:
    // Publishes the ports at the cluster. Throws if parameters give units impossible addresses.
    explicit ClusterDebug(Cluster &cluster);

    // Called for each core, in the order of their numbers. The parameters are the core's own.
    void addCore(CoreStateRuvel &state, SysCoproc &systemRegisters, const kq::ParameterMap &parameters);
    // Joins the cores' cross triggers to the platform's channels, where it has connected any.
    void interconnect(kq::ClockSignal &) override;
    void reset() override;
    void serialize(cp::SerializationInterface &serializer) override;

    // The activity monitors of all cores; null for those that can't be reached over a bus
    std::vector<DebugWindow *> getActivityMonitors() const;

private:
    using Input = V8DebugBackend::Input;
    static constexpr unsigned inputKinds = 10, externalTriggers = 4;

    // The ports of one core. Every cluster has these for the largest possible number of cores.
    struct Ports {
        std::array<kq::Signal, inputKinds> inputs;
        kq::Signal halted, channelInterrupt, channelReceived, channelSent;        // "dbgack", "commirq", "commrx", "commtx"
        kq::Signal noPowerDown, powerUpRequest;                                   // "dbgnopwrdwn", "dbgpwrupreq"
        kq::Signal powerDownRequest, powerDownAcknowledge, powerUpForTests;       // "dbgpwrdwnreq", "dbgpwrdwnack", "valcpupwrupreq"
        kq::Signal traceReset, externalTraceReset;                                // "trace_unit_reset", "external_trace_reset"
        kq::Signal debugReset;                                                    // "presetdbg"
        kq::Signal triggerInterrupt;                                              // "ctidbgirq"
        kq::Signal monitorInterrupt, sampleWritten;                               // of its monitors and its profiler, for its cross trigger
        std::array<kq::Signal, externalTriggers> externalInputs, externalOutputs; // "cti0extin" and so on
        CrossTriggerPort triggers;                                                // "cti"
    };
    struct Core {
        Ports &ports;
        std::unique_ptr<DebugRegisterBlock> registers;
        CrossTriggerUnit *triggers;
        std::unique_ptr<MonitorRegisterBlock> monitors; // null where there are none
        std::unique_ptr<DebugRomTable> table; // null where the cluster's table lists all units
        std::unique_ptr<ActivityRegisterBlock> activity; // null where it can't be reached over a bus
        std::unique_ptr<TraceWindow> trace;
        std::unique_ptr<DebugPower> power;
    };

    // A parameter with the addresses of each core's units, and the texts of its error messages.
    struct Places {
        const char *parameter, *format;
        // The beginnings of messages about the whole parameter, a value of the wrong type, and the list of cores
        std::string subject, wrongType, coresSubject;
        struct Unit {
            const char *key;
            std::string subject; // the beginning of messages about this unit's address
        };
        std::vector<Unit> units;
    };
    // Null when the parameter is empty. Throws when it is malformed.
    kq::JSONValue readPlaces(const kq::ParameterMap &parameters, const Places &which, std::uint32_t cores) const;
    void readPowerDomains(const kq::ParameterMap &parameters, std::uint32_t cores);
    std::optional<unsigned> powerDomainOf(std::uint32_t core, const char *unit) const;
    std::uint64_t placeOf(std::uint32_t core, const char *unit, std::uint64_t usual) const;
    DebugRomTable &tableFor(std::uint32_t core, const kq::ParameterMap &ownParameters, std::uint64_t &address);
    void list(DebugRomTable &table, std::uint64_t tableAddress, const char *unit, std::uint64_t address, std::uint32_t core, bool isPresent = true);
    // Called when a debugger has changed its power requests in a ROM table: tells the core whether its power is requested.
    void updatePower(std::uint32_t core);

    void publishCommonReset();
    void publishRealTimePorts(); // those that only cores of the R profile have
    void onInput(std::uint32_t kindAndCore, kq::Signal::State level);
    void onInputOfAll(std::uint32_t kind, kq::Signal::State level);
    void onDebugReset(std::uint32_t core, kq::Signal::State level);
    void onCommonReset(kq::Signal::State level);
    void romAddressChanged();
    void onHalted(std::uint32_t core, kq::Signal::State level);
    void onMonitorInterrupt(std::uint32_t core, kq::Signal::State level);
    void onSampleWritten(std::uint32_t core, kq::Signal::State level);
    void onExternalTrigger(std::uint32_t triggerAndCore, kq::Signal::State level);
    // An output of the core's cross trigger has changed: halts or restarts the core, or drives a port.
    void onTriggerOutput(std::uint32_t core, unsigned trigger, bool asserted);

    Cluster &cluster;
    std::array<Ports, ClusterConfiguration::maxCores> ports;
    // "presetdbg" without a number resets the debug logic of all cores. Some clusters have it besides the inputs of single cores.
    kq::Signal commonReset;
    bool hasCommonReset = false;
    kq::ValuePort64 romAddress; // address of the first ROM table, for software
    kq::Signal romAddressValid;
    kq::HeldInputs heldInputs; // saves the levels of these two in checkpoints
    std::uint64_t presentRomAddress = 0;
    bool isRomAddressValid = false;

    kq::JSONValue places;         // addresses of the cores' units; null: the default ones
    kq::JSONValue activityPlaces; // null: none
    kq::JSONValue powerDomains; // null: none
    const kq::ParameterMap &parameters;
    const bool sharesAuthentication; // one set of inputs for all cores
    enum class Tables { None, PerCore, Flat } tables;
    DebugRomTable table; // where the debug bus begins
    DebugBus bus;
    DebugBus activityBus; // the activity monitors, for masters of the platform such as a system controller, not for debuggers
    CrossTriggers crossTriggers;
    std::vector<Core> cores;
};
