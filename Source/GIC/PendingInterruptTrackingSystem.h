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

// The interrupts that are pending for one core. The one of the highest priority is offered to the core's CPU interface, which
// activates it or gives it back.
class PendingInterruptTrackingSystem {
public:
    // The redistributor, or the part of it that serves guests.
    class Owner {
    public:
        virtual void sendSet(const Interrupt &interrupt) = 0;
        virtual void sendClear(std::uint32_t id) = 0;
        // The core doesn't take the interrupt: the distributor may choose another one.
        virtual void returnToDistributor(std::uint32_t id) = 0;
        // While this is true, nothing can be sent to the CPU interface.
        virtual bool isLinkBusy() const = 0;
        virtual GroupFlags enabledGroups() const = 0;
        virtual void queueChanged() {} // called whenever interrupts may have been added or removed

    protected:
        ~Owner() = default;
    };

    // offersOneAtATime: the CPU interface has to give an interrupt back before it is offered another one (parameter "single-set-support").
    PendingInterruptTrackingSystem(Owner &owner, bool offersOneAtATime, const UnitMonitor &monitor)
        : owner(owner)
        , offersOneAtATime(offersOneAtATime)
        , monitor(monitor)
    {
    }

    enum class Type : bool {
        Ask, // another core could take it as well
        Set, // no other core can take it
    };
    void add(Type type, const Interrupt &interrupt);
    void remove(std::uint32_t id);
    bool isEmpty() const;
    bool contains(std::uint32_t id) const { return waiting.contains(id); }
    // Whether the CPU interface still has interrupts that it hasn't answered.
    bool hasOffers() const { return offers != 0; }
    // Removes all messages of devices (LPIs).
    void removeMessages();
    void serialize(cp::SerializationInterface &serializer);

    // --- Answers of the CPU interface
    void activated(std::uint32_t id);
    void released(std::uint32_t id);
    void cleared(); // answers sendClear, after released() if the CPU interface still had the interrupt
    // The CPU interface has given back all interrupts and goes to sleep.
    void quiesced();
    // The core has switched these groups off: interrupts that other cores could take go back to the distributor.
    void returnAsked(GroupFlags groups);

    // Offers the best interrupt, or withdraws one; to be called when an answer of the owner's functions changes.
    void update();

private:
    struct QueuedInterrupt {
        Interrupt interrupt;
        Type type;

        // By priority, then by number
        bool operator<(const QueuedInterrupt &other) const
        {
            return interrupt.priority == other.interrupt.priority ? interrupt.id < other.interrupt.id : interrupt.priority < other.interrupt.priority;
        }
        bool operator==(const QueuedInterrupt &) const = default;
    };
    using Queue = std::set<QueuedInterrupt>;

    void insert(const QueuedInterrupt &queued);
    void erase(std::uint32_t id);
    // Erases the interrupts for which matches(queued) is true, and returns their numbers.
    template <class Matches>
    std::vector<std::uint32_t> eraseIf(Matches matches);
    const QueuedInterrupt *findBest() const; // of the groups that are on; null if nothing waits there
    void answered(std::uint32_t id);
    // The CPU interface has given the interrupt back: the distributor gets it, if another core could take it.
    void returnIfAsked(std::uint32_t id);
    // Asks the CPU interface to give back the last offer.
    void withdraw();

    // A better interrupt may be offered before the last offer is answered: the CPU interface then gives back the other one.
    static constexpr unsigned maxOffers = 2;

    Owner &owner;
    const bool offersOneAtATime;
    const UnitMonitor &monitor;
    std::map<std::uint32_t, QueuedInterrupt> waiting; // all of them, by number
    std::array<Queue, groupCount> queues;             // all of them, by group and in the order in which they are offered
    QueuedInterrupt lastSet{{}, Type::Set}; // the last offer, until it is answered
    unsigned offers = 0;
    std::uint32_t clearing = none;  // the interrupt that the CPU interface was asked to give back, until it answers
    std::uint32_t releasing = none; // the one that released() is handling, which isn't offered again meanwhile; "none" outside that call
};

}
