#pragma once

#include <cstdint>
#include <functional>
#include <utility>

namespace qx {

struct MemoryAttributes;

// The core as those see it who carry out its accesses: told of the time that they take.
class MemoryClient {
public:
    virtual ~MemoryClient() = default;

    // Whether the others should first come as far as the core is, were this an access to a device. For memory it never waits: whether
    // such accesses reach the bus at all depends on what the host has found out before.
    virtual bool mustWaitForDevice(const MemoryAttributes &attributes) = 0;
    // Around every transaction that reaches the bus. The time is the core's when the access starts;
    // whoever serves the access adds to it.
    virtual void beforeBusAccess(std::uint64_t &time) = 0;
    virtual void afterBusAccess(std::uint64_t time) = 0;
    // Around whatever may let others run within an instruction: such a transaction, a walk, stores that have waited. See MayWait.
    virtual void mayWait() = 0;
    virtual void goesOn() = 0;
    // It may be using any mapping: whoever asks is called by its instruction, or while that waits for memory.
    virtual bool isWithinInstruction() const = 0;

    // Time. All of it is 0 or does nothing while timing annotation is off.
    virtual void consumeTicks(std::uint64_t ticks) = 0;
    virtual std::uint64_t clampTime(std::uint64_t time) = 0;

    // What takes mappings or the like away waits for the end of an instruction that may be using them: tools ask for it in callbacks, too.
    virtual void changeBetweenInstructions(std::function<void()> change) = 0;

    // Severity 0 is a warning.
    virtual void message(const char *text, int severity) = 0;

    // The core is to wait: the access is given up, and its instruction executed once more when the others have come. False where it can't.
    virtual bool giveUpAccess() = 0;
};

// At once where there is no core.
inline void changeBetweenInstructions(MemoryClient *core, std::function<void()> change)
{
    if (core)
        core->changeBetweenInstructions(std::move(change));
    else
        change();
}

// As long as this exists, an instruction of the core may wait for memory, and others run. Without a core it does nothing.
class MayWait {
public:
    explicit MayWait(MemoryClient *core) : core(core)
    {
        if (core)
            core->mayWait();
    }
    ~MayWait()
    {
        if (core)
            core->goesOn();
    }
    MayWait(const MayWait &) = delete;
    MayWait &operator=(const MayWait &) = delete;

private:
    MemoryClient *const core;
};

} // namespace qx
