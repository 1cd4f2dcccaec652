// The M-profile models of version 6: their parameters, and the cores that result from these.

#include "Models/PravoM/ModelRecord.h"

#include "Framework/ParameterMap.h"

namespace {

constexpr ParameterRow version6Rows[] = {
    flag("DBG", true, "The core has debug registers."),
    number("BKPT", 4, 0, 4, "Breakpoints of the core."),
    number("WPT", 2, 0, 2, "Watchpoints of the core."),
    flag("SYST", true, "There is a system tick timer."),
    bigEndian,
};

constexpr ParameterRow configurableRows[] = {
    inputOutputFirst,
    number("NUM_IRQ", 32, 0, 32, "External interrupts."),
    number("NUM_MPU_REGION", 0, 0, 8, "Regions of the memory protection unit."),
    flag("VTOR", true, "The vector table can be moved."),
    flag("USER", true, "Code can run without privileges."),
    number("IRQDIS", 0, 0, 0xFFFFFFFF, "IRQ line disable mask. Bit n of this 32-bit parameter disables IRQ[n]"),
};

MProfileDescription odmar(const kq::ParameterMap &parameters)
{
    MProfileDescription core{.architectureVersion = ArchitectureVersion::V6, .ports = {portsBeforeVersion8, waitAndObservation, debugPort}};
    core.features.cpuid = 0x410CC200;
    core.features.interruptCount = parameters.getUint32("NUM_IRQ");
    core.features.hasSysTick = parameters.getBool("SYST");
    core.settings.isBigEndian = parameters.getBool(bigEndian.name);
    core.features.hasUnprivileged = false;
    core.settings.fetchesVectors = false;
    core.features.peripheralId = 0xBB000;
    core.debug.hasHalting = parameters.getBool("DBG");
    if (core.debug.hasHalting) {
        core.debug.breakComparators = parameters.getUint32("BKPT");
        core.debug.watchComparators = parameters.getUint32("WPT");
    }
    return core;
}

template <std::uint32_t cpuid, std::uint32_t securityFeatures = 0>
MProfileDescription configurable(const kq::ParameterMap &parameters)
{
    MProfileDescription core = odmar(parameters);
    core.settings.securityFeatures = securityFeatures;
    core.features.auxiliaryControlMask = securityFeatures ? 5 : 0;
    core.settings.fetchesVectors = securityFeatures;
    core.ports.insert(core.ports.end(), {protectionSwitch, inputOutputPorts});
    core.hasInputOutputPort = parameters.getBool(inputOutputFirst.name);
    core.features.cpuid = cpuid;
    core.features.protectedRegions[0] = parameters.getUint32("NUM_MPU_REGION") & 8;
    core.features.disabledInterrupts[0] = parameters.getUint32("IRQDIS");
    core.features.hasUnprivileged = parameters.getBool("USER");
    core.features.vectorTableMask[0] = parameters.getBool("VTOR") ? vectorTableMask : 0;
    return core;
}

std::vector<ParameterRow> rowsOfOdmar()
{
    return join({everyCoreRows, version6Rows}, {number("NUM_IRQ", 32, 1, 32, "External interrupts."), wakeUpController});
}

std::vector<ParameterRow> rowsOfConfigurable()
{
    return join({everyCoreRows, schedulerRows, version6Rows, configurableRows}, {wakeUpController});
}

constexpr ModelRecord records[] = {
    {"QOR_Pravo-Odmar", "QOR PRAVOODMAR JX model", rowsOfOdmar, odmar},
    {"QOR_Pravo-Opsel", "QOR PRAVOOPSEL JX model", rowsOfConfigurable, configurable<0x410CC601>},
    {"QOR_Prusk", "QOR Prusk JX model", rowsOfConfigurable, configurable<0x410CC300, 1>},
};

}

const std::span<const ModelRecord> version6Models = records;
