#pragma once

#include <cstddef>
#include <exception>
#include <functional>

namespace platform {

// A function with a stack of its own, such as a thread of the simulation's scheduler. It runs on the host thread that resumes it, until it
// suspends itself. A switch costs a few nanoseconds and no system call.
class Fiber {
public:
    // The stack gets a guard page. Throws std::bad_alloc when there is no memory for it.
    Fiber(std::size_t stackSize, std::function<void()> body);
    // If the function has started but not returned, its stack is freed without running any destructors.
    ~Fiber();
    Fiber(const Fiber &) = delete;
    Fiber &operator=(const Fiber &) = delete;

    // Runs the function from where it was suspended. Returns when it suspends itself or ends, or throws the exception that ended it.
    void resume();
    // Called by the function, to return from resume().
    void suspend();

    bool finished() const { return done; }

private:
    static void start(Fiber *fiber) noexcept;

    std::function<void()> body;
    std::size_t stackSize;
    char *stack;
    void *own;               // the function's stack pointer while it is suspended
    void *resumer = nullptr; // stack pointer of resume() meanwhile
    bool done = false;
    std::exception_ptr failure;

    // The exceptions that the function is handling, and how many are on their way to a handler. The C++ run-time keeps them for each host
    // thread, in this form. While the function runs, those of the caller of resume() are here.
    struct Exceptions {
        void *caught = nullptr;
        unsigned uncaught = 0;
    } exceptions;

    // Needed by the address sanitizer when stacks are switched.
    void *ownFakeStack = nullptr, *resumerFakeStack = nullptr;
    const void *resumerStack = nullptr;
    std::size_t resumerStackSize = 0;
};

} // namespace platform
