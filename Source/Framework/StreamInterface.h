#pragma once

#include "Framework/CAInterface.h"

#include <cstddef>
#include <iosfwd>

namespace cp {

// The named streams of bytes that a checkpoint is stored in. "StreamInterface0", revision 0.
class StreamInterface : public zorvane::CAInterface {
public:
    enum Mode : std::int32_t { Read, Write, Append }; // writing empties the stream
    using Handle = std::int32_t;
    static constexpr Handle noHandle = -1;

    virtual Handle open(const char *name, Mode mode) = 0;
    virtual void close(Handle handle) = 0;
    // Both return the number of bytes moved, 0 at the end, -1 on an error.
    virtual std::int32_t read(Handle handle, void *buffer, std::uint32_t count) = 0;
    virtual std::int32_t write(Handle handle, const void *buffer, std::uint32_t count) = 0;
};

// Move a whole named stream. The text is replaced only when all of the stream could be read.
bool readStreamInto(StreamInterface &streams, const char *name, std::stringstream &text);
bool writeStreamFrom(StreamInterface &streams, const char *name, const std::stringstream &text);

// Move exactly so many bytes.
bool readExact(StreamInterface &streams, StreamInterface::Handle handle, void *buffer, std::size_t count);
bool writeExact(StreamInterface &streams, StreamInterface::Handle handle, const void *buffer, std::size_t count);

} // namespace cp
