/*
 * Keeps a core's trace components in one list that is searched by index or by name. The core's own
 * component comes first and belongs to the caller; those that addTraceComponent() creates belong
 * to this object.
 */
#include "Debug/CoreTraceInterface.h"

#include "Framework/Version.h"

#include <algorithm>

CoreTraceInterface::CoreTraceInterface(zorvane::CAInterface &owner, kq::ComponentTrace &core)
    : owner(owner)
    , components{{"", &core}}
{
}

kq::ComponentTrace &CoreTraceInterface::addTraceComponent(const char *name, const char *typeName)
{
    if (kq::ComponentTrace *const known = findTraceComponent(name))
        return *known;
    // A deque doesn't move its elements when it grows at the end, so the pointers kept in
    // components stay valid.
    components.push_back({name, &added.emplace_back(typeName, quorinVersion)});
    return added.back();
}

const char *CoreTraceInterface::getTraceComponentName(std::int32_t index)
{
    // Points into the list's own string, so don't keep it beyond the next addTraceComponent(),
    // which may move the strings.
    return getTraceComponent(index) ? components[index].name.c_str() : nullptr;
}

kq::ComponentTrace *CoreTraceInterface::findTraceComponent(const char *name)
{
    const auto found = name ? std::ranges::find(components, name, &Component::name) : components.end();
    return found == components.end() ? nullptr : found->trace;
}

kq::ComponentTrace *CoreTraceInterface::getTraceComponent(std::int32_t index)
{
    return index >= 0 && index < getTraceComponentCount() ? components[index].trace : nullptr;
}

zorvane::CAInterface *CoreTraceInterface::ObtainInterface(const char *name, std::uint32_t revision, std::uint32_t *found)
{
    return owner.ObtainInterface(name, revision, found);
}
