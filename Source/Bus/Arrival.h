#pragma once

namespace kq {
class Component;
}

namespace qx {

// Checks that a request from a master port reaches only one unit. A second one means that the platform has connected the port to several
// slaves: a warning says so.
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
    Arrival *earlier, *later = nullptr; // the thread's arrivals: one request may wait while others travel
};

}
