#include "Core/StateM/TestBenchPortsM.h"

#include "Core/StateM/CoreStateM.h"
#include "Core/StateM/ErrorRecordsM.h"

#include <utility>

TestBenchPortsM::TestBenchPortsM(CoreStateM &core)
    : core(core)
{
    error.setValue.addBehaviour<&TestBenchPortsM::onError>(this);
    failedAccess.getValue.addBehaviour<&TestBenchPortsM::takeFailedAccess>(this);
    impreciseAbort.setValue.addBehaviour<&TestBenchPortsM::onImpreciseAbort>(this);
    programCounter.getValue.addBehaviour<&TestBenchPortsM::readProgramCounter>(this);
    monitorsEnable.setValue.addBehaviour<&TestBenchPortsM::onMonitorsEnable>(this);
    wakeUpEnable.setValue.addBehaviour<&TestBenchPortsM::onWakeUpEnable>(this);
}

void TestBenchPortsM::onError(std::uint64_t word)
{
    constexpr std::uint64_t isSilent = std::uint64_t{1} << 48;
    if (!core.errorRecords)
        return;
    const auto type = static_cast<ras::ErrorType>(word >> 40 & 0xFF);
    const auto address = static_cast<std::uint32_t>(word);
    const ErrorRecordsM::Consequences consequences = core.errorRecords->record({static_cast<std::uint32_t>(word >> 32 & 0xFF), type, address}, !(word & isSilent));
    for (const std::uint32_t interrupt : consequences.interrupts) {
        core.setExceptionInput(mexception::FirstInterrupt + interrupt, true);
        core.setExceptionInput(mexception::FirstInterrupt + interrupt, false);
    }
    const bool isLost = type == ras::ErrorType::Uncontainable || type == ras::ErrorType::Unrecoverable;
    hasFailedAccess = consequences.failsAccess && (type == ras::ErrorType::Restartable || type == ras::ErrorType::Recoverable);
    if (consequences.failsAccess && isLost)
        core.signalBusFault(address);
}

void TestBenchPortsM::onImpreciseAbort(std::uint32_t)
{
    core.signalAsyncAbort();
}

kq::Signal::State TestBenchPortsM::takeFailedAccess()
{
    return std::exchange(hasFailedAccess, false) ? kq::Signal::Set : kq::Signal::Clear;
}

std::uint32_t TestBenchPortsM::readProgramCounter()
{
    return static_cast<std::uint32_t>(core.pc) & ~1u;
}

void TestBenchPortsM::onMonitorsEnable(kq::Signal::State level)
{
    core.eventTrace.signalChanged(EventTraceM::MonitorsEnable, level == kq::Signal::Set);
}

void TestBenchPortsM::onWakeUpEnable(kq::Signal::State level)
{
    core.eventTrace.signalChanged(EventTraceM::WakeUpPermission, level == kq::Signal::Set);
    core.mayWakeUp = level == kq::Signal::Set;
    if (core.mayWakeUp)
        core.wakeScheduler();
}
