#include "Debug/OskiBase.h"

#include "Debug/SOski.h"
#include "Framework/Component.h"
#include "Framework/ComponentTrace.h"
#include "Registry/TargetInfo.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <utility>

using namespace zorvane;

namespace kq {

namespace {

const char *const modeNames[] = {"Stop", "Run", "Bpt", "Error", "HighLevelStep", "ResetDone"};
const char *const resetLevelNames[] = {"Hard reset"};

OskiNamedEntry_t namedEntry(const char *const *names, std::size_t number)
{
    OskiNamedEntry_t entry;
    entry.number = static_cast<std::uint32_t>(number);
    copyText(entry.name, names[number]);
    return entry;
}

std::string formatMessage(const char *prefix, const char *format, std::va_list arguments)
{
    char text[1024];
    const int used = std::snprintf(text, sizeof text, "%s", prefix);
    std::vsnprintf(text + used, sizeof text - used, format, arguments);
    return text;
}

} // namespace

// Components without a view of their own, such as bus units and clocks, get one that only says what they are.
[[maybe_unused]] static const bool isOffered = [] {
    ComponentTrace::makeProvider = [](ComponentTrace &traces) -> std::unique_ptr<CAInterface> {
        struct View final : OskiBase {
            explicit View(ComponentTrace &traces)
                : OskiBase(traces.getInstanceName(), nullptr, traces)
            {
                copyText(features.targetName, traces.GetComponentTypeName());
                copyText(features.targetVersion, traces.GetComponentVersion());
            }
        };
        return std::make_unique<View>(traces);
    };
    return true;
}();

OskiBase::OskiBase(std::string name, Component *host, ComponentTrace &trace)
    : instanceName(std::move(name))
    , interfaces(instanceName)
    , systemView(std::make_unique<SOski>(*this))
{
    copyText(features.targetName, "Oski");
    copyText(features.targetVersion, "1.0");
    features.resetLevels = std::size(resetLevelNames);
    features.executionModes = std::size(modeNames);

    execution.callbackModeChangeRun.addBehaviour<&OskiBase::NotifyModeChangeRun>(this);
    execution.callbackModeChangeStop.addBehaviour<&OskiBase::NotifyModeChangeStop>(this);
    execution.callbackReset.addBehaviour<&OskiBase::NotifyResetDone>(this);
    execution.callbackKillInterface.addBehaviour<&OskiBase::NotifyKillInterface>(this);
    execution.callbackMessage.addBehaviour<&OskiBase::NotifyMessage>(this);
    services.simShutdown.addBehaviour<&OskiBase::NotifySimShutdown>(this);
    services.oskiRefresh.addBehaviour<&OskiBase::NotifyRefresh>(this);
    if (host) {
        connectPorts(execution, host->findPort("oskiExec"));
        connectPorts(simulation, host->findPort("simExec"));
        // A connector finds its peer when it is first used. That happens here, because later calls may come on several threads at once.
        for (ConnectorBase *const call : std::initializer_list<ConnectorBase *>{
                 &execution.run, &execution.stepCycle, &execution.stop, &execution.reset, &execution.getSystemProperty, &execution.getTargetInfo,
                 &execution.getExecMode, &execution.runRunnable, &execution.getProxyingOK, &simulation.stop, &simulation.simShutdown})
            call->isUnconnected();
    }

    registerInterface("zorvane.CAInterface", 0, this);
    registerInterface("zorvane.CAInterfaceRegistry", 0, &interfaces);
    registerInterface("zorvane.Oski2", 0, this);
    registerInterface("zorvane.SOski2", 0, systemView.get());
    registerInterface("ComponentTraceInterface1", 2, &trace);
    registerInterface("kq.ComponentTrace", 0, &trace);
}

OskiBase::~OskiBase() = default;

CAInterface *OskiBase::ObtainInterface(const char *name, std::uint32_t revision, std::uint32_t *found)
{
    if (CAInterface *interface = interfaces.ObtainInterface(name, revision, found))
        return interface;
    const auto reportNewer = [&](const char *known, std::uint32_t available) {
        if (std::strcmp(name, known) == 0 && revision > available)
            std::fprintf(stderr,
                         "Error: Newer revision '%u' of interface '%s' requested than available (%u).\n"
                         "You need a newer release of the model to work with this trace plugin.\n",
                         revision, name, available);
    };
    reportNewer("SystemTraceInterface1", 0);
    reportNewer("ComponentTraceInterface1", 2);
    return nullptr;
}

// --- Errors and messages

void OskiBase::reportError(const char *format, ...)
{
    std::va_list arguments;
    va_start(arguments, format);
    std::string text = formatMessage("Error in Oski: ", format, arguments);
    va_end(arguments);
    const std::lock_guard guard(errorLock);
    errorText = std::move(text);
}

void OskiBase::reportWarning(const char *format, ...)
{
    std::va_list arguments;
    va_start(arguments, format);
    callbacks.message(formatMessage("Warning: ", format, arguments).c_str());
    va_end(arguments);
}

OskiReturn_t OskiBase::OskiXfaceGetError(std::uint32_t size, std::uint32_t *actual, char *buffer)
{
    if (!actual || !buffer)
        return OskiStatusBadArgument;
    const std::lock_guard guard(errorLock);
    std::strncpy(buffer, errorText.c_str(), size);
    *actual = std::min<std::size_t>(size, errorText.size());
    errorText.clear();
    return OskiStatusOk;
}

// --- Callbacks

void OskiBase::CallbackObj::add(OskiCallbackObj *callback, const char *flags)
{
    const std::lock_guard guard(lock);
    auto found = std::ranges::find(registrations, callback, &Registration::callback);
    if (found == registrations.end())
        found = registrations.insert(found, {callback, {}});
    std::copy_n(flags, eventCount, found->flags.begin());
}

bool OskiBase::CallbackObj::remove(OskiCallbackObj *callback)
{
    const std::lock_guard guard(lock);
    return std::erase_if(registrations, [&](const Registration &registration) { return registration.callback == callback; });
}

bool OskiBase::CallbackObj::isEnabled(Event event)
{
    const std::lock_guard guard(lock);
    return std::ranges::any_of(registrations, [&](const Registration &registration) { return registration.flags[event]; });
}

template <class Call>
void OskiBase::CallbackObj::forEach(Event event, Call call)
{
    const std::lock_guard guard(lock);
    const std::vector<Registration> all = registrations; // a copy, as debuggers may remove themselves or others while they are called
    for (const Registration &registration : all)
        if (const auto found = std::ranges::find(registrations, registration.callback, &Registration::callback); found != registrations.end() && found->flags[event])
            call(*registration.callback);
}

void OskiBase::CallbackObj::applicationInput(std::uint32_t stream, std::uint32_t size, std::uint32_t *actual, char *buffer)
{
    // Only the first debugger that wants to give input is asked for it.
    bool isAsked = false;
    forEach(ApplicationInput, [&](OskiCallbackObj &debugger) {
        if (!std::exchange(isAsked, true))
            debugger.applicationInput(stream, size, actual, buffer);
    });
}

void OskiBase::CallbackObj::applicationOutput(std::uint32_t stream, std::uint32_t size, std::uint32_t *actual, const char *text)
{
    if (isEnabled(ApplicationOutput)) {
        forEach(ApplicationOutput, [&](OskiCallbackObj &debugger) { debugger.applicationOutput(stream, size, actual, text); });
        return;
    }
    forEach(Message, [&](OskiCallbackObj &debugger) {
        debugger.message(std::string(text, size).c_str());
        *actual = size;
    });
}

void OskiBase::CallbackObj::message(const char *text)
{
    forEach(Message, [&](OskiCallbackObj &debugger) { debugger.message(text); });
}

void OskiBase::CallbackObj::modeChange(std::uint32_t mode, std::uint32_t breakpoint)
{
    forEach(ModeChange, [&](OskiCallbackObj &debugger) { debugger.modeChange(mode, breakpoint); });
}

void OskiBase::CallbackObj::killInterface()
{
    forEach(KillInterface, [](OskiCallbackObj &debugger) { debugger.killInterface(); });
}

void OskiBase::CallbackObj::refresh(std::uint32_t reason)
{
    forEach(Refresh, [&](OskiCallbackObj &debugger) { debugger.refresh(reason); });
}

OskiReturn_t OskiBase::OskiXfaceAddCallback(OskiCallbackObj *callback, const char *flags)
{
    if (!callback || !flags)
        return OskiStatusBadArgument;
    callbacks.add(callback, flags);
    return OskiStatusOk;
}

OskiReturn_t OskiBase::OskiXfaceRemoveCallback(OskiCallbackObj *callback)
{
    if (!callback)
        return OskiStatusArgumentUnsupported;
    return callbacks.remove(callback) ? OskiStatusOk : OskiStatusBadArgument;
}

void OskiBase::NotifyModeChangeRun()
{
    callbacks.modeChange(OskiRun, 0);
}

void OskiBase::NotifyModeChangeStop()
{
    callbacks.modeChange(OskiStop, 0);
}

void OskiBase::NotifyKillInterface()
{
    callbacks.killInterface();
}

void OskiBase::NotifyMessage(const std::string &text)
{
    callbacks.message(text.c_str());
}

void OskiBase::NotifyResetDone(std::uint32_t)
{
    callbacks.modeChange(OskiResetDone, 0);
}

void OskiBase::NotifyModeChange(std::uint32_t mode, std::uint32_t breakpoint)
{
    callbacks.modeChange(mode, breakpoint);
}

void OskiBase::NotifySimShutdown()
{
    if (!simulation.simShutdown.isUnconnected())
        simulation.simShutdown();
}

void OskiBase::NotifyRefresh(std::uint32_t reason)
{
    if (isRefreshing)
        return;
    isRefreshing = true;
    std::uint32_t mode;
    if (OskiExecGetMode(&mode) == OskiStatusOk && mode == OskiStop)
        callbacks.refresh(reason);
    isRefreshing = false;
}

// --- The target

OskiReturn_t OskiBase::OskiGetTargetFeatures(OskiTargetFeatures_t *result)
{
    if (!result)
        return OskiStatusBadArgument;
    *result = features;
    result->memorySpaces = memorySpaces.size();
    result->registerGroups = groups.size();
    return OskiStatusOk;
}

OskiReturn_t OskiBase::OskiGetTargetInfo(OskiTargetInfo_t *info)
{
    if (!info)
        return OskiStatusBadArgument;
    const Status status = execution.getTargetInfo.isUnconnected() ? OskiStatusUnsupported : execution.getTargetInfo(this, info);
    if (status != OskiStatusUnsupported || !targetInfo)
        return status;
    *info = *targetInfo;
    return OskiStatusOk;
}

void OskiBase::describe(const ModelPart &part)
{
    targetInfo = std::make_unique<const OskiTargetInfo_t>(part.makeTargetInfo());
}

OskiReturn_t OskiBase::giveText(const std::string &text, std::uint32_t size, char *answer)
{
    if (!answer || size == 0)
        return OskiStatusBadArgument;
    std::snprintf(answer, size, "%s", text.c_str());
    return text.size() < size ? OskiStatusOk : OskiStatusBufferTooSmall;
}

OskiReturn_t OskiBase::OskiXfaceBypass(std::uint32_t length, const char *command, std::uint32_t answerSize, char *answer)
{
    if (!command || length == 0)
        return OskiStatusBadArgument;
    return inSimulation([&, text = std::string(command)] { return OskiXfaceBypassImpl(length, text, answerSize, answer); });
}

OskiReturn_t OskiBase::OskiXfaceBypassImpl(std::uint32_t length, const std::string &command, std::uint32_t answerSize, char *answer)
{
    if (command.size() > length)
        return OskiStatusBadArgument;
    // What follows the keyword in the command; null for other commands.
    const auto argumentOf = [&](std::string_view keyword) {
        return length > keyword.size() && command.starts_with(keyword) ? command.c_str() + keyword.size() : nullptr;
    };
    if (const char *file = argumentOf("LoadApp:"))
        return OskiExecLoadApplicationImpl(file, true, false, nullptr);
    if (const char *key = argumentOf("GetProperty:")) {
        if (services.getProperty.isUnconnected())
            return OskiStatusError;
        std::string value;
        const Status status = services.getProperty(key, value);
        return status != OskiStatusOk ? status : giveText(value, answerSize, answer);
    }
    if (const char *key = argumentOf("getSystemProperty:"))
        return execution.getSystemProperty.isUnconnected() ? OskiStatusError
                                                           : giveText(execution.getSystemProperty(key), answerSize, answer);
    if (argumentOf("GetProfiledRegs")) {
        constexpr std::uint32_t none = 0;
        if (!answer)
            return OskiStatusBadArgument;
        if (answerSize < sizeof none * (registers.size() + 1))
            return OskiStatusBufferTooSmall;
        std::memcpy(answer, &none, sizeof none);
        return OskiStatusOk;
    }
    if (const char *number = argumentOf("GetDWARFIndexForRegNumber:")) {
        const std::uint32_t wanted = std::strtoul(number, nullptr, 0);
        if (!answer)
            return OskiStatusBadArgument;
        if (wanted >= registers.size())
            return OskiStatusArgumentUnsupported;
        if (answerSize <= sizeof features.pcRegister)
            return OskiStatusBufferTooSmall;
        const std::uint32_t result = registers[wanted].row.debugNumber;
        std::memcpy(answer, &result, sizeof result);
        answer[sizeof result] = 0;
        return OskiStatusOk;
    }
    return OskiStatusUnknownCommand;
}

// --- Parameters: the component knows them

OskiReturn_t OskiBase::OskiGetParameters(std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual, OskiParameterInfo_t *infos)
{
    if (!actual || !infos)
        return OskiStatusBadArgument;
    if (!services.getParameters.isUnconnected())
        return services.getParameters(start, wanted, actual, infos);
    *actual = 0;
    return targetInfo ? OskiStatusOk : OskiStatusUnsupported; // the component has no parameters
}

OskiReturn_t OskiBase::OskiGetParameterInfo(const char *name, OskiParameterInfo_t *info)
{
    if (!name || !info)
        return OskiStatusBadArgument;
    return services.getParameterInfo.isUnconnected() ? OskiStatusUnsupported : services.getParameterInfo(name, info);
}

OskiReturn_t OskiBase::OskiGetParameterValues(std::uint32_t count, std::uint32_t *actual, OskiParameterValue_t *values)
{
    if (!actual || !values)
        return OskiStatusBadArgument;
    if (services.getParameterValues.isUnconnected())
        return OskiStatusUnsupported;
    return inSimulation([&] { return services.getParameterValues(count, actual, values); });
}

OskiReturn_t OskiBase::OskiSetParameters(std::uint32_t count, const OskiParameterValue_t *values, OskiFactoryErrorMessage_t *error)
{
    if (!error)
        return OskiStatusBadArgument;
    *error = {};
    error->parameterId = oskiNone;
    if (count == 0)
        return OskiStatusOk;
    if (!values) {
        error->errorCode = OskiFactoryErrorMessage_t::GeneralError;
        std::strcpy(error->message, "Argument 'params' must not be NULL");
        return OskiStatusBadArgument;
    }
    if (services.setParameters.isUnconnected())
        return OskiStatusUnsupported;
    return inSimulation([&] {
        const Status status = services.setParameters(count, values, error);
        if (status == OskiStatusOk)
            callbacks.refresh(OskiCallbackObj::ParametersChanged);
        return status;
    });
}

// --- Execution

bool OskiBase::isRunning()
{
    return !execution.getExecMode.isUnconnected() && execution.getExecMode() == OskiRun;
}

OskiReturn_t OskiBase::OskiExecGetModes(std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual, OskiNamedEntry_t *modes)
{
    return giveList(std::size(modeNames), start, wanted, actual, modes, [](std::size_t i) { return namedEntry(modeNames, i); });
}

OskiReturn_t OskiBase::OskiExecGetResetLevels(std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual, OskiNamedEntry_t *levels)
{
    return giveList(std::size(resetLevelNames), start, wanted, actual, levels, [](std::size_t i) { return namedEntry(resetLevelNames, i); });
}

OskiReturn_t OskiBase::OskiExecSetMode(std::uint32_t mode)
{
    return mode == OskiStop ? OskiExecStop() : mode == OskiRun ? OskiExecContinue() : OskiStatusArgumentUnsupported;
}

OskiReturn_t OskiBase::OskiExecGetMode(std::uint32_t *mode)
{
    if (!mode)
        return OskiStatusBadArgument;
    if (execution.getExecMode.isUnconnected())
        return OskiStatusUnsupported;
    *mode = execution.getExecMode();
    return OskiStatusOk;
}

OskiReturn_t OskiBase::OskiExecSingleStep(std::uint32_t count, bool cycles, bool stepOver)
{
    if (stepOver || !cycles)
        return OskiStatusArgumentUnsupported;
    return isRunning() ? OskiStatusBusy : execution.stepCycle(count);
}

OskiReturn_t OskiBase::OskiExecContinue()
{
    if (execution.run.isUnconnected())
        return refuseWithoutHost();
    return isRunning() ? OskiStatusBusy : execution.run();
}

OskiReturn_t OskiBase::OskiExecStop()
{
    return execution.stop.isUnconnected() ? refuseWithoutHost() : execution.stop();
}

OskiReturn_t OskiBase::refuseWithoutHost()
{
    reportError("The host offers no control of the simulation");
    return OskiStatusUnsupported;
}

OskiReturn_t OskiBase::OskiExecReset(std::uint32_t level)
{
    if (execution.reset.isUnconnected())
        return refuseWithoutHost();
    return level < std::size(resetLevelNames) ? execution.reset(level) : OskiStatusArgumentUnsupported;
}

OskiReturn_t OskiBase::OskiGetInstructionCount(std::uint64_t *count)
{
    return services.getInstructionCount.isUnconnected() ? OskiStatusUnsupported : services.getInstructionCount(count);
}

OskiReturn_t OskiBase::OskiGetCycleCount(std::uint64_t *count, bool flag)
{
    return services.getCycleCount.isUnconnected() ? OskiStatusUnsupported : services.getCycleCount(count, flag);
}

// --- Applications

OskiReturn_t OskiBase::OskiExecLoadApplication(const char *file, bool load, bool verbose, const char *parameters)
{
    return inSimulation([&] { return OskiExecLoadApplicationImpl(file, load, verbose, parameters); });
}

OskiReturn_t OskiBase::OskiExecLoadApplicationImpl(const char *file, bool load, bool, const char *parameters)
{
    if (!file)
        return OskiStatusBadArgument;
    if (!load || parameters)
        return OskiStatusArgumentUnsupported;
    if (isRunning())
        return OskiStatusBusy;
    if (services.loadApplicationFile.isUnconnected())
        return OskiStatusUnsupported;
    services.loadApplicationFile(file);
    return OskiStatusOk;
}

OskiReturn_t OskiBase::OskiExecGetLoadedApplications(std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual, char *name,
                                                     std::uint32_t nameSize, char *parameters, std::uint32_t parametersSize)
{
    if (!actual || !name || !parameters || nameSize == 0)
        return OskiStatusBadArgument;
    *actual = 0;
    if (isRunning())
        return OskiStatusBusy;
    std::map<std::string, std::string> applications;
    if (!services.getApplicationsAndCommandLineParams.isUnconnected())
        services.getApplicationsAndCommandLineParams(applications);
    // The caller's list has room for one element.
    if (wanted == 0 || start >= applications.size())
        return OskiStatusOk;
    const auto &[file, commandLine] = *std::next(applications.begin(), start);
    std::snprintf(name, nameSize, "%s", file.c_str());
    std::snprintf(parameters, parametersSize, "%s", commandLine.c_str());
    *actual = 1;
    return OskiStatusOk;
}

} // namespace kq
