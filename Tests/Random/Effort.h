#pragma once

#include <cstdlib>

// How many cases a test of random input tries: few usually, as many as RANDOM_CASES says for a long search.
inline unsigned randomCases(unsigned usually)
{
    const char *const wanted = std::getenv("RANDOM_CASES");
    return wanted ? static_cast<unsigned>(std::strtoul(wanted, nullptr, 0)) : usually;
}
