#pragma once

namespace kq {
class Component;
class ParameterMap;
}
class CoreFeatures;
struct ArchitectureOptions;

// Fills the features of one core from the parameters of its cluster and its own. Combinations that the
// architecture rules out are corrected, with a warning from the reporter.
void configureCoreFeatures(const kq::ParameterMap &clusterParameters, const kq::ParameterMap &coreParameters,
                           const ArchitectureOptions &options, kq::Component &reporter, CoreFeatures &features);
