#include "Registry/TargetInfoPravoM.h"

#include "Core/Component/Core.h"
#include "Framework/ParameterMap.h"
#include "Registry/ParameterCompletion.h"
#include "Registry/ParameterGroups.h"
#include "Registry/ParameterRow.h"

#include <algorithm>
#include <set>
#include <stdexcept>
#include <vector>

namespace {

using Info = TargetInfoPravoM;

constexpr std::uint32_t version6 = Info::Odmar | Info::Opsel | Info::Prusk, version7 = Info::Orvik | Info::Oskel | Info::Ovrat | Info::Puvel;
constexpr std::uint32_t small7 = version7 & ~Info::Ovrat;
constexpr std::uint32_t version8_1 = Info::Plovo | Info::Lobrin;
constexpr std::uint32_t mainline8 = Info::Pelko | Info::Pindro | version8_1, products8 = Info::Padwin | mainline8, version8 = products8 | Info::Sarnv8M;
constexpr std::uint32_t withVectors = version8_1 | Info::Sarnv8M, withAttributionAtReset = version8 & ~version8_1;
constexpr std::uint32_t every = version6 | version7 | version8, configurable6 = Info::Opsel | Info::Prusk;

constexpr struct {
    std::uint32_t models;
    ParameterRow row;
} parameterRows[] = {
    {Info::Oskel | Info::Ovrat | Info::Sarnv8M, flag("dovo-present", true, "Set whether the model has Dovo support")},
    {every, flag("semihosting-enable", true, "Serve semihosting calls.")},
    {every, number("semihosting-Kesto_SVC", 171, 0, 255, "Immediate of the breakpoint instruction that makes a semihosting call.")},
    {every, text("semihosting-cmd_line", "", "Command line of the program.")},
    {every, number("semihosting-heap_base", 0, 0, 0xFFFFFFFF, "Where the program's heap begins.")},
    {every, number("semihosting-heap_limit", 0x10700000, 0, 0xFFFFFFFF, "Where the program's heap ends.")},
    {every, number("semihosting-stack_base", 0x10700000, 0, 0xFFFFFFFF, "Where the program's stack begins.")},
    {every, number("semihosting-stack_limit", 0x10800000, 0, 0xFFFFFFFF, "Where the program's stack ends.")},
    {every, text("semihosting-cwd", "", "Directory in which the program opens files.")},
    {every, flag("semihosting-prefix", false, "Begin each line of the console with the name of the core.")},
    {small7, number("NUM_MPU_REGION", 8, 0, 8, "Regions of the memory protection unit.")},
    {Info::Ovrat, number("NUM_MPU_REGION", 16, 0, 16, "Regions of the memory protection unit: 0, 8 or 16.")},
    {configurable6, number("NUM_MPU_REGION", 0, 0, 8, "Regions of the memory protection unit.")},
    {products8, number("MPU_S", 8, 0, 16, "Regions of the Secure memory protection unit.")},
    {products8, number("MPU_NS", 8, 0, 16, "Regions of the Non-secure memory protection unit, or of the only one.")},
    {Info::Sarnv8M, number("MPU_TYPE_S.DREGION", 16, 0, 256, "Regions of the Secure memory protection unit.")},
    {Info::Sarnv8M, number("MPU_TYPE_NS.DREGION", 16, 0, 256, "Regions of the Non-secure memory protection unit, or of the only one.")},
    {mainline8, flag("FPU", true, "The core has a floating-point unit.")},
    {version8_1, number("MVE", 1, 0, 3, "Vectors: 0: none; 1: of integers; 2: of floating-point numbers too, if there is a floating-point unit.")},
    {withVectors, number("ID_ISAR0.CmpBranch", 3, 1, 3, "2 or more: The core has loops that cost no branches.")},
    {Info::Sarnv8M, flag("baseline", true, "The core lacks what only the mainline has.")},
    {Info::Sarnv8M, flag("enable_ovalin_extension", false, "The core has version 8.1.")},
    {Info::Sarnv8M, number("MVFR1.MVE", 2, 0, 2, "Vectors of version 8.1: 0: none; 1: of integers; 2: of floating-point numbers too.")},
    {Info::Sarnv8M, flag("mve_has_atomic_ticks", false, "A fault takes back what vector instructions have changed in its tick.")},
    {Info::Sarnv8M, flag("MVFR0.Double-precision", true, "The floating-point unit has double precision.")},
    {Info::Sarnv8M, flag("supports_unprivileged", true, "Code can run without privileges.")},
    {Info::Sarnv8M, number("CPUID", 0, 0, 0xFFFFFFFF, "Identification of the core; 0 for its own.")},
    {Info::Lobrin | Info::Sarnv8M, number("ID_ISAR5.PACBTI", 0, 0, 4, "1, 2 or 4: Functions can sign their return addresses.")},
    {withVectors, number("BEATS_PER_TICK", 2, 1, 4, "Number of beats from each in-flight vector instruction executed in 1 tick (1,2 or 4).")},
    {Info::Pelko | Info::Pindro, flag("DSP", true, "The core has the DSP extension.")},
    {mainline8, number("IRQLVL", 3, 3, 8, "Bits of a priority.")},
    {version7 | Info::Sarnv8M, number("LVL_WIDTH", 3, 3, 8, "Bits of a priority.")},
    {small7, flag("BB_PRESENT", true, "Bits of SRAM and peripherals can be accessed as words.")},
    {Info::Ovrat, number("INITVTOR", 0, 0, 0xFFFFFF80, "Where the vector table is after a reset.")},
    {mainline8, number("INITSVTOR", 0, 0, 0xFFFFFF80, "Where the Secure vector table, or the only one, is after a reset.")},
    {mainline8, number("INITNSVTOR", 0, 0, 0xFFFFFF80, "Where the Non-secure vector table is after a reset.")},
    {Info::Sarnv8M, number("INITVTOR_S", 0, 0, 0xFFFFFF80, "Where the Secure vector table, or the only one, is after a reset.")},
    {Info::Sarnv8M, number("INITVTOR_NS", 0, 0, 0xFFFFFF80, "Where the Non-secure vector table is after a reset.")},
    {Info::Padwin, number("INITVTOR", 0, 0, 0xFFFFFF80, "Where the Secure vector table, or the only one, is after a reset.")},
    {Info::Padwin, number("INITVTORNS", 0, 0, 0xFFFFFF80, "Where the Non-secure vector table is after a reset.")},
    {every, number("min_sync_level", 0, 0, 3, "force minimum syncLevel (0=off=default,1=syncState,2=postInsnIO,3=postInsnAll)", RunTime)},
    {every, number("cpi_mul", 1, 1, 0x7FFFFFFF, "Cycles for each instruction, times cpi_div.", RunTime)},
    {every, number("cpi_div", 1, 1, 0x7FFFFFFF, "Divides cpi_mul.", RunTime)},
    {version6 | Info::Padwin, flag("DBG", true, "The core has debug registers.")},
    {version6 | Info::Padwin, number("BKPT", 4, 0, 4, "Breakpoints of the core.")},
    {version6, number("WPT", 2, 0, 2, "Watchpoints of the core.")},
    {Info::Padwin, number("WPT", 4, 0, 4, "Watchpoints of the core.")},
    {Info::Orvik | Info::Puvel, number("DBGLVL", 3, 0, 3, "0: No debug; 1: Minimal debug; 2: Full debug without DWT address matching; 3: Full debug support with DWT data-comparators")},
    {Info::Oskel, number("DBGLVL", 3, 0, 4, "0: No debug; 1: Minimal debug; 2: Full debug without DWT address matching; 3: Full debug support with DWT data-comparators; 4: Debug without comparators")},
    {Info::Ovrat, number("DBGLVL", 1, 0, 1, "0: 2 DWT, 4 FPB; 1: 4 DWT, 8 FPB comparators")},
    {Info::Plovo, number("DBGLVL", 2, 0, 3, "0: No debug; 1: 2 DWT, 4 FPB; 2: 4 DWT, 8 FPB; 3: 8 DWT, 8 FPB comparators")},
    {Info::Lobrin, number("DBGLVL", 2, 1, 2, "1: 4 DWT, 4 FPB; 2: 8 DWT, 8 FPB comparators")},
    {Info::Pelko | Info::Pindro, number("DBGLVL", 2, 0, 2, "0: No debug; 1: 2 DWT, 4 FPB; 2: 4 DWT, 8 FPB comparators")},
    {small7, number("TRACE_LVL", 1, 0, 2, "0: No trace; 1: The core sends text and numbers to trace tools; 2: and its instructions")},
    {Info::Ovrat, flag("TRC", true, "The core sends text and numbers to trace tools.")},
    {Info::Sarnv8M, flag("ID_DFR0.Debug_Model_M_profile", true, "The core has debug registers.")},
    {Info::Sarnv8M, number("FP_CTRL.NUM_CODE", 8, 0, 127, "Breakpoints of the core.")},
    {Info::Sarnv8M, number("DWT_CTRL.NUMCOMP", 4, 0, 15, "Watchpoints of the core.")},
    {mainline8 | Info::Sarnv8M, flag("ITM", true, "The core sends text and numbers to trace tools.")},
    {every, number("master_id", 0, 0, 0xFFFFFFFF, "By which the bus knows the core.")},
    {Info::Ovrat, flag("DP_FLOAT", true, "The floating-point unit has double precision.")},
    {Info::Ovrat, number("dcache-size", 32768, 0, 0x100000, "Bytes of the data cache.")},
    {Info::Ovrat, number("dcache-ways", 4, 1, 64, "Ways of the data cache.")},
    {Info::Ovrat, number("icache-size", 32768, 0, 0x100000, "Bytes of the instruction cache.")},
    {Info::Ovrat, number("icache-ways", 2, 1, 64, "Ways of the instruction cache.")},
    {configurable6 | Info::Padwin, flag("VTOR", true, "The vector table can be moved.")},
    {Info::Sarnv8M, number("SAU_TYPE.SREGION", 16, 0, 256, "Regions of the security attribution unit.")},
    {products8, number("SAU", 4, 0, 8, "Regions of the security attribution unit: 0, 4 or 8.")},
    {withAttributionAtReset, flag("SAU_CTRL.ENABLE", false, "The security attribution unit is enabled after a reset.")},
    {withAttributionAtReset, flag("SAU_CTRL.ALLNS", false, "While it isn't enabled, all memory is Non-secure after a reset.")},
    {configurable6, flag("USER", true, "Code can run without privileges.")},
    {version6, flag("SYST", true, "There is a system tick timer.")},
    {Info::Padwin | Info::Sarnv8M, number("SYST", 2, 0, 2, "Include SysTick timer functionality (0=Absent, 1=Secure only, 2=Secure and NS)")},
    {configurable6, number("IRQDIS", 0, 0, 0xFFFFFFFF, "IRQ line disable mask. Bit n of this 32-bit parameter disables IRQ[n]")},
    {version8, flag("SECEXT", true, "The core has the Security Extension.")},
    {version8 & ~version8_1, flag("ignore-SCR.SLEEPONEXIT", false, "SCR.SLEEPONEXIT has no effect.")},
};

constexpr std::uint32_t vectorTableMask = 0xFFFFFF80;

// Version 8 has different names for the same in products and in the architecture's own model.
struct Names8 {
    const char *interrupts, *priorityBits, *floatingPoint, *attributedRegions, *protectedRegions[2], *vectorTables[2];
};
constexpr Names8 ofProducts{"NUMIRQ", "IRQLVL", "FPU", "SAU", {"MPU_S", "MPU_NS"}, {"INITSVTOR", "INITNSVTOR"}};
constexpr Names8 ofPadwin{"NUMIRQ", "", "", "SAU", {"MPU_S", "MPU_NS"}, {"INITVTOR", "INITVTORNS"}};
constexpr Names8 ofArchitecture{"NUM_IRQ", "LVL_WIDTH", "dovo-present", "SAU_TYPE.SREGION", {"MPU_TYPE_S.DREGION", "MPU_TYPE_NS.DREGION"}, {"INITVTOR_S", "INITVTOR_NS"}};

std::string regionParameter(std::uint32_t region, const char *field)
{
    return "SAU_REGION" + std::to_string(region) + field;
}

}

// Parameters of version 8 for each security attribution region, and for each 32 interrupts.
static void addNumbered(std::vector<ParameterRow> &parameters, std::uint32_t interrupts, std::uint32_t attributedRegions)
{
    static std::set<std::string> texts; // the rows refer to them
    constexpr std::int64_t anyWord = 0xFFFFFFFF;
    const auto keep = [](const std::string &text) { return texts.insert(text).first->c_str(); };
    for (std::uint32_t region = 0; region < attributedRegions; ++region) {
        const std::string atReset = std::to_string(region) + " at reset";
        parameters.push_back(flag(keep(regionParameter(region, ".ENABLE")), false, keep("Enable SAU region" + atReset)));
        parameters.push_back(flag(keep(regionParameter(region, ".NSC")), false, keep("Set NSC for SAU region" + atReset)));
        parameters.push_back(number(keep(regionParameter(region, ".BADDR")), 0, 0, anyWord, keep("Base address of SAU region" + atReset)));
        parameters.push_back(number(keep(regionParameter(region, ".LADDR")), 0, 0, anyWord, keep("Limit address of SAU region" + atReset)));
    }
    for (std::uint32_t word = 0; word * 32 < interrupts; ++word)
        parameters.push_back(number(keep("IRQDIS" + std::to_string(word)), 0, 0, anyWord,
                                    keep("IRQ line disable mask. Bit n of this 32-bit parameter disables IRQ[n+" + std::to_string(word * 32) + "]")));
}

ModelParts TargetInfoPravoM::getParts(const std::string &, std::uint32_t) const
{
    std::vector<ParameterRow> parameters;
    for (const auto &[models, row] : parameterRows)
        if (models & facts.model)
            parameters.push_back(row);
    const bool isVersion8 = facts.model & version8;
    parameters.push_back(number(facts.model & products8 ? "NUMIRQ" : "NUM_IRQ", facts.defaultInterrupts, facts.fewestInterrupts, facts.mostInterrupts,
                                "External interrupts."));
    if (isVersion8)
        addNumbered(parameters, facts.mostInterrupts, facts.model == Sarnv8M ? 256 : facts.model & version8_1 ? 0 : 8);
    return {{{facts.name, "", facts.description, "Core", true}, "", std::move(parameters)}};
}

// Every core reads what semihosting needs.
void TargetInfoPravoM::completeParameters(ParameterCompletion &completion, const std::string &modelName) const
{
    TargetInfoRegistryObject::completeParameters(completion, modelName);
    for (const auto group : {ParameterGroupId::CoreCommon, ParameterGroupId::UnlistedCluster, ParameterGroupId::UnlistedCore})
        completion.add("", getParameterGroup(group));
}

bool TargetInfoPravoM::isBaseline(const kq::ParameterMap &parameters) const
{
    return facts.model == Padwin || (facts.model == Sarnv8M && parameters.getBool("baseline"));
}

MProfileVariant TargetInfoPravoM::readVariant(const kq::ParameterMap &parameters) const
{
    MProfileVariant variant{.architectureVersion = facts.architectureVersion};
    variant.debug = readDebug(parameters);
    variant.hasFloatingPointSwitch = facts.model & (Oskel | Ovrat);
    variant.hasFloatingPointFlags = facts.model & (Oskel | Ovrat | mainline8);
    variant.hasProtectionSwitch = facts.model & (Opsel | Oskel | Ovrat | Prusk | Puvel);
    variant.hasVectorTableInput = facts.model == Ovrat;
    if (facts.model == Ovrat)
        variant.refusedWrites = RefusedWrites::Late;
    if (facts.model & version8) {
        variant.refusedWrites = RefusedWrites::Precise;
        variant.isBaseline = isBaseline(parameters);
        variant.hasSecurityExtension = parameters.getBool("SECEXT");
        variant.interruptPort = "irq";
        variant.nmiPort = facts.model == Sarnv8M ? "intnmi" : "nmi";
        variant.resetPort = facts.model == Padwin ? "hreset" : "sysreset";
    }
    return variant;
}

void TargetInfoPravoM::readVersion7(const kq::ParameterMap &parameters, MProfileFeatures &features) const
{
    constexpr std::uint32_t revision = 2 << 20, withFloatingPoint = 12;
    const bool isOvrat = facts.model == Ovrat, hasDsp = isOvrat || facts.model == Oskel;
    const bool hasFloatingPoint = hasDsp && parameters.getBool("dovo-present");
    features.priorityBits = parameters.getUint32("LVL_WIDTH");
    features.protectedRegions[0] = parameters.getUint32("NUM_MPU_REGION") & ~7u;
    features.hasBitBand = !isOvrat && parameters.getBool("BB_PRESENT");
    features.vectorTableMask[0] = vectorTableMask;
    features.auxiliaryControlMask = facts.model == Puvel ? 5 : 7;
    features.configurationMask = 0x31B;
    features.peripheralId = 0xBB000 | (facts.model == Orvik ? revision : 0) | (hasFloatingPoint ? withFloatingPoint : 0);
    features.popOrder = MProfileFeatures::AddressFirst;
    features.featureRegisters = {0x30, 0x200, 1 << 20, 0, 0x00100030, 0, 0x01000000, 0, 0x01101110, 0x02111000, 0x21112231, 0x01111110, 0x01310132, 0};
    if (!hasDsp)
        return;

    features.hasSignalProcessing = true;
    features.featureRegisters[9] = 0x02112000;
    features.featureRegisters[10] = isOvrat ? 0x20232231 : 0x21232231;
    features.featureRegisters[11] = 0x01111131;
    if (hasFloatingPoint) {
        features.floatingPointVersion = isOvrat ? 5 : 4;
        features.hasDoublePrecision = isOvrat && parameters.getBool("DP_FLOAT");
        features.auxiliaryControlMask |= 0x300;
    }
    if (!isOvrat)
        return;

    constexpr std::uint32_t branchPrediction = 1 << 18, dataCacheEnable = 1 << 16, instructionCacheEnable = 1 << 17;
    features.vectorTable[0] = parameters.getUint32("INITVTOR") & vectorTableMask;
    const bool hasDataCache = parameters.getUint32("dcache-size"), hasInstructionCache = parameters.getUint32("icache-size");
    if (hasDataCache || hasInstructionCache) {
        features.cacheLevels = 0x09000000 | hasDataCache << 1 | hasInstructionCache;
        features.cacheType = 0x8303C003;
    }
    features.auxiliaryControlMask = 0x1FFFEC04;
    features.configuration = branchPrediction;
    features.configurationMask = 0x11B | (hasDataCache ? dataCacheEnable : 0) | (hasInstructionCache ? instructionCacheEnable : 0);
    features.pushOrder = MProfileFeatures::Upwards;
}

void TargetInfoPravoM::readVersion8(const kq::ParameterMap &parameters, MProfileFeatures &features) const
{
    const bool isPadwin = facts.model == Padwin, isSarn = facts.model == Sarnv8M;
    const bool isBaseline = this->isBaseline(parameters), isSecure = parameters.getBool("SECEXT");
    const Names8 &names = isPadwin ? ofPadwin : isSarn ? ofArchitecture : ofProducts;
    const auto readRegions = [&](const char *name) { return parameters.getUint32(name) & (isSarn ? ~0u : ~3u); };
    features.interruptCount = parameters.getUint32(names.interrupts);
    std::uint32_t vectors = isPadwin ? 1 : features.interruptCount;
    for (std::uint32_t word = 0; word * 32 < features.interruptCount; ++word)
        features.disabledInterrupts[word] = parameters.getUint32("IRQDIS" + std::to_string(word));
    for (std::uint32_t interrupt = 0; interrupt < features.interruptCount && isPadwin; ++interrupt)
        if (!(features.disabledInterrupts[interrupt / 32] >> interrupt % 32 & 1))
            vectors = interrupt + 1;
    features.priorityBits = isBaseline ? 2 : parameters.getUint32(names.priorityBits);
    features.protectedRegions = isSecure ? std::array{readRegions(names.protectedRegions[0]), readRegions(names.protectedRegions[1])}
                                          : std::array{readRegions(names.protectedRegions[1]), 0u};
    const std::uint32_t ticks = isPadwin || isSarn ? parameters.getUint32("SYST") : 2;
    features.hasSysTick = ticks != 0;
    features.hasNonSecureSysTick = isSecure && ticks == 2;
    features.sleepsOnExit = facts.model & version8_1 || !parameters.getBool("ignore-SCR.SLEEPONEXIT");

    // The table of a core with more interrupts is larger, and so is what its address is a multiple of.
    const std::uint32_t tableMask = !isPadwin ? vectorTableMask : 0xFFFFFC00 | (vectors < 113) << 9 | (vectors < 49) << 8;
    const bool canMove = !isPadwin || parameters.getBool("VTOR");
    features.vectorTableMask = {canMove ? tableMask : 0, canMove ? tableMask : 0};
    features.vectorTable = {parameters.getUint32(names.vectorTables[0]) & vectorTableMask, parameters.getUint32(names.vectorTables[1]) & vectorTableMask};
    if (!isSecure)
        features.vectorTable[0] = features.vectorTable[1]; // the only state isn't Secure

    features.attributedRegions.resize(isSecure ? readRegions(names.attributedRegions) : 0);
    if (facts.model & withAttributionAtReset) {
        features.attributionControl = parameters.getBool("SAU_CTRL.ENABLE") | parameters.getBool("SAU_CTRL.ALLNS") << 1;
        for (std::uint32_t i = 0; i < features.attributedRegions.size(); ++i) {
            auto &[base, limit] = features.attributedRegions[i];
            base = parameters.getUint32(regionParameter(i, ".BADDR")) & ~31u;
            limit = (parameters.getUint32(regionParameter(i, ".LADDR")) & ~31u) | parameters.getBool(regionParameter(i, ".NSC")) << 1
                | parameters.getBool(regionParameter(i, ".ENABLE"));
        }
    }

    features.auxiliaryControlMask = isBaseline ? 0x20000000 : 0x20001405;
    features.configurationMask = isBaseline ? 0 : 0x51A;
    if (!isBaseline && parameters.getBool(names.floatingPoint)) {
        features.floatingPointVersion = 5;
        features.auxiliaryControlMask |= 0x200;
    }
    features.peripheralId = isBaseline ? 0xBB001 : facts.model == Pindro ? 0xBBD31 : facts.model == Plovo ? 0xBBD22 : 0xBBD21;
    features.componentId = 0xB105900D;
    features.pushOrder = isBaseline || facts.model & withVectors ? MProfileFeatures::Upwards : MProfileFeatures::AddressFirst;
    features.popOrder = MProfileFeatures::AddressFirst;
    const bool hasDsp = !isBaseline && (facts.model & withVectors || parameters.getBool("DSP"));
    const std::uint32_t securityField = isSecure << 4, debugField = isBaseline ? 0 : 2 << 20;
    features.hasSignalProcessing = hasDsp;
    features.featureRegisters = {0x30, 0x200 | securityField, debugField, 0, 0x00101F40, 0, 0x01000000, 0, 0x01101110,
                                 hasDsp ? 0x02112000u : 0x02111000u, hasDsp ? 0x20232232u : 0x20112232u, hasDsp ? 0x01111131u : 0x01111110u,
                                 0x01310132, 0};
    if (facts.model == Sarnv8M) {
        features.hasUnprivileged = parameters.getBool("supports_unprivileged");
        features.cpuid = parameters.getUint32("CPUID") ? parameters.getUint32("CPUID") : facts.cpuid;
        features.hasDoublePrecision = features.floatingPointVersion && parameters.getBool("MVFR0.Double-precision");
    }
    if (facts.model & version8_1 || (facts.model == Sarnv8M && (parameters.getBool("enable_ovalin_extension") || parameters.getUint32("ID_ISAR5.PACBTI"))))
        readVersion8_1(parameters, features);
}

void TargetInfoPravoM::readVersion8_1(const kq::ParameterMap &parameters, MProfileFeatures &features) const
{
    constexpr std::uint32_t loopControl = 1 << 19; // CCR
    const bool isSarn = facts.model == Sarnv8M;
    if (isBaseline(parameters))
        throw std::runtime_error("Parameter 'enable_ovalin_extension': version 8.1 needs the mainline, which baseline=0 gives");
    features.hasVersion8_1 = true;
    features.hasAtomicTicks = !isSarn || parameters.getBool("mve_has_atomic_ticks");
    features.hasLoops = parameters.getUint32("ID_ISAR0.CmpBranch") >= 2;
    const std::uint32_t vectors = parameters.getUint32(isSarn ? "MVFR1.MVE" : "MVE");
    features.vectorLevel = features.floatingPointVersion ? std::min(vectors, 2u) : vectors != 0;
    features.hasDoublePrecision |= !isSarn && features.floatingPointVersion;
    features.beatsPerTick = parameters.getUint32("BEATS_PER_TICK");
    if (features.beatsPerTick == 3)
        throw std::runtime_error("Parameter 'BEATS_PER_TICK': a tick has 1, 2 or 4 beats, not 3");
    features.configurationMask |= features.hasLoops ? loopControl : 0;
    features.featureRegisters[8] = features.hasLoops ? 0x01103110 : 0x01101110;
    const std::uint32_t signatures = facts.model == Plovo ? 0 : parameters.getUint32("ID_ISAR5.PACBTI");
    features.signsReturnAddresses = signatures != 0 && signatures != 3;
    features.featureRegisters[13] = features.signsReturnAddresses ? signatures << 20 : 0;
    if (features.vectorLevel || features.hasLoops)
        features.featureRegisters[1] |= parameters.getBool("SECEXT") ? 3 << 4 : 0;
}

DebugUnitM::Configuration TargetInfoPravoM::readDebug(const kq::ParameterMap &parameters) const
{
    DebugUnitM::Configuration features;
    if (facts.model & (version6 | Padwin)) {
        features.hasHalting = parameters.getBool("DBG");
        if (features.hasHalting) {
            features.breakComparators = parameters.getUint32("BKPT");
            features.watchComparators = parameters.getUint32("WPT");
        }
        for (std::uint32_t i = 0; i < features.watchComparators && facts.model == Padwin; ++i)
            features.watchIdentifiers.push_back(i % 2 ? 26 : 10);
        return features;
    }
    if (facts.model == Sarnv8M) {
        const bool hasDebug = parameters.getBool("ID_DFR0.Debug_Model_M_profile");
        features.hasHalting = hasDebug;
        features.breakComparators = hasDebug ? parameters.getUint32("FP_CTRL.NUM_CODE") : 0;
        features.watchComparators = hasDebug ? parameters.getUint32("DWT_CTRL.NUMCOMP") : 0;
        for (std::uint32_t i = 0; i < features.watchComparators; ++i)
            features.watchIdentifiers.push_back(i % 2 ? 30 : 11);
        features.hasInstrumentation = !isBaseline(parameters) && parameters.getBool("ITM");
        return features;
    }
    struct Comparators {
        std::uint32_t breaks, watches;
    };
    constexpr Comparators ofSmall7[] = {{0, 0}, {2, 1}, {6, 4}, {6, 4}, {0, 0}}, ofOvrat[] = {{4, 2}, {8, 4}}, ofMainline8[] = {{0, 0}, {4, 2}, {8, 4}, {8, 8}}, ofLobrin[] = {{0, 0}, {4, 4}, {8, 8}};
    const std::uint32_t level = parameters.getUint32("DBGLVL");
    const Comparators comparators = facts.model == Ovrat ? ofOvrat[level] : facts.model == Lobrin ? ofLobrin[level] : facts.model & mainline8 ? ofMainline8[level] : ofSmall7[level];
    features.hasHalting = level != 0 || facts.model == Ovrat;
    features.breakComparators = comparators.breaks;
    features.watchComparators = comparators.watches;
    if (facts.model & mainline8 && level)
        features.watchIdentifiers = level == 1 ? std::vector<std::uint8_t>{11, 30} : std::vector<std::uint8_t>{11, 26, 10, 30};
    while (facts.model & version8_1 && features.watchIdentifiers.size() < features.watchComparators)
        features.watchIdentifiers.push_back(features.watchIdentifiers.size() % 2 ? 30 : 11);
    features.hasInstrumentation = facts.model == Ovrat ? parameters.getBool("TRC")
        : facts.model & mainline8                      ? level && parameters.getBool("ITM")
                                                       : parameters.getUint32("TRACE_LVL") != 0;
    return features;
}

MProfileFeatures TargetInfoPravoM::readFeatures(const kq::ParameterMap &parameters) const
{
    const bool isVersion7 = facts.model & version7;
    MProfileFeatures features;
    features.cpuid = facts.cpuid;
    if (facts.model & version8) {
        readVersion8(parameters, features);
        return features;
    }
    features.interruptCount = parameters.getUint32("NUM_IRQ");
    if (isVersion7) {
        readVersion7(parameters, features);
        return features;
    }
    features.hasSysTick = parameters.getBool("SYST");
    if (facts.model & configurable6) {
        features.protectedRegions[0] = parameters.getUint32("NUM_MPU_REGION") & 8;
        features.disabledInterrupts[0] = parameters.getUint32("IRQDIS");
        features.hasUnprivileged = parameters.getBool("USER");
        features.vectorTableMask[0] = parameters.getBool("VTOR") ? vectorTableMask : 0;
    } else {
        features.hasUnprivileged = false;
    }
    features.auxiliaryControlMask = 5;
    features.peripheralId = 0xBB000;
    return features;
}

std::unique_ptr<kq::Component> TargetInfoPravoM::create(kq::SimulationContext *context, const std::string &instanceName, kq::ParameterMap &parameters) const
{
    return std::make_unique<QorSarnv7M>(instanceName, context, parameters, readFeatures(parameters), readVariant(parameters), makeCore);
}

std::span<const TargetInfoRegistryObject *const> getMProfileModels()
{
    static const TargetInfoPravoM models[] = {
        {{TargetInfoPravoM::Odmar, "QOR_Pravo-Odmar", "QOR PRAVOODMAR JX model", 1, 32, 32, 60, 0x410CC200}, Core::create},
        {{TargetInfoPravoM::Opsel, "QOR_Pravo-Opsel", "QOR PRAVOOPSEL JX model", 0, 32, 32, 60, 0x410CC601}, Core::create},
        {{TargetInfoPravoM::Orvik, "QOR_Pravo-Orvik", "QOR PRAVOORVIK JX model", 1, 240, 16, 70, 0x412FC231}, Core::create},
        {{TargetInfoPravoM::Oskel, "QOR_Pravo-Oskel", "QOR PRAVOOSKEL JX model", 1, 240, 16, 70, 0x410FC241}, Core::create},
        {{TargetInfoPravoM::Ovrat, "QOR_Pravo-Ovrat", "QOR PRAVOOVRAT JX model", 1, 240, 32, 70, 0x411FC272}, Core::create},
        {{TargetInfoPravoM::Padwin, "QOR_Pravo-Padwin", "QOR PRAVOPADWIN JX model", 0, 240, 16, 80, 0x411CD200}, Core::create},
        {{TargetInfoPravoM::Pelko, "QOR_Pravo-Pelko", "QOR PRAVOPELKO JX model", 1, 480, 32, 80, 0x411FD210}, Core::create},
        {{TargetInfoPravoM::Pindro, "QOR_Pravo-Pindro", "QOR PRAVOPINDRO JX model", 1, 480, 32, 80, 0x411FD312}, Core::create},
        {{TargetInfoPravoM::Plovo, "QOR_Pravo-Plovo", "QOR PRAVOPLOVO JX model", 1, 480, 32, 80, 0x411FD220}, Core::create},
        {{TargetInfoPravoM::Lobrin, "QOR_Lobrin", "QOR Lobrin JX model", 1, 480, 32, 80, 0x410FD220}, Core::create},
        {{TargetInfoPravoM::Sarnv8M, "QOR_Sarnv8M", "QOR Sarnv8M JX model", 0, 496, 16, 80, 0x411FC272}, Core::create},
        {{TargetInfoPravoM::Prusk, "QOR_Prusk", "QOR Prusk JX model", 0, 32, 32, 60, 0x410CC300}, Core::create},
        {{TargetInfoPravoM::Puvel, "QOR_Puvel", "QOR Puvel JX model", 1, 240, 16, 70, 0x410FC331}, Core::create},
    };
    static const auto all = [] {
        std::vector<const TargetInfoRegistryObject *> list;
        for (const TargetInfoPravoM &model : models)
            list.push_back(&model);
        return list;
    }();
    return all;
}
