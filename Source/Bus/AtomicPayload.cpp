#include "Bus/AtomicPayload.h"

#include "Bus/TransactionResult.h"

#include <algorithm>
#include <cstring>
#include <type_traits>

namespace qx {

namespace {

// Reads a value that is stored in the given byte order.
template <class Value>
Value load(const std::uint8_t *bytes, bool isBigEndian)
{
    std::uint8_t ordered[sizeof(Value)];
    std::memcpy(ordered, bytes, sizeof ordered);
    if (isBigEndian)
        std::reverse(ordered, ordered + sizeof ordered);
    Value value;
    std::memcpy(&value, ordered, sizeof value);
    return value;
}

template <class Value>
Value combine(AtomicPayload::Operation operation, Value old, Value operand)
{
    using Signed = std::make_signed_t<Value>;
    const auto isLess = static_cast<Signed>(old) < static_cast<Signed>(operand);
    switch (operation) {
    case AtomicPayload::Add: return old + operand;
    case AtomicPayload::Clear: return old & ~operand;
    case AtomicPayload::ExclusiveOr: return old ^ operand;
    case AtomicPayload::Set: return old | operand;
    case AtomicPayload::SignedMaximum: return isLess ? operand : old;
    case AtomicPayload::SignedMinimum: return isLess ? old : operand;
    case AtomicPayload::UnsignedMaximum: return std::max(old, operand);
    case AtomicPayload::UnsignedMinimum: return std::min(old, operand);
    default: return operand;
    }
}

template <class Value>
void change(const AtomicPayload &payload, std::uint8_t *data)
{
    const Value result = combine(payload.operation, load<Value>(data, payload.isBigEndian), load<Value>(payload.operand, payload.isBigEndian));
    std::memcpy(data, &result, sizeof result);
    if (payload.isBigEndian)
        std::reverse(data, data + sizeof result);
}

}

bool AtomicPayload::apply(std::uint8_t *data)
{
    const bool compares = operation == CompareAndSwap, isWide = compares && size == sizeof prior;
    served = true;
    status = static_cast<std::uint32_t>(Tx_Result::SlaveError);
    if (operation > CompareAndSwap || !(size == 1 || size == 2 || size == 4 || size == 8 || isWide))
        return false;
    std::memcpy(prior, data, size);
    if (compares) {
        if (std::memcmp(data, operand, size) == 0)
            std::memcpy(data, replacement(), size);
    } else if (size == 1) {
        change<std::uint8_t>(*this, data);
    } else if (size == 2) {
        change<std::uint16_t>(*this, data);
    } else if (size == 4) {
        change<std::uint32_t>(*this, data);
    } else {
        change<std::uint64_t>(*this, data);
    }
    status = static_cast<std::uint32_t>(Tx_Result::Ok);
    return true;
}

} // namespace qx
