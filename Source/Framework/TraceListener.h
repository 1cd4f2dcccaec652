#pragma once

#include "Framework/TraceInterface.h"

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <span>
#include <string>
#include <vector>

namespace kq {

// One event of a trace source.
class TraceEvent {
public:
    // Where a field lies in the records of a class.
    struct Place {
        std::size_t offset = 0;
        std::size_t size = 0;
    };

    TraceEvent(const Vrex::v1::EventClass &eventClass, const void *record, const std::vector<Place> &places)
        : eventClass(eventClass)
        , record(static_cast<const std::uint8_t *>(record))
        , places(places)
    {
    }
    // The value of a number field, by its index among those that the listener names; 0 if the source doesn't have it.
    std::uint64_t number(int index) const;
    // The value of a number field; a field that the source doesn't have is 0.
    std::uint64_t number(const char *field) const;
    // The value of a text field, or the name of an enumeration's value; empty if the source doesn't have the field.
    std::string text(const char *field) const;
    // The value of a field of bytes, which is valid as long as the event.
    std::span<const std::uint8_t> bytes(const char *field) const;

private:
    const Vrex::v1::EventClass &eventClass;
    const std::uint8_t *record;
    const std::vector<Place> &places;
};

// Calls a function for each event of a source, as long as it lives. Only the fields that it names are recorded; without
// any, all are. It has to be destroyed before the component that has the source.
class TraceListener {
public:
    TraceListener(Vrex::v1::TraceSource &source, std::function<void(const TraceEvent &)> function,
                  std::initializer_list<const char *> fields = {});
    ~TraceListener();
    TraceListener(const TraceListener &) = delete;
    TraceListener &operator=(const TraceListener &) = delete;

private:
    static void received(void *user, const Vrex::v1::EventClass *eventClass, const void *record);

    Vrex::v1::EventClass *const eventClass;
    const std::function<void(const TraceEvent &)> function;
    std::vector<TraceEvent::Place> places; // of the named fields
};

} // namespace kq
