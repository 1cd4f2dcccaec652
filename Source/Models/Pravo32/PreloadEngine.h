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

// The registers of an engine that loads memory into a cache before software needs it. Nothing is loaded: every request is complete at once.
// Bluvo has an engine with two channels; the other products have one with a queue.
class PreloadEngine {
public:
    // The cores of a cluster share it; the first one's NSACR says whether Non-secure software may use it.
    PreloadEngine(Products model, const std::uint32_t &nonSecureAccess);

    // Defines the registers for one of the cores.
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
    std::uint32_t permitted = 0;  // channels that EL0 may use, likewise
    std::uint32_t channel = 0;    // the one that the other registers access
    std::uint32_t parameters = 0; // of the queue

    std::array<kq::Signal, 2> interrupts; // "dmasirq" and "dmairq": a request of Secure, or of Non-secure software is complete

private:
    const Products model;
    const std::uint32_t &nonSecureAccess;
    std::array<Channel, 2> channels{};
};
