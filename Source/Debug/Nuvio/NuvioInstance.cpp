#include "Debug/Nuvio/NuvioInstance.h"

#include <algorithm>
#include <utility>

namespace nuvio::r0master {

namespace {

// A message begins with its kind, the version and its size in words; its sender and receiver follow.
constexpr std::uint64_t request = 0xE020ull << 48, notification = 0xE120ull << 48, response = 0xE220ull << 48;
constexpr std::uint64_t kindMask = 0xFFFFull << 48;

NuvioValue::Words &finish(NuvioValue::Words &message)
{
    message[0] |= message.size();
    return message;
}

template <class Map>
NuvioValue::Object toObject(const Map &map)
{
    NuvioValue::Object object;
    for (const auto &[name, value] : map)
        object.push_back({name, value});
    return object;
}

}

NuvioInstance::NuvioInstance(NuvioConnectionInterface &connection, const std::string &name)
    : connection(connection)
    , remote(*connection.getRemoteInterface())
    , channel(connection.registerChannel(this))
{
    addFunction({"instance_getFunctionInfo", "Describes the functions of the instance whose names begin with the prefix.",
                 {{"prefix", "String", true}}, "Map[String]FunctionInfo",
                 [this](const NuvioArguments &arguments) { return describeFunctions(arguments.find<std::string>("prefix").value_or("")); }});
    addFunction({"instance_checkFunctionSupport", "Whether the instance has all of these functions, with these arguments.",
                 {{"functions", "FunctionSupportRequest[]"}}, "Boolean",
                 [this](const NuvioArguments &arguments) { return supports(arguments.get<NuvioValue::Array>("functions")); }});
    addFunction({"instance_getProperties", "What is to be known of the instance.", {}, "Map[String]Value", [this](const NuvioArguments &) {
                     const std::lock_guard guard(lock);
                     return toObject(properties);
                 }});
    addFunction({"instance_ping", "Returns the payload.", {{"payload", "Value", true}}, "Value",
                 [](const NuvioArguments &arguments) { return arguments.find<NuvioValue>("payload").value_or(NuvioValue()); }});
    try {
        const NuvioValue info = call(0, "instanceRegistry_registerInstance", {{"instName", name}, {"channelId", channel}, {"uniquify", true}});
        const NuvioArguments members(info, 0);
        id = members.get("instId");
        setProperty("instName", members.get<std::string>("instName"));
        setProperty("instId", id);
    } catch (...) {
        connection.unregisterChannel(channel);
        throw;
    }
}

NuvioInstance::~NuvioInstance()
{
    disconnect();
}

void NuvioInstance::disconnect()
{
    if (!std::exchange(isConnected, false))
        return;
    try {
        call(0, "instanceRegistry_unregisterInstance", {{"aInstId", id}});
    } catch (const NuvioErrorException &) {
        // The registry has gone already.
    }
    connection.unregisterChannel(channel);
}

// --- Functions

void NuvioInstance::addFunction(NuvioFunction function)
{
    const std::lock_guard guard(lock);
    functions.insert_or_assign(function.name, std::move(function));
}

void NuvioInstance::setProperty(const std::string &name, NuvioValue value)
{
    const std::lock_guard guard(lock);
    properties.insert_or_assign(name, std::move(value));
}

NuvioValue NuvioInstance::describeFunctions(const std::string &prefix) const
{
    const std::lock_guard guard(lock);
    NuvioValue::Object result;
    for (const auto &[name, function] : functions) {
        if (!name.starts_with(prefix))
            continue;
        NuvioValue::Object arguments;
        for (const NuvioFunction::Argument &argument : function.arguments) {
            NuvioValue::Object description{{"type", argument.type}};
            if (argument.isOptional)
                description.push_back({"optional", true});
            arguments.push_back({argument.name, std::move(description)});
        }
        result.push_back({name, NuvioValue::Object{{"description", function.description},
                                                   {"args", std::move(arguments)},
                                                   {"retval", NuvioValue::Object{{"type", function.resultType}}}}});
    }
    return result;
}

bool NuvioInstance::supports(const NuvioValue::Array &wanted) const
{
    const std::lock_guard guard(lock);
    return std::ranges::all_of(wanted, [this](const NuvioValue &element) {
        const NuvioArguments members(element, 0);
        const auto found = functions.find(members.get<std::string>("name"));
        if (found == functions.end())
            return false;
        const auto &known = found->second.arguments;
        return std::ranges::all_of(members.find<NuvioValue::Array>("args").value_or(NuvioValue::Array()), [&](const NuvioValue &argument) {
            return std::ranges::find(known, argument.as<std::string>(), &NuvioFunction::Argument::name) != known.end();
        });
    });
}

// --- Messages

std::uint32_t NuvioInstance::nuvioHandleMessage(const std::uint64_t *message)
{
    const std::uint64_t size = *message & ~kindMask;
    const bool isResponse = (*message & kindMask) == response;
    if (size < (isResponse ? 4 : 3))
        return static_cast<std::uint32_t>(isResponse ? E_malformatted_response : E_malformatted_request);
    if (isResponse)
        handleResponse(message, size);
    else
        handleRequest(message, size);
    return E_ok;
}

void NuvioInstance::handleRequest(const std::uint64_t *message, std::uint64_t size)
{
    const std::uint64_t requestId = (*message & kindMask) == request ? message[1] : 0;
    const std::uint64_t *position = message + 3, *end = message + size;
    Response answer{E_ok, {}, {}};
    try {
        const auto name = NuvioValue::read(position, end).as<std::string>();
        const NuvioArguments arguments(NuvioValue::read(position, end), requestId);
        std::unique_lock guard(lock);
        const auto found = functions.find(name);
        if (found == functions.end())
            throw NuvioErrorException(E_function_not_supported_by_instance, "instance does not support this function");
        const auto function = found->second.call;
        guard.unlock();
        answer.result = function(arguments);
    } catch (const NuvioErrorException &error) {
        answer = {error.code, error.message, error.data};
    } catch (const std::exception &error) {
        answer = {E_internal_error, error.what(), {}};
    }
    if (requestId)
        respond(requestId, answer);
}

void NuvioInstance::respond(std::uint64_t requestId, const Response &answer)
{
    NuvioValue::Words message{response, requestId, requestId >> 32, static_cast<std::uint64_t>(std::int64_t{answer.code})};
    answer.result.appendTo(message);
    if (!answer.data.isNull())
        answer.data.appendTo(message);
    remote.nuvioHandleMessage(finish(message).data());
}

void NuvioInstance::handleResponse(const std::uint64_t *message, std::uint64_t size)
{
    const std::uint64_t *position = message + 4, *end = message + size;
    Response answer{};
    try {
        answer.result = NuvioValue::read(position, end);
        if (position != end)
            answer.data = NuvioValue::read(position, end);
        answer.code = static_cast<std::int32_t>(message[3]);
    } catch (const NuvioErrorException &error) {
        answer = {E_malformatted_response, error.message, {}};
    }
    const std::lock_guard guard(lock);
    if (const auto waiting = pending.find(message[1]); waiting != pending.end())
        waiting->second = std::move(answer);
    responseArrived.notify_all();
}

void NuvioInstance::send(std::uint64_t requestId, std::uint64_t instance, const std::string &function, NuvioValue::Object arguments)
{
    NuvioValue::Words message{requestId ? request : notification, requestId, instance};
    NuvioValue(function).appendTo(message);
    arguments.insert(arguments.begin(), {"instId", instance});
    NuvioValue(std::move(arguments)).appendTo(message);
    remote.nuvioHandleMessage(finish(message).data());
}

void NuvioInstance::notify(std::uint64_t instance, const std::string &function, NuvioValue::Object arguments)
{
    send(0, instance, function, std::move(arguments));
}

NuvioValue NuvioInstance::call(std::uint64_t instance, const std::string &function, NuvioValue::Object arguments)
{
    std::unique_lock guard(lock);
    const std::uint64_t requestId = id << 32 | ++nextRequest;
    std::optional<Response> &answer = pending[requestId];
    guard.unlock();
    send(requestId, instance, function, std::move(arguments));
    guard.lock();
    while (!answer) {
        guard.unlock();
        const std::int32_t status = connection.processAsyncMessages(true);
        guard.lock();
        if (status == E_current_thread_does_not_have_a_message_queue)
            responseArrived.wait(guard, [&] { return answer.has_value(); });
        else if (status != E_ok)
            answer = {status, "The connection failed.", {}};
    }
    const Response result = *std::move(answer);
    pending.erase(requestId);
    guard.unlock();
    if (result.code != E_ok)
        throw NuvioErrorException(result.code, result.result.as<std::string>(), result.data);
    return result.result;
}

}
