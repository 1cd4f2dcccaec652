// Loads the sections and the entry address of COFF executables for the OAK signal processor.

#include "Loader/CoffLoader.h"

#include "Loader/FileInterface.h"
#include "Loader/ObjectLoaderError.h"

#include <algorithm>

namespace {

constexpr std::uint16_t magic = 0x0019;
constexpr std::uint32_t fileHeaderBytes = 20, optionalHeaderBytes = 28, sectionHeaderBytes = 40;
// Flags of sections that aren't loaded, and of those that don't count in the size that the file must have. A section with only flag 1 is
// loaded, but doesn't count.
constexpr std::uint32_t notLoaded = 0xe12, notStored = 0xe13;

struct Header {
    const std::uint8_t *bytes;
    bool bigEndian;

    std::uint32_t number(std::size_t offset, std::size_t size) const
    {
        std::uint32_t value = 0;
        for (std::size_t i = 0; i < size; ++i)
            value = value << 8 | bytes[offset + (bigEndian ? i : size - 1 - i)];
        return value;
    }
    std::uint32_t u16(std::size_t offset) const { return number(offset, 2); }
    std::uint32_t u32(std::size_t offset) const { return number(offset, 4); }
};

struct Section {
    std::string name;
    std::uint32_t address, size, position, flags;
};

} // namespace

void ObjectLoaderFormatSpecificLoaderCOFFType::load(FileInterface &file, ObjectLoaderRawInterface &sink, bool verbose)
{
    file.rewind();
    const std::uint64_t fileSize = getFileSize(file);
    if (fileSize < fileHeaderBytes)
        throw ObjectLoaderErrorFormatNotRecognized("not an COFF file (size too small)");

    std::uint8_t bytes[sectionHeaderBytes];
    readChecked(bytes, fileHeaderBytes, file);
    Header header{bytes, false};
    if (header.u16(0) != magic)
        header.bigEndian = true;
    if (header.u16(0) != magic)
        throw ObjectLoaderErrorFormatNotRecognized("not a COFF file (no coff header found)");
    if (verbose)
        std::printf("target processor is 'ParthusCeva OAK'\n");
    const std::uint32_t sectionCount = header.u16(2);
    if (sectionCount == 0)
        throw ObjectLoaderError("empty section header table found");
    if (header.u16(16) != optionalHeaderBytes)
        throw ObjectLoaderError("optional header has invalid size");

    readChecked(bytes, optionalHeaderBytes, file);
    if (const std::uint32_t entry = header.u32(16))
        sink.putProgramExecutionStartAddress(entry);

    const ObjectLoaderError wrongSize("file size does not match header information");
    std::uint64_t expectedSize
        = fileHeaderBytes + optionalHeaderBytes + std::uint64_t{sectionHeaderBytes} * sectionCount;
    if (expectedSize > fileSize)
        throw wrongSize;
    std::vector<Section> sections;
    for (std::uint32_t i = 0; i < sectionCount; ++i) {
        readChecked(bytes, sectionHeaderBytes, file);
        const std::string name(bytes, std::find(bytes, bytes + 8, 0));
        sections.push_back({name, header.u32(8), header.u32(16), header.u32(20), header.u32(36)});
        if (!(sections.back().flags & notStored))
            expectedSize += sections.back().size;
    }
    if (expectedSize > fileSize)
        throw wrongSize;

    for (std::uint32_t i = 0; i < sectionCount; ++i) {
        const Section &section = sections[i];
        if (verbose)
            std::printf("section %d: name=%s flags=%X addr=%x size=%X\n", i, section.name.c_str(), section.flags,
                        section.address, section.size);
        if (section.size == 0) {
            if (verbose)
                std::printf("  (not loaded.)\n");
            continue;
        }
        if (section.flags & notLoaded)
            continue;
        // A section that didn't count in the expected size can have any size: it must not make the loader allocate more than the file has.
        if (section.size > fileSize)
            throw wrongSize;
        if (file.seek(section.position, SEEK_SET) != 0)
            throwSystemError("fseek");
        std::vector<std::uint8_t> data(section.size);
        readChecked(data.data(), data.size(), file);
        if (verbose) {
            std::printf("  %08X:", section.address);
            for (std::size_t k = 0; k < std::min<std::size_t>(data.size(), 8); ++k)
                std::printf(" %02x", data[k]);
            std::printf("\n");
        }
        sink.putRawData(section.name.c_str(), section.address, data.size(), data.data(),
                        section::Writable | section::OccupiesMemory | section::Executable, section::Data);
    }
}
