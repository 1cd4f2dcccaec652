#include "Framework/TraceListener.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace kq {

namespace {

TraceEvent::Place find(const Vrex::v1::EventClass &eventClass, const char *field)
{
    const std::uint32_t position = eventClass.FindFieldPosition(field);
    if (position == Vrex::v1::noTraceIndex)
        return {};
    return {eventClass.GetFieldOffset(position), std::min<std::size_t>(eventClass.GetField(position)->GetSize(), sizeof(std::uint64_t))};
}

std::uint64_t valueAt(const std::uint8_t *record, const TraceEvent::Place &place)
{
    // Records are long enough to read 8 bytes from every field.
    std::uint64_t value;
    std::memcpy(&value, record + place.offset, sizeof value);
    return place.size ? value & ~std::uint64_t{0} >> (64 - 8 * place.size) : 0;
}

} // namespace

std::uint64_t TraceEvent::number(int index) const
{
    return valueAt(record, places[static_cast<std::size_t>(index)]);
}

std::uint64_t TraceEvent::number(const char *field) const
{
    return valueAt(record, find(eventClass, field));
}

std::string TraceEvent::text(const char *field) const
{
    const std::uint32_t position = eventClass.FindFieldPosition(field);
    if (position == Vrex::v1::noTraceIndex)
        return {};
    if (const Vrex::v1::EventFieldType &type = *eventClass.GetField(position); type.GetKind() == Vrex::v1::FieldKind::Enumeration) {
        const std::uint64_t value = number(field);
        const char *const name = type.FindEnumName(static_cast<std::uint32_t>(value));
        return name ? name : std::to_string(value);
    }
    return reinterpret_cast<const char *>(record + eventClass.GetFieldOffset(position));
}

std::span<const std::uint8_t> TraceEvent::bytes(const char *field) const
{
    const std::uint32_t position = eventClass.FindFieldPosition(field);
    if (position == Vrex::v1::noTraceIndex)
        return {};
    const std::uint8_t *const payload = record + eventClass.GetFieldOffset(position);
    std::uint16_t length = eventClass.GetField(position)->GetSize();
    if (!length)
        std::memcpy(&length, payload - sizeof length, sizeof length);
    return {payload, length};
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
    for (const char *name : fields)
        places.push_back(find(*eventClass, name));
    eventClass->RegisterCallback(received, this);
}

TraceListener::~TraceListener()
{
    eventClass->UnregisterCallback(received, this);
}

void TraceListener::received(void *user, const Vrex::v1::EventClass *eventClass, const void *record)
{
    const auto *const listener = static_cast<TraceListener *>(user);
    listener->function(TraceEvent(*eventClass, record, listener->places));
}

} // namespace kq
