// Loads Intel HEX files. Until the first record, a line that isn't one means that the file has another format; after that, such lines are
// skipped with a warning. Data records with a wrong checksum or length are loaded, with a warning, too.

#include "Loader/IntelHexLoader.h"

#include "Loader/FileInterface.h"
#include "Loader/ObjectLoaderError.h"
#include "Loader/TextImage.h"

#include <algorithm>
#include <numeric>

namespace {

enum RecordType : std::uint8_t {
    Data,
    EndOfFile,
    ExtendedSegmentAddress,
    StartSegmentAddress,
    ExtendedLinearAddress,
    StartLinearAddress,
};

std::uint32_t bigEndian(const std::vector<std::uint8_t> &bytes)
{
    return std::accumulate(bytes.begin(), bytes.end(), std::uint32_t{0},
                           [](std::uint32_t value, std::uint8_t byte) { return value << 8 | byte; });
}

} // namespace

void ObjectLoaderFormatSpecificLoaderHexType::load(FileInterface &file, ObjectLoaderRawInterface &sink, bool)
{
    const std::string &path = file.fileName, sectionName = sectionNameFromExtension(path);
    LineReader reader(file);
    std::uint32_t base = 0;
    bool confirmed = false;

    for (std::string line; reader.next(line);) {
        if (line.find('\0') != std::string::npos)
            throw ObjectLoaderErrorFormatNotRecognized("not an Intel Hex file");
        trimWhitespace(line);
        if (takeCommonLine(line, reader, path, sectionName, "Intel-Hex formated", sink))
            continue;
        if (line.size() < 10 || line[0] != ':') {
            if (!confirmed)
                throw ObjectLoaderErrorFormatNotRecognized("not an Intel-Hex file");
            std::printf("%s:%d: warning: ignoring line in Intel-Hex formated file:\n%s\n", path.c_str(),
                        reader.number(), line.c_str());
            continue;
        }
        if (!isHexText(line.substr(1)))
            throw ObjectLoaderError("All characters in an Intel-Hex record must be hex digits.");
        if (line.size() % 2 == 0)
            throw ObjectLoaderErrorFormatNotRecognized("Intel-Hex records must have an even number of hex digits.");

        // A record: count, two bytes of address, type, contents and checksum.
        std::vector<std::uint8_t> bytes;
        for (std::size_t i = 1; i < line.size(); i += 2)
            bytes.push_back(static_cast<std::uint8_t>(std::stoul(line.substr(i, 2), nullptr, 16)));
        if (const std::uint8_t sum = std::accumulate(bytes.begin(), bytes.end(), 0))
            std::printf("%s:%d: warning: checksum error in Intel-Hex file, should be zero instead of 0x%02x.\n",
                        path.c_str(), reader.number(), sum);
        const std::size_t count = bytes[0];
        if (count != bytes.size() - 5)
            std::printf("%s:%d: warning: line length and length field of Intel-Hex record differ.\n", path.c_str(),
                        reader.number());
        const std::vector<std::uint8_t> contents(bytes.begin() + 4,
                                                 bytes.begin() + 4 + std::min(count, bytes.size() - 5));
        const auto requireLength = [&](std::size_t length, const char *record) {
            if (count != length || contents.size() != length)
                throw ObjectLoaderError("Length of content in a Intel-Hex " + std::string(record)
                                        + " address record must be " + std::to_string(length) + " bytes.");
        };

        switch (bytes[3]) {
        case Data:
            sink.putRawData(sectionName.c_str(), base + (bytes[1] << 8 | bytes[2]), contents.size(), contents.data(),
                            section::Writable | section::OccupiesMemory | section::Executable, section::Data);
            break;
        case EndOfFile:
            if (count != 0)
                throw ObjectLoaderError("EOF record with non empty content field in Intel-Hex file.");
            return;
        case ExtendedSegmentAddress:
            requireLength(2, "extended segment");
            base = bigEndian(contents) * 16;
            break;
        case StartSegmentAddress: {
            requireLength(4, "start segment");
            const std::uint32_t value = bigEndian(contents);
            sink.putProgramExecutionStartAddress((value >> 16) * 16 + (value & 0xffff));
            break;
        }
        case ExtendedLinearAddress:
            requireLength(2, "extended linear");
            base = bigEndian(contents) << 16;
            break;
        case StartLinearAddress:
            requireLength(4, "start linear");
            sink.putProgramExecutionStartAddress(bigEndian(contents));
            break;
        default:
            std::printf("%s:%d: warning: ignoring Intel-Hex record of unknown type '%02x'.\n", path.c_str(),
                        reader.number(), bytes[3]);
            continue;
        }
        confirmed = true;
    }
    if (!confirmed)
        throw ObjectLoaderErrorFormatNotRecognized("Not an Intel-Hex file");
}
