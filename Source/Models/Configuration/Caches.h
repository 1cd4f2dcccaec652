#pragma once

namespace kq {
class ParameterMap;
}
class CoreFeatures;
struct ArchitectureOptions;
struct CoreCacheConfiguration;

// Describes the caches of one core and the treatment of its accesses and maintenance operations.
// Level-1 sizes can be given per core, as can the level-2 caches when the cluster has no size for them.
void configureCaches(const kq::ParameterMap &clusterParameters, const kq::ParameterMap &coreParameters,
                     const ArchitectureOptions &options, const CoreFeatures &features, CoreCacheConfiguration &caches);
