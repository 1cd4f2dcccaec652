#pragma once

#include "Bus/QXBusMapper.h"
#include "Bus/QXBusMapperControl.h"

#include <cstdint>
#include <string>

// What devices may ask of the cores' caches at "acp_s": no exclusive accesses, and only to the kinds of memory that the cluster
// is made for.
class AcceleratorPort {
public:
    AcceleratorPort(const std::string &name, kq::SimulationContext *context, const kq::ParameterMap &parameters);

    kq::Port &deviceSide() { return mapper.findPort("qxbus_s"); }
    kq::Port &clusterSide() { return mapper.findPort("qxbus_m"); }

private:
    std::uint32_t route(qx::RemapRequest &request);

    const std::uint32_t mask, pattern; // that the inner attributes have to have there
    qx::QXBusMapper mapper;
    qx::QXBusMapperControl control;
};
