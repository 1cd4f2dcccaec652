#pragma once

#include "Framework/Signal.h"
#include "Models/Pravo32/Pravo32Traits.h"

#include <array>
#include <cstdint>

class CoreStateRuvel;
class SysCoproc;
namespace cp {
class SerializationInterface;
}

// Loads memory into a cache before software needs it, as far as software can tell: what is started has ended at once. Bluvo's
// has two channels; the other products have one with a queue.
class PreloadEngine {
public:
    // The cores of a cluster share it; the first one's NSACR says whether Non-secure software may use it.
    PreloadEngine(Products model, const std::uint32_t &nonSecureAccess);

    // For one of the cores
    void defineRegisters(SysCoproc &registers, CoreStateRuvel &core);
    void reset();
    void serialize(cp::SerializationInterface &serializer);

    enum Rule : std::uint8_t { ForAll, IfOpen, IfPermitted, IfChannelPermitted };
    bool admits(Rule rule, bool isNonSecure, unsigned level) const;

    struct Channel {
        std::uint32_t control, start, end, status, context;
    };
    Channel &current() { return channels[channel]; }
    void start(CoreStateRuvel &core);
    void clear(CoreStateRuvel &core);

    std::uint32_t completed = 0;  // a bit for each channel
    std::uint32_t permitted = 0;  // to EL0, likewise
    std::uint32_t channel = 0;    // that the other registers are about
    std::uint32_t parameters = 0; // of the queue

    std::array<kq::Signal, 2> interrupts; // "dmasirq" and "dmairq": what Secure software has started is complete, or others'

private:
    const Products model;
    const std::uint32_t &nonSecureAccess;
    std::array<Channel, 2> channels{};
};
