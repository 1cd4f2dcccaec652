#pragma once

#include "Loader/FileInterface.h"

#include <algorithm>
#include <cstring>

// A file in memory, for loaders.
struct MemoryFile : FileInterface {
    explicit MemoryFile(std::string bytes, std::string name = "image")
        : FileInterface(std::move(name))
        , bytes(std::move(bytes))
    {
    }
    int seek(std::int64_t offset, int origin) override
    {
        const std::int64_t target = offset + (origin == SEEK_END ? bytes.size() : origin == SEEK_CUR ? position : 0);
        if (target < 0)
            return -1;
        position = target;
        atEnd = false;
        return 0;
    }
    std::int64_t tell() override { return position; }
    bool eof() override { return atEnd; }
    std::size_t read(void *buffer, std::size_t count) override
    {
        const std::size_t left = position < bytes.size() ? bytes.size() - position : 0;
        const std::size_t got = std::min(count, left);
        std::memcpy(buffer, bytes.data() + position, got);
        position += got;
        atEnd |= got < count;
        return got;
    }
    void rewind() override { seek(0, SEEK_SET); }

    std::string bytes;
    std::size_t position = 0;
    bool atEnd = false;
};
