#pragma once

#include <string>

namespace platform {

// Loads a shared library for the rest of the process, and returns one of its functions. Throws std::runtime_error with the reason if that
// fails.
void *loadFunction(const std::string &library, const char *function);

// Keeps this library in the process, even if whoever loaded it unloads it.
void keepLoaded();

}
