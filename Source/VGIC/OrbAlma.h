#pragma once

#include "VGIC/v7_VGIC.h"

#include <map>

// A product: the controller for up to eight cores. Parameters identify each core by its cluster and its number there.
class OrbAlma final : public v7_VGIC {
public:
    OrbAlma(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &parameters);

private:
    struct Interface {
        std::uint32_t clusterId, coreId, place;
    };

    void checkConfiguration();
    void configure(std::uint32_t number, const Interface &interface);
    void claim(std::uint32_t key, std::uint32_t number, const Interface &interface);

    const std::uint32_t sharedInterrupts;
    std::array<Interface, places> interfaces;
    std::map<std::uint32_t, std::uint32_t> owners; // the interface that each master number belongs to
    std::array<Signals, 4> timerInputs;
};
