#pragma once

#include <cstdlib>
#include <ranges>

// A number from an environment variable, or "usually" if it isn't set.
inline unsigned randomSetting(const char *name, unsigned usually)
{
    const char *const wanted = std::getenv(name);
    return wanted ? static_cast<unsigned>(std::strtoul(wanted, nullptr, 0)) : usually;
}

// The seeds of a test's random cases. For a long search, set RANDOM_CASES in the environment. RANDOM_SEED=N repeats the case with that seed,
// and the following ones if RANDOM_CASES is set, too.
inline auto randomSeeds(unsigned usually)
{
    const unsigned first = randomSetting("RANDOM_SEED", 0);
    return std::views::iota(first, first + randomSetting("RANDOM_CASES", std::getenv("RANDOM_SEED") ? 1 : usually));
}
