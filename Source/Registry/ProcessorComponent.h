#pragma once

#include "Features/ClusterConfiguration.h"
#include "Framework/ClockSignal.h"
#include "Framework/Component.h"

#include <atomic>
#include <memory>
#include <vector>

namespace kq {

class ParameterMap;

// A port that changes a setting by name while the model runs. It returns false if there is no such setting.
class FeaturePort : public Port {
public:
    FeaturePort();

    SlaveConnector<bool(const char *, const char *)> setFeature;
};

} // namespace kq

class ProcessorCore;

// The component of a processor model. It owns the cores and their configuration, provides their clock, and passes the host's requests on
// to each core.
//
// The constructor of a derived model has to add its cores with addCore(), read their configuration, call publishFeaturePort(), and then
// publish ports of its own.
class ProcessorComponent : public kq::Component {
public:
    ProcessorComponent(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &parameters);
    ~ProcessorComponent() override;

    // Called when a core begins to run.
    void noteRun() { progress = Running; }
    // Passes on why a core can't handle its exceptions. Only the first time, as its neighbours usually have the same reason.
    void reportStrayException(const std::string &text);

    ProcessorCore &getCore(std::uint32_t index) const { return *cores[index]; }
    const std::vector<std::unique_ptr<ProcessorCore>> &getCores() const { return cores; }

    std::uint32_t getNumCores() const { return clusterNumCores; }
    std::uint32_t getNumSubclusters() const { return subclusterTypes; }

    ClusterConfiguration &getClusterConfiguration() { return config; }
    CoreFeatures &getCoreFeatures(std::uint32_t index) { return config.cores[index].features; }
    CoreCacheConfiguration &getCoreCaches(std::uint32_t index) { return config.cores[index].memory; }

    kq::ClockSignal &getClockInPort() { return clockIn; }
    // The port for a core's own clock, which threads share with their physical core. Only published if cores have clocks of their own.
    kq::ClockSignal &getCoreClockPort(std::uint32_t core);

    // The full instance name of a core: the component's name and the given one.
    std::string coreInstanceName(const std::string &name, std::uint32_t index) const;
    // "cpu" and the number of the core or, for threads, of their physical core.
    std::string cpuName(std::uint32_t index) const;

protected:
    void addCore(const std::string &name, std::unique_ptr<ProcessorCore> core);
    // Gives a core the values of its reset inputs and its semihosting options, all from parameters.
    void readCoreConfigSignals(std::uint32_t index, const kq::ParameterMap &coreParameters);
    // Ends the simulation if modelled caches are combined with settings that don't allow them.
    void checkModelledCaches();
    // Says once that the platform has raised an interrupt beyond those that the model has, and which parameter sets their number.
    void reportMissingInterrupt(const kq::Port &input, const char *parameter, std::uint32_t count);
    // For destructors of derived models whose members the cores refer to.
    void destroyCores();
    // Publishes "feature" and, if cores have clocks of their own, a "core_clk_in" for each.
    void publishFeaturePort();

    virtual void interconnectHook() {}
    virtual void reset(int level);
    // The setting "disable_ta" switches timing annotation off and on again.
    virtual bool setFeature(const char *name, const char *value);

    std::uint32_t clusterNumCores;

private:
    void interconnect();
    void resetBetweenInstructions(int level); // a core that is in the middle of an instruction finishes it first
    void disconnect();
    void terminate();
    void interrupt() { isInterrupted = true; }
    void noteConnections(); // the platform may end them before the processor
    bool hasTimePassed() const;

    std::string threadSuffix(std::uint32_t index) const;
    kq::ClockSignal &clockOf(std::uint32_t core);
    void checkClockPort(kq::ClockSignal &port);

    std::vector<std::unique_ptr<ProcessorCore>> cores;
    std::vector<std::string> coreNames;
    kq::ClockSignal clockIn;
    std::array<kq::ClockSignal, ClusterConfiguration::maxCores> coreClocks;
    ClusterConfiguration config;
    kq::FeaturePort featurePort;
    const std::uint32_t subclusterTypes; // how many kinds of cores there are: each kind is a subcluster
    const bool hasPerCoreClocks;
    const bool useThreadPrefixForMtCore;

    bool isMissingInterruptReported = false, isStrayExceptionReported = false;
    bool hasHadClock = false, hasHadHost = false; // connected to "clk_in" and "$control"
    std::atomic<bool> isInterrupted = false; // the host has interrupted the simulation: no core may go on waiting for semihosting input

    enum { Made, Interconnected, Reset, Running } progress = Made; // how far the host has come; warnings tell of calls that it has left out
};
