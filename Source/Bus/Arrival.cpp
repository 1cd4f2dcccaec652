#include "Bus/Arrival.h"

#include "Framework/Component.h"

#include <cstdio>
#include <utility>

namespace qx {

static thread_local Arrival *latest = nullptr;

Arrival::Arrival(const void *request, const kq::Component &master, bool &isReported)
    : request(request)
    , master(master)
    , isReported(isReported)
    , earlier(std::exchange(latest, this))
{
    if (earlier)
        earlier->later = this;
}

Arrival::~Arrival()
{
    (later ? later->earlier : latest) = earlier;
    if (earlier)
        earlier->later = later;
}

void Arrival::note(const void *request, const kq::Component &unit)
{
    Arrival *arrival = latest;
    while (arrival && arrival->request != request)
        arrival = arrival->earlier;
    if (!arrival)
        return;
    if (!arrival->first)
        arrival->first = &unit;
    else if (!std::exchange(arrival->isReported, true))
        std::fprintf(stderr, "WARNING: BusDiscovery: Illegal bus fan out detected master=%s slave=%s node=%s\n", arrival->master.getHierarchicalName().c_str(),
                     arrival->first->getHierarchicalName().c_str(), unit.getHierarchicalName().c_str());
}

}
