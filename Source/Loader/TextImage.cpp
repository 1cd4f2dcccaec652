// Helpers of the loaders for text formats.

#include "Loader/TextImage.h"

#include "Loader/FileInterface.h"
#include "Loader/ObjectLoader.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>

namespace {

constexpr const char *whitespace = " \t\r\n\v\f";

} // namespace

LineReader::LineReader(FileInterface &file)
    : file(file)
    , buffer(0x10000)
{
    file.rewind();
}

bool LineReader::next(std::string &line, std::size_t limit)
{
    line.clear();
    for (bool started = false;; started = true) {
        if (position == end) {
            position = 0;
            end = file.read(buffer.data(), buffer.size());
            if (end == 0) {
                if (!file.eof())
                    throwSystemError("fgets");
                lineNumber += started;
                return started;
            }
        }
        const auto first = buffer.begin() + position;
        const std::size_t most = std::min(end - position, limit - line.size());
        const std::size_t length = std::find(first, first + most, '\n') - first;
        line.append(first, first + length);
        position += length;
        const bool newline = position < end && buffer[position] == '\n';
        if (newline || line.size() == limit) {
            position += newline;
            ++lineNumber;
            return true;
        }
    }
}

void trimWhitespace(std::string &text)
{
    text.erase(text.find_last_not_of(whitespace) + 1);
    text.erase(0, text.find_first_not_of(whitespace));
}

bool isHexText(std::string_view text)
{
    return std::all_of(text.begin(), text.end(), [](unsigned char c) { return std::isxdigit(c); });
}

std::string sectionNameFromExtension(const std::string &path)
{
    const std::size_t dot = path.rfind('.'), slash = path.rfind('/');
    const std::size_t name = slash == std::string::npos ? 0 : slash + 1;
    return dot == std::string::npos || dot <= name ? ".hex" : path.substr(dot);
}

bool takeCommonLine(const std::string &line, const LineReader &reader, const std::string &path,
                    const std::string &sectionName, const char *formatText, ObjectLoaderRawInterface &sink)
{
    if (line.empty() || line[0] == ';' || line[0] == '#')
        return true;
    if (line[0] != 'L')
        return false;

    char *rest;
    const std::uint64_t address = std::strtoull(line.c_str() + 1, &rest, 16);
    std::string reference = rest;
    trimWhitespace(reference);
    const std::size_t colon = reference.find(':');
    if (colon == std::string::npos || colon + 1 == reference.size()
        || !std::isdigit(static_cast<unsigned char>(reference[colon + 1])))
        std::printf("%s:%d: warning: malformatted L-Record in %s file\n", path.c_str(), reader.number(), formatText);
    else
        sink.putSourceReference(address, sectionName.c_str(), reference.substr(0, colon).c_str(),
                                std::atoi(reference.c_str() + colon + 1));
    return true;
}
