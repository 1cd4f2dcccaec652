/*
 * Turns each whole transaction that arrives at a port into a transfer by a bus master, whose
 * accesses loop back to the channel behaviours of the same port.
 */
#include "Bus/LegacyTransactionForwarder.h"

namespace qx {

LegacyTransactionForwarder::LegacyTransactionForwarder(Bus &port) : master(loop, true)
{
    loop.doReadAccess.connectTo(port.doReadAccess);
    loop.doWriteAccess.connectTo(port.doWriteAccess);
    port.read.addBehaviour<&LegacyTransactionForwarder::forward<AccessRead, false, ReadTransaction>>(this);
    port.write.addBehaviour<&LegacyTransactionForwarder::forward<AccessWrite, false, WriteTransaction>>(this);
    port.debugRead.addBehaviour<&LegacyTransactionForwarder::forward<AccessRead, true, ReadTransaction>>(this);
    port.debugWrite.addBehaviour<&LegacyTransactionForwarder::forward<AccessWrite, true, WriteTransaction>>(this);
}

template <class Access, bool debug, class Transaction>
Tx_Result LegacyTransactionForwarder::forward(Transaction transaction)
{
    MemoryAttributes attributes = transaction.attributes ? *transaction.attributes : MemoryAttributes();
    // Works on a copy, so the caller's attributes stay intact. Whether the transfer is a debug
    // access depends on the behaviour called, not on the caller's flag.
    attributes.attributes &= ~(MemoryAttributes::Debug | MemoryAttributes::CacheMaintenance);
    if (debug)
        attributes.attributes |= MemoryAttributes::Debug;
    TransactionRecord &record = *transaction.record;
    const Tx_Result result = master.transfer<Access>(transaction.address, record, attributes);
    // Marks the record as fully consumed, even when the transfer failed.
    record.index = record.count;
    return result;
}

} // namespace qx
