#include "Debug/Nuvio/NuvioInstanceEvent.h"

#include <algorithm>
#include <utility>

namespace nuvio::r0master {

std::shared_ptr<void> NuvioEventEmitter::subscribe(NuvioEventReceiver receiver)
{
    const auto held = std::make_shared<NuvioEventReceiver>(std::move(receiver));
    const std::lock_guard guard(lock);
    std::erase_if(receivers, [](const auto &old) { return old.expired(); });
    receivers.push_back(held);
    return held;
}

void NuvioEventEmitter::emit(const NuvioMoment &moment, const NuvioValue::Object &fields, const std::function<bool()> &isEnough)
{
    std::unique_lock guard(lock);
    const auto all = receivers;
    guard.unlock();
    for (const auto &receiver : all) {
        if (isEnough && isEnough())
            return;
        if (const auto held = receiver.lock())
            (*held)(moment, fields);
    }
}

bool NuvioEventEmitter::hasReceivers() const
{
    const std::lock_guard guard(lock);
    return !std::ranges::all_of(receivers, [](const auto &receiver) { return receiver.expired(); });
}

struct NuvioInstanceEvent::Stream {
    std::uint64_t id, source;
    std::uint64_t client; // the instance that gets the events
    std::string function;
    std::vector<std::string> fields;
    bool isSynchronous; // the simulation waits until the client has answered

    std::unique_ptr<NuvioEventBuffer> buffer{}; // null if the source has none
    std::shared_ptr<void> subscription{};       // while the stream is enabled
    // The lock is for these members, which also change on the thread that reports events.
    std::mutex lock{};
    bool counts = false;
    std::uint64_t startValue = 0, count = 0;
    bool reloads = false, endsAtOverflow = false, hasEnded = false, reportsOverflow = false, reportsOthers = false, stopsSimulation = false;
    std::string aspect{}; // the field that selects events, or ":pc"
    NuvioValue::Words ranges{}; // first, last and mask of each
    bool isInRange(std::uint64_t value) const
    {
        bool isIn = ranges.empty();
        for (std::size_t i = 0; i < ranges.size() && !isIn; i += 3) {
            const std::uint64_t mask = ranges[i + 2];
            isIn = (ranges[i] & mask) <= (value & mask) && (value & mask) <= (ranges[i + 1] & mask);
        }
        return isIn;
    }
};

NuvioInstanceEvent::NuvioInstanceEvent(NuvioInstance &instance, std::function<std::vector<NuvioEventSource>()> listSources)
    : instance(instance)
    , listSources(std::move(listSources))
{
    const std::vector<NuvioFunction::Argument> stream{{"esId", "NumberU64"}};
    const auto add = [&](const char *name, const char *description, std::vector<NuvioFunction::Argument> arguments, const char *result,
                         std::function<NuvioValue(const NuvioArguments &)> call) {
        instance.addFunction({name, description, std::move(arguments), result, std::move(call)});
    };
    add("event_getEventSources", "What clients can be told of.", {}, "EventSourceInfo[]", [this](const NuvioArguments &) {
        NuvioValue::Array all;
        for (std::uint64_t i = 0; i < sources().size(); ++i)
            if (!list[i].isHidden)
                all.push_back(describe(i));
        return all;
    });
    add("event_getEventSource", "The event source of that name.", {{"name", "String"}}, "EventSourceInfo", [this](const NuvioArguments &arguments) {
        const auto found = std::ranges::find(sources(), arguments.get<std::string>("name"), &NuvioEventSource::name);
        if (found == list.end())
            throw NuvioErrorException(E_unknown_event_source, "Unknown event source");
        return describe(found - list.begin());
    });
    add("eventStream_create",
        "Calls a function of the client at each event from now on, with the arguments esId, sInstId, time and fields. Its name begins with "
        "'ec_'; without one it goes on with that of the event source.",
        {{"evSrcId", "NumberU64"}, {"ecInstId", "NumberU64"}, {"ecFunc", "String", true}, {"fields", "String[]", true}, {"syncEc", "Boolean", true},
         {"disable", "Boolean", true}, {"counter", "Boolean", true}, {"startVal", "NumberU64", true}, {"counterMode", "EventCounterMode", true},
         {"options", "Map[String]Value", true}},
        "NumberU64", [this](const NuvioArguments &arguments) { return create(arguments); });
    add("eventStream_destroy", "Ends a stream.", stream, "Null", [this](const NuvioArguments &arguments) {
        const auto ended = find(arguments);
        const std::lock_guard guard(lock);
        if (streams.contains(ended->id))
            forget(ended->id);
        return NuvioValue();
    });
    add("eventStream_enable", "Goes on with a stream.", stream, "Null",
        [this](const NuvioArguments &arguments) { return enable(find(arguments)), NuvioValue(); });
    add("eventStream_disable", "Lets a stream rest.", stream, "Null",
        [this](const NuvioArguments &arguments) { return find(arguments)->subscription.reset(), NuvioValue(); });
    add("eventStream_getCounter", "How many events a counting stream has seen, from its start value on.", stream, "NumberU64",
        [this](const NuvioArguments &arguments) {
            const auto counter = find(arguments);
            const std::lock_guard guard(counter->lock);
            if (!counter->counts)
                throw NuvioErrorException(E_not_a_counter, "Not a counter");
            return counter->count;
        });
    add("eventStream_setTraceRanges",
        "Lets only events through whose aspect lies in one of the ranges: (start & mask) <= (aspect & mask) <= (end & mask). It is a field of the "
        "event, or ':pc'. No ranges let everything through.",
        {{"esId", "NumberU64"}, {"aspect", "String"}, {"ranges", "NumberU64[]"}}, "Null", [this](const NuvioArguments &arguments) {
            const auto limited = find(arguments);
            const auto ranges = arguments.get<NuvioValue::Words>("ranges");
            const auto aspect = arguments.get<std::string>("aspect");
            const auto isNumber = [&](const NuvioEventSource::Field &field) {
                return field.name == aspect && field.size > 0 && field.size <= 8 && (field.type == "uint" || field.type == "int" || field.type == "bool");
            };
            if (ranges.size() % 3 || (aspect != ":pc" && std::ranges::none_of(sources()[limited->source].fields, isNumber)))
                throw NuvioErrorException(E_not_supported_for_event_source, "Failed to set ranges for the given aspect");
            const std::lock_guard guard(limited->lock);
            limited->aspect = ranges.empty() ? "" : aspect;
            limited->ranges = ranges;
            return NuvioValue();
        });

    add("eventStream_flush", "Delivers what a stream has kept back.", stream, "Null", [this](const NuvioArguments &arguments) {
        const auto flushed = find(arguments);
        bufferOf(*flushed, "Failed to flush event stream").flush(arguments.request);
        return NuvioValue();
    });
    add("eventStream_setOptions", "Changes how a stream works.", {stream[0], {"options", "Map[String]Value"}}, "Null", [this](const NuvioArguments &arguments) {
        const auto changed = find(arguments);
        for (const auto &[name, value] : arguments.get<NuvioValue::Object>("options"))
            bufferOf(*changed, "Error setting options").setOption(name, value);
        return NuvioValue();
    });
    add("eventStream_action", "What breakpoints do to a stream.", {stream[0], {"action", "BreakpointAction"}}, "Null", [this](const NuvioArguments &arguments) {
        const auto concerned = find(arguments);
        const NuvioArguments action(arguments.get<NuvioValue>("action"), 0);
        bufferOf(*concerned, "Error executing action").act(action.get<std::string>("action"));
        return NuvioValue();
    });
    add("eventStream_getState", "The present values of what a stream tells of.", stream, "EventState", [this](const NuvioArguments &arguments) -> NuvioValue {
        find(arguments);
        throw NuvioErrorException(E_not_supported_for_event_source, "Failed to get the current state");
    });
}

NuvioInstanceEvent::~NuvioInstanceEvent() = default;

const std::vector<NuvioEventSource> &NuvioInstanceEvent::sources()
{
    std::call_once(listed, [this] { list = listSources(); });
    return list;
}

NuvioValue NuvioInstanceEvent::describe(std::uint64_t source)
{
    const NuvioEventSource &described = list[source];
    NuvioValue::Array fields;
    for (const NuvioEventSource::Field &field : described.fields) {
        NuvioValue::Object members{{"name", field.name}, {"type", field.type}, {"size", field.size}};
        if (!field.description.empty())
            members.push_back({"description", field.description});
        if (!field.names.empty())
            members.push_back({"enums", field.names});
        fields.push_back(std::move(members));
    }
    NuvioValue::Object result{
        {"name", described.name}, {"fields", std::move(fields)}, {"evSrcId", source}, {"description", described.description}};
    NuvioValue::Object options;
    for (const NuvioEventSource::Field &option : described.options) {
        NuvioValue::Object members{{"type", option.type}, {"description", option.description}, {"optional", true}};
        if (!option.defaultValue.isNull())
            members.push_back({"defval", option.defaultValue});
        options.push_back({option.name, std::move(members)});
    }
    if (!options.empty())
        result.push_back({"options", std::move(options)});
    return result;
}

// --- Streams

void NuvioInstanceEvent::endStreams()
{
    std::unique_lock guard(lock);
    const auto ended = std::exchange(streams, {});
    guard.unlock();
}

void NuvioInstanceEvent::forget(std::uint64_t id)
{
    streams.erase(id);
    freeIds.push_back(id);
}

NuvioErrorCode NuvioInstanceEvent::perform(const std::string &action, std::uint64_t stream)
{
    try {
        const std::shared_ptr<Stream> found = find(stream);
        if (action == "eventStream_enable")
            enable(found);
        else if (action == "eventStream_disable")
            found->subscription.reset();
        else
            bufferOf(*found, "").act(action);
        return E_ok;
    } catch (const NuvioErrorException &error) {
        return static_cast<NuvioErrorCode>(error.code);
    }
}

std::shared_ptr<NuvioInstanceEvent::Stream> NuvioInstanceEvent::find(std::uint64_t id)
{
    const std::lock_guard guard(lock);
    const auto found = streams.find(id);
    if (found == streams.end())
        throw NuvioErrorException(E_unknown_event_stream_id, "Unknown event stream id");
    return found->second;
}

std::uint64_t NuvioInstanceEvent::create(const NuvioArguments &arguments)
{
    const std::uint64_t source = arguments.get("evSrcId"), client = arguments.get("ecInstId");
    if (source >= sources().size())
        throw NuvioErrorException(E_unknown_event_source_id, "Unknown event source id");
    auto function = arguments.find<std::string>("ecFunc").value_or("");
    if (function.empty())
        function = "ec_" + list[source].name;
    if (!function.starts_with("ec_"))
        throw NuvioErrorException(E_unsupported_argument_value, "ecFunc must always start with 'ec_'");
    std::vector<std::string> fields;
    if (auto wanted = arguments.find<NuvioValue::Texts>("fields")) {
        fields = *std::move(wanted);
        for (const std::string &name : fields)
            if (std::ranges::find(list[source].fields, name, &NuvioEventSource::Field::name) == list[source].fields.end())
                throw NuvioErrorException(E_unknown_event_field, "Failed to create the event stream");
    } else {
        for (const NuvioEventSource::Field &field : list[source].fields)
            fields.push_back(field.name);
    }

    std::call_once(watched, [this] { watchClients(); });
    std::unique_lock guard(lock);
    const std::uint64_t id = freeIds.empty() ? nextStream++ : freeIds.back();
    if (!freeIds.empty())
        freeIds.pop_back();
    guard.unlock();
    const std::shared_ptr<Stream> stream(
        new Stream{id, source, client, std::move(function), std::move(fields), arguments.find<bool>("syncEc").value_or(false)});
    if (arguments.find<bool>("counter").value_or(false)) {
        const NuvioArguments mode(arguments.find<NuvioValue>("counterMode").value_or(NuvioValue()), 0);
        stream->counts = true;
        stream->startValue = stream->count = arguments.find<std::uint64_t>("startVal").value_or(0);
        stream->reloads = mode.find<bool>("overflowReload").value_or(false);
        stream->endsAtOverflow = mode.find<bool>("overflowDisableTrace").value_or(false);
        stream->reportsOverflow = mode.find<bool>("overflowTrace").value_or(false);
        stream->reportsOthers = mode.find<bool>("nonOverflowTrace").value_or(false);
        stream->stopsSimulation = mode.find<bool>("overflowStopSim").value_or(false);
    }
    if (list[source].openBuffer)
        stream->buffer = list[source].openBuffer(receiverOf(stream), [held = stream.get()](std::uint64_t pc) {
            const std::lock_guard guard(held->lock);
            return held->aspect != ":pc" || held->isInRange(pc);
        });
    guard.lock();
    streams.emplace(id, stream);
    guard.unlock();
    try {
        for (const auto &[name, value] : arguments.find<NuvioValue::Object>("options").value_or(NuvioValue::Object()))
            bufferOf(*stream, "Error setting options.").setOption(name, value);
        if (!arguments.find<bool>("disable").value_or(false))
            enable(stream);
    } catch (const NuvioErrorException &) {
        guard.lock();
        forget(id);
        throw;
    }
    return id;
}

void NuvioInstanceEvent::watchClients()
{
    constexpr std::uint64_t registry = 0;
    constexpr const char *function = "ec_NuvioInstanceEvent_NUVIO_INSTANCE_REGISTRY_CHANGED";
    instance.addEventFunction(function, "An instance has come or gone.", [this](const NuvioArguments &arguments) {
        const NuvioArguments fields(arguments.get<NuvioValue>("fields"), 0);
        if (fields.get<std::string>("EVENT") == "removed")
            clientLeft(fields.get("INST_ID"));
        return NuvioValue();
    });
    try {
        const NuvioArguments source(instance.call(registry, "event_getEventSource", {{"name", "NUVIO_INSTANCE_REGISTRY_CHANGED"}}), 0);
        instance.call(registry, "eventStream_create", {{"evSrcId", source.get("evSrcId")}, {"ecInstId", instance.getId()}, {"ecFunc", function}});
    } catch (const NuvioErrorException &error) {
        instance.log("Warning", std::string("Failed to create NUVIO_INSTANCE_REGISTRY_CHANGED event stream. GlobalInstance returned ") + errorCodeName(error.code)
                                    + ". This instance will not be able to automatically destroy event streams for instances that are unregistered.");
    }
}

void NuvioInstanceEvent::clientLeft(std::uint64_t client)
{
    std::vector<std::shared_ptr<Stream>> ended; // streams are destroyed after the lock has been released
    const std::lock_guard guard(lock);
    for (const auto &[id, stream] : streams)
        if (stream->client == client)
            ended.push_back(stream);
    for (const auto &stream : ended)
        forget(stream->id);
}

NuvioEventReceiver NuvioInstanceEvent::receiverOf(const std::shared_ptr<Stream> &stream)
{
    return [this, held = std::weak_ptr(stream)](const NuvioMoment &moment, NuvioValue::Object fields) {
        if (const auto receiving = held.lock())
            receive(*receiving, moment, std::move(fields));
    };
}

NuvioEventBuffer &NuvioInstanceEvent::bufferOf(Stream &stream, const char *failure)
{
    if (!stream.buffer)
        throw NuvioErrorException(E_not_supported_for_event_source, failure);
    return *stream.buffer;
}

void NuvioInstanceEvent::enable(const std::shared_ptr<Stream> &stream)
{
    if (stream->subscription && !stream->hasEnded)
        return;
    if (list[stream->source].wantsAnswer && !stream->isSynchronous)
        throw NuvioErrorException(E_error_enabling_event_stream, "Failed to enable event stream");
    stream->hasEnded = false;
    stream->subscription = stream->buffer ? stream->buffer->subscribe() : list[stream->source].subscribe(stream->fields, receiverOf(stream));
    if (!stream->subscription)
        throw NuvioErrorException(E_error_enabling_event_stream, "Failed to enable event stream");
}

void NuvioInstanceEvent::receive(Stream &stream, const NuvioMoment &moment, NuvioValue::Object fields)
{
    constexpr std::uint64_t simulationTime = 1; // the instance that controls the simulation
    std::unique_lock guard(stream.lock);
    if (stream.hasEnded)
        return;
    if (!stream.ranges.empty()) {
        std::optional<std::uint64_t> aspect;
        if (stream.aspect == ":pc" && moment.pc != moment.unknown)
            aspect = moment.pc;
        else if (const auto field = std::ranges::find(fields, stream.aspect, &NuvioValue::Member::name); field != fields.end())
            aspect = static_cast<std::uint64_t>(field->value.as<std::int64_t>());
        if (aspect && !stream.isInRange(*aspect))
            return;
    }
    if (stream.counts) {
        const bool overflows = ++stream.count == 0;
        // The stream can't be unsubscribed while its event is being reported, so it only ignores later ones.
        stream.hasEnded = overflows && stream.endsAtOverflow;
        if (overflows && stream.reloads)
            stream.count = stream.startValue;
        if (overflows && stream.stopsSimulation)
            instance.notify(simulationTime, "simulationTime_stop", {});
        if (!(overflows ? stream.reportsOverflow : stream.reportsOthers))
            return;
    }
    guard.unlock();

    NuvioValue::Object arguments{
        {"time", moment.time}, {"fields", std::move(fields)}, {"esId", stream.id}, {"sInstId", instance.getId()}};
    if (!stream.isSynchronous) {
        instance.notify(stream.client, stream.function, std::move(arguments));
        return;
    }
    arguments.insert(arguments.begin(), {"syncEc", true});
    try {
        instance.call(stream.client, stream.function, std::move(arguments));
    } catch (const NuvioErrorException &) {
        // The simulation goes on even if the client refuses the event, or has gone.
    }
}

}
