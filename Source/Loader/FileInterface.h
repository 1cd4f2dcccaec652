#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <string>

// The file that a format loader reads.
class FileInterface {
public:
    explicit FileInterface(std::string name)
        : fileName(std::move(name))
    {
    }
    virtual ~FileInterface() = default;
    FileInterface(const FileInterface &) = delete;
    FileInterface &operator=(const FileInterface &) = delete;

    // "origin" is as for fseek(). Returns 0 on success.
    virtual int seek(std::int64_t offset, int origin) = 0;
    virtual std::int64_t tell() = 0;
    // True once a read has hit the end of the file.
    virtual bool eof() = 0;
    virtual std::size_t read(void *buffer, std::size_t count) = 0;
    virtual void rewind() = 0;

    const std::string fileName;
};

// A file of the host's file system, read as raw bytes.
class RawFileInterface : public FileInterface {
public:
    // Throws std::runtime_error when the file can't be opened.
    explicit RawFileInterface(const std::string &name);
    ~RawFileInterface() override;

    int seek(std::int64_t offset, int origin) override;
    std::int64_t tell() override;
    bool eof() override;
    std::size_t read(void *buffer, std::size_t count) override;
    void rewind() override;

private:
    std::FILE *file;
};

// Helpers of all format loaders.

// Reads count bytes. At the end of the file, it warns and returns zeroes for the rest. It throws on a read error.
void readChecked(void *buffer, std::size_t count, FileInterface &file);
std::uint64_t getFileSize(FileInterface &file);
// Throws the last system error; ObjectLoaderErrorCouldNotOpenFile when the action is "open".
[[noreturn]] void throwSystemError(const std::string &action);
