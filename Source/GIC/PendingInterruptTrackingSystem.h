#pragma once

#include "Core/Interrupts/Interrupt.h"
#include "GIC/UnitMonitor.h"

#include <array>
#include <map>
#include <set>
#include <vector>

namespace cp {
class SerializationInterface;
}

namespace GICv3 {

// All interrupts that wait for one core. The CPU interface is offered the one of the highest priority; it answers by
// activating it or by giving it back.
class PendingInterruptTrackingSystem {
public:
    // The redistributor that the interrupts are with.
    class Owner {
    public:
        virtual void sendSet(const Interrupt &interrupt) = 0;
        virtual void sendClear(std::uint32_t id) = 0;
        // The distributor may choose another core for it.
        virtual void returnToDistributor(std::uint32_t id) = 0;
        // Nothing can be offered for now.
        virtual bool isLinkBusy() const = 0;
        virtual GroupFlags enabledGroups() const = 0;
        virtual void queueChanged() {} // or may have

    protected:
        ~Owner() = default;
    };

    // Some CPU interfaces have to give an interrupt back before they are offered another one.
    PendingInterruptTrackingSystem(Owner &owner, bool offersOneAtATime, const UnitMonitor &monitor)
        : owner(owner)
        , offersOneAtATime(offersOneAtATime)
        , monitor(monitor)
    {
    }

    enum class Type : bool {
        Ask, // the distributor could as well choose another core
        Set,
    };
    void add(Type type, const Interrupt &interrupt);
    void remove(std::uint32_t id);
    bool isEmpty() const;
    bool contains(std::uint32_t id) const { return waiting.contains(id); }
    // The CPU interface still has some.
    bool hasOffers() const { return offers != 0; }
    // All messages (LPIs)
    void removeMessages();
    void serialize(cp::SerializationInterface &serializer);

    // --- What the CPU interface says
    void activated(std::uint32_t id);
    void released(std::uint32_t id);
    void cleared();
    // It has given back everything, and goes to sleep.
    void quiesced();
    // The core won't take interrupts of these groups for now: other cores may.
    void returnAsked(GroupFlags groups);

    // Offers what is to be offered now; to be called when the owner's answers change.
    void update();

private:
    struct QueuedInterrupt {
        Interrupt interrupt;
        Type type;

        // The order in which they are offered
        bool operator<(const QueuedInterrupt &other) const
        {
            return interrupt.priority == other.interrupt.priority ? interrupt.id < other.interrupt.id : interrupt.priority < other.interrupt.priority;
        }
        bool operator==(const QueuedInterrupt &) const = default;
    };
    using Queue = std::set<QueuedInterrupt>;

    void insert(const QueuedInterrupt &queued);
    void erase(std::uint32_t id);
    // Erases those for which matches(queued), and returns their numbers.
    template <class Matches>
    std::vector<std::uint32_t> eraseIf(Matches matches);
    void answered(std::uint32_t id);
    // The CPU interface doesn't have it any more: another core may take it.
    void returnIfAsked(std::uint32_t id);
    // Takes back what was offered last.
    void withdraw();

    // The CPU interface gives an interrupt back that a better one replaces.
    static constexpr unsigned maxOffers = 2;

    Owner &owner;
    const bool offersOneAtATime;
    const UnitMonitor &monitor;
    std::map<std::uint32_t, QueuedInterrupt> waiting; // by number
    std::array<Queue, groupCount> queues;             // the same
    QueuedInterrupt lastSet{{}, Type::Set}; // offered, and not answered
    unsigned offers = 0;
    std::uint32_t clearing = none;
    std::uint32_t releasing = none;
};

}
