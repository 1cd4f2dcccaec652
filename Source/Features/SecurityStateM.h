#pragma once

#include <cstdint>

// The security states of an M-profile core with the Security Extension, which is in one of them. What such a core has
// twice is indexed by them; other cores only have what is Secure.
namespace msecurity {

enum State : std::uint32_t { Secure, NonSecure };
constexpr State states[] = {Secure, NonSecure};

}
