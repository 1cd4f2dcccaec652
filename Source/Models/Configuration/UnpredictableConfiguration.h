#pragma once

namespace kq {
class ParameterMap;
}
struct CoreCacheConfiguration;
struct CoreMemoryConfiguration;
struct ArchitectureChoices;

// Collects one core's choices for UNPREDICTABLE cases from its records and parameters.
ArchitectureChoices buildUnpredictableConfiguration(const CoreCacheConfiguration &caches,
                                                                const CoreMemoryConfiguration &memory,
                                                                const kq::ParameterMap &clusterParameters, const kq::ParameterMap &coreParameters);
