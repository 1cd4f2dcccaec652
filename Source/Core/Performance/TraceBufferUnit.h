#pragma once

#include "Core/CoreUnit.h"
#include "Core/Performance/BufferOwnership.h"
#include "Core/Performance/RegisterUpdates.h"
#include "Core/Performance/TraceBufferInterface.h"
#include "Framework/SharedInterfaceRegistry.h"
#include "Framework/Signal.h"
#include "Framework/TraceSource.h"

#include <array>
#include <cstdint>
#include <memory>

class CoreStateRuvel;
class V8DebugBackend;
struct FaultInfo;

// Writes the data of a trace unit outside this library to a buffer in the guest's memory. One exception level owns the buffer, and its
// translation regime is used.
class TraceBufferUnit final : public CoreUnit, public TRBE::TraceBufferInterface {
public:
    TraceBufferUnit(CoreStateRuvel &core, kq::SimulationContext *context);
    ~TraceBufferUnit() override;

    // CoreUnit
    void reset(bool powerOn) override;
    void contextChanged() override;
    void defineRegisters(const RegisterUnits &units) override;
    void publishTraceSources(kq::ComponentTrace &registry) override;
    void serialize(cp::SerializationInterface &serializer) override;

    // Software waits until everything traced is in memory (TSB CSYNC).
    void synchronize();

    // --- Registers
    enum Register : unsigned { TRBLIMITR, TRBPTR, TRBBASER, TRBSR, TRBMAR, TRBTRG, RegisterCount };
    std::uint64_t read(Register index) const { return registers[index]; }
    void write(std::uint64_t value, Register index);
    std::uint64_t readIdentification() const; // TRBIDR

    // Access rule for the registers, by MDCR_EL2 and MDCR_EL3.
    std::unique_ptr<SystemRegisterAccessControl> access;

    // TraceBufferInterface
    TRBE::TraceBufferRegistryInterface *getRegistry() override { return units; }
    std::size_t writeTraceData(const std::uint8_t *data, std::size_t size) override;
    kq::Signal &getInterruptPort() override { return interrupt; }
    kq::Signal &getEnablePort() override { return enable; }
    kq::Signal &getSynchronizationPort() override { return synchronization; }
    kq::Signal &getTriggerHandshakePort() override { return triggerHandshake; }
    kq::Signal &getTriggerPort() override { return trigger; }

private:
    std::uint64_t writableBits(Register index) const;
    void update(Register index, std::uint64_t value); // a change by the unit itself

    enum State : std::uint32_t { Disabled, Stopped, Collecting };
    enum TriggerState : std::uint32_t { NoTrigger, CountingDown, Triggered };
    enum FillMode : std::uint32_t { Fill, Wrap, Circular = 3 };
    enum TriggerMode : std::uint32_t { StopOnTrigger, InterruptOnTrigger, IgnoreTrigger = 3 };
    void latchRegisters();
    void advance(std::uint64_t bytes);
    void countToTrigger(std::uint64_t bytes);
    void triggerDue();
    void onTrigger(kq::Signal::State level);
    void onAcknowledge(kq::Signal::State level);
    void reportFault(const FaultInfo &fault);
    // Raises an interrupt because software has to look after the buffer. With `stops`, nothing is written until then.
    void raiseEvent(std::uint64_t exceptionClass, bool stops, std::uint64_t status);
    void raiseInterrupt(bool on);

    CoreStateRuvel &core;
    const V8DebugBackend &debug;
    const BufferOwnership ownership;
    const std::uint64_t limitMask;
    kq::SharedInterfaceRegistry registry;
    TRBE::TraceBufferRegistryInterface *units = nullptr; // the last unit destroys it

    kq::Signal interrupt, enable, synchronization, triggerHandshake, trigger;
    trace_source_t<std::uint64_t, std::uint32_t, kq::size_and_pointer<4096>> written;
    trace_source_t<> wrapped, triggered;

    std::array<std::uint64_t, RegisterCount> registers{};
    RegisterUpdates updates;
    bool isInterruptRaised = false;
    std::uint32_t state = Disabled;
    std::uint32_t triggerState = NoTrigger, fillMode = Fill, triggerMode = StopOnTrigger;
    std::uint64_t base = 0, limit = 0, pointer = 0, triggerCount = 0;
    bool waitsForAcknowledgement = false;
};
