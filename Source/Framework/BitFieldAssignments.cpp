// Parses lists of assignments between bit fields, such as "attr[3:0]=user[7:4],percent=50".

#include "Framework/BitFieldAssignments.h"

#include "Framework/TextScanner.h"

#include <algorithm>
#include <string>

namespace {

struct Mistake {
    std::size_t position;
    const char *message;
};

BitFieldSpan makeSpan(std::string_view text)
{
    text = trimWhitespace(text);
    return {text, TextScanner(text.substr(0, text.find_first_of(" \t\n"))).parseNumberToken()};
}

class Parser {
public:
    Parser(std::string_view text, std::size_t start) : text(text), next(start) {}

    BitFieldAssignment parseAssignment()
    {
        BitFieldAssignment assignment;
        assignment.left = parseField();
        if (next == text.size())
            throw Mistake{next, "Expected '=' but found end of string!"};
        if (!accept('='))
            throw Mistake{next, "Expected '='"};
        assignment.right = parseField();
        return assignment;
    }

    // Takes the next character if it is this one. White space isn't skipped.
    bool accept(char character)
    {
        if (next == text.size() || text[next] != character)
            return false;
        ++next;
        return true;
    }

    std::size_t position() const { return next; }

private:
    void skipWhitespace() { next = std::min(text.find_first_not_of(" \t\n", next), text.size()); }

    BitFieldRef parseField()
    {
        BitFieldRef field;
        skipWhitespace();
        const std::size_t nameStart = next;
        next = std::min(text.find_first_of(" \t\n[]=,", next), text.size());
        field.name = makeSpan(text.substr(nameStart, next - nameStart));
        skipWhitespace();
        std::size_t msbStart = next, lsbStart = next;
        if (accept('[')) {
            field.msb = parseBound(msbStart);
            if (accept(':'))
                field.lsb = parseBound(lsbStart);
            if (!accept(']'))
                throw Mistake{text.size(), "Expected ']'"};
            skipWhitespace();
        }
        if (field.name.text.empty())
            throw Mistake{nameStart, "Expected a field name"};
        if (field.msb && field.msb->text.empty())
            throw Mistake{msbStart, "Field's MSB expression should be non-zero in length"};
        if (field.lsb && field.lsb->text.empty())
            throw Mistake{lsbStart, "Field's LSB expression should be non-zero in length"};
        return field;
    }

    // Reads a bit number, up to the colon or closing bracket after it. Any text is taken, even with brackets in it: callers check whether it
    // is a number.
    BitFieldSpan parseBound(std::size_t &start)
    {
        skipWhitespace();
        start = next;
        for (unsigned depth = 0; next != text.size(); ++next) {
            if (text[next] == '[')
                ++depth;
            else if (text[next] == ']' && depth-- == 0)
                break;
            else if (text[next] == ':' && depth == 0)
                break;
        }
        return makeSpan(text.substr(start, next - start));
    }

    const std::string_view text;
    std::size_t next;
};

std::ostream &operator<<(std::ostream &stream, const BitFieldSpan &span)
{
    return span.number ? stream << *span.number : stream << span.text;
}

} // namespace

BitFieldParse parseBitFieldAssignments(std::ostream &errors, std::string_view text, std::vector<BitFieldAssignment> &assignments, std::size_t start)
{
    Parser parser(text, start);
    try {
        do {
            assignments.push_back(parser.parseAssignment());
        } while (parser.accept(','));
        return {true, parser.position()};
    } catch (const Mistake &mistake) {
        errors << mistake.message << ":-\n    " << text << "\n    " << std::string(mistake.position, ' ') << "^-- HERE\n";
        return {false, mistake.position};
    }
}

std::ostream &operator<<(std::ostream &stream, const BitFieldRef &field)
{
    stream << field.name;
    if (!field.msb)
        return stream;
    stream << '[' << *field.msb;
    if (field.lsb)
        stream << ':' << *field.lsb;
    return stream << ']';
}

std::ostream &operator<<(std::ostream &stream, const BitFieldAssignment &assignment)
{
    return stream << assignment.left << '=' << assignment.right;
}
