#pragma once

#include "Framework/CAInterface.h"

#include <map>
#include <string>

namespace kq {

class SimulationContext;

// "kq.ComponentRegistry": the shared objects of one simulation, found by name, with their reference counts.
class ComponentRegistry : public zorvane::CAInterface {
public:
    static constexpr const char *interfaceName = "kq.ComponentRegistry";

    // The simulation's registry; null when the context is null or has none.
    static ComponentRegistry *of(SimulationContext *context);

    virtual zorvane::CAInterface *findComponent(const char *name) = 0;
    virtual void registerComponent(const char *name, zorvane::CAInterface *component) = 0;
    virtual void unregisterComponent(const char *name) = 0;
    // Returns the new number of references to the component.
    virtual int addReference(const char *name, int delta) = 0;
};

// Objects that are registered under the name of an interface are also found by ObtainInterface().
class SimpleComponentRegistry : public ComponentRegistry {
public:
    CAInterface *ObtainInterface(const char *name, std::uint32_t revision, std::uint32_t *found) override;

    zorvane::CAInterface *findComponent(const char *name) override;
    void registerComponent(const char *name, zorvane::CAInterface *component) override;
    void unregisterComponent(const char *name) override;
    int addReference(const char *name, int delta) override;

private:
    struct Entry {
        zorvane::CAInterface *component;
        int references;
    };

    std::map<std::string, Entry, std::less<>> components;
};

} // namespace kq
