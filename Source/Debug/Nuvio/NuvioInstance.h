#pragma once

#include "Debug/Nuvio/NuvioConnection.h"
#include "Debug/Nuvio/NuvioError.h"

#include <atomic>
#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <vector>

namespace kq {
class SimulationContext;
}

namespace nuvio::r0master {

// What the host offers to instances; null if nothing.
NuvioConnectionInterface *findConnection(kq::SimulationContext *context);
// A name for the same thing that scripts can use.
std::string identifierOf(const std::string &name);

// What a function was called with. An argument that is missing or of another type ends the call with an error that names it.
class NuvioArguments {
public:
    NuvioArguments(NuvioValue arguments, std::uint64_t request)
        : request(request)
        , caller(request >> 32)
        , arguments(std::move(arguments))
    {
    }

    template <class T>
    std::optional<T> find(const char *name) const
    {
        const NuvioValue *value = arguments.find(name);
        if (!value)
            return {};
        try {
            return value->as<T>();
        } catch (const NuvioErrorException &error) {
            throw NuvioErrorException(E_argument_type_mismatch, error.message, nameOf(name));
        }
    }
    template <class T = std::uint64_t>
    T get(const char *name) const
    {
        if (std::optional<T> value = find<T>(name))
            return *std::move(value);
        throw NuvioErrorException(E_missing_mandatory_argument, "Missing mandatory argument.", nameOf(name));
    }

    const std::uint64_t request; // its number; 0 when nobody waits for the result
    const std::uint64_t caller;  // an instance, or 0 then

private:
    static NuvioValue nameOf(const char *name) { return NuvioValue::Object{{"name", name}}; }

    const NuvioValue arguments;
};

// A function that an instance offers, as it describes it to others.
struct NuvioFunction {
    struct Argument {
        const char *name, *type;
        bool isOptional = false;
    };

    const char *name, *description;
    std::vector<Argument> arguments;
    const char *resultType;
    std::function<NuvioValue(const NuvioArguments &)> call; // may throw NuvioErrorException
};

// One participant of the debug interface: it offers functions to others, by name, and calls theirs. The host's registry,
// which is instance 0, gives each a number.
//
// Functions are called on the thread that delivers the message, which may be any.
class NuvioInstance final : private NuvioInterface {
public:
    // Throws NuvioErrorException when the registry refuses. Functions can be called as soon as they are added.
    NuvioInstance(NuvioConnectionInterface &connection, const std::string &name);
    ~NuvioInstance() override;

    // Leaves the registry; nobody calls a function from then on.
    void disconnect();

    std::uint64_t getId() const { return id; }
    void addFunction(const NuvioFunction &function);
    // One that event streams of others call. Its name begins with "ec_".
    void addEventFunction(const char *function, const char *description, std::function<NuvioValue(const NuvioArguments &)> call);
    // For clients in the same process: the function "instance_getCppInterface" with this name behind it gives them the pointer.
    void publishPointer(const std::string &interface, const void *pointer, const char *description);
    void setProperty(const std::string &name, NuvioValue value);
    // Called before others read the properties: for those that take time to find out.
    std::function<void()> completeProperties;

    // Waits for the result. Throws what the function answers with an error.
    NuvioValue call(std::uint64_t instance, const std::string &function, NuvioValue::Object arguments = {});
    // Nobody answers.
    void notify(std::uint64_t instance, const std::string &function, NuvioValue::Object arguments);

    // For problems that no caller hears of.
    void log(const char *severity, const std::string &text) const;

private:
    struct Response {
        std::int32_t code;
        NuvioValue result;  // or the error's message
        NuvioValue data;    // of an error
    };

    struct Entry {
        NuvioValue description;
        std::function<NuvioValue(const NuvioArguments &)> call;
        std::optional<std::uint64_t> target; // the instance that does the work, and answers the caller
    };

    void addOwnFunctions();
    std::uint32_t nuvioHandleMessage(const std::uint64_t *message) override;
    std::int32_t handleRequest(const std::uint64_t *message, std::uint64_t size);
    std::int32_t handleResponse(const std::uint64_t *message, std::uint64_t size);
    void forward(const std::uint64_t *message, std::uint64_t target, const std::string &function, NuvioValue::Object arguments);
    void respond(std::uint64_t requestId, const Response &response);
    void send(std::optional<std::uint64_t> requestId, std::uint64_t instance, const std::string &function, NuvioValue::Object arguments);
    std::string describeCall(std::uint64_t instance, const std::string &function, NuvioValue::Object arguments) const;
    NuvioValue describeFunctions(const std::string &prefix) const;
    bool supports(const NuvioValue::Array &functions) const;
    NuvioValue pingBack(const NuvioArguments &arguments);
    NuvioValue addProxy(const NuvioArguments &arguments);
    NuvioValue removeProxy(const NuvioArguments &arguments);
    void watchShutdown();

    const std::string name;
    NuvioConnectionInterface &connection;
    NuvioInterface &remote;
    std::uint64_t channel;
    std::uint64_t id = 0;
    bool isConnected = true;
    std::atomic<bool> isRegistered = false;

    mutable std::mutex lock;
    std::condition_variable responseArrived;
    std::map<std::string, Entry> functions;
    std::map<std::string, NuvioValue> properties;
    std::map<std::uint64_t, std::optional<Response>> pending; // by the request
    std::uint32_t nextRequest = 0;
};

}
