#pragma once

#include <cstdint>
#include <functional>
#include <utility>

namespace qx {

struct AddressRange;
struct MemoryAttributes;
class StoresInProgress;

// A core, as the units see it that carry out its memory accesses: they tell it when accesses begin and end, and how long they take.
class MemoryClient {
public:
    virtual ~MemoryClient() = default;

    // Whether the access, if it goes to a device, has to wait until other simulation threads have caught up with the core's time. Accesses
    // to memory never wait: which of them reach the bus at all depends on how much direct access has been granted before.
    virtual bool mustWaitForDevice(const MemoryAttributes &attributes) = 0;
    // Called around every transaction that reaches the bus. The time is the core's when the access starts; components that serve the access
    // add to it.
    virtual void beforeBusAccess(std::uint64_t &time) = 0;
    virtual void afterBusAccess(std::uint64_t time) = 0;
    // Called around whatever may let other threads run within an instruction: such a transaction, a table walk, writing the store buffer.
    // See MayWait.
    virtual void mayWait() = 0;
    virtual void goesOn() = 0;
    // Grows whenever the core goes on after others have run, who may have stored something: cores, or devices as time has passed.
    std::uint64_t turnsOfOthers = 0;
    // What all cores are storing. The core's own stores are noted there when they leave for the bus.
    StoresInProgress *stores = nullptr;
    // Whether plain stores wait in a write buffer before that. completeStores() returns when it is empty.
    bool delaysStores = false;
    virtual void completeStores() = 0;
    // Whether an instruction of the core is in progress, and may be using any mapping.
    virtual bool isWithinInstruction() const = 0;

    // Time. While timing annotation is off, these return 0 or do nothing.
    virtual void consumeTicks(std::uint64_t ticks) = 0;
    virtual std::uint64_t clampTime(std::uint64_t time) = 0;

    // Makes a change that can delete mappings, at once or at the end of an instruction that may be using them: tools ask for such changes
    // in callbacks, too.
    virtual void changeBetweenInstructions(std::function<void()> change) = 0;

    // Severity 0 is a warning.
    virtual void message(const char *text, int severity) = 0;

    // Gives up the access, so that the instruction is executed again when other threads have caught up. False if it can't be given up.
    virtual bool giveUpAccess() = 0;
};

// Makes the change at once if there is no core.
inline void changeBetweenInstructions(MemoryClient *core, std::function<void()> change)
{
    if (core)
        core->changeBetweenInstructions(std::move(change));
    else
        change();
}

// Marks a scope in which an instruction of the core may wait for memory while other threads run. Without a core it does nothing.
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
