#pragma once

#include "Core/SystemRegisters/AccessControl.h"

#include <memory>

class CoreStateRuvel;
class TimerComponent;

// The rules that guard the registers of the generic timer, by what CNTKCTL and CNTHCTL allow the lower levels.
struct TimerAccessControls {
    using Rule = std::unique_ptr<SystemRegisterAccessControl>;

    TimerAccessControls(const CoreStateRuvel &core, const TimerComponent &timer);

    Rule cntfrq;         // only the highest exception level writes CNTFRQ
    Rule cntfrqFromUser; // EL0 may read the frequency if it may read one of the counts
    Rule cntpct, cntvct;
    Rule cntp, cntv;
    Rule cntpNested, cntvNested; // for a guest hypervisor, whose guest's timer registers are in memory
};
