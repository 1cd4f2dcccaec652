// Works out the features of a core from parameters, and corrects combinations that the architecture rules out.

#include "Models/Configuration/Features.h"

#include "Features/CoreFeatures.h"
#include "RAS/ErrorRecordSettings.h"
#include "Framework/Component.h"
#include "Framework/EnvironmentVariables.h"
#include "Framework/JSONReader.h"
#include "Framework/ParameterMap.h"
#include "Models/Configuration/ArchitectureOptions.h"
#include "Models/Configuration/Identification.h"
#include "Models/Configuration/OutputAttributes.h"
#include "Models/ModelNames.h"
#include "Registry/Product.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <stdexcept>

using Options = ArchitectureOptions;

namespace {

// Features that a version makes mandatory (present unless the core is older and doesn't ask for them) or
// optional (as the parameter says).
struct VersionedFeature {
    enum Rule { Mandatory, Optional };

    const char *parameter;
    Options::Version version;
    Rule rule;
    bool CoreFeatures::*field;
};

constexpr VersionedFeature versionedFeatures[] = {
    {"has_pstate_pan", Options::V8_1, VersionedFeature::Mandatory, &CoreFeatures::hasPstatePan},
    {"has_rounding_doubling_multiply_add_subtract", Options::V8_1, VersionedFeature::Mandatory, &CoreFeatures::hasRoundingDoublingMultiplyAccumulate},
    {"has_pstate_uao", Options::V8_2, VersionedFeature::Mandatory, &CoreFeatures::hasPstateUao},
    {"has_fp16", Options::V8_2, VersionedFeature::Optional, &CoreFeatures::hasFp16},
    {"has_jscvt", Options::V8_3, VersionedFeature::Mandatory, &CoreFeatures::hasJavascriptConversion},
    {"has_complex_number", Options::V8_3, VersionedFeature::Mandatory, &CoreFeatures::hasComplexNumber},
    {"has_pointer_authentication", Options::V8_3, VersionedFeature::Mandatory, &CoreFeatures::hasPointerAuthentication},
    {"has_generic_authentication", Options::V8_3, VersionedFeature::Mandatory, &CoreFeatures::hasGenericAuthentication},
    {"has_pstate_dit", Options::V8_4, VersionedFeature::Mandatory, &CoreFeatures::hasPstateDit},
    {"has_dot_product", Options::V8_4, VersionedFeature::Mandatory, &CoreFeatures::hasDotProduct},
    {"has_id_reg_read", Options::V8_4, VersionedFeature::Mandatory, &CoreFeatures::trapsIdentificationRegisters},
    {"has_cfinv_rmif_setf", Options::V8_4, VersionedFeature::Mandatory, &CoreFeatures::hasCfinvRmifSetf},
    {"has_tlbi_range", Options::V8_4, VersionedFeature::Mandatory, &CoreFeatures::hasTlbRanges},
    {"has_tlbi_to_outer_shareable", Options::V8_4, VersionedFeature::Mandatory, &CoreFeatures::hasOuterShareableTlbMaintenance},
    {"has_unaligned_single_copy_atomicity", Options::V8_4, VersionedFeature::Mandatory, &CoreFeatures::hasUnalignedAtomicity},
    {"has_ldapur_stlur", Options::V8_4, VersionedFeature::Mandatory, &CoreFeatures::hasLdapurStlur},
    {"has_self_hosted_trace_extension", Options::V8_4, VersionedFeature::Optional, &CoreFeatures::hasSelfHostedTraceExtension},
    {"use_velin_disass", Options::V8_4, VersionedFeature::Optional, &CoreFeatures::usesVelinDisassembler},
    {"has_amu", Options::V8_4, VersionedFeature::Optional, &CoreFeatures::hasActivityMonitors},
    {"has_branch_target_exception", Options::V8_5, VersionedFeature::Optional, &CoreFeatures::branchTargetChecks},
    {"has_frint", Options::V8_5, VersionedFeature::Mandatory, &CoreFeatures::hasFrint},
    {"has_axflag_xaflag", Options::V8_5, VersionedFeature::Mandatory, &CoreFeatures::hasAxflagXaflag},
    {"has_speculation_barrier_inst", Options::V8_5, VersionedFeature::Mandatory, &CoreFeatures::hasSpeculationBarrier},
    {"has_rndr", Options::V8_5, VersionedFeature::Optional, &CoreFeatures::hasRandomNumbers},
    {"has_prediction_invalidation_instructions", Options::V8_5, VersionedFeature::Mandatory, &CoreFeatures::hasPredictionRestriction},
    {"has_restriction_on_speculative_data_loaded", Options::V8_5, VersionedFeature::Mandatory, &CoreFeatures::restrictsSpeculativeData},
    {"has_non_context_synchronizing_exception_controls", Options::V8_5, VersionedFeature::Optional, &CoreFeatures::hasExceptionSynchronizationControls},
    {"has_dgh", Options::V8_6, VersionedFeature::Mandatory, &CoreFeatures::hasGatheringHint},
    {"has_fgt", Options::V8_6, VersionedFeature::Mandatory, &CoreFeatures::hasFgt},
    {"has_v8_7_fp_enhancements", Options::V8_7, VersionedFeature::Mandatory, &CoreFeatures::hasV87FpEnhancements},
    {"has_extended_recp_estimate", Options::V8_7, VersionedFeature::Optional, &CoreFeatures::hasExtendedRecipEstimate},
    {"has_delayed_wfe_trap", Options::V8_6, VersionedFeature::Optional, &CoreFeatures::hasDelayedWfeTrap},
    {"has_wfet_and_wfit", Options::V8_7, VersionedFeature::Mandatory, &CoreFeatures::hasWfetAndWfit},
    {"has_xs", Options::V8_7, VersionedFeature::Mandatory, &CoreFeatures::hasXs},
    {"has_bc", Options::V8_8, VersionedFeature::Mandatory, &CoreFeatures::hasBc},
    {"has_const_pac", Options::V8_8, VersionedFeature::Optional, &CoreFeatures::hasConstantCodeField},
    {"has_nmi", Options::V8_8, VersionedFeature::Mandatory, &CoreFeatures::hasNmi},
    {"has_tidcp1", Options::V8_8, VersionedFeature::Mandatory, &CoreFeatures::hasTidcp1},
    {"has_cmo_wr_control", Options::V8_8, VersionedFeature::Mandatory, &CoreFeatures::checksMaintenance},
};

// Events of branches by kind, which users can leave out by name.
constexpr struct {
    const char *name;
    std::uint32_t number; // the event's number, less 0x8100
} branchEvents[] = {
    {"BR_SKIP_RETIRED", 0x07}, {"BR_IMMED_TAKEN_RETIRED", 0x08}, {"BR_IMMED_SKIP_RETIRED", 0x09}, {"BR_IND_TAKEN_RETIRED", 0x0A},
    {"BR_IND_SKIP_RETIRED", 0x0B}, {"BR_INDNR_TAKEN_RETIRED", 0x0C}, {"BR_INDNR_SKIP_RETIRED", 0x0D}, {"BR_RETURN_ANY_RETIRED", 0x0E},
    {"BR_RETURN_SKIP_RETIRED", 0x0F}, {"BR_IND_RETIRED", 0x1D}, {"BR_INDNR_RETIRED", 0x1E},
};

class FeatureConfiguration {
public:
    FeatureConfiguration(const kq::ParameterMap &cluster, const kq::ParameterMap &core, const Options &options,
                         kq::Component &reporter, CoreFeatures &features)
        : cluster(cluster), core(core), options(options), reporter(reporter), features(features)
    {
    }

    // The order matters: later steps read what earlier ones have set.
    void run()
    {
        readIdentification();
        readExceptionLevels();
        readReliability();
        readVersionedFeatures();
        readInstructionSets();
        readTagging();
        readMemoryCopyAndSet();
        readTransactions();
        readSpeculationRestriction();
        readDebug();
        readActivityMonitors();
        readFloatingPoint();
        readCryptography();
        readWaitsAndReturns();
    }

private:
    bool mandatory(Options::Version version, const char *name) const { return resolveMandatoryFeature(options.is(version), cluster, name); }
    bool optional(Options::Version version, const char *name) const { return resolveOptionalFeature(options.is(version), cluster, name); }
    void warn(const char *text) const { reporter.message(text, kq::Component::Warning); }

    void readIdentification()
    {
        features.architectureVersion = options.version;
        features.profile = CoreFeatures::SixtyFourBitProfile;
        features.midr = revisedMidr(core, core.getUint32("MIDR"));
        features.aidr = core.getUint32("AIDR");
        features.dbgpidr = core.getUint64("DBGPIDR");
        if (features.dbgpidr == 0)
            features.dbgpidr = debugPeripheralId(features.midr);
        features.ctipidr = core.getUint64("CTIPIDR");
        features.pmupidr = core.getUint64("PMUPIDR");

        features.identificationMode = cluster.getUint32("mpidr_layout");
        features.setIdentificationBytes(features.clusterNumber);
        features.affinity0IsThread = features.multithreaded || cluster.getBool("supports_multi_threading");
        if (const std::uint64_t affinity = core.getUint64("MPIDR-override")) {
            features.affinity0 = static_cast<std::uint8_t>(affinity);
            features.affinity1 = static_cast<std::uint8_t>(affinity >> 8);
            features.affinity2 = static_cast<std::uint8_t>(affinity >> 16);
            features.affinity3 = static_cast<std::uint8_t>(affinity >> 32);
            features.affinity0IsThread = affinity >> 24 & 1;
        }

        features.isUniprocessor = cluster.getBool("is_uniprocessor");
        features.auxiliaryFeatures = cluster.getUint32("auxilliary_feature_register0");

        features.clockMultiplier = core.getUint32("clock_multiplier");
        features.clockDivider = core.getUint32("clock_divider");
        features.breakpointCount = core.getUint32("number-of-breakpoints");
        features.watchpointCount = core.getUint32("number-of-watchpoints");
        features.contextBreakpointCount
            = std::min(core.getUint32("number-of-context-breakpoints"), features.breakpointCount);
        features.maxCodeCacheMb = core.getUint32("max_code_cache_mb");
        features.registerResetData = options.registerResetData;
        features.scrambleUnknownsAtReset = options.scrambleUnknownsAtReset;
    }

    void readExceptionLevels()
    {
        features.max32BitEL = options.max32BitEL;
        if (options.hasRealms && features.max32BitEL >= 1) {
            warn("Realm Management Extension does not support AArch32 at EL1, EL2 and EL3; configuring 'max_32bit_el' to -1");
            features.max32BitEL = -1;
        }
        if (options.hasRealms && !optional(Options::V8_1, "hardware_translation_table_update_implemented"))
            warn("Core that implements Realm Management Extension needs to have Qorv8.1-TTHM implemented; "
                 "'hardware_translation_table_update_implemented' was reconfigured");
        // At least one execution state has to work at every exception level.
        const bool aarch32IsComplete = features.max32BitEL >= (options.hasEL3 ? 3 : options.hasEL2 ? 2 : 1);
        features.hasAArch64 = !aarch32IsComplete || cluster.getBool("has_aarch64");

        features.hasEL2 = options.hasEL2;
        features.hasEL3 = options.hasEL3;
        features.hasSecureEL2 = options.hasSecureEL2;
        features.hasSecurityExtension = options.hasEL3;
        features.hasRealmManagement = options.hasRealms;
        features.hasVirtualizationHostExtensions = options.hasHostExtension;
        features.nonSecureWithoutEL3 = options.lowerLevelsOnlyNonSecure || (options.hasEL2 && !options.hasSecureEL2);
        features.mixedEndianLevel = options.mixedEndianLevel;

        features.hasNestedVirtualization = optional(Options::V8_3, "has_nested_virtualization") && options.hasEL2 && !options.isRealTimeAArch64;
        features.hasVncrEL2 = features.hasNestedVirtualization && optional(Options::V8_4, "has_vncr_el2");
        features.hasHcrxEL2 = mandatory(Options::V8_7, "has_hcrx_el2") && options.hasEL2;
        features.hasStage2ForcedWriteBack = options.hasEL2 && mandatory(Options::V8_4, "has_stage2_fwb");
        features.hasGuestGranules = options.hasEL2 && mandatory(Options::V8_5, "has_guest_translation_granule");
        if (options.hasEL2) {
            const std::uint32_t traps = cluster.getUint32("independent_cache_control_traps");
            features.virtualizationTrapsLevel = options.is(Options::V8_5) ? (traps == 1 ? 1 : 2)
                : options.is(Options::V8_2) ? (traps <= 2 ? traps : 0) : 0;
        }
        features.translatesForPredictors = cluster.getBool("BPIMVA_causes_translation_lookup");
        features.startsWithResetVectors = !options.hasEL3 || cluster.getBool("mvbar_reset_is_rvbar");
        if (cluster.getBool("VAL_ignore_rvbar_in_aarch32"))
            features.resetAddressOfAArch32 = core.getUint32("RVBAR32");
        features.alwaysHasResetManagement = cluster.getBool("rmr_always_implemented");
        features.zeroesBlocksAtOnce = core.getBool("DCZVA_single_write");
        features.invalidationNeedsStage2Write = cluster.getBool("dcimva_requires_s2_write_permissions");
        features.hasWideCacheIndex = options.is(Options::V8_3) && cluster.getBool("has_ccidx");
        features.hasSecondCacheSize = features.hasWideCacheIndex && (options.max32BitEL >= 1 || !cluster.getBool("undef_ccsidr2_access_for_unimplemented_aarch32"));
        features.hasActlr2 = cluster.getBool("has_actlr2") || options.is(Options::V8_2) || options.isVersion8R;
        features.implementationDefinedIsZero = cluster.getUint32("imp_def_functionality_behaviour") == 1;
        features.el0HasImplementationDefined = cluster.getBool("el0_can_access_imp_def_functionality");
        features.tidcpTrapsEl0 = cluster.getBool("tidcp_traps_el0_undef_imp_def");
        features.hidesJidr = cluster.getBool("jidr_is_undef_at_el0");
        features.hidesJoscr = cluster.getBool("joscr_is_undef_at_el0");
        features.hidesRuvu = cluster.getBool("ruvu_is_undef_at_el0");
        features.failingExclusiveStores = cluster.getBool("exercise_stxr_fail") ? 90 : cluster.findNumber("memory.percent_of_stexes_to_fail", 0u);
        features.keepsReservationAfterStore = !cluster.getBool("exclusive_monitor_clear_on_strex_success");
        features.keepsReservationAfterMismatch = !cluster.getBool("exclusive_monitor_clear_on_strex_address_mismatch");
        features.reportsCodeMaintenanceApart = cluster.getBool("report_iside_cmo_ifsr");
        features.showsMonitorStatusOfEL3 = cluster.getBool("spsr_el3_is_mapped_to_spsr_mon");
        features.swapsOnlyStore = cluster.getBool("swp_with_xzr_is_st_atomic");
        features.debug.locksNeedPermission = cluster.getBool("external_oslar_access_disabled_by_authentication") || options.isRealTimeAArch32();
        const bool takesVectors = features.product ? features.product->get(&Product::takesScalableVectors) : !features.isVersion8R;
        features.allowsScalableVectors = takesVectors && !cluster.getBool("disable_sve_plugin");
        features.guestDevicesNeedAlignment = cluster.getBool("fault_unaligned_s1_device_s2_fwb");
        features.guestDevicesAreNeverZeroed = cluster.getBool("dc_fault_unaligned_s1_device_s2_fwb");
        features.hypOperationOfSecureModes = static_cast<CoreFeatures::HypOperation>(cluster.getUint32("unpred_tlbi_not_in_monitor_mode"));
        features.debug.ignoresReservedStates = cluster.getBool("reserved_HMC_SSC_PAC_treated_disabled");
        features.hasDelayedSystemRegisters = cluster.getBool("has_delayed_sysreg");
        features.hasInterruptInterface = !cluster.getBool("internal_vgic") && !cluster.getBool("GICDISABLE");
    }

    void readReliability()
    {
        features.rasVersion = cluster.getUint32("has_ras");
        if (options.is(Options::V8_2))
            features.rasVersion = std::max(features.rasVersion, 1u);
        features.hasRasExtension = features.rasVersion != 0;
        features.externalAbortTypePolicy = cluster.getUint32("fsr_ext_bit_update_kind");
        features.hasMoreErrorRegisters = features.hasRasExtension && mandatory(Options::V8_4, "has_ras_qorv84_extension");
        features.hasImplicitErrorSynchronization = features.hasRasExtension && optional(Options::V8_2, "has_iesb");
        features.synchronizesErrorsFirst = cluster.getBool("insert_iesb_before_exception");
        features.reportsSpeculativeErrors = cluster.getBool("has_speculative_sei");
        features.hasRasDoubleFault = features.hasRasExtension && options.hasEL3 && mandatory(Options::V8_4, "has_ras_double_fault");
        if (features.hasMoreErrorRegisters && cluster.getBool("set_rasv10_for_qorv84_and_higher")) {
            if (cluster.getUint32("number_of_error_records"))
                warn("'set_rasv10_for_qorv84_and_higher' cannot force non-Qorv8.4 RAS ID if the number of RAS error records is non-zero.");
            else if (features.hasRasDoubleFault)
                warn("'set_rasv10_for_qorv84_and_higher' cannot force non-Qorv8.4 RAS ID if Qorv8.4-DFE is implemented.");
            else
                features.hasMoreErrorRegisters = false;
        }
        if (cluster.getUint32("ras_frac") == 1 && !options.is(Options::V8_4))
            features.hasMoreErrorRegisters = features.hasRasExtension;
        if (!features.hasRasExtension)
            return;
        const bool injectsFaults = optional(Options::V8_4, "has_ras_fault_injection");
        features.errorRecords = std::make_shared<const ras::ErrorRecordSettings>(ras::ErrorRecordSettings::read(
            cluster, reporter.getHierarchicalName(), features.hasMoreErrorRegisters, injectsFaults, [this](const std::string &text) { warn(text.c_str()); }));
        features.hasErrorSelection = !features.errorRecords->records.empty() || !cluster.getBool("ras_errselr_undef_if_no_error_records");
    }

    void readVersionedFeatures()
    {
        for (const VersionedFeature &feature : versionedFeatures)
            features.*feature.field = feature.rule == VersionedFeature::Mandatory
                ? mandatory(feature.version, feature.parameter)
                : optional(feature.version, feature.parameter);
        features.translatesWithPan = options.is(Options::V8_1) && mandatory(Options::V8_2, "has_at_with_pan");
        features.hasEnhancedPan = features.hasPstatePan && mandatory(Options::V8_7, "has_enhanced_pan");
        features.hasFp16Fmlal = features.hasFp16 && mandatory(Options::V8_4, "has_fp16_fmlal");
        if (mandatory(Options::V8_5, "has_axflag_xaflag_frint"))
            features.hasFrint = features.hasAxflagXaflag = true;
        features.hasCfinvRmifSetf |= features.hasAxflagXaflag;
        features.hasOuterShareableTlbMaintenance |= features.hasTlbRanges;
        features.eventTimeoutError = static_cast<std::int32_t>(core.getInt64("wfet_early_or_delayed_timeout"));
        features.interruptTimeoutError = static_cast<std::int32_t>(core.getInt64("wfit_early_or_delayed_timeout"));
        features.eventDelay = cluster.getUint32("wfe_wakeup_delay");
        features.wakeupDelay = cluster.getUint32("wfi_wakeup_delay");
        features.abortDelay = cluster.getUint32("delay_serror");
        features.bankedRegistersInUseAreUndefined = cluster.getBool("unpred_mrsmsr_currentlymapped_undef");
        features.bankedRegistersOfHypAreUndefined = cluster.getBool("unpred_mrsmsr_protfailed_undef");
        features.illegalStateEndsIt = cluster.getBool("clear_IT_when_IL_set");
        features.illegalStateAlwaysEndsIt = cluster.getBool("clear_IT_when_IL_set_explicitly");
        features.hasLrcpc = cluster.getBool("has_lrcpc") || options.is(Options::V8_3) || features.hasLdapurStlur;
        const std::uint32_t second = std::max(cluster.getUint32("enhanced_pac2_level"), std::uint32_t{options.is(Options::V8_6)});
        features.pointerAuthenticationLevel = second == 0 ? cluster.getBool("has_enhanced_pac") : second <= 3 ? second + 1 : 0;
        features.announcesQarma3 = cluster.getBool("has_qarma3_pac");

        if (features.hasFgt && options.version < ArchitectureVersion::V8_5) {
            warn("Cherry-picking of Qorv8.6-FGT (has_fgt) to pre-Qorv8.5 implementations is not supported, FGT is disabled.");
            features.hasFgt = false;
        } else if (features.hasFgt && !options.hasEL2 && !options.hasEL3) {
            warn("FGT (has_fgt) cannot be enabled unless either EL2 or EL3 is supported. FGT will be disabled.");
            features.hasFgt = false;
        }

        features.trapsReservedIdentification = features.hasFgt || cluster.getBool("trap_reserved_group3_id_regs");
        features.optimalAlignment = optional(Options::V8_5, "has_data_alignment_flag") ? cluster.getUint32("optimal_alignment_size") : 0;
        features.randomNumberSeed = cluster.getUint64("rndr_rndrrs_seed");
        features.hasRandomNumberTrap = options.is(Options::V8_5) && optional(Options::V8_8, "has_rndr_trap");
        if (options.hasRealms && !features.hasRandomNumbers && !features.hasRandomNumberTrap) {
            warn("Core that implements Realm Management Extension needs to have Qorv8.5-RNG or RNG_TRAP implemented; 'has_rndr' was reconfigured");
            features.hasRandomNumbers = true;
        }
    }

    void readInstructionSets()
    {
        // For tests: with this environment variable, the parameter alone decides whether there are atomic instructions, whatever the
        // version.
        features.hasAtomics = EnvironmentVariables::is_env_present("KORVEX_FEATURE_27604") ? cluster.getBool("has_large_system_ext") : options.hasLargeSystemExtension;
        if (features.hasUnalignedAtomicity)
            features.unalignedFaults = cluster.getUint32("fault_unalign_to_unsupported_access");
        features.hasCrc32 = core.getUint32("enable_crc32") != 0 || options.hasLargeSystemExtension;
        features.hasLimitedOrdering = options.is(Options::V8_1) && (options.hasEL3 || features.nonSecureWithoutEL3);
        features.synchronizesTranslation = options.is(Options::V8_7) || cluster.getBool("has_ets");
        features.walksBypassCaches = cluster.getBool("has_tlb_pa_caching");
        features.hasSevl = true;
        features.hasHalt = true;
        features.zeroBlockSize = core.getUint32("DCZID-log2-block-size");
        features.acceleratorSupportLevel = cluster.getUint32("qor_v8_7_accelerator_support_level");
        const std::uint32_t counters = cluster.getUint32("ecv_support_level");
        features.enhancedCounterVirtualizationLevel = counters == 2 ? 2 : counters == 1 || options.is(Options::V8_6);
    }

    void readTagging()
    {
        features.memoryTaggingSupportLevel = cluster.getUint32("memory_tagging_support_level");
        features.hasMteCtrlBitsStateful = cluster.getBool("has_mte_ctrl_bits_stateful");
        features.useMteEac02Encoding = features.memoryTaggingSupportLevel != 0
            && cluster.getBool("use_mte_eac_02_instructions_encoding");
        features.useMteEac08Encoding = cluster.getBool("use_mte_eac_08_tfsr_encoding");
        features.tagsGoThroughRegisters = cluster.getBool("use_Xt_as_LDG_STG_input");
        features.tagBlockSize = cluster.getUint32("GMID-log2-block-size");
        features.deterministicRandomTags = cluster.getBool("force_deterministic_irg_tag_generation");
    }

    void readMemoryCopyAndSet()
    {
        const std::uint32_t option = cluster.getUint32("has_mops_option");
        features.mopsOption = option == 0 ? options.is(Options::V8_8) : option == 2 ? 2 : 1;
        if (features.mopsOption == 0)
            return;
        if (features.memoryTaggingSupportLevel != 0 && !features.useMteEac02Encoding)
            reporter.message("Pre-EAC02 MTE instructions encoding conflicts with v8.8 MOPS instructions encoding. Can't have both!.",
                             kq::Component::Fatal);
        features.mopsEncodingBit21IsZero = cluster.getBool("mops_encoding_bit_21_is_0");
        features.memoryBlocks = {
            .checksSequence = cluster.getBool("mops_exec_order_can_fault"),
            .copiesDownwards = cluster.getBool("mops_cpy_default_dir"),
            .copiesAtOnce = cluster.getBool("mops_cpy_single_access"),
            .setsAtOnce = cluster.getBool("mops_set_single_access"),
            .checksEmptyCopies = cluster.getBool("mops_cpy_zero_size_can_fault"),
            .checksEmptySets = cluster.getBool("mops_set_zero_size_can_fault"),
            .storesFaultFirst = cluster.getBool("mops_cpy_write_abort_before_read"),
        };
    }

    void readTransactions()
    {
        if (!cluster.getBool("has_tme"))
            return;
        const std::uint32_t type = cluster.getUint32("tme_implementation-type");
        features.tmeImplementationType = type <= 2 ? type + 1 : 1;
        features.transactions = {
            .readSetSize = cluster.getUint32("tme_read-set-size"),
            .writeSetSize = cluster.getUint32("tme_write-set-size"),
            .failingAccesses = cluster.getUint32("tme_random-memory-access-fail-chance"),
            .needsGuaranteedMemory = cluster.getBool("tme_support-only-guaranteed-mem-attr"),
        };
        if (features.transactions.failingAccesses)
            features.tmeImplementationType = 3;
        features.tmeWfeFailsTransactions = cluster.getBool("tme_wfe-fails-transactions");
        features.tmeTcommitFailsTransactions = cluster.getBool("tme_tcommit-fails-transactions");
        features.tmeImpFailuresCanRetry = cluster.getBool("tme_imp-failures-can-retry");
    }

    // The identification registers of both execution states have to agree.
    void repairSpeculationRestriction(std::uint32_t &level, std::uint32_t &fraction, std::uint32_t &aarch32Level) const
    {
        if (features.isVersion8R && features.hasAArch64) // the core has no AArch32
            return;
        constexpr const char *two = "To fix this, use parameters spec_exec_restriction and or spec_exec_restriction_aarch32.";
        constexpr const char *three = "To fix this, use parameters spec_exec_restriction, pfr1_csv2_frac and or spec_exec_restriction_aarch32.";
        const std::string name = reporter.getName();
        const bool isBefore85 = options.version < ArchitectureVersion::V8_5;
        if (level == 0 && aarch32Level != 0) {
            reporter.messagef(kq::Component::Warning,
                              "%s: Invalid configuration (ID_AA64PFR0_EL1.CSV2 == 0, ID_PFR0_EL1.CVS2 == %u) reverting ID_PFR0_EL1.CVS2 to default.\n%s",
                              name.c_str(), aarch32Level, two);
            aarch32Level = 0;
        } else if (level == 1 && !(fraction ? aarch32Level == 2 : aarch32Level == 1 && isBefore85)) {
            reporter.messagef(kq::Component::Warning,
                              "%s: Invalid configuration (ID_AA64PFR0_EL1.CSV2 == 1, ID_AA64PFR1_EL1.CSV2_frac == %u ID_PFR0_EL1.CVS2 == %u) "
                              "reverting to [1, 0, 1].\n%s",
                              name.c_str(), fraction, aarch32Level, three);
            fraction = 0;
            aarch32Level = 1;
        } else if (level == 2 && aarch32Level != 1 && aarch32Level != 2) {
            reporter.messagef(kq::Component::Warning,
                              "%s: Invalid configuration (ID_AA64PFR0_EL1.CSV2 == 2, ID_PFR0_EL1.CVS2 == %u) reverting ID_PFR0_EL1.CVS2 to 1.\n%s",
                              name.c_str(), aarch32Level, two);
            aarch32Level = 1;
        }
    }

    void readSpeculationRestriction()
    {
        std::uint32_t level = cluster.getUint32("restriction_on_speculative_execution");
        std::uint32_t fraction = cluster.getUint32("pfr1_csv2_frac");
        std::uint32_t aarch32Level = cluster.getUint32("restriction_on_speculative_execution_aarch32");
        repairSpeculationRestriction(level, fraction, aarch32Level);
        const std::uint32_t byVersion = options.version >= ArchitectureVersion::V8_5;
        const auto resolve = [&](std::uint32_t value) { return value == 1 || value == 2 ? value : byVersion; };
        features.speculationRestrictionLevel = resolve(level);
        features.speculationRestrictionLevelInAArch32 = resolve(aarch32Level);
        features.speculationRestrictionFraction = features.speculationRestrictionLevel == 1 ? fraction : 0;

        const std::uint32_t bypass = cluster.getUint32("pstate_ssbs_type");
        features.pstateSsbsType = options.is(Options::V8_5) ? (bypass == 2 ? 2 : 1) : bypass <= 2 ? bypass : 0;
    }

    void readDebug()
    {
        DebugFeatures &debug = features.debug;
        const bool isVersion84 = mandatory(Options::V8_4, "has_v8_4_debug_extension"), isVersion88 = mandatory(Options::V8_8, "has_v8_8_debug_extension");
        const bool isOverPowerDown = resolveOptionalFeature(options.is(Options::V8_5) || options.isRealTimeAArch64, cluster, "has_v8_5_debug_over_power_down");
        debug.level = isVersion88                                         ? 7
                      : isVersion84                                       ? 6
                      : options.is(Options::V8_2) || isOverPowerDown ? 5
                      : features.hasVirtualizationHostExtensions          ? 4
                                                                          : 3;
        debug.hasDoubleLock = !optional(Options::V8_4, "has_no_os_double_lock");
        if (debug.hasDoubleLock && isOverPowerDown) {
            warn("When has_v8_5_debug_over_power_down is set this requires that has_no_os_double_lock is also set.");
            debug.hasDoubleLock = false;
        }
        debug.trapsDoubleLock = cluster.getBool("tdosa_traps_osdlr_if_no_os_double_lock");
        if (debug.hasDoubleLock && !debug.trapsDoubleLock) {
            reporter.message("Disabling TDOSA traps on OSDLR_EL1 when OS Double Lock is implemented is not allowed.", kq::Component::Error);
            debug.trapsDoubleLock = true;
        }
        debug.watchesMaintenanceInAArch32 = cluster.getBool("cache_maintenance_hits_watchpoints");
        debug.hasSampling = cluster.getBool("has_pc_sample_based_profiling");
        debug.romAddress = cluster.getUint64("DBGROMADDR") | (cluster.getBool("DBGROMADDRV") ? 3 : 0);
        debug.ignoresContextOfBreakpoints = debug.level < 4 && cluster.getBool("DBGBCR_BT_applies_RES0_before_valid_check");
        debug.catchesVectorsByException = cluster.getBool("has_exception_trapping_form_of_vector_catch");
        debug.hasIdentificationForUsers = features.max32BitEL >= 1 || cluster.getBool("has_aarch32_dbgdidr_etc");
        debug.delaysPoints = debug.level >= 6 && cluster.getBool("has_delayed_dbgreg");
        debug.delaysLock = debug.delaysPoints || cluster.getBool("has_delayed_oslar_el1");
        if (debug.delaysPoints || cluster.getBool("has_delayed_mdscr_el1"))
            debug.delayedMonitorControl = cluster.getBool("has_partial_delayed_mdscr_el1") ? 0xB001 : ~0u;
        debug.delaysTriggers = cluster.getBool("has_delayed_ctireg");
        debug.entrySynchronizes = cluster.getBool("debug_entry_is_context_sync");
        debug.alignsRestartAddress = cluster.getBool("align_pc_on_debug_exit_to_aarch32");
        debug.openChannelWhileHalted = cluster.getBool("ignore_traps_to_dcc_regs_in_debug");
        features.watchpointChoices = {
            .seeFailedExclusives = cluster.getBool("strex_fail_can_hit_watchpoint"),
            .seeInvalidations = cluster.getBool("cache_maintenance_hits_watchpoints"),
            .keepTableEntries = cluster.getBool("wp_ignores_dbm_update"),
        };
        const std::uint32_t catchForm = debug.level < 5 ? cluster.getUint32("exception_catch_type") : 0;
        constexpr std::uint32_t behindSteps = 2;
        debug.catchesWholeLevels = catchForm != 0;
        debug.stepsBeforeCatching = catchForm ? catchForm == behindSteps : !cluster.getBool("exception_catch_before_software_step");
        debug.forgetsCatchOnHalting = cluster.getBool("clear_ec_in_debug_state");
        debug.hasAuxiliaryControl = cluster.getBool("has_edacr");
        debug.hasTraceRegisters = cluster.getBool("trace_has_sysreg_access");
        debug.showsOpenWidthsAsAArch64 = cluster.getBool("unpred_edscr_rw_unknown_bits_read_as_1");
        debug.hidesErrorRecords = cluster.getBool("edpfr_ras_unknown_bits_read_as_0");
        debug.ignoresFirstSample = cluster.getBool("is_first_pcsr_sample_ignored");
        debug.authenticationInputs = cluster.getUint32("enable_debug_auth_signals_config");
        features.log2SmallestGranule = cluster.getBool("has_4k_granule") ? 12 : cluster.getBool("has_16k_granule") ? 14 : cluster.getBool("has_64k_granule") ? 16 : 12;
        readProfiling();
        readPartitions();
        features.hasTraceBufferExtension = cluster.getBool("has_trbe");
        if (features.hasTraceBufferExtension)
            features.traceBuffer = {cluster.getUint32("log2_trace_buffer_alignment"), cluster.getBool("trbe_has_hardware_translation_table_update")};
        const bool hasRecords = cluster.getBool("has_brbe"), hasRecordsV1p1 = cluster.getBool("has_brbe_v1p1");
        features.branchRecordBufferLevel = hasRecordsV1p1 || (hasRecords && options.is(Options::V8_8)) ? 2 : hasRecords;
        features.branchRecordCount = 1u << cluster.getUint32("brbe_log2_num_records");
        features.isbIsBranch = cluster.getBool("isb_is_branch");
        features.debugStateWfetWfitBehaviour = cluster.getUint32("unpredictable_wfet_and_wfit_behaviour");
        features.wfeWfiUndefinedInDebugState = cluster.getBool("VAL_wfe_wfi_undef_in_debug_state");
        const bool hasMonitors = cluster.getBool("has_pmu"), canLeaveNone = options.hasEL2 && optional(Options::V8_8, "has_hpmn0");
        if (canLeaveNone && !features.hasFgt)
            warn("FEAT_FGT must be implemented for FEAT_HPMN0. FEAT_HPMN0 will be disabled.");
        if (canLeaveNone && !hasMonitors)
            warn("FEAT_PMUv3 must be implemented for FEAT_HPMN0. FEAT_HPMN0 will be disabled.");
        if (hasMonitors) {
            const bool v84 = mandatory(Options::V8_4, "has_v8_4_pmu_extension") && options.is(Options::V8_2), v85 = mandatory(Options::V8_5, "has_v8_5_pmu_extension"),
                       hasV87 = mandatory(Options::V8_7, "has_v8_7_pmu_extension"), v87 = hasV87 || options.hasRealms;
            if (options.hasRealms && !hasV87)
                warn("Core that implements Realm Management Extension and PMU needs to have FEAT_PMUv3_MPMD implemented; "
                     "'has_v8_7_pmu_extension' was reconfigured");
            features.pmuVersion = v87 ? 7 : v85 ? 6 : v84 ? 5 : options.is(Options::V8_1) ? 4 : 3;
            features.canLeaveGuestsNoCounters = canLeaveNone && features.hasFgt;
            features.eventCounterCount = std::min(cluster.getUint32("pmu-num_counters"), 31u);
            features.hasChainEvent = cluster.getBool("pmu_has_chain_event");
            features.countsTrueCycles = cluster.getBool("pmu_cycle_counter_counts_actual_cycles");
            readEvents();
            readEventFilters();
            features.hasCallEvents = mandatory(Options::V8_8, "has_v8_8_pmu_events");
            const std::uint32_t busWidth = cluster.getUint32("pmmir_el1_bus_width"), busSlots = cluster.getUint32("pmmir_el1_bus_slots");
            features.machineIdentification = (std::bit_width(busWidth) & 15) << 16 | busSlots << 8 | core.getUint32("operation_bandwidth");
        }
    }

    void readPartitions()
    {
        using enum PartitionFeatures::Version;
        PartitionFeatures &partitions = features.partitions;
        const bool hasMajor = optional(Options::V8_4, "has_mpam"), hasMinor = cluster.getUint32("mpam_frac");
        partitions.version = hasMajor ? hasMinor ? V1_1 : V1_0 : hasMinor ? V0_1 : None;
        if (!partitions.version)
            return;
        partitions.maxId = cluster.getUint32("mpam_max_partid");
        partitions.maxGroup = cluster.getUint32("mpam_max_pmg");
        partitions.lastMapping = cluster.getUint32("mpam_max_vpmr");
        partitions.hasVirtualIds = cluster.getBool("mpam_has_hcr");
        partitions.canTrapIdentification = optional(Options::V8_6, "mpamidr_has_tidr");
        partitions.canIgnoreSecurePartitions = partitions.version != V1_0 && optional(Options::V8_6, "mpamidr_has_sdeflt");
        partitions.canForceNonSecure = partitions.version == V0_1 && optional(Options::V8_6, "mpamidr_has_force_ns");
        partitions.isAlwaysNonSecure = cluster.getBool("mpam_force_ns_rao");
        partitions.hasAlternativeSpaces = options.hasRealms && cluster.getBool("mpam_has_altsp");
        partitions.labels = readPartitionLabels(cluster, options.hasRealms, reporter);
    }

    void readProfiling()
    {
        if (!cluster.getBool("has_statistical_profiling") || !options.is(Options::V8_2))
            return;
        features.statisticalProfilingLevel = mandatory(Options::V8_8, "has_v8_8_spe_extension")   ? 4
                                             : mandatory(Options::V8_7, "has_v8_7_spe_extension") ? 3
                                             : mandatory(Options::V8_5, "has_v8_5_spe_extension") ? 2
                                                                                                  : 1;
        constexpr std::uint32_t intervals[] = {256, 362, 512, 724, 1024, 1448, 2048, 2896, 4096};
        const std::uint32_t shortest = std::min(cluster.getUint32("statistical_profiling_recommended_min_sampling"), intervals[8]);
        features.profiling = {
            .buffer = {static_cast<std::uint32_t>(std::bit_width(std::max(cluster.getUint32("statistical_profiling_buffer_alignment"), 1u) - 1)),
                       cluster.getBool("pmb_idr_flag_updates")},
            .intervalCode = static_cast<std::uint32_t>(std::ranges::lower_bound(intervals, shortest) - intervals),
            .log2LargestRecord = std::max(cluster.getUint32("pms_idr_max_size"), 6u),
            .hasWideCounters = cluster.getUint32("spe_counter_size") != 1,
            .hasSeparateRandomInterval = cluster.getBool("statistical_profiling_random_interval_is_separate"),
            .hasPreviousTargets = features.statisticalProfilingLevel >= 3 && cluster.getBool("has_v8_7_spe_previous_branch_target"),
        };
    }

    void readEvents()
    {
        features.announcesAllEvents = cluster.getBool("report_unimp_pmu_events_in_pmceid");
        const char *const words[] = {"PMCEID0", "PMCEID1"};
        for (std::size_t word = 0; word < 2; ++word) {
            features.commonEvents[word] = static_cast<std::uint32_t>(cluster.getUint64(words[word]));
            features.extendedEvents[word] = static_cast<std::uint32_t>(cluster.getUint64(words[word]) >> 32);
        }
        if (features.hasStatisticalProfiling())
            features.extendedEvents[0] |= 15; // the events of statistical profiling
        features.hasBranchEvents = mandatory(Options::V8_6, "has_v8_6_pmu_events");
        if (const std::string text = cluster.getString("configure_pmu_events"); !text.empty()) {
            const auto selection = kq::parseJSON(text);
            if (!selection)
                throw std::runtime_error("configure_pmu_events JSON param format not correct.");
            features.hasBranchEvents = true;
            for (const auto &[name, number] : branchEvents)
                if (selection->hasKey(name) && !selection->get(name).asBool())
                    features.missingBranchEvents |= 1u << number;
        }
    }

    void readEventFilters()
    {
        constexpr std::uint32_t ofThreads = 1 << 25, ofRealms = 7 << 20, ofTransactions = 1 << 23;
        const bool isMandatory = options.is(Options::V8_6);
        const std::uint32_t disabling = cluster.getUint32("has_mt_pmu_disable_feature");
        if (isMandatory ? disabling != 0 : disabling == 2)
            features.threadMonitoring = options.hasEL2 || options.hasEL3 ? 1 : 15;
        else
            features.threadMonitoring = isMandatory ? 15 : 0;
        features.eventFilters = (options.hasEL3 ? 0xFC000000 : options.hasEL2 ? 0xC8000000 : 0xC0000000) | (options.hasSecureEL2 ? 1 << 24 : 0);
        if (features.threadMonitoring == 1 || (features.threadMonitoring == 0 && !cluster.getBool("is_mt_res0")))
            features.eventFilters |= ofThreads;
        if (options.hasRealms)
            features.eventFilters |= ofRealms;
        if (features.tmeImplementationType)
            features.eventFilters |= ofTransactions;
    }

    void readActivityMonitors()
    {
        if (!features.hasActivityMonitors)
            return;
        ActivityMonitorFeatures &monitors = features.activityMonitors;
        monitors.hasRegisters = cluster.getBool("amu_has_sysreg_interface");
        monitors.resets = static_cast<ActivityMonitorFeatures::Resets>(cluster.getUint32("amu_reset_domain"));
        monitors.auxiliaryCounters = cluster.getUint32("amu_num_auxiliary_counters");
        monitors.auxiliaryOffsets = cluster.getUint32("amu_aux_voffset_mask") & ((1u << monitors.auxiliaryCounters) - 1);
        features.hasActivityOffsets = cluster.getUint32("amu_version") == 2;
        const std::string text = cluster.getString("amu_aux_type_fixed");
        if (text.empty())
            return;
        const auto events = kq::parseJSON(text);
        if (!events || events->kind() != kq::JSONValue::ObjectKind) {
            reporter.message(events ? "amu_aux_type_fixed Sarn parameter should be a JSON object"
                                    : "amu_aux_type_fixed Sarn parameter does not contain valid JSON: " + text, kq::Component::Error);
            return;
        }
        try {
            for (const auto &[counter, event] : events->members())
                if (const auto index = std::strtoul(counter.c_str(), nullptr, 0); index < monitors.fixedEvents.size())
                    monitors.fixedEvents[index] = event.asInteger<std::uint16_t>();
        } catch (const kq::JSONValue::WrongType &error) {
            reporter.message(error.what(), kq::Component::Error);
        }
    }

    void readFloatingPoint()
    {
        const bool hasAdvancedSimd = core.getBool("ase-present");
        if (!core.getBool("dovo-present")) {
            features.floatingPointVersion = 0;
            features.advancedSimdVersion = 0;
            features.hasJavascriptConversion = features.hasComplexNumber = false;
            return;
        }
        constexpr std::uint64_t trapsVectors = 1 << 15; // HCPTR.TASE
        if (hasAdvancedSimd && core.getBool("has_hcptr_tase") && features.max32BitEL >= 2)
            features.controlRegisters.cptrEL2.writable |= trapsVectors;
        if (hasAdvancedSimd) {
            features.floatingPointVersion = 5;
            features.advancedSimdVersion = 1;
            features.mvfr0 = 0x10110222;
            features.mvfr1 = features.hasFp16 ? 0x13211111 : 0x12111111;
            features.mvfr2 = 0x43;
            features.fpscrMask = 0xFFF7009F;
        } else {
            features.floatingPointVersion = 6;
            features.advancedSimdVersion = 0;
            features.hasJavascriptConversion = features.hasComplexNumber = false;
            features.mvfr0 = core.getBool("dovo-dp-present") ? 0x10110221 : 0x10110021;
            features.mvfr1 = 0x11000011;
            features.mvfr2 = 0x40;
            features.fpscrMask = 0xF7F7009F;
        }
        features.tracesMergedVectors = cluster.getBool("trace_full_simd_reg_with_nep");
        if (cluster.getBool("fpcr_short_vector_raz") || options.isRealTimeAArch32())
            features.fpscrMask &= ~0x370000u;
        if (options.max32BitEL < 0)
            features.fpscrMask &= 0x0FFFFFFF;
        features.hasHalfDoubleConversion = features.hasSimdDirectedRounding = features.hasSimdMaxMinNumber = true;

        if (core.getBool("force-fpsid"))
            features.fpsid = core.getUint32("force-fpsid-value");
        features.fpexcReset = 0x700;
        features.fpexcMask = 0x40000000;
        if (core.getBool("dovo-traps")) {
            features.fpexcReset |= 0x4000000;
            features.fpexcMask = 0x6000009F;
            features.fpscrMask |= 0x9F00;
            features.mvfr0 = (features.mvfr0 & ~0xF000u) | 0x1000;
            features.fpTrapsShownAll = core.getBool("dovo-traps-show-all");
        }

        const auto matrixLevels = [&](const char *name, bool &aarch64, bool &aarch32) {
            if (const std::uint32_t level = cluster.getUint32(name); level <= 3) {
                aarch64 = level & 1;
                aarch32 = level & 2;
            }
            aarch64 |= options.is(Options::V8_6) && features.advancedSimdVersion != 0;
        };
        matrixLevels("advsimd_bf16_support_level", features.hasBf16, features.hasAArch32Bf16);
        matrixLevels("advsimd_i8mm_support_level", features.hasInt8MatrixMultiply, features.hasAArch32I8mm);
    }

    void readCryptography()
    {
        if (core.getBool("CRYPTODISABLE"))
            return;
        const std::uint32_t aes = core.getUint32("crypto_aes");
        features.hasAes = aes != 0;
        features.hasPmull = aes >= 2;
        features.hasSha1 = core.getUint32("crypto_sha1") != 0;
        features.hasSha256 = core.getUint32("crypto_sha256") != 0;
        static constexpr const char *newer[RuvelCrypto::CryptoFeatures2::Count] = {"crypto_sha512", "crypto_sha3", "crypto_sm3", "crypto_sm4"};
        for (unsigned i = 0; i < std::size(newer); ++i)
            features.cryptoFeatures.set(i, resolveOptionalFeature(options.is(Options::V8_4), core, newer[i]));
    }

    void readWaitsAndReturns()
    {
        // Whether an instruction that would trap does so although its condition fails
        constexpr std::uint32_t conditionFirst = 0, trapsAlsoWhenSkipped = 3;
        if (isEnvelopeModel(cluster.getString("cpu_type")))
            features.conditionalCheckOrder = cluster.getBool("take_ccfail_undef") ? trapsAlsoWhenSkipped : conditionFirst;
        features.trapsSkippedMonitorCalls = features.conditionalCheckOrder == trapsAlsoWhenSkipped && cluster.getBool("take_ccfail_tsc_trap");
        features.clearRegTopEret = cluster.getUint32("clear_reg_top_eret");
        features.alignPcOnIllegalReturn = cluster.getBool("align_pc_on_illegal_exception_return_to_aarch32");
        features.truncatePcOnIllegalReturn = cluster.getBool("truncate_pc_on_illegal_exception_return_to_aarch32");
        if (cluster.getBool("hsr_uncond_cc"))
            features.conditionSyndromeMode = 3;
        const bool hidesAddresses = cluster.getBool("has_far_not_valid");
        features.reports = {
            .hidesDataAddress = hidesAddresses || cluster.getBool("has_far_not_valid_dfsc"),
            .hidesFetchAddress = hidesAddresses || cluster.getBool("has_far_not_valid_ifsc"),
            .hidesAccessOfWalks = cluster.getBool("ISV_set_to_0_for_stage2_synch_external_abort"),
            .keepsBranchType = !cluster.getBool("unpred_zero_spsr_btype"),
            .keepsModeBit4 = !cluster.getBool("spsr_m4_res0"),
            .hidesUnknownStatus = cluster.getBool("apsr_read_restrict"),
            .startOfZeroedBlock = cluster.getBool("dczva_reports_lowest_addr_on_tag_check_fail"),
            .updatesOfTablesAreReads = cluster.getBool("wnr_is_read_for_s2f_on_s1_dbm_update"),
            .atomicWalksAreReads = cluster.getBool("wnr_is_read_for_s2f_on_s1_atomic_instr_fault"),
            .hvcIsNop = cluster.getUint32("unpredictable_hvc_behaviour") != 0,
            .smcIsNop = cluster.getUint32("unpredictable_smc_behaviour") != 0,
        };
        features.ignoresDataPreloads = cluster.getBool("treat_pld_as_nop");
        features.ignoresCodePreloads = cluster.getBool("treat_pli_as_nop");
        features.predictorFlushes = cluster.getUint32("branch-predictor-clear-policy");
        features.predictorOperations = cluster.getUint32("branch-predictor-supported-ops");
    }

    const kq::ParameterMap &cluster;
    const kq::ParameterMap &core;
    const Options &options;
    kq::Component &reporter;
    CoreFeatures &features;
};

}

void configureCoreFeatures(const kq::ParameterMap &clusterParameters, const kq::ParameterMap &coreParameters, const Options &options,
                           kq::Component &reporter, CoreFeatures &features)
{
    FeatureConfiguration(clusterParameters, coreParameters, options, reporter, features).run();
}
