/*
 * Fetches a vector over the bus and, if the grant that comes with it covers the whole page, keeps
 * a host pointer for later reads of that page until the bus invalidates it.
 */
#include "Memory/PMSA/VectorReader.h"

#include <cstring>

constexpr std::uint32_t offsetMask = 0xFFF;

VectorReader::VectorReader(qx::Bus &port)
    : busMaster(port, false)
{
    busMaster.setObserver(this);
}

VectorReader::~VectorReader()
{
    busMaster.setObserver(nullptr);
}

void VectorReader::invalidate(const qx::AddressRange &range)
{
    if (range.overlaps(qx::AddressRange::page(page)))
        host = nullptr;
}

qx::Tx_Result VectorReader::read(std::uint32_t address, std::uint32_t &value, const qx::MemoryAttributes &attributes)
{
    // The same page with other attributes has to ask the bus again.
    if (host && (address & ~offsetMask) == page && attributes == pageAttributes) {
        std::memcpy(&value, host + (address & offsetMask), sizeof value);
        return qx::Tx_Result::Ok;
    }
    qx::TransactionRecord record;
    record.data = reinterpret_cast<std::uint8_t *>(&value);
    record.setLog2Size(sizeof value);
    record.allowDMI = true;
    const qx::Tx_Result result = busMaster.channels<qx::AccessRead>().acquire(address, record, attributes).result;
    // A partial grant won't do, since later reads may use other offsets in the page.
    if (result == qx::Tx_Result::Ok && record.hasGrant() && record.readHost && record.granted.contains(qx::AddressRange::page(address))) {
        page = address & ~offsetMask;
        pageAttributes = attributes;
        // The grant may start earlier: if it does at 0x1000, page 0x3000 lies 0x2000 further on.
        host = record.readHost + (page - record.granted.lo);
    }
    return result;
}
