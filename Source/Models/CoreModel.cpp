/*
 * Configures and builds a group of like cores for a cluster. The constructor narrows the cluster's
 * parameters to the group's, settles the memory configuration that its cores share and numbers the
 * threads. buildCores() then takes one core after the other: configureCore() fills the features
 * and caches that the cluster stores, and buildCore() makes the state, units, memory and registers
 * from them. Features must therefore be complete before buildCore() runs. Policies and product
 * registers are owned here, while processors work with them through pointers or references, so the
 * model has to outlive that use.
 */
#include "Models/CoreModel.h"

#include "Core/Component/PowerChannel.h"
#include "Core/Component/PowerMitigation.h"
#include "Core/Component/ProcessorCore.h"
#include "Core/Debug/PreDecoder.h"
#include "Core/Errors/CoreErrorRecords.h"
#include "Core/Interrupts/CPUInterface.h"
#include "Core/Performance/PerformanceMonitors.h"
#include "Core/State/DelayedCauses.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/SystemRegisters/IdentificationValues.h"
#include "Core/SystemRegisters/RegisterTable.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Core/Unpredictable/ArchitecturePolicy.h"
#include "Debug/ComparisonRegisters.h"
#include "Framework/Bits.h"
#include "Framework/EnvironmentVariables.h"
#include "Memory/PMSA/ProtectionUnit8.h"
#include "Memory/Processor/CoreCaches.h"
#include "Memory/VMSA/VMSA.h"
#include "Models/AuxiliaryRegisters.h"
#include "Models/Cluster.h"
#include "Models/ClusterDebug.h"
#include "Models/Configuration/ArchitectureOptions.h"
#include "Models/Configuration/Caches.h"
#include "Models/Configuration/ControlRegisters.h"
#include "Models/Configuration/Features.h"
#include "Models/Configuration/InterruptInterface.h"
#include "Models/Configuration/MemorySystem.h"
#include "Models/Configuration/RealTimeMemory.h"
#include "Models/Configuration/UnpredictableConfiguration.h"
#include "Models/MemoryErrorTraces.h"
#include "Models/ModelNames.h"
#include "Models/Pravo32/Pravo32Registers.h"
#include "Models/Pravo32/UnpredictableChoices.h"
#include "Models/Products/ProductRegisters.h"
#include "Models/ProtectionRegisters.h"
#include "Registry/ParameterGroups.h"

#include <algorithm>
#include <span>
#include <stdexcept>

// The 64-bit product that the model stands for, or whose choices the architecture's own model takes over. Null if there is none.
static const Product *productOf(const kq::ParameterMap &parameters)
{
    // cpu_profile decides if it is there, even over a valid cpu_type.
    const Product *const product = Product::find(parameters.valueOrEmpty(parameters.contains("cpu_profile") ? "cpu_profile" : "cpu_type"));
    return product && !product->get(&Product::bit) ? product : nullptr;
}

static bool isVersion8R(const kq::ParameterMap &parameters)
{
    const Product *const product = productOf(parameters);
    return parameters.getString("cpu_type") == sarnV8RModelName || (product && product->get(&Product::isRProfile));
}

static kq::ParameterMap parametersOf(std::uint32_t index, const kq::ParameterMap &cluster)
{
    kq::ParameterMap parameters = cluster.subset("subcluster" + std::to_string(index));
    // A cluster without subclusters has no parameters under this prefix; its own then serve for
    // the group.
    if (parameters.size() == 0)
        parameters = cluster;
    // Comes before the constructor reads a single value, so that counts and options already follow
    // the product's rules.
    if (const Product *const product = productOf(parameters))
        product->run(&Product::impose, parameters);
    return parameters;
}

static std::uint32_t countThreads(const kq::ParameterMap &parameters, std::uint32_t first)
{
    constexpr std::uint32_t maxThreads = 8;
    const std::uint32_t cores = parameters.getUint32("NUM_CORES"), threads = parameters.getUint32("num_thread_per_core");
    // Has to come first, since the next check divides by threads.
    if (threads == 0 || threads > maxThreads)
        throw std::runtime_error("Parameter 'num_thread_per_core': a core has 1 to 8 threads, not " + std::to_string(threads));
    // Dividing the room that is left avoids a product that could overflow. With 16 places, 4 of
    // them taken and 2 threads per core, up to 6 cores fit.
    if (cores == 0 || cores > (ClusterConfiguration::maxCores - first) / threads)
        throw std::runtime_error("Parameter 'NUM_CORES': a cluster has 1 to 16 threads in all its cores");
    return cores * threads;
}

// Groups must be constructed in ascending order of first, because numberCores() continues from the
// thread before.
CoreModel::CoreModel(Cluster &cluster, const kq::ParameterMap &ofCluster, std::uint32_t index, std::uint32_t first)
    : cluster(cluster)
    , parameters(parametersOf(index, ofCluster))
    , first(first)
    , count(countThreads(parameters, first))
    , options(parameters, cluster, isVersion8R(parameters))
    , unknownBits(options)
    , cryptoManager(cluster.getSimulationContext(), [this] { forgetTranslations(); })
    , product(productOf(parameters))
    , pravo32(findPravo32Traits(Product::find(parameters.valueOrEmpty("cpu_type"))))
    , processorMemory(cluster, count, cluster.getDomain())
{
    if (!parameters.contains("cpu_profile") && !isEnvelopeModel(parameters.getString("cpu_type")))
        throw std::runtime_error("Parameter 'cpu_type': there is no model \"" + parameters.getString("cpu_type") + "\"");

    // Also fills the identification values, which the cores' configuration needs.
    configureMemorySystem(parameters, options, unknownBits, cluster, memoryConfiguration, identification);
    if (pravo32.bit)
        pravo32.configureMemory(parameters, memoryConfiguration);
    if (options.isVersion8R) {
        // Instructions and data have different attributes while a protection unit is off, so they can't share a TLB entry.
        if (!memoryConfiguration.instructionTlb.present)
            memoryConfiguration.instructionTlb = memoryConfiguration.mainTlb;
        // Protection units have no TLB, so that parameters may give its size as 0. The model remembers the regions that it has found in one
        // all the same.
        constexpr std::uint32_t roomForRegions = 128;
        // 0 becomes 128, and 512 stays 512.
        for (TlbGeometry *const tlb : {&memoryConfiguration.mainTlb, &memoryConfiguration.instructionTlb, &memoryConfiguration.stage2Tlb})
            tlb->size = std::max(tlb->size, roomForRegions);
        memoryConfiguration.guestsNeedRegionsOfEL2 = !parameters.getBool("unpred_stage2_mpu_and_bg_disabled");
        memoryConfiguration.regionsOfLevels = {parameters.getUint32("num_protection_regions_s1"), parameters.getUint32("num_protection_regions_s2")};
        if (parameters.getBool("has_aarch64"))
            memoryConfiguration.defaultMemoryMap = readDefaultMemoryMap(parameters, cluster);
        memoryConfiguration.ownMemoriesAreNormal = product && product->get(&Product::takesOwnMemoriesForNormal);
        if (parameters.getBool("has_flash"))
            memoryConfiguration.flash = {parameters.getUint64("memory.flash_base"), parameters.getUint32("memory.flash_size")};
        memoryConfiguration.tellsContext = parameters.getBool("memory.transmit_vmid_in_user_flags");
        constexpr std::uint64_t usesTables = std::uint64_t{1} << 31;
        constexpr std::uint64_t nonSecureLeaves = std::uint64_t{1} << 30, wideVmids = std::uint64_t{1} << 19; // EL2 has no tables: few fields are left
        // Assigns instead of adding, which discards what the common setup made writable here.
        // Without AArch64 the old mask stays, and bit 31 is still settled below.
        if (parameters.getBool("has_aarch64"))
            memoryConfiguration.vtcrEl2.writable = nonSecureLeaves | wideVmids;
        memoryConfiguration.vtcrEl2.writable |= canTranslateAtEL1() ? usesTables : 0;
        // Bit 31 starts out clear even where it is writable, so a guest begins with regions rather
        // than tables until EL2 sets it.
        memoryConfiguration.vtcrEl2.value &= ~usesTables;
    }
    numberCores();
    if (cluster.getNumSubclusters() > 1)
        describeForDebuggers(index);
}

CoreModel::~CoreModel() = default;

void CoreModel::numberCores()
{
    // Continues the core numbers of the group before. If that ended with core 3 and this one has 2
    // threads per core, its threads belong to cores 4, 4, 5, 5 and have thread numbers 0, 1, 0, 1.
    const std::uint32_t threadsOfCore = parameters.getUint32("num_thread_per_core"), firstCore = first ? cluster.getCoreFeatures(first - 1).coreIndex + 1 : 0;
    for (std::uint32_t thread = 0; thread < count; ++thread) {
        CoreFeatures &features = cluster.getCoreFeatures(first + thread);
        features.clusterIndex = first + thread;
        features.coreIndex = firstCore + thread / threadsOfCore;
        features.threadIndex = thread % threadsOfCore;
        features.multithreaded = threadsOfCore > 1;
        features.clusterNumber = parameters.getUint32("CLUSTER_ID");
    }
    // Adds to the flag, since one group with threads is enough for the whole cluster.
    cluster.getClusterConfiguration().threadsSharePhysicalCore |= threadsOfCore > 1;
}

void CoreModel::describeForDebuggers(std::uint32_t index)
{
    const std::string name = "subcluster" + std::to_string(index);
    // The model keeps the view, as the cluster is given a bare pointer.
    debugInterface = std::make_unique<ClusterView>(cluster, trace, ClusterView::Group{name, first, count});
    cluster.registerOskiInterface(name, debugInterface.get());
    // Checked in the last subcluster alone. It just warns; the cores are built all the same.
    if (index + 1 == cluster.getNumSubclusters() && count > 4)
        cluster.message(cluster.getHierarchicalName()
                            + ": Total number of big cores in an Pyxen(DXM) cluster cannot be more than 4. This is not a valid Pyxen configuration, although the QV "
                              "model supports this. Refer to value passed to subclusterX.NUM_CORES param.",
                        kq::Component::Warning);
}

// Finishes one core before it starts the next, so configureCore() must not rely on the features of
// later cores beyond the numbers from numberCores().
void CoreModel::buildCores()
{
    for (std::uint32_t core = 0; core < count; ++core) {
        configureCore(core);
        buildCore(core);
    }
}

// A core's own parameters, with those that identify it.
kq::ParameterMap CoreModel::coreParameters(std::uint32_t core) const
{
    const std::uint32_t index = first + core;
    const CoreFeatures &features = cluster.getCoreFeatures(index);
    kq::ParameterMap own = parameters.subset(cluster.cpuName(index));
    if (features.multithreaded) {
        const kq::ParameterMap ofThread = own.subset("thread" + std::to_string(features.threadIndex));
        // The thread's own values replace those of its core. Thread 1, for example, gets the
        // core's parameters with those under "thread1" laid over them.
        for (const auto &[name, value] : ofThread)
            own.setFrom(name, ofThread, name);
    }

    const std::pair<const char *, std::uint64_t> defaults[] = {
        {"MIDR", identification.midr},
        {"AIDR", identification.aidr},
        {"DBGPIDR", identification.dbgpidr},
        {"CTIPIDR", identification.ctipidr},
        {"PMUPIDR", identification.pmupidr},
    };
    // The group's values fill the gaps; a core that gives its own MIDR keeps it.
    for (const auto &[name, value] : defaults)
        if (!own.contains(name))
            own.set(name, value);
    return own;
}

// Removes the bits of control registers that R-profile cores lack because they have no AArch64, or no translation tables.
static void limitToAArch32(ControlRegisterResets &registers, bool hasTables)
{
    constexpr std::uint64_t ofAArch64 = bit(Sctlr::UCI) | bit(Sctlr::E0E) | bit(Sctlr::UCT) | bit(Sctlr::DZE) | bit(Sctlr::UMA) | bit(Sctlr::SA0) | bit(Sctlr::SA);
    constexpr std::uint64_t fastInterrupts = bit(Sctlr32::FI);
    constexpr std::uint64_t remaps = bit(Sctlr32::TRE) | bit(Sctlr32::AFE), highVectors = bit(Sctlr32::V), walksAndTables = bit(Hcr::TTLB) | bit(Hcr::PTW);
    registers.sctlr.writable &= ~ofAArch64;
    // The AArch32 view of EL2 loses the AArch64 bits but gains FI, which no other mask here does.
    registers.hsctlr.writable = (registers.hsctlr.writable & ~ofAArch64) | fastInterrupts;
    registers.hcr.writable = static_cast<std::uint32_t>(registers.hcr.writable); // there is no HCR2
    if (!hasTables) {
        registers.sctlr.writable &= ~(remaps | highVectors);
        // Without tables, TRE and AFE read as 1 and can't be changed, since they were taken out of
        // the mask just before.
        registers.sctlr.value |= remaps;
        registers.hcr.writable &= ~walksAndTables; // no walks to protect, no table maintenance to trap
    }
    // Has to follow the removals above, so that no banked bit is left that software can't write.
    registers.sctlrBanked &= registers.sctlr.writable;
    // Copies mask and value, so later changes to hsctlr wouldn't reach sctlrEL2.
    registers.sctlrEL2 = registers.hsctlr;
}

// Goes from general to particular: parameters first, then the choices of the product or of
// Pravo32, then those of version 8-R. Later steps can overwrite earlier ones, so their order
// decides who wins.
void CoreModel::configureCore(std::uint32_t core)
{
    const std::uint32_t index = first + core;
    CoreFeatures &features = cluster.getCoreFeatures(index);
    CoreCacheConfiguration &caches = cluster.getCoreCaches(index);
    const kq::ParameterMap own = coreParameters(core);

    features.product = product;
    features.isVersion8R = options.isVersion8R;
    configureCoreFeatures(parameters, own, options, cluster, features);
    configureCaches(parameters, own, options, features, caches);
    configureControlRegisters(parameters, memoryConfiguration, caches, features);
    if (product) {
        // Kept because the product's step below may replace fpsid; with force-fpsid the value from
        // before comes back.
        const std::uint32_t givenFpsid = features.fpsid;
        // The core's own l2cache-size counts if it has one, even 0, which hides the group's.
        const bool hasLevel2 = (own.contains("l2cache-size") ? own : parameters).getUint32("l2cache-size") != 0, hasLevel3 = parameters.getUint32("l3cache-size") != 0;
        // The second argument codes the outer caches: 0 for none, 1 for level 2, 2 for level 3, 3
        // for both.
        product->run(&Product::configure, features, hasLevel2 | hasLevel3 << 1);
        if (own.getBool("force-fpsid"))
            features.fpsid = givenFpsid;
        if (product->get(&Product::sharesInnerDomain))
            caches.innerBoundary = caches.levelOfCoherence;
    }
    if (pravo32.bit)
        pravo32.configure(parameters, own, features, caches);
    if (options.isVersion8R) {
        constexpr std::uint64_t defaultMapForPrivileged = 1 << Sctlr::BR;
        ControlRegisterResets &registers = features.controlRegisters;
        for (RegisterReset *const reg : {&registers.sctlr, &registers.sctlrEL1, &registers.sctlrEL2, &registers.hsctlr})
            reg->writable |= defaultMapForPrivileged;
        // BR must already be in sctlr's mask at this point, because limitToAArch32() trims
        // sctlrBanked to it.
        registers.sctlrBanked |= defaultMapForPrivileged;
        if (!features.hasAArch64)
            limitToAArch32(registers, options.hasTables);
        configureRealTimeMemory(own, caches);
    }
    // Has to see the finished features, since a bit that becomes read-only later must not be given
    // an unknown value.
    markUnknownAtReset(unknownBits, features);
    cluster.readCoreConfigSignals(index, own);

    const std::string name = cluster.cpuName(index);
    // Hands over the addresses of two fields as numbers, so the features must not move while the
    // manager uses them.
    cryptoManager->addCryptoFeatureRecord(name, reinterpret_cast<std::uint64_t>(&features.cryptoFeatures));
    cryptoManager->addCryptoFeatureSlot(name, reinterpret_cast<std::uint64_t>(&features.cryptoRoutines));
}

// Called when a plug-in has brought the cryptographic instructions: drops the code that was translated without them.
void CoreModel::forgetTranslations()
{
    for (std::uint32_t core = first; core < first + count; ++core)
        cluster.getCores()[core]->getState().requestCodeCacheFlush();
}

// Mode 1 gives the core short turns, so that it sees signals at once. Environment variables override the mode.
static void setPace(ProcessorCore &processor, std::uint32_t mode)
{
    static constexpr struct {
        const char *name;
        VariableName variable;
    } settings[] = {
        {"Korvex-MaxLatency", "KORVEX_OVERRIDE_MAX_LATENCY"},
        {"Korvex-TicksPerCall", "KORVEX_OVERRIDE_TICKS_PER_CALL"},
    };
    for (const auto &[name, variable] : settings) {
        // 1 is what mode 1 uses unless the environment gives another number. In mode 0 a variable
        // of 500 sets 500, and without a variable the processor keeps its setting.
        std::uint32_t instructions = 1;
        // Text that isn't a number throws whatever the mode is.
        if (!getEnvUnsigned(variable, instructions, 1))
            throw std::invalid_argument(std::string("Environment variable \"") + variable.text + "\" isn't a number");
        if (mode == 1 || EnvironmentVariables::is_env_present(variable))
            processor.setRuntimeParameter(name, instructions);
    }
}

// A parameter of the interrupt controller interface that another feature dictates
struct ImposedSetting {
    // The group is used for messages and for the table of defaults, while parameters are addressed
    // by the bare name.
    const char *group, *name;
    std::uint32_t value;
};

static void impose(std::span<const ImposedSetting> settings, const char *reason, kq::ParameterMap &parameters, kq::Component &cluster)
{
    for (const auto &[group, name, value] : settings) {
        const std::uint32_t given = parameters.getUint32(name);
        if (given == value)
            continue;
        parameters.set(name, value);
        const std::string parameter = std::string(group) + name;
        const auto rows = getParameterGroup(ParameterGroupId::ClusterCommon);
        // Each full name in the lists of settings needs a row in this table, since the search
        // result is used directly.
        if (std::ranges::find(rows, parameter, &ParameterRow::name)->defaultValue == given) // the default: the user hasn't chosen it
            continue;
        cluster.message(parameter + " = " + std::to_string(given) + reason + parameter + " = " + std::to_string(value), 0);
    }
}

static void imposeSettingsForRealms(kq::ParameterMap &parameters, kq::Component &cluster)
{
    // mask-virtual-interrupt keeps its gicv4 name in messages, though addUnits() has copied it
    // next to the gicv3 ones.
    constexpr ImposedSetting settings[] = {{"gicv3.", "without-DS-support", 1}, {"gicv3.", "cpuintf-mmap-access-level", 2}, {"gicv4.", "mask-virtual-interrupt", 1}};
    impose(settings, " is not valid for RME. Refer to RME Specification. Proceeding with ", parameters, cluster);
}

static void imposeSettingsForVersion8R(kq::ParameterMap &parameters, kq::Component &cluster)
{
    constexpr ImposedSetting settings[] = {
        {"gicv3.", "cpuintf-mmap-access-level", 2}, {"gicv3.", "SRE-enable-action-on-mmap", 2}, {"gicv3.", "SRE-EL2-enable-RAO", 1}, {"gicv3.", "dir-trap-support", 1},
        {"gicv3.", "without-DS-support", 0}, {"gicv3.", "extended-interrupt-range-support", 1}, {"gicv3.", "local-SEIs", 0},
    };
    impose(settings, " is not valid for v8-R64. Refer GICv3.2 Specification, proceeding with ", parameters, cluster);
}

// Needs the features from configureCore(). The steps depend on each other: the state comes first,
// units and memory next, and registers last, as they refer to them all.
void CoreModel::buildCore(std::uint32_t core)
{
    const std::uint32_t index = first + core;
    CoreFeatures &features = cluster.getCoreFeatures(index);
    const CoreCacheConfiguration &caches = cluster.getCoreCaches(index);
    const kq::ParameterMap own = coreParameters(core);
    ProcessorCore &processor = cluster.getCore(index);

    processor.setParameters(own);
    // The state is made of the finished features; everything below needs it.
    processor.createState();
    CoreStateRuvel &state = *processor.getState().asCoreStateRuvel();
    const std::pair<const char *, const kq::ParameterMap &> timing[] = {{"cpi_mul", parameters}, {"cpi_div", parameters}, {"min_sync_level", own}};
    // Parameters that are absent leave the processor's own defaults in place. The two cpi values
    // come from the group, min_sync_level from the core.
    for (const auto &[name, source] : timing)
        if (source.contains(name))
            processor.setRuntimeParameter(name, source.getUint64(name));
    constexpr std::uint32_t lowLatency = 1, lockBreaking = 2;
    // Validation mode outranks scheduler_mode and asks for short turns.
    const std::uint32_t pace = parameters.isOn("PUT_INTO_VALIDATION_MODE") ? lowLatency : parameters.getUint32("scheduler_mode");
    setPace(processor, pace);
    // Mode 2 acts here alone; setPace() treats it like 0.
    state.endsTurnsInLocks = pace == lockBreaking;
    state.setResetRegisterWidth(own.getBool("CONFIG64"));
    state.writeRvbar(own.getUint64("RVBAR"));
    state.ssbsReset = parameters.getBool("pstate_ssbs_reset") && state.features.pstateSsbsType != 0;
    const bool neverWaits = parameters.getBool("treat_wfi_wfe_as_nop");
    // Either parameter is enough; the first turns both instructions into no-ops, the VAL ones one
    // at a time.
    state.treatsWfiAsNop = neverWaits || parameters.isOn("VAL_WFI_IS_NOP");
    state.treatsWfeAsNop = neverWaits || parameters.isOn("VAL_WFE_IS_NOP");
    // The processor gets a pointer; createPolicy() leaves the ownership with this model.
    processor.setUnpredictablePolicy(&createPolicy(caches, own));
    processor.createUnits(&cluster.getCounter());
    addUnits(processor, index, own);

    VMSA &mmu = processorMemory.createCoreMemory(cluster.coreInstanceName(cluster.cpuName(index), index), memoryConfiguration, caches, features).getVmsa();
    processor.attachMemory(mmu);

    processor.getSystemRegisters().setPhysicalNames(
        static_cast<RegisterAccessTraces::PhysicalNames>(parameters.getUint32("trace_physical_registers_when_host_virtualisation_enabled")));
    const IdentificationValues values = identify(features, caches);
    const RegisterUnits units{processor.getSystemRegisters(), features, state, mmu, values,
                              parameters.isOn("VAL_no_trap_CMO_to_PoC"), parameters.isOn("VAL_no_trap_CMO_to_PoU") && caches.hasCoherentInstructions()};
    // find() gives null for a core without monitors, which then has nothing to set.
    if (PerformanceMonitors *const monitor = state.find<PerformanceMonitors>())
        monitor->warnsOfNoCounters = !parameters.isOn("VAL_can_set_perf_mon_counters_to_zero");
    defineRegisters(processor, core, units, own);
    if (parameters.isOn("VAL_disable_WFE_trap_delay"))
        features.hasDelayedWfeTrap = false; // the identification registers still show the feature
}

// Makes the object that decides what the architecture leaves open.
UnpredictablePolicy &CoreModel::createPolicy(const CoreCacheConfiguration &caches, const kq::ParameterMap &own)
{
    // The choices from the parameters come first, so those made for a product or for Pravo32
    // prevail. The policy is made from the finished record.
    ArchitectureChoices choices = buildUnpredictableConfiguration(caches, memoryConfiguration, parameters, own);
    if (product)
        chooseForProduct(*product, choices);
    if (pravo32.bit)
        chooseForPravo32(pravo32.bit, choices);
    choices.isArchitectureModel = !product && !pravo32.bit;
    if (product && product->get(&Product::alignsAtomicsInLlram) && parameters.getBool("memory.has_llram")) {
        choices.alignedAtomicsBase = parameters.getUint64("memory.llram_base");
        choices.alignedAtomicsSize = parameters.getUint32("memory.llram_size");
    }
    // The list owns the object through a pointer, so the reference stays valid when more cores add
    // theirs and the list grows.
    UnpredictablePolicy &policy = *policies.emplace_back(std::make_unique<ArchitecturePolicy>(choices));
    policy.warnings.includesVersion7 = parameters.getBool("warn_unpredictable_in_v7");
    return policy;
}

void CoreModel::addUnits(ProcessorCore &processor, std::uint32_t index, const kq::ParameterMap &own)
{
    CoreStateRuvel &state = *processor.getState().asCoreStateRuvel();
    const CoreFeatures &features = state.features;
    const std::string name = cluster.getHierarchicalName() + "." + cluster.cpuName(index);
    if (features.errorRecords) {
        state.errorRecords = &state.addUnit<CoreErrorRecords>(state, *features.errorRecords, cluster.getSharedErrorRecords(), name, cluster.getSimulationContext());
        state.errorRecords->knowsAllNumbers = product && product->get(&Product::knowsAllErrorNumbers);
    }
    if (features.eventDelay || features.wakeupDelay || features.abortDelay)
        state.addUnit<DelayedCauses>(state, name, cluster.getSimulationContext());
    if (parameters.isOn("has_mpmm"))
        state.addUnit<PowerMitigation>(state);
    if (parameters.isOn("VAL_ISS_ENV"))
        state.addUnit<ComparisonRegisters>(state);
    if (parameters.isOn("VAL_has_pre_decode_interface"))
        state.addUnit<PreDecoder>(state);
    state.addUnit<PowerChannel>(state, own.isOn("enable_single_thread_at_reset")); // only cores with threads have this parameter
    // Needs both a cluster with debug units and a core with a debug backend.
    if (ClusterDebug *const debug = cluster.getDebug(); debug && state.debugBackend)
        debug->addCore(state, processor.getSystemRegisters(), own);
    if (features.hasInterruptInterface) {
        kq::ParameterMap ownParameters = parameters.subset("gicv3");
        fitInterruptInterface(ownParameters, features, index == 0 ? &cluster : nullptr);
        // Three names lie outside the gicv3 group and are copied in under bare names. This has to
        // precede the imposed settings, which look up mask-virtual-interrupt there.
        ownParameters.setFrom("mask-virtual-interrupt", parameters, "gicv4.mask-virtual-interrupt");
        ownParameters.setFrom("has_delayed_sysreg", parameters, "has_delayed_sysreg");
        ownParameters.setFrom("supports_vsgi_injection", parameters, "has-gicv4.1");
        if (features.hasRealmManagement)
            imposeSettingsForRealms(ownParameters, cluster);
        // Comes after the settings for realms, so without-DS-support would end as 0 if both
        // applied.
        if (options.isRealTimeAArch64)
            imposeSettingsForVersion8R(ownParameters, cluster);
        // The callback refers to this model, which must live as long as the unit may warn.
        state.addUnit<GICv3::CPUInterface>(ownParameters, state).warn = [this](const std::string &text) { cluster.message(text, kq::Component::Warning); };
    }
}

IdentificationValues CoreModel::identify(const CoreFeatures &features, const CoreCacheConfiguration &caches) const
{
    IdentificationValues values(features, memoryConfiguration, caches);
    if (pravo32.bit)
        pravo32.identify(values, features.midr);
    if (product) {
        // With a midr of 0x12345678 and a code of 0x41 the result is 0x12410000. A code of 0, also
        // the default, gives 0.
        const std::uint32_t code = parameters.findNumber("PMCR_IDCODE", 0u);
        values.monitors = code ? (features.midr & 0xFF000000) | (code & 0xFF) << 16 : 0; // the upper half of PMCR
    }
    if (features.isVersion8R) {
        const bool canTranslate = canTranslateAtEL1();
        values.mmfr0 = 0x00211040 | (canTranslate ? 5 : 0);
        if (!canTranslate)
            values.mmfr2 &= ~(std::uint64_t{0xF} << 16); // no TLB to maintain
        // Sets bits 51 to 48 to 0xF, while bits 55 to 52 tell the two cases apart: 2 with tables
        // at EL1, 1 without.
        values.aa64mmfr0 |= std::uint64_t{canTranslate ? 0x2Fu : 0x1Fu} << 48;
    }
    if (features.hasInterruptInterface) {
        // GICv4.1 is tested first and gives 3; otherwise gicv2-only gives 0, which shows no system
        // register interface.
        const std::uint64_t version = parameters.getBool("has-gicv4.1") ? 3 : parameters.getBool("gicv3.gicv2-only") ? 0 : 1;
        // The old field is cleared first, because an OR onto another number would mix the two: 1
        // over 2 would read 3.
        values.aa64pfr0 = (values.aa64pfr0 & ~(std::uint64_t{0xF} << 24)) | version << 24;
        values.pfr1 = (values.pfr1 & ~(std::uint64_t{0xF} << 28)) | version << 28;
    }
    return values;
}

void CoreModel::defineRegisters(ProcessorCore &processor, std::uint32_t core, const RegisterUnits &units, const kq::ParameterMap &own)
{
    CoreStateRuvel &state = units.state;
    const CoreFeatures &features = units.features;
    if (product) {
        // The last two tell whether the core is the first of the cluster and the first of its
        // group. In a second group that starts at core 4, they are false and true for its core 0.
        const SharedCells shared{cluster.getSharedRegisters(), level2Registers, static_cast<std::uint32_t>(cluster.getCores().size()), count, first + core == 0, core == 0};
        ProductRegisters &registers = *productRegisters.emplace_back(std::make_unique<ProductRegisters>(*product, parameters, shared));
        registers.report = [this](const char *text, bool isWarning) { cluster.message(text, isWarning ? kq::Component::Warning : kq::Component::Info); };
        registers.complain = [this](const std::string &text, bool isError) {
            cluster.message(isError ? cluster.getHierarchicalName() + ".PYX: " + text : text, isError ? kq::Component::Error : kq::Component::Warning);
        };
        registers.defineRegisters(units, own.getBool("SMPnAMP"));
        processor.addSavedState(registers);
    }
    const bool asksDevice = resolveOptionalFeature(features.architectureVersion >= ArchitectureVersion::V8_5, parameters, "has_external_rndr");
    // A core without EL3 gets just the warning. Otherwise the product's registers have been
    // defined by now, so a device that they connected is kept.
    if (asksDevice && !features.hasEL3)
        cluster.message("External random number generator (has_external_rndr) cannot be enabled unless EL3 is supported.External random number generator will be disabled.", kq::Component::Warning);
    else if (asksDevice && !state.externalRandomNumbers)
        state.externalRandomNumbers = [](bool) { return 0; }; // no product has connected a device: all numbers are 0
    state.addUnit<AuxiliaryRegisters>(pravo32.bit ? pravo32.revision : parameters.findNumber("REVIDR", 0u));
    defineSystemRegisters(units);
    if (features.isVersion8R) {
        defineProtectionRegisters(units, canTranslateAtEL1());
        // A level without a unit yields null and is passed over.
        for (const unsigned level : {1u, 2u})
            if (ProtectionUnit8 *const unit = units.mmu.getRegionsOfLevel(level)) {
                unit->wrapsSelection = product && product->get(&Product::wrapsRegionSelection);
                unit->ignoresRegions = parameters.isOn("VAL_ignore_mpu_region");
            }
        state.addUnit<MemoryErrorTraces>();
    }
    if (pravo32.bit) {
        // Taken before the new object is added, so it is null for the group's first core and
        // refers to that core's registers for the others.
        Pravo32Registers *const ofFirst = pravo32Registers.empty() ? nullptr : pravo32Registers.front().get();
        Pravo32Registers &registers = *pravo32Registers.emplace_back(std::make_unique<Pravo32Registers>(pravo32, parameters, own, count, ofFirst));
        // Asks when it is called instead of keeping a pointer, so it finds the shared cache as it
        // is then.
        registers.findLevel2 = [this] { return processorMemory.getSharedCache(); };
        registers.defineRegisters(units, own);
        processor.addSavedState(registers);
    }
}

// Changes the number after the cores have been numbered. clusterNumber follows in any case, while
// the identification bytes stay for a core whose MPIDR-override isn't 0.
void CoreModel::setClusterNumber(std::uint32_t number)
{
    for (std::uint32_t core = 0; core < count; ++core) {
        CoreFeatures &features = cluster.getCoreFeatures(first + core);
        features.clusterNumber = number;
        if (coreParameters(core).getUint64("MPIDR-override") == 0)
            features.setIdentificationBytes(number);
    }
}
