#pragma once

#include "Core/Component/SemiHostConfig.h"
#include "Framework/SimulationSingleton.h"
#include "Framework/TraceSource.h"

#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

class Core;
class MemorySpace;
class SemiHostConsole;
class SemiHostIO;
namespace cp {
class SerializationInterface;
}
namespace kq {
class ComponentTrace;
class SimulationContext;
}

// Lets the guest use the host's console, files, clock and command line, and end the simulation.
// The operation number comes in R0 or X0, its argument in R1 or X1; the result goes to R0 or X0.
class SemiHost {
public:
    // consoleName starts each line that the core prints, if the configuration asks for that.
    SemiHost(const SemiHostConfig &config, const std::string &consoleName, kq::SimulationContext *context);
    ~SemiHost();

    void setConsole(SemiHostConsole *console);
    // Code that waits for the program's input calls mayWait() at this interval, and gives up when that returns false.
    static constexpr std::chrono::milliseconds idleInterval{50};
    bool mayWait() const { return !config.mayWait || config.mayWait(); }
    // Serves the semihosting instructions of this core.
    void attach(Core &core);

    void registerTraceSources(kq::ComponentTrace &registry);
    enum Result : std::uint32_t {
        Complete = 0,
        ExecuteAgain = 1, // the instruction has not completed
    };
    Result handleSemihostingCall();
    // What became of the last call, by the numbers that debuggers know. A listener to the trace event before a call can set this, to have
    // the call left out as done, or the instruction executed again.
    enum Action : std::uint32_t { NoCall, Done, DoneByClient, ToBeRepeated };
    std::uint32_t lastAction = NoCall;
    // Restoring opens the guest's open files again, which must still exist. Of files that were deleted while open, the checkpoint holds the
    // contents.
    void serialize(cp::SerializationInterface &serializer);
    // Receives each call's operation and argument before the call is executed. If it returns a value, that is the result, and the call
    // isn't executed.
    std::function<std::optional<std::uint64_t>(std::uint64_t, std::uint64_t)> interceptor;
    // Whether the program has asked to end, which has stopped its core.
    bool hasProgramEnded() const { return programEnded; }
    void forgetEnd() { programEnded = false; } // called when another program begins

private:
    Result execute(std::uint32_t operation);
    bool isAArch64() const;
    MemorySpace &memory() const; // as the core sees it
    std::uint64_t readRegister(std::uint32_t index) const;
    std::uint64_t argument() const { return readRegister(1); }
    void setResult(std::uint64_t value);
    std::uint64_t parameter(unsigned index) const;
    void writeParameter(unsigned index, std::uint64_t value);
    std::string readString(std::uint64_t address, std::uint64_t length) const;
    std::string readText(std::uint64_t address) const;
    struct File {
        int descriptor = -1; // the host's
        std::string path;
        std::int32_t access = 0; // flags of open()
    };
    using Files = std::map<std::uint64_t, File>; // by the guest's handle, so that it can't use other descriptors of the host
    Files &filesWith(std::uint64_t handle);
    int fileOf(std::uint64_t handle);

    std::uint64_t open();
    std::uint64_t close();
    void closeFiles();
    void serializeFiles(cp::SerializationInterface &serializer);
    std::uint64_t write();
    std::uint64_t seek();
    std::uint64_t fileLength();
    std::uint64_t temporaryName();
    std::uint64_t getCommandLine();
    void heapInformation();
    Result read();
    Result readCharacter();
    Result doExit(std::uint64_t reason, std::uint64_t subcode);
    std::string resolveHostPath(const std::string &name) const;
    std::uint64_t saveError(std::int64_t result);

    SemiHostConfig config;
    trace_source_t<std::int32_t, trace_fixed_length_string<64>, trace_fixed_length_string<256>> exitTrace;
    std::unique_ptr<SemiHostIO> io;
    Core *core = nullptr;
    int lastError = 0;
    bool isContinued = false; // the last call has yet to be completed
    bool programEnded = false;
    std::vector<std::string> temporaryNames; // by the guest's identifier
    // Operating systems move programs between cores, also while they have files open. So the first core of the simulation keeps the files of
    // all. Others only have some if an older checkpoint was restored.
    kq::SimulationSingleton<std::vector<Files *>> filesOfCores;
    Files files;
};
