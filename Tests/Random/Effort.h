#pragma once

#include <cstdlib>
#include <ranges>

// A number that whoever runs the tests sets in the environment.
inline unsigned randomSetting(const char *name, unsigned usually)
{
    const char *const wanted = std::getenv(name);
    return wanted ? static_cast<unsigned>(std::strtoul(wanted, nullptr, 0)) : usually;
}

// How many cases a test of random input tries: few usually, as many as RANDOM_CASES says for a long search.
inline unsigned randomCases(unsigned usually) { return randomSetting("RANDOM_CASES", usually); }

// Their seeds. RANDOM_SEED=N tries that one again, and with RANDOM_CASES those from there on.
inline auto randomSeeds(unsigned usually)
{
    const unsigned first = randomSetting("RANDOM_SEED", 0);
    return std::views::iota(first, first + randomCases(std::getenv("RANDOM_SEED") ? 1 : usually));
}
