#pragma once

#include <cstdint>

// The security states of an M-profile core with the Security Extension. Arrays of what such a core has twice are indexed by these. Other
// cores only use the Secure element.
namespace msecurity {

enum State : std::uint32_t { Secure, NonSecure };
constexpr State states[] = {Secure, NonSecure};

}
