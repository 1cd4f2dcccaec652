#pragma once

#include "Core/CoreUnit.h"
#include "Core/Performance/BufferOwnership.h"
#include "Core/Performance/ProfilingSampler.h"
#include "Core/Performance/RegisterUpdates.h"
#include "Core/SystemRegisters/AccessControl.h"
#include "Framework/Signal.h"
#include "Framework/TraceSource.h"

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

class CoreStateRuvel;
class PerformanceMonitors;
struct FaultInfo;

// Statistical profiling: software sets an interval, and gets a record of one instruction in each interval, in a buffer in memory. One
// exception level owns the unit. It profiles itself and the levels below, and its translation regime is used for the buffer.
class StatisticalProfilerUnit final : public CoreUnit, private ProfilingSampler::Client {
public:
    explicit StatisticalProfilerUnit(CoreStateRuvel &core);

    // CoreUnit
    void reset(bool powerOn) override;
    void contextChanged() override;
    void defineRegisters(const RegisterUnits &units) override;
    void publishTraceSources(kq::ComponentTrace &registry) override;
    void serialize(cp::SerializationInterface &serializer) override;

    // Software waits until everything recorded is in memory (PSB CSYNC).
    void synchronize();

    // --- Registers, but for those that identify the unit
    enum Register : unsigned {
        PMSCR_EL1, PMSCR_EL2, PMSICR, PMSIRR, PMSFCR, PMSEVFR, PMSNEVFR, PMSLATFR, PMBLIMITR, PMBPTR, PMBSR, RegisterCount,
    };
    std::uint64_t read(Register index) const { return registers[index]; }
    void write(std::uint64_t value, Register index);
    std::uint64_t readIdentification() const; // PMSIDR
    std::uint64_t readBufferIdentification() const; // PMBIDR

    // Whether performance monitors that want that stand still, because the buffer waits for software.
    bool freezesMonitors() const;

    // Access rules for the registers of the sampler, of the buffer, and for PMSNEVFR, by MDCR_EL2 and MDCR_EL3.
    std::unique_ptr<SystemRegisterAccessControl> samplerAccess, bufferAccess, excludedEventsAccess;

    kq::Signal interrupt;     // "pmbirq"
    kq::Signal recordWritten; // "pmbwrite", a pulse

private:
    void update(Register index, std::uint64_t value); // a change by the unit itself

    using Owner = BufferOwnership::Owner;
    bool mayProfile(const Owner &owner) const;
    bool maySample(const Owner &owner) const;
    void chooseOperations();
    void chooseContents();
    void startProfiling();
    void startSampling();
    void stopSampling();
    void stopProfiling();
    bool isPopulationWatched() override { return population.isActive(); }
    void instructionStarted() override { population.fire(); }
    void sampleStarted() override;
    void sampleFinished(const SampleRecord &record, bool isSelected) override;
    bool passesFilters(const SampleRecord &record);
    bool discards() const;
    bool hasRoom() const { return limit >= largestRecord && pointer <= limit - largestRecord; }
    void writeToBuffer(std::vector<std::uint8_t> bytes);
    void reportFault(const FaultInfo &fault);
    // Raises an interrupt because software has to look after the buffer. Nothing is recorded until then.
    void stopForService(std::uint64_t status);
    void raiseInterrupt(bool on);

    CoreStateRuvel &core;
    PerformanceMonitors *monitor = nullptr;
    const BufferOwnership ownership;
    const std::uint64_t largestRecord, limitMask;
    std::array<std::uint64_t, RegisterCount> registers{};
    RegisterUpdates updates;
    struct {
        std::uint64_t control = 0, events = 0, excludedEvents = 0, leastLatency = 0;
    } filters; // as they were when sampling began
    ProfilingSampler sampler;
    bool isProfiling = false, isSampling = false, isInterruptRaised = false;
    std::uint64_t pointer = 0, limit = 0;

    using Bytes = kq::size_and_pointer<2048>;
    trace_source_t<> population, started, ended, taken, collided;
    trace_source_t<std::uint64_t, std::uint32_t, Bytes> recorded, discarded;
};
