#pragma once

#include "Bus/Bus.h"
#include "Bus/BusSlave.h"
#include "Debug/External/DebugWindow.h"

#include <map>
#include <memory>
#include <string>

// The bus on which the debug units of a cluster lie. Debuggers outside of the system have a port of their own; through the other
// one, software reaches the same units. Where no unit lies, there are zeros.
class DebugBus {
public:
    DebugBus(const std::string &name, kq::SimulationContext *context);

    // A window of 4 KiB; it must outlive the bus.
    void place(std::uint64_t address, DebugWindow &window) { windows.insert_or_assign(address / pageSize, &window); }
    kq::Port &port(DebugWindow::Requester requester) { return sides[requester].slave.findPort("qxbus_s"); }

private:
    static constexpr std::uint64_t pageSize = 0x1000;

    struct Side {
        Side(const std::string &name, kq::SimulationContext *context);

        qx::BusSlave slave;
        qx::Device device;
    };

    qx::Tx_Result read(std::uint32_t requester, qx::ReadTransaction transaction) { return access(requester, transaction, false); }
    qx::Tx_Result debugRead(std::uint32_t requester, qx::ReadTransaction transaction) { return access(requester, transaction, true); }
    qx::Tx_Result write(std::uint32_t requester, qx::WriteTransaction transaction) { return access(requester, transaction, false); }
    template <class Transaction>
    qx::Tx_Result access(std::uint32_t requester, const Transaction &transaction, bool isDebugger)
    {
        const auto window = windows.find(transaction.address / pageSize);
        return accessWindow(window == windows.end() ? nullptr : window->second, transaction, static_cast<DebugWindow::Requester>(requester), isDebugger);
    }

    std::map<std::uint64_t, DebugWindow *> windows; // by page
    Side sides[2];                                  // by requester
};
