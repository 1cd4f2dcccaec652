#pragma once

#include <cstddef>
#include <cstdint>
#include <new>
#include <utility>

namespace kq_deferred_actions {

// Calls that are recorded now and made later, in order. A queue that fills and empties again and again allocates no
// memory: it takes its chunks from those that its thread has used before.
class deferred_actions_t {
public:
    deferred_actions_t() = default;
    ~deferred_actions_t() { discard(); }
    deferred_actions_t(const deferred_actions_t &) = delete;
    deferred_actions_t &operator=(const deferred_actions_t &) = delete;

    // The call is any function object without arguments, of at most 4 KiB.
    template<class Call>
    void add(Call call)
    {
        static_assert(sizeof(Call) + sizeof(Item) <= chunkSize && alignof(Call) <= alignof(Item));
        auto *item = new (allocate(sizeof(Item) + sizeof(Call))) Item{finish<Call>, sizeof(Call)};
        new (item + 1) Call(std::move(call));
    }

    // Makes the calls, and those that they add. A call can flush, too: the calls after it are then made before it goes on.
    void flush();
    // Forgets the calls. Not to be used from one of them.
    void discard();

private:
    static constexpr std::size_t chunkSize = 4096;

    struct alignas(std::max_align_t) Item {
        void (*finish)(Item *item, bool make);
        std::size_t size;
    };
    struct Chunk;
    struct SpareChunks;

    template<class Call>
    static void finish(Item *item, bool make)
    {
        auto &call = *std::launder(reinterpret_cast<Call *>(item + 1));
        if (make)
            call();
        call.~Call();
    }

    void *allocate(std::size_t size);
    void finishAll(bool make);
    void releaseChunks();

    static SpareChunks &spareChunks();

    Chunk *first = nullptr, *last = nullptr;
    Chunk *reading = nullptr; // has the next call to make
    std::size_t readOffset = 0;
    unsigned depth = 0;
};

} // namespace kq_deferred_actions
