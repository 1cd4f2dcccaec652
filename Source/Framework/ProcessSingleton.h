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

    // Adds a reference to the object of that name; makes the object when there is none. An object of another size is
    // another build's, which ends the process.
    void *acquire(const std::string &name, std::size_t size, void *(*make)());
    // True when this was the last reference: the object is the caller's.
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

// Lives from its first pointer to its last.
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

// Lives as long as the process.
template<class T>
T &get()
{
    static T &object = *acquire<T>();
    return object;
}

} // namespace ProcessSingleton
