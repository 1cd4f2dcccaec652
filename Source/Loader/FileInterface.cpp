#include "Loader/FileInterface.h"

#include "Loader/ObjectLoaderError.h"

#include <cerrno>
#include <cstring>
#include <stdexcept>
#include <sys/stat.h>

RawFileInterface::RawFileInterface(const std::string &name)
    : FileInterface(name)
    , file(std::fopen(name.c_str(), "rb"))
{
    if (!file)
        throw std::runtime_error("unable to open file");
    // Directories and devices can be opened, too, but loaders need a size, and have to return to the beginning.
    struct stat information;
    if (fstat(fileno(file), &information) != 0 || !S_ISREG(information.st_mode)) {
        std::fclose(file);
        throw std::runtime_error("it isn't a plain file");
    }
}

RawFileInterface::~RawFileInterface()
{
    std::fclose(file);
}

int RawFileInterface::seek(std::int64_t offset, int origin)
{
    return fseeko(file, offset, origin);
}

std::int64_t RawFileInterface::tell()
{
    return ftello(file);
}

bool RawFileInterface::eof()
{
    return std::feof(file);
}

std::size_t RawFileInterface::read(void *buffer, std::size_t count)
{
    return std::fread(buffer, 1, count, file);
}

void RawFileInterface::rewind()
{
    std::rewind(file);
}

void readChecked(void *buffer, std::size_t count, FileInterface &file)
{
    const std::int64_t position = file.tell();
    const std::size_t got = file.read(buffer, count);
    if (got == count)
        return;
    if (!file.eof())
        throwSystemError("fread error");
    std::memset(static_cast<char *>(buffer) + got, 0, count - got);
    std::printf("Warning: tried to read 0x%zx bytes from file '%s' at offset 0x%08llx while file is only 0x%08llx bytes"
                " long (bytes successfully read: 0x%zx)!\n",
                count, file.fileName.c_str(), static_cast<unsigned long long>(position),
                static_cast<unsigned long long>(getFileSize(file)), got);
}

std::uint64_t getFileSize(FileInterface &file)
{
    const std::int64_t position = file.tell();
    file.seek(0, SEEK_END);
    const std::int64_t size = file.tell();
    file.seek(position, SEEK_SET);
    return size < 0 ? 0 : static_cast<std::uint64_t>(size);
}

void throwSystemError(const std::string &action)
{
    const std::string text = action + ": " + std::strerror(errno);
    if (action == "open")
        throw ObjectLoaderErrorCouldNotOpenFile(text);
    throw ObjectLoaderError(text);
}
