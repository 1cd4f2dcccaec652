#include "Framework/CorePlugins.h"

#include <array>

// Predicts conditional branches as simple processors do: a branch's address selects one of 1024 two-bit counters, so that one exception to
// the rule doesn't change a prediction. A wrong prediction costs twelve cycles.

namespace {

class TwoBitPredictor final : public kq::BranchPredictor {
public:
    explicit TwoBitPredictor(kq::TimedCore &core) : core(core) {}

    void branched(const kq::Branch &branch) override
    {
        if (!branch.isConditional)
            return;
        constexpr unsigned likely = 2, certain = 3;
        constexpr double penalty = 12;
        std::uint8_t &counter = counters[branch.pc / 2 % counters.size()];
        if (branch.isTaken != (counter >= likely))
            core.mispredicted(branch.pc, penalty);
        if (branch.isTaken ? counter < certain : counter > 0)
            counter += branch.isTaken ? 1 : -1;
    }

private:
    kq::TimedCore &core;
    std::array<std::uint8_t, 1024> counters{};
};

class Plugin final : public kq::CorePlugin<kq::BranchPredictor> {
public:
    kq::BranchPredictor *create(kq::TimedCore &core) override { return new TwoBitPredictor(core); }
    void destroy(kq::BranchPredictor *model) override { delete model; }
} plugin;

}

extern "C" void quorinPluginLoaded(kq::SimulationContext &context)
{
    kq::registerPlugin(context, plugin);
}
