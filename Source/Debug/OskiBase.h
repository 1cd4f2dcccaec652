#pragma once

#include "Debug/OskiExecutionControl.h"
#include "Framework/CAInterfaceRegistry.h"
#include "Registry/OskiProtocol.h"

#include <array>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

struct ModelPart;

namespace kq {

class Component;
class ComponentTrace;
class SOski;

// A target of the component debug interface. A derived class describes its component's registers and memory once, in the constructor.
// This class answers debuggers from that, asks the component for its parameters, and leaves the control of execution to the host.
class OskiBase : public zorvane::Oski {
public:
    using Status = zorvane::OskiReturn_t;

    // Without a host component, the target answers, but can't be run or stopped. "trace" is the component's.
    OskiBase(std::string instanceName, Component *host, ComponentTrace &trace);
    ~OskiBase() override;

    CAInterface *ObtainInterface(const char *name, std::uint32_t revision, std::uint32_t *found) override;
    // Adds another interface that debuggers and plug-ins can obtain from the component.
    void registerInterface(const char *name, std::uint32_t revision, CAInterface *interface) { interfaces.RegisterInterface(name, revision, interface); }

    // Sets what debuggers are told of the component if the host doesn't know it.
    void describe(const ModelPart &part);

    const std::string &getInstanceName() const { return instanceName; }
    // What the component itself answers is connected to this port: its parameters, instruction count and loaded programs.
    OskiProtocol &getComponentPort() { return services; }

    // --- Registers
    // Functions that read and write a view's registers, by the identifiers that the view gave them. Values are in 64-bit words, as many as
    // the register needs, the least significant first. Without a function, a register reads as 0, or ignores writes.
    struct RegisterFunctions {
        std::function<Status(std::uint32_t id, std::uint64_t *words)> read{};
        std::function<Status(std::uint32_t id, const std::uint64_t *words)> write{};
        std::function<Status(std::uint32_t id, std::string &text)> readText{};
        std::function<Status(std::uint32_t id, const std::string &text)> writeText{};
    };
    struct Register {
        std::string name, description;
        std::string groups{}; // separated by commas
        std::uint32_t id = 0;
        std::uint32_t width = 32; // in bits
        zorvane::OskiAccess access = zorvane::OskiAccess::ReadWrite;
        zorvane::OskiDisplay display = zorvane::OskiDisplay::Number;
        std::string valueNames{}; // for the values from 0, separated by commas
        std::uint32_t debugNumber = zorvane::oskiNone; // in debug information (DWARF)
        std::shared_ptr<const RegisterFunctions> functions;
    };
    // Returns the number by which debuggers know the register.
    std::uint32_t AddRegister(const Register &reg);
    // A bit field of the register that has this number. It is in the same groups.
    struct RegisterField {
        std::string name, description;
        std::uint32_t lsb, width;
        std::string valueNames;
    };
    std::uint32_t AddRegisterField(std::uint32_t reg, const RegisterField &field);
    // Registers add the groups that they name. This adds one that may stay empty.
    void AddRegisterGroup(const std::string &name) { groups.push_back({name, {}}); }

    // --- Memory
    struct MemBlock {
        std::string name, description;
        std::uint64_t start, end; // both included
        zorvane::OskiAccess access = zorvane::OskiAccess::ReadWrite;
        std::vector<std::uint32_t> accessWidths{}; // in addressable units; 1 is always possible
        // One access, at an offset from the start in addressable units.
        std::function<Status(std::uint64_t offset, std::uint8_t *data, std::uint32_t size)> read{};
        std::function<Status(std::uint64_t offset, const std::uint8_t *data, std::uint32_t size)> write{};
        std::function<std::optional<std::uint64_t>(std::uint64_t address)> translate{}; // to a physical address
    };
    struct MemSpace {
        std::string name, description;
        std::uint64_t maxAddress;
        std::uint32_t bitsPerUnit = 8;
        std::vector<MemBlock> blocks{};
    };
    // Debuggers number the spaces from 0.
    void AddMemorySpace(MemSpace space) { memorySpaces.push_back(std::move(space)); }

    // --- Events of the component, which all debuggers get that want them
    virtual void NotifyModeChangeRun();
    void NotifyModeChangeStop();
    void NotifyKillInterface();
    void NotifyMessage(const std::string &text);
    void NotifyResetDone(std::uint32_t level);
    void NotifyModeChange(std::uint32_t mode, std::uint32_t breakpoint);
    void NotifySimShutdown();
    // Does nothing while the target runs, or during another refresh.
    void NotifyRefresh(std::uint32_t reason);
    void RequestSimStop() { simulation.stop(); }

    // Sets the text that OskiXfaceGetError returns.
    void reportError(const char *format, ...) __attribute__((format(printf, 2, 3)));
    // Sends debuggers a message.
    void reportWarning(const char *format, ...) __attribute__((format(printf, 2, 3)));

    // Does work on the simulation's thread, and waits until it is done.
    template <class Work>
    Status inSimulation(Work &&work)
    {
        if (!isProxyingOK())
            return work();
        struct Job final : Runnable {
            explicit Job(Work &work) : work(work) {}
            void run() override { result = work(); }
            Work &work;
            Status result = zorvane::OskiStatusOk;
        } job(work);
        const Status status = execution.runRunnable(&job);
        return status != zorvane::OskiStatusOk ? status : job.result;
    }
    bool isProxyingOK() { return !execution.getProxyingOK.isUnconnected() && execution.getProxyingOK(); }
    bool isRunning();
    // Returns an error if there is no host component that could run or stop the target.
    Status refuseWithoutHost();

    // --- zorvane::Oski
    Status OskiGetTargetFeatures(zorvane::OskiTargetFeatures_t *features) override;
    Status OskiXfaceGetError(std::uint32_t size, std::uint32_t *actual, char *buffer) override;
    Status OskiXfaceAddCallback(zorvane::OskiCallbackObj *callback, const char *flags) override;
    Status OskiXfaceRemoveCallback(zorvane::OskiCallbackObj *callback) override;
    Status OskiXfaceBypass(std::uint32_t length, const char *command, std::uint32_t answerSize, char *answer) override;
    Status OskiGetTargetInfo(zorvane::OskiTargetInfo_t *info) override;
    Status OskiGetParameters(std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual, zorvane::OskiParameterInfo_t *infos) override;
    Status OskiGetParameterInfo(const char *name, zorvane::OskiParameterInfo_t *info) override;
    Status OskiGetParameterValues(std::uint32_t count, std::uint32_t *actual, zorvane::OskiParameterValue_t *values) override;
    Status OskiSetParameters(std::uint32_t count, const zorvane::OskiParameterValue_t *values,
                             zorvane::OskiFactoryErrorMessage_t *error) override;
    Status OskiExecGetModes(std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual, zorvane::OskiNamedEntry_t *modes) override;
    Status OskiExecGetResetLevels(std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual,
                                  zorvane::OskiNamedEntry_t *levels) override;
    Status OskiExecSetMode(std::uint32_t mode) override;
    Status OskiExecGetMode(std::uint32_t *mode) override;
    Status OskiExecSingleStep(std::uint32_t count, bool cycles, bool stepOver) override;
    Status OskiExecContinue() override;
    Status OskiExecStop() override;
    Status OskiExecReset(std::uint32_t level) override;
    Status OskiExecLoadApplication(const char *file, bool load, bool verbose, const char *parameters) override;
    Status OskiExecGetLoadedApplications(std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual, char *name, std::uint32_t nameSize,
                                         char *parameters, std::uint32_t parametersSize) override;
    Status OskiGetInstructionCount(std::uint64_t *count) override;
    Status OskiGetCycleCount(std::uint64_t *count, bool flag) override;
    Status OskiRegGetGroups(std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual, zorvane::OskiRegGroup_t *groups) override;
    Status OskiRegGetMap(std::uint32_t group, std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual,
                         zorvane::OskiRegInfo_t *infos) override;
    Status OskiRegGetCompound(std::uint32_t number, std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual,
                              std::uint32_t *numbers) override;
    Status OskiRegWrite(std::uint32_t count, const zorvane::OskiReg_t *values, std::uint32_t *actual) override;
    Status OskiRegRead(std::uint32_t count, zorvane::OskiReg_t *values, std::uint32_t *actual) override;
    std::uint64_t OskiGetPC() override;
    Status OskiMemGetSpaces(std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual, zorvane::OskiMemSpaceInfo_t *spaces) override;
    Status OskiMemGetBlocks(std::uint32_t space, std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual,
                            zorvane::OskiMemBlockInfo_t *blocks) override;
    Status OskiMemWrite(const zorvane::OskiAddress_t &address, std::uint32_t units, std::uint32_t unitSize, const std::uint8_t *data,
                        std::uint32_t *actual) override;
    Status OskiMemRead(const zorvane::OskiAddress_t &address, std::uint32_t units, std::uint32_t unitSize, std::uint8_t *data,
                       std::uint32_t *actual) override;
    zorvane::OskiAddress_t OskiMemTranslateAddress(const zorvane::OskiAddress_t &address) override;

    // The parts of the operations above that run on the simulation's thread.
    // "length" is what the debugger gave as the length of the command, which ends at its first zero byte all the same.
    virtual Status OskiXfaceBypassImpl(std::uint32_t length, const std::string &command, std::uint32_t answerSize, char *answer);
    virtual Status OskiMemWriteImpl(const zorvane::OskiAddress_t &address, std::uint32_t units, std::uint32_t unitSize,
                                    const std::uint8_t *data, std::uint32_t *actual);
    virtual Status OskiMemReadImpl(const zorvane::OskiAddress_t &address, std::uint32_t units, std::uint32_t unitSize, std::uint8_t *data,
                                   std::uint32_t *actual);
    virtual Status OskiExecLoadApplicationImpl(const char *file, bool load, bool verbose, const char *parameters);

protected:
    // Passes each event on to the callback objects of the debuggers that want it.
    class CallbackObj final : public zorvane::OskiCallbackObj {
    public:
        void add(OskiCallbackObj *callback, const char *flags);
        bool remove(OskiCallbackObj *callback);
        bool isEnabled(Event event);

        void applicationInput(std::uint32_t stream, std::uint32_t size, std::uint32_t *actual, char *buffer) override;
        void applicationOutput(std::uint32_t stream, std::uint32_t size, std::uint32_t *actual, const char *text) override;
        void message(const char *text) override;
        void modeChange(std::uint32_t mode, std::uint32_t breakpoint) override;
        void killInterface() override;
        void refresh(std::uint32_t reason) override;

    private:
        struct Registration {
            OskiCallbackObj *callback;
            std::array<char, eventCount> flags;
        };
        template <class Call>
        void forEach(Event event, Call call);

        std::recursive_mutex lock; // recursive, as callbacks may call the target
        std::vector<Registration> registrations;
    };

    // Copies the wanted part of a list into the caller's array.
    template <class Record, class Describe>
    static Status giveList(std::size_t size, std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual, Record *records, Describe describe)
    {
        if (!actual || !records)
            return zorvane::OskiStatusBadArgument;
        *actual = 0;
        for (std::size_t i = start; i < size && *actual < wanted; ++i)
            records[(*actual)++] = describe(i);
        return zorvane::OskiStatusOk;
    }
    // Answers a command with a text, which is cut if it is too long.
    static Status giveText(const std::string &text, std::uint32_t size, char *answer);

    zorvane::OskiTargetFeatures_t features;
    CallbackObj callbacks;
    OskiExecutionControlProtocolPlexor execution;
    SimExecutionControlProtocolPlexor simulation;
    OskiProtocol services;

private:
    struct RegisterEntry {
        Register row;
        std::uint32_t lsb;
        std::uint32_t parent; // the register of a field; for a register, itself
        std::vector<std::uint32_t> fields{};
        std::vector<std::string> valueNames{};
        std::vector<const char *> valueNamePointers{};
        std::string text{}; // value of a text register, while it is read or written in pieces
    };
    struct RegisterGroup {
        std::string name;
        std::vector<std::uint32_t> members;
    };

    std::uint32_t addEntry(RegisterEntry entry);
    void enterIntoGroups(std::uint32_t number);
    zorvane::OskiRegInfo_t describeRegister(std::uint32_t number) const;
    Status readRegister(zorvane::OskiReg_t &value);
    Status writeRegister(const zorvane::OskiReg_t &value);
    Status readWords(const RegisterEntry &entry, std::vector<std::uint64_t> &words);
    const MemBlock *findBlock(const zorvane::OskiAddress_t &address) const;
    template <class Access>
    Status transfer(const zorvane::OskiAddress_t &address, std::uint32_t units, std::uint32_t unitSize, std::uint32_t *actual,
                    zorvane::OskiAccess refused, Access access);

    const std::string instanceName;
    std::unique_ptr<const zorvane::OskiTargetInfo_t> targetInfo; // null if describe() wasn't called
    zorvane::CAInterfaceRegistry interfaces;
    std::deque<RegisterEntry> registers;
    std::vector<RegisterGroup> groups; // in the order of their first register
    std::vector<MemSpace> memorySpaces;
    std::mutex errorLock;
    std::string errorText;
    std::unique_ptr<SOski> systemView; // the interface for tools that control the simulation by other means
    bool isRefreshing = false;
};

} // namespace kq
