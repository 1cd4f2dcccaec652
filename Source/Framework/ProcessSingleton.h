#pragma once

#include <string>
#include <typeinfo>

// Objects that exist once in a process, even when it has loaded several copies of this library. They are never deleted
// and must not depend on a copy's code staying loaded: no virtual functions.
class ProcessSingletonRegistry {
public:
    // The first copy that asks makes it; the others find it.
    static ProcessSingletonRegistry &instance();

    // Null when there is none.
    void *find(const std::string &name, bool addReference);
    // Replaces an object of the same name.
    void add(const std::string &name, void *object);
    // True when this was the last reference and the entry is gone.
    bool release(const std::string &name);

    struct Shared;

private:
    explicit ProcessSingletonRegistry(Shared &shared) : shared(shared) {}

    Shared &shared;
};

class ProcessSingleton {
public:
    template<class T>
    static T &get()
    {
        auto &registry = ProcessSingletonRegistry::instance();
        if (void *found = registry.find(typeid(T).name(), true))
            return *static_cast<T *>(found);
        T *made = new T;
        registry.add(typeid(T).name(), made);
        return *made;
    }
};
