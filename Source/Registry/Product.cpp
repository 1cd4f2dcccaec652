#include "Registry/Product.h"

#include "Core/Component/Core.h"
#include "Framework/Component.h"
#include "Framework/EnvironmentVariables.h"
#include "Registry/Products/Row.h"

#include <algorithm>
#include <cstdio>
#include <deque>

namespace products {
namespace {

#include "Registry/Products/Common.inc"
#include "Registry/Products/DebugLayout.inc"
#include "Registry/Products/Pravo32.inc"
#include "Registry/Products/Folby.inc"
#include "Registry/Products/Furno.inc"
#include "Registry/Products/Gadrel.inc"
#include "Registry/Products/Gumbra.inc"
#include "Registry/Products/Jarlo.inc"
#include "Registry/Products/Kaldo.inc"
#include "Registry/Products/Kelbin.inc"
#include "Registry/Products/Kiplo.inc"
#include "Registry/Products/Vindar.inc"
#include "Registry/Products/RealTime.inc"

constexpr const char *ofBusAndPatches[] = {"bus_type", "patch_level"}, *ofSharedUnit[] = {"diagnostics", "default_opmode"};

constexpr CpuProfile::PortAlias
    coreInputs[] = {{"smpnamp", "smpen"}, {"teinit", "cfgte"}, {"presetdbg", "_corepresetdbg"}},
    resetInputs[] = {{"config64", "aa64naa32"}, {"rvbar", "rvbaraddr"}},
    ownResetInputs[] = {{"config64", "config64"}, {"rvbar", "rvbar"}}, // as the architecture calls them
    cacheResetInputs[] = {{"l1reset_disable", "dbgl1rstdisable"}, {"l2reset_disable", "l2rstdisable"}},
    snoopControlPorts[] = {{"irqs", "ints"}},
    bluvoPorts[] = {{"qxbus_m0", "qxbus_m"}, {"cpuporeset", "poreset"}, {"teinit", "cfgte"}, {"cfgend", "cfgend0"}},
    lambroPorts[] = {{"qxbus_m0", "qxbus_m"}, {"teinit", "cfgte"}, {"cfgend", "cfgend0"}, {"clusterid", "groupid"}, {"halt", "cpuhalt"}},
    qualdoPorts[] = {{"qxbus_m0", "qxbus_m"}, {"cpuporeset", "poreset"}},
    leftoPorts[] = {{"qxbus_m0", "qxbus_m"}, {"clusterid", "groupid"}, {"halt", "cpuhalt"}},
    lurvoPorts[] = {{"periphbase", "cfgperiphbase"}, {"teinit", "cfgkestoexceptions"}, {"cfgend", "cfgendianess"}, {"halt", "cpuhalt"}, {"rvbar", "cfgvectable"},
                    {"romaddr", "cfgdbgromaddr"}, {"romaddrv", "cfgdbgromaddrv"}, {"export_m", "gdu_external_m"}},
    obrinPorts[] = {{"cfgend", "cfgendianess"}, {"ext_slave_s", "acel_s"}, {"acp_s", "macp_s"}, {"FAULTIRQ", "corefaultirq"}, {"ERRORIRQ", "coreerrirq"}},
    sharedUnitInputs[] = {{"rvbar", "rvbaraddr"}, {"l2reset", "sporeset"}};

class Catalogue {
public:
    Catalogue()
    {
        const CpuProfile &every = profile(nullptr, everyProductRows, coreInputs);
        const CpuProfile &withSharedLevel2 = profile(&profile(&every, sharedLevel2Rows), {}, resetInputs);
        const CpuProfile &withSharedUnit = profile(&every, {}, sharedUnitInputs);

        const CpuProfile &gadrel = profile(&withSharedLevel2, gadrelRows);
        const CpuProfile &smallCore = profile(&withSharedLevel2, smallCoreRows, cacheResetInputs);
        const CpuProfile &folby = profile(&smallCore, folbyRows);
        const CpuProfile &fiskel = profile(&folby, fiskelRows);
        const CpuProfile &kiplo = profile(&withSharedUnit, kiploRows);
        const CpuProfile &middleCore = profile(&kiplo, middleCoreRows);
        const CpuProfile &hurlo = profile(&middleCore, hurloRows);
        const CpuProfile &jubra = profile(&middleCore, jubraRows);
        const CpuProfile &kuvra = profile(&kiplo, kuvraRows);
        const CpuProfile &gumbra = profile(&profile(&withSharedLevel2, largeCoreRows), gumbraRows);
        const CpuProfile &kelbin = profile(&profile(&withSharedUnit, smallCoreRows), kelbinRows);
        const CpuProfile &version85 = profile(&withSharedUnit, version85Rows);
        const CpuProfile &kaldo = profile(&kuvra, kaldoRows);
        const CpuProfile &vindar = profile(&profile(&version85, vindarBaseRows), vindarRows);
        const CpuProfile &torvik = profile(&vindar, torvikRows);
        const CpuProfile &furnoBase = profile(&profile(&withSharedUnit, smallCoreRows), {}, resetInputs);
        const CpuProfile &halvoBase = profile(&profile(&withSharedUnit, largeCoreRows), {}, resetInputs);

        constexpr std::uint32_t pairs = 0b1010, upToEight = 0b10101011;
        add({.product = product::Gadrel}, gadrel);
        add({.product = product::Folby}, folby);
        add({.product = product::Gorsk}, profile(&gadrel, gorskRows));
        add({.product = product::Kiplo, .maxCores = 4, .hasSharedUnit = true}, kiplo);
        add({.product = product::Hestra, .maxCores = 4, .hasSharedUnit = true}, profile(&kiplo, hestraRows));
        add({.product = product::Hodra, .maxCores = 4, .hasSharedUnit = true}, profile(&kiplo, hodraRows));
        add({.product = product::Kuvra, .maxCores = 4, .hasSharedUnit = true}, kuvra);
        add({.product = product::Hurlo, .maxCores = 4, .hasSharedUnit = true}, hurlo);
        add({.product = product::Ivrel, .sizes = pairs, .maxCores = 4, .hasSharedUnit = true, .hasLockStep = true}, profile(&hurlo, ivrelRows));
        add({.product = product::Jubra, .maxCores = 4, .hasSharedUnit = true}, jubra);
        add({.product = product::Halvo, .maxCores = 4, .hasSharedUnit = true, .lacks = ofBusAndPatches}, profile(&halvoBase, halvoRows));
        add({.product = product::Furno, .sizes = 0b110001111, .defaultCores = 9, .maxCores = 9, .hasSharedUnit = true, .lacks = ofSharedUnit}, profile(&furnoBase, furnoRows));
        add({.product = product::Fiskel}, fiskel);
        add({.product = product::Dornal, .isListed = false}, profile(&fiskel, dornalRows));
        add({.product = product::Fenwi}, profile(&fiskel, fenwiRows, ownResetInputs));
        add({.product = product::Kelbin, .defaultCores = 8, .hasSharedUnit = true, .threadsPerCore = 2}, kelbin);
        add({.product = product::Gilvo, .sizes = 0b10101010, .defaultCores = 8, .hasSharedUnit = true, .hasLockStep = true, .threadsPerCore = 2}, profile(&kelbin, gilvoRows));
        add({.product = product::Gelmo, .defaultCores = 8, .hasSharedUnit = true, .threadsPerCore = 2}, profile(&kelbin, gelmoRows));
        add({.product = product::Gumbra, .lacks = ofBusAndPatches}, gumbra);
        add({.product = product::Hibbet, .sizes = pairs, .maxCores = 4, .hasSharedUnit = true, .hasLockStep = true}, profile(&kiplo, hibbetRows));
        add({.product = product::Gesmo, .sizes = upToEight, .defaultCores = 8, .hasSharedUnit = true, .isListed = false}, profile(&jubra, gesmoRows));
        add({.product = product::Izmo, .sizes = upToEight, .defaultCores = 8, .hasSharedUnit = true, .isListed = false}, profile(&hurlo, izmoRows));
        add({.product = product::K4417, .lacks = ofBusAndPatches, .isProfile = false, .isListed = false}, profile(&gumbra, k4417Rows));
        const auto addNewer = [&](Product::Facts facts, const CpuProfile &values) {
            facts.hasSharedUnit = true;
            facts.isListed = false;
            facts.generation = ProductGeneration::Version9;
            add(facts, values);
        };
        addNewer({.product = product::Vindar, .sizes = 0xFF, .defaultCores = 8}, vindar);
        addNewer({.product = product::Kaldo, .sizes = 0xFF, .defaultCores = 8, .fewestCores = 1}, kaldo);
        addNewer({.product = product::Jentik, .sizes = 0xFF, .defaultCores = 8, .fewestCores = 1}, profile(&kaldo, jentikRows));
        addNewer({.product = product::Jarlo, .sizes = 0b10101111, .defaultCores = 8, .ofFirstRevision = jarloFirstRevision}, profile(&version85, jarloRows));
        addNewer({.product = product::Korsi, .sizes = 1, .defaultCores = 1, .maxCores = 1, .fewestCores = 1}, profile(&kaldo, korsiRows));
        addNewer({.product = product::Torvik, .sizes = 0xFF, .defaultCores = 8, .fewestCores = 1}, torvik);
        addNewer({.product = product::Pellin, .sizes = upToEight, .defaultCores = 8, .fewestCores = 1}, profile(&torvik, pellinRows));
        const auto addRealTime = [&](Product::Facts facts, const CpuProfile &values) {
            facts.isRProfile = true;
            facts.isProfile = facts.isListed = false;
            add(facts, values);
        };
        const CpuProfile &realTime = profile(&profile(nullptr, everyProductRows), sharedLevel2Rows), &lurvo = profile(&realTime, lurvoRows, lurvoPorts);
        addRealTime({.product = product::Lurvo, .sizes = 0b101111, .defaultCores = 6, .maxCores = 6, .coreName = "QOR_PravoLurvo", .words = "QOR PravoLurvo MP"}, lurvo);
        addRealTime({.product = product::Lysko, .maxCores = 4}, profile(&lurvo, lyskoRows));
        addRealTime({.product = product::Obrin, .sizes = 0xFF, .defaultCores = 8}, profile(&realTime, obrinRows, obrinPorts));
        const auto addClassic = [&](Product::Facts facts, const CpuProfile &values) {
            facts.sizes = facts.maxCores == 1 ? 0 : 0b1111;
            facts.defaultCores = facts.maxCores;
            facts.fewestCores = 1;
            facts.isListed = false;
            facts.generation = ProductGeneration::Version7;
            add(facts, values);
        };
        const CpuProfile &version7 = profile(nullptr, version7Rows), &withLevel2 = profile(&version7, withLevel2Rows),
                         &withInterruptController = profile(&withLevel2, withInterruptControllerRows);
        const CpuProfile &delso = profile(&withLevel2, delsoRows), &dabro = profile(&version7, dabroRows), &bexil = profile(&dabro, bexilRows);
        addClassic({.product = product::Dimor, .maxCores = 4}, profile(&withInterruptController, dimorRows));
        addClassic({.product = product::Delso, .maxCores = 4}, delso);
        addClassic({.product = product::Dovra, .maxCores = 4}, profile(&delso, dovraRows));
        addClassic({.product = product::Bofra, .maxCores = 4}, profile(&withInterruptController, bofraRows));
        addClassic({.product = product::DabroMP, .maxCores = 4, .subUnits = Product::Caches | Product::UnifiedTlb, .coreName = "QOR_Pravo-DabroMP", .words = "QOR PRAVODABROMP"},
                   profile(&dabro, snoopControlRows, snoopControlPorts));
        addClassic({.product = product::DabroUP, .maxCores = 1, .subUnits = Product::Caches | Product::UnifiedTlb, .coreName = "QOR_Pravo-DabroUP", .words = "QOR PRAVODABROUP"},
                   profile(&dabro, uniprocessorRows));
        addClassic({.product = product::BexilMP, .maxCores = 4, .subUnits = Product::Caches | Product::UnifiedTlb, .coreName = "QOR_Pravo-BexilMP", .words = "QOR PRAVOBEXILMP"},
                   profile(&bexil, snoopControlRows, snoopControlPorts));
        addClassic({.product = product::BexilUP, .maxCores = 1, .subUnits = Product::Caches | Product::UnifiedTlb, .coreName = "QOR_Pravo-BexilUP", .words = "QOR PRAVOBEXILUP"},
                   profile(&bexil, uniprocessorRows));
        addClassic({.product = product::Bluvo, .maxCores = 1, .isSingleCore = true, .coreName = "QOR_Pravo-Bluvo", .words = "QOR PRAVOBLUVO"},
                   profile(&withLevel2, bluvoRows, bluvoPorts));
        const CpuProfile &ofRProfile = profile(&version7, rProfileRows);
        addClassic({.product = product::Lambro, .maxCores = 1, .subUnits = Product::Caches, .isSingleCore = true, .coreName = "QOR_Pravo-Lambro", .words = "QOR PRAVOLAMBRO"},
                   profile(&ofRProfile, lambroRows, lambroPorts));
        const CpuProfile &lefto = profile(&ofRProfile, leftoRows, leftoPorts);
        addClassic({.product = product::Lefto, .maxCores = 2, .subUnits = 0, .coreName = "QOR_Pravo-Lefto", .words = "QOR PRAVOLEFTO"},
                   QVEnvironmentVariables::is_env_present("KORVEX_V7_1_ENABLE_WALKCACHES") ? profile(&lefto, walkCacheRows) : lefto);
        const CpuProfile &lidvo = profile(&ofRProfile, lidvoRows, snoopControlPorts);
        addClassic({.product = product::Lidvo, .maxCores = 2, .subUnits = Product::Caches, .joinsPairs = true, .coreName = "QOR_Pravo-Lidvo", .words = "QOR PRAVOLIDVO"}, lidvo);
        addClassic({.product = product::Lonka, .maxCores = 4, .subUnits = Product::Caches, .joinsPairs = true, .coreName = "QOR_Pravo-Lonka", .words = "QOR PRAVOLONKA"}, profile(&lidvo, lonkaRows));
        addClassic({.product = product::Qualdo, .maxCores = 1, .subUnits = Product::UnifiedTlb, .isSingleCore = true, .coreName = "QOR_Qualdo", .words = "Umbrel"},
                   profile(&version7, qualdoRows, qualdoPorts));
        for (const Product &product : products)
            all.push_back(&product);
    }

    std::vector<const Product *> all;

private:
    const CpuProfile &profile(const CpuProfile *parent, std::span<const ParameterOverride> rows,
                              std::span<const CpuProfile::PortAlias> aliases = {})
    {
        return profiles.emplace_back("", parent, rows, aliases);
    }
    void add(const Product::Facts &facts, const CpuProfile &values)
    {
        CpuProfile &own = profiles.emplace_back(nameOf(facts.product), &values, std::span<const ParameterOverride>());
        own.isOfSingleCore = facts.isSingleCore;
        products.emplace_back(Core::create, facts, own);
    }

    std::deque<CpuProfile> profiles; // they refer to each other
    std::deque<Product> products;
};

} // namespace
} // namespace products

const std::vector<const Product *> &getProducts()
{
    static const products::Catalogue catalogue;
    return catalogue.all;
}

const char *Product::getFamily() const
{
    if (facts.isRProfile)
        return "R profile, version 8";
    switch (facts.generation) {
    case ProductGeneration::Version7: return "A and R profile, up to version 7";
    case ProductGeneration::Version8: return "A profile, version 8";
    case ProductGeneration::Version9: return "A profile, newest";
    }
    return "";
}

TargetInfoV8ABase::Texts Product::getTexts() const
{
    if (!facts.coreName)
        return TargetInfoV8ABase::getTexts();
    const std::string name = facts.coreName, words = facts.words;
    return {"Cluster_" + name, words + " Cluster JX model", name, words + " JX model"};
}

std::unique_ptr<kq::Component> Product::create(kq::SimulationContext *context, const std::string &instanceName, kq::ParameterMap &parameters) const
{
    std::uint32_t coreCount = parameters.getUint32("NUM_CORES");
    const char *const ofTestBench = "KORVEX_NUM_CORES";
    if (facts.generation == ProductGeneration::Version7 && parameters.isOn("IS_VALIDATION")
        && QVEnvironmentVariables::is_env_present(ofTestBench)) {
        std::uint32_t wanted = facts.maxCores;
        getEnvUnsigned(ofTestBench, wanted, wanted);
        coreCount = std::clamp(wanted, 1u, facts.maxCores);
        std::fprintf(stderr, "Running in validation mode with %u cores\n", coreCount);
    }
    const bool isOdd = facts.hasLockStep && coreCount % 2;
    if (isOdd)
        coreCount = facts.defaultCores;
    else if (facts.hasLockStep && parameters.getBool("enable_lock_step"))
        coreCount /= 2;
    else if (facts.joinsPairs && coreCount == 2 && parameters.getUint32("LOCK_STEP") == 1)
        coreCount = 1;
    parameters.set("NUM_CORES", coreCount);
    if (!facts.ofFirstRevision.empty() && parameters.getUint32("revision_number") == 0)
        for (const ParameterOverride &row : facts.ofFirstRevision)
            parameters.set(row.name, row.valueText());
    auto component = TargetInfoV8ABase::create(context, instanceName, parameters);
    if (isOdd)
        component->message("NUM_CORES parameter cannot be odd, using default value", 0);
    return component;
}
