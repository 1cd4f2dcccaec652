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

static std::uint32_t maskOf(Vrex::v1::TraceSource &source, std::initializer_list<const char *> fields)
{
    std::uint32_t mask = 0;
    for (const char *name : fields)
        if (const Vrex::v1::EventFieldType *field = source.FindField(name))
            mask |= 1u << field->GetIndex();
    return fields.size() ? mask : ~mask;
}

TraceListener::TraceListener(Vrex::v1::TraceSource &source, std::function<void(const TraceEvent &)> function,
                             std::initializer_list<const char *> fields)
    : eventClass(source.CreateEventClass(maskOf(source, fields)))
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
