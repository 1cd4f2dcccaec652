#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

class FileInterface;
class ObjectLoaderRawInterface;

// Helpers of the loaders for text formats.

// Reads a file from its beginning, line by line.
class LineReader {
public:
    explicit LineReader(FileInterface &file);

    // False at the end of the file. The line comes without its newline. Lines longer than the limit come in pieces.
    bool next(std::string &line, std::size_t limit = std::string::npos);
    // The number of the last line, counted from 1.
    int number() const { return lineNumber; }

private:
    FileInterface &file;
    std::vector<char> buffer;
    std::size_t position = 0, end = 0;
    int lineNumber = 0;
};

void trimWhitespace(std::string &text);
bool isHexText(std::string_view text);
// A name for the section of a text image: the extension of the file's name with its dot, or ".hex".
std::string sectionNameFromExtension(const std::string &path);

// Handles lines that all text formats have: empty ones, comments, and "L<address> <file>:<line>", which refers to source text. Returns
// false for all others.
bool takeCommonLine(const std::string &line, const LineReader &reader, const std::string &path,
                    const std::string &sectionName, const char *formatText, ObjectLoaderRawInterface &sink);
