#pragma once

#include "Core/CoreUnit.h"
#include "Core/SystemRegisters/AccessControl.h"
#include "Core/Timer/CounterComponent.h"
#include "Framework/ClockDivider.h"
#include "Framework/ClockSignal.h"
#include "Framework/MasterClock.h"
#include "Framework/Signal.h"
#include "Framework/TraceSource.h"
#include "RAS/ErrorRecord.h"
#include "RAS/ErrorRecordSettings.h"

#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <string>

class CoreStateRuvel;
struct FaultInfo;

// The error records of a 64-bit core. External aborts are written to them, and faults that software injects to try its
// handlers; software chooses one record and finds it in the ERX registers.
class CoreErrorRecords final : public CoreUnit {
public:
    // Some records are those of the cluster: the first core that has them makes them.
    struct Shared {
        std::deque<ras::Record> records;
        std::function<void()> onError; // may be null
    };

    CoreErrorRecords(CoreStateRuvel &core, const ras::ErrorRecordSettings &settings, Shared &shared, const std::string &instanceName,
                     kq::SimulationContext *context);

    struct Error {
        std::uint32_t record;
        ras::ErrorType type;
        std::uint8_t code = 18, detail = 0;
        std::optional<std::uint64_t> address{};
        bool isCritical = false;
    };
    void record(const Error &error);
    // Does nothing for other faults, nor for aborts that no error type is configured for.
    void record(const FaultInfo &fault);

    kq::Signal faultHandling, errorRecovery, criticalError; // pulses

    // The records of the cluster, which outlive resets of its cores
    void resetWithCluster();

    // CoreUnit
    void reset(bool powerOn) override;
    void publishTraceSources(kq::ComponentTrace &registry) override;
    void serialize(cp::SerializationInterface &serializer) override;

    // --- Registers
    std::uint64_t getCount() const { return settings.records.size(); }
    std::uint64_t getSelected() const { return selected; }
    void select(std::uint64_t number);
    // For others than software on the core: what it has selected stays so.
    void keepSelection(const std::function<void()> &access);
    // Some products look at two bits of a number that is too large. The second record stands in for those that aren't there.
    bool knowsAllNumbers = false;
    std::uint64_t readFeatures() const;
    std::uint64_t readControl() const;
    void writeControl(std::uint64_t value);
    std::uint64_t readStatus() const;
    void writeStatus(std::uint64_t ones);
    std::uint64_t readAddress() const;
    void writeAddress(std::uint64_t value);
    std::uint64_t readMisc(std::uint32_t number) const;
    void writeMisc(std::uint64_t value, std::uint32_t number);
    std::uint64_t readInjectionFeatures() const;
    std::uint64_t readInjection() const;
    void writeInjection(std::uint64_t value);
    std::uint64_t readCountdown() const;
    void writeCountdown(std::uint64_t value);

    // The registers for injection have no effect where the chosen record has none.
    const std::unique_ptr<SystemRegisterAccessControl> injectionAccess;

private:
    // A record with what it can do
    struct Entry {
        const ras::ErrorRecordSettings::Record *settings;
        ras::Record *record;
        std::uint32_t node; // the node's first record
    };
    // Runs on a clock of its own.
    struct Countdown {
        Countdown(const std::string &instanceName, kq::SimulationContext *context);

        kq::MasterClock clock;
        kq::ClockDivider divider;
        kq::ClockSignal ticks;
        CounterComponent counter;
        std::uint64_t due = 0; // at this count; 0 while none runs
    };

    void resetRecords(bool ofCluster);
    // None while software has chosen a record that there isn't.
    const Entry *chosen() const;
    std::uint32_t numberOfChosen() const;
    // The first record of the node, if the chosen one is
    const Entry *chosenNode() const;
    // For a write: trace tools hear of one that comes to nothing.
    const Entry *chosenFor(const char *name);
    const Entry *chosenNodeFor(const char *name);
    const Entry &nodeOf(std::uint32_t number) const;
    std::uint64_t writableStatus(std::uint32_t number) const;
    bool detectsErrors(const Entry &node) const;
    void updateInterrupts();
    void countDown(const Entry &entry);
    void waitForFault();
    void onCountdown();
    // Whether it was possible to do so.
    bool injectFault();

    void reportUpdate(std::uint32_t number, std::uint64_t value) const; // to trace tools, as that of the register

    CoreStateRuvel &core;
    const Shared &shared;
    const ras::ErrorRecordSettings settings;
    std::deque<ras::Record> own;
    std::deque<Entry> entries;
    std::uint32_t selected = 0;
    bool isSelectionUnknown = false;
    std::uint32_t countedRecord = 0; // that the running countdown is for
    std::uint64_t injected = 0;      // the control register of the fault that comes next; 0: a real error
    std::unique_ptr<Countdown> countdown; // null where no fault can be injected

    trace_source_t<> selectionWarning;
    trace_source_t<trace_fixed_length_string<64>> lostWriteWarning;
};
