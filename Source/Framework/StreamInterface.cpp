#include "Framework/StreamInterface.h"

#include <algorithm>
#include <sstream>

namespace cp {

namespace {

// Moves pieces until all is done; a stream that makes no progress has ended.
template<class Byte, class Move>
bool moveAll(Byte *bytes, std::size_t count, Move move)
{
    while (count) {
        const std::int32_t moved = move(bytes, static_cast<std::uint32_t>(std::min<std::size_t>(count, INT32_MAX)));
        if (moved <= 0)
            return false;
        bytes += moved;
        count -= moved;
    }
    return true;
}

} // namespace

bool readStreamInto(StreamInterface &streams, const char *name, std::stringstream &text)
{
    const auto handle = streams.open(name, StreamInterface::Read);
    if (handle == StreamInterface::noHandle)
        return false;
    std::string content;
    char block[4096];
    std::int32_t count;
    while ((count = streams.read(handle, block, sizeof block)) > 0)
        content.append(block, count);
    streams.close(handle);
    if (count < 0)
        return false;
    text.clear();
    text.str(std::move(content));
    return true;
}

bool writeStreamFrom(StreamInterface &streams, const char *name, const std::stringstream &text)
{
    const auto handle = streams.open(name, StreamInterface::Write);
    if (handle == StreamInterface::noHandle)
        return false;
    const std::string content = text.str();
    const bool done = writeExact(streams, handle, content.data(), content.size());
    streams.close(handle);
    return done;
}

bool readExact(StreamInterface &streams, StreamInterface::Handle handle, void *buffer, std::size_t count)
{
    return moveAll(static_cast<char *>(buffer), count, [&](char *bytes, std::uint32_t size) { return streams.read(handle, bytes, size); });
}

bool writeExact(StreamInterface &streams, StreamInterface::Handle handle, const void *buffer, std::size_t count)
{
    return moveAll(static_cast<const char *>(buffer), count, [&](const char *bytes, std::uint32_t size) { return streams.write(handle, bytes, size); });
}

} // namespace cp
