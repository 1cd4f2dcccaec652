/*
 * Maps named streams to binary files and gives out rising numbers as their handles. Reads and
 * writes look the handle up through find(), and return -1 if it is unknown or its file isn't open.
 * The object enters itself in its own registry, which then answers ObtainInterface.
 */
#include "Debug/Checkpoint/WenxStreamInterface.h"

#include <string_view>

namespace wenx {

WenxStreamInterface::WenxStreamInterface(std::string directory, std::string prefix)
    : directory(std::move(directory))
    , prefix(std::move(prefix))
    , registry("WenxStreamInterface")
{
    registry.RegisterInterface("zorvane.CAInterface", 0, &registry);
    registry.RegisterInterface("zorvane.CAInterfaceRegistry", 0, &registry);
    registry.RegisterInterface("StreamInterface0", 0, this);
}

zorvane::CAInterface *WenxStreamInterface::ObtainInterface(const char *name, std::uint32_t revision, std::uint32_t *found)
{
    return registry.ObtainInterface(name, revision, found);
}

cp::StreamInterface::Handle WenxStreamInterface::open(const char *name, Mode mode)
{
    constexpr std::string_view allowed = "abcdefghijklmnopqrstuvwxyz0123456789._";
    // Indexed by the mode, so the order must stay that of Read, Write and Append.
    constexpr std::ios::openmode modes[] = {std::ios::in, std::ios::out | std::ios::trunc, std::ios::out | std::ios::app};
    // Without the slash, a name can't lead to another directory. The mode is checked before it is
    // used as an index.
    if (std::string_view(name).find_first_not_of(allowed) != std::string_view::npos || mode < Read || mode > Append)
        return noHandle;
    files.emplace(nextHandle, std::fstream(directory + '/' + prefix + '-' + name, modes[mode] | std::ios::binary));
    return nextHandle++;
}

std::fstream *WenxStreamInterface::find(Handle handle, std::uint32_t count)
{
    const auto file = files.find(handle);
    // The count is returned as a signed number, in which -1 means failure.
    return file != files.end() && file->second.is_open() && count < 0x7FFFFFFF ? &file->second : nullptr;
}

std::int32_t WenxStreamInterface::read(Handle handle, void *buffer, std::uint32_t count)
{
    std::fstream *const file = find(handle, count);
    if (!file)
        return -1;
    file->read(static_cast<char *>(buffer), count);
    // The end of the file isn't bad(): a short read returns what it got, and the next one 0.
    return file->bad() ? -1 : static_cast<std::int32_t>(file->gcount());
}

std::int32_t WenxStreamInterface::write(Handle handle, const void *buffer, std::uint32_t count)
{
    std::fstream *const file = find(handle, count);
    if (!file)
        return -1;
    // A full disk must show now: nobody looks when the file is closed.
    return file->write(static_cast<const char *>(buffer), count).flush() ? static_cast<std::int32_t>(count) : -1;
}

} // namespace wenx
