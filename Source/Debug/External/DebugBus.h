#pragma once

#include "Bus/BusSlave.h"
#include "Bus/QXBusLogger.h"
#include "Debug/External/DebugWindow.h"

#include <map>
#include <string>

// The bus with the debug units of a cluster. External debuggers have a port of their own; through the other port, software accesses the
// same units. Addresses without a unit read as zero.
class DebugBus {
public:
    // Trace tools see the accesses at the cluster's child of this name; those of external debuggers have the user flags 1.
    DebugBus(kq::Component &cluster, const char *name);

    // A window of 4 KiB; it must outlive the bus.
    void place(std::uint64_t address, DebugWindow &window) { windows.insert_or_assign(address / pageSize, &window); }
    kq::Port &port(DebugWindow::Requester requester) { return entrances[requester].mapper.findPort("qxbus_s"); }

private:
    static constexpr std::uint64_t pageSize = 0x1000;

    struct Entrance {
        Entrance(const std::string &name, std::uint32_t userFlags, qx::QXBusLogger &logger);
        std::uint32_t mark(qx::RemapRequest &request);

        const std::uint32_t userFlags;
        qx::QXBusMapper mapper;
        qx::QXBusMapperControl control;
    };

    qx::Tx_Result read(qx::ReadTransaction transaction) { return access(transaction, false); }
    qx::Tx_Result debugRead(qx::ReadTransaction transaction) { return access(transaction, true); }
    qx::Tx_Result write(qx::WriteTransaction transaction) { return access(transaction, false); }
    template <class Transaction>
    qx::Tx_Result access(const Transaction &transaction, bool isDebugger)
    {
        const auto window = windows.find(transaction.address / pageSize);
        const bool isOutside = transaction.attributes && transaction.attributes->getUserFlags();
        return accessWindow(window == windows.end() ? nullptr : window->second, transaction, isOutside ? DebugWindow::ExternalDebugger : DebugWindow::System, isDebugger);
    }

    std::map<std::uint64_t, DebugWindow *> windows; // by page
    qx::QXBusLogger &logger;
    qx::BusSlave slave;
    qx::Device device;
    Entrance entrances[2]; // by requester
};
