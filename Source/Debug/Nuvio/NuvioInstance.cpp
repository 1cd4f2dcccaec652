/*
 * Exchanges calls, notifications and responses with other instances, as arrays of 64-bit words
 * that go through the host's connection. An instance opens a channel and then registers itself,
 * which gives it the number that its request ids carry. Incoming requests are looked up in the
 * function table and answered or forwarded, and responses fill the entry in pending for which
 * call() waits. The lock guards the functions, the properties and the pending requests. It is
 * released before a message goes out or a function runs, since either can lead back into the same
 * instance.
 */
#include "Debug/Nuvio/NuvioInstance.h"

#include "Framework/EnvironmentVariables.h"
#include "Framework/SimulationContext.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <typeinfo>
#include <unistd.h>
#include <utility>

namespace nuvio::r0master {

// Gives null if a link of the chain is absent, from the context to the remote interface. The
// constructor dereferences that interface, so it needs a connection that has passed this test.
NuvioConnectionInterface *findConnection(kq::SimulationContext *context)
{
    zorvane::CAInterface *const services = context ? context->getInterfaceRegistry() : nullptr;
    auto *const offer = services ? static_cast<CANuvioInterface *>(services->ObtainInterface("kq.CANuvioInterface", 0, nullptr)) : nullptr;
    NuvioConnectionInterface *const connection = offer ? offer->getNuvioConnection() : nullptr;
    return connection && connection->getRemoteInterface() ? connection : nullptr;
}

// For example, 2nd-reg becomes _2nd_reg, and an empty name a single underscore. Different names
// can give the same identifier, as a-b and a.b do. The character functions need unsigned values,
// as a negative char is outside their range.
std::string identifierOf(const std::string &name)
{
    std::string result = name.empty() || std::isdigit(static_cast<unsigned char>(name[0])) ? "_" + name : name;
    std::ranges::replace_if(result, [](unsigned char c) { return !std::isalnum(c); }, '_');
    return result;
}

namespace {

// A message begins with its kind, the version and its size in words; its sender and receiver follow.
constexpr std::uint64_t request = 0xE0ull << 56, notification = 0xE1ull << 56, response = 0xE2ull << 56, kindMask = 0xFFull << 56;
// The size fills the lower 48 bits, so a request of 10 words begins with 0xE02000000000000A.
constexpr std::uint64_t version = 0x20ull << 48, versionMask = 0xFFull << 48, sizeMask = (1ull << 48) - 1;

constexpr std::uint64_t registry = 0; // the instance that knows all others

constexpr struct {
    const char *function;
    std::initializer_list<const char *> errors;
} listedErrors[] = {
#define NUVIO_FUNCTION_ERRORS(function, ...) {function, {__VA_ARGS__}},
#include "Debug/Nuvio/FunctionErrors.inc"
#undef NUVIO_FUNCTION_ERRORS
};

// Adds instId to the declared arguments, because send() puts it into each call.
// E_unknown_instance_id is listed for each function too, followed by the errors from the rows that
// have its name.
NuvioValue describe(const NuvioFunction &function)
{
    NuvioValue::Object arguments{{"instId", NuvioValue::Object{{"description", "The number of the instance."}, {"type", "NumberU64"}}}};
    for (const NuvioFunction::Argument &argument : function.arguments) {
        NuvioValue::Object description{{"type", argument.type}};
        if (argument.isOptional)
            description.push_back({"optional", true});
        arguments.push_back({argument.name, std::move(description)});
    }
    NuvioValue::Array errors{"E_unknown_instance_id"};
    for (const auto &row : listedErrors)
        if (row.function == std::string_view(function.name))
            errors.insert(errors.end(), row.errors.begin(), row.errors.end());
    return NuvioValue::Object{{"description", function.description},
                              {"args", std::move(arguments)},
                              {"errors", std::move(errors)},
                              {"retval", NuvioValue::Object{{"type", function.resultType}}}};
}

// Whether calls with unknown arguments fail, so that developers of clients notice misspelt names.
bool refusesUnknownArguments()
{
    return EnvironmentVariables::getNumber("NUVIO_CHECK_UNSUPPORTED_ARGUMENTS") != 0;
}

// Goes by the published description. The first name that it doesn't have ends the call, and the
// error's data tells which it was.
void requireKnown(const NuvioValue &function, const NuvioValue::Object &arguments)
{
    const NuvioValue *const known = function.find("args");
    for (const auto &[name, value] : arguments)
        if (name != "instId" && !(known && known->find(name)))
            throw NuvioErrorException(E_unsupported_argument_name, "Unsupported argument", NuvioValue::Object{{"name", name}});
}

bool areEqual(const NuvioValue &a, const NuvioValue &b)
{
    NuvioValue::Words words[2];
    a.appendTo(words[0]);
    b.appendTo(words[1]);
    return words[0] == words[1];
}

}

// The functions must be in place before the registry is called, since others can call them as soon
// as it knows the instance. The name is taken from the answer, because it may differ from the one
// asked for. If registration fails, the channel is given back here, as no destructor runs after a
// constructor has thrown.
NuvioInstance::NuvioInstance(NuvioConnectionInterface &connection, const std::string &name)
    : name(name)
    , connection(connection)
    , remote(*connection.getRemoteInterface())
    , channel(connection.registerChannel(this))
{
    addOwnFunctions();
    try {
        const NuvioValue info = call(registry, "instanceRegistry_registerInstance", {{"instName", name}, {"channelId", channel}, {"uniquify", true}});
        const NuvioArguments members(info, 0);
        id = members.get("instId");
        isRegistered = true;
        setProperty("instName", members.get<std::string>("instName"));
        setProperty("instId", id);
    } catch (...) {
        connection.unregisterChannel(channel);
        throw;
    }
    watchShutdown();
}

NuvioInstance::~NuvioInstance()
{
    disconnect();
}

// Does nothing after the first time. If the registry has announced its shutdown, isRegistered is
// false already and the call is left out. isConnected is cleared only after the call, which would
// be refused without it, and the channel goes last, because the answer arrives through it.
void NuvioInstance::disconnect()
{
    if (!isConnected)
        return;
    try {
        if (isRegistered.exchange(false))
            call(registry, "instanceRegistry_unregisterInstance", {{"aInstId", id}});
    } catch (const NuvioErrorException &) {
        // The registry has gone already.
    }
    isConnected = false;
    connection.unregisterChannel(channel);
}

// Learns when the registry shuts down: it answers no calls from then on.
void NuvioInstance::watchShutdown()
{
    // Needs the id from the registration, because the stream names this instance and the function
    // as receiver. The handler only clears isRegistered, which tells disconnect() not to call the
    // registry. The instance can work without the stream, so a failure is just logged.
    constexpr const char *function = "ec_NuvioInstance_NUVIO_SHUTDOWN_LEAVE";
    addEventFunction(function, "The registry shuts down.", [this](const NuvioArguments &) { return isRegistered = false, NuvioValue(); });
    try {
        const NuvioArguments source(call(registry, "event_getEventSource", {{"name", "NUVIO_SHUTDOWN_LEAVE"}}), 0);
        call(registry, "eventStream_create", {{"evSrcId", source.get("evSrcId")}, {"ecInstId", id}, {"ecFunc", function}});
    } catch (const NuvioErrorException &) {
        log("Warning", "Failed to create event stream for global event NUVIO_SHUTDOWN_LEAVE. This may lead to problems if this instance is still "
                       "registered when the Nuvio system shuts down.");
    }
}

void NuvioInstance::log(const char *severity, const std::string &text) const
{
    std::printf("%s:%s:%s\n", name.c_str(), severity, text.c_str());
}

// --- Functions

void NuvioInstance::addOwnFunctions()
{
    addFunction({"instance_getFunctionInfo", "Describes the functions of the instance whose names begin with the prefix.",
                 {{"prefix", "String", true}}, "Map[String]FunctionInfo",
                 [this](const NuvioArguments &arguments) { return describeFunctions(arguments.find<std::string>("prefix").value_or("")); }});
    addFunction({"instance_checkFunctionSupport", "Whether the instance has all of these functions, with these arguments.",
                 {{"functions", "FunctionSupportRequest[]"}}, "Boolean",
                 [this](const NuvioArguments &arguments) { return supports(arguments.get<NuvioValue::Array>("functions")); }});
    addFunction({"instance_getProperties", "What is to be known of the instance.", {}, "Map[String]Value", [this](const NuvioArguments &) {
                     // Comes before the lock, so that it can use setProperty(), which takes the
                     // lock itself.
                     if (completeProperties)
                         completeProperties();
                     const std::lock_guard guard(lock);
                     NuvioValue::Object result;
                     for (const auto &[property, value] : properties)
                         result.push_back({property, value});
                     return result;
                 }});
    addFunction({"instance_ping", "Returns the payload.", {{"payload", "Value", true}}, "Value",
                 [](const NuvioArguments &arguments) { return arguments.find<NuvioValue>("payload").value_or(NuvioValue()); }});
    addFunction({"instance_ping2",
                 "Returns the payload, and first calls the same function of the caller: with 'recursive' 1 so often as 'nCalls' says, with larger numbers "
                 "once, with one less.",
                 {{"payload", "Value", true}, {"recursive", "NumberU64", true}, {"nCalls", "NumberU64", true}, {"seqNr", "NumberU64", true}}, "PingResult",
                 [this](const NuvioArguments &arguments) { return pingBack(arguments); }});
    addFunction({"instance_registerProxyFunction", "Passes calls of that function on to another instance, or to the caller, who answers them.",
                 {{"name", "String"}, {"targetInstId", "NumberU64", true}}, "Null", [this](const NuvioArguments &arguments) { return addProxy(arguments); }});
    addFunction({"instance_unregisterProxyFunction", "Ends that.", {{"name", "String"}}, "Null",
                 [this](const NuvioArguments &arguments) { return removeProxy(arguments); }});
    publishPointer("NuvioInstance", this, "The object that implements the instance. Its functions are to be preferred.");
}

// Replaces a function of the same name. The empty last member is the target: the instance answers
// this function itself.
void NuvioInstance::addFunction(const NuvioFunction &function)
{
    const std::lock_guard guard(lock);
    functions.insert_or_assign(function.name, Entry{describe(function), function.call, {}});
}

void NuvioInstance::addEventFunction(const char *function, const char *description, std::function<NuvioValue(const NuvioArguments &)> call)
{
    addFunction({function, description,
                 {{"esId", "NumberU64"}, {"fields", "Map[String]Value"}, {"time", "NumberU64"}, {"sInstId", "NumberU64"}, {"syncEc", "Boolean", true}}, "Null",
                 std::move(call)});
}

// The joined name lives only until addFunction returns, so the table must keep its own copy. The
// pointer means something only within the process that pid names.
void NuvioInstance::publishPointer(const std::string &interface, const void *pointer, const char *description)
{
    addFunction({("instance_getCppInterface" + interface).c_str(), description, {}, "CppInterfacePointer", [pointer](const NuvioArguments &) {
                     return NuvioValue::Object{{"pointer", reinterpret_cast<std::uintptr_t>(pointer)},
                                               {"typeidName", typeid(NuvioInstance).name()},
                                               {"typeidHashCode", typeid(NuvioInstance).hash_code()},
                                               {"sizeof", sizeof(NuvioInstance)},
                                               {"pid", ::getpid()}};
                 }});
}

void NuvioInstance::setProperty(const std::string &property, NuvioValue value)
{
    const std::lock_guard guard(lock);
    properties.insert_or_assign(property, std::move(value));
}

NuvioValue NuvioInstance::describeFunctions(const std::string &prefix) const
{
    const std::lock_guard guard(lock);
    NuvioValue::Object result;
    for (const auto &[function, entry] : functions)
        if (function.starts_with(prefix))
            result.push_back({function, entry.description});
    return result;
}

// An empty list gives true. Each element needs a known name, and the arguments that it lists, if
// any, must be in the description; their types aren't compared.
bool NuvioInstance::supports(const NuvioValue::Array &wanted) const
{
    const std::lock_guard guard(lock);
    return std::ranges::all_of(wanted, [this](const NuvioValue &element) {
        const NuvioArguments members(element, 0);
        const auto found = functions.find(members.get<std::string>("name"));
        if (found == functions.end())
            return false;
        const NuvioValue *const known = found->second.description.find("args");
        return std::ranges::all_of(members.find<NuvioValue::Array>("args").value_or(NuvioValue::Array()),
                                   [&](const NuvioValue &argument) { return known && known->find(argument.as<std::string>()); });
    });
}

// Take recursive 3 and nCalls 5, with a caller that works like this code. It is called with 2,
// calls back with 1, and this instance then calls it five times without recursion. Those five give
// numCallsOk 5, the caller adds its own call to make 6, and the result here is 7.
NuvioValue NuvioInstance::pingBack(const NuvioArguments &arguments)
{
    const auto payload = arguments.find<NuvioValue>("payload").value_or(NuvioValue());
    const auto recursive = arguments.find<std::uint64_t>("recursive"), sequence = arguments.find<std::uint64_t>("seqNr");
    const std::uint64_t wanted = arguments.find<std::uint64_t>("nCalls").value_or(1);
    // No other request is answered during these calls, and nested ones need stack.
    constexpr std::uint64_t mostCalls = 100'000, deepest = 100;
    if (wanted > mostCalls || recursive.value_or(0) > deepest)
        throw NuvioErrorException(E_unsupported_argument_value, "Too many calls.");
    NuvioValue::Object result;
    if (!payload.isNull())
        result.push_back({"payload", payload});
    if (sequence)
        result.push_back({"seqNr", *sequence});
    if (!recursive)
        return result;
    result.push_back({"recursive", *recursive});
    if (*recursive == 0)
        return result;
    NuvioValue::Words errors;
    std::uint64_t done = 0;
    for (std::uint64_t i = 0; i < (*recursive == 1 ? wanted : 1); ++i) {
        NuvioValue::Object inner;
        if (!payload.isNull())
            inner.push_back({"payload", payload});
        if (*recursive > 1)
            inner.insert(inner.end(), {{"recursive", *recursive - 1}, {"nCalls", wanted}});
        if (sequence)
            inner.push_back({"seqNr", i});
        try {
            const NuvioArguments answer(call(arguments.caller, "instance_ping2", std::move(inner)), 0);
            // The calls counted further down are added before the payload is compared, so a wrong
            // payload costs only this call. Its exception is caught just below, becomes an entry
            // in errors, and the loop goes on.
            done += answer.find<std::uint64_t>("numCallsOk").value_or(0);
            if (!areEqual(answer.find<NuvioValue>("payload").value_or(NuvioValue()), payload))
                throw NuvioErrorException(E_io_error);
            ++done;
        } catch (const NuvioErrorException &error) {
            // Negative codes are extended to 64 bits: -176 becomes 0xFFFFFFFFFFFFFF50.
            errors.push_back(static_cast<std::uint64_t>(std::int64_t{error.code}));
        }
    }
    result.push_back({"numCallsOk", done});
    if (!errors.empty())
        result.push_back({"errors", std::move(errors)});
    return result;
}

// --- Functions of other instances

NuvioValue NuvioInstance::addProxy(const NuvioArguments &arguments)
{
    // The name is checked twice: first to save a needless call, and again after it, because the
    // lock is free during the call and the name can be taken meanwhile. requireNew expects the
    // lock to be held.
    const auto function = arguments.get<std::string>("name");
    const std::uint64_t target = arguments.find<std::uint64_t>("targetInstId").value_or(arguments.caller);
    const auto requireNew = [&] {
        if (functions.contains(function))
            throw NuvioErrorException(E_function_already_registered, "function was already registered, either as a proxy or a non-proxy function");
    };
    {
        const std::lock_guard guard(lock);
        requireNew();
    }
    NuvioValue known;
    try {
        known = call(target, "instance_getFunctionInfo", {{"prefix", function}});
    } catch (const NuvioErrorException &) {
        throw NuvioErrorException(E_unknown_function_name, "error getting function info for proxy function");
    }
    // The answer has all functions that begin with the name, for instance_ping also
    // instance_ping2, so the exact one must be looked up.
    const NuvioValue *const description = known.find(function);
    if (!description)
        throw NuvioErrorException(E_unknown_function_name, "proxy function " + function + " not known in target instance");
    const std::lock_guard guard(lock);
    requireNew();
    // The description is a copy from this moment. The entry needs no function to call, since
    // handleRequest() looks at the target first.
    functions.emplace(function, Entry{*description, {}, target});
    return {};
}

NuvioValue NuvioInstance::removeProxy(const NuvioArguments &arguments)
{
    const std::lock_guard guard(lock);
    const auto found = functions.find(arguments.get<std::string>("name"));
    // The instance's own functions have no target, and are refused like unknown names.
    if (found == functions.end() || !found->second.target)
        throw NuvioErrorException(E_unknown_function_name, "function was not previously registered as proxy function");
    functions.erase(found);
    return {};
}

// The forwarded message keeps its sender, so that the target answers the client directly.
void NuvioInstance::forward(const std::uint64_t *message, std::uint64_t target, const std::string &function, NuvioValue::Object arguments)
{
    // The receiver is named in the arguments as well as in the third word, so both must change.
    if (const auto instance = std::ranges::find(arguments, "instId", &NuvioValue::Member::name); instance != arguments.end())
        instance->value = target;
    // Kind and version stay, but the old size is masked out, since the new one is put in by a
    // bitwise or when the length is known. The request id is unchanged, and its upper half leads
    // the answer to the client.
    NuvioValue::Words copy{*message & ~sizeMask, message[1], target};
    NuvioValue(function).appendTo(copy);
    NuvioValue(std::move(arguments)).appendTo(copy);
    copy[0] |= copy.size();
    remote.nuvioHandleMessage(copy.data());
}

// --- Messages

std::uint32_t NuvioInstance::nuvioHandleMessage(const std::uint64_t *message)
{
    // Kinds other than a response go to handleRequest, which answers only those marked as
    // requests. The result tells whether the message could be taken, not whether the function
    // succeeded.
    const std::uint64_t size = *message & sizeMask;
    return static_cast<std::uint32_t>((*message & kindMask) == response ? handleResponse(message, size) : handleRequest(message, size));
}

std::int32_t NuvioInstance::handleRequest(const std::uint64_t *message, std::uint64_t size)
{
    constexpr std::uint64_t smallest = 4;
    if (size < smallest)
        return E_malformatted_request;
    const bool isAwaited = (*message & kindMask) == request;
    const std::uint64_t requestId = isAwaited ? message[1] : 0;
    std::string function;
    NuvioValue::Object given;
    Response answer{E_ok, {}, {}};
    try {
        const std::uint64_t *position = message + 3, *end = message + size;
        function = NuvioValue::read(position, end).as<std::string>();
        given = NuvioValue::read(position, end).as<NuvioValue::Object>();
        if ((*message & versionMask) != version)
            throw NuvioErrorException(E_malformatted_request);
    } catch (const NuvioErrorException &) {
        // The sender of a request is waiting and needs an answer even if nothing else could be
        // decoded. Its id is known, as the size was checked before.
        if (isAwaited)
            respond(requestId, {E_malformatted_request,
                                "Received malformatted request. Expecting optional id (NumberU64), mandatory method (String), optional params (Object).", {}});
        return E_malformatted_request;
    }
    try {
        // Covers the lookup only. The target is copied out, and the lock is free when forward()
        // sends, because the receiver may call back at once.
        std::unique_lock guard(lock);
        const auto found = functions.find(function);
        if (found == functions.end())
            throw NuvioErrorException(E_function_not_supported_by_instance, "instance does not support this function");
        if (const auto target = found->second.target) {
            guard.unlock();
            return forward(message, *target, function, std::move(given)), E_ok;
        }
        if (refusesUnknownArguments())
            requireKnown(found->second.description, given);
        // A copy, so that the entry can be replaced or removed while the function runs. It runs
        // without the lock, because functions such as addProxy() take it themselves.
        const auto call = found->second.call;
        guard.unlock();
        answer.result = call(NuvioArguments(std::move(given), requestId));
    } catch (const NuvioErrorException &error) {
        answer = {error.code, error.message, error.data};
    } catch (const std::exception &error) {
        // Other standard exceptions become an answer too, since the sender would otherwise wait in
        // vain.
        answer = {E_internal_error, error.what(), {}};
    }
    if (isAwaited)
        respond(requestId, answer);
    else if (answer.code != E_ok)
        log("Error", "notification '" + function + "': " + answer.result.as<std::string>());
    return E_ok;
}

// The upper half of a request id is the number of the instance that asked: the answer to
// 0x0000000500000007 goes to instance 5. After a failure, result holds the message text. Data that
// is null is left out, which the receiver notices by the size.
void NuvioInstance::respond(std::uint64_t requestId, const Response &answer)
{
    NuvioValue::Words message{response | version, requestId, requestId >> 32, static_cast<std::uint64_t>(std::int64_t{answer.code})};
    answer.result.appendTo(message);
    if (!answer.data.isNull())
        answer.data.appendTo(message);
    message[0] |= message.size();
    remote.nuvioHandleMessage(message.data());
}

std::int32_t NuvioInstance::handleResponse(const std::uint64_t *message, std::uint64_t size)
{
    // Without a second word there is no id, and so nobody to tell. With two to four words the id
    // is known, and the call that waits for it ends with an error.
    constexpr std::uint64_t smallest = 5, smallestWithId = 2;
    if (size < smallestWithId)
        return E_malformatted_response;
    Response answer{};
    try {
        if (size < smallest) // the caller is waiting, and must get an error at least
            throw NuvioErrorException(E_malformatted_response, "Out of data.");
        if ((*message & versionMask) != version)
            throw NuvioErrorException(E_malformatted_response, "Unrecognised JSON-RPC version");
        const std::uint64_t *position = message + 4, *end = message + size;
        answer.result = NuvioValue::read(position, end);
        if (position != end)
            answer.data = NuvioValue::read(position, end);
        // Undoes the extension in respond(): 0xFFFFFFFFFFFFFF50 becomes -176 again.
        answer.code = static_cast<std::int32_t>(message[3]);
    } catch (const NuvioErrorException &error) {
        answer = {E_malformatted_response, error.message, {}};
    }
    const std::lock_guard guard(lock);
    if (const auto waiting = pending.find(message[1]); waiting != pending.end())
        waiting->second = std::move(answer);
    else {
        char text[160];
        std::snprintf(text, sizeof text, "NuvioPendingRequestSet: Received response with request id 0x%016llx but no such request is waiting for a response (numPendingRequests=%zu).",
                      static_cast<unsigned long long>(message[1]), pending.size());
        log("Warning", text);
    }
    // Several threads can wait here, each for its own answer, so all are woken and check for
    // themselves.
    responseArrived.notify_all();
    return E_ok;
}

// Doesn't wait for anything. Without a request id the message is a notification, with 0 in the
// id's place. The bits of the size are zero until all is encoded and the length is known.
void NuvioInstance::send(std::optional<std::uint64_t> requestId, std::uint64_t instance, const std::string &function, NuvioValue::Object arguments)
{
    NuvioValue::Words message{(requestId ? request : notification) | version, requestId.value_or(0), instance};
    NuvioValue(function).appendTo(message);
    arguments.insert(arguments.begin(), {"instId", instance});
    NuvioValue(std::move(arguments)).appendTo(message);
    message[0] |= message.size();
    remote.nuvioHandleMessage(message.data());
}

void NuvioInstance::notify(std::uint64_t instance, const std::string &function, NuvioValue::Object arguments)
{
    send({}, instance, function, std::move(arguments));
}

// Gives, for example, instance.5->framework.GlobalInstance.event_getEventSource with the arguments
// in parentheses. For that, the arguments' text loses its first and last character, which enclose
// the object.
std::string NuvioInstance::describeCall(std::uint64_t instance, const std::string &function, NuvioValue::Object arguments) const
{
    const auto nameOf = [](std::uint64_t number) { return number == registry ? "framework.GlobalInstance" : "instance." + std::to_string(number); };
    arguments.insert(arguments.begin(), {"instId", instance});
    const std::string text = NuvioValue(std::move(arguments)).toText();
    return (isRegistered ? nameOf(id) : "not.yet.registered") + "->" + nameOf(instance) + '.' + function + '(' + text.substr(1, text.size() - 2) + ')';
}

// Sends a request and waits until handleResponse() has filled its entry. While waiting, this
// thread can also handle other messages, so functions of this instance may run inside the call.
NuvioValue NuvioInstance::call(std::uint64_t instance, const std::string &function, NuvioValue::Object arguments)
{
    if (!isConnected)
        throw NuvioErrorException(E_not_connected, "Calling instance has no instId yet. instanceRegistry_registerInstance() must be called before calling Nuvio functions.");
    std::unique_lock guard(lock);
    // With id 5 and a counter of 7 this is 0x0000000500000007. Threads share the counter, so it is
    // raised under the lock.
    const std::uint64_t requestId = id << 32 | nextRequest++;
    // The entry must exist before the request goes out, because the answer can arrive while send()
    // still runs. The reference is kept while the lock is free, so entries must stay in place when
    // others are added or erased.
    std::optional<Response> &answer = pending[requestId];
    guard.unlock();
    // Copied, not moved, since describeCall() needs the arguments if the call fails.
    send(requestId, instance, function, arguments);
    guard.lock();
    while (!answer) {
        guard.unlock();
        const std::int32_t status = connection.processAsyncMessages(true);
        guard.lock();
        // This thread can't receive messages, so another one has to deliver the answer and wake
        // it.
        if (status == E_current_thread_does_not_have_a_message_queue)
            responseArrived.wait(guard, [&] { return answer.has_value(); });
        else if (status != E_ok)
            answer = {status, "The connection failed.", {}};
    }
    // Taken out before the entry is erased, as the reference ends with it. The entry goes after a
    // failure too, so a late response is only logged.
    const Response result = *std::move(answer);
    pending.erase(requestId);
    guard.unlock();
    if (result.code != E_ok)
        throw NuvioErrorException(result.code, result.result.as<std::string>(), result.data, describeCall(instance, function, std::move(arguments)));
    return result.result;
}

}
