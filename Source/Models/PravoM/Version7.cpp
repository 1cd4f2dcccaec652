// The M-profile models of version 7: their parameters, and the cores that result from these.

#include "Models/PravoM/ModelRecord.h"
#include "Models/PravoM/UnpredictableChoices.h"

#include "Framework/ParameterMap.h"

namespace {

constexpr ParameterRow version7Rows[] = {
    number("NUM_IRQ", 16, 1, 240, "External interrupts."),
    number("LVL_WIDTH", 3, 3, 8, "Bits of a priority."),
};

constexpr ParameterRow smallRows[] = {
    bigEndian,
    number("NUM_MPU_REGION", 8, 0, 8, "Regions of the memory protection unit."),
    flag("BB_PRESENT", true, "Bits of SRAM and peripherals can be accessed as words."),
    number("TRACE_LVL", 1, 0, 2, "0: No trace; 1: The core sends text and numbers to trace tools; 2: and its instructions"),
};

// Users know the floating-point unit as Dovo.
constexpr ParameterRow floatingPoint = flag("dovo-present", true, "Set whether the model has Dovo support");

constexpr ParameterRow ovratRows[] = {
    number("NUM_IRQ", 32, 1, 240, "External interrupts."),
    number("LVL_WIDTH", 3, 3, 8, "Bits of a priority."),
    floatingPoint,
    flag("DP_FLOAT", true, "The floating-point unit has double precision."),
    number("NUM_MPU_REGION", 16, 0, 16, "Regions of the memory protection unit: 0, 8 or 16."),
    number("INITVTOR", 0, 0, 0xFFFFFF80, "Where the vector table is after a reset."),
    number("DBGLVL", 1, 0, 1, "0: 2 DWT, 4 FPB; 1: 4 DWT, 8 FPB comparators"),
    flag("TRC", true, "The core sends text and numbers to trace tools."),
    coupledMemoryRows[0], coupledMemoryRows[1], coupledMemoryRows[2], coupledMemoryRows[3],
    number("CFGAHBPSZ", 0, 0, 4, "Size of the AHBP port memory region. 0=AHBP disabled, 1=64MB, 2=128MB, 3=256MB, 4=512MB"),
    flag("INITAHBPEN", false, "The port for peripherals is enabled after a reset."),
    number("dcache-size", 32768, 0, 0x100000, "Bytes of the data cache."),
    number("icache-size", 32768, 0, 0x100000, "Bytes of the instruction cache."),
};

MProfileDescription version7(const kq::ParameterMap &parameters, std::uint32_t cpuid)
{
    MProfileDescription core{.architectureVersion = ArchitectureVersion::V7, .ports = {portsBeforeVersion8, auxiliaryFaults}};
    MProfileFeatures &features = core.features;
    core.settings.isBigEndian = parameters.getBool(bigEndian.name);
    features.cpuid = cpuid;
    features.interruptCount = parameters.getUint32("NUM_IRQ");
    features.priorityBits = parameters.getUint32("LVL_WIDTH");
    features.protectedRegions[0] = parameters.getUint32("NUM_MPU_REGION") & ~7u;
    features.vectorTableMask[0] = vectorTableMask;
    features.auxiliaryControlMask = 7;
    features.configurationMask = 0x31B;
    features.peripheralId = 0xBB000;
    features.popOrder = MProfileFeatures::AddressFirst;
    features.featureRegisters = {0x30, 0x200, 1 << 20, 0, 0x00100030, 0, 0x01000000, 0, 0x01101110, 0x02111000, 0x21112231, 0x01111110, 0x01310132, 0};
    constexpr std::uint32_t none = 0, withoutComparators = 4;
    if (const std::uint32_t level = parameters.getUint32("DBGLVL"); level == none || level == withoutComparators)
        features.featureRegisters[ID_DFR0] = 0;
    return core;
}

MProfileDescription small(const kq::ParameterMap &parameters, std::uint32_t cpuid)
{
    MProfileDescription core = version7(parameters, cpuid);
    core.features.hasBitBand = parameters.getBool("BB_PRESENT");
    const std::uint32_t level = parameters.getUint32("DBGLVL");
    const bool hasMany = level == 2 || level == 3;
    core.debug.hasHalting = level != 0;
    core.debug.breakComparators = hasMany ? 6 : level == 1 ? 2 : 0;
    core.debug.watchComparators = hasMany ? 4 : level == 1 ? 1 : 0;
    core.debug.replacesCode = level != 0 && level != 4;
    core.debug.literalComparators = hasMany ? 2 : 0;
    core.debug.hasInstrumentation = core.debug.hasTracePort = parameters.getUint32("TRACE_LVL") != 0;
    core.debug.hasCycleCounter = core.debug.hasProfileCounters = core.debug.hasTracePort;
    core.features.ignoresUnknownRegions = true;
    core.settings.keepsFaultAddress = true;
    core.unpredictable = chooseStatusAccesses(false);
    return core;
}

// Adds instructions for signal processing, and floating point unless its version is 0.
void addCalculations(MProfileFeatures &features, std::uint32_t floatingPointVersion)
{
    constexpr std::uint32_t withFloatingPoint = 12;
    features.hasSignalProcessing = true;
    features.featureRegisters[ID_ISAR1] = 0x02112000;
    features.featureRegisters[ID_ISAR2] = 0x21232231;
    features.featureRegisters[ID_ISAR3] = 0x01111131;
    features.floatingPointVersion = floatingPointVersion;
    if (floatingPointVersion) {
        features.peripheralId |= withFloatingPoint;
        features.auxiliaryControlMask |= 0x300;
    }
}

// Adds the port by which external debuggers access memory. Newer models have "debugPort", with another name and identification.
void addOldDebugPort(MProfileDescription &core)
{
    static constexpr MProfilePort port[] = {{"ahb_ap", 0, modelPort<&MProfilePorts::debugAccesses>}};
    core.ports.push_back(port);
    core.accessPortId = 0x24770011;
}

MProfileDescription orvik(const kq::ParameterMap &parameters)
{
    constexpr std::uint32_t revision = 2 << 20;
    MProfileDescription core = small(parameters, 0x412FC231);
    addOldDebugPort(core);
    core.features.peripheralId |= revision;
    core.features.romTableId |= 0x4C3 | revision;
    return core;
}

MProfileDescription oskel(const kq::ParameterMap &parameters)
{
    MProfileDescription core = small(parameters, 0x410FC241);
    addOldDebugPort(core);
    core.ports.insert(core.ports.end(), {floatingPointSwitch, floatingPointFlags, protectionSwitch});
    core.features.romTableId |= 0x4C4;
    core.unpredictable = chooseStatusAccesses(true);
    addCalculations(core.features, parameters.getBool("dovo-present") ? 4 : 0);
    return core;
}

MProfileDescription puvel(const kq::ParameterMap &parameters)
{
    MProfileDescription core = small(parameters, 0x410FC331);
    core.ports.insert(core.ports.end(), {protectionSwitch, debugPort});
    core.features.auxiliaryControlMask = 5;
    core.settings.securityFeatures = 3;
    addSoftwareLocks(core);
    return core;
}

MProfileDescription ovrat(const kq::ParameterMap &parameters)
{
    static constexpr MProfilePort vectorTableInput[] = {{"initvtor", 0, modelPort<&MProfilePorts::vectorTables>}};
    constexpr std::uint32_t branchPrediction = 1 << 18;
    MProfileDescription core = version7(parameters, 0x411FC272);
    MProfileFeatures &features = core.features;
    core.ports.insert(core.ports.end(), {floatingPointSwitch, floatingPointFlags, protectionSwitch, vectorTableInput, waitAndObservation, debugPort, cacheValidation});
    core.busErrors = core.withRefusedWrites(BusErrors::Late);
    core.settings.tellsRefusedStoresLate = true;
    core.settings.hasAuxiliaryFaults = core.settings.stacksPrecisely = false;
    addCalculations(features, parameters.getBool("dovo-present") ? 5 : 0);
    features.hasDoublePrecision = features.floatingPointVersion && parameters.getBool("DP_FLOAT");
    features.featureRegisters[ID_ISAR2] = 0x20232231;
    features.vectorTable[0] = parameters.getUint32("INITVTOR") & vectorTableMask;
    features.auxiliaryControlMask = 0x1FFFEC04;
    features.configuration = branchPrediction;
    features.configurationMask = 0x11B;
    addCaches(core, parameters.getUint32("dcache-size"), parameters.getUint32("icache-size"));
    core.unpredictable = chooseDecoding(FixedBitsMatter | BranchesWithinItBlock | StoredBasesAreUndefined | EmptyFieldsAreUndefined | OverlapsAreUndefined | InvalidItIsUndefined, "", core.warnings);
    features.pushOrder = MProfileFeatures::Upwards;

    static constexpr MProfilePort peripheralEnable[] = {{"initahbpen", 0, modelPort<&MProfilePorts::peripheralPortEnable>}};
    readCoupledMemories(parameters, core);
    core.ports.push_back(coupledMemoryPort);
    addPeripheralPort(core, parameters.getUint32("CFGAHBPSZ"), parameters.getBool("INITAHBPEN"));
    core.ports.push_back(peripheralEnable);

    const bool hasAllComparators = parameters.getUint32("DBGLVL");
    core.debug = {.hasHalting = true, .breakComparators = hasAllComparators ? 8u : 4u, .watchComparators = hasAllComparators ? 4u : 2u};
    core.debug.hasInstrumentation = parameters.getBool("TRC");
    core.debug.hasCycleCounter = core.debug.hasProfileCounters = core.debug.hasTracePort = true;
    addSoftwareLocks(core);
    return core;
}

std::vector<ParameterRow> rowsOfSmall()
{
    return join({everyCoreRows, schedulerRows, version7Rows, smallRows},
                {wakeUpController, number("DBGLVL", 3, 0, 3, "0: No debug; 1: Minimal debug; 2: Full debug without DWT address matching; 3: Full debug support with DWT data-comparators")});
}

std::vector<ParameterRow> rowsOfOskel()
{
    return join({everyCoreRows, schedulerRows, version7Rows, smallRows},
                {wakeUpController, floatingPoint,
                 number("DBGLVL", 3, 0, 4, "0: No debug; 1: Minimal debug; 2: Full debug without DWT address matching; 3: Full debug support with DWT data-comparators; 4: Debug without comparators")});
}

std::vector<ParameterRow> rowsOfOvrat()
{
    return join({everyCoreRows, schedulerRows, ovratRows, cacheWayRows}, {bigEndian, wakeUpController});
}

constexpr ModelRecord records[] = {
    {"QOR_Pravo-Orvik", "QOR PRAVOORVIK JX model", rowsOfSmall, orvik},
    {"QOR_Pravo-Oskel", "QOR PRAVOOSKEL JX model", rowsOfOskel, oskel},
    {"QOR_Pravo-Ovrat", "QOR PRAVOOVRAT JX model", rowsOfOvrat, ovrat},
    {"QOR_Puvel", "QOR Puvel JX model", rowsOfSmall, puvel},
};

}

const std::span<const ModelRecord> version7Models = records;
