#pragma once

#include "Debug/Nuvio/NuvioInstance.h"

#include <memory>

namespace nuvio::r0master {

// Where an event happened: the simulation's time, and the address of the instruction.
struct NuvioMoment {
    static constexpr std::uint64_t unknown = ~std::uint64_t{0};

    std::uint64_t time = unknown, pc = unknown;
};

using NuvioEventReceiver = std::function<void(const NuvioMoment &, NuvioValue::Object fields)>;

// Collects what happens for one stream, and delivers much of it at once.
class NuvioEventBuffer {
public:
    virtual ~NuvioEventBuffer() = default;
    // Until the result is destroyed.
    virtual std::shared_ptr<void> subscribe() = 0;
    // For a client's request, whose number the last event has.
    virtual void flush(std::uint64_t request) = 0;
    // These throw what the client gets as an error.
    virtual void setOption(const std::string &name, const NuvioValue &value) = 0;
    virtual void act(const std::string &action) = 0;
};

// What clients can be told of.
struct NuvioEventSource {
    struct Field {
        std::string name, type, description;
        std::uint64_t size = 0; // in bytes; 0 when it isn't fixed
        NuvioValue::Array names{}; // of values
        NuvioValue defaultValue{}; // of an option; null for none
    };

    std::string name, description;
    std::vector<Field> fields;
    // From now on the receiver gets every event, with these fields at least, until the result is destroyed.
    std::function<std::shared_ptr<void>(const std::vector<std::string> &fields, NuvioEventReceiver)> subscribe;
    // In its place: each stream has a buffer, which only takes what happens at some addresses, and has options.
    std::function<std::unique_ptr<NuvioEventBuffer>(NuvioEventReceiver, std::function<bool(std::uint64_t pc)> isWanted)> openBuffer{};
    std::vector<Field> options{};
    bool isHidden = false;    // found by name, but not listed
    bool wantsAnswer = false; // only streams that wait for their client can have it
};

// The receivers of events that their owner reports itself.
class NuvioEventEmitter {
public:
    std::shared_ptr<void> subscribe(NuvioEventReceiver receiver);
    // One receiver after the other, until somebody says that it is enough.
    void emit(const NuvioMoment &moment, const NuvioValue::Object &fields, const std::function<bool()> &isEnough = {});
    bool hasReceivers() const;

private:
    mutable std::mutex lock;
    std::vector<std::weak_ptr<NuvioEventReceiver>> receivers;
};

// The event functions of an instance. A client creates a stream on an event source; each event then calls a function of the
// client. Streams can count events, and select them by ranges of the PC or of a field.
class NuvioInstanceEvent {
public:
    // The sources are asked for when a client first wants to know.
    NuvioInstanceEvent(NuvioInstance &instance, std::function<std::vector<NuvioEventSource>()> listSources);
    ~NuvioInstanceEvent();

    void endStreams();
    // What a breakpoint does to a stream when it is hit: "eventStream_enable" or "eventStream_disable".
    NuvioErrorCode perform(const std::string &action, std::uint64_t stream);

private:
    struct Stream;

    const std::vector<NuvioEventSource> &sources();
    NuvioValue describe(std::uint64_t source);
    std::uint64_t create(const NuvioArguments &arguments);
    std::shared_ptr<Stream> find(const NuvioArguments &arguments) { return find(arguments.get("esId")); }
    std::shared_ptr<Stream> find(std::uint64_t id);
    NuvioEventReceiver receiverOf(const std::shared_ptr<Stream> &stream);
    static NuvioEventBuffer &bufferOf(Stream &stream, const char *failure);
    void enable(const std::shared_ptr<Stream> &stream);
    void receive(Stream &stream, const NuvioMoment &moment, NuvioValue::Object fields);
    // Streams end with the clients that they are for.
    void watchClients();
    void clientLeft(std::uint64_t client);

    NuvioInstance &instance;
    const std::function<std::vector<NuvioEventSource>()> listSources;
    std::once_flag listed, watched;
    std::vector<NuvioEventSource> list;

    std::mutex lock;
    std::map<std::uint64_t, std::shared_ptr<Stream>> streams;
    std::uint64_t nextStream = 0;
    std::vector<std::uint64_t> freeIds; // of streams that have ended: the last one is used next
    void forget(std::uint64_t id);
};

}
