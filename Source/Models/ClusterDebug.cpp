#include "Models/ClusterDebug.h"

#include "Core/Performance/QorRuvelPMU.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/CoreFeatures.h"
#include "Framework/JSONReader.h"
#include "Framework/ParameterMap.h"
#include "Framework/SerializationInterface.h"

#include <cstdio>
#include <stdexcept>

namespace {

constexpr const char *inputPorts[] = {"dbgen", "spiden", "niden", "spniden", "rlpiden", "rtpiden", "edbgrq", "dbgrestart"}; // by V8DebugBackend::Input

constexpr const char *placesParameter = "debug_components_dap_address", *placesFormat = "all_addrs_are_absolute_wrt_debugbus";
constexpr std::uint64_t pageSize = 0x1000, spaceOfCore = 0x100000;

// Triggers by their numbers, in each direction
enum InputTrigger : unsigned { HasHalted, MonitorOverflow, FirstExternal = 4 };
enum OutputTrigger : unsigned { Halt, Restart, Interrupt };

bool isOn(const kq::ParameterMap &parameters, const char *name) { return parameters.contains(name) && parameters.getBool(name); }
std::uint64_t numberIn(const kq::ParameterMap &parameters, const char *name) { return parameters.contains(name) ? parameters.getUint64(name) : 0; }

}

ClusterDebug::ClusterDebug(ProcessorComponent &cluster, const kq::ParameterMap &parameters, std::uint32_t coreCount)
    : tables(!isOn(parameters, "has_debug_rom") ? Tables::None : isOn(parameters, "debug_rom_is_flat") ? Tables::Flat : Tables::PerCore)
    , tableIdentity{isOn(parameters, "debug_rom_is_class_9"), numberIn(parameters, "global_debug_rom.ROMPIDR"),
                    static_cast<std::uint32_t>(numberIn(parameters, "global_debug_rom.ROMDEVID"))}
    , table(tableIdentity)
    , bus(cluster.getHierarchicalName() + ".debug_bus", cluster.getSimulationContext())
{
    readPlaces(parameters, coreCount);
    if (tables != Tables::None)
        bus.place(0, table);
    cluster.publishPeerPort("dev_debug_s", bus.port(DebugWindow::ExternalDebugger));
    cluster.publishPeerPort("memorymapped_debug_s", bus.port(DebugWindow::System));

    const auto publish = [&](const std::string &name, Signals &ports) {
        for (std::uint32_t core = 0; core < ports.size(); ++core)
            cluster.publishPeerPortIndexed(name, ports[core], core);
    };
    for (unsigned kind = 0; kind < inputKinds; ++kind)
        publish(inputPorts[kind], inputs[kind]);
    publish("dbgack", halted);
    publish("commirq", channelInterrupt);
    publish("commrx", channelReceived);
    publish("commtx", channelSent);
    publish("ctidbgirq", triggerInterrupt);
    for (std::uint32_t core = 0; core < ClusterConfiguration::maxCores; ++core)
        for (std::uint32_t number = 0; number < externalTriggers; ++number) {
            cluster.publishPeerPortIndexed("cti" + std::to_string(core) + "extin", externalInputs[number][core], number);
            cluster.publishPeerPortIndexed("cti" + std::to_string(core) + "extout", externalOutputs[number][core], number);
        }
}

// --- Where units lie on the bus

void ClusterDebug::readPlaces(const kq::ParameterMap &parameters, std::uint32_t coreCount)
{
    if (!parameters.contains(placesParameter) || parameters.getString(placesParameter).empty())
        return;
    const auto refuse = [](const std::string &reason) { throw std::runtime_error(std::string("Parameter '") + placesParameter + "': " + reason); };
    std::string errors;
    const std::optional<kq::JSONValue> parsed = kq::parseJSON(parameters.getString(placesParameter), &errors);
    if (!parsed)
        refuse("this is no JSON: " + errors);
    try {
        if (parsed->get("format").asString() != placesFormat)
            refuse(std::string("the format has to be \"") + placesFormat + '"');
        const kq::JSONValue::Array &list = parsed->get("cores").elements();
        if (list.size() < coreCount)
            refuse("\"cores\" has to have the addresses of all " + std::to_string(coreCount) + " cores");
        for (const kq::JSONValue &core : list)
            for (const std::string unit : {"rom", "ed", "cti", "pmu", "etm"}) {
                if (unit == "rom" && (tables == Tables::Flat || !core.hasKey(unit)))
                    continue;
                if (core.get(unit).asInteger<std::uint64_t>() % pageSize)
                    refuse("the address of \"" + unit + "\" has to be a multiple of 4096");
            }
    } catch (const kq::JSONValue::SerializationException &error) {
        refuse(error.what());
    }
    places = *parsed;
}

std::uint64_t ClusterDebug::placeOf(std::uint32_t core, const char *unit, std::uint64_t usual) const
{
    if (places.kind() == kq::JSONValue::Null || !places.get("cores").at(core).hasKey(unit))
        return core * spaceOfCore + usual;
    return places.get("cores").at(core).get(unit).asInteger<std::uint64_t>();
}

// The table that lists a core's units, and where it lies.
DebugRomTable &ClusterDebug::tableFor(std::uint32_t core, std::uint64_t &address)
{
    address = 0;
    if (tables != Tables::PerCore)
        return table;
    address = placeOf(core, "rom", 0x1000);
    list(table, 0, "ROM", address);
    cores[core].table = std::make_unique<DebugRomTable>(tableIdentity);
    bus.place(address, *cores[core].table);
    return *cores[core].table;
}

void ClusterDebug::list(DebugRomTable &in, std::uint64_t tableAddress, const char *unit, std::uint64_t address)
{
    const auto distance = static_cast<std::int64_t>(address - tableAddress);
    if (!in.hasWideEntries() && distance != static_cast<std::int32_t>(distance)) {
        char text[160];
        std::snprintf(text, sizeof text, "cannot place %s component at address 0x%08llx because it is too far from debug ROM at 0x%08llx", unit,
                      static_cast<unsigned long long>(address), static_cast<unsigned long long>(tableAddress));
        throw std::runtime_error(text);
    }
    in.add(distance, true);
}

// --- Cores

void ClusterDebug::addCore(CoreStateRuvel &state, SysCoproc &systemRegisters, const kq::ParameterMap &parameters)
{
    const auto core = static_cast<std::uint32_t>(cores.size());
    auto registers = std::make_unique<DebugRegisterBlock>(state, systemRegisters, numberIn(parameters, "DBGPIDR"));
    V8DebugBackend &debug = registers->debug;

    const std::uint64_t wanted = numberIn(parameters, "cti-number_of_triggers");
    CrossTriggerUnit &triggers = crossTriggers.add({
        .triggers = wanted == 3 || (wanted >= 8 && wanted <= CrossTriggerUnit::maxTriggers) ? static_cast<unsigned>(wanted) : 8,
        .acknowledged = static_cast<std::uint32_t>(numberIn(parameters, "cti-intack_mask")) | 1u << Halt,
        .claimTags = static_cast<unsigned>(numberIn(parameters, "cti-number_of_claim_bits")),
        .peripheralId = numberIn(parameters, "CTIPIDR"),
        .affinity = [&state] { return state.mpidr; },
        .authenticationStatus = [&debug]() -> std::uint64_t { return debug.getAuthenticationStatus() & 15; },
    });
    triggers.drive = [this, core](unsigned trigger, bool asserted) { drive(core, trigger, asserted); };
    debug.windows = {registers.get(), &triggers};
    cores.push_back({std::move(registers), &triggers, nullptr, nullptr});

    for (unsigned kind = 0; kind < inputKinds; ++kind)
        inputs[kind][core].setValue.addOwnedBehaviour<&ClusterDebug::onInput>(this, kind * ClusterConfiguration::maxCores + core);
    kq::connectPorts(debug.ports.halted, halted[core]);
    kq::connectPorts(debug.ports.channelInterrupt, channelInterrupt[core]);
    kq::connectPorts(debug.ports.received, channelReceived[core]);
    kq::connectPorts(debug.ports.sent, channelSent[core]);
    halted[core].setValue.addOwnedBehaviour<&ClusterDebug::onHalted>(this, core);
    if (QorRuvelPMU *const monitor = state.find<QorRuvelPMU>()) {
        kq::connectPorts(monitor->interrupt, monitorInterrupt[core]);
        monitorInterrupt[core].setValue.addOwnedBehaviour<&ClusterDebug::onMonitorInterrupt>(this, core);
        cores[core].monitors = std::make_unique<MonitorRegisterBlock>(state, *monitor);
    }
    for (std::uint32_t trigger = 0; trigger < externalTriggers; ++trigger)
        externalInputs[trigger][core].setValue.addOwnedBehaviour<&ClusterDebug::onExternalTrigger>(this, trigger * ClusterConfiguration::maxCores + core);

    const std::uint64_t registersAt = placeOf(core, "ed", 0x10000), triggersAt = placeOf(core, "cti", 0x20000), monitorsAt = placeOf(core, "pmu", 0x30000);
    bus.place(registersAt, *cores[core].registers);
    bus.place(triggersAt, triggers);
    if (cores[core].monitors)
        bus.place(monitorsAt, *cores[core].monitors);
    if (tables != Tables::None) {
        std::uint64_t tableAddress;
        DebugRomTable &listing = tableFor(core, tableAddress);
        list(listing, tableAddress, "debug", registersAt);
        list(listing, tableAddress, "CTI", triggersAt);
        if (cores[core].monitors)
            list(listing, tableAddress, "PMU", monitorsAt);
    }
}

void ClusterDebug::reset()
{
    for (const Core &core : cores)
        core.triggers->reset();
}

void ClusterDebug::serialize(cp::SerializationInterface &serializer)
{
    serializer.start_array("cross_triggers", nullptr);
    for (const Core &core : cores) {
        serializer.start_object(nullptr);
        core.triggers->serialize(serializer);
        serializer.end_object(nullptr);
    }
    serializer.end_array("cross_triggers");
}

// --- Signals and triggers

// Those that the cluster is built without are asserted for good.
void ClusterDebug::onInput(std::uint32_t kindAndCore, kq::Signal::State level)
{
    const std::uint32_t core = kindAndCore % ClusterConfiguration::maxCores;
    const auto kind = static_cast<Input>(kindAndCore / ClusterConfiguration::maxCores);
    const std::uint32_t configurable = cores[core].registers->core.features.debug.authenticationInputs;
    const unsigned bit = kind == Input::Enable ? 0 : kind == Input::SecureEnable ? 1 : kind == Input::RealmEnable ? 2 : kind == Input::RootEnable ? 3 : 4;
    if (bit == 4 || hasBit(configurable, bit))
        cores[core].registers->debug.setInput(kind, level == kq::Signal::Set);
}

// Others learn of the moment, not of how long it lasts: they can be restarted before this core.
void ClusterDebug::onHalted(std::uint32_t core, kq::Signal::State level)
{
    if (level == kq::Signal::Set) {
        cores[core].triggers->setInput(HasHalted, true);
        cores[core].triggers->setInput(HasHalted, false);
    }
}

void ClusterDebug::onMonitorInterrupt(std::uint32_t core, kq::Signal::State level)
{
    cores[core].triggers->setInput(MonitorOverflow, level == kq::Signal::Set);
}

void ClusterDebug::onExternalTrigger(std::uint32_t triggerAndCore, kq::Signal::State level)
{
    cores[triggerAndCore % ClusterConfiguration::maxCores].triggers->setInput(FirstExternal + triggerAndCore / ClusterConfiguration::maxCores,
                                                                              level == kq::Signal::Set);
}

void ClusterDebug::drive(std::uint32_t core, unsigned trigger, bool asserted)
{
    V8DebugBackend &debug = cores[core].registers->debug;
    if (trigger == Halt)
        debug.setInput(Input::HaltRequest, asserted);
    else if (trigger == Restart)
        debug.setInput(Input::RestartRequest, asserted);
    else if (trigger == Interrupt)
        triggerInterrupt[core].drive(asserted);
    else if (trigger >= FirstExternal && trigger < FirstExternal + externalTriggers)
        externalOutputs[trigger - FirstExternal][core].drive(asserted);
}
