#pragma once

#include <cstddef>
#include <new>

// Has objects of a class, which come and go by the thousand, take the memory that others have just given back: the host still has
// it in its caches. Each thread keeps as much as it has made use of itself: one that ends machines which ran on other threads would
// collect their memory.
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
            room = 0; // for what ends later
        }
        void *take()
        {
            Block *const taken = last;
            if (taken) {
                last = taken->before;
                __builtin_prefetch(last, 1); // whoever takes it next reads it at once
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
        static constexpr std::size_t most = 0; // who uses an object behind its end is to be found
#else
        static constexpr std::size_t most = 4096;
#endif
        struct Block {
            Block *before;
        };
        Block *last = nullptr;
        std::size_t room = 0; // for so many more
    };
    static Spare &spare()
    {
        static thread_local Spare ofThread;
        return ofThread;
    }
};
