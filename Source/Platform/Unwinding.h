#pragma once

#include <cstddef>
#include <cstdint>

namespace platform {

// Lets exceptions of host routines leave translated code. All that lies in the region runs behind one way in, which has pushed
// rbx, rbp, rsi, rdi and r12 to r15 behind its return address, and then noted the stack pointer.
class Unwinding {
public:
    // Both have to last as long as this.
    Unwinding(const void *region, std::size_t size, void *const *noted);
    ~Unwinding();
    Unwinding(const Unwinding &) = delete;
    Unwinding &operator=(const Unwinding &) = delete;

private:
    // As .eh_frame has it.
    struct [[gnu::packed]] {
        std::uint32_t commonSize, commonMark;
        std::uint8_t version, augmentation, codeUnit, dataUnit, returnColumn;
        std::uint8_t findFrame[3];
        void *const *noted;
        std::uint8_t addFrameSize[3];
        std::uint8_t places[9][2];
        std::uint8_t padding[3];

        std::uint32_t size, distanceToCommon;
        const void *region;
        std::size_t regionSize;
        std::uint32_t end;
    } table;
    void *links[16] = {}; // for the unwinder
};

}
