#pragma once

#include <stdexcept>

namespace kq {

// Thrown if the user has asked for a list of a parameter's possible values, in place of setting one. No model is created, but this is no
// error: the host shows the text and ends successfully.
struct RequestedList : std::runtime_error {
    using std::runtime_error::runtime_error;
};

}
