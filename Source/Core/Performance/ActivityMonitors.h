#pragma once

#include "Core/CoreUnit.h"
#include "Core/SystemRegisters/AccessControl.h"
#include "Framework/Signal.h"

#include <array>
#include <cstdint>
#include <memory>

class CoreStateRuvel;
struct PerformanceEvent;

// The activity monitors of a 64-bit core: counters by which system software sees how busy the core is. Four counters have fixed events:
// cycles, ticks of the system counter, instructions, and reads that wait for memory, as far as caches are modelled. A second group can
// exist, for events that software or the product chooses.
class ActivityMonitors final : public CoreUnit {
public:
    enum Group : std::uint32_t { Architected, Auxiliary };
    static constexpr std::uint32_t counterCount = 4, mostAuxiliary = 16;

    explicit ActivityMonitors(CoreStateRuvel &core);

    void reset(bool powerOn) override;
    void defineRegisters(const RegisterUnits &units) override;
    void serialize(cp::SerializationInterface &serializer) override;

    // The core has entered or left Debug state. Software can choose that the counters stop there.
    void coreHalted(bool isHalted) { hold(isHalted && control & haltsWithCore); }

    // --- Registers. Sets of counters have a bit for each.
    std::uint32_t readControl() { return control; }
    void writeControl(std::uint64_t value);
    std::uint32_t readConfiguration();
    std::uint32_t readGroups() { return sizeOf(Auxiliary) << 8 | counterCount; }
    std::uint32_t readAuxiliaryGroup(); // AMCG1IDR
    std::uint32_t readCountEnable(std::uint32_t group) { return enabled[group]; }
    void writeCountEnableSet(std::uint64_t set, std::uint32_t group) { enable(enabled[group] | set, group); }
    void writeCountEnableClear(std::uint64_t set, std::uint32_t group) { enable(enabled[group] & ~set, group); }
    std::uint64_t readCounter(std::uint32_t group, std::uint32_t index);
    std::uint64_t valueOf(std::uint32_t group, std::uint32_t index) const; // the full value, without the offset of guests
    void writeCounter(std::uint64_t value, std::uint32_t group, std::uint32_t index);
    std::uint32_t readEvent(std::uint32_t group, std::uint32_t index) { return counters[group][index].number; }
    void writeEvent(std::uint64_t number, std::uint32_t index); // of the second group
    std::uint64_t readOffset(std::uint32_t group, std::uint32_t index) { return counters[group][index].offset; }
    void writeOffset(std::uint64_t value, std::uint32_t group, std::uint32_t index) { counters[group][index].offset = value; }
    std::uint32_t readUserEnable() { return isUserAllowed; }
    void writeUserEnable(std::uint64_t value) { isUserAllowed = value & 1; }

    // Rules: EL0 needs permission to read, and only the highest exception level writes.
    const std::unique_ptr<SystemRegisterAccessControl> userAccess, writeAccess;

private:
    struct Counter {
        std::uint32_t number = 0; // the event's number
        const PerformanceEvent *event = nullptr;
        // While the counter is enabled, the count of its event has to be added.
        std::uint64_t value = 0;
        std::uint64_t offset = 0; // subtracted when a guest reads the counter
    };

    static constexpr std::uint32_t constantCounter = 1, haltsWithCore = 1 << 10; // the counter of the system counter's ticks; a bit of AMCR

    std::uint32_t sizeOf(std::uint32_t group) const;
    void hold(bool isToBeHeld);
    void coreStops(kq::Signal::State level); // for a reset
    // The counter of ticks stops while the core sleeps, as that of cycles does: software compares them to find out how fast the core runs.
    void coreSleeps(kq::Signal::State level);
    bool isCounting(std::uint32_t group, std::uint32_t index) const;
    void enable(std::uint64_t set, std::uint32_t group);
    void choose(Counter &counter, std::uint32_t number);
    void tellOfRefills() const; // of TLBs: to the core's memory, if any counter counts them
    // How often a counter's event has happened since some time in the past.
    std::uint64_t happened(const Counter &counter) const;
    bool subtractsOffsets() const;

    CoreStateRuvel &core;
    std::array<std::array<Counter, mostAuxiliary>, 2> counters;
    std::array<std::uint32_t, 2> enabled{};
    std::uint32_t control = 0;
    bool isUserAllowed = false;
    bool isHeld = false; // all counters stand still, for a reset or with the halted core
    bool isAsleep = false;
    kq::Signal sleep, stop;
};
