#pragma once

#include "Debug/External/CrossTriggers.h"
#include "Framework/Component.h"
#include "Framework/Port.h"

#include <array>
#include <string>

namespace kq {
class ParameterMap;
}

// The port by which a core of a cluster gets the channels that the platform provides.
class CrossTriggerPort : public kq::Port {
public:
    CrossTriggerPort() { registerBehaviour("getMatrix", getMatrix); }

    kq::PeerConnector<CrossTriggers *()> getMatrix;
};

// Lets cores of several clusters halt each other. Each of its ports "cti" is connected to a core's port of that name.
class CrossTriggerComponent final : public kq::Component {
public:
    CrossTriggerComponent(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &parameters);

private:
    static constexpr unsigned maxCores = 32;

    CrossTriggers *getMatrix() { return &matrix; }

    CrossTriggers matrix;
    std::array<CrossTriggerPort, maxCores> ports;
};
