#pragma once

#include "Bus/ChannelBusMaster.h"

namespace qx {

// Serves the whole-transaction behaviours of a bus port (read, write, debugRead, debugWrite) through its channel
// behaviours.
class LegacyTransactionForwarder {
public:
    explicit LegacyTransactionForwarder(Bus &port);

private:
    template <class Access, bool debug, class Transaction> Tx_Result forward(Transaction transaction);

    Bus loop; // a master's port that leads back to the same bus
    ChannelBusMaster master;
};

} // namespace qx
