#include "Core/Component/Core.h"
#include "Core/Component/SemiHost.h"
#include "Debug/CoreOski.h"
#include "Debug/Nuvio/CoreNuvio.h"

#include <algorithm>
#include <cstring>

// What a core and its program tell clients of the message interface, and how clients answer: the console and semihosting calls.

using namespace nuvio::r0master;

// Tells clients that registers, memory, breakpoints or parameters have changed while the simulation stood still.
CoreNuvio::EventSource CoreNuvio::stateChanges()
{
    return {
        "NUVIO_STATE_CHANGED",
        "This event is generated whenever the state of this instance is modified while the simulation is not running",
        {},
        [this](const std::vector<std::string> &, NuvioEventReceiver receiver) { return attend(stateChanged, std::move(receiver)); },
    };
}

CoreNuvio::EventSource CoreNuvio::consoleOutput()
{
    return {
        "NUVIO_SEMIHOSTING_OUTPUT",
        "The program writes to its console.",
        {{"DATA", "uint[]", "Characters (bytes) which are written to the file descriptor."},
         {"SIZE", "uint", "Number of bytes in DATA", 8},
         {"FDES", "uint", "1 for standard output, 2 for standard error.", 8}},
        [this](const std::vector<std::string> &, NuvioEventReceiver receiver) { return attend(output, std::move(receiver)); },
    };
}

CoreNuvio::EventSource CoreNuvio::consoleInput()
{
    return {
        "NUVIO_SEMIHOSTING_INPUT_REQUEST",
        "The program waits for input from its console: see semihosting_provideInputData.",
        {{"FDES", "uint", "0 for standard input.", 8},
         {"NONBLOCK", "bool", "The program doesn't wait for the input. Missing when it does.", 1},
         {"RAW", "bool", "The program wants each character at once. Missing when it wants lines.", 1},
         {"SIZEHINT", "uint", "Number of bytes which the model will consume immediately.", 8}},
        [this](const std::vector<std::string> &, NuvioEventReceiver receiver) { return attend(inputRequest, std::move(receiver)); },
    };
}

CoreNuvio::EventSource CoreNuvio::endOfInput()
{
    return {
        "NUVIO_SEMIHOSTING_INPUT_UNBLOCKED",
        "The program has got its input, or doesn't wait for it any more.",
        {{"FDES", "uint", "0 for standard input.", 8}},
        [this](const std::vector<std::string> &, NuvioEventReceiver receiver) { return inputEnd.subscribe(std::move(receiver)); },
    };
}

// --- Semihosting calls, which clients can watch, or do themselves

static const std::vector<NuvioEventSource::Field> callFields{{"OPERATION", "uint", "The number of the operation.", 8},
                                                             {"PARAMETER", "uint", "Its parameter register.", 8}};

CoreNuvio::EventSource CoreNuvio::semihostingCalls()
{
    return {"NUVIO_SEMIHOSTING_CALL", "The program calls the host.", callFields,
            [this](const std::vector<std::string> &, NuvioEventReceiver receiver) { return call.subscribe(std::move(receiver)); }};
}

// The same calls, for clients that may do them in the model's place
CoreNuvio::EventSource CoreNuvio::semihostingExtension()
{
    return {"NUVIO_SEMIHOSTING_CALL_EXTENSION",
            "The program calls the host: a client that wants to do the call itself says so before its function returns (semihosting_return).", callFields,
            [this](const std::vector<std::string> &, NuvioEventReceiver receiver) { return callExtension.subscribe(std::move(receiver)); },
            {}, {}, false, true};
}

// Functions by which clients answer: the simulation waits for these calls.
void CoreNuvio::addSemihostingFunctions()
{
    instance.addFunction({"semihosting_provideInputData", "What the user of the program's console has typed, packed into words.",
                          {{"fDes", "NumberU64"}, {"data", "NumberU64[]"}, {"size", "NumberU64"}}, "Null",
                          [this](const Arguments &arguments) { return provideInput(arguments); }});
    instance.addFunction({"semihosting_return", "The call that has been offered is done, with this result.", {{"retval", "NumberU64"}}, "Null",
                          [this](const Arguments &arguments) { return answerCall("semihosting_return", arguments.get("retval")); }});
    instance.addFunction({"semihosting_notImplemented", "Somebody else may do the call that has been offered.", {}, "Null",
                          [this](const Arguments &) { return answerCall("semihosting_notImplemented", {}); }});
    if (SemiHost *const semihosting = core.getSemihosting())
        semihosting->interceptor = [this](std::uint64_t operation, std::uint64_t argument) { return offerCall(operation, argument); };
}

std::optional<std::uint64_t> CoreNuvio::offerCall(std::uint64_t operation, std::uint64_t argument)
{
    const Value::Object fields{{"OPERATION", operation}, {"PARAMETER", argument}};
    call.emit({}, fields);
    if (!callExtension.hasReceivers())
        return {};
    callResult.reset();
    callExtension.emit({}, fields, [this] {
        const std::lock_guard guard(callLock);
        isCallOffered = !callResult;
        return !isCallOffered;
    });
    const std::lock_guard guard(callLock);
    isCallOffered = false;
    return callResult;
}

CoreNuvio::Value CoreNuvio::answerCall(const char *function, std::optional<std::uint64_t> result)
{
    const std::lock_guard guard(callLock);
    if (!std::exchange(isCallOffered, false))
        throw NuvioErrorException(E_invalid_context, "Unprompted " + std::string(function) + "() call.");
    callResult = result;
    return {};
}

// Subscribes a client to an event that the core reports by a callback. The subscription ends when the returned pointer is dropped.
std::shared_ptr<void> CoreNuvio::attend(NuvioEventEmitter &emitter, NuvioEventReceiver receiver)
{
    std::shared_ptr<void> subscription = emitter.subscribe(std::move(receiver));
    chooseCallbacks();
    void *const object = subscription.get();
    return {object, [this, held = std::move(subscription)](void *) mutable {
                held.reset();
                chooseCallbacks();
            }};
}

void CoreNuvio::chooseCallbacks()
{
    char flags[eventCount] = {};
    flags[ModeChange] = 1;
    flags[Refresh] = stateChanged.hasReceivers();
    flags[ApplicationOutput] = output.hasReceivers();
    do {
        flags[ApplicationInput] = hasConsole();
        target.OskiXfaceAddCallback(this, flags);
    } while (flags[ApplicationInput] != hasConsole()); // another thread may have changed hasConsole(): it depends on input left to read
}

// Not reported while the simulation runs: the state changes all the time then.
void CoreNuvio::refresh(std::uint32_t)
{
    std::uint32_t mode = zorvane::OskiStop;
    target.OskiExecGetMode(&mode);
    if (mode == zorvane::OskiStop)
        stateChanged.emit({}, {});
}

void CoreNuvio::applicationOutput(std::uint32_t stream, std::uint32_t size, std::uint32_t *actual, const char *text)
{
    Value::Words data((size + 7) / 8);
    std::memcpy(data.data(), text, size);
    output.emit({}, {{"DATA", std::move(data)}, {"SIZE", size}, {"FDES", stream}});
    *actual = size;
}

// The file descriptor from which programs read the console
static constexpr std::uint64_t standardInput = 0;

CoreNuvio::Value CoreNuvio::provideInput(const Arguments &arguments)
{
    const auto data = arguments.get<Value::Words>("data");
    const std::uint64_t size = arguments.get("size");
    if (data.empty())
        throw NuvioErrorException(E_data_size_error, "data parameter does not contain any data");
    if (size > data.size() * 8)
        throw NuvioErrorException(E_data_size_error, "size parameter is too large for the amount of data provided");
    if (size + 8 < data.size() * 8)
        throw NuvioErrorException(E_data_size_error, "size parameter is too small for the amount of data provided");
    const std::uint64_t descriptor = arguments.get("fDes");
    {
        const std::lock_guard guard(inputLock);
        input[descriptor].append(reinterpret_cast<const char *>(data.data()), size);
        hasInput = !input[standardInput].empty();
        inputArrived.notify_all();
    }
    if (!inputRequest.hasReceivers())
        chooseCallbacks();
    return {};
}

// Gives the program at most one line.
void CoreNuvio::applicationInput(std::uint32_t stream, std::uint32_t size, std::uint32_t *actual, char *buffer)
{
    std::unique_lock guard(inputLock);
    std::string &typed = input[stream];
    const bool isAsked = typed.empty();
    if (isAsked) {
        guard.unlock();
        inputRequest.emit({}, {{"FDES", stream}, {"SIZEHINT", size}});
        guard.lock();
    }
    // Ends as well when no client is left that could answer, or when the host wants to end.
    for (bool mayWait = true; mayWait && typed.empty() && inputRequest.hasReceivers();)
        if (inputArrived.wait_for(guard, SemiHost::idleInterval) == std::cv_status::timeout) {
            guard.unlock();
            mayWait = core.getSemihosting()->mayWait();
            guard.lock();
        }
    const std::size_t line = std::min(typed.find('\n'), typed.size() - 1) + 1;
    *actual = static_cast<std::uint32_t>(typed.copy(buffer, std::min<std::size_t>(size, line)));
    typed.erase(0, *actual);
    hasInput = !input[standardInput].empty();
    guard.unlock();
    if (!hasConsole())
        chooseCallbacks();
    if (isAsked)
        inputEnd.emit({}, {{"FDES", stream}});
}
