#pragma once

#include "Core/Component/SemiHostIO.h"
#include "Debug/OskiBase.h"
#include "Debug/CoreTraceInterface.h"
#include "Debug/RegisterWatch.h"
#include "Framework/ComponentRegistry.h"
#include "Registry/TargetInfo.h"

#include <functional>
#include <map>
#include <memory>

class Core;
class CoreDebugRegBuilder;
class CoreObjectLoader;
class CoreOskiDisassembler;
class MemorySpace;
namespace kq {
class SimulationContext;
}

// The component debug interface of one core: its registers and memory, execution, breakpoints and programs.
class CoreOski final : public kq::OskiBase, public SemiHostConsole {
public:
    CoreOski(Core &core, const std::string &instanceName, kq::SimulationContext *context);
    ~CoreOski() override;

    // Describes all registers and the memory of the core before anybody gets the debug interface.
    CAInterface *ObtainInterface(const char *name, std::uint32_t revision, std::uint32_t *found) override;

    // Adds a register for an exception. A register breakpoint on the returned number stops the core when the exception is taken.
    std::uint32_t addExceptionRegister(const std::string &name, const std::string &description, std::uint32_t exceptionNumber, const char *group = "Vectors");
    // Adds a register that switches the same breakpoint on and off under another name. The index counts exception registers in the order in
    // which they were added.
    std::uint32_t addExceptionSwitch(const std::string &name, const std::string &description, std::uint32_t index, const char *group);
    void setPcRegister(std::uint32_t number) { features.pcRegister = number; }
    void setExtendedFeaturesRegister(std::uint32_t number) { features.extendedFeaturesRegister = number; }
    // Adds a "key=value" to the list, separated by colons, that tells debuggers more about the core.
    void addTargetFeature(const std::string &feature) { targetFeatures += (targetFeatures.empty() ? "" : ":") + feature; }
    const std::string &getTargetFeatures() const { return targetFeatures; }

    RegisterWatch &getRegisterWatch() { return registerWatch; }
    // The access that hit the last breakpoint on a system register.
    const RegisterWatch::Access &lastRegisterAccess() const { return registerAccess; }
    // The number of the memory space in which the core executes now.
    std::uint32_t currentMemorySpace() const;
    // Loads a program, at whose start the core goes on. To be called on the simulation's thread, even while the simulation runs.
    Status loadProgram(const char *file);
    // Calls "write". If that changes the PC, a core that sleeps wakes up and goes on there.
    Status writeCoreRegisters(const std::function<void()> &write);

    // Has the core stop after so many instructions. If something else stops the simulation before, the count goes on with the simulation. Steps
    // of OskiExecSingleStep() are cancelled then.
    bool setUpSteps(std::uint64_t count);

    void NotifyModeChangeRun() override;

    Status OskiGetTargetInfo(zorvane::OskiTargetInfo_t *info) override;
    Status OskiExecSingleStep(std::uint32_t count, bool cycles, bool stepOver) override;
    Status OskiExecContinue() override;
    Status OskiExecStop() override;
    Status OskiExecReset(std::uint32_t level) override;
    Status OskiRegGetGroups(std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual, zorvane::OskiRegGroup_t *groups) override;
    Status OskiRegGetMap(std::uint32_t group, std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual, zorvane::OskiRegInfo_t *infos) override;
    Status OskiExecGetExceptions(std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual, zorvane::OskiException_t *exceptions) override;
    Status OskiExecGetLoadedApplications(std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual, char *name, std::uint32_t nameSize,
                                         char *parameters, std::uint32_t parametersSize) override;
    Status OskiGetInstructionCount(std::uint64_t *count) override;
    Status OskiBptGetList(std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual,
                          zorvane::OskiBptDescription_t *descriptions) override;
    Status OskiBptRead(std::uint32_t id, zorvane::OskiBptRequest_t *request) override;
    Status OskiBptSet(zorvane::OskiBptRequest_t *request, std::uint32_t *id) override;
    Status OskiBptClear(std::uint32_t id) override;
    Status OskiBptConfigure(std::uint32_t id, bool enable) override;
    zorvane::OskiDisassembler *OskiGetDisassembler() override;

    // The program's console, for debuggers that want to show it.
    bool readInput(void *buffer, std::size_t size, std::size_t &count) override;
    bool writeOutput(const void *data, std::size_t size, bool toStandardError) override;

    Status OskiXfaceBypassImpl(std::uint32_t length, const std::string &command, std::uint32_t answerSize, char *answer) override;
    Status OskiMemWriteImpl(const zorvane::OskiAddress_t &address, std::uint32_t units, std::uint32_t unitSize, const std::uint8_t *data,
                            std::uint32_t *actual) override;
    Status OskiMemReadImpl(const zorvane::OskiAddress_t &address, std::uint32_t units, std::uint32_t unitSize, std::uint8_t *data,
                           std::uint32_t *actual) override;
    Status OskiExecLoadApplicationImpl(const char *file, bool load, bool verbose, const char *parameters) override;

private:
    // Breakpoints on exceptions always exist, and are enabled or not: their IDs begin with 1. Those that debuggers place have higher IDs, and
    // those on system registers the highest.
    static constexpr std::uint32_t firstPlacedId = 2152, firstRegisterId = 1 << 30;

    struct ExceptionRegister {
        zorvane::OskiBptRequest_t request;
        std::uint32_t exceptionNumber;
    };

    void describeCore();
    template <class Work>
    Status withAllRegisters(const Work &work);
    void describeMemory();
    template <class Access>
    Status accessMemory(const zorvane::OskiAddress_t &address, std::uint32_t units, std::uint32_t unitSize, std::uint32_t *actual,
                        const char *operation, const Access &access);
    Status step(std::uint64_t count);
    Status loadApplication(const char *file, bool load);
    Status placeBreakpoint(const zorvane::OskiBptRequest_t &request, std::uint32_t &id);
    std::uint32_t watchRegister(const zorvane::OskiBptRequest_t &request);
    void enableException(std::uint32_t index, bool enable);
    // Tells the debuggers that breakpoints have changed.
    Status breakpointsChanged();
    std::string processorOptions() const;

    Core &core;
    CoreTraceInterface traceComponents;
    kq::SimpleComponentRegistry services; // by which extensions find parts of the core
    std::unique_ptr<CoreDebugRegBuilder> registerBuilder; // null until the core has been described
    zorvane::OskiTargetInfo_t targetInfo;
    std::vector<MemorySpace *> spaces; // as debuggers number them
    std::vector<ExceptionRegister> exceptionRegisters; // breakpoint IDs from 1
    std::map<std::uint32_t, zorvane::OskiBptRequest_t> breakpoints;
    RegisterWatch registerWatch;
    std::map<std::uint32_t, std::shared_ptr<void>> watchedRegisters; // by the breakpoint's ID
    std::uint32_t nextRegisterId = firstRegisterId;
    RegisterWatch::Access registerAccess{};
    std::string targetFeatures;
    // Steps for OskiExecSingleStep(). Begun: the simulation has run since they were asked for, so that its next run cancels what is left.
    enum : std::uint8_t { None, Asked, Begun } steps = None;
    std::string applicationFile;
    std::unique_ptr<CoreObjectLoader> objectLoader;
    std::unique_ptr<CoreOskiDisassembler> disassembler;       // for debuggers: answers only while the simulation is stopped
    std::unique_ptr<CoreOskiDisassembler> systemDisassembler; // for tools on the simulation's thread: always answers
};
