#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

class FileInterface;
class ObjectLoaderRawInterface;

// What the loaders of text formats share.

// Reads a file from its beginning, line by line.
class LineReader {
public:
    explicit LineReader(FileInterface &file);

    // False at the end of the file. The newline is not part of the line; a line beyond the limit comes in pieces.
    bool next(std::string &line, std::size_t limit = std::string::npos);
    // Of the line that came last; the first is 1.
    int number() const { return lineNumber; }

private:
    FileInterface &file;
    std::vector<char> buffer;
    std::size_t position = 0, end = 0;
    int lineNumber = 0;
};

void trimWhitespace(std::string &text);
bool isHexText(std::string_view text);
// The extension of the file's name with its dot, or ".hex".
std::string sectionNameFromExtension(const std::string &path);

// Takes an empty line, a comment, or a line "L<address> <file>:<line>" that refers to source text.
// False for everything else, which is for the format to read.
bool takeCommonLine(const std::string &line, const LineReader &reader, const std::string &path,
                    const std::string &sectionName, const char *formatText, ObjectLoaderRawInterface &sink);
