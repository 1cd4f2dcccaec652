#include "Framework/EventSource.h"

#include "Framework/ComponentTrace.h"
#include "Framework/EventClass.h"
#include "Framework/TracePrinter.h"

#include <algorithm>
#include <cassert>
#include <cstring>

namespace kq {

using namespace Vrex::v1;

EventSourceBase::EventSourceBase(std::string name, std::string description, std::span<const TraceField> fields)
    : isPrinted(TracePrinter::wanted()), active(isPrinted), name(std::move(name)), description(std::move(description))
{
    for (const auto &field : fields)
        addField(field);
}

EventSourceBase::~EventSourceBase()
{
    if (owner)
        owner->removeTraceSource(this);
}

void EventSourceBase::ownerIsGone()
{
    owner = nullptr;
    isPrinted = active = false;
}

std::uint32_t EventSourceBase::addField(const TraceField &field)
{
    std::uint32_t index = fields.size();
    fields.push_back(std::make_unique<KQEventFieldType>(*this, index, field));
    return index;
}

bool EventSourceBase::addFieldEnumValue(std::uint32_t field, std::uint32_t value, const char *valueName)
{
    return field < fields.size() && fields[field]->addEnumValue(value, valueName);
}

void EventSourceBase::addFieldEnumValuesLater(std::uint32_t field, std::function<void()> add)
{
    fields[field]->addEnumValuesLater(std::move(add));
}

std::uint32_t EventSourceBase::GetNumFields() const
{
    return fields.size();
}

const EventFieldType *EventSourceBase::FindField(const char *fieldName) const
{
    for (const auto &field : fields)
        if (!std::strcmp(field->GetName(), fieldName))
            return field.get();
    return nullptr;
}

const EventFieldType *EventSourceBase::GetField(std::uint32_t index) const
{
    return index < fields.size() ? fields[index].get() : nullptr;
}

std::uint32_t EventSourceBase::GetIndexInComponent()
{
    return owner ? owner->indexOf(name) : noTraceIndex;
}

EventClass *EventSourceBase::CreateEventClass(std::uint32_t fieldMask)
{
    for (const auto &eventClass : eventClasses)
        if (eventClass->GetFieldMask() == fieldMask)
            return eventClass.get();
    return eventClasses.emplace_back(std::make_unique<KQEventClass>(*this, fieldMask)).get();
}

std::uint32_t EventSourceBase::subscribedFieldMask() const
{
    std::uint32_t mask = isPrinted ? ~0u : 0;
    for (const auto &eventClass : eventClasses)
        mask |= eventClass->GetFieldMask();
    return mask;
}

bool EventSourceBase::isLastFieldWanted() const
{
    const std::uint32_t last = 1u << (fields.size() - 1);
    return isPrinted || std::ranges::any_of(eventClasses, [&](const auto &each) { return each->hasCallbacks() && each->GetFieldMask() & last; });
}

TraceStatus EventSourceBase::RegisterCounter32(std::uint32_t *counter)
{
    counters32.push_back(counter);
    updateActivation();
    return TraceOk;
}

TraceStatus EventSourceBase::RegisterCounter64(std::uint64_t *counter)
{
    counters64.push_back(counter);
    updateActivation();
    return TraceOk;
}

template<class Counter>
static bool removeCounter(std::vector<Counter *> &counters, Counter *counter)
{
    auto found = std::find(counters.begin(), counters.end(), counter);
    if (found == counters.end())
        return false;
    counters.erase(found);
    return true;
}

TraceStatus EventSourceBase::UnregisterCounter32(std::uint32_t *counter)
{
    if (!removeCounter(counters32, counter))
        return TraceNotFound;
    updateActivation();
    return TraceOk;
}

TraceStatus EventSourceBase::UnregisterCounter64(std::uint64_t *counter)
{
    if (!removeCounter(counters64, counter))
        return TraceNotFound;
    updateActivation();
    return TraceOk;
}

void EventSourceBase::addActiveFlag(std::uint8_t *mirror)
{
    if (!mirror)
        return;
    if (std::find(mirrors.begin(), mirrors.end(), mirror) == mirrors.end())
        mirrors.push_back(mirror);
    *mirror = active;
}

void EventSourceBase::updateActivation()
{
    const bool before = active;
    active = isPrinted || !counters32.empty() || !counters64.empty()
             || std::any_of(eventClasses.begin(), eventClasses.end(), [](const auto &eventClass) { return eventClass->hasCallbacks(); });
    subscriptionsChanged();
    if (active == before)
        return;
    for (auto *mirror : mirrors)
        *mirror = active;
    activationChanged(active);
}

TraceStatus EventSourceBase::dumpStateForClass(KQEventClass &, EventClass::Callback *, void *)
{
    return TraceRefused;
}

TraceStatus EventSourceBase::dumpValues(KQEventClass &eventClass, EventClass::Callback *callback, void *user, TraceValues values)
{
    callback(user, &eventClass, writeRecord(eventClass, values));
    return TraceOk;
}

void EventSourceBase::fireValues(TraceValues values)
{
    for (auto *counter : counters64)
        ++*counter;
    for (auto *counter : counters32)
        ++*counter;
    // Callbacks can create further classes, which only get the next event.
    for (std::size_t i = 0, count = eventClasses.size(); i < count; ++i)
        if (eventClasses[i]->hasCallbacks())
            eventClasses[i]->notify(writeRecord(*eventClasses[i], values));
    if (isPrinted)
        TracePrinter::instance().print(*this, values);
}

// A 16-bit length and the payload, cut to what the field allows. A text keeps its closing zero.
static void writeVariable(std::uint8_t *slot, const KQEventFieldType &field, const TraceValue &value)
{
    const std::uint16_t room = field.GetMaxSize();
    std::uint16_t length = 0;
    std::uint8_t *payload = slot + sizeof length;
    if (value.kind == TraceValue::Kind::Text && room) {
        const char *text = value.pointer ? static_cast<const char *>(value.pointer) : "";
        const std::size_t characters = strnlen(text, room - 1);
        std::memcpy(payload, text, characters);
        payload[characters] = 0;
        length = characters + 1;
    } else if (value.kind == TraceValue::Kind::Bytes) {
        length = std::min<std::uint32_t>(value.size, room);
        std::copy_n(static_cast<const std::uint8_t *>(value.pointer), length, payload);
    }
    std::memcpy(slot, &length, sizeof length);
}

static bool fits(const KQEventFieldType &field, TraceValue::Kind kind)
{
    using enum TraceValue::Kind;
    return field.GetSize() ? kind != Text && kind != Bytes : (kind == Text) == (field.GetKind() == FieldKind::Text);
}

const std::uint8_t *EventSourceBase::writeRecord(const KQEventClass &eventClass, TraceValues values)
{
    // All 8 bytes of a number are written, even for a shorter field. The next field overwrites the rest.
    const std::size_t room = eventClass.GetRecordSize() + sizeof(std::uint64_t);
    if (record.size() < room)
        record.resize(room);
    const std::uint16_t id = eventClass.GetId();
    std::memcpy(record.data(), &id, sizeof id);
    for (const auto &[field, offset, first, size] : eventClass.getSlots()) {
        const bool isWide = size > sizeof(std::uint64_t);
        const bool isGiven = values.size() > first + isWide && fits(*field, values.begin()[first].kind);
#ifdef __SANITIZE_ADDRESS__
        assert(isGiven); // the event's values have to match the source's fields
#endif
        const TraceValue none[] = {0, 0};
        const TraceValue *const value = isGiven ? values.begin() + first : none;
        std::uint8_t *const place = record.data() + offset;
        if (!size)
            writeVariable(place - sizeof(std::uint16_t), *field, *value);
        else
            std::memcpy(place, &value->number, sizeof value->number);
        if (isWide)
            std::memcpy(place + 8, &value[1].number, sizeof value->number);
    }
    return record.data();
}

} // namespace kq
