#pragma once

namespace kq {
class Component;
}

namespace qx {

// A request on its way from a master port to the next unit. There should be one: people are told when a second one gets it, too.
class Arrival {
public:
    Arrival(const void *request, const kq::Component &master, bool &isReported);
    ~Arrival();
    Arrival(const Arrival &) = delete;
    Arrival &operator=(const Arrival &) = delete;

    // Called by the unit that the request reaches.
    static void note(const void *request, const kq::Component &unit);

private:
    const void *const request;
    const kq::Component &master;
    const kq::Component *first = nullptr;
    bool &isReported;
    Arrival *earlier, *later = nullptr; // of any request: one may wait while others travel
};

}
