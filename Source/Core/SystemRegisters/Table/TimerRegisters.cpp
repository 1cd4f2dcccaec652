#include "Core/SystemRegisters/Table/RegisterRow.h"
#include "HostCode/HostCallBuilder.h"

namespace registerTable {

namespace {

using Timer = TimerComponent;
using Access = TimerAccessControls;

// The system counter as the core's program sees it
template <auto get, auto read>
std::shared_ptr<RuvelSystemRegister> count(SystemRegisterAccessList access, const RegisterUnits &units)
{
    auto reg = unit<get, nullptr>(std::move(access), units);
    reg->readCount = hostRoutine<read>;
    return reg;
}

bool hasSynchronizedCounts(const CoreFeatures &features) { return features.enhancedCounterVirtualizationLevel > 0; }
bool hasPhysicalOffset(const CoreFeatures &features) { return features.hasEL2 && features.enhancedCounterVirtualizationLevel == 2; }
bool hasHostTimer(const CoreFeatures &features) { return features.hasEL2 && features.hasVirtualizationHostExtensions; }
// Cores of the R profile in AArch64 are always in Secure state, whose timer has a name of its own.
bool hasHypervisorTimer(const CoreFeatures &features) { return features.hasEL2 && !(features.isVersion8R && features.hasAArch64 && features.hasSecureEL2); }
bool hasSecureHostTimer(const CoreFeatures &features) { return hasHostTimer(features) && features.hasSecureEL2; }
bool hasNoEL2ButVersion84(const CoreFeatures &features) { return !features.hasEL2 && features.architectureVersion >= ArchitectureVersion::V8_4; }

constexpr Row rows[] = {
    {"CNTFRQ_EL0", "Counter-timer frequency", {3, 3, 14, 0, 0}, {timerRule<&Access::cntfrq>, timerRule<&Access::cntfrqFromUser>}, unit<&Timer::frequency, &Timer::frequency>},
    {"CNTPCT_EL0", "Counter-timer physical count", {3, 3, 14, 0, 1}, {el0Read, timerRule<&Access::cntpct>}, count<&Timer::getCNTPCT, &Timer::readCNTPCT>},
    {"CNTVCT_EL0", "Counter-timer virtual count", {3, 3, 14, 0, 2}, {el0Read, timerRule<&Access::cntvct>}, count<&Timer::getCNTVCT, &Timer::readCNTVCT>},
    {"CNTPCTSS_EL0", "Counter-timer physical count SS", {3, 3, 14, 0, 5}, {el0Read, timerRule<&Access::cntpct>}, count<&Timer::getCNTPCT, &Timer::readCNTPCT>, hasSynchronizedCounts},
    {"CNTVCTSS_EL0", "Counter-timer virtual count SS", {3, 3, 14, 0, 6}, {el0Read, timerRule<&Access::cntvct>}, count<&Timer::getCNTVCT, &Timer::readCNTVCT>, hasSynchronizedCounts},
    {"CNTVOFF_EL2", "Counter-timer virtual offset", {3, 4, 14, 0, 3}, {el2}, unit<&Timer::getCNTVOFF, &Timer::setCNTVOFF>, zeroWithoutEL2},
    {"CNTPOFF_EL2", "Counter-timer physical offset", {3, 4, 14, 0, 6}, {el2, toEL3WhenClear<&State::scr, Scr::ECVEn>}, unit<&Timer::physicalOffset, &Timer::physicalOffset>, hasPhysicalOffset},
    {"CNTKCTL_EL1", "Counter-timer kernel control", {3, 0, 14, 1, 0}, {el1}, unit<&Timer::getCNTKCTL, &Timer::setCNTKCTL>},
    {"CNTHCTL_EL2", "Counter-timer hypervisor control", {3, 4, 14, 1, 0}, {el2}, unit<&Timer::getCNTHCTL, &Timer::setCNTHCTL>, zeroWithoutEL2},
    {"CNTP_TVAL_EL0", "Counter-timer physical timer timer value", {3, 3, 14, 2, 0}, {timerRule<&Access::cntp>}, unit<&Timer::getTimerValue, &Timer::setTimerValue, Timer::Physical>},
    {"CNTP_CTL_EL0", "Counter-timer physical timer control", {3, 3, 14, 2, 1}, {timerRule<&Access::cntp>}, unit<&Timer::getControl, &Timer::setControl, Timer::Physical>},
    {"CNTP_CVAL_EL0", "Counter-timer physical timer compare value", {3, 3, 14, 2, 2}, {timerRule<&Access::cntp>}, unit<&Timer::getCompareValue, &Timer::setCompareValue, Timer::Physical>},
    {"CNTV_TVAL_EL0", "Counter-timer virtual timer timer value", {3, 3, 14, 3, 0}, {timerRule<&Access::cntv>}, unit<&Timer::getTimerValue, &Timer::setTimerValue, Timer::Virtual>},
    {"CNTV_CTL_EL0", "Counter-timer virtual timer control", {3, 3, 14, 3, 1}, {timerRule<&Access::cntv>}, unit<&Timer::getControl, &Timer::setControl, Timer::Virtual>},
    {"CNTV_CVAL_EL0", "Counter-timer virtual timer compare value", {3, 3, 14, 3, 2}, {timerRule<&Access::cntv>}, unit<&Timer::getCompareValue, &Timer::setCompareValue, Timer::Virtual>},
    {"CNTHP_TVAL_EL2", "Counter-timer hypervisor physical timer timer value", {3, 4, 14, 2, 0}, {el2}, unit<&Timer::getTimerValue, &Timer::setTimerValue, Timer::HypPhysical>, {hasHypervisorTimer, hasNoEL2}},
    {"CNTHP_CTL_EL2", "Counter-timer hypervisor physical timer control", {3, 4, 14, 2, 1}, {el2}, unit<&Timer::getControl, &Timer::setControl, Timer::HypPhysical>, {hasHypervisorTimer, hasNoEL2}},
    {"CNTHP_CVAL_EL2", "Counter-timer hypervisor physical timer compare value", {3, 4, 14, 2, 2}, {el2}, unit<&Timer::getCompareValue, &Timer::setCompareValue, Timer::HypPhysical>, {hasHypervisorTimer, hasNoEL2}},
    {"CNTHV_TVAL_EL2", "Counter-timer virtual timer timer value", {3, 4, 14, 3, 0}, {el2}, unit<&Timer::getTimerValue, &Timer::setTimerValue, Timer::HypVirtual>, {hasHostTimer, hasNoEL2ButHost}},
    {"CNTHV_CTL_EL2", "Counter-timer virtual timer control", {3, 4, 14, 3, 1}, {el2}, unit<&Timer::getControl, &Timer::setControl, Timer::HypVirtual>, {hasHostTimer, hasNoEL2ButHost}},
    {"CNTHV_CVAL_EL2", "Counter-timer virtual timer compare value", {3, 4, 14, 3, 2}, {el2}, unit<&Timer::getCompareValue, &Timer::setCompareValue, Timer::HypVirtual>, {hasHostTimer, hasNoEL2ButHost}},
    {"CNTHVS_TVAL_EL2", "Counter-timer secure virtual timer timer value", {3, 4, 14, 4, 0}, {secureOnly, el2, trap<&LevelAccessControls::undefIfNoSecureEl2>}, unit<&Timer::getTimerValue, &Timer::setTimerValue, Timer::SecureHypVirtual>, {hasSecureHostTimer, hasNoEL2ButVersion84}},
    {"CNTHVS_CTL_EL2", "Counter-timer secure virtual timer control", {3, 4, 14, 4, 1}, {secureOnly, el2, trap<&LevelAccessControls::undefIfNoSecureEl2>}, unit<&Timer::getControl, &Timer::setControl, Timer::SecureHypVirtual>, {hasSecureHostTimer, hasNoEL2ButVersion84}},
    {"CNTHVS_CVAL_EL2", "Counter-timer secure virtual timer compare value", {3, 4, 14, 4, 2}, {secureOnly, el2, trap<&LevelAccessControls::undefIfNoSecureEl2>}, unit<&Timer::getCompareValue, &Timer::setCompareValue, Timer::SecureHypVirtual>, {hasSecureHostTimer, hasNoEL2ButVersion84}},
    {"CNTHPS_TVAL_EL2", "Counter-timer secure hypervisor physical timer timer value", {3, 4, 14, 5, 0}, {secureOnly, el2, trap<&LevelAccessControls::undefIfNoSecureEl2>}, unit<&Timer::getTimerValue, &Timer::setTimerValue, Timer::SecureHypPhysical>, {hasSecureEL2, hasNoEL2ButVersion84}},
    {"CNTHPS_CTL_EL2", "Counter-timer secure hypervisor physical timer control", {3, 4, 14, 5, 1}, {secureOnly, el2, trap<&LevelAccessControls::undefIfNoSecureEl2>}, unit<&Timer::getControl, &Timer::setControl, Timer::SecureHypPhysical>, {hasSecureEL2, hasNoEL2ButVersion84}},
    {"CNTHPS_CVAL_EL2", "Counter-timer secure hypervisor physical timer compare value", {3, 4, 14, 5, 2}, {secureOnly, el2, trap<&LevelAccessControls::undefIfNoSecureEl2>}, unit<&Timer::getCompareValue, &Timer::setCompareValue, Timer::SecureHypPhysical>, {hasSecureEL2, hasNoEL2ButVersion84}},
    {"CNTPS_TVAL_EL1", "Counter-timer physical secure timer timer value", {3, 7, 14, 2, 0}, {el1, trap<&LevelAccessControls::cntpsControl>}, unit<&Timer::getTimerValue, &Timer::setTimerValue, Timer::SecurePhysical>, hasEL3},
    {"CNTPS_CTL_EL1", "Counter-timer physical secure timer control", {3, 7, 14, 2, 1}, {el1, trap<&LevelAccessControls::cntpsControl>}, unit<&Timer::getControl, &Timer::setControl, Timer::SecurePhysical>, hasEL3},
    {"CNTPS_CVAL_EL1", "Counter-timer physical secure timer compare value", {3, 7, 14, 2, 2}, {el1, trap<&LevelAccessControls::cntpsControl>}, unit<&Timer::getCompareValue, &Timer::setCompareValue, Timer::SecurePhysical>, hasEL3},
};

}

}

void TimerComponent::defineRegisters(const RegisterUnits &units)
{
    registerTable::defineRows(registerTable::rows, units);
}
