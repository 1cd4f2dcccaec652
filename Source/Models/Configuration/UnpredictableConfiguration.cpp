/*
 * Gathers what a core does in UNPREDICTABLE cases, and lets a later chooser change it. Two tables
 * pair parameter names with members of the record, one for booleans and one for numbers.
 * buildUnpredictableConfiguration() walks them to read the parameters and stores reconsider() in
 * the record; whoever holds the record can call that to walk the same tables again, handing the
 * present values to a chooser. A parameter added to a table is thus covered in both passes.
 */
#include "Models/Configuration/UnpredictableConfiguration.h"

#include "Core/Unpredictable/ArchitecturePolicy.h"
#include "Features/CoreCacheConfiguration.h"
#include "Features/CoreMemoryConfiguration.h"
#include "Framework/ParameterMap.h"

#include <algorithm>

namespace {

struct Flag {
    const char *parameter;
    // A pointer to a member, so that one loop can assign whichever field the row names.
    bool ArchitectureChoices::*field;
};

constexpr Flag flags[] = {
    {"has_unsupported_exclusive_fault", &ArchitectureChoices::hasUnsupportedExclusiveFault},
    {"has_synchronous_load_atomics", &ArchitectureChoices::loadAtomicsAbortAtOnce},
    {"has_synchronous_store_atomics", &ArchitectureChoices::storeAtomicsAbortAtOnce},
    {"unpred_tsize_aborts", &ArchitectureChoices::tsizeAborts},
    {"unpred_tsize_pamax_aborts", &ArchitectureChoices::tsizePamaxAborts},
    {"itd_conditional_instructions_are_32bit", &ArchitectureChoices::joinsIfThenWithNext},
    {"force_align_pc", &ArchitectureChoices::alignsBranches},
    {"tlbi_invalid_xt_behave_as_undef", &ArchitectureChoices::tlbiInvalidXtBehavesAsUndef},
    {"unpred_mte_tag_store_to_device_mem_as_alignment_fault", &ArchitectureChoices::mteTagStoreToDeviceFaults},
    {"mops_setg_unaligned_does_mismatch_fault", &ArchitectureChoices::mopsSetgUnalignedMismatchFault},
};

struct Number {
    const char *parameter;
    std::uint32_t ArchitectureChoices::*field;
};

constexpr Number numbers[] = {
    {"unpred_vncr_el2_ress_mismatch", &ArchitectureChoices::vncrUpperBitsMismatch},
    {"unpred_nested_virtualization_nv_behaviour", &ArchitectureChoices::nestedVirtualizationNv},
    {"unpred_load_single_reg_overlap_with_wb", &ArchitectureChoices::loadWritebackOverlap},
    {"unpred_store_pair_and_single_reg_overlap_with_wb", &ArchitectureChoices::storeWritebackOverlap},
    {"unpred_store_exclusive_base_overlap", &ArchitectureChoices::storeExclusiveBaseOverlap},
    {"unpredictable_exclusive_abort_memtype", &ArchitectureChoices::exclusiveAbortMemtype},
    {"watchpoint-log2secondary_restriction", &ArchitectureChoices::log2WatchpointUnit},
    {"unsupported_atomic_fault_type", &ArchitectureChoices::unsupportedAtomicFault},
    {"mops_cpy_block_size", &ArchitectureChoices::mopsCopyBlockSize},
    {"mops_cpy_pre_size", &ArchitectureChoices::mopsCopyPreSize},
    {"mops_cpy_post_size", &ArchitectureChoices::mopsCopyPostSize},
    {"mops_set_block_size", &ArchitectureChoices::mopsSetBlockSize},
    {"mops_set_pre_size", &ArchitectureChoices::mopsSetPreSize},
    {"mops_set_post_size", &ArchitectureChoices::mopsSetPostSize},
};

// Offers the chooser each parameter's name and present value and stores the answer, so a chooser
// that returns its second argument changes nothing.
void reconsider(ArchitectureChoices &configuration, const UnpredictablePolicy::Chooser &choose)
{
    for (const auto &[parameter, field] : flags)
        configuration.*field = choose(parameter, configuration.*field) != 0;
    for (const auto &[parameter, field] : numbers)
        configuration.*field = static_cast<std::uint32_t>(choose(parameter, configuration.*field));
    // Not in the table, because its value comes from the core's parameters and the table is read
    // from the cluster's.
    configuration.maskedWatchpoint = static_cast<std::uint32_t>(choose("unpredictable_WPMASKANDBAS", configuration.maskedWatchpoint));
}

}

ArchitectureChoices buildUnpredictableConfiguration(const CoreCacheConfiguration &caches,
                                                                const CoreMemoryConfiguration &memory,
                                                                const kq::ParameterMap &clusterParameters, const kq::ParameterMap &coreParameters)
{
    ArchitectureChoices configuration;
    configuration.reconsider = reconsider;
    configuration.maskedWatchpoint = coreParameters.getUint32("unpredictable_WPMASKANDBAS");
    // The next fields come from the finished records, not from parameters, and reconsider() leaves
    // them alone.
    configuration.unalignedDeviceFaults = caches.checkUnalignedDevice;
    configuration.unalignedStronglyOrderedFaults = caches.checkUnalignedStronglyOrdered;
    configuration.abortExecutionFromDevice = caches.abortExecutionFromDevice;
    configuration.largeVirtualAddress = memory.largeVirtualAddress;
    // Nine entries, for 0 to 8 levels, as dataCaches has maxLevels places. Three levels give 3 and
    // five give 7. A larger maxLevels needs a longer table.
    constexpr std::uint32_t keptBits[] = {0, 0, 1, 3, 3, 7, 7, 7, 7}; // by the number of cache levels
    configuration.absentCacheLevels = keptBits[std::ranges::count_if(caches.dataCaches, &CacheDescriptor::present)];

    for (const Flag &flag : flags)
        configuration.*flag.field = clusterParameters.getBool(flag.parameter);
    for (const Number &number : numbers)
        configuration.*number.field = clusterParameters.getUint32(number.parameter);
    // Has to follow the loop over flags, which assigns the same field from force_align_pc. Either
    // parameter is enough to set it.
    configuration.alignsBranches |= clusterParameters.getBool("align_pc_on_branch_to_unaligned_pc_aarch32");
    return configuration;
}
