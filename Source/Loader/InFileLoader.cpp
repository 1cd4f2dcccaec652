// Loads Wexa "in" files: text with hexadecimal numbers (lowest byte first in memory), byte addresses after "@", and after "#" the start
// address or symbols. Files of symbols (".sym") have an address and a name in each line.

#include "Loader/InFileLoader.h"

#include "Loader/FileInterface.h"
#include "Loader/ObjectLoaderError.h"
#include "Loader/TextImage.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>

namespace {

// In characters. A longer line is read as several lines.
constexpr std::size_t longestLine = 1343, longestSymbolLine = 16383;
// What follows in the line is ignored. A number that crosses this limit is an error.
constexpr std::size_t mostBytesPerLine = 128;

bool isSpace(char c)
{
    return std::isspace(static_cast<unsigned char>(c));
}

const char *skipSpace(const char *text)
{
    while (isSpace(*text))
        ++text;
    return text;
}

// Reads a hexadecimal number and moves the text pointer after it. False if there is none.
bool readHex(const char *&text, std::uint32_t &value)
{
    char *end;
    const unsigned long long number = std::strtoull(text, &end, 16);
    if (end == text)
        return false;
    value = static_cast<std::uint32_t>(std::min<unsigned long long>(number, 0xffffffff));
    text = end;
    return true;
}

bool isLineDirective(const char *text)
{
    if (std::string_view(text).starts_with("inc"))
        text += 3;
    char *end;
    std::strtoul(text, &end, 10);
    return end != text && *skipSpace(end);
}

} // namespace

class ObjectLoaderFormatSpecificLoaderInType::Load {
public:
    Load(FileInterface &file, ObjectLoaderRawInterface &sink, bool verbose)
        : file(file)
        , path(file.fileName)
        , sectionName(path.rfind('.') == std::string::npos ? "<none>" : path.substr(path.rfind('.')))
        , reader(file)
        , sink(sink)
        , verbose(verbose)
    {
    }

    void run()
    {
        if (verbose)
            std::printf("file '%s' contains section '%s'\n", path.c_str(), sectionName.c_str());
        if (sectionName == ".sym")
            return loadSymbolFile();
        if (getFileSize(file) < 3)
            throwNotRecognized();
        for (std::string line; reader.next(line, longestLine);) {
            switch (line[0]) {
            case '#':
                loadDirective(line.c_str() + 1);
                break;
            case ';':
                break;
            case '@': {
                const char *text = line.c_str() + 1;
                std::uint32_t address;
                if (!readHex(text, address))
                    throwInFileError("invalid address after '@'");
                putBlock();
                blockStart = address;
                loadData(text);
                break;
            }
            default:
                loadData(line.c_str());
            }
        }
        if (!confirmed)
            throwNotRecognized();
        putBlock();
    }

private:
    [[noreturn]] static void throwNotRecognized() { throw ObjectLoaderErrorFormatNotRecognized("not an In file"); }

    [[noreturn]] void throwInFileError(const std::string &message) const
    {
        if (!confirmed)
            throwNotRecognized();
        throwLineError(message);
    }

    [[noreturn]] void throwLineError(const std::string &message) const
    {
        throw ObjectLoaderError(path + ":" + std::to_string(reader.number()) + ": " + message);
    }

    void loadSymbolFile()
    {
        if (verbose)
            std::printf("Loading symbol file '%s' ... \n", path.c_str());
        for (std::string line; reader.next(line, longestSymbolLine);) {
            line.erase(std::find_if_not(line.rbegin(), line.rend(), isSpace).base(), line.end());
            try {
                confirmed |= parseSymbolLine(line.c_str());
            } catch (const ObjectLoaderError &) {
                if (!confirmed)
                    throw ObjectLoaderErrorFormatNotRecognized("not a 'sym' file");
                throw;
            }
        }
    }

    // Reads what stands after "#": the start address, a symbol, or the number of a source line, which is ignored.
    void loadDirective(const char *text)
    {
        const std::string_view directive = text;
        if (directive.starts_with("start")) {
            std::uint32_t address;
            if (!readHex(text += 5, address))
                throwInFileError("invalid '#' directive");
            sink.putProgramExecutionStartAddress(address);
            confirmed = true;
        } else if (directive.starts_with("symbol")) {
            try {
                if (!parseSymbolLine(text + 6))
                    throwLineError("address and symbol name missing for #symbol line");
            } catch (const ObjectLoaderError &) {
                if (!confirmed)
                    throwNotRecognized();
                throw;
            }
            confirmed = true;
        } else if (!directive.starts_with("line") || !isLineDirective(text + 4)) {
            throwInFileError("invalid '#' directive");
        }
    }

    // Reads an address and a name. False if the text is empty.
    bool parseSymbolLine(const char *text)
    {
        text = skipSpace(text);
        if (!*text)
            return false;
        std::uint32_t address;
        if (!readHex(text, address) || !isSpace(*text))
            throwLineError("parse error in hex constant or malformatted line");
        text = skipSpace(text);
        if (!*text)
            throwLineError("missing symbol name");
        if (verbose)
            std::printf("defining symbol '%s': 0x%08llX (section=%s)\n", text, 0ull + address, sectionName.c_str());
        sink.putSymbol(text, address, 0, sectionName.c_str(), 0, 0);
        return true;
    }

    void loadData(const char *text)
    {
        text = skipSpace(text);
        if (!*text)
            return;
        if (!std::isxdigit(static_cast<unsigned char>(*text)))
            throwInFileError("malformatted line");
        std::size_t bytes = 0;
        while (*text && bytes < mostBytesPerLine) {
            const char *end = std::find_if(text, text + std::char_traits<char>::length(text), isSpace);
            const std::string token(text, end);
            if (token[0] == '+' || token[0] == '-' || (token.size() > 1 && std::toupper(token[1]) == 'X'))
                throwInFileError("hex data should not have a leading + or - sign or have a 0x or 0X prefix.");
            if (token.size() > 8 || !isHexText(token))
                throwInFileError("parse error in hex data");
            const std::size_t length = (token.size() + 1) / 2;
            if (bytes + length > mostBytesPerLine)
                throwInFileError("Too much hex data in line");
            const auto value = std::stoul(token, nullptr, 16);
            for (std::size_t i = 0; i < length; ++i)
                block.push_back(static_cast<std::uint8_t>(value >> 8 * i));
            bytes += length;
            text = skipSpace(end);
        }
        confirmed = true;
    }

    void putBlock()
    {
        if (!block.empty())
            sink.putRawData(sectionName.c_str(), blockStart, block.size(), block.data(),
                            section::Writable | section::OccupiesMemory | section::Executable, section::Data);
        block.clear();
    }

    FileInterface &file;
    const std::string &path;
    const std::string sectionName; // the file's extension: debuggers see the data and symbols in a section of this name
    LineReader reader;
    ObjectLoaderRawInterface &sink;
    const bool verbose;
    bool confirmed = false; // whether a valid line was found; until then, an error means that the file has another format
    std::uint32_t blockStart = 0;
    std::vector<std::uint8_t> block;
};

void ObjectLoaderFormatSpecificLoaderInType::load(FileInterface &file, ObjectLoaderRawInterface &sink, bool verbose)
{
    Load(file, sink, verbose).run();
}
