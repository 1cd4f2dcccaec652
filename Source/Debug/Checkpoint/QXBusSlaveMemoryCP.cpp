/*
 * Saves and restores a bus slave's memory with one routine for both directions. The stream "root"
 * gets an array of bases and sizes, and "data" the bytes of these regions, back to back and
 * without marks. So a restore must go through the regions in the saved order and take exactly as
 * many bytes for each as were written. DataStream holds the handle and turns failed transfers into
 * exceptions.
 */
#include "Debug/Checkpoint/QXBusSlaveMemoryCP.h"

#include "Bus/BusSlaveControl.h"
#include "Framework/StreamInterface.h"

#include <algorithm>
#include <stdexcept>

using cp::StreamInterface;

namespace {

class DataStream {
public:
    DataStream(StreamInterface &streams, StreamInterface::Mode mode)
        : streams(streams)
        , handle(streams.open("data", mode))
    {
        // After a throw here the destructor doesn't run, so close() isn't called with noHandle.
        if (handle == StreamInterface::noHandle)
            throw std::runtime_error("Couldn't open data stream");
    }
    ~DataStream() { streams.close(handle); }
    DataStream(const DataStream &) = delete;
    DataStream &operator=(const DataStream &) = delete;

    void write(const void *bytes, std::size_t count)
    {
        if (!writeExact(streams, handle, bytes, count))
            throw std::runtime_error("Couldn't write to data stream");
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

void serializeRegion(cp::SerializationInterface &serializer, std::uint64_t &base, std::uint32_t &size)
{
    serializer.start_object(nullptr);
    serializer.field("base", &base);
    serializer.field("size", &size);
    serializer.end_object(nullptr);
}

}

void QXBusSlaveMemoryCP::doCheckpoint(StreamInterface &streams, bool isSaving)
{
    cp::SerializationInterface &root = *openStream("root");
    DataStream data(streams, isSaving ? StreamInterface::Write : StreamInterface::Read);
    std::size_t count = 0;
    root.start_array("regions", &count);
    if (isSaving) {
        const std::uint32_t list = slave.getRegionIterHandle();
        for (qx::QXBusSlaveRegionInfo region; slave.getNextRegionInfo(list, &region);) {
            auto size = static_cast<std::uint32_t>(region.end - region.start);
            serializeRegion(root, region.start, size);
            for (std::uint64_t address = region.start, end; address < region.end; address = end) {
                const std::uint8_t *const bytes = slave.getReadStorage(address, &end);
                end = std::min(end, region.end);
                data.write(bytes, end - address);
            }
        }
    }
    // When saving, the condition ends this at once. When loading, the count comes from
    // start_array.
    for (std::uint64_t base = 0; !isSaving && count > 0; --count) {
        std::uint32_t size = 0;
        serializeRegion(root, base, size);
        for (std::uint64_t address = base, end; address < base + size; address = end) {
            std::uint8_t *const bytes = slave.getWriteStorage(address, &end);
            // Storage may reach beyond the region. With base 0x1000, size 0x1800 and storage up to
            // 0x3000, the last piece ends at 0x2800.
            end = std::min(end, base + size);
            data.read(bytes, end - address);
        }
    }
    root.end_array("regions");
}
