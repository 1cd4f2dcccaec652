#include "Models/Configuration/UnpredictableConfiguration.h"

#include "Core/Unpredictable/QORv8UnpredictablePolicy.h"
#include "Framework/ParameterMap.h"
#include "Models/CoreCacheConfiguration.h"
#include "Models/CoreMemoryConfiguration.h"

#include <algorithm>

namespace {

struct Flag {
    const char *parameter;
    bool QORv8UnpredictableConfiguration::*field;
};

constexpr Flag flags[] = {
    {"has_unsupported_exclusive_fault", &QORv8UnpredictableConfiguration::hasUnsupportedExclusiveFault},
    {"unpred_stage2_mpu_and_bg_disabled", &QORv8UnpredictableConfiguration::stage2MpuAndBackgroundUnknown},
    {"force_align_pc", &QORv8UnpredictableConfiguration::forceAlignPc},
    {"unpred_mrsmsr_currentlymapped_undef", &QORv8UnpredictableConfiguration::mrsMsrCurrentlyMappedUndef},
    {"unpred_mrsmsr_protfailed_undef", &QORv8UnpredictableConfiguration::mrsMsrProtFailedUndef},
    {"unpred_tsize_aborts", &QORv8UnpredictableConfiguration::tsizeAborts},
    {"unpred_tsize_pamax_aborts", &QORv8UnpredictableConfiguration::tsizePamaxAborts},
    {"unpred_edscr_rw_unknown_bits_read_as_1", &QORv8UnpredictableConfiguration::edscrUnknownBitsReadAsOne},
    {"reserved_HMC_SSC_PAC_treated_disabled", &QORv8UnpredictableConfiguration::reservedHmcSscPacTreatedDisabled},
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
    {"unsupported_atomic_fault_type", &QORv8UnpredictableConfiguration::unsupportedAtomicFaultType},
    {"unpred_tlbi_not_in_monitor_mode", &QORv8UnpredictableConfiguration::tlbiNotInMonitorMode},
    {"mops_cpy_block_size", &QORv8UnpredictableConfiguration::mopsCopyBlockSize},
    {"mops_cpy_pre_size", &QORv8UnpredictableConfiguration::mopsCopyPreSize},
    {"mops_cpy_post_size", &QORv8UnpredictableConfiguration::mopsCopyPostSize},
    {"mops_set_block_size", &QORv8UnpredictableConfiguration::mopsSetBlockSize},
    {"mops_set_pre_size", &QORv8UnpredictableConfiguration::mopsSetPreSize},
    {"mops_set_post_size", &QORv8UnpredictableConfiguration::mopsSetPostSize},
};

}

QORv8UnpredictableConfiguration buildUnpredictableConfiguration(const CoreCacheConfiguration &caches,
                                                                const CoreMemoryConfiguration &memory,
                                                                const kq::ParameterMap &clusterParameters,
                                                                const kq::ParameterMap &coreParameters)
{
    QORv8UnpredictableConfiguration configuration;
    configuration.unalignedDeviceFaults = caches.checkUnalignedDevice;
    configuration.unalignedStronglyOrderedFaults = caches.checkUnalignedStronglyOrdered;
    configuration.cacheMaintenanceHitsWatchpoints = caches.maintenanceHitsWatchpoints;
    configuration.abortExecutionFromDevice = caches.abortExecutionFromDevice;
    configuration.watchpointFarAlignment = caches.watchpointSecondaryRestriction;
    configuration.largeVirtualAddress = memory.largeVirtualAddress;
    configuration.zeroSpsrBtype = memory.hasBranchTargets && clusterParameters.getBool("unpred_zero_spsr_btype", true);

    configuration.breakpointCount = coreParameters.getUint32("number-of-breakpoints", configuration.breakpointCount);
    configuration.contextBreakpointCount = std::min(configuration.breakpointCount,
                                                    coreParameters.getUint32("number-of-context-breakpoints", configuration.breakpointCount));
    configuration.dczidLog2BlockSize = coreParameters.getUint32("DCZID-log2-block-size", configuration.dczidLog2BlockSize);
    configuration.watchpointMaskAndBas = coreParameters.getUint32("unpredictable_WPMASKANDBAS", 0);

    for (const Flag &flag : flags)
        configuration.*flag.field = clusterParameters.getBool(flag.parameter, configuration.*flag.field);
    for (const Number &number : numbers)
        configuration.*number.field = clusterParameters.getUint32(number.parameter, configuration.*number.field);
    configuration.tsizePamaxAborts |= configuration.tsizeAborts;
    return configuration;
}
