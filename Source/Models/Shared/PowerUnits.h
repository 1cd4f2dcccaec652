#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace kq {
class Component;
class ParameterMap;
class SimulationContext;
}

// The power policy units of a cluster: its own, then one for each core. The parameters are the cluster's; those that begin
// with "ppu_cluster." or, for example, "ppu0." are for one of them.
std::vector<std::unique_ptr<kq::Component>> makePowerUnits(const std::string &namePrefix, kq::SimulationContext *context, std::uint32_t cores,
                                                           const kq::ParameterMap &parameters);
