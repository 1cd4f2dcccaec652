#pragma once

#include <stdexcept>

namespace kq {

// Instead of a value, users can ask some parameters for what these take. No model comes of that, but it is no error either:
// a host shows the text and ends well.
struct RequestedList : std::runtime_error {
    using std::runtime_error::runtime_error;
};

}
