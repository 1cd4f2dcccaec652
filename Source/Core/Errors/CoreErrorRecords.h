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

// The error records of a 64-bit core. They record external aborts, and faults that software injects to test its handlers. Software selects
// a record, and accesses it by the ERX registers.
class CoreErrorRecords final : public CoreUnit {
public:
    // Records that belong to the cluster. The first core that has them creates them.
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
    // Records an external abort. Does nothing for other faults, without a configured error type, and while error detection is off.
    void record(const FaultInfo &fault);

    kq::Signal faultHandling, errorRecovery, criticalError; // pulses

    // Resets the cluster's records, which survive resets of single cores.
    void resetWithCluster();

    // CoreUnit
    void reset(bool powerOn) override;
    void publishTraceSources(kq::ComponentTrace &registry) override;
    void serialize(cp::SerializationInterface &serializer) override;

    // --- Registers
    std::uint64_t getCount() const { return settings.records.size(); }
    std::uint64_t getSelected() const { return selected; }
    void select(std::uint64_t number);
    // For others than software on the core: calls the function, and then restores software's selection.
    void keepSelection(const std::function<void()> &access);
    // On some products, every number selects a record: only two bits count of one that is too large, and the second record stands in for
    // missing ones.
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

    // The rule for the registers of fault injection, which have no effect if the selected record has none.
    const std::unique_ptr<SystemRegisterAccessControl> injectionAccess;

private:
    // A record and its configuration
    struct Entry {
        const ras::ErrorRecordSettings::Record *settings;
        ras::Record *record;
        std::uint32_t node; // the node's first record
    };
    // Counts down to an injected fault, with a clock of its own.
    struct Countdown {
        Countdown(const std::string &instanceName, kq::SimulationContext *context);

        kq::MasterClock clock;
        kq::ClockDivider divider;
        kq::ClockSignal ticks;
        CounterComponent counter;
        std::uint64_t due = 0; // at this count; 0 while none runs
    };

    void resetRecords(bool ofCluster);
    // The selected record; null if it doesn't exist.
    const Entry *chosen() const;
    std::uint32_t numberOfChosen() const;
    // The selected record if it is the first of its node, otherwise null.
    const Entry *chosenNode() const;
    // The same for writes: trace tools get a warning if the write has no effect.
    const Entry *chosenFor(const char *name);
    const Entry *chosenNodeFor(const char *name);
    const Entry &nodeOf(std::uint32_t number) const;
    std::uint64_t writableStatus(std::uint32_t number) const;
    bool detectsErrors(const Entry &node) const;
    void updateInterrupts();
    void countDown(const Entry &entry);
    void scheduleCountdown();
    void onCountdown();
    // False if the fault is dropped, for example because error detection is off.
    bool injectFault();

    bool hasRegister(std::uint32_t number) const; // by its place among those that are reported
    void reportUpdate(std::uint32_t number, std::uint64_t value) const; // reports a register's new value to trace tools

    CoreStateRuvel &core;
    const Shared &shared;
    const ras::ErrorRecordSettings settings;
    std::deque<ras::Record> own;
    std::deque<Entry> entries;
    std::uint32_t selected = 0;
    bool isSelectionUnknown = false;
    std::uint32_t countedRecord = 0; // the record whose countdown runs
    std::uint64_t injected = 0;      // the control register of the injected fault that is about to be recorded; 0: errors are real
    std::unique_ptr<Countdown> countdown; // null where no fault can be injected

    trace_source_t<> selectionWarning;
    trace_source_t<trace_fixed_length_string<64>> lostWriteWarning;
};
