#pragma once

#include "Bus/RegisterFrame.h"
#include "Bus/TransactionAttributes.h"
#include "Bus/TransactionResult.h"

#include <cstdint>
#include <functional>

// The registers of a debug unit, in a window of 4 KiB on a debug bus.
class DebugWindow {
public:
    // Who makes an access: qx::RegisterAccess::requester.
    enum Requester : std::uint32_t { ExternalDebugger, System };

    virtual ~DebugWindow() = default;
    // False when the unit refuses the access.
    virtual bool read(std::uint32_t offset, unsigned bytes, std::uint64_t &value, const qx::RegisterAccess &access) = 0;
    virtual bool write(std::uint32_t offset, unsigned bytes, std::uint64_t value, const qx::RegisterAccess &access) = 0;
    // For debuggers of the simulation, which show these registers beside the core's own.
    virtual void forEachRegister(const std::function<void(const qx::FrameRegister &reg)> &) const {}
};

inline bool isExternalDebugger(const qx::RegisterAccess &access)
{
    return access.requester == DebugWindow::ExternalDebugger && !access.isDebugger;
}

// The value of a refused read; which bytes of it depends on the address.
constexpr std::uint64_t refusedRead(std::uint64_t address)
{
    return 0xDEADBEEF >> 8 * (address & 3);
}

// Makes one beat of a transaction. Without a window, reads give zero.
qx::Tx_Result accessWindow(DebugWindow *window, const qx::ReadTransaction &transaction, DebugWindow::Requester requester, bool isDebugger);
qx::Tx_Result accessWindow(DebugWindow *window, const qx::WriteTransaction &transaction, DebugWindow::Requester requester, bool isDebugger);
