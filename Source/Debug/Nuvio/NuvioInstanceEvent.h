#pragma once

#include "Debug/Nuvio/NuvioInstance.h"

#include <memory>

namespace nuvio::r0master {

// When and where an event happened: simulated time, and the address of the instruction.
struct NuvioMoment {
    static constexpr std::uint64_t unknown = ~std::uint64_t{0};

    std::uint64_t time = unknown, pc = unknown;
};

using NuvioEventReceiver = std::function<void(const NuvioMoment &, NuvioValue::Object fields)>;

// Collects the events of one stream, and delivers many of them at once.
class NuvioEventBuffer {
public:
    virtual ~NuvioEventBuffer() = default;
    // Collects events until the result is destroyed.
    virtual std::shared_ptr<void> subscribe() = 0;
    // Delivers what has been collected, as the client has requested. The last event has the request's number.
    virtual void flush(std::uint64_t request) = 0;
    // These throw NuvioErrorException, which the client gets as an error.
    virtual void setOption(const std::string &name, const NuvioValue &value) = 0;
    virtual void act(const std::string &action) = 0;
};

// A kind of event that clients can receive.
struct NuvioEventSource {
    struct Field {
        std::string name, type, description;
        std::uint64_t size = 0; // in bytes; 0 when it isn't fixed
        NuvioValue::Array names{}; // names of the field's values
        NuvioValue defaultValue{}; // for options; null if there is none
    };

    std::string name, description;
    std::vector<Field> fields;
    // The receiver gets every event, with these fields at least, until the result is destroyed.
    std::function<std::shared_ptr<void>(const std::vector<std::string> &fields, NuvioEventReceiver)> subscribe;
    // Replaces "subscribe" for sources whose streams have a buffer. It has options, and collects only events at addresses for which
    // isWanted returns true.
    std::function<std::unique_ptr<NuvioEventBuffer>(NuvioEventReceiver, std::function<bool(std::uint64_t pc)> isWanted)> openBuffer{};
    std::vector<Field> options{};
    bool isHidden = false;    // found by name, but not listed
    bool wantsAnswer = false; // only streams that wait for the client's answer can use the source
};

// The receivers of events that an instance reports by itself.
class NuvioEventEmitter {
public:
    std::shared_ptr<void> subscribe(NuvioEventReceiver receiver);
    // Passes the event to one receiver after the other, until isEnough returns true.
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
    // listSources is called when a client first asks for the sources.
    NuvioInstanceEvent(NuvioInstance &instance, std::function<std::vector<NuvioEventSource>()> listSources);
    ~NuvioInstanceEvent();

    void endStreams();
    // Does to a stream what a breakpoint that was hit has as its action: "eventStream_enable", "eventStream_disable", or one that the
    // stream's buffer knows.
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
    // Learns when clients leave, to end their streams.
    void watchClients();
    void clientLeft(std::uint64_t client);

    NuvioInstance &instance;
    const std::function<std::vector<NuvioEventSource>()> listSources;
    std::once_flag listed, watched;
    std::vector<NuvioEventSource> list;

    std::mutex lock;
    std::map<std::uint64_t, std::shared_ptr<Stream>> streams;
    std::uint64_t nextStream = 0;
    std::vector<std::uint64_t> freeIds; // of streams that have ended; the last one is given to the next stream
    void forget(std::uint64_t id);
};

}
