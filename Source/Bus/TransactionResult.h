#pragma once

#include <cstdint>

namespace qx {

// How a transaction ended.
enum class Tx_Result : std::uint32_t {
    None = 0,
    Ok = 1,
    SlaveError = 2,
    NotReady = 3,       // the caller tries again later
    NoTransfer = 5,     // completed without data: a direct-access question that was refused, or an atomic operation
    DecodeError = 6,
    ExclusiveAbort = 7,
    ResetOccurred = 10, // the route changed meanwhile: the caller tries again
};

// Of two parts of one operation: errors win over success, the first error over later ones, and an exclusive abort
// gives way to any other error that follows it.
constexpr Tx_Result merge(Tx_Result first, Tx_Result second)
{
    if (first == Tx_Result::ExclusiveAbort)
        return second > Tx_Result::Ok ? second : first;
    return first > Tx_Result::Ok ? first : second;
}

} // namespace qx
