#pragma once

#include <cstdint>
#include <optional>
#include <string>

// For tests of the simulator: treats some of the translated code that is looked up as obsolete, at random, so that it is translated again.
class ObsolescenceTest {
public:
    // The text "percent_turn_invalid=20" says how often; without a text, it never happens. Throws std::runtime_error for other texts.
    explicit ObsolescenceTest(const std::optional<std::string> &text);

    bool turnsObsolete();

private:
    std::uint32_t percent = 0;
    std::uint64_t state = 0x1234ABCD330E;
};
