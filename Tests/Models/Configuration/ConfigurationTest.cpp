// Tests how parameters of a model become the features, caches, registers and memory system of its cores.

#include "Core/Component/Core.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Core/SystemRegisters/SystemRegister.h"
#include "Core/Unpredictable/ArchitecturePolicy.h"
#include "Features/CoreCacheConfiguration.h"
#include "Features/CoreFeatures.h"
#include "Features/CoreIdentification.h"
#include "Features/CoreMemoryConfiguration.h"
#include "Framework/ParameterMap.h"
#include "Host/Machine.h"
#include "Models/Configuration/Caches.h"
#include "Models/Configuration/ControlRegisters.h"
#include "Models/Configuration/ExternalAborts.h"
#include "Models/Configuration/Features.h"
#include "Models/Configuration/MemorySystem.h"
#include "Models/Configuration/UnknownBits.h"
#include "Models/Configuration/UnpredictableConfiguration.h"
#include "Models/MessageRecorder.h"
#include "Registry/CompleteModel.h"

#include <gtest/gtest.h>

namespace {

using Options = ArchitectureOptions;

// The configuration that follows from parameters of the cluster and of the core, and the messages about them.
struct Configured : MessageRecorder {
    explicit Configured(const kq::ParameterMap &given, const kq::ParameterMap &givenToCore = {})
        : parameters(modelParameters(given)), core(coreParameters(givenToCore)), options(parameters, component)
    {
        for (const char *const name : {"MIDR", "AIDR", "DBGPIDR", "CTIPIDR", "PMUPIDR"})
            if (!core.contains(name))
                core.set(name, parameters.valueOrEmpty(name));
        UnknownBits unknownBits(options);
        configureMemorySystem(parameters, options, unknownBits, component, memory, identification);
        configureCoreFeatures(parameters, core, options, component, features);
        configureCaches(parameters, core, options, features, caches);
        configureControlRegisters(parameters, memory, caches, features);
    }

    const kq::ParameterMap parameters;
    kq::ParameterMap core;
    Options options;
    CoreMemoryConfiguration memory;
    CoreIdentification identification;
    CoreFeatures features;
    CoreCacheConfiguration caches{features};
};

TEST(ArchitectureOptions, AVersionBringsThoseBelowIt)
{
    Configured newest({{"has_qor_v9-2", "1"}});
    for (Options::Version version : {Options::V8_1, Options::V8_5, Options::V8_7, Options::V9_0, Options::V9_2})
        EXPECT_TRUE(newest.options.is(version)) << version;
    EXPECT_FALSE(newest.options.is(Options::V8_8));
    EXPECT_EQ(newest.options.max32BitEL, 0);
    EXPECT_EQ(newest.messages.size(), 1u);

    Configured newestOfEight({{"has_qor_v8-8", "1"}, {"max_32bit_el", "-1"}});
    EXPECT_TRUE(newestOfEight.options.is(Options::V8_1));
    EXPECT_FALSE(newestOfEight.options.is(Options::V9_0));
    EXPECT_EQ(newestOfEight.options.max32BitEL, -1);
    EXPECT_EQ(newestOfEight.options.version, ArchitectureVersion::V8_6);
    EXPECT_TRUE(newestOfEight.messages.empty());
}

TEST(ArchitectureOptions, RealmsBringTheLevelsThatTheyNeed)
{
    Configured core({{"has_rme", "1"}, {"has_el2", "0"}, {"has_el3", "0"}, {"has_secure_el2", "0"}, {"max_32bit_el", "-1"}, {"has_rndr", "1"}});
    EXPECT_TRUE(core.options.hasEL2 && core.options.hasEL3 && core.options.hasSecureEL2 && core.options.is(Options::V8_5));
    EXPECT_EQ(core.messages.size(), 4u) << "two levels, a Secure EL2, and newer performance monitors";
}

TEST(ArchitectureOptions, FeaturesFollowVersionAndParameter)
{
    const struct { const char *rule; bool version; const char *value; bool mandatory, optional; } cases[] = {
        {"version, off", true, "0", true, false},
        {"version, on", true, "1", true, true},
        {"older, on", false, "1", false, false},
        {"older, asked for", false, "2", true, true},
    };
    for (const auto &c : cases) {
        const kq::ParameterMap parameters{{"feature", c.value}};
        EXPECT_EQ(resolveMandatoryFeature(c.version, parameters, "feature"), c.mandatory) << c.rule;
        EXPECT_EQ(resolveOptionalFeature(c.version, parameters, "feature"), c.optional) << c.rule;
    }
}

TEST(MemoryConfiguration, AbortsFollowTheirBaseUnlessToldOtherwise)
{
    CoreMemoryConfiguration memory;
    configureExternalAborts(modelParameters({{"ext_abort_device_read_is_sync", "0"},
                             {"ext_abort_device_read_is_critical", "1"},
                             {"ext_abort_device_GRE_write_is_sync", "1"},
                             {"ext_abort_prefetch_ras_index", "5"},
                             {"ext_abort_normal_wt_cacheable_prefetch_ras_index", "-1"},
                             {"ext_abort_so_prefetch_ras_index", "7"}}),
                            memory);
    using Kind = ExternalAbortKind;
    EXPECT_FALSE(memory.abortClass(Kind::DeviceNGreRead).synchronous);
    EXPECT_FALSE(memory.abortClass(Kind::DeviceNGreRead).critical);
    EXPECT_FALSE(memory.abortClass(Kind::DeviceWrite).synchronous);
    EXPECT_TRUE(memory.abortClass(Kind::DeviceGreWrite).synchronous);
    EXPECT_TRUE(memory.abortClass(Kind::NormalRead).synchronous);
    EXPECT_EQ(memory.abortClass(Kind::FetchWriteThrough).rasIndex, 5u);
    EXPECT_EQ(memory.abortClass(Kind::FetchStronglyOrdered).rasIndex, 7u);
}

TEST(MemoryConfiguration, AddressSizesAreThoseThatTranslationCanSelect)
{
    const struct { const char *requested; const char *v82; std::uint32_t selected; } cases[] = {
        {"46", "0", 44}, {"50", "1", 48}, {"52", "0", 52}, {"35", "0", 32}, {"40", "0", 40},
    };
    for (const auto &c : cases)
        EXPECT_EQ(Configured({{"PA_SIZE", c.requested}, {"has_qor_v8-2", c.v82}}).caches.physicalAddressBits, c.selected) << c.requested;
}

TEST(MemoryConfiguration, ControlRegistersHaveTheBitsOfTheirFeatures)
{
    Configured only4K({{"has_64k_granule", "0"}, {"max_32bit_el", "-1"}, {"page_based_hardware_attributes", "5"}, {"has_16bit_asids", "0"}});
    constexpr std::uint64_t attributes = 1ull << 43 | 1ull << 45 | 1ull << 47 | 1ull << 49, disables = 3ull << 41;
    EXPECT_EQ(only4K.memory.tcrEl1.writable, 0x67'3FFF'3FBF | attributes | disables);
    EXPECT_EQ(only4K.memory.par.writable & 1 << 11, 0u);
    EXPECT_EQ(only4K.memory.par.value & 1 << 11, 1u << 11);

    Configured only16K({{"has_4k_granule", "0"}, {"has_64k_granule", "0"}, {"has_16k_granule", "1"}, {"scramble_unknowns_at_reset", "0"}});
    EXPECT_EQ(only16K.memory.tcrEl1.value, 0x40008000u);
    EXPECT_TRUE(Configured({{"has_4k_granule", "0"}, {"has_64k_granule", "0"}}).memory.granule4K);
}

TEST(MemoryConfiguration, RefusesAnUnknownChoiceOfFailedAddress)
{
    Configured core({{"mte_report_which_failed_address", "Last"}});
    EXPECT_FALSE(core.memory.reportsLastTagMismatch);
    ASSERT_EQ(core.messages.size(), 1u);
    EXPECT_NE(core.messages[0].find("\n     Last\n"), std::string::npos);
}

TEST(CacheConfiguration, GeometryFollowsFromSizesAndWays)
{
    Configured defaults({{"l2cache-size", "0"}});
    const CacheDescriptor &data = defaults.caches.dataCaches[0];
    EXPECT_EQ(data.sets, 256u);
    EXPECT_EQ(data.lineLengthCode, 4u);
    EXPECT_TRUE(data.writeBack && !defaults.caches.instructionCaches[0].writeBack);
    EXPECT_EQ(defaults.caches.levelOfCoherence, 1u);

    Configured odd({{"dcache-size", "16384"}, {"dcache-ways", "64"}, {"cache-log2linelen", "8"}, {"icache-log2linelen", "3"},
                    {"l2cache-size", "0x10000"}, {"l2cache-ways", "64"}});
    EXPECT_EQ(odd.caches.dataCaches[0].sets, 4u);
    EXPECT_EQ(odd.caches.dataCaches[1].sets, 4u);
    EXPECT_EQ(odd.caches.instructionCaches[0].lineLengthCode, 6u);
    EXPECT_EQ(odd.caches.levelOfCoherence, 2u);

    EXPECT_EQ(Configured({{"l2cache-size", "512"}}).caches.dataCaches[1].sets, 1u);

    // A cache of 3 MB has fewer ways than one of 4 MB in newer clusters, and fewer sets in older ones.
    constexpr SysRegEncoding csselr{3, 2, 0, 0, 0}, ccsidr{3, 1, 0, 0, 0};
    for (const auto &[model, ways] : {std::pair{"QOR_Pravo-Furno", 16u}, {"QOR_Pravo-Kaldo", 12u}}) {
        host::Machine machine(model, {{"l3cache-size", "0x300000"}});
        SysCoproc &registers = machine.getCore().getSystemRegisters();
        CoreState &state = machine.getCore().getState();
        registers.findRuvelRegister(csselr.key())->debugWrite(state, 2 << 1, csselr.key());
        std::uint64_t value = 0;
        registers.findRuvelRegister(ccsidr.key())->debugRead(state, value, ccsidr.key());
        EXPECT_EQ((value >> 3 & 0x3FF) + 1, ways) << model;
    }
}

TEST(FeatureConfiguration, IdentificationIsRevisedAndTold)
{
    Configured core({}, {{"MIDR", "0x4100D0F0"}, {"patch_level", "2"}, {"revision_number", "1"}, {"MPIDR-override", "0x100000203"}});
    EXPECT_EQ(core.features.midr, 0x411FD0F2u);
    EXPECT_EQ(core.features.dbgpidr, 0x4'201B'BD0Full);
    EXPECT_EQ(core.features.affinityValue(true, false), 0x1'80000203ull);
}

TEST(FeatureConfiguration, RepairsCombinationsThatTheArchitectureRulesOut)
{
    Configured core({{"has_qor_v8-4", "1"}, {"has_fgt", "2"}});
    EXPECT_FALSE(core.features.hasFgt);
    EXPECT_EQ(core.messages.size(), 1u);
    EXPECT_EQ(Configured({{"has_qor_v8-2", "1"}, {"has_ras", "0"}}).features.rasVersion, 1u);
    const kq::ParameterMap olderErrors{{"has_qor_v8-4", "1"}, {"has_el3", "0"}, {"set_rasv10_for_qorv84_and_higher", "1"}};
    EXPECT_FALSE(Configured(olderErrors).features.hasMoreErrorRegisters);
    EXPECT_TRUE(Configured({{"has_ras", "1"}, {"ras_frac", "1"}}).features.hasMoreErrorRegisters);
    // A core can only lack AArch64 if all its exception levels can use AArch32.
    EXPECT_TRUE(Configured({{"has_aarch64", "0"}, {"max_32bit_el", "1"}}).features.hasAArch64);
    EXPECT_FALSE(Configured({{"has_aarch64", "0"}, {"max_32bit_el", "3"}}).features.hasAArch64);
}

TEST(FeatureConfiguration, ControlRegistersHaveTheBitsOfTheCoresFeatures)
{
    const std::uint64_t pan = 1 << 23, hcrRw = 1u << 31, hcrE2h = 1ull << 34;
    const ControlRegisterResets plain = Configured({{"max_32bit_el", "-1"}}).features.controlRegisters;
    EXPECT_FALSE(plain.sctlrEL1.writable & pan);
    EXPECT_FALSE(plain.hcr.writable & (hcrRw | hcrE2h));
    EXPECT_TRUE(plain.hcr.value & hcrRw);

    const ControlRegisterResets newer = Configured({{"has_qor_v8-1", "1"}}).features.controlRegisters;
    EXPECT_TRUE(newer.sctlrEL1.writable & newer.sctlrEL2.writable & pan);
    EXPECT_EQ(newer.hcr.writable & (hcrRw | hcrE2h), hcrRw | hcrE2h);
    EXPECT_FALSE(newer.hcr.value & hcrRw);
}

TEST(FeatureConfiguration, UnknownBitsTakeTheResetData)
{
    const kq::ParameterMap parameters{{"register_reset_data", "0xffffffffffffffff"}, {"max_32bit_el", "-1"}};
    Configured core(parameters);
    UnknownBits unknownBits(core.options);
    markUnknownAtReset(unknownBits, core.features);
    const ControlRegisterResets &registers = core.features.controlRegisters;
    EXPECT_EQ(registers.sctlrEL1.value & 0x1005, 0x1005u);
    EXPECT_EQ(registers.sctlrEL3.value & 0x100F, 0xAu) << "M, C and I of the highest level are clear";
    EXPECT_EQ(registers.vbarEL1.value, ~0x7FFull);
}

// What a core does in UNPREDICTABLE cases follows from its caches and memory system, as configured before, and from parameters.
TEST(UnpredictableConfiguration, FollowsFromMemorySystemAndParameters)
{
    Configured core({{"check_memory_attributes", "1"}});
    const auto configuration = buildUnpredictableConfiguration(core.caches, core.memory, modelParameters({{"unpred_tsize_aborts", "1"}, {"mops_set_pre_size", "20"}}), coreParameters({}));
    EXPECT_TRUE(configuration.tsizeAborts);
    EXPECT_EQ(configuration.mopsSetPreSize, 20u);
    EXPECT_EQ(configuration.mopsCopyPreSize, 10u);
}

}
