#pragma once

#include "Features/CoreCacheConfiguration.h"

namespace kq {
class ParameterMap;
}
class CoreFeatures;
struct ArchitectureOptions;

// Describes the caches of one core and the treatment of its accesses and maintenance operations.
// Level 1 sizes can be given per core, and so can the size, ways and latencies of a core's own level 2 cache.
void configureCaches(const kq::ParameterMap &clusterParameters, const kq::ParameterMap &coreParameters,
                     const ArchitectureOptions &options, const CoreFeatures &features, CoreCacheConfiguration &caches);
// The state of data caches is modelled on all levels or on none. Some products have two parameters for it: either turns it on.
bool modelsDataCaches(const kq::ParameterMap &clusterParameters);
// The level 3 cache, which all cores of a cluster share; absent when its size is 0. The kind says whether it holds allocation tags.
CacheDescriptor describeLevel3(const kq::ParameterMap &clusterParameters, CacheDescriptor::Kind kind = CacheDescriptor::Unified);
