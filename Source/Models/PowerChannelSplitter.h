#pragma once

#include "Framework/PChannel.h"

#include <array>

namespace cp {
class SerializationInterface;
}

// Joins the power channels of the threads of one core to the core's: they go off together, and the controller hears which
// threads want to run.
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
