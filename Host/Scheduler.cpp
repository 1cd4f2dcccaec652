#include "Host/Scheduler.h"

#include "Platform/Fiber.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <memory>
#include <string>
#include <thread>
#include <utility>

using namespace kq::v1_scheduler;

namespace host {

namespace {

constexpr std::uint64_t never = ~std::uint64_t{0};
constexpr std::uint64_t microsecond = 1'000'000; // in ticks
constexpr std::size_t leastStack = 2 << 20;

std::uint64_t later(std::uint64_t time, std::uint64_t delay)
{
    return delay > never - time ? never : time + delay;
}

double hostSeconds()
{
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

} // namespace

// Whatever can stand in the agenda.
class Scheduler::Activity {
public:
    virtual ~Activity() = default;
    virtual void happen() = 0;
    bool scheduled = false;
};

class Scheduler::Thread final : public SchedulerThread, public Activity {
public:
    Thread(Scheduler &scheduler, const char *name, SchedulerRunnable *runnable)
        : scheduler(scheduler)
        , name(name)
        , runnable(runnable)
    {
    }

    ~Thread() override
    {
        scheduler.withdraw(*this);
        if (waitsFor)
            stopWaiting();
        ending = true;
        while (fiber && !fiber->finished())
            happen();
    }

    const char *getName() override { return name.c_str(); }
    void setClockSource(FrequencySource *) override {}

    void start() override
    {
        if (fiber)
            return;
        std::uint64_t stackSize = 0;
        if (!runnable->getProperty(SchedulerRunnable::stackSizeProperty, stackSize))
            stackSize = 0;
        fiber = std::make_unique<platform::Fiber>(std::max<std::size_t>(stackSize, leastStack), [this] { runnable->run(); });
        scheduler.schedule(*this, scheduler.now);
    }

    void happen() override
    {
        Thread *const outer = std::exchange(scheduler.current, this);
        fiber->resume();
        scheduler.current = outer;
    }

    // Called on the thread itself: others run until it is scheduled again.
    void pause()
    {
        if (!ending)
            fiber->suspend();
    }

    void waitFor(Signal &signal);
    void stopWaiting();

    bool ending = false; // being deleted: nothing holds the body back any more

private:
    friend class Signal;
    Scheduler &scheduler;
    std::string name;
    SchedulerRunnable *runnable;
    std::unique_ptr<platform::Fiber> fiber;
    Signal *waitsFor = nullptr;
};

class Scheduler::Signal final : public ThreadSignal {
public:
    Signal(Scheduler &scheduler, const char *name)
        : scheduler(scheduler)
        , name(name)
    {
    }
    ~Signal() override { notify(); }

    const char *getName() override { return name.c_str(); }

    void notify() override
    {
        for (Thread *thread : std::exchange(waiting, {})) {
            thread->waitsFor = nullptr;
            scheduler.schedule(*thread, scheduler.now);
        }
    }

    std::vector<Thread *> waiting;

private:
    Scheduler &scheduler;
    std::string name;
};

void Scheduler::Thread::waitFor(Signal &signal)
{
    signal.waiting.push_back(this);
    waitsFor = &signal;
    pause();
}

void Scheduler::Thread::stopWaiting()
{
    std::erase(waitsFor->waiting, this);
    waitsFor = nullptr;
}

class Scheduler::Timer final : public SchedulerTimer, public Activity {
public:
    Timer(Scheduler &scheduler, const char *name, TimerCallback *callback)
        : scheduler(scheduler)
        , name(name)
        , callback(callback)
    {
    }
    ~Timer() override { cancel(); }

    const char *getName() override { return name.c_str(); }
    void cancel() override { scheduler.withdraw(*this); }
    bool isSet() override { return scheduled; }
    std::uint64_t remaining() override { return scheduled ? due - scheduler.now : 0; }

    void set(std::uint64_t delay) override
    {
        scheduler.withdraw(*this);
        due = later(scheduler.now, delay);
        scheduler.schedule(*this, due);
    }

    void happen() override
    {
        // A callback that sets its own timer has said more than its result.
        const std::uint64_t next = callback->timerFired();
        if (next && !scheduled)
            set(next);
    }

private:
    Scheduler &scheduler;
    std::string name;
    TimerCallback *callback;
    std::uint64_t due = 0;
};

Scheduler::Scheduler()
    : quantum(100 * microsecond)
    , syncLatency(microsecond)
{
}

Scheduler::~Scheduler() = default;

zorvane::CAInterface *Scheduler::ObtainInterface(const char *name, std::uint32_t revision, std::uint32_t *found)
{
    std::uint32_t offered = 0;
    if (name && std::strcmp(name, interfaceName) == 0)
        offered = interfaceRevision;
    else if (!name || std::strcmp(name, "zorvane.CAInterface") != 0)
        return nullptr;
    if (revision > offered)
        return nullptr;
    if (found)
        *found = offered;
    return this;
}

void Scheduler::schedule(Activity &activity, std::uint64_t time)
{
    if (activity.scheduled)
        return;
    activity.scheduled = true;
    const auto place = std::lower_bound(agenda.begin(), agenda.end(), time,
                                        [](const Entry &entry, std::uint64_t t) { return entry.time > t; });
    agenda.insert(place, {time, &activity});
}

void Scheduler::withdraw(Activity &activity)
{
    if (!activity.scheduled)
        return;
    activity.scheduled = false;
    std::erase_if(agenda, [&](const Entry &entry) { return entry.activity == &activity; });
}

Scheduler::End Scheduler::run(std::uint64_t until)
{
    limit = until;
    brokenRunnable = nullptr;
    for (;;) {
        if (attention.exchange(false)) {
            runPostedCallbacks();
            if (stopRequested.exchange(false))
                return End::Stopped;
        }
        if (brokenRunnable)
            return End::Break;
        if (agenda.empty())
            return End::Idle;
        const Entry next = agenda.back();
        if (next.time > until) {
            now = until;
            return End::TimeReached;
        }
        agenda.pop_back();
        next.activity->scheduled = false;
        now = next.time;
        if (rate > 0)
            holdBack();
        next.activity->happen();
    }
}

void Scheduler::stop()
{
    stopRequested = true;
    attention = true;
}

void Scheduler::quantumAndSyncLatency(std::uint64_t &minSyncLatency, std::uint64_t &localQuantum)
{
    minSyncLatency = syncLatency;
    localQuantum = quantum;
}

void Scheduler::advance(std::uint64_t ticks)
{
    const std::uint64_t time = later(now, ticks);
    // Nobody else has anything to do until then: go straight on.
    if ((agenda.empty() || agenda.back().time > time) && time <= limit && !attention && rate == 0) {
        now = time;
        return;
    }
    if (!current || current->ending)
        return;
    schedule(*current, time);
    current->pause();
}

void Scheduler::breakDone(SchedulerRunnable *runnable)
{
    if (!current || current->ending)
        return;
    brokenRunnable = runnable;
    schedule(*current, now);
    current->pause();
}

ThreadSignal *Scheduler::createThreadSignal(const char *name)
{
    return new Signal(*this, name);
}

void Scheduler::wait(ThreadSignal *signal)
{
    if (current && !current->ending)
        current->waitFor(static_cast<Signal &>(*signal));
}

SchedulerThread *Scheduler::createThread(const char *name, SchedulerRunnable *runnable)
{
    return new Thread(*this, name, runnable);
}

SchedulerTimer *Scheduler::makeTimer(const char *name, TimerCallback *callback)
{
    return new Timer(*this, name, callback);
}

void Scheduler::postAsyncCallback(SchedulerCallback *callback)
{
    const std::lock_guard guard(postedLock);
    if (std::find(posted.begin(), posted.end(), callback) == posted.end())
        posted.push_back(callback);
    attention = true;
}

void Scheduler::withdrawAsyncCallback(SchedulerCallback *callback)
{
    const std::lock_guard guard(postedLock);
    std::erase(posted, callback);
}

void Scheduler::runPostedCallbacks()
{
    // One at a time: a callback may withdraw the next one.
    for (;;) {
        SchedulerCallback *callback;
        {
            const std::lock_guard guard(postedLock);
            if (posted.empty())
                return;
            callback = posted.front();
            posted.erase(posted.begin());
        }
        callback->run();
    }
}

void Scheduler::setRate(double wished)
{
    rate = wished > 0 ? wished : 0;
    rateTicks = now;
    rateSeconds = hostSeconds();
}

// Sleeps while the platform is ahead of the wished rate.
void Scheduler::holdBack()
{
    const double ahead = static_cast<double>(now - rateTicks) * tickLength / rate - (hostSeconds() - rateSeconds);
    if (ahead > 0.001)
        std::this_thread::sleep_for(std::chrono::duration<double>(ahead));
}

} // namespace host
