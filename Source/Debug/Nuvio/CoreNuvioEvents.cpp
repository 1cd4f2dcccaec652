#include "Core/Component/Core.h"
#include "Core/State/CoreState.h"
#include "Debug/CoreOski.h"
#include "Debug/Nuvio/BinaryTrace.h"
#include "Debug/Nuvio/CoreNuvio.h"
#include "Features/CoreFeatures.h"
#include "Memory/CoreMemory.h"
#include "Memory/MemorySpace.h"

#include <algorithm>
#include <bit>
#include <cstring>

using namespace nuvio::r0master;
using namespace zorvane;
using Vrex::v1::EventClass;
using Vrex::v1::EventFieldType;
using Vrex::v1::FieldKind;

namespace {

constexpr const char *typeOf(FieldKind kind)
{
    constexpr const char *names[] = {"uint", "int", "bool", "uint", "float", "string"};
    return names[static_cast<std::uint32_t>(kind)];
}

NuvioEventSource::Field describe(const EventFieldType &field)
{
    NuvioEventSource::Field result{field.GetName(), typeOf(field.GetKind()), field.GetDescription(), field.GetSize()};
    for (std::uint32_t i = 0; i < field.GetNumEnumValues(); ++i)
        result.names.push_back(NuvioValue::Object{{"value", field.GetEnumValue(i).value}, {"symbol", field.GetEnumValue(i).name}});
    return result;
}

// Appends a field of a trace record. If it is longer than a word, it becomes a list of words.
void append(NuvioValue::Object &fields, const EventFieldType &field, const std::uint8_t *data)
{
    std::uint16_t size = field.GetSize();
    if (size == 0)
        std::memcpy(&size, data - sizeof size, sizeof size);
    const auto add = [&](NuvioValue value) { fields.push_back({field.GetName(), std::move(value)}); };
    if (field.GetKind() == FieldKind::Text) {
        add(std::string(reinterpret_cast<const char *>(data), strnlen(reinterpret_cast<const char *>(data), size)));
        return;
    }
    NuvioValue::Words words((size + 7) / 8);
    std::memcpy(words.data(), data, size);
    const std::uint64_t number = words.empty() ? 0 : words[0];
    if (field.GetSize() == 0 || size > 8) {
        if (field.GetSize() == 0)
            fields.push_back({std::string(field.GetName()) + "__size", size});
        add(std::move(words));
    } else if (field.GetKind() == FieldKind::Signed) {
        const unsigned unused = 64 - 8 * size;
        add(static_cast<std::int64_t>(number << unused) >> unused);
    } else if (field.GetKind() == FieldKind::Boolean)
        add(number != 0);
    else if (field.GetKind() == FieldKind::FloatingPoint && size >= 4)
        add(size == 4 ? double{std::bit_cast<float>(static_cast<std::uint32_t>(number))} : std::bit_cast<double>(number));
    else
        add(number);
}

// While it lives, it passes the records of a trace source on to a receiver.
class TraceSubscription {
public:
    TraceSubscription(CoreOski &target, EventClass &eventClass, std::function<void(NuvioValue::Object)> receive)
        : target(target)
        , eventClass(eventClass)
        , receive(std::move(receive))
    {
        target.inSimulation([this] { return this->eventClass.RegisterCallback(received, this), OskiStatusOk; });
    }
    TraceSubscription(const TraceSubscription &) = delete;
    TraceSubscription &operator=(const TraceSubscription &) = delete;
    ~TraceSubscription()
    {
        target.inSimulation([this] { return eventClass.UnregisterCallback(received, this), OskiStatusOk; });
    }

private:
    static void received(void *user, const EventClass *eventClass, const void *record)
    {
        NuvioValue::Object fields;
        for (std::uint32_t i = 0; const EventFieldType *field = eventClass->GetField(i); ++i)
            append(fields, *field, static_cast<const std::uint8_t *>(record) + eventClass->GetFieldOffset(i));
        static_cast<TraceSubscription *>(user)->receive(std::move(fields));
    }

    CoreOski &target;
    EventClass &eventClass;
    const std::function<void(NuvioValue::Object)> receive;
};

}

std::vector<CoreNuvio::EventSource> CoreNuvio::listEventSources()
{
    std::vector<EventSource> result{stateChanges(), consoleOutput(), consoleInput(), endOfInput(), semihostingCalls(), semihostingExtension(), {
        "NUVIO_BREAKPOINT_HIT",
        "This event is generated whenever a breakpoint is hit.",
        {{"BPT_ID", "uint", "Breakpoint id of the breakpoint which was hit.", 8},
         {"PC", "uint", "PC value when the breakpoint was hit.", 8},
         {"PC_SPACE_ID", "uint", "Memory space id of the PC value when the breakpoint was hit.", 8},
         {"ACCESS_ADDR", "uint", "Address of the access which hit a data breakpoint.", 8},
         {"ACCESS_SIZE", "uint", "Size in bytes of the access which hit a data breakpoint.", 8},
         {"ACCESS_RW", "string", "Either \"r\" or \"w\": rwMode of the access which hit a data or register breakpoint."},
         {"ACCESS_DATA", "uint[]", "The data of the access which hit a data or register breakpoint."},
         {"DONTSTOP", "bool", "If true: The simulation time did not stop because of this breakpoint hit.", 1}},
        [this](const std::vector<std::string> &, NuvioEventReceiver receiver) { return breakpointHit.subscribe(std::move(receiver)); },
    }};
    result.push_back(BinaryTrace::describe(core, target));
    if (core.getState().features.profile != CoreFeatures::MProfile)
        for (const bool isOfAArch32 : {false, true})
            for (const bool isWrite : {false, true})
                result.push_back(registerAccesses(isOfAArch32, isWrite));
    kq::ComponentTrace &trace = core.getTraceRegistry();
    const auto add = [&](Vrex::v1::TraceSource &source, bool isHidden) {
        EventSource described{.name = source.GetName(), .description = source.GetDescription(), .fields = {}, .subscribe = {}, .isHidden = isHidden};
        for (std::uint32_t field = 0; field < source.GetNumFields(); ++field)
            described.fields.push_back(describe(*source.GetField(field)));
        described.subscribe = [this, &source](const std::vector<std::string> &fields, NuvioEventReceiver receiver) -> std::shared_ptr<void> {
            std::uint32_t mask = 0;
            for (const std::string &name : fields)
                mask |= 1u << source.FindField(name.c_str())->GetIndex();
            return std::make_shared<TraceSubscription>(target, *source.CreateEventClass(mask),
                                                       [this, receiver = std::move(receiver)](Value::Object values) { receiver(now(), std::move(values)); });
        };
        result.push_back(std::move(described));
    };
    for (std::uint32_t i = 0; i < trace.GetNumTraceSources(); ++i)
        add(*trace.GetTraceSource(i), false);
    for (std::uint32_t i = 0; i < trace.getNumHiddenTraceSources(); ++i)
        add(*trace.getHiddenTraceSource(i), true);
    return result;
}

CoreNuvio::EventSource CoreNuvio::registerAccesses(bool isOfAArch32, bool isWrite)
{
    EventSource source{std::string(isOfAArch32 ? "SYSREG32_" : "SYSREG64_") + (isWrite ? "WRITE" : "READ"),
                       isWrite ? "A system register is written." : "A system register is read.",
                       {{"REGISTER", "uint", "The Nuvio rscId of the register accessed.", 8},
                        {"DEBUG", "bool", isWrite ? "True if the update originated from a debug access." : "True if the read originated from a debug access.", 1}},
                       {}};
    if (isWrite)
        source.fields.insert(source.fields.end(), {{"OLD_VALUE", "uint", "The value that would have been read before the access was made.", 8},
                                                   {"NEW_VALUE", "uint", "The value that would be read after the access was made.", 8}});
    else
        source.fields.push_back({"VALUE", "uint", "The value that was read.", 8});
    std::call_once(described, [this] { readDescription(); });
    inSimulation([&] {
        describeRegisters();
        for (const auto &[number, belongsToAArch32] : target.getRegisterWatch().getRegisters())
            if (belongsToAArch32 == isOfAArch32)
                source.fields[0].names.push_back(Value::Object{{"value", number}, {"symbol", *resource(number).description.find("name")}});
        return Value();
    });
    source.subscribe = [this, isOfAArch32, isWrite](const std::vector<std::string> &, NuvioEventReceiver receiver) -> std::shared_ptr<void> {
        std::shared_ptr<void> subscription;
        target.inSimulation([&] {
            subscription = target.getRegisterWatch().subscribe([=, this](const RegisterWatch::Access &access) {
                if (access.isOfAArch32 != isOfAArch32 || access.isWrite != isWrite)
                    return;
                Value::Object fields{{"REGISTER", access.numbers.front()}, {"DEBUG", access.isByDebugger}};
                if (isWrite)
                    fields.insert(fields.end(), {{"OLD_VALUE", access.before}, {"NEW_VALUE", access.value}});
                else
                    fields.push_back({"VALUE", access.value});
                receiver(now(), std::move(fields));
            });
            return OskiStatusOk;
        });
        void *const object = subscription.get();
        return {object, [this, held = std::move(subscription)](void *) mutable { target.inSimulation([&] { return held.reset(), OskiStatusOk; }); }};
    };
    return source;
}

CoreNuvio::Moment CoreNuvio::now() const
{
    const CoreScheduler &scheduler = core.getScheduler();
    return {scheduler.getHostTime() + scheduler.getTimeAhead(), core.getState().getCurrentPC()};
}

// --- Breakpoints

void CoreNuvio::addBreakpointFunctions()
{
    const NuvioFunction::Argument id{"bptId", "NumberU64"};
    add("breakpoint_set",
        "Stops the simulation before an instruction is executed ('code'), or behind an access to memory ('data'), anywhere in a range of 'size' "
        "bytes; or when an exception is taken, by the register that stands for it ('register').",
        {{"type", "String"}, {"address", "NumberU64", true}, {"size", "NumberU64", true}, {"spaceId", "NumberU64", true}, {"rscId", "NumberU64", true},
         {"rwMode", "String", true}, {"dontStop", "Boolean", true}, {"noCallback", "Boolean", true}, {"action", "BreakpointAction", true},
         {"conditions", "Map[String]Value", true}},
        "NumberU64", &CoreNuvio::setBreakpoint);
    add("breakpoint_delete", "Ends a breakpoint.", {id}, "Null", &CoreNuvio::deleteBreakpoint);
    add("breakpoint_getAdditionalConditions", "What else can decide whether a breakpoint is hit.", {{"type", "String", true}}, "BreakpointConditionInfo[]",
        &CoreNuvio::getConditions);
    add("breakpoint_getList", "All breakpoints, or that one.", {{"bptId", "NumberU64", true}}, "BreakpointInfo[]", &CoreNuvio::getBreakpoints);
}

CoreNuvio::Value CoreNuvio::setBreakpoint(const Arguments &arguments)
{
    const auto type = arguments.get<std::string>("type");
    const bool isCode = type == "code", isData = type == "data";
    Breakpoint breakpoint{type, {{"instId", arguments.caller}, {"type", type}}, arguments.find<bool>("dontStop").value_or(false),
                          arguments.find<bool>("noCallback").value_or(false)};
    OskiBptRequest_t request;
    request.continueExecution = breakpoint.goesOn;
    if (isCode || isData) {
        const std::uint64_t address = arguments.get("address"), size = arguments.find<std::uint64_t>("size").value_or(0);
        request.address = {0, spaceOf(arguments), address};
        request.size = size;
        request.type = isData ? OskiBptMemory : size ? OskiBptProgramRange : OskiBptProgram;
        breakpoint.description.insert(breakpoint.description.end(), {{"address", address}, {"spaceId", request.address.space}, {"size", size}});
    } else if (type == "register") {
        request.type = OskiBptRegister;
        request.registerNumber = static_cast<std::uint32_t>(std::min<std::uint64_t>(arguments.get("rscId"), oskiNone));
        breakpoint.watchesRegister = target.getRegisterWatch().getRegisters().contains(request.registerNumber);
    } else
        throw NuvioErrorException(E_unsupported_breakpoint_type, "Breakpoint type must be one of: code, data or register");
    if (!isCode) {
        auto mode = arguments.find<std::string>("rwMode").value_or("");
        request.trigger = (mode != "w" ? OskiTriggerRead : 0) | (mode != "r" ? OskiTriggerWrite : 0);
        if (mode != "r" && mode != "w" && mode != "rw" && !mode.empty())
            throw NuvioErrorException(E_invalid_rwMode, "The rwMode must be one of: r, w, rw or \"\"");
        if (mode.empty() && !isData)
            mode = "rw";
        if (!mode.empty())
            breakpoint.description.push_back({"rwMode", mode});
        if (!isData)
            breakpoint.description.push_back({"rscId", request.registerNumber});
    }
    if (breakpoint.goesOn)
        breakpoint.description.push_back({"dontStop", true});
    if (breakpoint.isSilent)
        breakpoint.description.push_back({"noCallback", true});
    if (const auto action = arguments.find<Value>("action")) {
        const Arguments members(*action, 0);
        breakpoint.action = members.get<std::string>("action");
        breakpoint.stream = members.find<std::uint64_t>("esId").value_or(~std::uint64_t{0});
        if (!breakpoint.action.starts_with("eventStream_"))
            throw NuvioErrorException(E_unsupported_argument_combination, "The action must be eventStream_*");
    }
    const auto conditions = arguments.find<Value::Object>("conditions").value_or(Value::Object());
    if (!conditions.empty())
        throw NuvioErrorException(E_invalid_breakpoint_condition, "Invalid breakpoint condition", Value::Object{{"name", conditions.front().name}});
    return inSimulation([&] {
        std::uint32_t id = 0;
        if (target.OskiBptSet(&request, &id) != OskiStatusOk || breakpoints.contains(id))
            throw NuvioErrorException(E_error_setting_breakpoint, "Fail to set the breakpoint");
        breakpoint.description.insert(breakpoint.description.begin(), {"bptId", id});
        breakpoints.emplace(id, std::move(breakpoint));
        return id;
    });
}

CoreNuvio::Value CoreNuvio::deleteBreakpoint(const Arguments &arguments)
{
    return inSimulation([this, id = arguments.get("bptId")] {
        requireBreakpoint(id);
        forgetBreakpoint(static_cast<std::uint32_t>(id));
        return Value();
    });
}

void CoreNuvio::requireBreakpoint(std::uint64_t id) const
{
    if (id > oskiNone || !breakpoints.contains(static_cast<std::uint32_t>(id)))
        throw NuvioErrorException(E_unknown_breakpoint_id, "Unknown breakpoint id");
}

void CoreNuvio::forgetBreakpoint(std::uint32_t id)
{
    // Breakpoints on exceptions can't be deleted, only disabled.
    if (target.OskiBptConfigure(id, false) != OskiStatusOk)
        target.OskiBptClear(id);
    breakpoints.erase(id);
}

CoreNuvio::Value CoreNuvio::getBreakpoints(const Arguments &arguments)
{
    return inSimulation([this, id = arguments.find<std::uint64_t>("bptId")] {
        if (id)
            requireBreakpoint(*id);
        Value::Array result;
        for (const auto &[number, breakpoint] : breakpoints) {
            if (!id || *id == number)
                result.push_back(breakpoint.description);
        }
        return result;
    });
}

CoreNuvio::Value CoreNuvio::getConditions(const Arguments &arguments)
{
    const auto type = arguments.find<std::string>("type").value_or("");
    if (!type.empty() && type != "code" && type != "data" && type != "register")
        throw NuvioErrorException(E_unsupported_breakpoint_type, "Cannot get conditions for unrecognised breakpoint type.");
    return Value::Array();
}

void CoreNuvio::modeChange(std::uint32_t mode, std::uint32_t id)
{
    if (mode != OskiBpt)
        return;
    const auto found = breakpoints.find(id);
    if (found == breakpoints.end())
        return;
    const Breakpoint breakpoint = found->second;
    if (const NuvioErrorCode failure = breakpoint.action.empty() ? E_ok : events.perform(breakpoint.action, breakpoint.stream)) {
        instance.log("Warning", "breakpoint action '" + breakpoint.action + "' failed (" + errorCodeName(failure) + "), deleting breakpoint");
        forgetBreakpoint(id);
    }
    if (breakpoint.isSilent)
        return;
    const Moment moment = now();
    Value::Object fields{{"PC", moment.pc}, {"BPT_ID", id}, {"PC_SPACE_ID", target.currentMemorySpace()}};
    if (breakpoint.goesOn)
        fields.push_back({"DONTSTOP", true});
    if (breakpoint.type == "data") {
        const DebuggerImpl::WatchedAccess &access = core.getDebugger().lastWatchedAccess();
        fields.insert(fields.end(), {{"ACCESS_ADDR", access.address}, {"ACCESS_SIZE", access.size},
                                     {"ACCESS_RW", access.accesses & DebuggerImpl::Write ? "w" : "r"}, {"ACCESS_DATA", access.data}});
    } else if (breakpoint.watchesRegister) {
        const RegisterWatch::Access &access = target.lastRegisterAccess();
        fields.insert(fields.end(), {{"ACCESS_RW", access.isWrite ? "w" : "r"}, {"ACCESS_DATA", Value::Words{access.value}}});
    }
    breakpointHit.emit(moment, fields);
}
