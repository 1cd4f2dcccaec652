#include "Host/TraceListener.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace host {

std::uint64_t TraceEvent::number(const char *field) const
{
    const std::uint32_t position = eventClass.FindFieldPosition(field);
    if (position == Vrex::v1::noTraceIndex)
        return 0;
    std::uint64_t value = 0;
    const std::size_t size = std::min<std::size_t>(eventClass.GetField(position)->GetSize(), sizeof value);
    std::memcpy(&value, record + eventClass.GetFieldOffset(position), size);
    return value;
}

std::string TraceEvent::text(const char *field) const
{
    const std::uint32_t position = eventClass.FindFieldPosition(field);
    if (position == Vrex::v1::noTraceIndex)
        return {};
    return reinterpret_cast<const char *>(record + eventClass.GetFieldOffset(position));
}

TraceListener::TraceListener(Vrex::v1::TraceSource &source, std::function<void(const TraceEvent &)> function)
    : eventClass(source.CreateEventClass(~std::uint32_t{0}))
    , function(std::move(function))
{
    eventClass->RegisterCallback(received, this);
}

TraceListener::~TraceListener()
{
    eventClass->UnregisterCallback(received, this);
}

void TraceListener::received(void *user, const Vrex::v1::EventClass *eventClass, const void *record)
{
    static_cast<TraceListener *>(user)->function(TraceEvent(*eventClass, record));
}

} // namespace host
