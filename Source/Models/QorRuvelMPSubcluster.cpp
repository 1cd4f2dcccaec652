#include "Models/QorRuvelMPSubcluster.h"

#include "Models/QorRuvelCluster.h"

#include <algorithm>
#include <stdexcept>
#include <string>

QorRuvelMPSubcluster::QorRuvelMPSubcluster(QorRuvelCluster &cluster, const kq::ParameterMap &clusterParameters, std::uint32_t index,
                                           std::uint32_t firstThread, std::uint32_t firstCore)
    : cluster(cluster)
    , parameters(clusterParameters.subset("subcluster" + std::to_string(index)))
    , index(index)
    , firstThread(firstThread)
{
    if (parameters.size() == 0)
        parameters = clusterParameters;
    coreCount = parameters.getUint32("NUM_CORES");
    threadsPerCore = parameters.getUint32("num_thread_per_core");
    if (threadsPerCore == 0 || threadsPerCore > QorRuvel::maxCores)
        throw std::runtime_error("Parameter 'num_thread_per_core': a core has 1 to 8 threads, not " + std::to_string(threadsPerCore));
    if (coreCount > (ClusterConfiguration::maxCores - firstThread) / threadsPerCore)
        throw std::runtime_error("Parameter 'NUM_CORES': a cluster has at most 16 threads in all its cores");

    ClusterConfiguration::Subcluster &record = cluster.getSubclusterConfig(index);
    record.coreCount = getThreadCount();
    record.threadsPerCore = threadsPerCore;
    const std::uint32_t clusterId = parameters.getUint32("CLUSTER_ID");
    for (std::uint32_t thread = 0; thread < getThreadCount(); ++thread) {
        CoreFeatures &features = cluster.getCoreFeatures(firstThread + thread);
        features.clusterIndex = firstThread + thread;
        features.coreIndex = firstCore + thread / threadsPerCore;
        features.threadIndex = thread % threadsPerCore;
        features.multithreaded = threadsPerCore > 1;
        features.clusterNumber = clusterId;
    }

    const std::uint32_t groups = cluster.getNumSubclusters();
    if (groups < 2)
        return;
    const std::string name = "subcluster" + std::to_string(index);
    debugInterface = std::make_unique<QorRuvelMPClusterOski>(cluster, trace, QorRuvelMPClusterOski::Group{name, firstThread, getThreadCount()});
    cluster.registerOskiInterface(name, debugInterface.get());
    if (index + 1 == groups && getThreadCount() > 4)
        cluster.message(cluster.getHierarchicalName()
                            + ": Total number of big cores in an Pyxen(DXM) cluster cannot be more than 4. This is not a valid Pyxen configuration, although the QV "
                              "model supports this. Refer to value passed to subclusterX.NUM_CORES param.",
                        kq::Component::Warning);
}

void QorRuvelMPSubcluster::createCoreModels()
{
    // The threads of a core stay together.
    const std::uint32_t largestGroup = QorRuvel::maxCores / threadsPerCore * threadsPerCore;
    for (std::uint32_t done = 0; done < getThreadCount();) {
        const CoreGroup group{index, firstThread + done, std::min(getThreadCount() - done, largestGroup)};
        coreModels.push_back(std::make_unique<QorRuvel>(cluster, group, parameters));
        done += group.count;
    }
}
