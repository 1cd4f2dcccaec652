#pragma once

#include "Bus/RegisterFrame.h"
#include "Bus/TransactionAttributes.h"
#include "Bus/TransactionResult.h"

#include <cstdint>
#include <functional>

// Registers that lie on a debug bus, in a window of 4 KiB.
class DebugWindow {
public:
    // Who accesses them: the requester of each access.
    enum Requester : std::uint32_t { ExternalDebugger, System };

    virtual ~DebugWindow() = default;
    // False when the unit refuses the access.
    virtual bool read(std::uint32_t offset, unsigned bytes, std::uint64_t &value, const qx::RegisterAccess &access) = 0;
    virtual bool write(std::uint32_t offset, unsigned bytes, std::uint64_t value, const qx::RegisterAccess &access) = 0;
    // For debuggers of the simulation, who see them beside the core's own.
    virtual void forEachRegister(const std::function<void(const qx::FrameRegister &reg)> &) const {}
};

// What a refused read gives, by the place of its bytes in a doubleword.
constexpr std::uint64_t refusedRead(std::uint64_t address)
{
    return 0xDEADBEEF >> 8 * (address & 7);
}

// One beat of a transaction. Where there is no window, there are zeros.
qx::Tx_Result accessWindow(DebugWindow *window, const qx::ReadTransaction &transaction, DebugWindow::Requester requester, bool isDebugger);
qx::Tx_Result accessWindow(DebugWindow *window, const qx::WriteTransaction &transaction, DebugWindow::Requester requester, bool isDebugger);
