#pragma once

#include "Framework/FactoryPluginLoader.h"

#include <cstdint>

// How long the instructions of one core take.
class CPICalculator {
public:
    virtual ~CPICalculator() = default;
    // In cycles of the core's clock. The instruction sets are A32, T32 and, as number 4, A64.
    virtual double getCycles(std::uint32_t instructionSet, std::uint64_t instruction) = 0;
};

// Plug-ins offer one to each core; it counts while the core has a time of its own.
class CPIPluginInterface {
public:
    virtual ~CPIPluginInterface() = default;
    virtual CPICalculator *createCalculator(const char *instanceName) = 0;
    virtual void destroyCalculator(CPICalculator *calculator) = 0;
};

// How a plug-in introduces itself, to "CPIPluginInterface" in the registry of that name.
class CPIPluginFactory {
public:
    virtual ~CPIPluginFactory() = default;
    virtual CPIPluginInterface *getPlugin() = 0;
};

class CoreScheduler;

// A core that waits for such a plug-in.
class CyclePlugin final : public FactoryPluginLoader<CPIPluginFactory>::Client {
public:
    CyclePlugin(CoreScheduler &scheduler, kq::SimulationContext *context);
    ~CyclePlugin() override;

    double getCycles(std::uint32_t instructionSet, std::uint64_t instruction) const { return calculator->getCycles(instructionSet, instruction); }
    bool isLoaded() const { return calculator; }

private:
    void factoryAvailable(CPIPluginFactory *factory) override;

    CoreScheduler &scheduler;
    CPIPluginInterface *plugin = nullptr;
    CPICalculator *calculator = nullptr;
};
