#pragma once

#include "Bus/TransactionResult.h"
#include "Framework/ThreadLock.h"

#include <cstdint>
#include <functional>
#include <string>

namespace cache {

class SpaceAddress;

// The lock of caches that are coherent with each other: they serve one access at a time. Maintenance that a tool asks for when it hears of an
// access comes after that.
class Turn : public kq::ThreadLock {
public:
    using ThreadLock::ThreadLock;

    // What is wrong with the value of QV_REENTRANCY_SUPPORT, which has no other effect; empty when nothing is.
    static std::string findWrongChoice();

    // Called when memory refuses a dirty line that a cache writes back: the master has stored it long before.
    std::function<void(std::uint32_t masterId, const SpaceAddress &line, qx::Tx_Result result)> onRefusedLine;

    bool isSpeculative = false; // the program doesn't need the access that they serve now
};

}
