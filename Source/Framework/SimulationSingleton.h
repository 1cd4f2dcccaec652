#pragma once

#include "Framework/ComponentRegistry.h"

#include <string>
#include <typeinfo>

namespace kq {

// An object that the components of one simulation share. The first user creates it, the last one destroys it.
template<class T>
class SimulationSingleton {
public:
    explicit SimulationSingleton(SimulationContext *context) : components(ComponentRegistry::of(context))
    {
        if (components)
            shared = static_cast<Holder *>(components->findComponent(name().c_str()));
        if (!shared) {
            shared = new Holder;
            if (components)
                components->registerComponent(name().c_str(), shared);
        }
        if (components)
            components->addReference(name().c_str(), 1);
    }

    ~SimulationSingleton()
    {
        if (components) {
            if (components->addReference(name().c_str(), -1) != 0)
                return;
            components->unregisterComponent(name().c_str());
        }
        delete shared;
    }

    SimulationSingleton(const SimulationSingleton &) = delete;
    SimulationSingleton &operator=(const SimulationSingleton &) = delete;

    T &operator*() const { return shared->object; }
    T *operator->() const { return &shared->object; }

private:
    struct Holder : zorvane::CAInterface {
        CAInterface *ObtainInterface(const char *, std::uint32_t, std::uint32_t *) override { return nullptr; }
        T object;
    };

    static std::string name()
    {
        std::string name = "SingletonRegistry.";
        return name += typeid(T).name();
    }

    ComponentRegistry *const components;
    Holder *shared = nullptr;
};

} // namespace kq
