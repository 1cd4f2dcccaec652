#pragma once

#include "Framework/CorePlugins.h"
#include "Framework/TraceListener.h"

#include <functional>
#include <memory>
#include <vector>

class CoreScheduler;
class CoreState;

// The timing models that plug-ins provide for one core: of its instructions, its branches and its prefetchers. Models listen to the core's
// trace sources, as trace tools do, so that a core without models loses no time.
class TimingModels final : private kq::TimedCore {
public:
    // warn shows the user a message.
    TimingModels(CoreState &state, CoreScheduler &scheduler, kq::SimulationContext *context, std::function<void(const std::string &)> warn);
    ~TimingModels();

    bool knowsInstructions() const { return cycles.model || pipeline.model; }
    // What an instruction takes, in cycles of the core's clock. Only to be called if knowsInstructions().
    double getCycles(std::uint32_t instructionSet, std::uint64_t opcode) const;

private:
    template <class Model>
    class Slot final : public FactoryPluginLoader<kq::CorePlugin<Model>>::Client {
    public:
        // accept decides whether a new model can be used; a refused one is destroyed.
        Slot(TimingModels &owner, kq::SimulationContext *context, bool (TimingModels::*accept)(Model &));
        ~Slot() { release(); }
        Model *model = nullptr;

    private:
        void factoryAvailable(kq::CorePlugin<Model> *newPlugin) override;
        void release();

        TimingModels &owner;
        bool (TimingModels::*const accept)(Model &);
        kq::CorePlugin<Model> *plugin = nullptr;
    };

    // kq::TimedCore
    const char *getName() override;
    std::uint32_t getNumber() override;
    void spend(double cycles) override;
    void mispredicted(std::uint64_t pc, double cycles) override;
    void prefetch(std::uint64_t address) override;

    bool acceptCycles(kq::CycleModel &model);
    bool acceptPipeline(kq::PipelineModel &model);
    bool acceptPredictor(kq::BranchPredictor &model);
    bool acceptInstructionPrefetcher(kq::InstructionPrefetcher &model);
    bool acceptDataPrefetcher(kq::DataPrefetcher &model);
    template <class Model>
    bool followBranches(Model &model);

    CoreState &state;
    CoreScheduler &scheduler;
    const std::function<void(const std::string &)> warn;
    std::vector<std::unique_ptr<kq::TraceListener>> listeners;
    Slot<kq::CycleModel> cycles;
    Slot<kq::PipelineModel> pipeline;
    Slot<kq::BranchPredictor> predictor;
    Slot<kq::InstructionPrefetcher> instructionPrefetcher;
    Slot<kq::DataPrefetcher> dataPrefetcher;
};
