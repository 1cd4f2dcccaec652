// Loads Motorola S-records: data, the start address, and symbols in S4 records. Parameters of the loader decide which kinds of record begin
// a new section.

#include "Loader/SRecordLoader.h"

#include "Loader/FileInterface.h"
#include "Loader/ObjectLoaderError.h"
#include "Loader/TextImage.h"

#include <algorithm>
#include <cctype>
#include <iterator>

namespace {

// In a header, the name of a memory space follows this text, and becomes the section's name.
constexpr std::string_view spacePrefix = "QOR S-Record - MemorySpace ";

bool parseBooleanValue(const std::string &value)
{
    constexpr std::string_view yes[]
        = {"1", "t", "T", "y", "Y", "yes", "Yes", "YES", "on", "On", "ON", "true", "True", "TRUE"};
    return std::find(std::begin(yes), std::end(yes), value) != std::end(yes);
}

} // namespace

class ObjectLoaderFormatSpecificLoaderSRecType::Load {
public:
    Load(ObjectLoaderFormatSpecificLoaderSRecType &loader, FileInterface &file, ObjectLoaderRawInterface &sink)
        : loader(loader)
        , path(file.fileName)
        , reader(file)
        , sink(sink)
    {
    }

    void run()
    {
        while (reader.next(line)) {
            trimWhitespace(line);
            if (!takeCommonLine(line, reader, path, sectionName, "S-Record", sink))
                loadRecord();
        }
        if (!confirmed)
            throwNotRecognized();
    }

private:
    struct Record {
        std::uint32_t address = 0;
        std::vector<std::uint8_t> data;
        std::string text() const { return {data.begin(), std::find(data.begin(), data.end(), 0)}; }
    };

    [[noreturn]] static void throwNotRecognized() { throw ObjectLoaderErrorFormatNotRecognized("not an SRec file"); }

    // Reports a defect. Before the first valid record, it means that the file has another format.
    [[noreturn]] void fail(const std::string &message) const
    {
        if (!confirmed)
            throwNotRecognized();
        throw ObjectLoaderError(message, reader.number());
    }

    std::uint8_t parseSRecHexByte(std::size_t position) const
    {
        const std::string digits = line.substr(std::min(position, line.size()), 2);
        if (digits.size() < 2 || !isHexText(digits))
            fail("illegal char in hex constant '" + digits + "'");
        return static_cast<std::uint8_t>(std::stoul(digits, nullptr, 16));
    }

    Record parseSRecRecord(unsigned addressBytes)
    {
        const bool isSymbol = line[1] == '4'; // its contents are a name in plain text and a comma, before the checksum
        std::size_t position = 2;
        std::uint8_t sum = 0;
        const auto next = [&] {
            const std::uint8_t byte = parseSRecHexByte(position);
            position += 2;
            sum += byte;
            return byte;
        };

        const std::size_t count = next();
        if (!isSymbol && line.size() != 4 + 2 * count)
            fail("count field does not match length of line");
        if (isSymbol && line.size() != count + 9)
            fail("count field does not match length of line for S4 symbol record");
        if (count < addressBytes + 1)
            fail("record is too short for number of address bytes and empty data");

        Record record;
        for (unsigned i = 0; i < addressBytes; ++i)
            record.address = record.address << 8 | next();
        if (isSymbol) {
            const std::size_t length = std::max<std::size_t>(line.size(), 15) - 15;
            record.data.assign(line.begin() + position, line.begin() + position + length);
            position += length;
            position += line[position] == ',';
            for (std::size_t i = position - length; i < position; ++i)
                sum += line[i];
        } else {
            for (std::size_t i = addressBytes + 1; i < count; ++i)
                record.data.push_back(next());
        }
        const std::uint8_t expected = ~sum, claimed = parseSRecHexByte(position);
        if (claimed != expected)
            std::printf("%s:%d: warning: checksum error in S-Record (file claims 0x%02X while actual checksum is"
                        " 0x%02X)\n",
                        path.c_str(), reader.number(), claimed, expected);
        confirmed = true;
        return record;
    }

    void loadRecord()
    {
        if (line.size() < 4 || line[0] != 'S') {
            if (!confirmed)
                throwNotRecognized();
            std::printf("%s:%d: warning: ignoring non-S-Record line:\n%s\n", path.c_str(), reader.number(),
                        line.c_str());
            return;
        }
        const char type = line[1];
        switch (type) {
        case '0':
            return startSection(parseSRecRecord(2));
        case '1':
        case '2':
        case '3': {
            const Record record = parseSRecRecord(type - '0' + 1);
            sink.putRawData(sectionName.c_str(), record.address, record.data.size(), record.data.data(),
                            section::Writable | section::OccupiesMemory | section::Executable, section::Data);
            ++dataRecords;
            return;
        }
        case '4':
            return putSymbol(parseSRecRecord(4));
        case '5': {
            const Record record = parseSRecRecord(2);
            warnOfData(record);
            if (record.address != dataRecords)
                std::printf("%s:%d: warning: number of data records (S1-3) in  S5 record (%d) does not match actual"
                            " number of data records (%d)\n",
                            path.c_str(), reader.number(), record.address, dataRecords);
            dataRecords = 0;
            if (loader.newSectionOnS5)
                sectionName = loader.makeUniqueSectionName("S5_");
            return;
        }
        case '7':
        case '8':
        case '9': {
            const Record record = parseSRecRecord('9' - type + 2);
            warnOfData(record);
            if (loader.newSectionOnS789)
                sectionName = loader.makeUniqueSectionName(std::string("S") + type + "_");
            sink.putProgramExecutionStartAddress(record.address);
            return;
        }
        default:
            if (!confirmed)
                throwNotRecognized();
            std::printf("%s:%d: warning: ignoring unknown S-Record 'S%c':\n%s\n", path.c_str(), reader.number(),
                        std::isprint(static_cast<unsigned char>(type)) ? type : '?', line.c_str());
        }
    }

    void startSection(const Record &header)
    {
        if (!loader.newSectionOnS0)
            return;
        if (!loader.sectionNameInS0) {
            sectionName = loader.makeUniqueSectionName("S0_");
            return;
        }
        sectionName = header.text();
        if (sectionName.starts_with(spacePrefix))
            sectionName.erase(0, spacePrefix.size());
        if (loader.generatedNames.contains(sectionName))
            sectionName = loader.makeUniqueSectionName(sectionName);
    }

    void putSymbol(const Record &record)
    {
        constexpr std::string_view code = "code,.code,CODE,text,.text,TEXT,prog,.prog,PROG";
        constexpr std::string_view data = "data,.data,DATA,bss,.bss,BSS";
        const bool isData = data.find(sectionName) != std::string_view::npos;
        const bool isCode = code.find(sectionName) != std::string_view::npos;
        sink.putSymbol(record.text().c_str(), record.address, isData ? 4 : 0, sectionName.c_str(), 1,
                       isData   ? 1
                       : isCode ? 2
                                : 0);
    }

    // S5 and S7 to S9 records have no data. Warns if there is some.
    void warnOfData(const Record &record) const
    {
        if (!record.data.empty())
            std::printf("%s:%d: warning: ignoring %d bytes of data for S%c-Record:\n%s\n", path.c_str(),
                        reader.number(), static_cast<int>(record.data.size()), line[1], line.c_str());
    }

    ObjectLoaderFormatSpecificLoaderSRecType &loader;
    const std::string &path;
    LineReader reader;
    ObjectLoaderRawInterface &sink;
    std::string line, sectionName = "default";
    bool confirmed = false;
    std::uint32_t dataRecords = 0; // data records since the last S5 record. The next one tells how many they should be.
};

void ObjectLoaderFormatSpecificLoaderSRecType::load(FileInterface &file, ObjectLoaderRawInterface &sink, bool)
{
    Load(*this, file, sink).run();
}

void ObjectLoaderFormatSpecificLoaderSRecType::setLoaderParameter(const std::string &name, const std::string &value)
{
    const struct {
        const char *name;
        bool &value;
    } parameters[] = {{"newSectionOnS0", newSectionOnS0},
                      {"sectionNameInS0", sectionNameInS0},
                      {"newSectionOnS5", newSectionOnS5},
                      {"newSectionOnS789", newSectionOnS789}};
    for (const auto &parameter : parameters)
        if (name == parameter.name) {
            parameter.value = parseBooleanValue(value);
            return;
        }
    throw ObjectLoaderError("format specific loader '" + std::string(getName()) + "': unknown loader parameter '" + name
                            + "'");
}

std::string ObjectLoaderFormatSpecificLoaderSRecType::makeUniqueSectionName(const std::string &base)
{
    for (std::uint32_t i = 0; i < ~std::uint32_t{0}; ++i)
        if (const auto [name, isNew] = generatedNames.insert(base + std::to_string(i)); isNew)
            return *name;
    return "last_section_of_too_many_sections";
}
