#include "Host/TableMemory.h"

#include "Bus/SnoopRequest.h"

namespace host {

TableMemory::TableMemory(kq::SimulationContext *context, kq::Port &controller, kq::Port &model)
    : slave("gic.tables", context, 0, 3)
{
    device.read.addBehaviour<&TableMemory::read>(this);
    device.write.addBehaviour<&TableMemory::write>(this);
    kq::connectPorts(slave.findPort("device"), device);
    kq::connectPorts(controller, slave.findPort("qxbus_s"));
    kq::connectPorts(model, caches);
}

bool TableMemory::accessCaches(qx::TransactionKind kind, std::uint64_t address, const qx::TransactionRecord &record, const qx::MemoryAttributes &attributes)
{
    ACE::SnoopRequest question{kind, address, static_cast<std::uint32_t>(record.beatSize()), attributes, record.data};
    question.attributes.attributes |= qx::MemoryAttributes::SystemShareable; // finds the data however the cores share them
    caches.aceSnoopRequest(&question);
    return question.response & ACE::DataTransfer;
}

qx::Tx_Result TableMemory::read(qx::ReadTransaction transaction)
{
    const auto &[address, record, attributes] = transaction;
    if (accessCaches(qx::TransactionKind::ReadOnce, address, *record, *attributes))
        return qx::Tx_Result::Ok;
    return generator.read(*attributes, address, {record->data, record->log2Size});
}

qx::Tx_Result TableMemory::write(qx::WriteTransaction transaction)
{
    const auto &[address, record, attributes] = transaction;
    accessCaches(qx::TransactionKind::DebugWrite, address, *record, *attributes);
    return generator.write(*attributes, address, {record->data, record->log2Size});
}

} // namespace host
