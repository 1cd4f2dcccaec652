#pragma once

#include <cstdint>

namespace qx {

// A read and a write at once, made where the data are. It travels in the record of a read transaction of the class FarAtomic,
// which has no data besides. Memory and devices that don't make such accesses leave it as it is.
struct AtomicPayload {
    enum Operation : std::uint8_t {
        Add, Clear, ExclusiveOr, Set, SignedMaximum, SignedMinimum, UnsignedMaximum, UnsignedMinimum, Swap, CompareAndSwap
    };

    Operation operation = Add;
    std::uint8_t size = 0;          // of the value: 1, 2, 4 or 8 bytes, for a comparison 16 too
    bool isBigEndian = false;
    bool wantsPrior = true;         // else who asks has no use for what was there
    bool served = false;
    std::uint32_t status = 0;       // a Tx_Result
    std::uint8_t operand[32] = {};  // of a comparison what is expected, and behind it what takes its place
    std::uint8_t prior[16] = {};    // what was there

    const std::uint8_t *replacement() const { return operand + (operation == CompareAndSwap ? size : 0); }
    // For who has the data: changes them, and notes the success. False when there is no such operation.
    bool apply(std::uint8_t *data);
};

// Between an instruction that changes a value in memory and the page where it is. Usually the two accesses of the instruction
// are enough. A page whose memory may make such accesses itself stops the load to ask for the payload; the instruction adds it,
// and loads again. When the memory has served it, the store that follows is already done.
struct AtomicUpdate {
    enum State : std::uint8_t { None, Asked, Ready, Done };

    State state = None;
    AtomicPayload payload;
};

} // namespace qx
