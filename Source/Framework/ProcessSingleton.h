#pragma once

#include <cstddef>
#include <string>
#include <typeinfo>

// Objects that exist once in a process, even when it has loaded several copies of this library. They must not depend on
// a copy's code staying loaded: no virtual functions.
class ProcessSingletonRegistry {
public:
    // The first copy that asks makes it; the others find it.
    static ProcessSingletonRegistry &instance();

    // Adds a reference to the object of that name, which is made if there is none. If its size differs, it comes from another build of the
    // library, and the process ends.
    void *acquire(const std::string &name, std::size_t size, void *(*make)());
    // True if this was the last reference: the caller has to delete the object.
    bool release(const std::string &name);

    struct Shared;

private:
    explicit ProcessSingletonRegistry(Shared &shared) : shared(shared) {}

    Shared &shared;
};

namespace ProcessSingleton {

template<class T>
T *acquire()
{
    return static_cast<T *>(ProcessSingletonRegistry::instance().acquire(typeid(T).name(), sizeof(T), []() -> void * { return new T; }));
}

// Points to the process's only T, which exists as long as such pointers do.
template<class T>
class Pointer {
public:
    Pointer() = default;
    ~Pointer()
    {
        if (ProcessSingletonRegistry::instance().release(typeid(T).name()))
            delete object;
    }
    Pointer(const Pointer &) = delete;
    Pointer &operator=(const Pointer &) = delete;

    T &operator*() const { return *object; }
    T *operator->() const { return object; }

private:
    T *const object = acquire<T>();
};

// The process's only T, which then exists until the process ends.
template<class T>
T &get()
{
    static T &object = *acquire<T>();
    return object;
}

} // namespace ProcessSingleton
