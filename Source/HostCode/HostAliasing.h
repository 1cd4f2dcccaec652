#pragma once

#include <cstddef>

// A load whose address has the same lowest bits as that of a store just before it has to wait for it on some hosts. What translated code
// uses most is aligned by them, so that chance doesn't decide which loads that are.
constexpr std::size_t hostAliasing = 1024;
