#pragma once

#include "Core/StateM/CoreStateM.h"
#include "Models/PravoM/ProcessorM.h"
#include "Registry/ParameterRow.h"

#include <initializer_list>
#include <span>
#include <vector>

// Thrown by "describe" when parameters ask for something that the baseline of version 8 lacks. The host gets an error, and no core.
struct NeedsMainline {};

// An M-profile model: its name, its parameters, and the function that describes its core from them.
struct ModelRecord {
    const char *name, *description;
    std::vector<ParameterRow> (*parameters)();
    MProfileDescription (*describe)(const kq::ParameterMap &parameters);
};

// By version of the architecture
extern const std::span<const ModelRecord> version6Models, version7Models, version8Models;

// --- What records are made of

constexpr std::uint32_t vectorTableMask = 0xFFFFFF80;

// Indices in MProfileFeatures::featureRegisters
enum : std::uint32_t {
    ID_PFR0, ID_PFR1, ID_DFR0, ID_AFR0, ID_MMFR0, ID_MMFR1, ID_MMFR2, ID_MMFR3,
    ID_ISAR0, ID_ISAR1, ID_ISAR2, ID_ISAR3, ID_ISAR4, ID_ISAR5
};

extern const std::span<const ParameterRow> everyCoreRows;
extern const std::span<const ParameterRow> cacheWayRows; // for models with caches: their ways, and whether they hold data
extern const std::span<const ParameterRow> schedulerRows; // how long a core runs before others get their turn; not for the smallest model
// Adds tightly coupled memories at their usual addresses, that for instructions first. An impossible size is replaced, with a warning.
void addCoupledMemories(MProfileDescription &core, std::array<std::uint32_t, 2> bytes, std::array<bool, 2> areEnabled);
// A port for peripherals, by the code of its region's size; 0 for none
void addPeripheralPort(MProfileDescription &core, std::uint32_t sizeCode, bool isEnabled);
// Software has to unlock the debug units before it can write to their registers.
void addSoftwareLocks(MProfileDescription &core, bool withInstrumentation = true, bool withBreakpoints = true);
// Adds caches, which software can identify and enable. An impossible size becomes 32 KiB.
void addCaches(MProfileDescription &core, std::uint32_t dataBytes, std::uint32_t instructionBytes);

std::vector<ParameterRow> join(std::initializer_list<std::span<const ParameterRow>> tables, std::initializer_list<ParameterRow> own = {});

// For the tables in which models name their ports: one of ProcessorM's.
template <auto member, std::uint32_t first = 0>
kq::Port &modelPort(ProcessorM &core, std::uint32_t index)
{
    auto &port = core.ports.*member;
    if constexpr (requires { port[index]; })
        return port[first + index];
    else
        return port;
}

// The same for ports that the core itself drives.
template <auto member>
kq::Port &corePort(ProcessorM &core, std::uint32_t)
{
    return core.getCoreState().portsM.*member;
}

// For models whose sizes are in KiB
inline constexpr ParameterRow coupledMemoryRows[] = {
    number("itcm_size", 256, 0, 16384, "KiB of the coupled memory for instructions."),
    number("dtcm_size", 256, 0, 16384, "KiB of the coupled memory for data."),
    flag("itcm_enable", false, "That for instructions is enabled after a reset."),
    flag("dtcm_enable", false, "That for data is enabled after a reset."),
};
void readCoupledMemories(const kq::ParameterMap &parameters, MProfileDescription &core);

inline constexpr ParameterRow inputOutputFirst = flag("IOP", false, "Send all d-side transactions to the port, io_port_out. Transactions which do not match should be returned to the port, io_port_in");

// Only models of version 8 have ports for this controller.
inline constexpr ParameterRow wakeUpController = flag("WIC", true, "The core has a wake-up interrupt controller.");

inline constexpr ParameterRow bigEndian = flag("BIGENDINIT", false, "Data are big-endian after a reset.");

using MProfilePort = PortRow<ProcessorM>;
using MProfilePorts = ProcessorM::ModelPorts;

inline constexpr MProfilePort
    floatingPointSwitch[] = {{"fpudisable", 0, modelPort<&MProfilePorts::floatingPointDisable>}},
    floatingPointFlags[] = {{"fpxxc", 0, corePort<&CoreStateMPorts::floatingPointExceptions>}},
    // Ports that the oldest models of version 7 lack
    waitAndObservation[] = {
        {"cpuwait", 0, modelPort<&MProfilePorts::wait>},
        {"niden", 0, [](ProcessorM &core, std::uint32_t) -> kq::Port & { return core.getCoreState().debug->ports.enableNonInvasive; }},
    },
    // Other masters reach the coupled memories by this port.
    coupledMemoryPort[] = {{"ahbs", 0, modelPort<&MProfilePorts::coupledMemories>}},
    // For external debuggers, under the name that most models use
    debugPort[] = {{"ahbd", 0, modelPort<&MProfilePorts::debugAccesses>}},
    inputOutputPorts[] = {
        {"io_port_out", 0, modelPort<&MProfilePorts::inputOutput>},
        {"io_port_in", 0, modelPort<&MProfilePorts::otherAccesses>},
    },
    peripheralPort[] = {{"ahbp_m", 0, modelPort<&MProfilePorts::peripherals>}},
    auxiliaryFaults[] = {{"auxfault", 0, modelPort<&MProfilePorts::auxiliaryFaults>}},
    cacheValidation[] = {{"cache_validation_control", 0, modelPort<&MProfilePorts::cacheValidation>}},
    protectionSwitch[] = {{"mpudisable", 0, modelPort<&MProfilePorts::protectionDisable>}},
    portsBeforeVersion8[] = {
        {"intisr", MProfilePorts::interruptInputs, modelPort<&MProfilePorts::interrupts>},
        {"intnmi", 0, modelPort<&MProfilePorts::nmi>},
        {"sysreset", 0, modelPort<&MProfilePorts::reset>},
        {"stcalib", 0, modelPort<&MProfilePorts::tickCalibrations>},
    };
