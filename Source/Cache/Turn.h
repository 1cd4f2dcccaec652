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

// A lock for caches that are coherent with each other: they serve one access at a time. An access that waits for a device in the middle
// keeps its turn; simulation threads that come meanwhile wait for it.
class Turn {
public:
    explicit Turn(kq::SimulationContext *context);
    ~Turn();
    Turn(const Turn &) = delete;
    Turn &operator=(const Turn &) = delete;

    // What is wrong with the value of QV_REENTRANCY_SUPPORT, which has no other effect; empty when nothing is.
    static std::string findWrongChoice();

    bool isFree() const { return !isTaken; }
    // Does the work at once or, if an access has the turn, directly after it: for maintenance that a tool asks for when it hears of that
    // access.
    void doWhenFree(std::function<void()> work)
    {
        if (isTaken)
            waiting.push_back(std::move(work));
        else
            work();
    }

    // Called when memory refuses a dirty line that a cache writes back: the master has stored it long before.
    std::function<void(std::uint32_t masterId, const SpaceAddress &line, qx::Tx_Result result)> onRefusedLine;

    // Has the turn while it exists. The turn is null if the access needs none, or a caller has it already.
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
