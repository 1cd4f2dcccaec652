#pragma once

#include <cstdint>

namespace qx {

// An atomic operation that the unit with the data performs, not the core. It travels in the record of a read transaction of the class
// FarAtomic, which moves no other data. Memory and devices that can't perform it leave it as it is.
struct AtomicPayload {
    enum Operation : std::uint8_t {
        Add, Clear, ExclusiveOr, Set, SignedMaximum, SignedMinimum, UnsignedMaximum, UnsignedMinimum, Swap, CompareAndSwap
    };

    Operation operation = Add;
    std::uint8_t size = 0;          // of the value: 1, 2, 4 or 8 bytes, for CompareAndSwap 16 too
    bool isBigEndian = false;
    bool wantsPrior = true;         // false for an operation that only stores: the old value isn't used
    bool served = false;
    std::uint32_t status = 0;       // a Tx_Result
    std::uint8_t operand[32] = {};  // for CompareAndSwap the expected value, followed by the new one
    std::uint8_t prior[16] = {};    // the old value

    const std::uint8_t *replacement() const { return operand + (operation == CompareAndSwap ? size : 0); }
    // Called by the unit that has the data: changes them, and notes the old value and the status. False when there is no such operation.
    bool apply(std::uint8_t *data);
};

// Settles whether the core or memory performs an atomic instruction. Usually the core does, by a load and a store. Where memory may do it,
// the page stops the load (Asked); the instruction fills in the payload and loads again (Ready). If memory then performs the operation
// (Done), the store that follows has nothing left to do. Where the core does and its store had to wait, others may have changed what it has
// loaded (Late): then the instruction loads again.
struct AtomicUpdate {
    enum State : std::uint8_t { None, Asked, Ready, Done, Late };

    State state = None;
    AtomicPayload payload;
};

} // namespace qx
