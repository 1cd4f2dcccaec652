#pragma once

#include <cstdint>

namespace zorvane {

// Base of every service that is found by name and revision.
class CAInterface {
public:
    virtual ~CAInterface() = default;

    // The interface offered under the name in the requested revision or a newer one, else null.
    // Where found is given it receives the revision offered.
    virtual CAInterface *ObtainInterface(const char *name, std::uint32_t revision, std::uint32_t *found) = 0;
};

} // namespace zorvane
