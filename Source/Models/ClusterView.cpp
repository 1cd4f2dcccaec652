#include "Models/ClusterView.h"

#include "Core/Component/ProcessorCore.h"
#include "Core/Component/ProcessorParameters.h"
#include "Framework/SimulationContext.h"
#include "Framework/Version.h"
#include "Registry/ProcessorComponent.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

ClusterView::ClusterView(ProcessorComponent &cluster, kq::ComponentTrace &trace, Group group)
    : OskiBase(cluster.getHierarchicalName() + (group.name.empty() ? "" : "." + group.name), cluster.getSimulationContext() ? cluster.getSimulationContext()->getHostComponent() : nullptr, trace)
    , cluster(cluster)
    , group(std::move(group))
{
    zorvane::copyText(features.targetName, "RIRo8Revudav");
    zorvane::copyText(features.targetVersion, quorinVersion);
}

ClusterView::~ClusterView() = default;

void ClusterView::setTargetName(const char *name)
{
    zorvane::copyText(features.targetName, name);
}

zorvane::CAInterface *ClusterView::ObtainInterface(const char *name, std::uint32_t revision, std::uint32_t *found)
{
    if (!parameters && (std::strcmp(name, "zorvane.Oski2") == 0 || std::strcmp(name, "zorvane.SOski2") == 0))
        inSimulation([this] {
            std::vector<ProcessorCore *> cores;
            for (const auto &core : std::span(cluster.getCores()).subspan(group.first).first(std::min<std::size_t>(group.count, cluster.getCores().size())))
                cores.push_back(core.get());
            const kq::ParameterMap &all = cluster.getClusterConfiguration().parameters;
            parameters = ProcessorParameters::create(cluster, group.name, std::move(cores), level3, group.name.empty() ? all : all.subset(group.name), getComponentPort());
            if (parameters && parameters->targetInfo.executesSoftware) // a model that is a single core describes itself as that core
                parameters.reset();
            return zorvane::OskiStatusOk;
        });
    return OskiBase::ObtainInterface(name, revision, found);
}

ClusterView::Status ClusterView::OskiGetTargetInfo(zorvane::OskiTargetInfo_t *info)
{
    // The host may know it under another name.
    const Status status = OskiBase::OskiGetTargetInfo(info);
    if (status != zorvane::OskiStatusUnsupported || !parameters)
        return status;
    *info = parameters->targetInfo;
    return zorvane::OskiStatusOk;
}
