#include "Codec/Categories.h"

#include <cstdio>
#include <string>
#include <vector>

// The names of the categories of instructions, and of the operations in each. Tables and the disassembler refer to operations by these
// names.

namespace Icodec {

namespace {

constexpr struct {
    const char *gimop; // name of the major opcode, such as "gimop_dp_imm"
    std::string_view operationSet; // for the text that stands for numbers without an operation
    std::string_view operations;
} categories[] = {
#define CATEGORY(name, gimop, operationSet, operations) {"gimop_" gimop, operationSet, operations},
#include "Codec/Categories.inc"
#undef CATEGORY
};

std::vector<std::string> split(std::string_view text)
{
    std::vector<std::string> parts;
    while (!text.empty()) {
        const std::size_t bar = text.find('|');
        parts.emplace_back(text.substr(0, bar));
        text.remove_prefix(bar == text.npos ? text.size() : bar + 1);
    }
    return parts;
}

// Names of hints by their numbers. Those without a name of their own are shown as "hint #0x..." or "dbg #0x...".
std::vector<std::string> hintNames()
{
    constexpr struct {
        unsigned number;
        const char *name;
    } named[] = {
        {0, "nop"},        {1, "yield"},     {2, "wfe"},        {3, "wfi"},        {4, "sev"},        {5, "sevl"},
        {7, "xpaclri"},    {8, "pacia1716"}, {10, "pacib1716"}, {12, "autia1716"}, {14, "autib1716"}, {16, "esb"},
        {17, "psb csync"}, {20, "csdb"},     {24, "paciaz"},    {25, "paciasp"},   {26, "pacibz"},    {27, "pacibsp"},
        {28, "autiaz"},    {29, "autiasp"},  {30, "autibz"},    {31, "autibsp"},
    };
    std::vector<std::string> names(256, "???");
    char text[16];
    for (unsigned number = 0; number < 256; number++) {
        if (number >= 128 && number < 240)
            continue;
        std::snprintf(text, sizeof text, number < 128 ? "hint #0x%x" : "dbg #0x%x",
                      number < 128 ? number : number - 240);
        names[number] = text;
    }
    for (const auto &hint : named)
        names[hint.number] = hint.name;
    return names;
}

struct OperationNames {
    std::vector<std::string> names;
    std::string beyond; // what operations with higher numbers are called
};

std::vector<OperationNames> makeOperationNames()
{
    std::vector<OperationNames> result;
    for (const auto &category : categories) {
        const std::string set(category.operationSet);
        result.push_back({split(category.operations), set.empty() ? "???" : "*Illegal*Generic" + set + "Operation"});
    }
    result[Hint].names = hintNames();
    result[Unrecognised].beyond = result[Unrecognised].names[0];
    return result;
}

const std::vector<OperationNames> &operationNames()
{
    static const std::vector<OperationNames> names = makeOperationNames();
    return names;
}

} // namespace

const char *categoryName(unsigned category)
{
    return category < categoryCount ? categories[category].gimop : "*Illegal*GenericMajorOpcode";
}

const char *genericEnumName(unsigned category, unsigned operation)
{
    if (category >= categoryCount)
        return "*Illegal*MajorOpcodeForMinorOpcode";
    const OperationNames &operations = operationNames()[category];
    return (operation < operations.names.size() ? operations.names[operation] : operations.beyond).c_str();
}

int findOperation(Category category, std::string_view name)
{
    const std::vector<std::string> &names = operationNames()[category].names;
    for (std::size_t operation = 0; operation < names.size(); operation++)
        if (names[operation] == name)
            return static_cast<int>(operation);
    return -1;
}

} // namespace Icodec
