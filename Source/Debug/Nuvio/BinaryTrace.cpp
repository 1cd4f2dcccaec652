/*
 * Turns the core's trace events into a stream of bytes and hands it to a client in blocks.
 * subscribe() attaches listeners that append packets to one buffer; after each packet
 * finishPacket() counts its bytes, adds a synchronization when one is due, ends the trace behind a
 * trigger and has send() empty a full buffer. Short instruction packets build on the address and
 * state of the last instruction, and needsFullPacket rules them out where a reader can't know
 * these. Subscribing, options, actions and flushes go through target.inSimulation(), as they share
 * this state with the listeners.
 */
#include "Debug/Nuvio/BinaryTrace.h"

#include "Core/Component/Core.h"
#include "Core/State/CoreState.h"
#include "Debug/CoreOski.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <cstdlib>
#include <cstring>

// Records executed instructions and exceptions in packets of a few bytes, which clients of the message interface get many at a time.

using namespace nuvio::r0master;
using zorvane::OskiStatusOk;

namespace {

// The first instruction after a synchronization has its full address and state. The others mostly take one byte, with the distance from the
// last one (NextInstruction).
enum Packet : std::uint8_t { Synchronization = 0, Instruction32 = 1, Instruction64 = 2, NextInstruction = 3, Exception = 4, TriggerPoint = 5 };

constexpr std::uint8_t a64 = 4; // number of the instruction set in the trace source INST

// Log2 of the size of the instruction set's shortest instructions
unsigned granuleLog2(std::uint8_t set)
{
    // Indexed by the number of the set: 4 gives 2, so its addresses are counted in steps of four
    // bytes. Sets beyond the table are counted in single bytes.
    constexpr std::uint8_t shifts[] = {2, 1, 0, 1, 2};
    return set < std::size(shifts) ? shifts[set] : 0;
}

// Accepts numbers in texts, too, and rounds fractions.
std::uint64_t toNumber(const NuvioValue &value)
{
    try {
        const auto whole = value.as<std::uint64_t>();
        // Where the conversion cuts 2.5 to 2, the half left over adds one and gives 3.
        return whole + (value.as<double>() - static_cast<double>(whole) >= 0.5);
    } catch (const NuvioErrorException &) {
    }
    try {
        const auto text = value.as<std::string>();
        char *end = nullptr;
        const std::uint64_t whole = std::strtoull(text.c_str(), &end, 0);
        // Base 0 reads 0x10 as 16. If the digits stop at a point or an exponent, as in 1e3, the
        // text is read again as a floating-point number, here 1000, and rounded as above. *end is
        // tested first because strchr also finds the terminating zero.
        return *end && std::strchr(".eEpP", *end) ? toNumber(std::strtod(text.c_str(), nullptr)) : whole;
    } catch (const NuvioErrorException &) {
        return 0;
    }
}

bool toBool(const NuvioValue &value)
{
    std::string text;
    try {
        text = value.as<std::string>();
    } catch (const NuvioErrorException &) {
        return toNumber(value) != 0;
    }
    // Spaces and case don't matter. A text outside the list counts by its number: 1 is true, while
    // 0 and words such as no are false, since strtod makes 0 of them.
    std::erase_if(text, [](unsigned char character) { return std::isspace(character); });
    std::ranges::transform(text, text.begin(), [](unsigned char character) { return std::tolower(character); });
    constexpr const char *yes[] = {"true", "t", "yes", "y", "enable", "enabled"};
    return std::ranges::find(yes, text) != std::end(yes) || std::strtod(text.c_str(), nullptr) != 0;
}

}

// The defaults of bufferSize and syncSize repeat the initial values of the members, 1048576 being
// 1 << 20, so both places have to change together. The factory keeps references to the core and
// the target, which must outlive the event source.
NuvioEventSource BinaryTrace::describe(Core &core, CoreOski &target)
{
    return {
        "TRACE_DATA_FMT_V1_1",
        "Buffered trace data stream using the FMTv1.1 format. Trace data is buffered and emitted whenever the internal buffer gets full or when "
        "eventStream_flush() is called.",
        {{"DATA", "uint[]", "The packets, eight bytes to a word, the first one lowest."},
         {"SIZE", "uint", "How many bytes DATA has.", 8},
         {"FLUSH_REQUEST_ID", "uint", "Of the eventStream_flush() that this ends.", 8},
         {"TRIGGER_RUN_LENGTH", "uint", "True in the last event after a trigger that ends the trace; it comes as TRIGGER_RUN_LENGTH_DONE.", 1},
         {"TRIGGER_POSITION", "uint", "Where the first trigger packet lies in the stream; in the first event behind it.", 8}},
        {},
        [&core, &target](NuvioEventReceiver receiver, std::function<bool(std::uint64_t)> isWanted) {
            return std::make_unique<BinaryTrace>(core, target, std::move(receiver), std::move(isWanted));
        },
        {{"bufferSize", "uint", "The bytes of an event.", 0, {}, 1048576},
         {"selfContained", "bool", "Events hold whole packets, and begin with one that needs none before it."},
         {"stopAfterTraceTrigger", "bool", "The first trigger ends the trace, after triggerRunLength bytes."},
         {"syncSize", "uint", "About how many bytes lie between synchronisation packets; 0: no more than the first.", 0, {}, 16384},
         {"traceCaptureEnabled", "bool", "Whether anything is recorded now.", 0, {}, 1},
         {"triggerRunLength", "uint", "The bytes that are recorded behind the trigger."}},
    };
}

BinaryTrace::BinaryTrace(Core &core, CoreOski &target, NuvioEventReceiver receiver, std::function<bool(std::uint64_t)> isWanted)
    : core(core)
    , target(target)
    , receiver(std::move(receiver))
    , isWanted(std::move(isWanted))
{
}

std::shared_ptr<void> BinaryTrace::subscribe()
{
    target.inSimulation([this] {
        kq::ComponentTrace &registry = core.getTraceRegistry();
        hasSecurity = registry.FindTraceSource("INST")->FindField("NS");
        // The order of the names gives the indices for event.number(): PC is 0, ISET 1, MODE 2 and
        // NS 3. Without an NS field, addInstruction() doesn't ask for index 3.
        listeners.push_back(std::make_unique<kq::TraceListener>(
            *registry.FindTraceSource("INST"), [this](const kq::TraceEvent &event) { addInstruction(event); }, std::initializer_list<const char *>{"PC", "ISET", "MODE", "NS"}));
        listeners.push_back(std::make_unique<kq::TraceListener>(
            *registry.FindTraceSource("EXCEPTION"), [this](const kq::TraceEvent &event) { addException(event); },
            std::initializer_list<const char *>{"PC", "TARGET_ISET", "VECTOR"}));
        needsSync = true;
        return OskiStatusOk;
    });
    // This pointer doesn't own the trace, which must outlive it. Its deleter only detaches the
    // listeners and turns recording off.
    return {this, [](BinaryTrace *trace) {
                trace->target.inSimulation([trace] {
                    trace->listeners.clear();
                    trace->isCapturing = false;
                    return OskiStatusOk;
                });
            }};
}

// --- Packets

template <class T>
void BinaryTrace::append(T value, std::size_t size)
{
    // Takes the first bytes as they lie in memory, so on a little-endian host a size of 4 keeps
    // the low half of a 64-bit address. The size must not exceed sizeof(T).
    std::array<std::uint8_t, sizeof(T)> bytes;
    std::memcpy(bytes.data(), &value, sizeof value);
    buffer.insert(buffer.end(), bytes.begin(), bytes.begin() + static_cast<std::ptrdiff_t>(size));
}

// Writes eight zero bytes and 0x80. The counter is cleared before finishPacket() adds these 9
// bytes, because that function calls this one again once syncSize is reached.
void BinaryTrace::addSynchronization()
{
    constexpr std::uint8_t end = 0x80;
    needsSync = false;
    needsFullPacket = true;
    bytesSinceSync = 0;
    append(std::uint64_t{Synchronization}, 8);
    append(end, 1);
    finishPacket(9);
}

// Unwanted instructions leave lastAddress alone, so a distance runs from one recorded instruction
// to the next. A synchronization has to come before the kind of packet is chosen, as it demands a
// full one.
void BinaryTrace::addInstruction(const kq::TraceEvent &event)
{
    const std::uint64_t pc = event.number(0);
    if (!isCapturing || !isWanted(pc))
        return;
    if (needsSync)
        addSynchronization();
    const auto set = static_cast<std::uint8_t>(event.number(1)), mode = static_cast<std::uint8_t>(event.number(2));
    const std::uint8_t security = !hasSecurity || event.number(3) != 0;
    const std::uint64_t address = pc >> granuleLog2(set);
    const auto distance = static_cast<std::int64_t>(address - std::exchange(lastAddress, address));
    // The distance must fit the five bits above the packet number. In set 4, going from 0x1000 to
    // 0x1004 is a distance of 1 and gives 0x0B; -1 gives 0xFB. A new instruction set needs the
    // full packet, since its addresses may be counted in other steps.
    if (!needsFullPacket && set == lastSet && mode == lastMode && security == lastSecurity && distance >= -16 && distance <= 15) {
        append(static_cast<std::uint8_t>(distance << 3 | NextInstruction), 1);
        return finishPacket(1);
    }
    // Cleared before finishPacket(), which may set it again for the next instruction.
    needsFullPacket = false;
    lastSet = set;
    lastMode = mode;
    lastSecurity = security;
    // With one byte for the kind and three for the state, the packet has 8 or 12 bytes.
    const std::size_t addressBytes = set == a64 ? 8 : 4;
    append(std::uint8_t{set == a64 ? Instruction64 : Instruction32}, 1);
    append(pc, addressBytes);
    for (const std::uint8_t byte : {set, mode, security})
        append(byte, 1);
    finishPacket(addressBytes + 4);
}

// The PC only serves the filter. lastAddress stays as it is, so the next distance still starts
// from the last instruction and not from the exception.
void BinaryTrace::addException(const kq::TraceEvent &event)
{
    if (!isCapturing || !isWanted(event.number(0)))
        return;
    if (needsSync)
        addSynchronization();
    append(std::uint8_t{Exception}, 1);
    append(static_cast<std::uint8_t>(event.number(1)), 1);
    append(static_cast<std::uint16_t>(event.number(2)), 2);
    finishPacket(4);
}

void BinaryTrace::addTrigger()
{
    if (!isCapturing || !isWanted(core.getState().getCurrentPC()))
        return;
    // Only the first trigger starts the count. Later ones get their packet, but don't prolong the
    // run.
    if (stopsAfterTrigger && !std::exchange(isRunning, true))
        runLength = 0;
    if (trigger == Trigger::None) {
        trigger = Trigger::Recorded;
        // So far this counted the bytes sent. The bytes still waiting make it a position in the
        // stream: 1000 sent and 24 in the buffer give 1024.
        triggerPosition += buffer.size();
    }
    if (needsSync)
        addSynchronization();
    append(std::uint8_t{TriggerPoint}, 1);
    finishPacket(1);
}

void BinaryTrace::finishPacket(std::size_t size)
{
    bytesSinceSync += size;
    // Comes back to finishPacket() for the synchronization itself, and stops there because 9 bytes
    // are fewer than the smallest syncSize of 10.
    if (syncSize && bytesSinceSync >= syncSize)
        addSynchronization();
    if (isRunning) {
        runLength += size;
        if (runLength >= triggerRunLength) {
            isDone = true;
            isCapturing = false;
        }
    }
    // The end of the run sends a buffer that isn't full, too.
    if (buffer.size() < bufferSize && !isDone)
        return;
    do
        send({});
    while (buffer.size() >= bufferSize);
    // A block that has to stand alone can't begin with a distance from an instruction in the block
    // before.
    needsFullPacket |= isSelfContained;
}

// --- What the client gets and asks for

void BinaryTrace::send(std::optional<std::uint64_t> request)
{
    const std::size_t size = isSelfContained ? buffer.size() : std::min<std::size_t>(buffer.size(), bufferSize);
    // Rounded up to whole words: 13 bytes take two, and SIZE tells how many of them count.
    Value::Words data((size + 7) / 8);
    std::copy_n(buffer.data(), size, reinterpret_cast<std::uint8_t *>(data.data()));
    buffer.erase(buffer.begin(), buffer.begin() + static_cast<std::ptrdiff_t>(size));
    Value::Object fields{{"DATA", std::move(data)}, {"SIZE", size}};
    // A flush may take several events. Only the one that empties the buffer carries the request's
    // number.
    if (request && buffer.empty())
        fields.push_back({"FLUSH_REQUEST_ID", *request});
    if (isDone && buffer.empty())
        fields.push_back({"TRIGGER_RUN_LENGTH_DONE", true});
    if (trigger == Trigger::Recorded) {
        trigger = Trigger::Reported;
        fields.push_back({"TRIGGER_POSITION", triggerPosition});
    } else {
        triggerPosition += size;
    }
    receiver({core.getScheduler().getHostTime(), NuvioMoment::unknown}, std::move(fields));
}

void BinaryTrace::flush(std::uint64_t request)
{
    target.inSimulation([&] {
        // Runs at least once, so the client gets its number back even if nothing is waiting.
        do
            send(request);
        while (!buffer.empty());
        return OskiStatusOk;
    });
}

void BinaryTrace::setOption(const std::string &name, const Value &value)
{
    constexpr std::uint64_t smallestSync = 10; // more than the synchronisation packet's own size
    const std::uint64_t number = toNumber(value);
    // With 0, the loop in finishPacket() would never end, as even an empty buffer has reached that
    // size.
    if (name == "bufferSize" && number == 0)
        throw NuvioErrorException(E_unsupported_option_value, "bufferSize must be >= 1");
    // An unknown name is only noted during the work; the exception is thrown after inSimulation()
    // has returned.
    bool isKnown = true;
    target.inSimulation([&] {
        if (name == "bufferSize") {
            bufferSize = number;
            if (buffer.size() > bufferSize)
                send({});
        } else if (name == "syncSize") {
            // 5 becomes 10, while 0 stays 0 and turns the regular synchronizations off.
            syncSize = number ? std::max(number, smallestSync) : 0;
        } else if (name == "triggerRunLength") {
            triggerRunLength = number;
        } else if (name == "selfContained") {
            isSelfContained = toBool(value);
        } else if (name == "traceCaptureEnabled") {
            isCapturing = toBool(value);
        } else if (name == "stopAfterTraceTrigger") {
            // Either value forgets the trigger so far. Until then, eventStream_tracePointStart has
            // no effect on a trace that has ended behind its trigger.
            stopsAfterTrigger = toBool(value);
            isRunning = isDone = false;
            trigger = Trigger::None;
            runLength = triggerPosition = 0;
        } else {
            isKnown = false;
        }
        return OskiStatusOk;
    });
    if (!isKnown)
        throw NuvioErrorException(E_unsupported_option_name, "Unknown option");
}

void BinaryTrace::act(const std::string &action)
{
    bool isKnown = true;
    target.inSimulation([&] {
        if (action == "eventStream_insertTrigger")
            addTrigger();
        else if (action == "eventStream_tracePointStart")
            isCapturing |= !isDone;
        else if (action == "eventStream_tracePointStop")
            isCapturing = false;
        else
            isKnown = false;
        return OskiStatusOk;
    });
    if (!isKnown)
        throw NuvioErrorException(E_not_supported_for_event_source, "Error executing action");
}
