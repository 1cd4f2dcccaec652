#include "Framework/DeferredActions.h"

namespace kq_deferred_actions {

struct deferred_actions_t::Chunk {
    Chunk *next = nullptr;
    std::size_t used = 0;
    alignas(Item) std::byte data[chunkSize];
};

struct deferred_actions_t::SpareChunks {
    Chunk *first = nullptr;

    ~SpareChunks()
    {
        while (first)
            delete std::exchange(first, first->next);
    }
};

deferred_actions_t::SpareChunks &deferred_actions_t::spareChunks()
{
    thread_local SpareChunks spare;
    return spare;
}

void *deferred_actions_t::allocate(std::size_t size)
{
    size = (size + alignof(Item) - 1) / alignof(Item) * alignof(Item);
    if (!last || last->used + size > chunkSize) {
        auto &spare = spareChunks().first;
        Chunk *chunk = spare ? std::exchange(spare, spare->next) : new Chunk;
        chunk->next = nullptr;
        chunk->used = 0;
        (last ? last->next : first) = chunk;
        last = chunk;
    }
    return last->data + std::exchange(last->used, last->used + size);
}

void deferred_actions_t::finishAll(bool make)
{
    while (reading) {
        if (readOffset == reading->used) {
            if (!reading->next)
                return;
            reading = reading->next;
            readOffset = 0;
            continue;
        }
        auto *item = reinterpret_cast<Item *>(reading->data + readOffset);
        readOffset += (sizeof(Item) + item->size + alignof(Item) - 1) / alignof(Item) * alignof(Item);
        item->finish(item, make);
    }
}

void deferred_actions_t::flush()
{
    if (!first)
        return;
    if (depth++ == 0) {
        reading = first;
        readOffset = 0;
    }
    finishAll(true);
    if (--depth == 0)
        releaseChunks();
}

void deferred_actions_t::discard()
{
    reading = first;
    readOffset = 0;
    finishAll(false);
    releaseChunks();
}

void deferred_actions_t::releaseChunks()
{
    if (!first)
        return;
    auto &spare = spareChunks().first;
    last->next = spare;
    spare = first;
    first = last = reading = nullptr;
}

} // namespace kq_deferred_actions
