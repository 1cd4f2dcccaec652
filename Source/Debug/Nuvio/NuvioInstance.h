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

// The connection that the host offers to instances; null if it has none.
NuvioConnectionInterface *findConnection(kq::SimulationContext *context);
// Turns the name into one that scripts can use as an identifier.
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

    const std::uint64_t request; // number of the request; 0 if the caller wants no response
    const std::uint64_t caller;  // the instance that called; 0 if it wants no response

private:
    static NuvioValue nameOf(const char *name) { return NuvioValue::Object{{"name", name}}; }

    const NuvioValue arguments;
};

// A function that an instance offers, with its description for clients.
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

// A participant of the message interface: it offers functions to other instances, by name, and calls theirs. The host's registry, which is
// instance 0, gives each instance its number.
//
// Functions are called on the thread that delivers the message, which may be any.
class NuvioInstance final : private NuvioInterface {
public:
    // Throws NuvioErrorException when the registry refuses. Functions can be called as soon as they are added.
    NuvioInstance(NuvioConnectionInterface &connection, const std::string &name);
    ~NuvioInstance() override;

    // Leaves the registry: functions aren't called any more.
    void disconnect();

    std::uint64_t getId() const { return id; }
    void addFunction(const NuvioFunction &function);
    // Adds a function that event streams of other instances can call. Its name begins with "ec_".
    void addEventFunction(const char *function, const char *description, std::function<NuvioValue(const NuvioArguments &)> call);
    // For clients in the same process: they get the pointer from the function "instance_getCppInterface" followed by this name.
    void publishPointer(const std::string &interface, const void *pointer, const char *description);
    void setProperty(const std::string &name, NuvioValue value);
    // Called before a client reads the properties, to set those that take time to find out.
    std::function<void()> completeProperties;

    // Calls a function of another instance and waits for the result. Throws NuvioErrorException if the function fails.
    NuvioValue call(std::uint64_t instance, const std::string &function, NuvioValue::Object arguments = {});
    // Calls a function without waiting for a result.
    void notify(std::uint64_t instance, const std::string &function, NuvioValue::Object arguments);

    // Reports problems that no caller gets as an error.
    void log(const char *severity, const std::string &text) const;

private:
    struct Response {
        std::int32_t code;
        NuvioValue result;  // or the message of an error
        NuvioValue data;    // of an error
    };

    struct Entry {
        NuvioValue description;
        std::function<NuvioValue(const NuvioArguments &)> call;
        std::optional<std::uint64_t> target; // for a proxy: the instance to which calls are forwarded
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
    std::uint64_t channel; // the connection's number for this receiver of messages
    std::uint64_t id = 0; // the registry's number for this instance
    bool isConnected = true; // has its channel
    std::atomic<bool> isRegistered = false; // the registry knows the instance, and hasn't shut down

    mutable std::mutex lock;
    std::condition_variable responseArrived;
    std::map<std::string, Entry> functions;
    std::map<std::string, NuvioValue> properties;
    std::map<std::uint64_t, std::optional<Response>> pending; // by the number of the request
    std::uint32_t nextRequest = 0;
};

}
