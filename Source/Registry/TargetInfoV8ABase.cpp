// Describes the models of A- and R-profile clusters to hosts, and completes the parameters for creating one.

#include "Registry/TargetInfoV8ABase.h"

#include "Registry/CpuProfile.h"
#include "Registry/ParameterCompletion.h"
#include "Registry/ParameterGroups.h"
#include "Registry/TargetInfoGICv3IRI.h"

#include <algorithm>
#include <string_view>
#include <unordered_set>

// Collects the parameters of one part. Parameters that are in several groups are only added once.
class ParameterList {
public:
    // The path tells the profile which part the rows belong to: "" for the cluster, "cpu0" for a
    // core, "cpu0.thread0" for a thread. Without a profile, all rows are taken as they are.
    ParameterList(const CpuProfile *profile, std::string path) : profile(profile), path(std::move(path)) {}

    void add(const ParameterRow &row)
    {
        // The profile works on a copy, since the group's row is constant and shared by all models.
        ParameterRow offered = row;
        // The name is recorded before the profile is asked. So the first row of a name decides: if
        // the profile rejects it, a later row of that name isn't tried either.
        if (names.insert(row.name).second && (!profile || profile->publish(offered, path)))
            rows.push_back(offered);
    }
    void add(std::initializer_list<ParameterGroupId> groups)
    {
        for (const auto group : groups)
            for (const ParameterRow &row : getParameterGroup(group))
                add(row);
    }

    std::vector<ParameterRow> rows;

private:
    const CpuProfile *const profile;
    const std::string path;
    // Holds the names from the groups, not those of the offered copies. These are views, so the
    // names' characters must outlive the list.
    std::unordered_set<std::string_view> names;
};

// Derives all four texts from the base name. "A_B" gives "Cluster_A_B", "A B Cluster JX model",
// "A_B" and "A B JX model".
TargetInfoV8ABase::Texts TargetInfoV8ABase::getTexts() const
{
    const std::string name = getBaseName();
    std::string words = name;
    std::ranges::replace(words, '_', ' ');
    return {"Cluster_" + name, words + " Cluster JX model", name, words + " JX model"};
}

// Compares with whole names instead of parsing a number, so "x04" or trailing characters don't
// match. For a base name "A" and sizes 1, 2 and 4, "Ax4" gives 4 and "Ax3" gives 0. Sizes above
// the maximum of getCoreRange() are never tried, even if hasSize() would accept them.
std::uint32_t TargetInfoV8ABase::matchName(const std::string &modelName) const
{
    const std::string baseName = getBaseName();
    if (modelName == baseName)
        return getDefaultCores();
    for (std::uint32_t size = 1; size <= getCoreRange().maximum; ++size)
        if (hasSize(size) && modelName == baseName + "x" + std::to_string(size))
            return size;
    return 0;
}

ParameterRow TargetInfoV8ABase::describeCoreCount() const
{
    // The default comes from the range, not from getDefaultCores(). The base name can thus match
    // with 8 cores while NUM_CORES defaults to 1.
    const CoreRange range = getCoreRange();
    return number("NUM_CORES", range.byDefault, range.minimum, range.maximum, isRProfile() ? "Number of cores in cluster" : "Number of cores per cluster");
}

// Fills in the cluster first, since the later steps read its parameters, then each core with its
// threads. The R profile's fixed values come last. The groups here are more than those in
// getParts(), because a component also reads parameters that hosts don't list.
void TargetInfoV8ABase::completeParameters(ParameterCompletion &completion, const std::string &modelName) const
{
    using enum ParameterGroupId;
    // This can be 0, because models that override isBaseName() also accept names that matchName()
    // doesn't know.
    const std::uint32_t coresOfName = matchName(modelName);
    if (isBaseName(modelName)) {
        completion.add("", describeCoreCount());
    } else {
        // The name alone decides here, so NUM_CORES gets the number from the name.
        completion.parameters.set("NUM_CORES", coresOfName);
        completion.accept("NUM_CORES");
    }
    if (isRProfile()) {
        completion.add("", getParameterGroup(ClusterR));
        completion.add("", getEmbeddedControllerParameters());
    }
    for (const auto group : {RasAndAborts, CoreArchitecture, L3MpamPortions, L3MpamBwAllocation, L3MpamMonitors, Multiprocessor, ClusterCommon,
                             PyxenCluster, PyxenInterconnect, PyxenMinimal, Version9, UnlistedCluster})
        completion.add("", getParameterGroup(group));
    if (getProfile())
        completion.add("", getParameterGroup(ClusterRevision));
    // If a model offers no patch level, it is that in MIDR.
    constexpr const char *patchLevel = "patch_level";
    // The patch level is the lowest four bits of MIDR: a value that ends in the hexadecimal digit
    // 3 gives 3.
    if (std::ranges::find(getMissingParameters(), std::string_view(patchLevel)) != getMissingParameters().end())
        completion.parameters.set(patchLevel, completion.parameters.getUint32("MIDR") & 15);
    // Level 2 parameters go either to the cluster or to each core, never to both. The shared unit
    // must be asked for separately, because create() sets memory.force_l2_per_core only after
    // completion.
    const bool hasOwnLevel2 = hasSharedUnit() || completion.parameters.getBool("memory.force_l2_per_core");
    if (!hasOwnLevel2)
        completion.add("", getParameterGroup(L2Cache));
    if (hasClassicParameters())
        completion.add("", getParameterGroup(ClassicCluster));

    // These parameters of the cluster can also be set for "subcluster0", as if it were a mixed cluster.
    for (const std::string name : {"debug_components_dap_address", "debug_components_mmap_address", "amu_mmap_address", "user_defined_rom_table_debug_power_config"}) {
        const std::string ofFirst = "subcluster0." + name;
        if (!completion.parameters.contains(ofFirst))
            continue;
        completion.accept(ofFirst);
        // A value set for the cluster itself wins. The one for subcluster0 only fills an empty
        // place, and is erased in either case.
        if (completion.parameters.valueOrEmpty(name).empty())
            completion.parameters.set(name, completion.parameters.getString(ofFirst));
        completion.parameters.erase(ofFirst);
    }
    // So can this one, which holds for the stores of all cores.
    const std::string failingStores = "memory.percent_of_stexes_to_fail", ofFirst = "subcluster0." + failingStores;
    const auto unlisted = getParameterGroup(UnlistedCluster);
    // The span covers just the one row that find() returns, so UnlistedCluster must contain a row
    // of this name. Without it, the span would start at the group's end.
    completion.allow("subcluster0", std::span(std::ranges::find(unlisted, std::string_view(failingStores), &ParameterRow::name), 1));
    if (completion.parameters.contains(ofFirst)) {
        // Other than for the names above, the value for subcluster0 replaces that of the cluster
        // here.
        completion.parameters.setFrom(failingStores, completion.parameters, ofFirst);
        completion.parameters.erase(ofFirst);
    }
    // Hosts may set parameters for all cores that the model's name promises, even if NUM_CORES is smaller.
    const std::uint32_t cores = std::max(coresOfName, completion.parameters.getUint32("NUM_CORES"));
    // If the name stands for 4 cores and NUM_CORES is 2, this still completes cpu0 to cpu3.
    for (std::uint32_t core = 0; core < cores; ++core) {
        const std::string name = "cpu" + std::to_string(core);
        if (isRProfile())
            completeCoreR(completion, name);
        for (const auto group : {CoreAArch64Options, CoreCommon, UnlistedCore})
            completion.add(name, getParameterGroup(group));
        if (hasOwnLevel2)
            completion.add(name, getParameterGroup(L2Cache));
        if (hasClassicParameters())
            completion.add(name, getParameterGroup(ClassicCore));
        completion.allow(name, getParameterGroup(CoreIdentification));
        if (getThreadsPerCore() > 1)
            completion.add(name, getParameterGroup(MultiThread));
        // With one thread per core, the core gets "thread0" although it has no MultiThread
        // parameters. With 0, there are no thread names at all.
        for (std::uint32_t thread = 0; thread < getThreadsPerCore(); ++thread)
            completion.add(name + ".thread" + std::to_string(thread), getParameterGroup(ThreadReset));
    }
    // Runs after all groups were added, so that these values replace both defaults and what a host
    // has set.
    if (isRProfile())
        completeRProfile(completion.parameters, cores);
}

// The cluster can have one cache size for all its cores, but a core's own setting is preferred.
void TargetInfoV8ABase::completeCoreR(ParameterCompletion &completion, const std::string &core) const
{
    // Which sizes to share must be settled before the group is added. Adding it also adds the
    // core's own sizes, and then contains() would no longer show whether the host had set them.
    std::vector<std::string> shared;
    for (const std::string size : {"icache-size", "dcache-size"})
        if (completion.parameters.getBool("has_cluster_l1cache_size") && !completion.parameters.contains(core + "." + size))
            shared.push_back(size);
    completion.add(core, getParameterGroup(ParameterGroupId::CoreR));
    for (const std::string &size : shared)
        completion.parameters.setFrom(core + "." + size, completion.parameters, size);
}

// R-profile cores have no EL3. Either all their exception levels run in AArch64, or all in AArch32.
void TargetInfoV8ABase::completeRProfile(kq::ParameterMap &parameters, std::uint32_t cores) const
{
    // These values follow from the profile, whatever the map held before.
    parameters.set("has_el3", false);
    parameters.set("has_el2", parameters.getBool("has_pl2"));
    if (parameters.getBool("has_aarch64"))
        return;
    // Level 2 is the highest that is left without EL3, so this puts EL0 to EL2 in AArch32.
    // CONFIG64 must agree with it for each core, and is set for at least the default number of
    // cores: with a default of 4 and 2 cores, for cpu0 to cpu3.
    parameters.set("max_32bit_el", 2u);
    for (std::uint32_t core = 0; core < std::max(getDefaultCores(), cores); ++core)
        parameters.set("cpu" + std::to_string(core) + ".CONFIG64", false);
}

// Builds one list of rows for the cluster and one for a core, then repeats the latter for every
// core. Order matters: rows appear in the order of the groups, and the first row of a name wins.
ModelParts TargetInfoV8ABase::getParts(const std::string &modelName, std::uint32_t coreCount) const
{
    using enum ParameterGroupId;
    const CpuProfile *const profile = getProfile();
    const Texts texts = getTexts();

    ParameterList ofCluster(profile, "");
    if (isBaseName(modelName))
        ofCluster.add(describeCoreCount());
    if (isRProfile())
        ofCluster.add({ClusterR});
    ofCluster.add({RasAndAborts, CoreArchitecture});
    // With a shared unit, level 2 belongs to the cores, as in completeParameters(), and the L3
    // groups aren't listed.
    if (!hasSharedUnit())
        ofCluster.add({L2Cache, L3MpamPortions, L3MpamBwAllocation, L3MpamMonitors});
    else if (coreCount == 1)
        ofCluster.add({PyxenMinimal});
    ofCluster.add({Multiprocessor, ClusterCommon});
    if (isRProfile())
        for (const ParameterRow &row : getEmbeddedControllerParameters())
            ofCluster.add(row);
    if (profile) {
        ofCluster.add({ClusterRevision});
        if (hasSharedUnit())
            ofCluster.add({PyxenCluster});
        if (hasTransportNodes())
            ofCluster.add({PyxenInterconnect});
        ofCluster.add(flag("enable_lock_step", false, "Enable Lock Step Mode"));
    }
    if (profile || hasVersion9Parameters())
        ofCluster.add({Version9});
    if (hasClassicParameters())
        ofCluster.add({ClassicCluster});
    // Has to follow the last addition to the cluster's list, or a group added later could bring a
    // missing parameter back.
    for (const std::string_view missing : getMissingParameters())
        std::erase_if(ofCluster.rows, [&](const ParameterRow &row) { return row.name == missing; });

    // All cores have the same parameters, so the profile is only asked about cpu0.
    ParameterList ofCore(profile, "cpu0");
    if (isRProfile())
        ofCore.add({CoreR});
    if (hasSharedUnit())
        ofCore.add({L2Cache});
    ofCore.add({CoreAArch64Options, CoreCommon});
    if (getThreadsPerCore() > 1)
        ofCore.add({MultiThread});
    if (hasClassicParameters())
        ofCore.add({ClassicCore, UnlistedCore});
    // Needs the final list of the cluster. A parameter that was just removed from it as missing
    // can therefore stay with the core.
    if (hasClassicParameters()) // for some products, these are parameters of the cluster
        std::erase_if(ofCore.rows, [&](const ParameterRow &row) { return std::ranges::find(ofCluster.rows, std::string_view(row.name), &ParameterRow::name) != ofCluster.rows.end(); });

    ModelParts parts;
    const bool isSingleCore = profile && profile->isOfSingleCore;
    // A product of a single core has no cluster around it: the core is the model itself, at the
    // empty path, and takes the cluster's rows after its own.
    if (isSingleCore) {
        ofCore.rows.insert(ofCore.rows.end(), ofCluster.rows.begin(), ofCluster.rows.end());
        parts.push_back({{texts.coreName, "", texts.coreDescription, "Core", true}, "", std::move(ofCore.rows)});
    } else {
        parts.push_back({{texts.clusterName, "", texts.clusterDescription, "Cluster"}, "", std::move(ofCluster.rows)});
    }
    // Copies the rows instead of moving them, since each core needs them. For a single core, they
    // have been moved away already.
    for (std::uint32_t core = 0; core < coreCount && !isSingleCore; ++core)
        parts.push_back({{texts.coreName, "core", texts.coreDescription, "Core", true}, "cpu" + std::to_string(core), ofCore.rows});
    // Threads follow after all cores: 2 cores with 2 threads each add cpu0.thread0, cpu0.thread1,
    // cpu1.thread0 and cpu1.thread1.
    for (std::uint32_t core = 0; core < coreCount; ++core)
        for (std::uint32_t thread = 0; thread < getThreadsPerCore(); ++thread) {
            ParameterList ofThread(profile, "cpu0.thread0");
            ofThread.add({ThreadReset});
            parts.push_back({{texts.coreName, "core", texts.coreDescription, "Core", true},
                             "cpu" + std::to_string(core) + ".thread" + std::to_string(thread), std::move(ofThread.rows)});
        }
    // A set of bits, so a model can have caches together with either kind of TLB.
    const std::uint8_t subUnits = getSubUnits();
    if (subUnits & Caches)
        addCacheEntries(parts, coreCount);
    if (subUnits & UnifiedTlb)
        addUnifiedTlbEntries(parts, coreCount);
    if (subUnits & SeparateTlbs) {
        addInstructionTlbEntries(parts, coreCount);
        addDataTlbEntries(parts, coreCount);
    }
    if (isRProfile())
        addInterruptControllerEntry(parts);
    return parts;
}

std::unique_ptr<kq::Component> TargetInfoV8ABase::create(kq::SimulationContext *context, const std::string &instanceName, kq::ParameterMap &parameters) const
{
    // The cluster is built from this map, so everything must be set before the constructor runs.
    // These values replace those of the host, because they follow from the product.
    parameters.set("cpu_type", getBaseName());
    if (hasSharedUnit()) {
        parameters.set("memory.force_l2_per_core", true);
        parameters.set("dxm_kind", hasTransportNodes() ? "C" : "B");
        parameters.set("has_per_core_clocks", true);
    }
    return std::make_unique<Cluster>(instanceName, context, parameters, makeCore, getProfile());
}
