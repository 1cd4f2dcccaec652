#include "Framework/StreamInterface.h"

#include <gtest/gtest.h>

#include <cstring>
#include <map>
#include <sstream>

namespace {

// Streams in memory, one at a time. A call moves at most 3 bytes, and fails from the byte "failsAt" on.
struct Streams : cp::StreamInterface {
    std::map<std::string, std::string> content;
    std::string *open_ = nullptr;
    std::size_t position = 0, failsAt = ~0u;

    Handle open(const char *name, Mode mode) override
    {
        if (mode == Read && !content.contains(name))
            return noHandle;
        open_ = &content[name];
        position = 0;
        return 1;
    }
    void close(Handle) override { open_ = nullptr; }
    std::int32_t read(Handle, void *buffer, std::uint32_t count) override
    {
        if (position >= failsAt)
            return -1;
        count = open_->copy(static_cast<char *>(buffer), std::min(count, 3u), position);
        position += count;
        return count;
    }
    std::int32_t write(Handle, const void *buffer, std::uint32_t count) override
    {
        count = std::min(count, 3u);
        open_->append(static_cast<const char *>(buffer), count);
        return count;
    }
    CAInterface *ObtainInterface(const char *, std::uint32_t, std::uint32_t *) override { return nullptr; }
};

} // namespace

TEST(StreamInterface, MovesAllOrFails)
{
    Streams streams;
    std::stringstream out("0123456789"), in("old");
    EXPECT_TRUE(cp::writeStreamFrom(streams, "s", out));
    EXPECT_FALSE(cp::readStreamInto(streams, "missing", in));
    streams.failsAt = 6;
    EXPECT_FALSE(cp::readStreamInto(streams, "s", in));
    EXPECT_EQ(in.str(), "old");
    streams.failsAt = ~0u;
    EXPECT_TRUE(cp::readStreamInto(streams, "s", in));
    EXPECT_EQ(in.str(), "0123456789");
    EXPECT_EQ(streams.open_, nullptr);

    char bytes[20];
    streams.open("s", Streams::Read);
    EXPECT_TRUE(cp::readExact(streams, 1, bytes, 8));
    EXPECT_EQ(std::memcmp(bytes, "01234567", 8), 0);
    EXPECT_FALSE(cp::readExact(streams, 1, bytes, 8)) << "the stream ends early";
}
