#pragma once

#include "Features/ClusterConfiguration.h"
#include "Framework/ClockSignal.h"
#include "Framework/Component.h"

#include <atomic>
#include <memory>
#include <vector>

namespace kq {

class ParameterMap;

// Changes a setting by name while the model runs; false when it isn't known.
class FeaturePort : public Port {
public:
    FeaturePort();

    SlaveConnector<bool(const char *, const char *)> setFeature;
};

} // namespace kq

class ProcessorCore;

// The component of a processor model: it holds the cores and their configuration, gives them their clock, and passes
// what the host asks of the component on to each of them.
//
// A derived model makes its cores with addCore(), reads their configuration, calls publishFeaturePort(), and publishes
// its own ports after that.
class ProcessorComponent : public kq::Component {
public:
    ProcessorComponent(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &parameters);
    ~ProcessorComponent() override;

    // A core begins to run: it should have memory.
    void checkBusPort();

    ProcessorCore &getCore(std::uint32_t index) const { return *cores[index]; }
    const std::vector<std::unique_ptr<ProcessorCore>> &getCores() const { return cores; }

    std::uint32_t getNumCores() const { return clusterNumCores; }
    std::uint32_t getNumSubclusters() const { return subclusterTypes; }

    ClusterConfiguration &getClusterConfiguration() { return config; }
    CoreFeatures &getCoreFeatures(std::uint32_t index) { return config.cores[index].features; }
    CoreCacheConfiguration &getCoreCaches(std::uint32_t index) { return config.cores[index].memory; }

    kq::ClockSignal &getClockInPort() { return clockIn; }
    kq::ClockSignal &getCoreClockPort(std::uint32_t core);

    // The full instance name of a core, which is made of the component's and this one.
    std::string coreInstanceName(const std::string &name, std::uint32_t index) const;
    // "cpu" and the number of the core, or of the physical core that its threads share.
    std::string cpuName(std::uint32_t index) const;

protected:
    void addCore(const std::string &name, std::unique_ptr<ProcessorCore> core);
    // Reads the reset inputs and the semihosting options of a core, and hands them to it.
    void readCoreConfigSignals(std::uint32_t index, const kq::ParameterMap &coreParameters);
    // Ends the simulation where others of its settings don't go with modelled caches.
    void checkModelledCaches();
    // For models whose own parts the cores refer to.
    void destroyCores();
    // "feature", and one "core_clk_in" for each core if they have their own.
    void publishFeaturePort();

    virtual void interconnectHook() {}
    virtual void reset(int level);
    // "disable_ta" turns timing annotation off and on again.
    virtual bool setFeature(const char *name, const char *value);

    std::uint32_t clusterNumCores;

private:
    void interconnect();
    void resetBetweenInstructions(int level);
    void disconnect();
    void terminate();
    void interrupt() { isInterrupted = true; }

    std::string threadSuffix(std::uint32_t index) const;
    kq::ClockSignal &clockOf(std::uint32_t core);
    void checkClockPort(kq::ClockSignal &port);

    std::vector<std::unique_ptr<ProcessorCore>> cores;
    std::vector<std::string> coreNames;
    kq::ClockSignal clockIn;
    std::array<kq::ClockSignal, ClusterConfiguration::maxCores> coreClocks;
    ClusterConfiguration config;
    kq::FeaturePort featurePort;
    const std::uint32_t subclusterTypes;
    const bool hasPerCoreClocks;
    const bool useThreadPrefixForMtCore;

    std::atomic<bool> isInterrupted = false; // by the host, which wants no core to wait for input any more

    enum { Made, Interconnected, Reset, Running } life = Made; // what the host has done last
};
