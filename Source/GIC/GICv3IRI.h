#pragma once

#include "Bus/Bus.h"
#include "Bus/BusSlave.h"
#include "Bus/FastRAM.h"
#include "Bus/QXBusMapper.h"
#include "Debug/Checkpoint/CheckpointHarness.h"
#include "Debug/Checkpoint/SavedParameters.h"
#include "Framework/CAInterfaceRegistry.h"
#include "Framework/Component.h"
#include "Framework/ComponentTrace.h"
#include "Framework/ParameterMap.h"
#include "Framework/Signal.h"
#include "Framework/ValuePort.h"
#include "Framework/Version.h"
#include "GIC/Configuration.h"
#include "GIC/Consolidator.h"
#include "GIC/ControllerNuvio.h"
#include "GIC/ControllerTables.h"
#include "GIC/ControllerView.h"
#include "GIC/Distributor.h"
#include "GIC/ErrorRecords.h"
#include "GIC/FaultManagementUnit.h"
#include "GIC/InterruptTranslationService.h"
#include "GIC/MessageFrame.h"
#include "GIC/ProductParameters.h"
#include "GIC/ProtocolChecker.h"
#include "Registry/TargetInfo.h"

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace GICv3 {

// The interrupt controller of a platform whose cores have a CPU interface of version 3. Ports:
//     qxbus_s              registers
//     qxbus_filtermiss_m   accesses to other addresses than registers, if the controller is a filter
//     qxbus_m              to the tables that software keeps in memory
//     redistributor_m[n]   to the CPU interface of core n
//     spi_in[n]            shared interrupt 32 + n, and extended_spi_in[n] 4096 + n
//     ppi_in_<n>[i]        interrupt 16 + i of core n, and extended_ppi_in_<n>[i] 1056 + i
//     wire_to_msi_in_<n>[i]  line i of consolidator n
//     wake_request[n]      set while core n sleeps and an interrupt waits for it; in version 2, whenever one waits
//     cfgsdisable          locks what may be locked
//     reset, po_reset
// Products have ports of their own; ProductPorts.cpp lists them.
class GICv3IRI : public kq::Component, private cp::Serializable {
public:
    static constexpr std::uint32_t maxCores = 256;

    // The parameters are those that Registry/TargetInfoGICv3IRI.cpp lists, each with a value. Throws when it can't be built
    // from them.
    GICv3IRI(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &parameters, bool isFilter = false);
    // For debuggers: the model that it was made as, and what the parameters of that are.
    void describeAs(const ModelPart &model, const kq::ParameterMap &values) { view.describeAs(model, values, *this); }

private:
    void serialize(const char *name, cp::SerializationInterface *serializer) override;
    void reset(int) { resetAll(); }
    void onReset(kq::Signal::State level);
    void onLock(kq::Signal::State level) { distributor.setLocked(level == kq::Signal::Set); }
    void setSharedInput(std::uint32_t id, kq::Signal::State level);
    void resetAll();
    void forget(); // a reset that drives no signal and fires no trace event, to test checkpoints

    // --- Building
    std::vector<std::uint32_t> readAffinities();
    void addRedistributors();
    void addConsolidators();
    void addProtocolCheckers();
    // Warns of the first redistributor's port that has another core than the parameters say.
    void compareAffinities();
    // The port that leads to the core's CPU interface
    kq::Port &linkOf(Redistributor &core) const;
    void publishPorts();
    void publishProductPorts(const std::string &device);
    void publishClusterPorts(); // for a product that numbers its ports by the clusters of cores
    void setChipId(std::uint32_t number); // where several chips have a controller each
    std::optional<std::uint32_t> findCore(std::uint64_t addressOrNumber) const;
    std::uint64_t addressOf(std::uint32_t core) const;

    // --- Where registers lie
    using Access = std::function<bool(bool isWrite, std::uint32_t offset, unsigned bytes, std::uint64_t &value, const qx::RegisterAccess &access)>;
    struct Window {
        std::uint64_t start, end; // the addresses from start on, before end
        std::uint32_t offset;     // of the window's first register in its unit
        std::string text;
        Access access;
    };
    template <class Unit>
    void map(std::uint64_t start, std::uint64_t size, std::uint32_t offset, const std::string &text, Unit &unit);
    // Lets the error records note accesses that the unit refuses. Called after map().
    void recordRefusals(UnitMonitor &monitor);
    void buildMemoryMap();
    // These only report mistakes in parameters; the controller is built all the same.
    void checkDistances(std::uint64_t frame); // whether registers of redistributors overlap
    void checkGroups(); // whether groups of cores are well-formed; they have no other effect
    void showToTools();
    void addClients();
    const Window *findWindow(std::uint64_t address) const;
    std::uint32_t route(qx::RemapRequest &request);
    template <bool isDebugger> qx::Tx_Result read(const qx::ReadTransaction &transaction);
    template <bool isDebugger> qx::Tx_Result write(const qx::WriteTransaction &transaction);
    qx::RegisterAccess describe(const qx::MemoryAttributes *attributes, bool isDebugger) const;

    const kq::ParameterMap parameters;
    const Configuration configuration;
    const InterruptTranslationService::Settings translationSettings;
    ControllerTables memory;
    qx::Bus memoryBus; // "qxbus_m"
    std::unique_ptr<qx::FastRAMSwitch> sharedMemory; // null unless several models share one memory
    const std::unique_ptr<ErrorRecords> errorRecords; // null if this controller has none
    Distributor distributor;
    UnitMonitor router; // for trace tools: orders of translation services to redistributors
    std::vector<std::unique_ptr<InterruptTranslationService>> translationServices;
    std::vector<std::unique_ptr<MessageFrame>> messageFrames;
    std::vector<std::unique_ptr<Consolidator>> consolidators;
    std::vector<std::uint64_t> redistributorAddresses; // one for each redistributor; 0: it has none
    std::vector<Window> windows;                       // by address

    std::unique_ptr<qx::QXBusMapper> filter;
    qx::QXBusMapperControl filterControl;
    qx::BusSlave slave;
    qx::Device device;
    std::vector<std::unique_ptr<kq::Signal>> sharedInputs;
    kq::Signal resetInput, powerOnResetInput, lockInput;
    kq::Signal errorInterrupt; // set while any translation service has an error
    kq::ValuePort chipId;
    FaultManagementUnit *faultManagement = nullptr; // owned as a child component; only the product OrbDaro has it
    std::map<const Redistributor *, ProtocolChecker *> checkers; // one per core, if "enable_protocol_checking" is set; child components

    kq::ComponentTrace traces{"GICv3IRI", quorinVersion};
    ControllerView view;
    std::unique_ptr<ControllerNuvio> clients; // shows the registers to clients of the host's message connection; null if there is none
    const kq::ParameterMap comparedParameters = withTextsOfFiles(parameters);
    SavedParameters savedParameters{comparedParameters};
    std::unique_ptr<CheckpointVector> checkpoint;
};

}
