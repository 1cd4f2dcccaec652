#pragma once

#include "Framework/PChannel.h"

#include <array>

namespace cp {
class SerializationInterface;
}

// Joins the power channels of a core's threads into one channel for the core. The threads are switched off together, and the power
// controller is told which of them want to run.
class PowerChannelSplitter {
public:
    PowerChannelSplitter();

    kq::PChannel core;
    std::array<kq::PChannel, 2> threads;

    void serialize(cp::SerializationInterface &serializer);

private:
    kq::PChannel::presp_t onRequest(std::uint32_t request);
    void onActive(std::uint32_t thread, std::uint32_t modes);

    std::array<bool, 2> isOn{};
};
