#pragma once

#include "Core/CoreUnit.h"
#include "Framework/CustomDatapath.h"
#include "Framework/FactoryPluginLoader.h"

#include <functional>
#include <map>
#include <string>

class CoreStateM;
struct VectorExecution;

// Executes the instructions that a plug-in defines in place of coprocessors.
class CustomDatapaths final : public CoreUnit, private FactoryPluginLoader<kq::CorePlugin<kq::CustomDatapath>>::Client {
public:
    using Report = std::function<void(const std::string &)>;
    // Of the plug-ins the core takes the one with this name.
    CustomDatapaths(CoreStateM &core, const std::string &name, kq::SimulationContext *context, Report report);
    ~CustomDatapaths() override;

    // A bit for each that the plug-in replaces
    std::uint8_t getCoprocessors() const { return datapath ? datapath->getCoprocessors() : 0; }
    // When a program wants a datapath that is missing, a message says so once.
    void reportMissing();
    // The answer is a VectorUnit::Stop.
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
