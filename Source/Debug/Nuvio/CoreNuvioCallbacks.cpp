#include "Debug/CoreOski.h"
#include "Debug/Nuvio/CoreNuvio.h"

#include <algorithm>
#include <chrono>
#include <cstring>

using namespace nuvio::r0master;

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
        {{"FDES", "uint", "0 for standard input.", 8}, {"SIZEHINT", "uint", "Number of bytes which the model will consume immediately.", 8}},
        [this](const std::vector<std::string> &, NuvioEventReceiver receiver) { return attend(inputRequest, std::move(receiver)); },
    };
}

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
    flags[ApplicationInput] = inputRequest.hasReceivers();
    target.OskiXfaceAddCallback(this, flags);
}

void CoreNuvio::applicationOutput(std::uint32_t stream, std::uint32_t size, std::uint32_t *actual, const char *text)
{
    Value::Words data((size + 7) / 8);
    std::memcpy(data.data(), text, size);
    output.emit({}, {{"DATA", std::move(data)}, {"SIZE", size}, {"FDES", stream}});
    *actual = size;
}

CoreNuvio::Value CoreNuvio::provideInput(const Arguments &arguments)
{
    const auto data = arguments.get<Value::Words>("data");
    const std::uint64_t size = arguments.get("size");
    if (size > data.size() * 8)
        throw NuvioErrorException(E_data_size_error, "size parameter is too large for the amount of data provided");
    const std::lock_guard guard(inputLock);
    input.append(reinterpret_cast<const char *>(data.data()), size);
    inputArrived.notify_all();
    return {};
}

// Up to a line
void CoreNuvio::applicationInput(std::uint32_t stream, std::uint32_t size, std::uint32_t *actual, char *buffer)
{
    using namespace std::chrono_literals;
    std::unique_lock guard(inputLock);
    if (input.empty()) {
        guard.unlock();
        inputRequest.emit({}, {{"FDES", stream}, {"SIZEHINT", size}});
        guard.lock();
    }
    // A client may leave without an answer.
    while (input.empty() && inputRequest.hasReceivers())
        inputArrived.wait_for(guard, 100ms);
    const std::size_t line = std::min(input.find('\n'), input.size() - 1) + 1;
    *actual = static_cast<std::uint32_t>(input.copy(buffer, std::min<std::size_t>(size, line)));
    input.erase(0, *actual);
}
