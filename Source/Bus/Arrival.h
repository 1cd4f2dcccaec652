#pragma once

#include <utility>

namespace kq {
class Component;
}

namespace qx {

// Checks that a request from a master port reaches only one unit. A second one means that the platform has connected the port to several
// slaves: a warning says so. The request knows it meanwhile.
class Arrival {
public:
    template <class Request>
    Arrival(Request &request, const kq::Component &master, bool &isReported)
        : master(master)
        , isReported(isReported)
        , current(request.arrival)
        , earlier(std::exchange(request.arrival, this))
    {
    }
    ~Arrival() { current = earlier; }
    Arrival(const Arrival &) = delete;
    Arrival &operator=(const Arrival &) = delete;

    // Called by the unit that the request reaches.
    template <class Request>
    static void note(const Request &request, const kq::Component &unit)
    {
        if (request.arrival)
            request.arrival->note(unit);
    }

private:
    void note(const kq::Component &unit);

    const kq::Component &master;
    const kq::Component *first = nullptr;
    bool &isReported;
    Arrival *&current, *const earlier;
};

}
