#include "Models/Products/ProductTraits.h"

#include "Features/CoreFeatures.h"
#include "Framework/ParameterMap.h"
#include "RAS/ErrorRecordSettings.h"

#include <algorithm>
#include <iterator>
#include <memory>

using namespace product;

static constexpr ProductTraits products[] = {
    {Gadrel, 0x73},
    {Gorsk, 0x73},
    {Folby, 0x73, true},
    {Fiskel, 0x73, true},
    {Fenwi, 0x73, true},
    {Dornal, 0x73, true},
    {Gumbra, 0x73},
    {K4417, 0x73},
    {Halvo, 0x1CB3, false, true},
    {Furno, 0x1CA3, true, false, true},
    {Kiplo, 0x1CB3},
    {Hestra, 0x1CB3},
    {Hibbet, 0x1CB3},
    {Hodra, 0x1CB3},
    {Hurlo, 0x40001CA3},
    {Ivrel, 0x40001CE3},
    {Izmo, 0x40001CA3},
    {Jubra, 0x40001CA3},
    {Gesmo, 0x40001CA3},
    {Kuvra, 0x40001CA3},
    {Kelbin, 0x1CA3, true},
    {Gelmo, 0x1CA3, true},
    {Gilvo, 0x1CA3, true},
    {Kaldo, 0x1D83},
    {Jentik, 0x1D83},
    {Korsi, 0x1D83},
    {Vindar, 0x1983, false, true},
    {Torvik, 0x1F83, false, true},
    {Pellin, 0x1F83, false, true},
    {Jarlo, 0x1883},
    {Lurvo, 0xB783, true},
    {Lysko, 0xB783, true},
    {Obrin, 0x3FF, true},
};
static_assert(coversEach(products, &ProductTraits::bit, fromVersion8));

// Without either cache, with level 2, with level 3, with both: events 0 to 63, then 0x4000 to 0x403F.
static constexpr struct {
    Products products;
    std::uint64_t common[4], extended[4];
} announcedEvents[] = {
    {Furno, {0xF2A07E3E3FFFFF, 0xF2A07F7FFFFFFF, 0xF2A07F7EFFFFFF, 0xF2AE7F7FFFFFFF}, {}},
    {kiplos & ~extendedKiplos, {0xF2A07F7FFF0F3F, 0xF2A07F7FFF0F3F, 0xF2A07F7FFF0F3F, 0xF2A07F7FFF0F3F}, {15, 15, 15, 15}},
    {extendedKiplos, {0xFEF2AE7F7FFF0F3F, 0xFEF2AE7F7FFF0F3F, 0xFEF2AE7F7FFF0F3F, 0xFEF2AE7F7FFF0F3F}, {0xA7F, 0xA7F, 0xA7F, 0xA7F}},
    {kaldos, {0xFEF2AE7F7FFF0F3F, 0xFEF2AE7F7FFF0F3F, 0xFEF2AE7F7FFF0F3F, 0xFEF2AE7F7FFF0F3F}, {0x7700000A70, 0x7700000A70, 0x7700000A70, 0x7700000A70}},
    {Vindar, {0xFEF2AE7F7BFF7F3F, 0xFEF2AE7F7BFF7F3F, 0xFEF2AE7F7BFF7F3F, 0xFEF2AE7F7BFF7F3F}, {0x770F0F1A70, 0x770F0F1A70, 0x770F0F1A70, 0x770F0F1A70}},
    {torviks, {0xFEF2AE7F7FFF0F3F, 0xFEF2AE7F7FFF0F3F, 0xFEF2AE7F7FFF0F3F, 0xFEF2AE7F7FFF0F3F}, {0x770F0F1A70, 0x770F0F1A70, 0x770F0F1A70, 0x770F0F1A70}},
    {Jarlo, {0xFFF0A07E7E3F7FFF, 0xFFF0A07F7FFF7FFF, 0xFFF0A07E7E7F7FFF, 0xFFF0A87F7FFF7FFF}, {0x770F0F5060, 0x770F0F5260, 0x770F0F5260, 0x770F0F5A60}},
};

// What the cores of some products do, whatever their parameters say.
static constexpr struct {
    Products products;
    const char *parameter;
    std::uint32_t value;
} ownSettings[] = {
    {folbys | kiplos | kaldos, "pmu-num_counters", 6},
    {lurvos, "pmu-num_counters", 4},
    {~(vindars | realTimes), "fpcr_short_vector_raz", 1},
    {gadrels | kaldos, "tidcp_traps_el0_undef_imp_def", 0},
    {kelbins | kaldos | vindars | Jarlo, "truncate_pc_on_illegal_exception_return_to_aarch32", 0},
    {kelbins, "align_pc_on_illegal_exception_return_to_aarch32", 0},
    {kelbins | vindars | Jarlo, "trap_reserved_group3_id_regs", 1},
    {Vindar | Jarlo, "undef_ccsidr2_access_for_unimplemented_aarch32", 1},
    {kelbins | kaldos, "rmr_always_implemented", 1},
    {kelbins | kaldos, "clear_IT_when_IL_set", 1},
    {kaldos, "clear_IT_when_IL_set_explicitly", 1},
    {kaldos, "force_deterministic_irg_tag_generation", 1},
    {kaldos, "has_aarch32_dbgdidr_etc", 0},
    {kaldos, "hcr_el2_miocnce_is_rw", 1},
    {Vindar, "VAL_can_set_perf_mon_counters_to_zero", 1},
    {Vindar, "ish_is_osh", 1},
};

// FPSID, and the code that PMCR gives beside the implementer: 0 for neither.
static constexpr std::uint32_t ofParameters = ~0u;
static constexpr struct Identity {
    Products products;
    std::uint32_t floatingPoint, monitors;
} identities[] = {
    {Gadrel, 0x41034070, 1},
    {Gorsk, 0x41034080, 2},
    {Folby, 0x41034030, 3},
    {Fiskel, 0x41034040, 3},
    {Dornal, 0x41034020, 3},
    {Fenwi, 0x41034010, 3},
    {gumbras, 0x41034091, ofParameters},
    {Furno, 0x41034052, ofParameters},
    {Hodra | extendedKiplos, 0x41034080, 16},
    {kiplos & ~(Hodra | extendedKiplos), 0x41034080, ofParameters},
    {kelbins, 0x41034030, 70},
    {kaldos, 0x41034080, 0},
    {Lurvo, 0x41034020, 19},
    {Lysko, 0x41034020, 22},
};
static_assert(coversEach(identities, &Identity::products, fromVersion8 & ~(Halvo | vindars | Jarlo | Obrin)), "parameters identify these");

// Obrin has records of its RAMs only when it protects them.
static void describeErrorRecords(kq::ParameterMap &parameters)
{
    static constexpr const char
        *one = R"([{"ED":0x2,"DE":0x1,"UI":0x2,"FI":0x2,"UE":0x1,"CFI":0x2,"CEC":0x0,"RP":0x0,"DUI":0x2,"CEO":0x0,"CI":0x2,"INJ":0x0}])",
        *seven = R"([{"ED":0x2,"DE":0x1,"UI":0x2,"FI":0x2,"UE":0x1,"CFI":0x2,"CEC":0x0,"RP":0x0,"DUI":0x2,"CEO":0x0,"CI":0x2,"INJ":0x0,"Visibility":"Cluster"},
{"ED":0x2,"DE":0x1,"UI":0x2,"FI":0x2,"UE":0x1,"CFI":0x2,"CEC":0x2,"RP":0x0,"DUI":0x2,"CEO":0x0,"CI":0x2,"INJ":0x1},{},{},
{"ED":0x2,"DE":0x1,"UI":0x2,"FI":0x2,"UE":0x1,"CFI":0x2,"CEC":0x2,"RP":0x0,"DUI":0x2,"CEO":0x0,"CI":0x2,"INJ":0x1,"Visibility":"Cluster"},{},{}])",
        *injection = R"([{"OF":false,"UC":false,"UEU":false,"UER":false,"UEO":false,"DE":false,"CE":0x0,"CI":false,"ER":false,"PN":false,"AV":false,"MV":false,"SYN":false,"R":false},
{"OF":false,"UC":true,"UEU":false,"UER":false,"UEO":false,"DE":true,"CE":0x1,"CI":false,"ER":false,"PN":false,"AV":false,"MV":false,"SYN":false,"R":true},{},{},
{"OF":false,"UC":true,"UEU":false,"UER":false,"UEO":false,"DE":true,"CE":0x1,"CI":false,"ER":false,"PN":false,"AV":false,"MV":false,"SYN":false,"R":true},{},{}])";
    const bool areProtected = parameters.isOn("ram_protection_enable_at_reset");
    parameters.set("number_of_error_records", areProtected ? 7 : 1);
    parameters.set("error_record_feature_register", areProtected ? seven : one);
    parameters.set("pseudo_fault_generation_feature_register", areProtected ? injection : "");
}

void imposeOwnSettings(const ProductTraits &product, kq::ParameterMap &parameters)
{
    if (product.bit == Obrin)
        describeErrorRecords(parameters);
    for (const auto &setting : ownSettings)
        if (setting.products & product.bit)
            parameters.set(setting.parameter, setting.value);
}

static const auto *findIdentity(const ProductTraits &product)
{
    const auto found = std::ranges::find_if(identities, [&](const auto &row) { return row.products & product.bit; });
    return found == std::end(identities) ? nullptr : found;
}

std::uint32_t identifyFloatingPoint(const ProductTraits &product, const CoreFeatures &features)
{
    const auto *const identity = findIdentity(product);
    if (!identity)
        return features.fpsid;
    const std::uint32_t variant = features.midr >> 20 & 15, revision = features.midr & 15;
    if (product.bit & lurvos)
        return identity->floatingPoint | (variant || revision);
    const bool showsRevision = product.bit & (folbys | kelbins) && variant == 0;
    return identity->floatingPoint | (showsRevision ? revision : 0);
}

std::uint32_t identifyMonitors(const ProductTraits &product, const CoreFeatures &features, const kq::ParameterMap &parameters)
{
    const auto *const identity = findIdentity(product);
    std::uint32_t code = identity ? identity->monitors : ofParameters;
    if (code == ofParameters)
        code = parameters.findNumber("PMCR_IDCODE", 0u);
    return code ? (features.midr & 0xFF000000) | (code & 0xFF) << 16 : 0;
}

static void announceEvents(const ProductTraits &product, bool hasLevel2, bool hasLevel3, CoreFeatures &features)
{
    if (!features.announcesAllEvents)
        return;
    for (const auto &row : announcedEvents) {
        if (!(row.products & product.bit))
            continue;
        const unsigned caches = hasLevel2 + 2 * hasLevel3;
        for (unsigned word = 0; word < 2; ++word) {
            features.commonEvents[word] = static_cast<std::uint32_t>(row.common[caches] >> 32 * word);
            features.extendedEvents[word] = static_cast<std::uint32_t>(row.extended[caches] >> 32 * word);
        }
    }
}

void configureCore(const ProductTraits &product, bool hasLevel2, bool hasLevel3, CoreFeatures &features)
{
    features.hasInterruptEvents = product.bit & (folbys | Furno | kelbins | lurvos);
    announceEvents(product, hasLevel2, hasLevel3, features);
    if (product.bit & lurvos) {
        features.commonEvents[0] = 0x07FF8F3F;
        features.commonEvents[1] = 0;
    }
    if (product.bit & (extendedKiplos | kaldos | vindars)) {
        features.profiling.identification = product.bit & extendedKiplos ? 0x26497 : 0x26417;
        features.profiling.ownEvents = 0xFFFF0000FF06F8AA;
    }
    if (product.bit & vindars) {
        constexpr std::uint32_t issueSlots = 0xFF; // of PMMIR_EL1
        constexpr std::uint64_t stackAlignment = 1 << 3, stackAlignmentOfEL0 = 1 << 4;
        features.machineIdentification = (features.machineIdentification & ~issueSlots) | (product.bit == Vindar ? 5 : 8);
        features.controlRegisters.sctlrEL1.value |= stackAlignment | stackAlignmentOfEL0;
        features.controlRegisters.sctlrEL2.value |= stackAlignment | stackAlignmentOfEL0;
        features.controlRegisters.sctlrEL3.value |= stackAlignment;
        if (features.errorRecords) {
            const auto settings = std::make_shared<ras::ErrorRecordSettings>(*features.errorRecords);
            for (ras::ErrorRecordSettings::Record &record : settings->records)
                if (record.isOfCluster)
                    record.miscWritable = 0xF0FFFFCF;
            if (!settings->records.empty())
                settings->records.front().hidesAddress = true;
            features.errorRecords = settings;
        }
    }
}

const ProductTraits *findProductTraits(Products product)
{
    const auto found = std::ranges::find(products, product, &ProductTraits::bit);
    return found == std::end(products) ? nullptr : found;
}
