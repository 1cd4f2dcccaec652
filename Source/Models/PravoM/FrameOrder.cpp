/*
 * Turns a comma-separated list of register names and ranges into two lists of places in an
 * exception frame, one for general words and one for floating point. parseRegister() gives each
 * name a numeric code, parseFrameOrder() walks the codes of each range, and add() converts them to
 * places. An unknown name or a code that comes twice ends the parse with an exception.
 */
#include "Models/PravoM/FrameOrder.h"

#include <algorithm>
#include <charconv>
#include <optional>
#include <set>
#include <stdexcept>
#include <string_view>
#include <utility>
#include <vector>

namespace {

// Registers by number, then those that only have a name
enum Code : unsigned { StackPointer = 13, ProgramCounter = 15, Status = 60, ReturnAddress = 61, FirstFloat = 100, FloatStatus = 200, Predicates = 400 };
constexpr std::pair<std::string_view, unsigned> names[] = {
    {"PC", ProgramCounter}, {"SP", StackPointer}, {"CPSR", Status}, {"FPSCR", FloatStatus}, {"RETURN_ADDR", ReturnAddress}, {"PADDING", Predicates}, {"VPR", Predicates},
};
// The words of an exception frame from its lowest address on, then those of floating point
constexpr unsigned generalWords[] = {0, 1, 2, 3, 12, 14, ReturnAddress, Status};

std::optional<unsigned> parseRegister(std::string_view name)
{
    const auto numberBehindLetter = [name]() -> std::optional<unsigned> {
        unsigned number = 0;
        const bool isNumber = std::from_chars(name.data() + 1, name.data() + name.size(), number).ec == std::errc{};
        // Zero must be spelled "0", so "R0" is a register and "R00" is not.
        return isNumber && (number || name.substr(1) == "0") ? std::optional(number) : std::nullopt;
    };
    // The limit on the length lets "RETURN_ADDR" pass on to the table of names.
    if (name.starts_with('R') && name.size() < 4)
        return numberBehindLetter();
    // Comes before the test for S registers, because "SP" begins with the same letter.
    const auto found = std::ranges::find(names, name, &std::pair<std::string_view, unsigned>::first);
    if (found != std::end(names))
        return found->second;
    const auto number = name.starts_with('S') ? numberBehindLetter() : std::nullopt;
    return number ? std::optional(FirstFloat + *number) : std::nullopt;
}

void add(MProfileSettings::FrameOrder &order, unsigned code)
{
    constexpr unsigned callersFloats = 16, statusWord = 16, predicateWord = 17, firstUpperWord = 18, floats = 32;
    if (const auto word = std::ranges::find(generalWords, code); word != std::end(generalWords)) {
        order.general.push_back(static_cast<std::uint8_t>(word - generalWords));
        return;
    }
    // Wraps for codes below FirstFloat, which the next condition rejects before it looks at the
    // number.
    const unsigned number = code - FirstFloat;
    if (code < FirstFloat || (number >= floats && code != FloatStatus && code != Predicates))
        return; // exception frames don't contain it
    // Becomes true when a floating-point word comes before any general one, and then stays so.
    order.beginsWithFloatingPoint |= order.general.empty();
    // S0 to S15 take places 0 to 15, FPSCR 16, PADDING or VPR 17, and S16 to S31 take 18 to 33.
    const unsigned place = code == FloatStatus ? statusWord : code == Predicates ? predicateWord : number < callersFloats ? number : number - callersFloats + firstUpperWord;
    order.floatingPoint.push_back(static_cast<std::uint8_t>(place));
}

}

MProfileSettings::FrameOrder parseFrameOrder(const std::string &parameter, std::string text)
{
    const auto refuse = [&parameter](const char *why) { throw std::runtime_error(parameter + " param error:" + why); };
    std::erase(text, ' ');
    MProfileSettings::FrameOrder order;
    std::set<unsigned> seen;
    // An empty text gives an empty order. After a trailing comma there is one more, empty item,
    // which is refused as an invalid name.
    for (std::size_t begin = 0; begin <= text.size() && !text.empty();) {
        const std::size_t end = std::min(text.find(',', begin), text.size());
        const std::string_view item = std::string_view(text).substr(begin, end - begin);
        const std::size_t dash = item.find('-');
        const auto first = parseRegister(item.substr(0, dash)), last = dash == item.npos ? first : parseRegister(item.substr(dash + 1));
        if (!first || !last)
            refuse(dash == item.npos ? "Invalid Register name" : "Invalid Register names");
        // Ranges may run downwards: "R3-R0" adds 3, 2, 1, 0.
        const int step = *last < *first ? -1 : 1;
        for (unsigned code = *first;; code += step) {
            // Registers that add() skips count as seen too, as R4 to R11 do in "R0-R12". PADDING
            // and VPR share a code, so a list can't have both.
            if (!seen.insert(code).second)
                refuse("Duplicate Register names");
            add(order, code);
            if (code == *last)
                break;
        }
        begin = end + 1;
    }
    return order;
}
