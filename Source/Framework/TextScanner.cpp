// Reads words, numbers and lists from short texts, such as the values of parameters. The scanner skips the spaces around what it reads,
// except in take().

#include "Framework/TextScanner.h"

#include <cerrno>
#include <cstdlib>

static constexpr std::string_view whitespace = " \t\n";

static bool isSpace(char character)
{
    return whitespace.find(character) != std::string_view::npos;
}

void TextScanner::skipWhitespace()
{
    while (!atEnd() && isSpace(text[next]))
        ++next;
}

bool TextScanner::take(char character)
{
    if (atEnd() || text[next] != character)
        return false;
    ++next;
    return true;
}

std::string_view TextScanner::nextToken()
{
    skipWhitespace();
    const std::size_t start = next;
    while (!atEnd() && !isSpace(text[next]))
        ++next;
    const auto token = text.substr(start, next - start);
    skipWhitespace();
    return token;
}

std::optional<std::uint64_t> TextScanner::parseNumberToken(bool allowTrailing)
{
    skipWhitespace();
    const std::size_t start = next;
    const std::string token(nextToken());
    char *end;
    errno = 0;
    const std::uint64_t value = std::strtoull(token.c_str(), &end, 0);
    const std::size_t length = end - token.c_str();
    if (length == 0 || errno || (length != token.size() && !allowTrailing)) {
        next = start;
        return std::nullopt;
    }
    if (length != token.size())
        next = start + length;
    return value;
}

TextScanner::KeyValueItem TextScanner::parseKeyValue(std::string_view separators)
{
    const std::size_t separator = text.find_first_of(separators, next);
    if (separator != std::string_view::npos) {
        TextScanner item(text.substr(0, separator), next);
        KeyValueItem result = item.parseKeyValue();
        next = item.next;
        if (item.atEnd()) {
            result.separator = text[separator];
            next = separator + 1;
        }
        return result;
    }

    auto takeWord = [this](bool endsAtEquals) {
        skipWhitespace();
        const std::size_t start = next;
        while (!atEnd() && !isSpace(text[next]) && !(endsAtEquals && text[next] == '='))
            ++next;
        const auto word = text.substr(start, next - start);
        skipWhitespace();
        return word;
    };
    KeyValueItem result;
    result.key = takeWord(true);
    result.hasEquals = take('=');
    if (result.hasEquals)
        result.value = takeWord(false);
    return result;
}

// The separator is only skipped if a number follows.
std::optional<std::uint64_t> TextScanner::parseNumberAfter(char separator)
{
    const std::size_t start = next;
    auto value = take(separator) ? parseNumberToken(true) : std::nullopt;
    if (!value)
        next = start;
    return value;
}

void TextScanner::parseNumberList(std::vector<std::uint64_t> &values)
{
    for (auto value = parseNumberToken(true); value; value = parseNumberAfter(','))
        values.push_back(*value);
}

void TextScanner::parseNumberRanges(std::vector<std::pair<std::uint64_t, std::uint64_t>> &ranges)
{
    for (auto low = parseNumberToken(true); low; low = parseNumberAfter(',')) {
        const auto high = parseNumberAfter('-');
        ranges.emplace_back(*low, high.value_or(*low));
        if (!high && !atEnd() && text[next] == '-')
            return;
    }
}

std::vector<std::string> splitString(std::string_view text, std::string_view delimiters, bool skipEmpty)
{
    std::vector<std::string> pieces;
    if (text.empty())
        return pieces;
    for (std::size_t start = 0, end; start <= text.size(); start = end + 1) {
        end = std::min(text.find_first_of(delimiters, start), text.size());
        if (end != start || !skipEmpty)
            pieces.emplace_back(text.substr(start, end - start));
    }
    return pieces;
}

std::string_view trimWhitespace(std::string_view text)
{
    const std::size_t start = text.find_first_not_of(whitespace);
    return start == std::string_view::npos ? std::string_view() : text.substr(start, text.find_last_not_of(whitespace) + 1 - start);
}

std::size_t replaceAll(std::string &text, std::string_view search, std::string_view replacement)
{
    std::size_t count = 0;
    if (search.empty())
        return count;
    for (std::size_t at = 0; (at = text.find(search, at)) != std::string::npos; at += replacement.size(), ++count)
        text.replace(at, search.size(), replacement);
    return count;
}

static bool takeIdentifier(std::string_view &text)
{
    auto isLetter = [](char character) { return (character | 32) >= 'a' && (character | 32) <= 'z'; };
    std::size_t length = 0;
    while (length < text.size() && (isLetter(text[length]) || text[length] == '_' || (length && text[length] >= '0' && text[length] <= '9')))
        ++length;
    text.remove_prefix(length);
    return length;
}

bool isQualifiedMemberName(std::string_view text)
{
    while (takeIdentifier(text)) {
        if (text.starts_with("::")) {
            text.remove_prefix(2);
        } else if (text.starts_with('.')) {
            text.remove_prefix(1);
            return takeIdentifier(text) && text.empty();
        } else {
            return false;
        }
    }
    return false;
}
