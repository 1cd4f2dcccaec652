#pragma once

#include "Debug/External/DebugAccessPortInterface.h"

#include <vector>

// An event that an access port can poll.
class DebugAccessEvent : public DebugAccessPortInterface::Event {
public:
    struct Reading {
        std::uint64_t address, value;
        std::uint32_t width;
    };
    using Readings = std::vector<Reading>;

    // Returns whether the event has happened. marks: it then counts as triggered until it is reset. readings: values that were read already
    // are taken from there instead of memory, and new ones are added.
    virtual bool poll(bool marks, Readings *readings) = 0;
    virtual void mark() { triggered = true; }

    bool isTriggered() const override { return triggered; }
    void reset() override { triggered = false; }
    Event *getChild(std::size_t) const override { return nullptr; }

private:
    bool triggered = false;
};

class MatchCondition final : public DebugAccessEvent {
public:
    struct Condition {
        std::uint32_t accessPort;
        std::uint64_t address;
        std::uint32_t width;
        std::uint64_t value, mask;
        DebugAccessPortInterface::Attributes attributes;
    };
    MatchCondition(DebugAccessPortInterface &port, const Condition &condition)
        : port(port)
        , condition(condition)
    {
    }
    bool poll(bool marks, Readings *readings) override;

private:
    DebugAccessPortInterface &port;
    const Condition condition;
};

class CombinedEvent final : public DebugAccessEvent {
public:
    enum Rule { All, Any, AnyReadOnce };
    CombinedEvent(Rule rule, Event *const *events, std::size_t count);

    bool poll(bool marks, Readings *readings) override;
    void reset() override;
    Event *getChild(std::size_t index) const override { return index < children.size() ? children[index] : nullptr; }

private:
    const Rule rule;
    std::vector<DebugAccessEvent *> children;
};
