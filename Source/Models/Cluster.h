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

// The ports of one core, and what holds it in reset. Every cluster has these for the largest possible number of cores.
struct CorePorts {
    kq::Signal irq, fiq, virq, vfiq, irqNmi, fiqNmi, virqNmi, vfiqNmi, sei, rei, vsei, reset, powerOnReset;
    kq::Signal vinithi, teinit, cfgend, cp15sdisable, cp15sdisable2, cryptodisable, cfgnmfi, cfgie, config64;
    kq::ValuePort64 rvbar;
    kq::Signal halt;      // the core stands still while this is asserted
    kq::Signal coherency; // "smpnamp": the core takes part in coherency
    kq::Signal standbyWfi, standbyWfe;
    kq::PChannel power; // "pchannel_core", of physical cores
    TickPort ticks;
    GICv3::Comms redistributor; // "gicv3_redistributor_s"
    std::array<kq::Signal, TimerComponent::TimerCount> timerInterrupts;
    kq::Signal pmuInterrupt, maintenanceInterrupt, legacyIrq, legacyFiq;
    kq::Signal profilingInterrupt, recordWritten, traceBufferInterrupt; // "pmbirq", "pmbwrite", "trbirq"
    kq::Signal faultHandling, errorRecovery, criticalError;             // "FAULTIRQ", "ERRORIRQ", "CRITICALIRQ"

    std::uint8_t resetPins = 0;           // bits for the asserted reset inputs, which hold the core and its caches
    std::uint8_t powerOnResetSources = 0; // bits of Cluster::ResetSource that hold it in power-on reset
};

// The parts of a cluster that belong to one core. Threads count as cores.
struct ClusterCore {
    const std::uint32_t number; // in the cluster
    const std::uint32_t index;  // among the cores of its model
    CoreModel &model;
    CoreFeatures &features;
    CoreCacheConfiguration &caches;
    CoreStateRuvel &state;
    CoreCaches &memory;
    SysCoproc &systemRegisters;
    PowerChannel &power;
    CorePorts &ports;
    ProductRegisters *const registers;   // null for the architecture's own model, and for 32-bit products
    Pravo32Registers *const registers32; // null unless the core is a 32-bit product
    BusWay data, instructions; // the ways from its own caches to the shared unit
    std::optional<bool> startsCoherent{}; // whether it takes part in coherency after a reset, by a parameter of cores without a register for that
};

// The component of each A- and R-profile model: the cores of one cluster, the unit that they share, and every port through which the
// platform reaches them.
class Cluster : public ProcessorComponent, public cp::Serializable, public CacheSwitch {
public:
    // Makes one core. Its configuration records outlive it.
    using CoreFactory = std::unique_ptr<ProcessorCore> (*)(ProcessorComponent &owner, const std::string &instanceName,
                                                           const ClusterConfiguration::Core &records);

    // Throws for parameters that no cluster can be built from. The profile has the names of a product's ports.
    Cluster(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &parameters, CoreFactory makeCore,
            const CpuProfile *profile = nullptr);
    ~Cluster() override;

    // The system counter behind the cores' timers
    CounterComponent &getCounter() { return counter; }
    CoreErrorRecords::Shared &getSharedErrorRecords() { return errorRecords; }
    InnerShareableDomain &getDomain() { return domain; }
    // Registers of the unit that the cores share
    RegisterCells &getSharedRegisters() { return sharedRegisters; }
    // Null for 32-bit products, whose debug logic is older: see pravo32's DebugPorts.
    ClusterDebug *getDebug() { return debug; }
    std::vector<ClusterCore> &getMembers() { return members; }
    std::vector<CoreStateRuvel *> listStates();
    // The parameters of shared units. If there are several kinds of cores, these are the first kind's.
    const kq::ParameterMap &getParameters() const;
    // The product's name for a port, which can differ from the architecture's.
    std::string nameOfPort(const std::string &name) const;
    dxm::PYXModule &getSharedUnit() { return *sharedUnit; }
    SharedUnit getUnitKind() const; // None for cores without registers of such a unit
    // Null unless the shared unit is one of the second generation
    UnitTraces *getUnitTraces() { return unitTraces; }

    qx::Bus busMaster;          // "qxbus_m0"
    BusWay toMemory{busMaster}; // the way from the shared unit to memory
    // Puts pages of registers on each core's way to memory, where every core finds its own. Real-time cores reach none of them.
    template <class Pages>
    void placePages(Pages &pages)
    {
        for (ClusterCore &core : members)
            if (!core.features.isVersion8R)
                core.data.insert(pages.window(core.number).coreSide(), pages.window(core.number).busSide());
    }

    // The same for devices at "acp_s" and "virtio_s", with one window for each of these ports.
    template <class Pages>
    void placePagesForDevices(Pages &pages)
    {
        for (const char *const port : {"acp_s", "virtio_s"}) {
            auto &window = pages.addForOthers();
            placeBefore(nameOfPort(port), window.coreSide(), window.busSide());
        }
    }
    // Puts a part between the platform and a port of the cluster: outerSide takes over the port's name, innerSide leads to the old port.
    void placeBefore(const std::string &port, kq::Port &outerSide, kq::Port &innerSide);
    // The windows in which cores find the registers of the cluster's interrupt controller, or null
    GICWindows *getInterruptPages() { return interruptControllerPages.get(); }

    // What can hold a core in power-on reset. It starts when the last of them releases it.
    enum ResetSource : std::uint8_t { Platform = 1, PowerUnit = 2, OfAllCores = 4 };
    void holdInPowerOnReset(std::uint32_t core, ResetSource source, bool isHeld);

    // Resets the registers that cores share, and those that shared units keep for each core. Only a reset of the whole cluster does this:
    // while one core is reset or switched off, the others use them.
    void resetSharedRegisters();

    // Saves what the cores share. Each core's own state is in a checkpoint of its own.
    void serialize(const char *name, cp::SerializationInterface *serializer) override;

    using ProcessorComponent::readCoreConfigSignals;

protected:
    void interconnectHook() override;
    void reset(int level) override;
    bool setFeature(const char *name, const char *value) override;

private:
    template <class Unit, class... Arguments> Unit *add(Arguments &&...arguments);
    void createModels(const kq::ParameterMap &parameters);
    void createCores(CoreFactory makeCore, bool isCore); // isCore: the model is a single core, which then has no name besides the component's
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
    void modelCaches(bool data, bool instructions) override; // begins to model their state; there is no way back
    bool areDataCachesModelled() override { return getCoreCaches(0).modelsDataCaches; }
    void listCache(cache::Cache &cache);
    void holdCaches(std::uint32_t thread, std::uint8_t pin, bool isHeld);
    void onResetInput(std::uint32_t inputAndCore, kq::Signal::State state);
    void onMissingCore(std::uint32_t core, kq::Signal::State level); // a platform has connected an interrupt for it
    void onMissingInterrupt(std::uint32_t number, kq::Signal::State level);
    void onLostInterrupt(const kq::Signal &timer);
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
    std::vector<std::unique_ptr<MonitorView>> monitors, formerMonitors; // stand for data caches whose state isn't modelled
    std::map<const cache::Cache *, std::unique_ptr<UnmodelledCacheView>> unmodelled;
    std::unique_ptr<MemoryView> sharedMemory; // shared with other models, if there is any

    VGIC_Component *interruptController = nullptr; // a child; null: the platform's controller drives the cores' inputs
    std::unique_ptr<GICWindows> interruptControllerPages;
    GICv3::InterfacePages *interfacePages = nullptr; // a child; null: software only reaches the interface by system registers
    const Pravo32Traits &pravo32; // its bit is 0 unless the cores are 32-bit products
    std::array<kq::Signal, 480> sharedInterrupts;        // "irqs": most clusters have 224
    kq::Signal controllerLock, level2Reset;              // "cfgsdisable", "l2reset"
    enum Broadcast : std::uint32_t { Inner, Outer, CacheMaintenance, Atomics, Persistence, Broadcasts };
    std::array<kq::Signal, Broadcasts> broadcasts; // "broadcastinner" and so on
    std::array<bool, Broadcasts> isBroadcast{true, true, true, true, false}; // which kinds of access masters outside the cluster are told of
    ExternalBus *externalBus = nullptr;     // a child, "ext_bus"
    bool innerIsOuter = false;
    kq::Signal level1ResetDisable, level2ResetDisable; // "l1reset_disable", "l2reset_disable": caches keep their lines
    bool keepsLevel1 = false, keepsLevel2 = false;
    CacheFlushUnit *flushUnit = nullptr;    // a child
    std::vector<std::unique_ptr<PowerChannelSplitter>> splitters; // for each physical core, if they have threads
    kq::Signal waitOverride;                // "wfi_wfe_override": cores don't wait
    kq::ValuePort clusterId;
    kq::ValuePort64 peripheralBase;         // "periphbase"
    kq::ValuePort narrowPeripheralBase;     // the same port where addresses have 32 bits
    std::uint64_t peripherals = 0;          // the peripheral base now
    bool isMissingCoreReported = false, isLostInterruptReported = false;
    kq::Signal event;
    kq::Signal clearMonitorsRequest, clearMonitorsAcknowledge; // "clrexmonreq", "clrexmonack"
    kq::Signal standbyWfiL2;                // asserted while every core waits for interrupts, is switched off or, for 32-bit products, held in reset
    std::uint32_t idleCores = 0, coresInReset = 0;

    // Destroys the cores before everything that they use, also when the constructor throws.
    struct EndCores {
        void operator()(Cluster *cluster) const { cluster->destroyCores(); }
    };
    const std::unique_ptr<Cluster, EndCores> lifeOfCores{this};
};
