#include "Models/Configuration/UnpredictableConfiguration.h"

#include "Core/Unpredictable/QORv8UnpredictablePolicy.h"
#include "Features/CoreCacheConfiguration.h"
#include "Features/CoreMemoryConfiguration.h"
#include "Framework/ParameterMap.h"

#include <algorithm>

namespace {

struct Flag {
    const char *parameter;
    bool QORv8UnpredictableConfiguration::*field;
};

constexpr Flag flags[] = {
    {"has_unsupported_exclusive_fault", &QORv8UnpredictableConfiguration::hasUnsupportedExclusiveFault},
    {"has_synchronous_load_atomics", &QORv8UnpredictableConfiguration::loadAtomicsAbortAtOnce},
    {"has_synchronous_store_atomics", &QORv8UnpredictableConfiguration::storeAtomicsAbortAtOnce},
    {"unpred_tsize_aborts", &QORv8UnpredictableConfiguration::tsizeAborts},
    {"unpred_tsize_pamax_aborts", &QORv8UnpredictableConfiguration::tsizePamaxAborts},
    {"itd_conditional_instructions_are_32bit", &QORv8UnpredictableConfiguration::joinsIfThenWithNext},
    {"force_align_pc", &QORv8UnpredictableConfiguration::alignsBranches},
    {"tlbi_invalid_xt_behave_as_undef", &QORv8UnpredictableConfiguration::tlbiInvalidXtBehavesAsUndef},
    {"unpred_mte_tag_store_to_device_mem_as_alignment_fault", &QORv8UnpredictableConfiguration::mteTagStoreToDeviceFaults},
    {"mops_setg_unaligned_does_mismatch_fault", &QORv8UnpredictableConfiguration::mopsSetgUnalignedMismatchFault},
};

struct Number {
    const char *parameter;
    std::uint32_t QORv8UnpredictableConfiguration::*field;
};

constexpr Number numbers[] = {
    {"unpred_vncr_el2_ress_mismatch", &QORv8UnpredictableConfiguration::vncrUpperBitsMismatch},
    {"unpred_nested_virtualization_nv_behaviour", &QORv8UnpredictableConfiguration::nestedVirtualizationNv},
    {"unpred_load_single_reg_overlap_with_wb", &QORv8UnpredictableConfiguration::loadWritebackOverlap},
    {"unpred_store_pair_and_single_reg_overlap_with_wb", &QORv8UnpredictableConfiguration::storeWritebackOverlap},
    {"unpred_store_exclusive_base_overlap", &QORv8UnpredictableConfiguration::storeExclusiveBaseOverlap},
    {"unpredictable_exclusive_abort_memtype", &QORv8UnpredictableConfiguration::exclusiveAbortMemtype},
    {"watchpoint-log2secondary_restriction", &QORv8UnpredictableConfiguration::log2WatchpointUnit},
    {"unsupported_atomic_fault_type", &QORv8UnpredictableConfiguration::unsupportedAtomicFault},
    {"mops_cpy_block_size", &QORv8UnpredictableConfiguration::mopsCopyBlockSize},
    {"mops_cpy_pre_size", &QORv8UnpredictableConfiguration::mopsCopyPreSize},
    {"mops_cpy_post_size", &QORv8UnpredictableConfiguration::mopsCopyPostSize},
    {"mops_set_block_size", &QORv8UnpredictableConfiguration::mopsSetBlockSize},
    {"mops_set_pre_size", &QORv8UnpredictableConfiguration::mopsSetPreSize},
    {"mops_set_post_size", &QORv8UnpredictableConfiguration::mopsSetPostSize},
};

void reconsider(QORv8UnpredictableConfiguration &configuration, const UnpredictablePolicy::Chooser &choose)
{
    for (const auto &[parameter, field] : flags)
        configuration.*field = choose(parameter, configuration.*field) != 0;
    for (const auto &[parameter, field] : numbers)
        configuration.*field = static_cast<std::uint32_t>(choose(parameter, configuration.*field));
}

}

QORv8UnpredictableConfiguration buildUnpredictableConfiguration(const CoreCacheConfiguration &caches,
                                                                const CoreMemoryConfiguration &memory,
                                                                const kq::ParameterMap &clusterParameters, const kq::ParameterMap &coreParameters)
{
    QORv8UnpredictableConfiguration configuration;
    configuration.reconsider = reconsider;
    configuration.maskedWatchpoint = coreParameters.getUint32("unpredictable_WPMASKANDBAS");
    configuration.unalignedDeviceFaults = caches.checkUnalignedDevice;
    configuration.unalignedStronglyOrderedFaults = caches.checkUnalignedStronglyOrdered;
    configuration.abortExecutionFromDevice = caches.abortExecutionFromDevice;
    configuration.largeVirtualAddress = memory.largeVirtualAddress;
    constexpr std::uint32_t keptBits[] = {0, 0, 1, 3, 3, 7, 7, 7, 7}; // by the number of levels
    configuration.absentCacheLevels = keptBits[std::ranges::count_if(caches.dataCaches, &CacheDescriptor::present)];

    for (const Flag &flag : flags)
        configuration.*flag.field = clusterParameters.getBool(flag.parameter);
    for (const Number &number : numbers)
        configuration.*number.field = clusterParameters.getUint32(number.parameter);
    configuration.alignsBranches |= clusterParameters.getBool("align_pc_on_branch_to_unaligned_pc_aarch32");
    return configuration;
}
