#pragma once

#include "Core/State/SyncLevel.h"
#include "Debug/Checkpoint/CheckpointInterface.h"
#include "Debug/Nuvio/NuvioInstanceEvent.h"
#include "Debug/Oski.h"

#include <atomic>
#include <map>

class Core;
class CoreDisassembler;
class CoreOski;
namespace kq {
class SimulationContext;
}

// The debug interface of a core for clients that send messages. Each function makes a few calls of the core's component debug interface;
// registers, memory spaces and breakpoints have the same numbers as there.
class CoreNuvio final : private zorvane::OskiCallbackObj {
public:
    // Null when the host offers no connection.
    static std::unique_ptr<CoreNuvio> create(Core &core, CoreOski &target, const std::string &instanceName, kq::SimulationContext *context);
    ~CoreNuvio() override;

private:
    using Arguments = nuvio::r0master::NuvioArguments;
    using Value = nuvio::r0master::NuvioValue;
    using Moment = nuvio::r0master::NuvioMoment;
    using EventSource = nuvio::r0master::NuvioEventSource;

    CoreNuvio(Core &core, CoreOski &target, nuvio::r0master::NuvioConnectionInterface &connection, const std::string &name);
    void add(const char *name, const char *description, std::vector<nuvio::r0master::NuvioFunction::Argument> arguments, const char *result,
             Value (CoreNuvio::*function)(const Arguments &));
    // Does work on the simulation's thread; exceptions are passed on to the caller.
    Value inSimulation(const std::function<Value()> &work);
    // Reads the target's description, when a client first needs it.
    void readDescription();

    // --- Registers with their bit fields, and parameters
    struct Resource {
        std::uint32_t number = 0; // as the target numbers it
        std::uint64_t width = 0;  // in bits
        bool isText = false, isParameter = false;
        Value description{};
        bool isInitial = false; // a parameter that can only be set before the core is made
        bool isHidden = false;  // found by name, but not listed

        std::size_t words() const { return isText ? 0 : (width + 63) / 64; }
    };
    struct ResourceValue {
        Value::Words words;
        std::string text;
    };
    struct ResourceGroup {
        std::string name;
        Value::Words members{};
    };
    void addResourceFunctions();
    // Describes registers that plug-ins have added meanwhile, then calls the function; both on the simulation's thread.
    template <Value (CoreNuvio::*function)(const Arguments &)>
    Value withAllResources(const Arguments &arguments);
    void describeRegisters(); // those that aren't described yet
    void describeParameters();
    const Resource &resource(std::uint64_t id);
    const ResourceGroup &resourceGroup(const std::string &name);
    Value getResources(const Arguments &);
    Value getResourceGroups(const Arguments &);
    Value getResourceInfo(const Arguments &);
    Value readResources(const Arguments &);
    Value writeResources(const Arguments &);
    bool readRegister(const Resource &, ResourceValue &);
    bool writeRegister(const Resource &, const ResourceValue &);
    bool readParameter(const Resource &, ResourceValue &);
    bool writeParameter(const Resource &, const ResourceValue &);

    // --- Memory. After the target's own spaces, clients find one that stands for the space in which the core executes now.
    void addMemoryFunctions();
    void describeMemory();
    std::uint32_t spaceOf(const Arguments &, const char *argument = "spaceId");
    // The address argument. The call fails with this message if it isn't in its space.
    std::uint64_t addressIn(const Arguments &, const char *message);
    struct MemoryRange {
        zorvane::OskiAddress_t start;
        std::uint32_t width, count;
        std::size_t words() const { return (std::size_t{width} * count + 7) / 8; }
    };
    MemoryRange memoryRange(const Arguments &);
    template <class Access>
    void accessAll(const MemoryRange &range, Value::Object &result, const Access &access);
    Value getMemorySpaces(const Arguments &);
    Value readMemory(const Arguments &);
    Value writeMemory(const Arguments &);
    Value translateAddress(const Arguments &);
    Value getTranslations(const Arguments &);
    Value getSidebandInfo(const Arguments &);

    // --- Breakpoints
    void addBreakpointFunctions();
    Value setBreakpoint(const Arguments &);
    void requireBreakpoint(std::uint64_t id) const; // otherwise the call fails
    void forgetBreakpoint(std::uint32_t id);
    Value deleteBreakpoint(const Arguments &);
    Value getBreakpoints(const Arguments &);
    Value getConditions(const Arguments &);
    void modeChange(std::uint32_t mode, std::uint32_t breakpoint) override;

    // --- Execution and programs
    void addExecutionFunctions();
    Value setUpSteps(const Arguments &);
    Value getRemainingSteps(const Arguments &);
    Value getStepCounter(const Arguments &);
    Value setExecutionState(const Arguments &);
    Value getExecutionState(const Arguments &);
    Value getDisassemblyModes(const Arguments &);
    Value getCurrentDisassemblyMode(const Arguments &);
    Value getDisassembly(const Arguments &);
    Value disassembleOpcode(const Arguments &);
    Value loadImageFile(const Arguments &);
    Value loadImageData(const Arguments &);
    Value pullImageData(const Arguments &);
    // Whether the image's bytes are written to an address unchanged.
    static bool isRaw(const Arguments &);
    // The image is listed among the loaded ones even if there is no memory for it.
    void writeImage(const Arguments &, const std::string &bytes, bool isFileHere);
    void noteImage(const Arguments &, bool isFileHere);
    Value getImages(const Arguments &);
    Value forgetImages(const Arguments &);
    void addSyncLevelFunctions();
    Value requestSyncLevel(const Arguments &);
    Value releaseSyncLevel(const Arguments &);
    Value changeSyncLevel(std::uint32_t level, void (SyncLevel::*change)(std::uint32_t));
    Value getSyncLevel(const Arguments &);
    Value saveCheckpoint(const Arguments &);
    Value restoreCheckpoint(const Arguments &);
    // Calls an operation of the core's checkpoint; false when it has failed.
    bool transferCheckpoint(const Arguments &, bool (cp::CheckpointInterface::*operation)(cp::StreamInterface *));

    // --- Events that the target only reports while a client receives them. Without one, the program's console is that of the host.
    EventSource registerAccesses(bool isOfAArch32, bool isWrite);
    EventSource stateChanges();
    EventSource consoleOutput();
    EventSource consoleInput();
    EventSource endOfInput();
    EventSource semihostingCalls();
    EventSource semihostingExtension();
    void addSemihostingFunctions();
    // Offers a semihosting call to a client, and waits. Returns the result if the client has done the call.
    std::optional<std::uint64_t> offerCall(std::uint64_t operation, std::uint64_t argument);
    Value answerCall(const char *function, std::optional<std::uint64_t> result);
    std::shared_ptr<void> attend(nuvio::r0master::NuvioEventEmitter &emitter, nuvio::r0master::NuvioEventReceiver receiver);
    bool hasConsole() const { return hasInput || inputRequest.hasReceivers(); }
    void chooseCallbacks();
    Value provideInput(const Arguments &);
    void applicationInput(std::uint32_t stream, std::uint32_t size, std::uint32_t *actual, char *buffer) override;
    void refresh(std::uint32_t) override;
    void applicationOutput(std::uint32_t stream, std::uint32_t size, std::uint32_t *actual, const char *text) override;

    // --- Events: those of the core's trace sources, its breakpoints and the console
    std::vector<EventSource> listEventSources();
    Moment now() const;

    Core &core;
    CoreOski &target;
    CoreDisassembler &disassembler;
    nuvio::r0master::NuvioInstance instance;

    std::once_flag described;
    std::map<std::uint64_t, Resource> resources; // registers by the target's numbers, parameters from firstParameter on
    static constexpr std::uint64_t firstParameter = 1 << 24;
    std::uint32_t describedRegisters = 0;
    std::vector<ResourceGroup> groups;
    struct MemorySpace {
        std::string name, description;
        std::uint64_t maxAddress;
        std::uint64_t canonicalNumber;
    };
    std::vector<MemorySpace> spaces;

    std::mutex imageLock;
    Value::Array images; // that clients have loaded

    // Only used on the simulation's thread.
    struct Breakpoint {
        std::string type;
        Value::Object description;
        bool goesOn, isSilent;
        bool watchesRegister = false;
        std::string action{}; // what a hit does to a stream of events
        std::uint64_t stream = 0;
    };
    std::map<std::uint32_t, Breakpoint> breakpoints;
    nuvio::r0master::NuvioEventEmitter breakpointHit, stateChanged, output, inputRequest, inputEnd, call, callExtension;

    std::mutex inputLock;
    std::condition_variable inputArrived;
    std::map<std::uint64_t, std::string> input; // by the program's file descriptor
    std::atomic<bool> hasInput{false};

    std::mutex callLock;
    bool isCallOffered = false;                // until a client has answered
    std::optional<std::uint64_t> callResult;

    nuvio::r0master::NuvioInstanceEvent events;
};
