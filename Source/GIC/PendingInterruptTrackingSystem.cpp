#include "GIC/PendingInterruptTrackingSystem.h"

#include <utility>

// Offers the best of a core's pending interrupts to its CPU interface, and withdraws an offer when that has changed. Interrupts of the type
// Ask could go to other cores, too: if this core doesn't take one, the distributor gets it back.

namespace GICv3 {

void PendingInterruptTrackingSystem::insert(const QueuedInterrupt &queued)
{
    waiting.emplace(queued.interrupt.id, queued);
    queues[static_cast<unsigned>(queued.interrupt.group)].insert(queued);
}

void PendingInterruptTrackingSystem::erase(std::uint32_t id)
{
    if (const auto found = waiting.find(id); found != waiting.end()) {
        queues[static_cast<unsigned>(found->second.interrupt.group)].erase(found->second);
        waiting.erase(found);
    }
}

template <class Matches>
std::vector<std::uint32_t> PendingInterruptTrackingSystem::eraseIf(Matches matches)
{
    std::vector<std::uint32_t> erased;
    for (const auto &[id, queued] : waiting) {
        if (matches(queued))
            erased.push_back(id);
    }
    for (const std::uint32_t id : erased)
        erase(id);
    return erased;
}

bool PendingInterruptTrackingSystem::isEmpty() const
{
    return waiting.empty();
}

void PendingInterruptTrackingSystem::add(Type type, const Interrupt &interrupt)
{
    const QueuedInterrupt queued{interrupt, type};
    if (const auto old = waiting.find(interrupt.id); old == waiting.end() || old->second != queued) {
        erase(interrupt.id);
        insert(queued);
        monitor.fire(UnitEvent::Waits, interrupt.id, interrupt.priority.value);
    }
    update();
}

void PendingInterruptTrackingSystem::remove(std::uint32_t id)
{
    if (waiting.contains(id)) {
        erase(id);
        update();
    }
}

void PendingInterruptTrackingSystem::removeMessages()
{
    eraseIf([](const QueuedInterrupt &queued) { return queued.interrupt.id >= firstMessage; });
    update();
}

void PendingInterruptTrackingSystem::answered(std::uint32_t id)
{
    if (id == lastSet.interrupt.id)
        lastSet.interrupt = {};
    if (offers > 0)
        --offers;
}

void PendingInterruptTrackingSystem::activated(std::uint32_t id)
{
    if (const auto found = waiting.find(id); found != waiting.end())
        monitor.fire(UnitEvent::Taken, id, found->second.interrupt.priority.value);
    else
        monitor.fire(UnitEvent::TakenUnasked, id);
    answered(id);
    erase(id);
    update();
}

void PendingInterruptTrackingSystem::released(std::uint32_t id)
{
    // The interrupt isn't offered again while this function runs: the CPU interface can answer an offer at once, and would give it back
    // again and again.
    const std::uint32_t outer = std::exchange(releasing, id);
    answered(id);
    returnIfAsked(id);
    update();
    releasing = outer;
    // The CPU interface gave this interrupt back because a later offer was better. If that isn't true any more, the later one is withdrawn.
    if (const QueuedInterrupt *const best = findBest(); best && best->interrupt.id == id && lastSet.interrupt.id != none && lastSet.interrupt.id != id)
        withdraw();
}

void PendingInterruptTrackingSystem::returnIfAsked(std::uint32_t id)
{
    if (const auto old = waiting.find(id); old != waiting.end() && old->second.type == Type::Ask) {
        erase(id);
        owner.returnToDistributor(id);
    }
}

void PendingInterruptTrackingSystem::cleared()
{
    if (clearing == none)
        return monitor.fire(UnitEvent::UnexpectedClearAnswer);
    const std::uint32_t id = std::exchange(clearing, none);
    if (id == lastSet.interrupt.id) {
        answered(id);
        returnIfAsked(id);
    }
    update();
}

void PendingInterruptTrackingSystem::quiesced()
{
    lastSet.interrupt = {};
    offers = 0;
    clearing = none;
    returnAsked({true, true, true});
}

void PendingInterruptTrackingSystem::returnAsked(GroupFlags groups)
{
    const auto returned = eraseIf([&](const QueuedInterrupt &queued) {
        return queued.type == Type::Ask && groups[queued.interrupt.group] && queued.interrupt.id != lastSet.interrupt.id;
    });
    for (const std::uint32_t id : returned)
        owner.returnToDistributor(id);
    if (lastSet.type == Type::Ask && lastSet.interrupt.id != none && groups[lastSet.interrupt.group])
        withdraw();
}

void PendingInterruptTrackingSystem::withdraw()
{
    if (clearing != none || owner.isLinkBusy())
        return;
    clearing = lastSet.interrupt.id;
    owner.sendClear(clearing);
}

const PendingInterruptTrackingSystem::QueuedInterrupt *PendingInterruptTrackingSystem::findBest() const
{
    const GroupFlags enabled = owner.enabledGroups();
    const QueuedInterrupt *best = nullptr;
    for (const Group group : {Group::Zero, Group::NonSecureOne, Group::SecureOne}) {
        const Queue &queue = queues[static_cast<unsigned>(group)];
        if (enabled[group] && !queue.empty() && (!best || *queue.begin() < *best))
            best = &*queue.begin();
    }
    return best;
}

void PendingInterruptTrackingSystem::update()
{
    owner.queueChanged();
    if (clearing != none || owner.isLinkBusy())
        return;
    const QueuedInterrupt *const best = findBest();
    if (!best) {
        if (lastSet.interrupt.id != none)
            withdraw();
    } else if (best->interrupt.id == lastSet.interrupt.id) {
        if (*best != lastSet)
            withdraw();
    } else if (offersOneAtATime && offers > 0 && lastSet.interrupt.id != none) {
        withdraw();
    } else if (best->interrupt.id == releasing) {
        monitor.fire(UnitEvent::JustReleased, releasing);
    } else if (offers < maxOffers) {
        lastSet = *best;
        ++offers;
        monitor.fire(UnitEvent::Offered, lastSet.interrupt.id, lastSet.interrupt.priority.value);
        owner.sendSet(Interrupt(lastSet.interrupt));
    }
}

}
