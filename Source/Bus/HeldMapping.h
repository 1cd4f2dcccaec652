#pragma once

#include "Bus/MemoryMapping.h"

#include <memory>

namespace qx {

struct ReleaseMapping {
    void operator()(MemoryMapping *mapping) const { mapping->release(); }
};
// A translation for one access, released at the end of the scope.
using HeldMapping = std::unique_ptr<MemoryMapping, ReleaseMapping>;

}
