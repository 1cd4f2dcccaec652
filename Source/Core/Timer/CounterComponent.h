#pragma once

#include "Core/Timer/CounterInterface.h"
#include "Framework/ClockTimer.h"
#include "Framework/Scheduler.h"

#include <algorithm>
#include <cstdint>
#include <string>

// The system counter that the generic timers of a cluster share. It counts its clock from 0, without a timer that
// ticks, and calls the timers back at counts that they asked for. The platform may connect a counter of its own to the
// port; that one then counts for all.
class CounterComponent : public cp::Serializable, private kq::v1_scheduler::FrequencyObserver {
public:
    CounterComponent(const std::string &instanceName, kq::SimulationContext *context);
    ~CounterComponent() override;

    void connectClock(kq::ClockSignal &clock);
    void serialize(const char *name, cp::SerializationInterface *serializer) override;

    // The count for somebody who is ahead of the host, in the host's ticks. Nobody sees less than another one saw before.
    std::uint64_t getCounterValue(std::uint64_t timeAhead = 0);
    // The same where each may see the count of their own time, whatever others have seen ahead of it.
    std::uint64_t getOwnCount(std::uint64_t timeAhead) const { return std::max(leastCount, countClock(timeAhead)); }
    // The count of the host's time, by which events come: a core that is ahead of it has no claim to those until then.
    std::uint64_t getHostCount() { return isExternal() ? port.getCounterValue() : countClock(); }
    // How long the host waits until it reports that a count is reached.
    std::uint64_t timeUntil(std::uint64_t count);
    // In the host's ticks; the most there is for a count that is never reached.
    std::uint64_t timeFor(std::uint64_t ticks) const;
    // Whether timeFor() knows when a count is reached.
    bool isForeseeable() { return !isExternal(); }
    // Somebody has waited until the count reached this value. Rounded, the time may have been a little short.
    void noteReached(std::uint64_t count) { leastCount = std::max(leastCount, count); }
    // One update when the count reaches a value; at once if it has, for events in the host's time. Who waits for a later one asks
    // again at each update.
    void requestSignalUpdate(std::uint64_t count);
    void requestEventUpdate(std::uint64_t count);
    // For the only user of a counter: one signal update, in place of the one asked for before.
    void requestOnlySignalUpdate(std::uint64_t count);
    void cancelSignalUpdates() { signalAlarm.cancel(); }

    kq::CounterInterface port;

private:
    // The next update of a kind. Its users would leave more and more behind if each that they ever asked for were kept.
    class Alarm {
    public:
        static constexpr std::uint64_t none = ~std::uint64_t{0};

        Alarm(CounterComponent &counter, const std::string &name, kq::SimulationContext *context, kq::PeerConnector<void()> &update);

        void connectClock(kq::ClockSignal &clock);
        void request(std::uint64_t count, std::uint64_t reached);
        void cancel();
        void serialize(const char *countsName, const char *timerName, cp::SerializationInterface &serializer);

    private:
        std::uint64_t fire();
        std::uint64_t delayToNext() const;

        CounterComponent &counter;
        kq::ClockTimer64 timer;
        kq::PeerConnector<void()> &update;
        std::uint64_t next = none;
        bool firing = false;
    };

    bool isExternal() { return !port.getCounterValue.isUnconnected(); }
    std::uint64_t countClock(std::uint64_t timeAhead = 0) const;
    // In ticks of the clock as it is now; at least one
    std::uint64_t ticksUntil(std::uint64_t count) const;

    void noteFrequency();

    const char *getName() override { return name.c_str(); }
    void frequencyChanged(kq::v1_scheduler::FrequencySource *source) override;
    void frequencySourceGone(kq::v1_scheduler::FrequencySource *source) override;

    const std::string name;
    kq::SchedulerInterfaceForComponents &scheduler;
    kq::v1_scheduler::FrequencySource *source = nullptr;
    // What was counted when the clock last changed, and when that was: the core that changed it may have been ahead of others.
    std::uint64_t countAtChange = 0;
    std::uint64_t timeOfChange = 0;
    double frequency = 0, frequencyBefore = 0;
    // How fast the platform's counter is, as far as it has been seen
    struct Pace {
        std::uint64_t time = 0, count = 0;
        double timePerTick = 0; // 0: as the clock
    } pace;
    // What somebody has seen. An alarm may come a rounding error early; its timers see the count that they asked for.
    std::uint64_t leastCount = 0;

    Alarm signalAlarm;
    Alarm eventAlarm;
};
