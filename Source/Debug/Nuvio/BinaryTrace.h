#pragma once

#include "Debug/Nuvio/NuvioInstanceEvent.h"
#include "Framework/TraceListener.h"

class Core;
class CoreOski;

// A trace of the instructions that a core executes, in a compact format: a client gets it in large blocks.
//
// The stream is made of packets. Most instructions take one byte, which has their distance from the last one. After a synchronisation
// packet, the next instruction has its full address and state.
class BinaryTrace final : public nuvio::r0master::NuvioEventBuffer {
public:
    using Value = nuvio::r0master::NuvioValue;

    static nuvio::r0master::NuvioEventSource describe(Core &core, CoreOski &target);

    BinaryTrace(Core &core, CoreOski &target, nuvio::r0master::NuvioEventReceiver receiver, std::function<bool(std::uint64_t pc)> isWanted);

    std::shared_ptr<void> subscribe() override;
    void flush(std::uint64_t request) override;
    void setOption(const std::string &name, const Value &value) override;
    void act(const std::string &action) override;

private:
    void addInstruction(const kq::TraceEvent &event);
    void addException(const kq::TraceEvent &event);
    void addTrigger();
    void addSynchronization();
    template <class T>
    void append(T value, std::size_t size);
    // Called after each packet, with its size: begins the next synchronisation when it is due, and sends the buffer when it is full.
    void finishPacket(std::size_t size);
    void send(std::optional<std::uint64_t> request);

    Core &core;
    CoreOski &target;
    const nuvio::r0master::NuvioEventReceiver receiver;
    const std::function<bool(std::uint64_t)> isWanted;
    std::vector<std::unique_ptr<kq::TraceListener>> listeners;

    // --- Options
    std::uint64_t bufferSize = 1 << 20, syncSize = 1 << 14, triggerRunLength = 0;
    bool isSelfContained = false, isCapturing = true, stopsAfterTrigger = false;

    std::vector<std::uint8_t> buffer;
    std::uint64_t bytesSinceSync = 0;
    bool needsSync = false, needsFullPacket = false;
    // The last instruction's address, counted in instructions of the smallest size
    std::uint64_t lastAddress = 0;
    bool hasSecurity = false; // false: the core has no security states, and everything counts as Non-secure
    std::uint8_t lastSet = 0, lastMode = 0, lastSecurity = 0;

    // --- The first trigger, and how many bytes are captured after it
    enum class Trigger : std::uint8_t { None, Recorded, Reported } trigger = Trigger::None;
    std::uint64_t triggerPosition = 0; // before the trigger: how many bytes have been sent
    bool isRunning = false, isDone = false;
    std::uint64_t runLength = 0;
};
