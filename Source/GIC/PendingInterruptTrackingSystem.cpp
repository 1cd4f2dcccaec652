#include "GIC/PendingInterruptTrackingSystem.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace GICv3 {

PendingInterruptTrackingSystem::Position PendingInterruptTrackingSystem::find(std::uint32_t id)
{
    for (Queue &queue : queues) {
        const auto entry = std::ranges::find(queue, id, [](const QueuedInterrupt &queued) { return queued.interrupt.id; });
        if (entry != queue.end())
            return {&queue, entry};
    }
    return {};
}

bool PendingInterruptTrackingSystem::isEmpty() const
{
    return std::ranges::all_of(queues, [](const Queue &queue) { return queue.empty(); });
}

void PendingInterruptTrackingSystem::add(Type type, const Interrupt &interrupt)
{
    const QueuedInterrupt queued{interrupt, type};
    if (const Position old = find(interrupt.id); old.queue) {
        if (*old.entry == queued)
            return update();
        old.queue->erase(old.entry);
    }
    queues[static_cast<unsigned>(interrupt.group)].insert(queued);
    update();
}

void PendingInterruptTrackingSystem::remove(std::uint32_t id)
{
    if (const Position old = find(id); old.queue) {
        old.queue->erase(old.entry);
        update();
    }
}

void PendingInterruptTrackingSystem::removeMessages()
{
    for (Queue &queue : queues)
        std::erase_if(queue, [](const QueuedInterrupt &queued) { return queued.interrupt.id >= firstMessage; });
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
    answered(id);
    if (const Position old = find(id); old.queue)
        old.queue->erase(old.entry);
    update();
}

void PendingInterruptTrackingSystem::released(std::uint32_t id)
{
    // Offering the same at once would go on for ever.
    const std::uint32_t outer = std::exchange(releasing, id);
    answered(id);
    const Position old = find(id);
    if (old.queue && old.entry->type == Type::Ask) {
        old.queue->erase(old.entry);
        owner.returnToDistributor(id);
    }
    update();
    releasing = outer;
}

void PendingInterruptTrackingSystem::cleared()
{
    if (clearing == none)
        return;
    if (std::exchange(clearing, none) == lastSet.interrupt.id)
        answered(lastSet.interrupt.id);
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
    std::vector<std::uint32_t> returned;
    for (Queue &queue : queues)
        std::erase_if(queue, [&](const QueuedInterrupt &queued) {
            const Interrupt &interrupt = queued.interrupt;
            const bool isReturned = queued.type == Type::Ask && groups[interrupt.group] && interrupt.id != lastSet.interrupt.id;
            if (isReturned)
                returned.push_back(interrupt.id);
            return isReturned;
        });
    for (const std::uint32_t id : returned)
        owner.returnToDistributor(id);
}

void PendingInterruptTrackingSystem::update()
{
    if (clearing != none || owner.isLinkBusy())
        return;
    const auto withdraw = [this] {
        clearing = lastSet.interrupt.id;
        owner.sendClear(clearing);
    };
    const GroupFlags enabled = owner.enabledGroups();
    const QueuedInterrupt *best = nullptr;
    for (const Group group : {Group::Zero, Group::NonSecureOne, Group::SecureOne}) {
        const Queue &queue = queues[static_cast<unsigned>(group)];
        if (enabled[group] && !queue.empty() && (!best || *queue.begin() < *best))
            best = &*queue.begin();
    }
    if (!best) {
        if (lastSet.interrupt.id != none)
            withdraw();
    } else if (best->interrupt.id == lastSet.interrupt.id) {
        if (*best != lastSet)
            withdraw();
    } else if (best->interrupt.id != releasing && offers < maxOffers) {
        lastSet = *best;
        ++offers;
        owner.sendSet(Interrupt(lastSet.interrupt));
    }
}

}
