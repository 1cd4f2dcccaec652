// The fields of trace sources, and the subscriptions with which tools receive some of them.

#include "Framework/EventClass.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstring>
#include <utility>

namespace kq {

using namespace Vrex::v1;

KQEventFieldType::KQEventFieldType(EventSourceBase &source, std::uint32_t index, const TraceField &field)
    : source(source), index(index), name(field.name), description(field.description), kind(field.kind), size(field.size),
      maxSize(field.maxSize ? field.maxSize : field.size)
{
    enumValues.reserve(field.names.size());
    for (const auto &[value, valueName] : field.names)
        addEnumValue(value, valueName);
}

bool KQEventFieldType::addEnumValue(std::uint32_t value, const char *valueName)
{
    auto place = std::lower_bound(enumValues.begin(), enumValues.end(), value, [](const auto &entry, std::uint32_t wanted) { return entry.first < wanted; });
    if (place != enumValues.end() && place->first == value)
        return false;
    enumValues.emplace(place, value, valueName);
    return true;
}

void KQEventFieldType::completeEnumValues() const
{
    if (addMissing)
        std::exchange(addMissing, nullptr)();
}

std::uint32_t KQEventFieldType::GetNumEnumValues() const
{
    completeEnumValues();
    return enumValues.size();
}

EnumName KQEventFieldType::GetEnumValue(std::uint32_t position) const
{
    completeEnumValues();
    return {enumValues[position].first, enumValues[position].second.c_str()};
}

const char *KQEventFieldType::FindEnumName(std::uint32_t value) const
{
    completeEnumValues();
    auto place = std::lower_bound(enumValues.begin(), enumValues.end(), value, [](const auto &entry, std::uint32_t wanted) { return entry.first < wanted; });
    return place != enumValues.end() && place->first == value ? place->second.c_str() : nullptr;
}

namespace {

std::uint16_t nextClassId()
{
    static std::atomic<std::uint16_t> next = 1; // shared by simulations in all threads
    return next++;
}

} // namespace

KQEventClass::KQEventClass(EventSourceBase &source, std::uint32_t fieldMask)
    : source(source), fieldMask(fieldMask), id(nextClassId()), recordSize(sizeof id)
{
    std::uint32_t value = 0;
    for (const auto &field : source.fields) {
        if (fieldMask >> field->GetIndex() & 1) {
            const std::uint64_t lengthSize = field->GetSize() ? 0 : sizeof(std::uint16_t);
            slots.push_back({field.get(), recordSize + lengthSize, value, field->GetSize()});
            recordSize += field->recordSize();
        }
        value += field->valueCount();
    }
}

std::uint32_t KQEventClass::GetNumFields() const
{
    return std::popcount(fieldMask);
}

const EventFieldType *KQEventClass::GetField(std::uint32_t position) const
{
    return position < slots.size() ? slots[position].field : nullptr;
}

std::uint32_t KQEventClass::FindFieldPosition(const char *name) const
{
    for (std::uint32_t i = 0; i < slots.size(); ++i)
        if (!std::strcmp(slots[i].field->GetName(), name))
            return i;
    return noTraceIndex;
}

std::uint64_t KQEventClass::GetFieldOffset(std::uint32_t position) const
{
    return position < slots.size() ? slots[position].offset : 0;
}

bool KQEventClass::hasCallbacks() const
{
    return std::any_of(subscribers.begin(), subscribers.end(), [](const Subscriber &subscriber) { return subscriber.callback; });
}

TraceStatus KQEventClass::RegisterCallback(Callback *callback, void *user)
{
    subscribers.push_back({callback, user});
    source.updateActivation();
    return TraceOk;
}

TraceStatus KQEventClass::UnregisterCallback(Callback *callback, void *user)
{
    auto found = std::find(subscribers.begin(), subscribers.end(), Subscriber{callback, user});
    if (found == subscribers.end())
        return TraceNotFound;
    if (notifying) {
        *found = {};
        anyLeft = true;
    } else
        subscribers.erase(found);
    source.updateActivation();
    return TraceOk;
}

TraceStatus KQEventClass::DumpState(Callback *callback, void *user)
{
    return source.dumpStateForClass(*this, callback, user);
}

void KQEventClass::notify(const void *record)
{
    ++notifying;
    // Tools that subscribe during the loop only get the next event.
    for (std::size_t i = 0, count = subscribers.size(); i < count; ++i)
        if (auto [callback, user] = subscribers[i]; callback)
            callback(user, this, record);
    if (--notifying == 0 && std::exchange(anyLeft, false))
        std::erase(subscribers, Subscriber{});
}

} // namespace kq
