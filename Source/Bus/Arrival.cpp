#include "Bus/Arrival.h"

#include "Framework/Component.h"

#include <cstdio>
#include <unordered_map>
#include <utility>

namespace qx {

// By request, for one may wait while others travel.
static thread_local std::unordered_map<const void *, Arrival *> travelling;

Arrival::Arrival(const void *request, const kq::Component &master, bool &isReported)
    : request(request)
    , master(master)
    , isReported(isReported)
    , outer(std::exchange(travelling[request], this))
{
}

Arrival::~Arrival()
{
    if (outer)
        travelling[request] = outer;
    else
        travelling.erase(request);
}

void Arrival::note(const void *request, const kq::Component &unit)
{
    const auto found = travelling.find(request);
    if (found == travelling.end())
        return;
    Arrival &arrival = *found->second;
    if (!arrival.first)
        arrival.first = &unit;
    else if (!std::exchange(arrival.isReported, true))
        std::fprintf(stderr, "WARNING: BusDiscovery: Illegal bus fan out detected master=%s slave=%s node=%s\n", arrival.master.getHierarchicalName().c_str(),
                     arrival.first->getHierarchicalName().c_str(), unit.getHierarchicalName().c_str());
}

}
