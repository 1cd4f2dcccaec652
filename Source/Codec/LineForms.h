#pragma once

#include "Codec/Categories.h"
#include "Codec/RecordTerms.h"

#include <algorithm>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

namespace Icodec {

// The text of the instructions in some categories, a row of LineForms32.inc or LineForms64.inc: plain text, and items in braces that print
// parts of the record. The mnemonic is printed first, unless the first item prints it. The first blank fills up to the operand column.
struct LineForm {
    std::string_view categories, text;
};

template <class Line> struct LineItem {
    std::string_view name;
    void (*print)(Line &);
};

template <class Line> class LineForms {
public:
    // heads are items that can stand first, and print the mnemonic with a suffix, another mnemonic, or the whole line.
    LineForms(std::span<const LineForm> rows, std::span<const LineItem<Line>> heads, std::span<const LineItem<Line>> items)
        : forms(categoryCount)
    {
        for (const LineForm &row : rows) {
            const std::vector<Step> steps = parse(row.text, heads, items);
            for (std::string_view categories = row.categories; !categories.empty();)
                forms[findCategory(takePart(categories))] = steps;
        }
    }

    // Prints the instruction. Returns false if its category has no row.
    bool print(Line &line) const
    {
        const unsigned category = line.record.category;
        if (category >= categoryCount || forms[category].empty())
            return false;
        for (const Step &step : forms[category])
            step.print ? step.print(line) : line.text(step.text);
        return true;
    }

private:
    // A part of the text: a function that prints an item, or plain text where the function is null.
    struct Step {
        void (*print)(Line &);
        std::string_view text;
    };

    static std::vector<Step> parse(std::string_view rest, std::span<const LineItem<Line>> heads,
                                   std::span<const LineItem<Line>> items)
    {
        const auto find = [](std::span<const LineItem<Line>> list, std::string_view name) {
            const auto found = std::find_if(list.begin(), list.end(), [&](const auto &row) { return row.name == name; });
            return found == list.end() ? nullptr : found->print;
        };
        const auto takeName = [&rest] {
            const std::string_view name = rest.substr(1, rest.find('}') - 1);
            rest.remove_prefix(name.size() + 2);
            return name;
        };
        std::vector<Step> steps{{[](Line &line) { line.mnemonic(); }, {}}};
        if (rest.starts_with('{')) {
            const std::string_view all = rest;
            if (auto *head = find(heads, takeName()))
                steps[0].print = head;
            else
                rest = all;
        }
        bool inOperands = false;
        while (!rest.empty()) {
            if (rest[0] == '{') {
                const std::string_view name = takeName();
                auto *print = find(items, name);
                if (!print)
                    throw std::logic_error("no such item: " + std::string(name));
                steps.push_back({print, {}});
            } else if (rest[0] == ' ' && !inOperands) {
                steps.push_back({[](Line &line) { line.column(); }, {}});
                inOperands = true;
                rest.remove_prefix(1);
            } else {
                const std::size_t end = std::min(rest.size(), rest.find_first_of(inOperands ? "{" : "{ "));
                steps.push_back({nullptr, rest.substr(0, end)});
                rest.remove_prefix(end);
            }
        }
        return steps;
    }

    std::vector<std::vector<Step>> forms;
};

} // namespace Icodec
