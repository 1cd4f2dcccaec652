#pragma once

#include "Bus/BusSlave.h"
#include "Bus/TransactionGenerator.h"

namespace host {

// The memory where an interrupt controller reads and writes its tables. Software writes them, too, and may leave them in caches: the
// controller also accesses the copies there.
class TableMemory {
public:
    // The ports are the controller's for its tables, and the one by which the processor model accesses memory.
    TableMemory(kq::SimulationContext *context, kq::Port &controller, kq::Port &model);

    qx::Bus memory; // leads to the memory itself

private:
    qx::Tx_Result read(qx::ReadTransaction transaction);
    qx::Tx_Result write(qx::WriteTransaction transaction);
    // Reads or writes the copies in caches. Returns whether it has read something.
    bool accessCaches(qx::TransactionKind kind, std::uint64_t address, const qx::TransactionRecord &record, const qx::MemoryAttributes &attributes);

    qx::BusSlave slave;
    qx::Device device;
    qx::Bus caches;
    qx::TransactionGenerator generator{memory};
};

} // namespace host
