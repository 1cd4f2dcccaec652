#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Reads small structured texts, such as parameter values, piece by piece. Spaces, tabs and line feeds separate words
// and mean nothing else. What can't be read stays: the position tells where.
class TextScanner {
public:
    explicit TextScanner(std::string_view text, std::size_t start = 0) : text(text), next(start) {}

    bool atEnd() const { return next >= text.size(); }
    std::size_t position() const { return next; }
    void skipWhitespace();
    // Takes the character if it is the very next one: spaces before it aren't skipped.
    bool take(char character);

    // The next word, empty at the end. Takes the space after it too.
    std::string_view nextToken();
    // An unsigned number in decimal, octal or hexadecimal; "-1" is the largest. It must be the whole word unless text
    // may trail it.
    std::optional<std::uint64_t> parseNumberToken(bool allowTrailing = false);

    struct KeyValueItem {
        std::string_view key, value;
        bool hasEquals = false;
        char separator = 0; // that ended the item
    };
    // "key = value" or "key", up to one of the separators.
    KeyValueItem parseKeyValue(std::string_view separators = {});

    // Numbers joined by commas, appended to the list.
    void parseNumberList(std::vector<std::uint64_t> &values);
    // The same, each a number or "low-high".
    void parseNumberRanges(std::vector<std::pair<std::uint64_t, std::uint64_t>> &ranges);

private:
    std::optional<std::uint64_t> parseNumberAfter(char separator);

    std::string_view text;
    std::size_t next;
};

// The pieces between the delimiters.
std::vector<std::string> splitString(std::string_view text, std::string_view delimiters, bool skipEmpty);
std::string_view trimWhitespace(std::string_view text);
// Returns the number of replacements; what was put in isn't searched again.
std::size_t replaceAll(std::string &text, std::string_view search, std::string_view replacement);
// Identifiers joined by "::", a full stop, an identifier: "QOR::qx.QXBus".
bool isQualifiedMemberName(std::string_view text);
