#pragma once

#include "Framework/Component.h"
#include "Framework/Signal.h"

#include <array>
#include <cstdint>
#include <vector>

namespace GICv3 {

// The port through which a test bench sets interrupt and error lines. Lines take on their new levels when setControl names their kind.
class TrickboxStimulus : public kq::Port {
public:
    TrickboxStimulus();

    kq::PeerConnector<void(int core, bool level)> setREI, setSEI;
    kq::PeerConnector<bool(int core)> getREI, getSEI;
    kq::PeerConnector<bool(int word, std::uint32_t value)> setSPI;
    kq::PeerConnector<std::uint32_t(int word)> getSPI;
    kq::PeerConnector<void(std::uint32_t selector, std::uint32_t value)> setPPI;
    kq::PeerConnector<std::uint32_t(std::uint32_t selector)> getPPI;
    kq::PeerConnector<void(std::uint32_t control)> setControl;
    kq::PeerConnector<std::uint32_t()> getControl;
};

// Drives all interrupt inputs of a controller, and two error lines of each core, as a test bench requests through one port.
class TrickboxBreakout final : public kq::Component {
public:
    TrickboxBreakout(const std::string &instanceName, kq::SimulationContext *context, std::uint32_t extendedPrivateInterrupts);

private:
    static constexpr std::uint32_t cores = 32, wordsOfShared = 32;

    // Up to 32 lines that are set together
    struct Lines {
        std::array<kq::Signal *, 32> signals{}; // null: there is no such port
        std::uint32_t wanted = 0, driven = 0;

        // Drives the signals to the wanted levels: those that have changed, or all if isForced is set.
        void driveWanted(bool isForced);
    };
    struct Core {
        std::array<Lines, 2> errors; // one line in each: REI and SEI
        Lines interrupts;
        std::array<Lines, 2> extendedInterrupts;
    };
    enum ErrorLine { REI, SEI };

    void reset(int);
    Lines *sharedWord(int word);
    Lines *privateWord(std::uint32_t selector);
    template <ErrorLine line>
    void setError(int core, bool level);
    template <ErrorLine line>
    bool getError(int core);
    bool setSPI(int word, std::uint32_t value);
    std::uint32_t getSPI(int word);
    void setPPI(std::uint32_t selector, std::uint32_t value);
    std::uint32_t getPPI(std::uint32_t selector);
    void setControl(std::uint32_t control);

    const std::uint32_t extendedWords; // of each core
    std::vector<kq::Signal> signals;
    std::array<Core, cores> ofCores;
    std::array<Lines, 2 * wordsOfShared> shared; // ordinary interrupts, then extended ones
    bool isNew = true; // until the first reset, lines of cores are driven whether they change or not
    TrickboxStimulus stimulus;
};

}
