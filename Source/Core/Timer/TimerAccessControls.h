#pragma once

#include "Core/SystemRegisters/AccessControl.h"

#include <memory>

class CoreStateRuvel;
class TimerComponent;

// The rules that guard the registers of the generic timer, by what CNTKCTL and CNTHCTL allow the lower levels.
struct TimerAccessControls {
    using Rule = std::unique_ptr<SystemRegisterAccessControl>;

    TimerAccessControls(const CoreStateRuvel &core, const TimerComponent &timer);

    Rule cntfrq;         // only the highest level writes
    Rule cntfrqFromUser; // EL0 reads when it may read a count
    Rule cntpct, cntvct;
    Rule cntp, cntv;
    Rule cntpNested, cntvNested; // for a guest hypervisor, which has its guest's timers in memory
};
