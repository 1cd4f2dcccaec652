#include "Memory/VMSA/TableReader.h"

#include "Bus/RemapTransactionIntermediary.h"
#include "Features/CoreFeatures.h"
#include "Memory/VMSA/BusAttributes.h"

#include <cstring>

// Reads the descriptors of page tables for walks, directly from host memory where possible, and updates their access flags and dirty
// states.

namespace {

constexpr std::uint64_t offsetMask = 0xfff;
constexpr unsigned pageShift = 12;
constexpr std::uint32_t walkerId = 0x8000; // tells the walker from the core that it serves

DescriptorSource::Status statusOf(qx::Tx_Result result)
{
    using Status = DescriptorSource::Status;
    return result == qx::Tx_Result::Ok            ? Status::Ok
           : result == qx::Tx_Result::DecodeError ? Status::DecodeError
                                                  : Status::SlaveError;
}

std::uint32_t sizeOf(const DescriptorAccess &access)
{
    return access.isShort ? sizeof(std::uint32_t) : sizeof(std::uint64_t);
}

qx::TransactionRecord recordFor(const DescriptorAccess &access, std::uint64_t &descriptor)
{
    qx::TransactionRecord record;
    record.data = reinterpret_cast<std::uint8_t *>(&descriptor);
    record.setLog2Size(sizeOf(access));
    return record;
}

void copy(const DescriptorAccess &access, const std::uint8_t *from, std::uint64_t &descriptor)
{
    if (access.isShort)
        std::memcpy(&descriptor, from, sizeof(std::uint32_t));
    else
        std::memcpy(&descriptor, from, sizeof descriptor);
}

template <class Access>
typename qx::ChannelCache<Access>::Answer transfer(qx::ChannelBusMaster &master, std::uint64_t address, qx::TransactionRecord &record,
                                                   const qx::MemoryAttributes &attributes)
{
    for (;;)
        if (const auto answer = master.channels<Access>().acquire(address, record, attributes); answer.result != qx::Tx_Result::ResetOccurred)
            return answer;
}

} // namespace

TableReader::TableReader(const CoreFeatures &features)
    : features(features)
    , busMaster(port, false)
{
    busMaster.setObserver(this);
}

TableReader::~TableReader()
{
    busMaster.setObserver(nullptr);
}

void TableReader::invalidate(const qx::AddressRange &range)
{
    const std::uint64_t first = range.lo >> pageShift, pages = (range.hi >> pageShift) - first;
    bool wasUsed = pages >= usedPages.size();
    for (std::uint64_t i = 0; i <= pages && !wasUsed; ++i)
        wasUsed = usedPages[(first + i) % usedPages.size()];
    if (!wasUsed)
        return;
    onPlacesChange();
    for (HostPage &known : hostPages)
        if (const qx::AddressRange page = qx::AddressRange::page(known.page); known.start.host ? range.overlaps(page) : range.contains(page))
            forget(known);
}

void TableReader::forget(HostPage &known)
{
    if (known.lines)
        partialPages.giveBack(*known.lines);
    known = {};
}

qx::MemoryAttributes TableReader::attributesOf(const DescriptorAccess &access, bool isRead) const
{
    qx::MemoryAttributes attributes;
    attributes.masterId = features.busMasterId() | walkerId;
    attributes.attributes
        = busAttributeWord(access.attributes, access.address.space, isRead) | qx::MemoryAttributes::Privileged;
    if (access.debug)
        attributes.attributes |= qx::MemoryAttributes::Debug;
    partitions.label(attributes, access.exceptionLevel, access.isData);
    return attributes;
}

qx::Tx_Result TableReader::readLine(const HostPage &known, const DescriptorAccess &access, std::uint64_t &descriptor) const
{
    const std::uint64_t address = access.address.address, offset = address & offsetMask;
    if (!known.lender || access.debug)
        return qx::Tx_Result::None;
    if (const std::uint8_t *const host = known.lines->hostPages[offset >> qx::PartialPage::log2PartSize]) {
        copy(access, host + offset, descriptor);
        return qx::Tx_Result::Ok;
    }
    std::uint64_t ticks = 0; // walks have a latency of their own
    return known.lender->access({attributesOf(access, true), address, reinterpret_cast<std::uint8_t *>(&descriptor), sizeOf(access), *known.lines, ticks});
}

qx::Tx_Result TableReader::readOverBus(HostPage &known, const DescriptorAccess &access, std::uint64_t &descriptor)
{
    const std::uint64_t address = access.address.address;
    qx::TransactionRecord record = recordFor(access, descriptor);
    record.allowDMI = !known.isFor(access);
    const auto [result, channel] = transfer<qx::AccessRead>(busMaster, address, record, attributesOf(access, true));
    if (result != qx::Tx_Result::Ok)
        return result;
    if (record.hasGrant() && record.readHost) {
        const qx::AddressRange page = qx::AddressRange::page(address);
        const bool isWhole = record.granted.contains(page);
        forget(known);
        known = {.page = page.lo,
                 .space = access.address.space,
                 .attributes = access.attributes,
                 .start = {isWhole ? record.readHost + (page.lo - record.granted.lo) : nullptr}};
        if (auto *const lender = isWhole || !channel ? nullptr : channel->findServer<qx::LineLender<qx::AccessRead>>()) {
            known.lender = lender;
            known.lines = &partialPages.take();
        }
    } else if (channel && record.allowDMI && !access.debug) { // a write buffer grants nothing, but shows which stores wait
        const std::uint64_t page = qx::AddressRange::page(address).lo;
        auto *const buffer = channel->findServer<qx::ChannelHandler<qx::AccessRead>>();
        if (const auto shown = buffer ? buffer->showStores(page, channel->attributes) : qx::BufferedPage{}; shown.stores) {
            forget(known);
            known = {.page = page, .space = access.address.space, .attributes = access.attributes, .start = {shown.memory, shown.stores}};
        }
    }
    usedPages.set((address >> pageShift) % usedPages.size());
    return result;
}

DescriptorSource::Status TableReader::readDescriptor(const DescriptorAccess &access, std::uint64_t &descriptor)
{
    descriptor = 0;
    const std::uint64_t address = access.address.address;
    HostPage &known = hostPageOf(address);
    const bool isKnown = known.isFor(access);
    if (isKnown && known.start.isCurrent()) {
        copy(access, known.start.host + (address & offsetMask), descriptor);
    } else {
        qx::Tx_Result result = isKnown ? readLine(known, access, descriptor) : qx::Tx_Result::None;
        if (result == qx::Tx_Result::None)
            result = readOverBus(known, access, descriptor);
        if (result != qx::Tx_Result::Ok)
            return statusOf(result);
    }
    const bool isDirect = known.start.isCurrent() && (isKnown || known.isFor(access));
    lastPlace = isDirect ? DescriptorPlace{known.start.host + (address & offsetMask), known.start.stores} : DescriptorPlace{};
    if (access.bigEndian)
        descriptor = access.isShort ? __builtin_bswap32(static_cast<std::uint32_t>(descriptor)) : __builtin_bswap64(descriptor);
    return Status::Ok;
}

DescriptorSource::Status
TableReader::compareAndSwapDescriptor(const DescriptorAccess &access, std::uint64_t expected,
                                                         std::uint64_t newValue, bool &swapped)
{
    std::uint64_t current;
    const Status status = readDescriptor(access, current);
    swapped = status == Status::Ok && current == expected;
    if (!swapped)
        return status;
    if (access.bigEndian)
        newValue = __builtin_bswap64(newValue);
    onUpdate();
    // A plain write, but through the bus, which tells observers of the memory.
    qx::TransactionRecord record = recordFor(access, newValue);
    return statusOf(transfer<qx::AccessWrite>(busMaster, access.address.address, record, attributesOf(access, false)).result);
}
