#pragma once

#include "Debug/Nuvio/NuvioConnection.h"
#include "Debug/Nuvio/NuvioError.h"

#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <vector>

namespace nuvio::r0master {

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
    void addFunction(NuvioFunction function);
    void setProperty(const std::string &name, NuvioValue value);

    // Waits for the result. Throws what the function answers with an error.
    NuvioValue call(std::uint64_t instance, const std::string &function, NuvioValue::Object arguments = {});
    // Nobody answers.
    void notify(std::uint64_t instance, const std::string &function, NuvioValue::Object arguments);

private:
    struct Response {
        std::int32_t code;
        NuvioValue result;  // or the error's message
        NuvioValue data;    // of an error
    };

    std::uint32_t nuvioHandleMessage(const std::uint64_t *message) override;
    void handleRequest(const std::uint64_t *message, std::uint64_t size);
    void handleResponse(const std::uint64_t *message, std::uint64_t size);
    void respond(std::uint64_t requestId, const Response &response);
    void send(std::uint64_t requestId, std::uint64_t instance, const std::string &function, NuvioValue::Object arguments);
    NuvioValue describeFunctions(const std::string &prefix) const;
    bool supports(const NuvioValue::Array &functions) const;

    NuvioConnectionInterface &connection;
    NuvioInterface &remote;
    std::uint64_t channel;
    std::uint64_t id = 0;
    bool isConnected = true;

    mutable std::mutex lock;
    std::condition_variable responseArrived;
    std::map<std::string, NuvioFunction> functions;
    std::map<std::string, NuvioValue> properties;
    std::map<std::uint64_t, std::optional<Response>> pending; // by the request
    std::uint32_t nextRequest = 0;
};

}
