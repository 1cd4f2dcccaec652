#pragma once

#include "Core/CoreUnit.h"
#include "Framework/CustomDatapath.h"
#include "Framework/FactoryPluginLoader.h"

#include <functional>
#include <map>
#include <string>

class CoreStateM;
struct VectorExecution;

// Executes instructions that a plug-in defines in the encodings of coprocessors.
class CustomDatapaths final : public CoreUnit, private FactoryPluginLoader<kq::CorePlugin<kq::CustomDatapath>>::Client {
public:
    using Report = std::function<void(const std::string &)>;
    // The core uses the plug-in with this name.
    CustomDatapaths(CoreStateM &core, const std::string &name, kq::SimulationContext *context, Report report);
    ~CustomDatapaths() override;

    // The coprocessors whose instructions the plug-in defines, a bit for each
    std::uint8_t getCoprocessors() const { return datapath ? datapath->getCoprocessors() : 0; }
    // Called when a program uses a datapath without a plug-in. The first time, this gives a message.
    void reportMissing();
    // Returns a VectorUnit::Stop.
    std::uint32_t execute(std::uint32_t word);

private:
    using Plugin = kq::CorePlugin<kq::CustomDatapath>;

    void factoryAvailable(Plugin *plugin) override;
    std::uint32_t calculateGeneral(kq::CustomOperation &operation);
    std::uint32_t calculateFloatingPoint(kq::CustomOperation &operation);
    std::uint32_t calculateVector(VectorExecution &execution);

    CoreStateM &core;
    const std::string name;
    const Report report;
    std::map<std::string, Plugin *> plugins;
    kq::CustomDatapath *datapath = nullptr;
    bool isMissingReported = false;
};
