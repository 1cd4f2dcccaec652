#pragma once

#include <cstdint>

// Tells whether a page of host memory may have been written since it was looked at, without touching the writes: the
// page is write-protected until somebody writes to it. It may say so too often, never too seldom. Off unless
// KORVEX_WRITE_SNOOPER is 1 to 3, which its users tell apart.
class WriteSnooper {
public:
    static unsigned getMode();
    static bool isEnabled() { return getMode() != 0; }

    // Any thread may watch and ask.
    class Watch {
    public:
        Watch() = default;
        explicit Watch(const void *address) { watch(address); }
        ~Watch() { watch(nullptr); }
        Watch(const Watch &) = delete;
        Watch &operator=(const Watch &) = delete;

        // Looks at the page of this address from now on; null ends the watch. A present watch of the page stays.
        void watch(const void *address);
        // Always true before the first watch, and while the snooper is off; false once a watch was ended.
        bool hasChanged() const;

    private:
        std::uintptr_t page = 0;
        std::uint64_t generation = 0;
        bool ended = false;
    };
};
