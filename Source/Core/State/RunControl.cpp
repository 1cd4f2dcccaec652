/*
 * Maps core run states to constant strings.
 */
#include "Core/State/RunControl.h"

#include <iterator>

const char *runStateName(CoreRunState state)
{
    // The entries follow the order of CoreRunState; numbers from 9 on give "INVALID".
    static constexpr const char *names[] = {"UNKNOWN", "RUNNING", "HALTED", "STANDBY_WFE", "STANDBY_WFI",
                                            "IN_RESET", "DORMANT", "SHUTDOWN", "BARRIER_WAIT"};
    const auto number = static_cast<std::uint32_t>(state);
    return number < std::size(names) ? names[number] : "INVALID";
}
