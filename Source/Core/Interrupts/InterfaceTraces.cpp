#include "Core/Interrupts/InterfaceTraces.h"

#include "Framework/ComponentTrace.h"
#include "Framework/TraceFields.h"

#include <algorithm>

namespace GICv3 {

namespace {

using kq::TraceField;
using kq::fields::boolean;
using kq::fields::choice;
using kq::fields::number;

constexpr TraceField text(const char *name, std::uint16_t length, const char *description) { return {name, description, kq::FieldKind::Text, 0, length}; }

constexpr TraceField bytes(const char *name, std::uint16_t length, const char *description) { return {name, description, kq::FieldKind::Unsigned, 0, length}; }

constexpr kq::EnumName writeNames[] = {{8, "UpstreamWrite"}}, writtenNames[] = {{0, "PhysicalInterfaceEnables"}, {1, "VirtualInterfaceEnables"}, {2, "PriorityChanged"}};
constexpr kq::EnumName commandNames[] = {
    {1, "Set"}, {3, "Clear"}, {4, "Quiesce"}, {6, "VSet"}, {7, "VClear"}, {8, "DownstreamWrite"}, {9, "GenerateSGIAcknowledge"},
    {10, "DeactivateAcknowledge"}, {11, "UpstreamWriteAcknowledge"}, {12, "ActivateAcknowledge"},
};

const struct {
    const char *name, *description;
    std::vector<TraceField> fields;
} rows[] = {
#define EVENT(id, name, description, ...) {name, description, {__VA_ARGS__}},
#include "Core/Interrupts/InterfaceEvents.inc"
#undef EVENT
};

}

void InterfaceTraces::publish(kq::ComponentTrace &registry)
{
    for (std::size_t i = 0; i < sources.size(); ++i) {
        sources[i] = std::make_unique<kq::EventSourceBase>(rows[i].name, rows[i].description, rows[i].fields);
        registry.addTraceSource(sources[i].get());
    }
}

void InterfaceTraces::forget()
{
    handled.clear();
    waiting.clear();
}

void InterfaceTraces::took(const Handled &interrupt, bool isOnly)
{
    if (isOnly) // software has ended the others by clearing active priorities
        handled.clear();
    handled.push_back(interrupt);
}

InterfaceTraces::Handled InterfaceTraces::ended(std::uint32_t id, bool isLatest)
{
    const auto found = isLatest ? handled.rbegin() : std::ranges::find(handled.rbegin(), handled.rend(), id, &Handled::id);
    if (found == handled.rend())
        return {id};
    const Handled result = *found;
    handled.erase(std::next(found).base());
    return result;
}

std::optional<InterfaceTraces::Handled> InterfaceTraces::dropped(Group group, unsigned first, unsigned count)
{
    const auto found = std::ranges::find_if(handled, [&](const Handled &interrupt) { return interrupt.group == group && interrupt.priority - first < count; });
    return found == handled.end() ? std::nullopt : std::optional(ended(found->id, false));
}

std::optional<Group> InterfaceTraces::deactivated(std::uint32_t id)
{
    const auto found = waiting.extract(id);
    return found ? std::optional(found.mapped()) : std::nullopt;
}

}
