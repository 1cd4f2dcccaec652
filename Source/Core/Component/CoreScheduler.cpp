#include "Core/Component/CoreScheduler.h"

#include "Core/Component/Core.h"
#include "Core/Component/InstructionAllowance.h"
#include "Core/Component/TimingModels.h"
#include "Core/State/InstructionSampler.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/StateRuvel/Transactions.h"
#include "Framework/ClockDivider.h"
#include "Framework/EnvironmentVariables.h"
#include "Framework/SerializationInterface.h"
#include "Framework/Signal.h"
#include "Memory/CoreMemory.h"
#include "Memory/InstructionSide/InstructionSide.h"
#include "Translator/CoreStateContext.h"
#include "Translator/TranslationHolder.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>
#include <utility>

namespace {

constexpr std::int64_t mostTicks = CoreScheduler::mostTicks;
constexpr std::uint64_t leastStackSize = 0x200000;

std::int64_t nearest(double value)
{
    return static_cast<std::int64_t>(value + 0.5);
}

std::int64_t capped(double value)
{
    return value >= static_cast<double>(mostTicks) ? mostTicks : nearest(value);
}

std::int64_t capped(std::uint64_t value)
{
    return static_cast<std::int64_t>(std::min<std::uint64_t>(value, mostTicks));
}

// Unchanged while the variable isn't set; a word that is neither true nor false counts as false.
void readSwitch(const char *name, bool &value)
{
    if (const auto text = EnvironmentVariables::get_env(name))
        value = kq::parseBoolString(*text).value_or(false);
}

thread_local const CoreScheduler *runningCore = nullptr;

// A core may go on in another thread of the host: nobody may remember where this thread has its word.
[[gnu::noinline]] void setRunningCore(const CoreScheduler *scheduler)
{
    runningCore = scheduler;
}

template <class Call>
void letOthersRun(Core &core, const CoreScheduler &scheduler, const Call &call)
{
    core.hasTurn = false;
    setRunningCore(nullptr);
    call();
    setRunningCore(&scheduler);
    core.hasTurn = true;
}

} // namespace

CoreScheduler::CoreScheduler(kq::SchedulerInterfaceForComponents &host, Core &core)
    : host(host)
    , core(core)
    , timeBase(host.secondsPerTick())
{
    recomputeClockFactors();
    readEnvironment();
}

CoreScheduler::~CoreScheduler()
{
    if (source)
        source->removeObserver(this);
    thread.reset();
}

void CoreScheduler::readEnvironment()
{
    readSwitch("KORVEX_DISABLE_TA", timingAnnotationDisabled);
    if (EnvironmentVariables::is_env_present("KORVEX_AUTO_SYNC")) {
        readSwitch("KORVEX_AUTO_SYNC", autoSync);
        autoSync &= !timingAnnotationDisabled;
    }
    const struct {
        const char *name;
        bool &value;
    } switches[] = {
        {"KORVEX_DISABLE_NON_DMI_AUTO_SYNC", autoSyncSwitches.disableNonDmi},
        {"KORVEX_DISABLE_GENERIC_TIMERS_AUTO_SYNC", autoSyncSwitches.disableGenericTimers},
        {"KORVEX_DISABLE_BARRIER_AUTO_SYNC", autoSyncSwitches.disableBarrier},
        {"KORVEX_DISABLE_SIGNAL_AUTO_SYNC", autoSyncSwitches.disableSignal},
    };
    for (const auto &entry : switches) {
        readSwitch(entry.name, entry.value);
        entry.value |= !autoSync;
    }
    readSwitch("KORVEX_VALIDATION", validationMode);
}

const char *CoreScheduler::getName()
{
    return core.getInstanceName();
}

void CoreScheduler::setState(CoreState &newState)
{
    state = &newState;
    shared = &newState.quantum;
}

void CoreScheduler::requestStop()
{
    state->runFlags |= RunFlag::Stop;
}

void CoreScheduler::fireSyncTrace(std::int64_t time, SyncReason reason)
{
    state->fireSyncTrace(time, localQuantum, static_cast<std::uint32_t>(reason));
}

// The core knows what is left of its slice: it may have it pause before.
void CoreScheduler::lookAtTime()
{
    if (state->sampler)
        state->sampler->look();
}

// It is to look at the time behind each instruction, which doesn't change where slices end.
void CoreScheduler::setRunsAlone(bool on)
{
    if (state->runsAlone == on)
        return;
    state->runsAlone = on;
    state->runFlags |= RunFlag::LookOnce;
    state->memory->getInstructionSide()->steppedPage = nullptr;
}

// ---- Clock

void CoreScheduler::createClockDivider(kq::SimulationContext *context, std::uint32_t multiplier, std::uint32_t divider)
{
    clockMultiplier = multiplier;
    clockDividerValue = divider;
    clockDivider
        = std::make_unique<kq::ClockDivider>(std::string(getName()) + ".clk_divider", context, multiplier, divider);
}

void CoreScheduler::connectClockDivider(kq::ClockSignal &clock)
{
    if (clockDivider)
        kq::connectPorts(clock, clockDivider->findPort("clk_in"));
}

kq::Port &CoreScheduler::getClockOutput() const
{
    return clockDivider->findPort("clk_out");
}

void CoreScheduler::connectClock(kq::ClockSignal &clock)
{
    setClockSource(clockDivider ? clockDivider->getOutputClock() : clock.getClock());
    clockStoppers = 0;
}

void CoreScheduler::setClockSource(kq::v1_scheduler::FrequencySource *newSource)
{
    if (source)
        source->removeObserver(this);
    source = newSource;
    frequencyChanged(source);
    if (source)
        source->addObserver(this);
}

void CoreScheduler::setClockMultiplier(std::uint32_t value)
{
    clockMultiplier = value;
    if (clockDivider)
        clockDivider->setRate(clockMultiplier, clockDividerValue);
}

void CoreScheduler::setClockDivider(std::uint32_t value)
{
    clockDividerValue = value;
    if (clockDivider)
        clockDivider->setRate(clockMultiplier, clockDividerValue);
}

void CoreScheduler::setClockStopped(bool stopped, ClockStopper who)
{
    if (stopped == isClockStopped(who))
        return;
    if (stopped && state)
        requestStop();
    clockChanges();
    clockStoppers ^= who;
    wakeUp();
}

void CoreScheduler::frequencyChanged(kq::v1_scheduler::FrequencySource *)
{
    if (thread && timingAnnotationDisabled)
        thread->setClockSource(source);
    if (!source)
        return;
    const double current = source->getFrequencyHz();
    if (current == frequency)
        return;
    if (frequency == 0)
        wakeUp();
    keepTimeAhead();
    const std::uint64_t overflow = nextEvents[ByMonitor], now = overflow ? host.currentTimeTicks() + getTimeAhead() : 0;
    const std::int64_t instructionsLeft = overflow > now ? capped(std::ceil(static_cast<double>(overflow - now) * instructionsPerTick * greatestHaste())) : 0;
    frequency = current;
    period = frequency == 0 ? 0 : 1 / frequency;
    recomputeClockFactors();
    // The rest of the slice takes another time, and so does what is behind a number of instructions.
    if (instructionsLeft > 0)
        endSliceBehind(static_cast<std::uint64_t>(instructionsLeft), ByMonitor);
    if (timingAnnotationDisabled && frequency != 0)
        limitSlice();
}

void CoreScheduler::frequencySourceGone(kq::v1_scheduler::FrequencySource *)
{
    source = nullptr;
    frequencyChanged(nullptr);
}

std::uint64_t CoreScheduler::countCycles()
{
    if (timingAnnotationDisabled)
        return state->instructionCount + cycles;
    countCyclesUntil(host.currentTimeTicks() + getTimeAhead());
    return cycles;
}

void CoreScheduler::countCyclesUntil(std::uint64_t time)
{
    if (time <= cyclesCountedUntil || isClockStopped() || ticksPerInstruction == 0)
        return;
    const std::uint64_t length = static_cast<std::uint64_t>(std::max<std::int64_t>(ticksPerSingleInstruction, 1)), passed = (time - cyclesCountedUntil) / length;
    cycles += passed;
    cyclesCountedUntil += passed * length;
}

// From now on cycles have another length, or there are none.
void CoreScheduler::clockChanges()
{
    if (timingAnnotationDisabled)
        return;
    const std::uint64_t reached = std::max(host.currentTimeTicks() + getTimeAhead(), reachedTime);
    countCyclesUntil(reached);
    cyclesCountedUntil = std::max(cyclesCountedUntil, reached);
}

// What a core has run of its slice when its program changes the clock has taken its time, however fast it is from now on.
void CoreScheduler::keepTimeAhead()
{
    if (!timingAnnotationDisabled || runningCore != this)
        return;
    if (const std::uint64_t ahead = getTimeAhead())
        reachedTime = host.currentTimeTicks() + ahead;
    shared->budget = shared->remaining;
}

void CoreScheduler::recomputeClockFactors()
{
    clockChanges();
    instructionsPerTick = static_cast<double>(getCpiDiv()) / getCpiMul() * timeBase * frequency;
    ticksPerInstruction = static_cast<double>(getCpiMul()) / getCpiDiv() * period / timeBase;
    // Each instruction of an annotated program takes time, however coarse the host's ticks are: nobody else would ever run.
    if (!timingAnnotationDisabled && instructionsPerTick > 1)
        instructionsPerTick = ticksPerInstruction = 1;
    leastCost = ticksPerSingleInstruction = capped(ticksPerInstruction);
    if (!state)
        return;
    if (frequency == 0)
        requestStop();
    if (!timingAnnotationDisabled) {
        // Translated code has the cost of its instructions built in.
        state->requestCodeCacheFlush();
        quantumStale = true;
    }
}

// ---- Settings

// They count once time is annotated.
void CoreScheduler::setCyclesPerInstruction(std::int32_t &part, std::int32_t value)
{
    if (value == 0)
        return;
    part = value;
    recomputeClockFactors();
}

void CoreScheduler::setTimingAnnotationDisabled(bool disabled)
{
    if (!thread || !hasBegun) {
        timingAnnotationDisabled = disabled;
        return recomputeClockFactors();
    }
    annotationSwitchRequested = disabled != timingAnnotationDisabled;
    requestStop();
}

// What is left of a slice counts instructions without annotation, and time with it: nobody may hold it meanwhile.
void CoreScheduler::switchTimingAnnotation()
{
    annotationSwitchRequested = false;
    resumeSlice();
    if (timingAnnotationDisabled) {
        const std::int64_t consumed = shared->budget - shared->remaining;
        shared->budget = shared->remaining;
        advanceHostTime(consumed);
    } else {
        localTime = localQuantum - shared->remaining;
        advanceLocalTimeToHost();
    }
    const std::uint64_t count = countCycles();
    timingAnnotationDisabled = !timingAnnotationDisabled;
    cycles = timingAnnotationDisabled ? count - state->instructionCount : count;
    cyclesCountedUntil = host.currentTimeTicks();
    thread->setClockSource(timingAnnotationDisabled ? source : nullptr);
    recomputeClockFactors();
    state->requestCodeCacheFlush(); // the cost of instructions is built in
    if (timingAnnotationDisabled) {
        shared->sliceLength = shared->budget = std::max<std::int64_t>(getInstructionsPerQuantum(), 1);
        shortened = 0;
        beginSlice();
    } else {
        beginQuantum();
    }
}

std::uint64_t CoreScheduler::getTicksPerCall() const
{
    return static_cast<std::uint64_t>(timingAnnotationDisabled ? shared->sliceLength : getInstructionsPerQuantum());
}

void CoreScheduler::setTicksPerCall(std::uint64_t count)
{
    constexpr std::uint64_t longestSlice = 10'000'000; // whoever wants to stop the simulation waits for its end
    count = std::min(count, longestSlice);
    if (timingAnnotationDisabled) {
        shared->sliceLength = capped(count);
        if (betweenSlices || !hasBegun) {
            shared->budget = shared->remaining = shared->sliceLength;
            shortened = 0;
            shared->deferredTicks = 0;
        } else if (const std::int64_t excess = shared->remaining - shared->sliceLength; excess > 0) { // of the slice that has begun
            shared->budget -= excess;
            shared->remaining -= excess;
        }
    } else {
        globalQuantum = static_cast<std::uint64_t>(capped(count));
        host.setGlobalQuantum(static_cast<std::uint64_t>(capped(static_cast<double>(globalQuantum) * ticksPerInstruction)));
    }
}

void CoreScheduler::setMinSyncLatency(std::uint64_t count)
{
    minSyncLatency = std::max<std::int64_t>(0, capped(static_cast<double>(capped(count)) * ticksPerInstruction));
    host.setMinSyncLatency(static_cast<std::uint64_t>(minSyncLatency));
}

void CoreScheduler::setHostRate(std::uint64_t value)
{
    if (value)
        host.setRate(1.0 / static_cast<double>(value));
}

std::int64_t CoreScheduler::getInstructionsPerQuantum() const
{
    return capped(static_cast<double>(host.globalQuantum()) * instructionsPerTick);
}

std::int64_t CoreScheduler::getInstructionCost(std::uint32_t instructionSet, std::uint64_t instruction)
{
    if (timingAnnotationDisabled || !timingModels || !timingModels->knowsInstructions())
        return getInstructionCost();
    // A loop of instructions that take no time would never give others their turn.
    const std::int64_t cost = std::max<std::int64_t>(ticksForCycles(timingModels->getCycles(instructionSet, instruction)), 1);
    if (cost < leastCost)
        expectFasterInstructions(cost);
    return cost;
}

// What is to happen behind a number of instructions can come sooner than was known.
void CoreScheduler::expectFasterInstructions(std::int64_t cost)
{
    const double before = greatestHaste();
    leastCost = cost;
    state->runFlags |= RunFlag::LeaveTranslatedCode; // to look at the allowance
    const std::uint64_t overflow = nextEvents[ByMonitor], now = host.currentTimeTicks() + getTimeAhead();
    if (overflow > now)
        endSliceAfter(static_cast<std::uint64_t>(static_cast<double>(overflow - now) * before / greatestHaste()), ByMonitor);
}

double CoreScheduler::greatestHaste() const
{
    return leastCost < ticksPerSingleInstruction ? ticksPerInstruction / static_cast<double>(leastCost) : 1;
}

std::int64_t CoreScheduler::ticksForCycles(double cycles) const
{
    return capped(cycles * period / timeBase);
}

std::int64_t CoreScheduler::ticksForInstructions(std::uint32_t count) const
{
    return count == 1 ? ticksPerSingleInstruction : capped(count * ticksPerInstruction);
}

void CoreScheduler::fireBusEvent(CoreState &coreState, bool before)
{
    if (!coreState.traces->isActive(CoreTrace::ExtBusEvent))
        return;
    // Without timing annotation the core has no time of its own.
    const auto offset = timingAnnotationDisabled ? 0 : static_cast<std::uint64_t>(localQuantum - shared->remaining);
    coreState.traces->fire(CoreTrace::ExtBusEvent, host.currentTimeTicks() + offset, offset, before);
}

// Translated code holds the slice's count while it runs: changes wait until it hands it back.
void CoreScheduler::addToSlice(std::int64_t ticks)
{
    (shared->deferAdjustments ? shared->deferredTicks : shared->remaining) += ticks;
}

bool CoreScheduler::setProperty(std::uint32_t number, std::uint64_t value)
{
    const bool annotated = !timingAnnotationDisabled;
    const bool inRange = value <= static_cast<std::uint64_t>(mostTicks);
    const auto ticks = static_cast<std::int64_t>(value);
    switch (number) {
    case Budget:
        if (annotated || !inRange)
            return false;
        addToSlice(ticks - shared->budget);
        shared->budget = ticks;
        withheld = shortened = 0;
        return true;
    case SliceLength:
        if (annotated || !inRange)
            return false;
        shared->sliceLength = ticks;
        return true;
    case MaxLatency:
        state->setMaxLatency(static_cast<std::uint32_t>(value));
        return true;
    case MinSyncLatency:
        if (!annotated || !inRange)
            return false;
        minSyncLatency = ticks;
        quantumStale = false;
        return true;
    case SyncLevel:
        if (value >= 4)
            return false;
        state->syncLevel.addUser(static_cast<std::uint32_t>(value));
        state->syncLevel.removeUser(std::exchange(hostsSyncLevel, static_cast<std::uint32_t>(value)));
        return true;
    case CpiMul:
    case CpiDiv:
        // The low 32 bits are what is kept: they must not be zero either.
        if (!annotated || !inRange || static_cast<std::int32_t>(value) == 0)
            return false;
        setCyclesPerInstruction(number == CpiMul ? cpiMul : cpiDiv, static_cast<std::int32_t>(value));
        return true;
    case LocalTime:
        if (!annotated || value > 2 * static_cast<std::uint64_t>(mostTicks) + 1)
            return false;
        localTime = ticks;
        shared->remaining = localQuantum - ticks;
        localTimeResetPending = false;
        return true;
    case LocalQuantum:
        if (!annotated || !inRange)
            return false;
        localQuantum = ticks;
        withheld = shortened = 0;
        shared->remaining = ticks - localTime;
        quantumStale = false;
        return true;
    default:
        return false;
    }
}

bool CoreScheduler::getProperty(std::uint32_t number, std::uint64_t &value)
{
    const bool annotated = !timingAnnotationDisabled;
    const auto answer = [&](bool offered, std::int64_t result) {
        if (offered)
            value = static_cast<std::uint64_t>(result);
        return offered;
    };
    switch (number) {
    case Budget:
        return answer(!annotated, shared->budget + withheld);
    case SliceLength:
        return answer(!annotated, shared->sliceLength);
    case MaxLatency:
        return answer(true, state->getMaxLatency());
    case MinSyncLatency:
        return answer(annotated, minSyncLatency);
    case SyncLevel:
        return answer(true, hostsSyncLevel);
    case CpiMul:
        return answer(annotated, cpiMul);
    case CpiDiv:
        return answer(annotated, cpiDiv);
    case LocalTime:
        return answer(annotated, quantumStale ? localTime : localQuantum - shared->remaining);
    case LocalQuantum:
        return answer(annotated, localQuantum + withheld);
    case stackSizeProperty: {
        const auto wanted = static_cast<std::uint64_t>(EnvironmentVariables::getNumber("QV_THREAD_STACK_SIZE"));
        value = std::max(leastStackSize, wanted);
        return true;
    }
    default:
        return false;
    }
}

// ---- Slices and quanta

void CoreScheduler::readQuantum()
{
    std::uint64_t latency, quantum;
    if (validationMode)
        latency = quantum = host.globalQuantum();
    else
        host.quantumAndSyncLatency(latency, quantum);
    minSyncLatency = capped(latency);
    localQuantum = capped(quantum);
    if (withheld && state->sampler)
        requestStop(); // behind a synchronisation, too, the core is to pause before its next sample
    withheld = shortened = 0;
}

std::int64_t CoreScheduler::refreshQuantum(bool force)
{
    if (quantumStale || force) {
        quantumStale = false;
        readQuantum();
    }
    if (const std::uint64_t next = timeToNextEvent(); next < static_cast<std::uint64_t>(mostTicks)) {
        const std::int64_t excess = localQuantum + withheld - localTime - std::max<std::int64_t>(static_cast<std::int64_t>(next), 1);
        localQuantum -= takeFromWithheld(excess);
    }
    return keepWithinAllowance(localQuantum - localTime);
}

std::int64_t CoreScheduler::consumeInstructions(std::uint32_t count)
{
    shared->remaining -= timingAnnotationDisabled ? static_cast<std::int32_t>(count) : ticksForInstructions(count);
    return checkSlice();
}

std::int64_t CoreScheduler::checkSlice()
{
    shared->remaining += shared->deferredTicks;
    shared->deferredTicks = 0;
    if (shared->remaining <= 0)
        resumeSlice();
    if (shared->remaining <= 0)
        timingAnnotationDisabled ? restartSlice(shared->budget - shared->remaining) : syncLocalTime();
    lookAtTime();
    lookAtAllowance();
    return shared->remaining;
}

void CoreScheduler::endSlice()
{
    grantedTicks() -= shared->remaining;
    shared->remaining = withheld = shortened = 0;
}

void CoreScheduler::passSlice()
{
    resumeSlice();
    shared->remaining = 0;
}

std::int64_t &CoreScheduler::grantedTicks()
{
    return timingAnnotationDisabled ? shared->budget : localQuantum;
}

bool CoreScheduler::isSliceOver() const
{
    return shared->remaining + withheld <= 0;
}

void CoreScheduler::pauseAfter(std::uint64_t instructions)
{
    resumeSlice();
    payAllowance();
    shared->remaining = keepWithinAllowance(withhold(shared->remaining, instructions));
}

// Of what is left of a slice, the part until the core is to look.
std::int64_t CoreScheduler::withhold(std::int64_t left, std::uint64_t instructions)
{
    const auto count = static_cast<std::uint32_t>(std::min<std::uint64_t>(instructions, 1 << 30));
    const std::int64_t ticks = timingAnnotationDisabled ? count : capped(static_cast<double>(ticksForInstructions(count)) / greatestHaste()), excess = std::max<std::int64_t>(left - ticks, 0);
    withheld += excess;
    grantedTicks() -= excess;
    return left - excess;
}

void CoreScheduler::resumeSlice()
{
    shared->remaining += withheld;
    grantedTicks() += std::exchange(withheld, 0);
}

// The slice gets shorter by so much. Returns by how much its present part does.
std::int64_t CoreScheduler::takeFromWithheld(std::int64_t excess)
{
    shortened += std::max<std::int64_t>(excess, 0);
    const std::int64_t later = std::clamp<std::int64_t>(excess, 0, withheld);
    withheld -= later;
    return std::max<std::int64_t>(excess - later, 0);
}

// ---- The allowance

void CoreScheduler::setAllowance(InstructionAllowance &newAllowance)
{
    allowance = &newAllowance;
    instructionsPaid = state->instructionCount;
}

void CoreScheduler::payAllowance()
{
    if (!allowance)
        return;
    const std::uint64_t count = state->instructionCount;
    if (count + 1 == instructionsPaid)
        return; // an instruction begins once more
    const std::uint64_t before = std::exchange(instructionsPaid, count);
    const std::uint64_t executed = count - (count < before ? 0 : before); // behind a reset a core counts anew
    allowance->left -= std::min(allowance->left, executed);
}

// What translated code may execute without looking at the time: the instructions of a page, and those that depend on a last IT instruction.
std::uint64_t CoreScheduler::longestBlock() const
{
    constexpr std::uint64_t pageSize = TranslationHolder::pageSize;
    return state->isAArch64State() ? pageSize / 4 : pageSize / 2 + 4;
}

// Translated code looks before it could run too far, but not before an instruction has been executed.
std::int64_t CoreScheduler::keepWithinAllowance(std::int64_t left)
{
    return allowance ? withhold(left, std::max(allowance->left, longestBlock() + 1) - longestBlock()) : left;
}

template <class Call>
void CoreScheduler::passTurn(const Call &call)
{
    letOthersRun(core, *this, call);
    state->memory->endWatch();
}

void CoreScheduler::lookAtAllowance()
{
    if (!allowance)
        return;
    payAllowance();
    if (allowance->left == 0 && shared->breakRequested)
        acknowledgeBreak();
    if (allowance->left == 0) {
        allowance->isUsedUp = true;
        core.watchReservations(); // anybody may store something meanwhile
        passTurn([&] { host.breakDone(this); }); // there are more when it goes on
        lookAtTime();
    }
    // Near the end, translated code still goes from one look to the next where that isn't too far.
    CoreStateContext *const context = state->currentContext();
    const bool isNear = allowance->left <= longestBlock() && !(context && context->findLongestWay() <= allowance->left);
    setRunsAlone(isNear);
    if (!isNear)
        shared->remaining = keepWithinAllowance(shared->remaining);
}

std::int64_t CoreScheduler::restartSlice(std::int64_t consumed)
{
    shared->budget = shared->remaining = shared->sliceLength;
    shortened = 0;
    betweenSlices = true;
    syncPoint(consumed);
    beginSlice();
    return shared->remaining;
}

void CoreScheduler::beginSlice()
{
    betweenSlices = false;
    withheld = 0;
    if (!timingAnnotationDisabled) {
        localTime = waitTime = 0;
        shared->remaining = refreshQuantum(true);
        return;
    }
    // The host may have set another budget meanwhile.
    shared->remaining = shared->budget;
    shared->deferredTicks = 0;
    limitSlice();
}

void CoreScheduler::endSliceAfter(std::uint64_t time, SliceEnd unit)
{
    const std::uint64_t now = host.currentTimeTicks() + getTimeAhead();
    nextEvents[unit] = time >= ~now ? 0 : now + time;
    // What comes later leaves the slice as it is, also while the core waits for its turn and the host's time passes.
    const double left = static_cast<double>(time) * (timingAnnotationDisabled ? instructionsPerTick : 1);
    if (left >= static_cast<double>(shared->remaining + withheld))
        return;
    if (timingAnnotationDisabled) {
        limitSlice();
    } else if (hasBegun && !betweenSlices && !syncNesting) { // else the end of a section sees to it
        localTime = localQuantum - shared->remaining;
        shared->remaining = refreshQuantum(false);
    }
}

std::uint64_t CoreScheduler::endSliceBehind(std::uint64_t instructions, SliceEnd unit)
{
    constexpr double never = 0x1p64;
    const double perInstruction = static_cast<double>(getCpiMul()) / getCpiDiv(), cycles = std::ceil(static_cast<double>(instructions) * perInstruction / greatestHaste());
    const double time = instructions ? cycles / perInstruction * ticksPerInstruction + 0.5 : never;
    endSliceAfter(time < never ? static_cast<std::uint64_t>(time) : ~0ull, unit);
    return cycles < never ? static_cast<std::uint64_t>(cycles) : ~0ull;
}

void CoreScheduler::endSliceWhenHostHasWaited(std::uint64_t time, SliceEnd unit)
{
    const std::uint64_t ahead = getTimeAhead();
    endSliceAfter(time > ahead ? time - ahead : 1, unit);
}

std::uint64_t CoreScheduler::timeToNextEvent() const
{
    std::uint64_t result = ~0ull;
    if (std::ranges::all_of(nextEvents, [](std::uint64_t event) { return event == 0; }))
        return result; // mostly, and then there is no time to calculate
    const std::uint64_t reached = host.currentTimeTicks(), ahead = timingAnnotationDisabled ? getTimeAhead() : static_cast<std::uint64_t>(std::max<std::int64_t>(localTime, 0));
    // The host may be about to tell of what is due now, and gets to what the core has run past when the slice ends.
    for (const std::uint64_t event : nextEvents)
        if (event && event >= reached)
            result = std::min(result, event - reached > ahead ? event - reached - ahead : 1);
    return result;
}

void CoreScheduler::limitSlice()
{
    const std::uint64_t next = timeToNextEvent();
    if (next == ~0ull)
        return;
    const std::int64_t left = capped(std::ceil(static_cast<double>(next) * (timingAnnotationDisabled ? instructionsPerTick : 1)));
    const std::int64_t excess = takeFromWithheld(shared->remaining + withheld - std::max<std::int64_t>(left, 1));
    shared->remaining -= excess;
    grantedTicks() -= excess;
}

// The core looks at its time where the slice would have ended, and goes on.
void CoreScheduler::lengthenSlice()
{
    withheld += std::exchange(shortened, 0);
    limitSlice();
}

void CoreScheduler::syncPoint(std::int64_t consumed)
{
    if (!timingAnnotationDisabled)
        requestQuantumBreak(shared->remaining, SyncReason::Delay, false);
    state->firePeriodicTrace();
    advanceHostTime(consumed);
    closeSection();
}

void CoreScheduler::closeSection()
{
    if (!timingAnnotationDisabled)
        releaseSyncRequest(false);
}

void CoreScheduler::advanceHostTime(std::int64_t instructions)
{
    // However fast the core is, time passes: nobody else would ever run.
    const std::int64_t ticks = nearest(static_cast<double>(instructions) * ticksPerInstruction);
    timeOwed = static_cast<std::uint64_t>(std::max<std::int64_t>(ticks, instructions > 0)) + timeLeftOfSleep();
    reachedTime = 0;
    if (shared->breakRequested)
        acknowledgeBreak();
    quantumStale = true;
    passOwedTime();
    waitTime = localTime;
}

// Others run before the next instruction.
void CoreScheduler::endTurn()
{
    payAllowance();
    if (state->transactionDepth)
        state->asCoreStateRuvel()->transactions->endTurn();
    state->memory->watchReservation();
}

void CoreScheduler::passOwedTime()
{
    endTurn();
    reachedTime = host.currentTimeTicks() + timeOwed;
    passTurn([&] { host.advance(std::exchange(timeOwed, 0)); });
    serveTimer();
}

void CoreScheduler::serveTimer()
{
    std::uint64_t &due = nextEvents[ByTimer];
    if (!timer || !due || due > host.currentTimeTicks())
        return;
    due = 0;
    timer->timeHasCome();
}

// Hands the local time to the host, which may take it over by property 7.
void CoreScheduler::advanceLocalTimeToHost()
{
    filteredTime = std::max(filteredTime, localTime) - localTime;
    localTimeResetPending = true;
    quantumStale = true;
    endTurn();
    // While the host catches up, timers may ask for the time: it must not count twice.
    shared->remaining = localQuantum;
    betweenSlices = true;
    reachedTime = host.currentTimeTicks() + static_cast<std::uint64_t>(std::max<std::int64_t>(localTime, 0));
    passTurn([&] { host.advance(static_cast<std::uint64_t>(std::exchange(localTime, 0))); });
    betweenSlices = false;
    if (localTimeResetPending) {
        localTimeResetPending = false;
        localTime = 0;
    }
    waitTime = localTime;
}

std::int64_t CoreScheduler::syncLocalTime()
{
    state->firePeriodicTrace();
    fireSyncTrace(localQuantum - shared->remaining, SyncReason::Periodic);
    localTime = localQuantum - shared->remaining;
    if (shared->breakRequested)
        acknowledgeBreak();
    advanceLocalTimeToHost();
    return shared->remaining = refreshQuantum(false);
}

// ---- Synchronisation sections

bool CoreScheduler::isInDebugAccess() const
{
    return state && state->isInDebugAccess();
}

bool CoreScheduler::isSyncPointDue(std::int64_t remaining) const
{
    return autoSync && remaining + withheld > minSyncLatency && localQuantum - remaining > minSyncLatency + waitTime;
}

void CoreScheduler::requestQuantumBreak(std::int64_t remaining, SyncReason reason, bool skip)
{
    if (isInDebugAccess())
        return;
    if (syncNesting++ != 0)
        return;
    if (skip || !core.hasTurn || !isSyncPointDue(remaining)) { // who has it can't wait for the core's time
        localTime = localQuantum - remaining;
        return;
    }
    fireSyncTrace(localQuantum - remaining, reason);
    localTime = localQuantum - remaining;
    advanceLocalTimeToHost();
}

void CoreScheduler::releaseSyncRequest(bool refresh)
{
    if (isInDebugAccess())
        return;
    if (--syncNesting == 0)
        shared->remaining = refreshQuantum(refresh);
    else if (refresh)
        quantumStale = true;
}

void CoreScheduler::synchronize(SyncReason reason, bool skip)
{
    if (timingAnnotationDisabled || syncNesting || isInDebugAccess())
        return;
    localTime = localQuantum - shared->remaining;
    if (!skip && core.hasTurn && isSyncPointDue(shared->remaining)) {
        fireSyncTrace(localTime, reason);
        advanceLocalTimeToHost();
    }
    shared->remaining = refreshQuantum(false);
}

std::uint64_t CoreScheduler::getTimeAhead() const
{
    std::int64_t ahead = localTime;
    if (timingAnnotationDisabled)
        ahead = nearest(static_cast<double>(shared->budget - shared->remaining) * ticksPerInstruction);
    else if (!hasBegun)
        ahead = 0;
    else if (!syncNesting)
        ahead = localQuantum - shared->remaining;
    // Debuggers find a core that waits for the host at the end of its slice. For all others it is where the host is.
    const bool isCaughtUp = betweenSlices && !isInDebugAccess();
    return static_cast<std::uint64_t>(std::max<std::int64_t>(ahead, 0)) + (isCaughtUp ? 0 : timeLeftOfSleep());
}

std::uint64_t CoreScheduler::timeAheadOfRunningCore()
{
    return runningCore ? runningCore->getTimeAhead() : 0;
}

std::uint64_t CoreScheduler::timeLeftOfSleep() const
{
    return reachedTime ? std::max(reachedTime, host.currentTimeTicks()) - host.currentTimeTicks() : 0;
}

// ---- The thread

void CoreScheduler::createThread()
{
    if (exitRequested)
        destroyThread(); // which has ended by itself
    if (thread)
        return;
    if (!sleepEvent)
        sleepEvent.reset(host.createThreadSignal((std::string(getName()) + ".thread_sleep").c_str()));
    exitRequested = false;
    thread.reset(host.createThread(getName(), this));
    if (timingAnnotationDisabled && source)
        thread->setClockSource(source);
    thread->start();
}

void CoreScheduler::destroyThread()
{
    if (!thread)
        return;
    requestStop();
    exitRequested = true;
    if (core.hasTurn)
        return; // it ends by itself
    thread.reset();
    state->setRunStateRaw(static_cast<CoreRunState>(getEffectiveRunState()));
    savedRunState = 0;
    shared->breakRequested = shared->breakTaken = false;
    hasBegun = betweenSlices = false;
    timeOwed = reachedTime = 0;
}

void CoreScheduler::requestCoreStop()
{
    if (thread)
        requestStop();
}

void CoreScheduler::run()
{
    if (exitRequested)
        return; // before it has begun: a restored core gets another thread
    core.hasTurn = true;
    setRunningCore(this);
    if (std::exchange(hasBegun, true))
        resume();
    else
        begin();
    if (state->getRunState() == CoreRunState::Unknown)
        state->setRunState(CoreRunState::Running);
    while (!exitRequested)
        if (!isClockStopped() && frequency != 0)
            runOnce();
        else
            waitWhileClockStopped();
    state->setRunState(CoreRunState::Unknown);
    core.hasTurn = false;
    setRunningCore(nullptr);
}

void CoreScheduler::beginQuantum()
{
    if (globalQuantum)
        host.setGlobalQuantum(static_cast<std::uint64_t>(capped(static_cast<double>(capped(globalQuantum)) * ticksPerInstruction)));
    localTime = filteredTime = waitTime = 0;
    quantumStale = false;
    readQuantum();
    shared->sliceLength = shared->budget = localQuantum;
    shared->remaining = refreshQuantum(false);
    shared->deferredTicks = 0;
}

void CoreScheduler::begin()
{
    if (!timingAnnotationDisabled)
        beginQuantum();
    advanceHostTime(0);
    quantumStale = false;
    if (timingAnnotationDisabled)
        limitSlice(); // a debugger may have set timers and counters before
}

// Where an earlier thread was when its state was saved.
void CoreScheduler::resume()
{
    core.watchReservations();
    if (std::exchange(stoodStill, false) && !isClockStopped() && frequency != 0)
        letOthersRun(core, *this, [&] { host.advance(0); }); // the clock runs here: it goes on with the next run
    if (timeOwed)
        passOwedTime();
    else
        serveTimer();
    state->memory->endWatch();
    if (betweenSlices)
        beginSlice();
    lookAtTime();
}

void CoreScheduler::runOnce()
{
    const auto takeBreak = [this] {
        if (shared->breakRequested)
            acknowledgeBreak();
    };
    takeBreak();
    if (exitRequested || isClockStopped()) // meanwhile
        return;
    if (annotationSwitchRequested)
        switchTimingAnnotation();
    lookAtTime();
    lookAtAllowance();
    if (exitRequested || isClockStopped())
        return;
    if (core.getPendingStepCount() == 0) {
        core.clearRunFlags();
        core.runUntilStopped();
        takeBreak();
    }
    if (const std::uint64_t steps = core.getPendingStepCount(); steps && !isClockStopped()) {
        core.clearRunFlags();
        core.stepInstructions(steps);
        takeBreak();
    }
}

void CoreScheduler::waitForWake()
{
    if (shared->breakRequested)
        acknowledgeBreak();
    quantumStale = true;
    // What it is ahead of the host passes while it waits.
    if (const std::uint64_t ahead = getTimeAhead())
        reachedTime = host.currentTimeTicks() + ahead;
    if (timingAnnotationDisabled) {
        shared->budget = shared->remaining;
    } else {
        shared->remaining = localQuantum;
        localTime = 0;
    }
    if (timer)
        timer->coreWaits();
    if (waiting) { // else its time had come
        endTurn();
        passTurn([&] { host.wait(sleepEvent.get()); });
    }
    if (!timingAnnotationDisabled) {
        localTime = static_cast<std::int64_t>(timeLeftOfSleep());
        reachedTime = 0;
    }
    waitTime = localTime;
}

void CoreScheduler::waitWhileClockStopped()
{
    core.clearRunFlags();
    const CoreRunState run = state->getRunState();
    const bool halt = run != CoreRunState::Halted && run != CoreRunState::Dormant && run != CoreRunState::Shutdown;
    if (halt) {
        savedRunState = static_cast<std::uint32_t>(run);
        state->setRunState(CoreRunState::Halted);
    }
    while ((isClockStopped() || frequency == 0) && !exitRequested) {
        waiting = true;
        if (!timingAnnotationDisabled)
            requestQuantumBreak(shared->remaining, SyncReason::Sleep, false);
        while (waiting && !exitRequested)
            waitForWake();
        closeSection();
    }
    state->setRunState(static_cast<CoreRunState>(getEffectiveRunState()));
    savedRunState = 0;
}

void CoreScheduler::sleepUntilWoken()
{
    const auto mustRun = [this] { return state->runFlags & RunFlag::LeaveTranslatedCode || state->sliceRunning || exitRequested; };
    if (mustRun())
        return;
    waiting = asleep = true;
    if (!timingAnnotationDisabled)
        requestQuantumBreak(shared->remaining, SyncReason::Sleep, false);
    while (waiting && !mustRun())
        waitForWake();
    asleep = false;
    closeSection();
    lookAtTime();
    lookAtAllowance();
}

void CoreScheduler::wakeUp()
{
    if (!waiting)
        return;
    waiting = false;
    sleepEvent->notify();
}

bool CoreScheduler::requestBreak()
{
    shared->breakRequested = true;
    shared->breakTaken = false;
    return true;
}

void CoreScheduler::requestBreakAndWake()
{
    requestBreak();
    wakeUp();
}

void CoreScheduler::clearBreak()
{
    shared->breakRequested = false;
}

bool CoreScheduler::isBreakRequested() const
{
    return shared->breakRequested;
}

bool CoreScheduler::forgetBreak()
{
    if (shared->breakTaken)
        clearBreak();
    return !shared->breakRequested;
}

void CoreScheduler::acknowledgeBreak()
{
    shared->breakTaken = true;
    letOthersRun(core, *this, [&] { host.breakDone(this); });
    shared->breakTaken = true;
    state->debugger->passHere();
}

void CoreScheduler::advanceLocalTime(std::uint64_t ticks)
{
    if (!timingAnnotationDisabled)
        return;
    addToSlice(capped(ticks) - shared->budget);
    shared->budget = capped(ticks);
    checkSlice();
}

std::uint32_t CoreScheduler::getEffectiveRunState() const
{
    const CoreRunState now = state->getRunState(); // meanwhile it may have lost its power, or got it back
    return now == CoreRunState::Halted && savedRunState ? savedRunState : static_cast<std::uint32_t>(now);
}

void CoreScheduler::setEffectiveRunState(std::uint32_t value)
{
    if (state->getRunState() == CoreRunState::Halted && savedRunState)
        savedRunState = value;
    else
        state->setRunStateRaw(static_cast<CoreRunState>(value));
}

void CoreScheduler::serialize(cp::SerializationInterface &serializer)
{
    // One that sleeps, or has just been woken, is between two instructions.
    if (serializer.is_saving() && syncNesting && !asleep && state->getRunState() == CoreRunState::Running && !state->isHalted)
        throw std::runtime_error(std::string(getName()) + " is in the middle of an access: let it run a little further");
    if (serializer.is_saving() && !timingAnnotationDisabled && hasBegun && !syncNesting)
        localTime = localQuantum - shared->remaining; // which only sections keep up to date
    std::uint32_t multiplier = clockMultiplier, divider = clockDividerValue;
    serializer.field("clock_multiplier", &multiplier);
    serializer.field("clock_divider", &divider);
    if (!serializer.is_saving()) {
        if (multiplier != clockMultiplier)
            setClockMultiplier(multiplier);
        if (divider != clockDividerValue)
            setClockDivider(divider);
    }
    serializer.field("cpi_mul", &cpiMul);
    serializer.field("cpi_div", &cpiDiv);
    serializer.field("local_time", &localTime);
    serializer.field("filtered_time", &filteredTime);
    serializer.field("local_quantum", &localQuantum);
    serializer.field("min_sync_latency", &minSyncLatency);
    serializer.field("global_quantum", &globalQuantum);
    serializer.field("wait_time", &waitTime);
    serializer.field("next_event", &nextEvents[ByTimer]);
    serializer.field("next_overflow", &nextEvents[ByMonitor]);
    serializer.field("next_peripheral_event", &nextEvents[ByPeripheral]);
    serializer.field("next_injected_fault", &nextEvents[ByFaultInjection]);
    serializer.field("time_owed", &timeOwed);
    serializer.field("reached_time", &reachedTime);
    serializer.field("has_begun", &hasBegun);
    serializer.field("between_slices", &betweenSlices);
    if (serializer.has("shortened"))
        serializer.field("shortened", &shortened);
    if (!serializer.is_saving())
        recomputeClockFactors();
    stoodStill = isClockStopped() || frequency == 0;
    if (!timingAnnotationDisabled && serializer.has("quantum_stale"))
        serializer.field("quantum_stale", &quantumStale);
    if (serializer.has("annotation_switch_requested"))
        serializer.field("annotation_switch_requested", &annotationSwitchRequested);
    if (serializer.has("stood_still"))
        serializer.field("stood_still", &stoodStill);
    if (serializer.has("cycles")) {
        serializer.field("cycles", &cycles);
        serializer.field("cycles_counted_until", &cyclesCountedUntil);
    }
}
