#include "Debug/Checkpoint/MemoryCheckpoint.h"

#include "Bus/BusSlaveControl.h"
#include "Framework/StreamInterface.h"

#include <algorithm>
#include <cerrno>
#include <stdexcept>
#include <system_error>

// Saves the contents of a bus slave, region by region, with the allocation tags; restores them into one that has other contents.

using cp::StreamInterface;

namespace {

class DataStream {
public:
    DataStream(StreamInterface &streams, const char *name, bool isSaving)
        : streams(streams)
        , handle(streams.open(name, isSaving ? StreamInterface::Write : StreamInterface::Read))
    {
    }
    ~DataStream()
    {
        if (isOpen())
            streams.close(handle);
    }
    DataStream(const DataStream &) = delete;
    DataStream &operator=(const DataStream &) = delete;

    bool isOpen() const { return handle != StreamInterface::noHandle; }
    void write(const void *bytes, std::size_t count)
    {
        if (!writeExact(streams, handle, bytes, count))
            throw std::system_error(errno ? errno : EIO, std::generic_category(), "Couldn't write to data stream");
    }
    void read(void *bytes, std::size_t count)
    {
        if (!readExact(streams, handle, bytes, count))
            throw std::runtime_error("Couldn't read from data stream\n");
    }

private:
    StreamInterface &streams;
    const StreamInterface::Handle handle;
};

// Transfers pages that are neighbours in the host's memory, too, in one piece. Its size is limited, so that the host's caches still have it
// afterwards.
template <class Storage, class Transfer>
void forEachPiece(std::uint64_t address, std::uint64_t end, Storage &&storageAt, Transfer &&transfer)
{
    constexpr std::uint64_t mostBytes = 256 << 10;
    while (address < end) {
        std::uint64_t limit, next;
        auto *const bytes = storageAt(address, &next);
        do
            limit = std::min(next, end);
        while (limit < end && limit - address < mostBytes && storageAt(limit, &next) == bytes + (limit - address));
        transfer(bytes, limit - address);
        address = limit;
    }
}

void serializeRegion(cp::SerializationInterface &serializer, std::uint64_t &base, std::uint32_t &size)
{
    serializer.start_object(nullptr);
    serializer.field("base", &base);
    serializer.field("size", &size);
    serializer.end_object(nullptr);
}

}

// For each page with tags, the stream has its offset and then the tags; an offset of "none" ends it.
void MemoryCheckpoint::transferTags(StreamInterface &streams, bool isSaving)
{
    constexpr std::uint64_t pageSize = 0x1000, none = ~std::uint64_t{0};
    constexpr std::size_t tagCount = pageSize / 16;
    DataStream stream(streams, "tags", isSaving);
    const std::uint32_t list = slave.getRegionIterHandle();
    for (qx::QXBusSlaveRegionInfo region; slave.getNextRegionInfo(list, &region);) {
        std::uint8_t *const tags = region.start % pageSize == 0 ? slave.getTagStorage(region.start, false) : nullptr;
        if (!tags)
            continue;
        if (isSaving) {
            stream.write(&region.start, sizeof region.start);
            stream.write(tags, tagCount);
        } else {
            std::fill_n(tags, tagCount, 0);
        }
    }
    if (isSaving) {
        stream.write(&none, sizeof none);
        return;
    }
    // Memory without tags may have been saved without this stream.
    for (std::uint64_t page = none; stream.isOpen();) {
        stream.read(&page, sizeof page);
        if (page == none)
            return;
        stream.read(slave.getTagStorage(page, true), tagCount);
    }
}

// Neighbouring pages are one region: there may be a hundred thousand.
std::vector<qx::QXBusSlaveRegionInfo> MemoryCheckpoint::findRegions()
{
    constexpr std::uint64_t mostBytes = 1 << 30; // sizes have 32 bits
    std::vector<qx::QXBusSlaveRegionInfo> regions;
    const std::uint32_t list = slave.getRegionIterHandle();
    for (qx::QXBusSlaveRegionInfo region; slave.getNextRegionInfo(list, &region);) { // the last one first
        if (!regions.empty() && region.end == regions.back().start && regions.back().end - region.start <= mostBytes)
            regions.back().start = region.start;
        else
            regions.push_back(region);
    }
    return regions;
}

void MemoryCheckpoint::doCheckpoint(StreamInterface &streams, bool isSaving)
{
    cp::SerializationInterface &root = *openStream("root");
    errno = 0; // streams that aren't files may not set it when they fail
    DataStream data(streams, "data", isSaving);
    if (!data.isOpen())
        throw std::runtime_error("Couldn't open data stream");
    std::size_t count = 0;
    root.start_array("regions", &count);
    if (isSaving) {
        for (qx::QXBusSlaveRegionInfo &region : findRegions()) {
            auto size = static_cast<std::uint32_t>(region.end - region.start);
            serializeRegion(root, region.start, size);
            forEachPiece(region.start, region.end, slave.getReadStorage, [&](const std::uint8_t *bytes, std::uint64_t count) { data.write(bytes, count); });
        }
    }
    if (!isSaving)
        slave.forgetContents();
    for (std::uint64_t base = 0; !isSaving && count > 0; --count) {
        std::uint32_t size = 0;
        serializeRegion(root, base, size);
        forEachPiece(base, base + size, slave.getWriteStorage, [&](std::uint8_t *bytes, std::uint64_t count) { data.read(bytes, count); });
    }
    root.end_array("regions");
    transferTags(streams, isSaving);
}
