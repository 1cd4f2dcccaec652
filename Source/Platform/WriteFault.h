#pragma once

#include <cstdint>

namespace platform {

// Calls the function on the thread that wrote to a page without the right to, and lets it try again when the answer is
// true. A write that the function doesn't know is tried again a few times, since another thread may have given the
// right meanwhile, and goes to the next handler in the end.
void handleWriteFaults(bool (*handler)(std::uintptr_t address));

} // namespace platform
