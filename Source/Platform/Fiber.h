#pragma once

#include <cstddef>
#include <exception>
#include <functional>

namespace platform {

// A body with a stack of its own that runs on the host thread that resumes it, until it suspends itself:
// a switch costs a few nanoseconds and no system call.
class Fiber {
public:
    // The stack gets a guard page. Throws std::bad_alloc when there is no memory for it.
    Fiber(std::size_t stackSize, std::function<void()> body);
    // A body that has started but not finished is dropped: nothing on its stack is destroyed.
    ~Fiber();
    Fiber(const Fiber &) = delete;
    Fiber &operator=(const Fiber &) = delete;

    // Runs the body from where it left off; returns when it suspends or ends, or throws what ended it.
    void resume();
    // Called by the body: goes back to whoever resumed it.
    void suspend();

    bool finished() const { return done; }

private:
    static void start(Fiber *fiber) noexcept;

    std::function<void()> body;
    std::size_t stackSize;
    char *stack;
    void *own;         // stack pointer while suspended
    void *resumer = nullptr;
    bool done = false;
    std::exception_ptr failure;

    // What the address sanitizer wants to know of a stack switch.
    void *ownFakeStack = nullptr, *resumerFakeStack = nullptr;
    const void *resumerStack = nullptr;
    std::size_t resumerStackSize = 0;
};

} // namespace platform
