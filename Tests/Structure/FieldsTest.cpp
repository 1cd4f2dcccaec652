/*
 * Takes the names of data members from a few headers, then goes over the text of the whole source
 * tree and marks each name as written, read or both. The declarations are cut out of the headers
 * first, so that neither a declaration nor its default value counts as a use. The names must be
 * complete before the search for uses begins, because words that aren't known by then are passed
 * over. All of it works on plain text and knows nothing of scopes or types.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cctype>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <regex>
#include <string>
#include <string_view>
#include <unordered_map>

// Searches the source code for fields of configuration records that no code writes, or no code reads: they would say something untrue about
// a core or an interrupt controller. Fields are told apart by their names alone, so that those of one name count as one.

namespace {

// A name listed here is excused from both checks, for writes and for reads. It must still be
// declared in one of the headers, or the last loop of the test fails.
const std::map<std::string, const char *> exceptions = {
    {"physicalAddressSizes", "is written through a reference"},
    {"isOfT32", "is given by its place"},
    {"log2Alignment", "is given by its place"},
    {"managesFlags", "is given by its place"},
    {"cryptoRoutines", "a plug-in writes them"},
    {"oneSource", "a plug-in writes it"},
    {"oneSourceAlt", "a plug-in writes it"},
    {"twoSource", "a plug-in writes it"},
    {"twoSourceImmediate", "a plug-in writes it"},
    {"twoSourceTwoImmediates", "a plug-in writes it"},
    {"threeSource", "a plug-in writes it"},
};

struct Uses {
    bool isWritten = false, isRead = false;
};
using Fields = std::unordered_map<std::string, Uses>;

// A string literal shrinks to its closing quote, and a comment to the newline behind it. That
// newline has to stay, since takeFields recognizes a declaration by the line break in front of it.
std::string readCode(const std::filesystem::path &file)
{
    std::ifstream stream(file);
    std::string text{std::istreambuf_iterator<char>(stream), {}}, code;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text.compare(i, 2, "//") == 0)
            i = std::min(text.find('\n', i), text.size() - 1);
        if (text[i] == '"')
            while (++i < text.size() && text[i] != '"' && text[i] != '\n')
                i += text[i] == '\\';
        code += text[i];
    }
    return code;
}

bool isOfWord(char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '_'; }

// Collects the names of fields that a header declares, and removes the declarations from its code.
void takeFields(std::string &code, Fields &fields)
{
    // The space in the lookahead keeps the pattern from giving back part of the indentation and so
    // slipping past the excluded keywords. Without its details, "bool isWritten = false, isRead =
    // false;" becomes "bool isWritten , isRead ;", where the first name is found by the type
    // before it and the second by the comma.
    static const std::regex constant(R"(\bconstexpr [^;{]*;)"), declaration(R"(\n +(?! |return|using|constexpr|static|friend|enum|struct|class|extern|explicit|virtual)[^\n(]*;)"),
        details(R"(<[^<>]*>|\{[^{}]*\}|\[[^\]]*\]|=[^,;]*)"), name(R"([\w>*&:] +[*&]?([a-z]\w*) *(?=[,;])|, *[*&]?([a-z]\w*) *(?=[,;]))");
    code = std::regex_replace(code, constant, "");
    std::string rest;
    auto end = code.cbegin();
    for (std::sregex_iterator found(code.begin(), code.end(), declaration), none; found != none; ++found) {
        // The second pass removes brackets that had others inside them, as in a map of vectors.
        const std::string names = std::regex_replace(std::regex_replace(found->str(), details, ""), details, "");
        for (std::sregex_iterator each(names.begin(), names.end(), name); each != none; ++each)
            fields[(*each)[1].matched ? (*each)[1] : (*each)[2]];
        rest.append(end, (*found)[0].first);
        end = (*found)[0].second;
    }
    // The matches point into the code, so it mustn't change before the loop is over.
    code = rest.append(end, code.cend());
}

void noteUses(std::string_view code, Fields &fields)
{
    const auto at = [&](std::size_t place) { return place < code.size() ? code[place] : '\0'; };
    for (std::size_t begin = 0, end; begin < code.size(); begin = end + 1) {
        for (end = begin; isOfWord(at(end)); ++end) {}
        const auto field = end == begin ? fields.end() : fields.find(std::string(code.substr(begin, end - begin)));
        if (field == fields.end())
            continue;
        // The field may be followed by an index or a member. What comes after that tells whether it is written.
        std::size_t next = end;
        bool hasMember = false;
        // Letters are only skipped after a dot: "sizes[2] = 5" stops at the equals sign,
        // "field.set(1)" at the parenthesis.
        for (; at(next) == '[' || at(next) == '.' || std::isspace(static_cast<unsigned char>(at(next))) || (hasMember && isOfWord(at(next))); ++next) {
            hasMember |= at(next) == '.';
            if (at(next) == '[')
                next = std::min(code.find(']', next), code.size());
        }
        const bool isAssigned = at(next) == '{' || (at(next) == '=' && at(next + 1) != '=') || (std::string_view("|&+-^").find(at(next)) != std::string_view::npos && at(next + 1) == '=');
        std::size_t scope = begin;
        while (scope > 0 && (isOfWord(at(scope - 1)) || at(scope - 1) == ':'))
            --scope;
        const bool isNamed = scope != begin && scope > 0 && at(scope - 1) == '&', isCalled = hasMember && at(next) == '('; // &Record::field, field.resize(...)
        // A pointer to a member and a call of a method may both read and change the field, so they
        // count as both. A plain or compound assignment counts as a write alone.
        field->second.isWritten |= isAssigned || isNamed || isCalled;
        field->second.isRead |= !isAssigned || isNamed || isCalled;
    }
}

}

TEST(Fields, AreWrittenAndHeeded)
{
    const std::filesystem::path sources = QUORIN_ROOT "/Source";
    Fields fields;
    std::map<std::filesystem::path, std::string> headers;
    const auto add = [&](const std::filesystem::path &header) { takeFields(headers[header] = readCode(header), fields); };
    for (const auto &file : std::filesystem::directory_iterator(sources / "Features"))
        if (file.path().extension() == ".h")
            add(file.path());
    for (const char *const header : {"Memory/VMSA/TranslationRegisters.h", "GIC/Configuration.h"})
        add(sources / header);
    // If the patterns no longer fitted the headers, the loop over the fields would have little to
    // check and would pass. This bound turns that into a failure.
    EXPECT_GT(fields.size(), 600u);
    for (const auto &file : std::filesystem::recursive_directory_iterator(sources))
        if (file.is_regular_file())
            noteUses(headers.contains(file.path()) ? headers[file.path()] : readCode(file.path()), fields);
    for (const auto &[name, uses] : fields) {
        EXPECT_TRUE(uses.isWritten || exceptions.contains(name)) << name << " is never written";
        EXPECT_TRUE(uses.isRead || exceptions.contains(name)) << name << " is never read";
    }
    for (const auto &[name, reason] : exceptions)
        EXPECT_TRUE(fields.contains(name)) << name << " (" << reason << ") isn't there any more: delete the exception";
}
