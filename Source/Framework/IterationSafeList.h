#pragma once

#include <cstddef>
#include <vector>

// Pointers to things that want to be told, where being told may add or remove entries: a removed
// entry is skipped for the rest of the walk, an added one is still visited. Removing doesn't keep
// the order. The first Inline entries need no allocation.
template <typename T, std::size_t Inline> class IterationSafeList {
public:
    void append(T *entry)
    {
        if (count < Inline)
            slots[count] = entry;
        else
            overflow.push_back(entry);
        ++count;
    }

    // Takes out the first entry of this value; false when there is none.
    bool remove(const T *entry)
    {
        for (std::size_t i = 0; i < count; ++i) {
            if (at(i) != entry)
                continue;
            if (walks == 0) {
                at(i) = at(count - 1);
                dropLast();
            } else {
                at(i) = nullptr;
                dropTrailingNulls();
            }
            return true;
        }
        return false;
    }

    // Takes the last entry off; null when the list is empty.
    T *takeLast()
    {
        dropTrailingNulls();
        if (count == 0)
            return nullptr;
        T *entry = at(count - 1);
        dropLast();
        return entry;
    }

    template <typename Visit> void forEach(Visit &&visit)
    {
        ++walks;
        for (std::size_t i = 0; i < count; ++i)
            if (T *entry = at(i))
                visit(entry);
        if (--walks == 0)
            closeGaps();
    }

    // The first entry that the test accepts, else null. The test may not change the list.
    template <typename Test> T *find(Test &&test) const
    {
        for (std::size_t i = 0; i < count; ++i)
            if (T *entry = at(i); entry && test(entry))
                return entry;
        return nullptr;
    }

    bool empty() const
    {
        return !find([](T *) { return true; });
    }

private:
    T *&at(std::size_t i) { return i < Inline ? slots[i] : overflow[i - Inline]; }
    T *at(std::size_t i) const { return i < Inline ? slots[i] : overflow[i - Inline]; }

    void dropLast()
    {
        if (--count >= Inline)
            overflow.pop_back();
    }

    void dropTrailingNulls()
    {
        while (count > 0 && !at(count - 1))
            dropLast();
    }

    void closeGaps()
    {
        dropTrailingNulls();
        for (std::size_t i = 0; i < count; ++i) {
            if (!at(i)) {
                at(i) = at(count - 1);
                dropLast();
                dropTrailingNulls();
            }
        }
    }

    T *slots[Inline] = {};
    std::vector<T *> overflow;
    std::size_t count = 0;
    unsigned walks = 0;
};
