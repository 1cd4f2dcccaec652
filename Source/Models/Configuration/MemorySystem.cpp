// Works out from a cluster's parameters what the MMUs of its cores can do, and how large their TLBs are.

#include "Models/Configuration/MemorySystem.h"

#include "Features/CoreMemoryConfiguration.h"
#include "Framework/Component.h"
#include "Framework/EnvironmentVariables.h"
#include "Framework/ParameterMap.h"
#include "Models/Configuration/ArchitectureOptions.h"
#include "Models/Configuration/ExternalAborts.h"
#include "Models/Configuration/Identification.h"
#include "Models/Configuration/TranslationRegisterMasks.h"

using Options = ArchitectureOptions;

namespace {

void configureRealms(const kq::ParameterMap &parameters, const Options &options, CoreMemoryConfiguration &memory)
{
    memory.nonShareableTaggedIsTagged = parameters.getBool("is_tagged_nsh_treated_as_tagged");
    memory.hasRealms = options.hasRealms;

    // Indexed by the parameter, so 1 selects 34 bits. A value of 4 or more is outside the table
    // and leaves level0GptBits as it was.
    static constexpr std::uint32_t level0GptBits[] = {30, 34, 36, 39};
    if (const std::uint32_t size = parameters.getUint32("rme_level0_gpt_size"); size < std::size(level0GptBits))
        memory.level0GptBits = level0GptBits[size];
    memory.refusesUnequalGranules = parameters.getBool("fault_on_misprogrammed_gpt_contig_region");
    memory.mayOpenStage2Tables = parameters.getUint32("gpccr_el3_gpcp_behaviour") == 1;
}

// When the simulation is optimized, the size comes from the environment and stage12_tlb_size is
// not read at all.
std::uint32_t mainTlbSize(const kq::ParameterMap &parameters, const Options &options)
{
    if (!options.optimizesSimulation)
        return parameters.getUint32("stage12_tlb_size");
    // Zero counts as no choice and selects 1024 entries, so the environment variable cannot ask
    // for an empty TLB.
    const auto size = static_cast<std::uint32_t>(EnvironmentVariables::getNumber("KORVEX_OPTIMIZATION_STAGE12_TLB_SIZE"));
    return size != 0 ? size : 1024;
}

void configureTlbs(const kq::ParameterMap &parameters, const Options &options, CoreMemoryConfiguration &memory)
{
    const bool conflicts = parameters.getBool("has_tlb_conflict_abort");
    const std::uint32_t instructionSize = parameters.getUint32("instruction_tlb_size"), stage1Size = parameters.getUint32("stage1_tlb_size");
    // This size also decides the extra room below: 128 entries or more get room for 65536, while
    // 127 get none.
    const std::uint32_t mainSize = mainTlbSize(parameters, options);
    memory.tlbLatency = parameters.getUint64("tlb_latency");
    // A TLB with room for a kernel and its processes makes guests much faster. Only software that forgets to invalidate translations
    // notices, unless refills are counted or traced, translations take time or the user asks for a small TLB.
    memory.mainTlb = {.present = true, .size = mainSize, .conflictAborts = conflicts, .room = mainSize >= 128 ? 65536u : 0};
    // A size of zero means that the core has no separate instruction TLB; the stage 1 TLB follows
    // the same rule, whereas the stage 2 TLB is present whatever its size.
    memory.instructionTlb = {instructionSize != 0, instructionSize, conflicts};
    memory.stage1Tlb = {stage1Size != 0, stage1Size, conflicts};
    memory.stage2Tlb = {true, parameters.getUint32("stage2_tlb_size"), conflicts};
    memory.stage1WalkCacheSize = parameters.getUint32("stage1_walkcache_size");
    memory.stage2WalkCacheSize = parameters.getUint32("stage2_walkcache_size");
    memory.walkCacheLatency = parameters.getUint64("walk_cache_latency");
    memory.descriptorLatency = parameters.getUint64("ptw_latency");
    memory.reportsNonShareableWriteBack = parameters.getBool("VAL_report_normal_nsh_wb_cacheable_access_as_error");
    memory.hidesUnknownResets = parameters.getBool("disable_unknown_update_event_on_reset");
}

// The table of address sizes, and the largest entry that the configured size reaches.
void configureAddressSizes(const kq::ParameterMap &parameters, Options &options, CoreMemoryConfiguration &memory)
{
    // A reference, so the changes below go straight into the memory configuration, and the search
    // at the end sees the finished table.
    auto &sizes = memory.physicalAddressSizes;
    sizes = {32, 36, 40, 42, 44, 48, 48, 48};
    // The test uses the size as configured, before it is rounded down below. A request for more
    // than 48 bits thus brings in the 52-bit entry even on a core older than V8_2.
    if (options.is(Options::V8_2) || options.physicalAddressBits > 48) {
        sizes[6] = 52;
        sizes[7] = parameters.getUint32("tcr_ps_reserved_value_size") == 1 ? 52 : 48;
    }
    // Keeps the largest entry that does not exceed the request: 46 bits become 44, and 50 become
    // 48. A request below 32 matches no entry and ends up as 32, the starting value.
    std::uint32_t selected = sizes[0];
    for (const std::uint32_t size : sizes)
        if (size >= selected && size <= options.physicalAddressBits)
            selected = size;
    options.physicalAddressBits = selected;
}

void configureGranules(const kq::ParameterMap &parameters, const Options &options, CoreMemoryConfiguration &memory)
{
    memory.largeVirtualAddress = resolveOptionalFeature(options.is(Options::V8_2), parameters, "has_large_va");
    // For older versions these three members keep the values they had on entry.
    if (options.is(Options::V8_2)) {
        // Large virtual addresses force the faults on, whatever tcr_txsz_undersize_should_fault
        // says.
        memory.txszUndersizeFaults = memory.largeVirtualAddress || parameters.getBool("tcr_txsz_undersize_should_fault");
        memory.tableBase52Bit = true;
        memory.checksUpperAddressBits = !parameters.getBool("ignore_large_address_top_bits_in_page_walk");
    }
    memory.granule4K = parameters.getBool("has_4k_granule");
    memory.granule16K = parameters.getBool("has_16k_granule");
    memory.granule64K = parameters.getBool("has_64k_granule");

    // Compares with the size that configureAddressSizes has already rounded. A request of 51 bits
    // has become 48 by now and rules out 52-bit output, as does a core without large virtual
    // addresses.
    const bool canOutput52Bit = options.physicalAddressBits == 52 && memory.largeVirtualAddress;
    memory.outputs52BitWith4K = parameters.getUint32("has_52bit_address_with_4k") && canOutput52Bit && memory.granule4K;
    memory.outputs52BitWith16K = parameters.getUint32("has_52bit_address_with_16k") && canOutput52Bit && memory.granule16K;
    memory.outputs52Bit = memory.outputs52BitWith4K || memory.outputs52BitWith16K;
    // A core needs at least one granule, so 4K is switched on when both others are off, even if
    // has_4k_granule is false. This comes after the 52-bit decisions, which therefore go by the
    // granules as the parameters give them.
    if (!memory.granule16K && !memory.granule64K)
        memory.granule4K = true;
}

// Realms fix the level at 2 before any parameter is read. The level in
// has_hardware_translation_table_update counts only without realms and when resolveOptionalFeature
// accepts the feature.
std::uint32_t hardwareUpdateLevel(const kq::ParameterMap &parameters, const Options &options)
{
    if (options.hasRealms)
        return 2;
    if (!resolveOptionalFeature(options.hasLargeSystemExtension, parameters, "hardware_translation_table_update_implemented"))
        return options.hasLargeSystemExtension ? 2 : 0;
    return parameters.getUint32("has_hardware_translation_table_update");
}

void configureTranslationFeatures(const kq::ParameterMap &parameters, const Options &options, CoreMemoryConfiguration &memory)
{
    // Both helpers pass on whether the core has reached the given version. Where a call follows &&
    // or ||, it is skipped once the left side has decided the result, and its parameter is then
    // not looked at.
    const auto mandatory = [&](Options::Version version, const char *name) {
        return resolveMandatoryFeature(options.is(version), parameters, name);
    };
    const auto optional = [&](Options::Version version, const char *name) {
        return resolveOptionalFeature(options.is(version), parameters, name);
    };

    memory.ttlHint = (options.hasTables || options.isRealTimeAArch64) && mandatory(Options::V8_4, "has_tlbi_ttl");
    memory.supersections = parameters.getUint32("has_supersections") != 0;

    // The limit applies unless the parameter exists and is true. Asking contains first keeps
    // getBool away from a map that lacks the entry.
    memory.limitsDataAddresses = !parameters.contains("VAL_disable_address_size_fault") || !parameters.getBool("VAL_disable_address_size_fault");
    // Has to be set before the next two members, which both read it: a nonzero value turns on the
    // hierarchical disables for AArch32 by itself, and lifts the V8_1 condition for the general
    // ones.
    memory.pageBasedHardwareAttributes = parameters.getUint32("page_based_hardware_attributes");
    memory.hierarchicalPermissionDisables = (options.is(Options::V8_1) || memory.pageBasedHardwareAttributes) && (options.hasTables || options.isRealTimeAArch32());
    memory.aarch32HierarchicalPermissionDisables = memory.pageBasedHardwareAttributes
        || (options.is(Options::V8_2) && parameters.getBool("has_aarch32_hpd"));

    // Without EL2 the VMIDs stay at 8 bits and has_16bit_vmids is not consulted.
    const bool has16BitVmids = options.hasEL2
        && resolveOptionalFeature(options.hasLargeSystemExtension, parameters, "has_16bit_vmids");
    memory.vmidBits = has16BitVmids ? 16 : 8;
    memory.asidBits = parameters.getBool("has_16bit_asids") ? 16 : 8;
    memory.hardwareUpdateLevel = hardwareUpdateLevel(parameters, options);

    memory.stage2Xnx = options.hasEL2 && mandatory(Options::V8_2, "has_stage2_xnx");
    // Builds on the member above, so a core without EL2 has neither. If EL2 or a higher level can
    // run in 32-bit state, the AArch32 form comes along without its own parameter.
    memory.stage2XnxInAArch32 = memory.stage2Xnx
        && (options.max32BitEL >= 2 || parameters.getBool("has_stage2_xnx_in_aarch32"));
    memory.commonNotPrivate = options.hasTables && mandatory(Options::V8_2, "has_common_not_private_translations");
    memory.e0pd = options.hasTables && mandatory(Options::V8_5, "has_e0pd");
    // Secure EL2 brings small page tables with it; only without it do the version and the
    // parameter decide.
    memory.smallPageTables = options.hasSecureEL2 || optional(Options::V8_4, "has_small_page_table");
    memory.blockChangeLevel = options.hasTables ? parameters.getUint32("changing_block_size_without_bbm_support") : 0;
    memory.faultsOnNt = parameters.getBool("fault_on_nT_bit_set");
    memory.addressTranslationKeepsAccessFlag = parameters.getBool("ignore_access_flag_update_by_at_ops");
    memory.useContiguousHint = parameters.getBool("use_tlb_contig_hint");
    memory.checkContiguousEntries = parameters.getBool("enable_tlb_contig_check");
    memory.checkContiguousRange = parameters.getBool("enable_address_contig_check");
    memory.comparesAttributes = parameters.getBool("check_memory_attributes");

    // Either form of authentication is enough, and the generic one is consulted only if the first
    // is missing.
    memory.hasPointerAuthentication = mandatory(Options::V8_3, "has_pointer_authentication")
        || mandatory(Options::V8_3, "has_generic_authentication");
    memory.hasTransactionalMemory = parameters.getBool("has_tme");
    memory.hasLoadStoreMultipleOrdering = optional(Options::V8_2, "has_ldm_stm_ordering_control");
    memory.hasBranchTargets = optional(Options::V8_5, "has_branch_target_exception");
}

void configureTagging(const kq::ParameterMap &parameters, kq::Component &reporter, CoreMemoryConfiguration &memory)
{
    const std::uint32_t level = parameters.getUint32("memory_tagging_support_level");
    // Level 1 gives no MTE2, but has the tag controls if has_mte_ctrl_bits_stateful is set; levels
    // 2 and 3 have both regardless of that parameter.
    memory.hasMte2 = level == 2 || level == 3;
    memory.hasTagControls = memory.hasMte2 || (level == 1 && parameters.getBool("has_mte_ctrl_bits_stateful"));

    // The comparison is exact, so "First" is invalid too. An invalid value causes a warning and
    // leaves reportsLastTagMismatch unchanged, and configuration goes on.
    const std::string reported = parameters.getString("mte_report_which_failed_address");
    if (reported == "first")
        memory.reportsLastTagMismatch = false;
    else if (reported == "last")
        memory.reportsLastTagMismatch = true;
    else
        reporter.messagef(kq::Component::Warning,
                          "%s: Parameter 'mte_report_which_failed_address' has an invalid value of:-\n     %s\nValid values are: %s\n",
                          reporter.getName().c_str(), reported.c_str(), "first, last");
}

void configureAccesses(const kq::ParameterMap &parameters, const Options &options, CoreMemoryConfiguration &memory)
{
    memory.readsWholeQuadwords = parameters.getBool("advsimd_overread");
    memory.endsReservationOnStore = parameters.getBool("exclusive_monitor_clear_on_store_from_same_master");
    memory.endsReservationOnAtomic = parameters.getBool("exclusive_monitor_clear_on_atomic_from_same_master");
    // Zero means no override, and ctrL1Ip then keeps its earlier value.
    if (const std::uint32_t l1Ip = parameters.getUint32("CTR-L1Ip-override"))
        memory.ctrL1Ip = l1Ip;
    // Before V8_1 the two counts are not read from the parameters and stay as they were on entry.
    if (options.is(Options::V8_1)) {
        memory.numberOfLORegions = parameters.getUint32("num_loregions");
        memory.numberOfLORegionDescriptors = parameters.getUint32("num_loregion_descriptors");
    }
}

}

// The order matters. configureAddressSizes rewrites the physical address size in the options, and
// configureGranules compares the result with 52. The translation features follow, and the register
// masks come after them. The members are filled in place, and several steps leave some untouched,
// so the caller's initial values in memory remain in effect there.
void configureMemorySystem(const kq::ParameterMap &parameters, Options &options, UnknownBits &unknownBits, kq::Component &reporter,
                           CoreMemoryConfiguration &memory, CoreIdentification &identification)
{
    configureIdentification(parameters, identification);
    configureExternalAborts(parameters, memory);
    configureRealms(parameters, options, memory);
    configureTlbs(parameters, options, memory);
    configureAddressSizes(parameters, options, memory);
    configureGranules(parameters, options, memory);
    configureTranslationFeatures(parameters, options, memory);
    configureTagging(parameters, reporter, memory);
    // Which bits of the translation registers software can write depends on everything above.
    configureTranslationRegisters(parameters, options, unknownBits, memory);
    configureAccesses(parameters, options, memory);
}
