#pragma once

#include "Core/SystemRegisters/AccessControl.h"

#include <array>
#include <memory>

class CoreStateRuvel;

namespace GICv3 {

class CPUInterface;

// The access rules for the registers of a CPU interface. They depend on whether an exception level uses system registers (ICC_SRE), and on
// which interrupts EL2 and EL3 take themselves.
struct CPUInterfaceAccessControls {
    using Rule = std::unique_ptr<SystemRegisterAccessControl>;

    CPUInterfaceAccessControls(const CoreStateRuvel &core, const CPUInterface &interface);

    Rule group0, group1; // registers of one group
    Rule common;         // registers that concern both groups
    Rule deactivation;
    Rule sending;        // traps to hypervisors, which send interrupts for their guests
    Rule systemRegisters;
    Rule sreEL1, sreEL2;
    std::array<std::array<Rule, 4>, 2> activePriorities; // by group and number: whether the register exists
    // In Debug state, when EL3 is closed to the debugger: hides registers if EL3 takes IRQs, FIQs, or both
    Rule hiddenWithIrqs, hiddenWithFiqs, hiddenWithBoth;
};

}
