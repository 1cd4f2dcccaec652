#pragma once

#include "Codec/Categories.h"
#include "Codec/GenericInstruction.h"

#include <cstdint>
#include <string_view>
#include <vector>

namespace Icodec {

// A term in tables about records: a name and, after ":", the cases in which it counts. These can be some operations ("rn:=bfi|ubfx", by
// name or number), all but some ("rn:!bfc"), or a condition ("rs:byRegister"; see RecordTerms.cpp). "&" joins several.
class RecordTerm {
public:
    // Throws std::invalid_argument for an unknown condition. Operations that the category lacks are ignored.
    RecordTerm(Category category, std::string_view text);

    bool holds(const GenericInstruction &record) const
    {
        for (bool (*condition)(const GenericInstruction &) : conditions)
            if (!condition(record))
                return false;
        if (operations.empty())
            return true;
        for (std::uint8_t operation : operations)
            if (operation == record.operation)
                return !exceptOperations;
        return exceptOperations;
    }

    std::string_view name;

private:
    std::vector<bool (*)(const GenericInstruction &)> conditions;
    std::vector<std::uint8_t> operations;
    bool exceptOperations = false;
};

// Finds a category by the name of its enumerator. Throws std::invalid_argument if there is none.
Category findCategory(std::string_view name);

// Removes the text before the first separator, and the separator, and returns that text.
inline std::string_view takePart(std::string_view &text, char separator = ' ')
{
    const std::string_view part = text.substr(0, text.find(separator));
    text.remove_prefix(part.size() < text.size() ? part.size() + 1 : text.size());
    return part;
}

// Calls visit(category, term) for each term of a row about several categories, all separated by blanks.
template <class Visitor> void visitTerms(std::string_view categories, std::string_view terms, Visitor &&visit)
{
    while (!categories.empty()) {
        const Category category = findCategory(takePart(categories));
        for (std::string_view rest = terms; !rest.empty();)
            visit(category, RecordTerm(category, takePart(rest)));
    }
}

} // namespace Icodec
