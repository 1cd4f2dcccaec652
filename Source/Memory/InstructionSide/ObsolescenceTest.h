#pragma once

#include <cstdint>
#include <optional>
#include <string>

// For tests of the simulator: translated code that is looked for counts as obsolete at random, and is written anew.
class ObsolescenceTest {
public:
    // "percent_turn_invalid=20": how often, and never without a text. Throws std::runtime_error for other ones.
    explicit ObsolescenceTest(const std::optional<std::string> &text);

    bool turnsObsolete();

private:
    std::uint32_t percent = 0;
    std::uint64_t state = 0x1234ABCD330E;
};
