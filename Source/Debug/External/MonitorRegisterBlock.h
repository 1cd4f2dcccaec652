#pragma once

#include "Debug/External/SoftwareLock.h"

namespace cp {
class SerializationInterface;
}
class CoreStateRuvel;
class PerformanceMonitors;
class V8DebugBackend;

// The performance monitors of a core on a debug bus, with samples of its program counter and a snapshot of all counters.
class MonitorRegisterBlock final : public DebugWindow, private qx::FrameObserver {
public:
    MonitorRegisterBlock(CoreStateRuvel &core, PerformanceMonitors &monitor, std::uint64_t peripheralId, bool hasSoftwareLock);

    bool read(std::uint32_t offset, unsigned bytes, std::uint64_t &value, const qx::RegisterAccess &access) override;
    bool write(std::uint32_t offset, unsigned bytes, std::uint64_t value, const qx::RegisterAccess &access) override;

    void serialize(cp::SerializationInterface &serializer); // saves what PerformanceMonitors doesn't

    CoreStateRuvel &core;
    PerformanceMonitors &monitor;
    V8DebugBackend &debug;
    const std::uint64_t peripheralId;

    // --- For the table of registers
    using Access = qx::RegisterAccess;
    template <class Part>
    Part &part(const Access &)
    {
        if constexpr (std::is_same_v<Part, SoftwareLock>)
            return lock;
        else
            return monitor;
    }
    // Samples the program counter. Reading it also keeps the contexts and virtual machine of that moment.
    std::uint64_t sample(const Access &access);
    std::uint64_t sampledCounter = 0;
    std::uint32_t sampledContext = 0, sampledContextEL2 = 0, sampledMachine = 0;

    void takeSnapshot(std::uint64_t command);
    struct Snapshot {
        std::uint64_t programCounter = 0, cycles = 0, counters[31] = {};
        std::uint32_t context = 0, contextEL2 = 0, overflows = 0;
        std::uint32_t isMissing = 1; // 1 until a snapshot has been taken
    } snapshot;
    std::uint64_t readSnapshotCounter(const Access &access) const { return snapshot.counters[access.index]; }

private:
    void onAccess(const qx::FrameEvent &event) override;
    bool wasOpen();
    void takeSample();

    SoftwareLock lock;
    bool metClosedRegister = false;
    qx::RegisterFrame<MonitorRegisterBlock> frame;
};
