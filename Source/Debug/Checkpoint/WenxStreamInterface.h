#pragma once

#include "Framework/CAInterfaceRegistry.h"
#include "Framework/StreamInterface.h"

#include <fstream>
#include <map>
#include <string>

namespace wenx {

// Keeps the streams of a component's checkpoint as files in a directory: PREFIX-NAME. Names have only lower-case letters,
// digits, full stops and underscores. A file that can't be opened shows when it is read or written.
class WenxStreamInterface final : public cp::StreamInterface {
public:
    WenxStreamInterface(std::string directory, std::string prefix);

    CAInterface *ObtainInterface(const char *name, std::uint32_t revision, std::uint32_t *found) override;
    Handle open(const char *name, Mode mode) override;
    void close(Handle handle) override { files.erase(handle); }
    std::int32_t read(Handle handle, void *buffer, std::uint32_t count) override;
    std::int32_t write(Handle handle, const void *buffer, std::uint32_t count) override;

private:
    // Null unless so many bytes can be moved.
    std::fstream *find(Handle handle, std::uint32_t count);

    const std::string directory, prefix;
    std::map<Handle, std::fstream> files;
    Handle nextHandle = 0;
    zorvane::CAInterfaceRegistry registry;
};

} // namespace wenx
