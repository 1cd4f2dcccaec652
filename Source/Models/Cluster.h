#pragma once

#include "Bus/Bus.h"
#include "Core/Component/CacheSwitch.h"
#include "Core/Component/TickPort.h"
#include "Core/Errors/CoreErrorRecords.h"
#include "Core/Interrupts/Comms.h"
#include "Core/Timer/CounterComponent.h"
#include "Core/Timer/TimerComponent.h"
#include "Debug/Checkpoint/CheckpointVector.h"
#include "Debug/Checkpoint/SavedParameters.h"
#include "Framework/HeldInputs.h"
#include "Framework/PChannel.h"
#include "Framework/ParameterMap.h"
#include "Framework/Signal.h"
#include "Framework/ValuePort.h"
#include "Memory/Processor/InnerShareableDomain.h"
#include "Models/BusWay.h"
#include "Models/ClusterView.h"
#include "Models/Products/RegisterCells.h"
#include "Registry/ProcessorComponent.h"

#include <array>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

class CacheView;
class MonitorView;
class MemoryView;
class UnmodelledCacheView;
class ClusterUnit;
class ClusterDebug;
class PerformanceMonitors;
class CoreStateRuvel;
class CpuProfile;
class ExternalBus;
enum class CoreSignal : std::uint32_t;
enum class SharedUnit : std::uint8_t;
class CacheFlushUnit;
class PowerChannel;
class PowerChannelSplitter;
class Pravo32Registers;
class ProductRegisters;
class GICWindows;
struct Pravo32Traits;
class TLBView;
class UnitTraces;
class CoreModel;
class SysCoproc;
class VGIC_Component;
class CoreCaches;
namespace GICv3 {
class InterfacePages;
}
namespace dxm {
class PYXModule;
}

// By which platforms reach one core, and how they hold it. A cluster has them for as many cores as there could be.
struct CorePorts {
    kq::Signal irq, fiq, virq, vfiq, irqNmi, fiqNmi, virqNmi, vfiqNmi, sei, rei, vsei, reset, powerOnReset;
    kq::Signal vinithi, teinit, cfgend, cp15sdisable, cp15sdisable2, cryptodisable, cfgnmfi, cfgie, config64;
    kq::ValuePort64 rvbar;
    kq::Signal halt;      // the core stands still meanwhile
    kq::Signal coherency; // "smpnamp": the core takes part in it
    kq::Signal standbyWfi, standbyWfe;
    kq::PChannel power; // "pchannel_core", of physical cores
    TickPort ticks;
    GICv3::Comms redistributor; // "gicv3_redistributor_s"
    std::array<kq::Signal, TimerComponent::TimerCount> timerInterrupts;
    kq::Signal pmuInterrupt, maintenanceInterrupt, legacyIrq, legacyFiq;
    kq::Signal profilingInterrupt, recordWritten, traceBufferInterrupt; // "pmbirq", "pmbwrite", "trbirq"
    kq::Signal faultHandling, errorRecovery, criticalError;             // "FAULTIRQ", "ERRORIRQ", "CRITICALIRQ"

    std::uint8_t resetPins = 0;           // by which the core and its caches are held
    std::uint8_t powerOnResetSources = 0; // who holds it in that reset
};

// All that a cluster has of one core. Threads count as cores.
struct ClusterCore {
    const std::uint32_t number; // in the cluster,
    const std::uint32_t index;  // and among the cores of its model
    CoreModel &model;
    CoreFeatures &features;
    CoreCacheConfiguration &caches;
    CoreStateRuvel &state;
    CoreCaches &memory;
    SysCoproc &systemRegisters;
    PowerChannel &power;
    CorePorts &ports;
    ProductRegisters *const registers;   // null for the architecture's own model, and for 32-bit products,
    Pravo32Registers *const registers32; // which have these
    BusWay data, instructions; // from its own caches to what all cores share
    std::optional<bool> startsCoherent{}; // without a register for that
};

// What the host gets when it instantiates a 64-bit processor model: the cores of one cluster, the unit that
// they share, and every port through which the platform reaches them.
class Cluster : public ProcessorComponent, public cp::Serializable, public CacheSwitch {
public:
    // Makes the cores; the records outlive them.
    using CoreFactory = std::unique_ptr<ProcessorCore> (*)(ProcessorComponent &owner, const std::string &instanceName,
                                                           const ClusterConfiguration::Core &records);

    // Throws for parameters that no cluster can be built from. The profile has the names of a product's ports.
    Cluster(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &parameters, CoreFactory makeCore,
            const CpuProfile *profile = nullptr);
    ~Cluster() override;

    // That the cores' timers share.
    CounterComponent &getCounter() { return counter; }
    CoreErrorRecords::Shared &getSharedErrorRecords() { return errorRecords; }
    InnerShareableDomain &getDomain() { return domain; }
    // Those of the unit that the cores share
    RegisterCells &getSharedRegisters() { return sharedRegisters; }
    // Null for cores whose debug logic is older.
    ClusterDebug *getDebug() { return debug; }
    std::vector<ClusterCore> &getMembers() { return members; }
    std::vector<CoreStateRuvel *> listStates();
    // Of what the cores share
    const kq::ParameterMap &getParameters() const;
    // Products have names of their own for some ports.
    std::string nameOfPort(const std::string &name) const;
    dxm::PYXModule &getSharedUnit() { return *sharedUnit; }
    SharedUnit getUnitKind() const; // with registers in each core, or none
    // Null unless it is one of the second generation
    UnitTraces *getUnitTraces() { return unitTraces; }

    qx::Bus busMaster;          // "qxbus_m0"
    BusWay toMemory{busMaster}; // from what the cores share
    // Of registers that each core finds for itself. Real-time cores reach none of them.
    template <class Pages>
    void placePages(Pages &pages)
    {
        for (ClusterCore &core : members)
            if (!core.features.isVersion8R)
                core.data.insert(pages.window(core.number).coreSide(), pages.window(core.number).busSide());
    }

    // The same for devices at the cluster's ports, which come by one way each.
    template <class Pages>
    void placePagesForDevices(Pages &pages)
    {
        for (const char *const port : {"acp_s", "virtio_s"}) {
            auto &window = pages.addForOthers();
            placeBefore(nameOfPort(port), window.coreSide(), window.busSide());
        }
    }
    // What is outside finds the new side by the name of the port, behind which the other one leads.
    void placeBefore(const std::string &port, kq::Port &outerSide, kq::Port &innerSide);
    // Null where cores don't find their interrupt controller so.
    GICWindows *getInterruptPages() { return interruptControllerPages.get(); }

    // A core starts when the last one lets it go.
    enum ResetSource : std::uint8_t { Platform = 1, PowerUnit = 2, OfAllCores = 4 };
    void holdInPowerOnReset(std::uint32_t core, ResetSource source, bool isHeld);

    // What the cores have in common, or leave in units that they share, lasts until all of the cluster is reset: others use it while
    // one core is reset, or off.
    void resetSharedRegisters();

    // What the cores share. Their own state is in checkpoints of their own.
    void serialize(const char *name, cp::SerializationInterface *serializer) override;

    using ProcessorComponent::readCoreConfigSignals;

protected:
    void interconnectHook() override;
    void reset(int level) override;
    bool setFeature(const char *name, const char *value) override;

private:
    template <class Unit, class... Arguments> Unit *add(Arguments &&...arguments);
    void createModels(const kq::ParameterMap &parameters);
    void createCores(CoreFactory makeCore, bool isCore); // a model that is a core has no name beside the component's
    void buildCores();
    void publishPorts();
    void connectCoreSignals(ClusterCore &core);
    void listMonitors();
    void listCaches();
    void listTlbs();
    void compareCaches();
    void createInterruptController(const kq::ParameterMap &parameters);
    void publishMemoryPorts(const kq::ParameterMap &parameters);
    void connectMonitor(const ClusterCore &core, PerformanceMonitors &monitor);
    void connectPowerChannel(const ClusterCore &core);
    bool hasOnNetwork(const std::string &parameter, const std::string &loss);
    void addUnits();
    void connectBuses();
    void connectLevel3();

    // Handlers of the cluster's inputs.
    void onInput(std::uint32_t inputAndCore, kq::Signal::State level);
    void holdInReset(std::uint32_t core, bool isHeld);
    void modelCaches(bool data, bool instructions) override;
    bool areDataCachesModelled() override { return getCoreCaches(0).modelsDataCaches; }
    void listCache(cache::Cache &cache);
    void holdCaches(std::uint32_t thread, std::uint8_t pin, bool isHeld);
    void onResetInput(std::uint32_t inputAndCore, kq::Signal::State state);
    void onControllerLock(kq::Signal::State level);
    void onLevel2Reset(kq::Signal::State level);
    void setClusterNumber(std::uint32_t value);
    void onPeripheralBase(std::uint64_t address);
    void onNarrowPeripheralBase(std::uint32_t address) { onPeripheralBase(address); }
    std::uint64_t findInterruptRegisters(std::uint64_t peripherals);
    void onClearExclusiveMonitors(kq::Signal::State level);
    void setBroadcast(std::uint32_t input, bool isOn);
    void overrideWaiting(bool isOverridden);
    void flushLevel2();
    void onStandbyWfi(std::uint32_t core, kq::Signal::State level);
    void onCoreSwitched(std::uint32_t core, bool isOn);
    void setResting(std::uint32_t core, bool rests, std::uint32_t &cores);

    const CpuProfile *const profile; // null for the architecture's own model
    kq::ComponentTrace traceRegistry;
    ClusterView debugInterface;
    SavedParameters savedParameters;
    CheckpointVector checkpoint;

    CounterComponent counter; // its port is "cntvalueb"
    CoreErrorRecords::Shared errorRecords;
    InnerShareableDomain domain;
    RegisterCells sharedRegisters;
    kq::HeldInputs heldInputs;
    std::vector<std::unique_ptr<CoreModel>> models; // one for each kind of core
    std::array<CorePorts, ClusterConfiguration::maxCores> corePorts;
    std::vector<ClusterCore> members;
    std::vector<std::unique_ptr<ClusterUnit>> units;
    ClusterDebug *debug = nullptr;
    UnitTraces *unitTraces = nullptr;
    dxm::PYXModule *sharedUnit = nullptr;     // a child, as is "ext_bus"
    std::vector<std::unique_ptr<TLBView>> tlbs; // of 32-bit products
    std::vector<std::unique_ptr<CacheView>> caches; // those whose state is modelled
    std::vector<std::unique_ptr<MonitorView>> monitors, formerMonitors; // in place of data caches
    std::map<const cache::Cache *, std::unique_ptr<UnmodelledCacheView>> unmodelled;
    std::unique_ptr<MemoryView> sharedMemory; // with other models, if there is any

    VGIC_Component *interruptController = nullptr; // a child; null: that of the platform drives the cores' inputs
    std::unique_ptr<GICWindows> interruptControllerPages;
    GICv3::InterfacePages *interfacePages = nullptr; // a child; null: software only has system registers
    const Pravo32Traits &pravo32; // without a bit unless the cores are 32-bit products
    std::array<kq::Signal, 480> sharedInterrupts;        // "irqs": most clusters have 224
    kq::Signal controllerLock, level2Reset;              // "cfgsdisable", "l2reset"
    enum Broadcast : std::uint32_t { Inner, Outer, CacheMaintenance, Atomics, Persistence, Broadcasts };
    std::array<kq::Signal, Broadcasts> broadcasts; // "broadcastinner" and so on
    std::array<bool, Broadcasts> isBroadcast{true, true, true, true, false}; // what masters outside hear of
    ExternalBus *externalBus = nullptr;     // a child, "ext_bus"
    bool innerIsOuter = false;
    kq::Signal level1ResetDisable, level2ResetDisable; // "l1reset_disable", "l2reset_disable": caches keep their lines
    bool keepsLevel1 = false, keepsLevel2 = false;
    CacheFlushUnit *flushUnit = nullptr;    // a child
    std::vector<std::unique_ptr<PowerChannelSplitter>> splitters; // for each physical core, if they have threads
    kq::Signal waitOverride;                // "wfi_wfe_override": cores don't wait
    kq::ValuePort clusterId;
    kq::ValuePort64 peripheralBase;         // "periphbase",
    kq::ValuePort narrowPeripheralBase;     // where addresses have 32 bits
    std::uint64_t peripherals = 0;          // where they are
    kq::Signal event;
    kq::Signal clearMonitorsRequest, clearMonitorsAcknowledge; // "clrexmonreq", "clrexmonack"
    kq::Signal standbyWfiL2;                // asserted while all cores wait for interrupts or are switched off, or 32-bit ones held in reset
    std::uint32_t idleCores = 0, coresInReset = 0;

    // They go before all that they use, also when a cluster can't be completed.
    struct EndCores {
        void operator()(Cluster *cluster) const { cluster->destroyCores(); }
    };
    const std::unique_ptr<Cluster, EndCores> lifeOfCores{this};
};
