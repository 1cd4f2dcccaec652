#pragma once

#include <string>

namespace platform {

// A function of a shared library, which is loaded for good. Throws std::runtime_error with the reason when there is no such library,
// or it lacks the function.
void *loadFunction(const std::string &library, const char *function);

// This library stays in the process, even when those who have loaded it give it up.
void keepLoaded();

}
