#pragma once

#include "Bus/TransactionResult.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace kq {
class SimulationContext;
namespace v1_scheduler {
class ThreadSignal;
}
}

namespace cache {

class SpaceAddress;

// Caches that are coherent with each other change one access at a time. An access that waits for a device in the middle
// keeps its turn; simulation threads that come meanwhile wait for it.
class Turn {
public:
    explicit Turn(kq::SimulationContext *context);
    ~Turn();
    Turn(const Turn &) = delete;
    Turn &operator=(const Turn &) = delete;

    // What is wrong with QV_REENTRANCY_SUPPORT, which once chose how accesses wait for each other; empty when nothing is.
    static std::string findWrongChoice();

    // At once, or as soon as the present access gives the turn back, before anybody else has it: for maintenance that a tool asks for when it
    // hears of that access.
    void doWhenFree(std::function<void()> work)
    {
        if (isTaken)
            waiting.push_back(std::move(work));
        else
            work();
    }

    // Memory has refused what one of the caches wrote back to it: a line of that master, who believes that it has stored it.
    std::function<void(std::uint32_t masterId, const SpaceAddress &line, qx::Tx_Result result)> onRefusedLine;

    // Has the turn while it lives. A null turn is somebody else's, further up.
    class Holder {
    public:
        explicit Holder(Turn *turn) : turn(turn) { if (turn) turn->take(); }
        ~Holder() { if (turn) turn->give(); }
        Holder(const Holder &) = delete;
        Holder &operator=(const Holder &) = delete;

    private:
        Turn *turn;
    };

private:
    void take()
    {
        if (isTaken)
            wait();
        isTaken = true;
    }
    void wait();
    void give()
    {
        isTaken = false;
        ++timesReturned;
        if (returned || !waiting.empty())
            tellWaiting();
    }
    void tellWaiting();

    kq::SimulationContext *const context;
    std::unique_ptr<kq::v1_scheduler::ThreadSignal> returned; // made when somebody first waits
    std::uint64_t timesReturned = 0;
    bool isTaken = false;
    std::vector<std::function<void()>> waiting;
};

}
