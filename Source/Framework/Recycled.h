#pragma once

#include <cstddef>
#include <new>

// Base of classes whose objects are made and deleted by the thousand: new objects get the memory of deleted ones, which is still in the
// host's caches. Each thread only keeps as many blocks as it has allocated itself: otherwise, one that deletes the objects of other threads
// would collect their memory.
template <class Object>
class Recycled {
public:
    static void *operator new(std::size_t size)
    {
        void *const known = size == sizeof(Object) ? spare().take() : nullptr;
        return known ? known : ::operator new(size);
    }
    static void operator delete(void *memory, std::size_t size)
    {
        if (size != sizeof(Object) || !spare().keep(memory))
            ::operator delete(memory);
    }

private:
    class Spare {
    public:
        ~Spare()
        {
            while (void *const memory = take())
                ::operator delete(memory);
            room = 0; // objects that are deleted later aren't kept
        }
        void *take()
        {
            Block *const taken = last;
            if (taken) {
                last = taken->before;
                __builtin_prefetch(last, 1); // the next take() reads this block
            }
            if (taken || room < most)
                ++room;
            return taken;
        }
        bool keep(void *memory)
        {
            if (room == 0)
                return false;
            last = new (memory) Block{last};
            --room;
            return true;
        }

    private:
#ifdef __SANITIZE_ADDRESS__
        static constexpr std::size_t most = 0; // keeps nothing, so that the sanitizer finds uses of deleted objects
#else
        static constexpr std::size_t most = 4096;
#endif
        struct Block {
            Block *before;
        };
        Block *last = nullptr;
        std::size_t room = 0; // number of blocks that can still be kept
    };
    static Spare &spare()
    {
        static thread_local Spare ofThread;
        return ofThread;
    }
};
