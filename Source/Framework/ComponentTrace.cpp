#include "Framework/ComponentTrace.h"

#include "Framework/EnvironmentVariables.h"
#include "Framework/EventSource.h"

#include <algorithm>
#include <cstring>

namespace kq {

ComponentTrace::ProviderMaker *ComponentTrace::makeProvider = nullptr;

ComponentTrace::ComponentTrace(std::string typeName, std::string version)
    : typeName(std::move(typeName)), version(std::move(version)),
      showHidden(EnvironmentVariables::getNumber("KORVEX_SHOW_HIDDEN_TRACE_SOURCES") != 0)
{
}

ComponentTrace::~ComponentTrace()
{
    for (const List *const list : {&published, &hidden})
        for (EventSourceBase *const source : list->sources)
            source->ownerIsGone();
}

void ComponentTrace::List::add(EventSourceBase *source)
{
    sources.push_back(source);
    isSorted = false;
}

void ComponentTrace::List::remove(EventSourceBase *source)
{
    // Searches from the end, since members are destroyed in the opposite order.
    const auto found = std::find(sources.rbegin(), sources.rend(), source);
    if (found != sources.rend())
        sources.erase(std::next(found).base());
}

const std::vector<EventSourceBase *> &ComponentTrace::List::sorted()
{
    if (!isSorted)
        std::sort(sources.begin(), sources.end(), [](auto *a, auto *b) { return std::strcmp(a->GetName(), b->GetName()) < 0; });
    isSorted = true;
    return sources;
}

std::uint32_t ComponentTrace::List::find(const char *name)
{
    const auto &list = sorted();
    auto found = std::lower_bound(list.begin(), list.end(), name, [](auto *source, const char *wanted) { return std::strcmp(source->GetName(), wanted) < 0; });
    return found != list.end() && !std::strcmp((*found)->GetName(), name) ? found - list.begin() : Vrex::v1::noTraceIndex;
}

// Takes the source out of its former registry, if it has one.
static void moveTo(ComponentTrace *registry, EventSourceBase *source)
{
    if (ComponentTrace *const former = source->getOwner())
        former->removeTraceSource(source);
    source->setOwner(registry);
}

void ComponentTrace::addTraceSource(EventSourceBase *source)
{
    moveTo(this, source);
    published.add(source);
}

void ComponentTrace::addHiddenTraceSource(EventSourceBase *source)
{
    moveTo(this, source);
    (showHidden ? published : hidden).add(source);
}

void ComponentTrace::removeTraceSource(EventSourceBase *source)
{
    published.remove(source);
    hidden.remove(source);
}

void ComponentTrace::addOwnedTraceSource(EventSourceBase *source)
{
    owned.emplace_back(source);
    addTraceSource(source);
}

// Adds a hidden source.
void ComponentTrace::addOwnedTraceSourceByVisibility(EventSourceBase *source)
{
    owned.emplace_back(source);
    addHiddenTraceSource(source);
}

void ComponentTrace::setComponentInfo(std::string newInstanceName, std::string newTypeName, std::string newVersion)
{
    instanceName = std::move(newInstanceName);
    typeName = std::move(newTypeName);
    version = std::move(newVersion);
}

void ComponentTrace::beginPrinting()
{
    for (List *const list : {&published, &hidden})
        for (EventSourceBase *const source : list->sources)
            source->beginPrinting();
}

std::uint32_t ComponentTrace::indexOf(const std::string &name)
{
    return published.find(name.c_str());
}

Vrex::v1::TraceSource *ComponentTrace::FindTraceSource(const char *name)
{
    for (auto *list : {&published, &hidden})
        if (auto index = list->find(name); index != Vrex::v1::noTraceIndex)
            return list->sources[index];
    return nullptr;
}

Vrex::v1::TraceSource *ComponentTrace::GetTraceSource(std::uint32_t index)
{
    return published.sorted()[index];
}

zorvane::CAInterface *ComponentTrace::ObtainInterface(const char *name, std::uint32_t revision, std::uint32_t *found)
{
    constexpr struct {
        const char *name;
        std::uint32_t revision;
    } offers[] = {{"ComponentTraceInterface1", 2}, {"kq.ComponentTrace", 0}};
    for (const auto &offer : offers)
        if (std::strcmp(name, offer.name) == 0 && revision <= offer.revision) {
            if (found)
                *found = offer.revision;
            return this;
        }
    if (makeProvider && !provider)
        std::call_once(isProvided, [this] { ownProvider = makeProvider(*this); });
    zorvane::CAInterface *const other = provider ? provider : ownProvider.get();
    return other ? other->ObtainInterface(name, revision, found) : nullptr;
}

} // namespace kq
