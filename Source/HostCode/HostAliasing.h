#pragma once

#include <cstddef>

// On some hosts, a load has to wait for a store just before it if the lowest bits of both addresses are equal. The data that translated
// code uses most is aligned to this, so that speed doesn't depend on where it happens to lie.
constexpr std::size_t hostAliasing = 1024;
