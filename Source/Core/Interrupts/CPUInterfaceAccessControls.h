#pragma once

#include "Core/SystemRegisters/AccessControl.h"

#include <array>
#include <memory>

class CoreStateRuvel;

namespace GICv3 {

class CPUInterface;

// The rules that guard the registers of a CPU interface: whether a level uses system registers at all (ICC_SRE), and
// which interrupts EL2 and EL3 keep for themselves.
struct CPUInterfaceAccessControls {
    using Rule = std::unique_ptr<SystemRegisterAccessControl>;

    CPUInterfaceAccessControls(const CoreStateRuvel &core, const CPUInterface &interface);

    Rule group0, group1; // registers of one group
    Rule common;         // of both
    Rule deactivation;
    Rule sending;        // hypervisors send their guests' interrupts
    Rule systemRegisters;
    Rule sreEL1, sreEL2;
    std::array<std::array<Rule, 4>, 2> activePriorities; // whether there is such a register, by group and number
    // In Debug state, without access to EL3: for registers that it keeps with the IRQs, the FIQs, or both
    Rule hiddenWithIrqs, hiddenWithFiqs, hiddenWithBoth;
};

}
