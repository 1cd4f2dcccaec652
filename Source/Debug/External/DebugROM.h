#pragma once

#include "Bus/BusSlave.h"
#include "Debug/External/DebugRomTable.h"
#include "Framework/Component.h"
#include "Framework/Signal.h"

#include <string>

namespace kq {
class ParameterMap;
}

// A table of debug units that platforms put on their own debug bus. Ports: "qxbus_s", and "paddrdbg31", which says that accesses
// come from outside of the system.
class DebugROM final : public kq::Component {
public:
    DebugROM(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &parameters);

private:
    void onOutside(kq::Signal::State level) { isFromOutside = level == kq::Signal::Set; }
    qx::Tx_Result read(qx::ReadTransaction transaction) { return access(transaction); }
    qx::Tx_Result write(qx::WriteTransaction transaction) { return access(transaction); }
    template <class Transaction>
    qx::Tx_Result access(const Transaction &transaction)
    {
        const bool isOutside = isFromOutside || (transaction.attributes && transaction.attributes->getUserFlags() & 1);
        return accessWindow(&table, transaction, isOutside ? DebugWindow::ExternalDebugger : DebugWindow::System, false);
    }

    qx::BusSlave slave;
    qx::Device device;
    kq::Signal outside;
    bool isFromOutside = false;
    DebugRomTable table;
};
