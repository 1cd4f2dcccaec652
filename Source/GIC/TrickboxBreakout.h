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
    kq::PeerConnector<bool(int word, std::uint32_t value)> setSPI; // word 1 begins with interrupt 32; false if there is no such word
    kq::PeerConnector<std::uint32_t(int word)> getSPI;
    kq::PeerConnector<void(std::uint32_t selector, std::uint32_t value)> setPPI;
    kq::PeerConnector<std::uint32_t(std::uint32_t selector)> getPPI;
    kq::PeerConnector<void(std::uint32_t control)> setControl; // bit 1: shared interrupts, 2: private ones, 3: SEI, 4: REI
    kq::PeerConnector<std::uint32_t()> getControl; // always 0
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
    enum ErrorLine { REI, SEI }; // system errors: from units with error records, and others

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
    bool isNew = true; // no reset yet: setControl() and the first reset drive lines of cores even if their levels stay the same
    TrickboxStimulus stimulus;
};

}
