#include "Bus/Arrival.h"

#include "Framework/Component.h"

#include <cstdio>

namespace qx {

void Arrival::note(const kq::Component &unit)
{
    if (!first)
        first = &unit;
    else if (!std::exchange(isReported, true))
        std::fprintf(stderr, "WARNING: BusDiscovery: Illegal bus fan out detected master=%s slave=%s node=%s\n", master.getHierarchicalName().c_str(),
                     first->getHierarchicalName().c_str(), unit.getHierarchicalName().c_str());
}

}
