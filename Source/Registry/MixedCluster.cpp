#include "Registry/MixedCluster.h"

#include "Core/Component/Core.h"
#include "Framework/ParameterMap.h"
#include "Registry/ParameterCompletion.h"
#include "Registry/ParameterGroups.h"
#include "Registry/Products/Row.h"
#include "Registry/TargetInfoV8ABase.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <deque>
#include <optional>
#include <stdexcept>

namespace {

using products::fixed, products::offered;
#include "Registry/Products/DebugLayout.inc"

constexpr std::uint32_t mostChosenCores = 8;
constexpr const char *lockStep = "enable_lock_step";
constexpr const char *kindsOfCore = "subcluster_types"; // completeParameters() adds this, so that only complete sets have it
constexpr const char *hadOddCores = "subcluster_with_odd_cores"; // set by completeParameters() if it has rounded a number of cores; create() warns of that

// The newest clusters have power units of their own. Kernels expect some features to be the same in all cores, like the algorithm that
// signs pointers: here all are like the first kind of core.
constexpr ParameterOverride newest[] = {
    offered("has_internal_ppu_support", 1),
    offered("core_power_on_by_default", 0),
    offered("l3cache-has_mpam", 1),
    fixed("has_delayed_sysreg", 0),
    offered("has_coherent_icache", 1),
    fixed("has_qarma3_pac", 1),
};
constexpr ParameterOverride large[] = {
    offered("user_defined_rom_table_debug_power_config", debugPowerDomainsOfLargeClusters),
    offered("debug_components_dap_address", debugBusAddresses),
    offered("amu_mmap_address", activityMonitorAddresses),
    newest[0], newest[1], newest[2], newest[3], newest[4], newest[5],
};

constexpr MixedCluster::Facts clusters[] = {
    {"QOR_Sarnv8-A+Sarnv8-A_MP", {{"QOR_Sarnv8-A_MP", 2, 1, 7}, {"QOR_Sarnv8-A_MP", 2, 1, 7}, {"QOR_Sarnv8-A_MP", 2, 1, 7}, {"QOR_Sarnv8-A_MP", 2, 1, 7}}},
    {"QOR_Pravo-Furno_Pravo-Halvo", {{"QOR_Pravo-Furno", 4, 1, 7}, {"QOR_Pravo-Halvo", 4, 1, 4}}},
    {"QOR_Pravo-Furnox1_Pravo-Halvox1", {{"QOR_Pravo-Furno", 1}, {"QOR_Pravo-Halvo", 1}}},
    {"QOR_Pravo-Furnox2_Pravo-Halvox2", {{"QOR_Pravo-Furno", 2}, {"QOR_Pravo-Halvo", 2}}},
    {"QOR_Pravo-Furnox4_Pravo-Halvox1", {{"QOR_Pravo-Furno", 4}, {"QOR_Pravo-Halvo", 1}}},
    {"QOR_Pravo-Furnox4_Pravo-Halvox2", {{"QOR_Pravo-Furno", 4}, {"QOR_Pravo-Halvo", 2}}},
    {"QOR_Pravo-Furnox4_Pravo-Halvox4", {{"QOR_Pravo-Furno", 4}, {"QOR_Pravo-Halvo", 4}}},
    {"QOR_Pravo-Furno_Pravo-Hestra", {{"QOR_Pravo-Furno", 4, 1, 7}, {"QOR_Pravo-Hestra", 4, 1, 4}}},
    {"QOR_Pravo-Furnox4_Pravo-Hestrax2", {{"QOR_Pravo-Furno", 4}, {"QOR_Pravo-Hestra", 2}}},
    {"QOR_Pravo-Furnox4_Pravo-Hurlox4", {{"QOR_Pravo-Furno", 4}, {"QOR_Pravo-Hurlo", 4}}},
    {"QOR_Pravo-Gilvo_Pravo-Hibbet", {{"QOR_Pravo-Gilvo", 4, 2, 6}, {"QOR_Pravo-Hibbet", 4, 2, 4}}},
    {"QOR_Pravo-Gilvox2_Pravo-Hibbetx2", {{"QOR_Pravo-Gilvo", 2}, {"QOR_Pravo-Hibbet", 2}}},
    {"QOR_Pravo-Gilvox4_Pravo-Hibbetx4", {{"QOR_Pravo-Gilvo", 4}, {"QOR_Pravo-Hibbet", 4}}},
    {"QORPravoJarloJX_PravoJentikJX", {{"QOR_Pravo-Jarlo", 4, 1, 8}, {"QOR_Pravo-Jentik", 4, 1, 8}}, newest},
    {"QORPravoJarlox4JX_PravoJentikx4JX", {{"QOR_Pravo-Jarlo", 4}, {"QOR_Pravo-Jentik", 4}}, newest},
    {"QORPravoJarlox4JX_PravoJentikx3JX_PravoKaldox1JX", {{"QOR_Pravo-Jarlo", 4}, {"QOR_Pravo-Jentik", 3}, {"QOR_Pravo-Kaldo", 1}}, newest},
    {"QORPravoJarlox4JX_PravoJentikx3JX_Torvikx1JX", {{"QOR_Pravo-Jarlo", 4}, {"QOR_Pravo-Jentik", 3}, {"QOR_Torvik", 1}}, newest},
    {"QORPravoJarlox4JX_Vindarx3JX_Torvikx1JX", {{"QOR_Pravo-Jarlo", 4}, {"QOR_Vindar", 3}, {"QOR_Torvik", 1}}, newest},
    {"QORPravoJarlox4JX_Vindarx4JX_Torvikx1JX", {{"QOR_Pravo-Jarlo", 4}, {"QOR_Vindar", 4}, {"QOR_Torvik", 1}}, large},
    {"QORPravoJarlox4JX_Vindarx4JX_Torvikx2JX", {{"QOR_Pravo-Jarlo", 4}, {"QOR_Vindar", 4}, {"QOR_Torvik", 2}}, large},
};

constexpr ParameterRow subclusterCount = number("NUM_SUBCLUSTERS", 2, 1, 4, "Number of subclusters within a heterogeneous Sarnv8A cluster.");

ParameterRow coreCount(const MixedCluster::Subcluster &subcluster)
{
    return number("NUM_CORES", subcluster.fewest, subcluster.fewest, subcluster.most, "Number of cores per cluster");
}

std::string subclusterName(std::size_t index)
{
    return "subcluster" + std::to_string(index);
}

// Splits the name of a part's parameter: "cpu4.RVBAR" gives 4 and ".RVBAR".
std::optional<std::pair<std::uint32_t, std::string>> ofPart(std::string_view kind, const std::string &name)
{
    std::uint32_t number;
    if (!name.starts_with(kind))
        return {};
    const auto [end, error] = std::from_chars(name.data() + kind.size(), name.data() + name.size(), number);
    if (error != std::errc() || *end != '.')
        return {};
    return std::pair(number, std::string(end));
}

std::optional<std::pair<std::uint32_t, std::string>> ofCore(const std::string &name)
{
    return ofPart("cpu", name);
}

}

bool MixedCluster::canLockStep(const Subcluster &subcluster)
{
    const CpuProfile *const profile = modelOf(subcluster).getProfile();
    return profile && profile->findRow(lockStep, "");
}

const TargetInfoRegistryObject &MixedCluster::modelOf(const Subcluster &subcluster)
{
    return *TargetInfoRegistry::findByName(subcluster.model);
}

std::span<const MixedCluster::Subcluster> MixedCluster::subclusters() const
{
    return {facts.subclusters, std::ranges::find(facts.subclusters, nullptr, &Subcluster::model)};
}

std::uint32_t MixedCluster::matchName(const std::string &modelName) const
{
    std::uint32_t cores = 0;
    for (const Subcluster &subcluster : subclusters())
        cores += modelName == facts.name ? subcluster.cores : 0;
    return cores;
}

std::vector<std::uint32_t> MixedCluster::countCores(const kq::ParameterMap &parameters) const
{
    const auto read = [&](const std::string &name, const ParameterRow &row) {
        return static_cast<std::uint32_t>(parameters.contains(name) ? std::stoul(checkedValue(name, row, parameters.valueOrEmpty(name))) : row.defaultValue);
    };
    const bool isComplete = parameters.contains(kindsOfCore);
    std::vector<std::uint32_t> cores(isComplete ? parameters.getUint32(kindsOfCore) : subclusters().size() < 4 ? subclusters().size() : read(subclusterCount.name, subclusterCount));
    for (std::size_t index = 0; index < cores.size(); ++index) {
        const Subcluster &subcluster = facts.subclusters[index];
        const std::string name = subclusterName(index) + ".NUM_CORES";
        if (isComplete) {
            cores[index] = parameters.getUint32(name);
            continue;
        }
        cores[index] = facts.isChosen() ? read(name, coreCount(subcluster)) : subcluster.cores;
        if (canLockStep(subcluster) && cores[index] % 2)
            cores[index] = subcluster.cores;
        if (canLockStep(subcluster) && parameters.isOn(lockStep))
            cores[index] /= 2;
    }
    return cores;
}

ModelParts MixedCluster::getParts(const std::string &, std::uint32_t) const
{
    std::vector<std::uint32_t> cores;
    for (const Subcluster &subcluster : subclusters())
        cores.push_back(subcluster.cores);
    return makeParts(cores);
}

ModelParts MixedCluster::getBuiltParts(const std::string &, std::uint32_t, const kq::ParameterMap &parameters) const
{
    return makeParts(countCores(parameters));
}

ModelParts MixedCluster::makeParts(std::span<const std::uint32_t> coresOfEach) const
{
    const CpuProfile *const ofFirst = modelOf(facts.subclusters[0]).getProfile();
    const CpuProfile profile("", ofFirst, facts.rows);
    std::string words = facts.name;
    std::ranges::replace(words, '_', ' ');
    ModelParts parts{{{"Cluster_" + getBaseName(), "", words + " Cluster JX model", "Cluster"}, "", {}}};
    const auto addShared = [&](ParameterRow row) {
        if (!ofFirst || profile.publish(row, ""))
            parts.front().parameters.push_back(row);
    };
    if (!ofFirst)
        parts.front().parameters.push_back(subclusterCount);
    for (const auto group : {ParameterGroupId::ClusterCommon, ParameterGroupId::PyxenCluster})
        std::ranges::for_each(getParameterGroup(group), addShared);
    if (!facts.rows.empty())
        std::ranges::for_each(getParameterGroup(ParameterGroupId::PyxenInterconnect), addShared);

    if (std::ranges::any_of(subclusters(), canLockStep))
        parts.front().parameters.push_back(flag(lockStep, false, "Enable Lock Step Mode"));

    const auto level2 = getParameterGroup(ParameterGroupId::L2Cache);
    std::uint32_t first = 0;
    for (std::size_t index = 0; index < coresOfEach.size(); ++index) {
        const Subcluster &subcluster = facts.subclusters[index];
        for (ModelPart &part : modelOf(subcluster).getParts(subcluster.model, coresOfEach[index])) {
            if (part.instanceName.empty()) {
                for (ParameterRow row : getParameterGroup(ParameterGroupId::Multiprocessor))
                    if (std::ranges::find(facts.rows, std::string_view(row.name), &ParameterOverride::name) != facts.rows.end() && profile.publish(row, "")) {
                        std::erase_if(part.parameters, [&](const ParameterRow &alone) { return std::string_view(alone.name) == row.name; });
                        part.parameters.push_back(row);
                    }
                const auto isShared = [&](const ParameterRow &row) {
                    return std::string_view(row.name) == "NUM_CORES"
                        || std::ranges::find(parts.front().parameters, std::string_view(row.name), &ParameterRow::name) != parts.front().parameters.end();
                };
                std::erase_if(part.parameters, isShared);
                if (facts.isChosen())
                    part.parameters.insert(part.parameters.begin(), coreCount(subcluster));
                part.component.name = "Subcluster_" + std::string(subcluster.model);
                part.instanceName = subclusterName(index);
                if (!ofFirst)
                    std::erase_if(part.parameters, [](const ParameterRow &row) { return std::string_view(row.name).starts_with("l2cache-"); });
            } else if (std::string_view(part.component.type) == "Core") {
                if (!ofFirst) // in a mixed cluster, each core has its own level 2 cache
                    part.parameters.insert(part.parameters.end(), level2.begin(), level2.end());
                const auto [core, rest] = *ofCore(part.instanceName + ".");
                part.instanceName = "cpu" + std::to_string(first + core) + rest.substr(0, rest.size() - 1);
            } else {
                continue;
            }
            parts.push_back(std::move(part));
        }
        first += coresOfEach[index];
    }
    return parts;
}

// Each subcluster gets the complete parameters of its model. Settings for the whole cluster are copied to all subclusters.
void MixedCluster::completeParameters(ParameterCompletion &completion, const std::string &) const
{
    const kq::ParameterMap given = completion.parameters;
    for (const auto &[name, value] : given)
        completion.parameters.erase(name);
    completion.add("", getParameterGroup(ParameterGroupId::UnlistedCluster));
    const bool hasLockStep = completion.parameters.getBool(lockStep);
    const std::size_t most = subclusters().size();
    const ModelParts parts = getParts(facts.name, 0);
    const std::vector<std::uint32_t> coresOfEach = countCores(given);
    const std::size_t count = coresOfEach.size();
    completion.accept("NUM_SUBCLUSTERS");
    const auto isOffered = [&](const std::string &name) {
        return std::ranges::any_of(parts, [&](const ModelPart &part) {
            const std::string path = part.instanceName + "."; // the parameter's name can have full stops, too
            return name.starts_with(path) && std::ranges::find(part.parameters, name.substr(path.size()), &ParameterRow::name) != part.parameters.end();
        });
    };
    std::vector<ParameterRow> shared = parts.front().parameters;
    std::erase_if(shared, [](const ParameterRow &row) { return std::string_view(row.name) == "NUM_SUBCLUSTERS" || std::string_view(row.name) == lockStep; });
    std::uint32_t first = 0;
    for (std::size_t index = 0; index < count; ++index) {
        const Subcluster &subcluster = facts.subclusters[index];
        const TargetInfoRegistryObject &model = modelOf(subcluster);
        const std::string prefix = subclusterName(index) + ".";
        kq::ParameterMap own = given.subset(subclusterName(index));
        HostNames hostNames;
        for (const auto &[name, value] : own)
            hostNames[name] = prefix + name;
        const std::uint32_t cores = coresOfEach[index], coresInPairs = canLockStep(subcluster) && hasLockStep ? 2 * cores : cores;
        if (canLockStep(subcluster) && own.contains("NUM_CORES") && own.getUint32("NUM_CORES") % 2)
            completion.parameters.set(hadOddCores, true);
        own.set("NUM_CORES", coresInPairs);
        own.set("memory.force_l2_per_core", true);
        std::vector<std::string> ofFirst; // parameters that were checked for the first subcluster, and get its value here
        // Units that all cores share exist once, and are described by the first model.
        for (const ParameterRow &row : shared)
            if (!own.contains(row.name) && !given.contains(row.name) && model.getProfile() && model.getProfile()->takes(row.name))
                own.set(row.name, row.type == zorvane::ParameterType::String ? row.defaultString : std::to_string(row.defaultValue));
        for (const auto &[name, value] : given) {
            const auto core = ofCore(name);
            const bool isTaken = !model.getProfile() || model.getProfile()->takes(name);
            if (core && core->first >= first && core->first < first + cores) {
                const std::string ownName = "cpu" + std::to_string(core->first - first) + core->second;
                // If there are fewer cores than usual, this core's model can differ from the described one. Settings that its model lacks
                // are then ignored.
                if (isTaken || !isOffered(name)) {
                    own.set(ownName, value);
                    hostNames[ownName] = name;
                }
            } else if (!core && !name.starts_with("subcluster") && !own.contains(name)
                       && isTaken && name != "NUM_SUBCLUSTERS" && name != lockStep) {
                if (index && std::ranges::find(shared, name, &ParameterRow::name) != shared.end() && completion.parameters.contains(subclusterName(0) + "." + name))
                    ofFirst.push_back(name);
                else
                    own.set(name, value);
                completion.accept(name);
            }
        }

        const kq::ParameterMap complete = ::completeParameters(model, subcluster.model, own, completion.instanceName, hostNames);
        for (const auto &[name, value] : complete) {
            const auto core = ofCore(name);
            const std::string path = core ? "cpu" + std::to_string(first + core->first) + core->second.substr(0, core->second.rfind('.')) : "";
            const std::string bareName = core ? name.substr(name.rfind('.') + 1) : name, key = prefix + (core ? path + "." : "") + bareName;
            // If this parameter is read later, the host's setting counts as used.
            const ParameterOverride *const row = model.getProfile() ? model.getProfile()->findRow(bareName, path) : nullptr;
            const std::string offered = row ? row->offeredName() : bareName;
            for (const std::string &source : {core ? path + "." + offered : offered, prefix + offered})
                if (given.contains(source))
                    completion.parameters.setFrom(key, given, source);
            completion.parameters.set(key, value);
            if (complete.isGiven(name))
                completion.parameters.noteChoice(key, complete.isUnusual(name));
        }
        for (const std::string &name : ofFirst)
            completion.parameters.setFrom(prefix + name, completion.parameters, subclusterName(0) + "." + name);
        for (const ParameterOverride &row : facts.rows) {
            completion.accept(row.name);
            const std::string ofHost = !row.isPublished ? "" : given.contains(prefix + row.name) ? prefix + row.name : row.name;
            completion.parameters.set(prefix + row.name, given.contains(ofHost) ? given.valueOrEmpty(ofHost) : row.valueText());
        }
        constexpr const char *failingStores = "memory.percent_of_stexes_to_fail"; // the same for all cores
        completion.parameters.setFrom(prefix + failingStores, completion.parameters, subclusterName(0) + "." + failingStores);
        completion.parameters.set(prefix + "memory.force_l2_per_core", true);
        completion.parameters.set(prefix + "dxm_kind", dynamic_cast<const TargetInfoV8ABase &>(model).hasTransportNodes() ? "C" : "B");
        completion.parameters.set(prefix + "NUM_CORES", cores);
        first += cores;
    }
    // Parameters of existing cores have been checked by now. The model's description also lists cores that this component lacks: settings
    // for these are accepted, too.
    const auto isUnlisted = [](const std::string &name) {
        return std::ranges::any_of(std::array{ParameterGroupId::UnlistedCore, ParameterGroupId::UnlistedCluster}, [&](ParameterGroupId group) {
            const auto rows = getParameterGroup(group);
            return std::ranges::find(rows, name.substr(name.find('.') + 1), &ParameterRow::name) != rows.end();
        });
    };
    for (const auto &[name, value] : given) {
        const auto core = ofCore(name), subcluster = ofPart("subcluster", name);
        const bool isBuilt = core ? core->first < first : subcluster && subcluster->first < count;
        const bool isPromised = core ? core->first < matchName(facts.name) : subcluster && subcluster->first < most;
        if (isBuilt || (isPromised && (isOffered(name) || isUnlisted(name))))
            completion.accept(name);
    }
    if (facts.isChosen() && first > mostChosenCores)
        throw std::range_error("Total sum of NUM_CORES for all subclusters in a cluster cannot exceed " + std::to_string(mostChosenCores));
    completion.parameters.set(kindsOfCore, count);
    completion.parameters.set("cluster_num_cores", first);
    completion.parameters.set("has_per_core_clocks", true);
}

std::unique_ptr<kq::Component> MixedCluster::create(kq::SimulationContext *context, const std::string &instanceName, kq::ParameterMap &parameters) const
{
    const bool isCorrected = parameters.contains(hadOddCores);
    parameters.erase(hadOddCores);
    auto component = std::make_unique<Cluster>(instanceName, context, parameters, makeCore, modelOf(facts.subclusters[0]).getProfile());
    if (isCorrected)
        component->message("NUM_CORES parameter cannot be odd in a subcluster, using default value", 0);
    return component;
}

const std::vector<const TargetInfoRegistryObject *> &getMixedClusters()
{
    static const auto models = [] {
        std::deque<MixedCluster> list;
        for (const MixedCluster::Facts &facts : clusters)
            list.emplace_back(Core::create, facts);
        return list;
    }();
    static const auto all = [] {
        std::vector<const TargetInfoRegistryObject *> list;
        for (const MixedCluster &model : models)
            list.push_back(&model);
        return list;
    }();
    return all;
}
