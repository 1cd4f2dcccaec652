#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

namespace cp {
class Serializable;
}
namespace kq {
class ClockSignal;
class ParameterMap;
}
class CoreState;
class CounterComponent;
class CoreMemory;
class SysCoproc;
class UnpredictablePolicy;
struct SemiHostConfig;

// The configuration inputs of a core that are sampled at reset.
struct CoreResetInputs {
    bool cfgend = false;
    bool cp15sdisable = false;
    bool cp15sdisable2 = false;
    bool cryptodisable = false;
    bool cfgnmfi = false;
    bool cfgie = false;
    bool teinit = false;
    bool vinithi = false;
    bool floatingPointEnabled = false;
};

// One core, as its processor component controls it. The functions are called in this order, first those for the model that builds the core.
class ProcessorCore {
public:
    virtual ~ProcessorCore() = default;

    // consoleName starts the lines that the core's program prints, if semihosting is configured so.
    virtual void configure(const CoreResetInputs &inputs, const SemiHostConfig &semihosting, const std::string &consoleName) = 0;
    // Changes an input later. CP15SDISABLE acts at once, other inputs at the core's next reset.
    virtual void setResetInput(bool CoreResetInputs::*, bool /*level*/) {}
    // The parameters from which the model has made the core, for debuggers.
    virtual void setParameters(const kq::ParameterMap &) { }
    // A parameter that debuggers can also change while the core runs. Nothing or false when the core has none of that name.
    virtual std::optional<std::uint64_t> getRuntimeParameter(const std::string &) { return std::nullopt; }
    virtual bool setRuntimeParameter(const std::string &, std::uint64_t /*value*/) { return false; }
    // Makes the state of the core's profile from its finished features.
    virtual void createState() = 0;
    virtual CoreState &getState() = 0;
    // Makes the system-register table, still empty, and the units that the core's features ask for. Its timer follows the
    // counter, if there is one.
    virtual void createUnits(CounterComponent *counter) = 0;
    virtual SysCoproc &getSystemRegisters() = 0;
    // The core owns neither of these.
    virtual void attachMemory(CoreMemory &memory) = 0;
    virtual void setUnpredictablePolicy(UnpredictablePolicy *policy) = 0;
    // Adds state that the model keeps for the core to the core's checkpoints.
    virtual void addSavedState(cp::Serializable &) {}

    virtual void interconnect(kq::ClockSignal &clock) = 0;
    virtual void interconnectDone() {}
    virtual void start() = 0;
    // Makes the change at once or, while a core is in the middle of an instruction that may be using what changes, after that instruction.
    virtual void changeBetweenInstructions(std::function<void()> change) { change(); }
    virtual void disconnect() = 0;
    virtual void terminate() = 0;

    // False before the core has a state.
    virtual bool annotateTime(bool on) = 0;
};
