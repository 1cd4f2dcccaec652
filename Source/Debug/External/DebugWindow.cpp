/*
 * Translates a bus transaction into a call of a debug unit's window: the address becomes an
 * offset, the attributes become the access's origin and security, and the answer becomes a bus
 * result. Without a window, writes are accepted and dropped.
 */
#include "Debug/External/DebugWindow.h"

#include <cstring>

namespace {

constexpr std::uint32_t offsetMask = 0xFFF;

qx::RegisterAccess accessBy(const qx::MemoryAttributes *attributes, DebugWindow::Requester requester, bool isDebugger)
{
    const std::uint32_t word = attributes ? attributes->attributes : 0;
    // Bit 0 of the security is NonSecure and bit 1 ExtendedSecurity, so both together give 3;
    // without attributes it is 0.
    const bool isNonSecure = word & qx::MemoryAttributes::NonSecure, isExtended = word & qx::MemoryAttributes::ExtendedSecurity;
    return {.requester = requester, .security = static_cast<std::uint8_t>(isNonSecure | isExtended << 1), .isDebugger = isDebugger};
}

}

qx::Tx_Result accessWindow(DebugWindow *window, const qx::ReadTransaction &transaction, DebugWindow::Requester requester, bool isDebugger)
{
    const auto bytes = static_cast<unsigned>(transaction.record->beatSize());
    std::uint64_t value = 0;
    // Larger beats must end here, or the copy below would run past the 8 bytes of value.
    if (bytes > sizeof value)
        return qx::Tx_Result::SlaveError;
    const auto offset = static_cast<std::uint32_t>(transaction.address) & offsetMask;
    const bool isAccepted = !window || window->read(offset, bytes, value, accessBy(transaction.attributes, requester, isDebugger));
    // Copied even when the unit refuses, so that the value it gives for refused reads reaches the
    // bus.
    std::memcpy(transaction.record->data, &value, bytes);
    return isAccepted ? qx::Tx_Result::Ok : qx::Tx_Result::SlaveError;
}

qx::Tx_Result accessWindow(DebugWindow *window, const qx::WriteTransaction &transaction, DebugWindow::Requester requester, bool isDebugger)
{
    const auto bytes = static_cast<unsigned>(transaction.record->beatSize());
    std::uint64_t value = 0;
    if (bytes > sizeof value)
        return qx::Tx_Result::SlaveError;
    std::memcpy(&value, transaction.record->data, bytes);
    const auto offset = static_cast<std::uint32_t>(transaction.address) & offsetMask;
    const bool isAccepted = !window || window->write(offset, bytes, value, accessBy(transaction.attributes, requester, isDebugger));
    return isAccepted ? qx::Tx_Result::Ok : qx::Tx_Result::SlaveError;
}
