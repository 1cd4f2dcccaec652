#pragma once

#include "Framework/ComponentTrace.h"
#include "Framework/ParameterMap.h"
#include "Models/QorRuvel.h"
#include "Models/QorRuvelMPClusterOski.h"

#include <memory>
#include <vector>

// One of the groups of equal cores that a cluster consists of. Its parameters are those named
// "subcluster" and its number; a cluster that has none of these uses its own for all of them.
class QorRuvelMPSubcluster {
public:
    // Numbers its threads and cores from these on. Core models come later, when the cores exist.
    QorRuvelMPSubcluster(QorRuvelCluster &cluster, const kq::ParameterMap &clusterParameters, std::uint32_t index,
                         std::uint32_t firstThread, std::uint32_t firstCore);

    std::uint32_t getThreadCount() const { return coreCount * threadsPerCore; }
    std::uint32_t getCoreCount() const { return coreCount; }
    const kq::ParameterMap &getParameters() const { return parameters; }

    void createCoreModels();
    const std::vector<std::unique_ptr<QorRuvel>> &getCoreModels() const { return coreModels; }

private:
    QorRuvelCluster &cluster;
    kq::ParameterMap parameters;
    const std::uint32_t index;
    const std::uint32_t firstThread;
    std::uint32_t coreCount;
    std::uint32_t threadsPerCore;
    std::vector<std::unique_ptr<QorRuvel>> coreModels;
    kq::ComponentTrace trace;
    std::unique_ptr<QorRuvelMPClusterOski> debugInterface;
};
