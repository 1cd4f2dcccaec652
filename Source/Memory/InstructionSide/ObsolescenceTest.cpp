#include "Memory/InstructionSide/ObsolescenceTest.h"

#include "Framework/BitFieldAssignments.h"

#include <sstream>
#include <stdexcept>
#include <vector>

ObsolescenceTest::ObsolescenceTest(const std::optional<std::string> &text)
{
    if (!text)
        return;
    std::ostringstream mistakes;
    std::vector<BitFieldAssignment> assignments;
    if (parseBitFieldAssignments(mistakes, *text, assignments).ok)
        for (const BitFieldAssignment &assignment : assignments) {
            const auto &[left, right] = assignment;
            const char *const mistake = left.msb || right.msb                       ? "Parse error in : "
                                        : left.name.text != "percent_turn_invalid" ? "Didn't understand : "
                                        : !right.name.number                       ? "Couldn't convert rhs to a value : "
                                        : *right.name.number > 100                 ? "RHS must be <= 100 : "
                                                                                   : nullptr;
            if (mistake)
                mistakes << mistake << assignment << '\n';
            else
                percent = static_cast<std::uint32_t>(*right.name.number);
        }
    if (const std::string message = mistakes.str(); !message.empty())
        throw std::runtime_error("FAILED TO PARSE ENVIRONMENT VARIABLE KORVEX_ZQ3ISIDEPAGESTATECONFIG:-\n" + message);
}

bool ObsolescenceTest::turnsObsolete()
{
    if (percent == 0)
        return false;
    constexpr std::uint64_t bits48 = (std::uint64_t{1} << 48) - 1;
    state = (state * 0x5DEECE66D + 11) & bits48;
    return (state >> 17) % 100 < percent;
}
