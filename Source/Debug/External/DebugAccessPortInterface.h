#pragma once

#include "Framework/CAInterface.h"

#include <cstddef>
#include <cstdint>

struct DebugAccessAttributes {
    bool isPrivileged = true, isNonSecure = false, isInstruction = false, hasExtendedSecurity = false;
};

// By this interface, a debug tool on the host accesses memory and debug units of the platform, as an external debugger does through access
// ports. All functions but those that create events must be called by the tool's process function, which runs in the simulation. Widths are
// in bits: 8, 16, 32 or 64.
class DebugAccessPortInterface : public zorvane::CAInterface {
public:
    // The event that a location in memory has a certain value, or a combination of such events. Whoever creates an event deletes it;
    // combinations don't own theirs.
    class Event {
    public:
        virtual ~Event() = default;
        virtual bool isTriggered() const = 0;
        virtual void reset() = 0;
        virtual Event *getChild(std::size_t index) const = 0; // null where there is none
    };
    using Attributes = DebugAccessAttributes;
    // The tool's process function. It runs in a thread of the simulation, which ends when it returns.
    using Process = void (*)(DebugAccessPortInterface &port, void *argument);

    virtual void setProcessFunction(Process process, void *argument) = 0;

    virtual std::uint32_t getNumAPs() const = 0;
    virtual bool hasDebugRom(std::uint32_t accessPort) const = 0;
    virtual std::uint64_t getRomBaseAddress(std::uint32_t accessPort) const = 0; // all ones for ports that don't exist

    // False when an access failed.
    virtual bool read(std::uint32_t accessPort, std::uint64_t address, std::uint32_t width, std::uint32_t count, void *buffer,
                      const Attributes &attributes = {}) = 0;
    virtual bool write(std::uint32_t accessPort, std::uint64_t address, std::uint32_t width, std::uint32_t count, const void *buffer,
                       const Attributes &attributes = {}) = 0;

    virtual Event *createMatchCondition(std::uint32_t accessPort, std::uint64_t address, std::uint32_t width, std::uint64_t value, std::uint64_t mask,
                                        const Attributes &attributes = {}) = 0;
    virtual Event *createMatchAll(Event *const *events, std::size_t count) = 0;
    virtual Event *createMatchAny(Event *const *events, std::size_t count) = 0;
    // As createMatchAny, but a location that several events watch is read only once.
    virtual Event *createMatchAnyReadOnce(Event *const *events, std::size_t count) = 0;

    // In ticks of the port's clock
    virtual void wait(std::uint64_t ticks) = 0;
    // Polls the event after 0, 1, 3, 7 ticks and so on. False when the time is up.
    virtual bool waitForEvent(Event &event, std::uint64_t maxTicks) = 0;
};
