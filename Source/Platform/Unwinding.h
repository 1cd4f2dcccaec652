#pragma once

#include <cstddef>
#include <cstdint>

namespace platform {

// Lets C++ exceptions pass through translated code. All code in the region is entered by a routine that pushes rbx, rbp, rsi, rdi and r12
// to r15 after its return address, and then saves the stack pointer in *noted.
class Unwinding {
public:
    // The region and *noted have to exist as long as this object.
    Unwinding(const void *region, std::size_t size, void *const *noted);
    ~Unwinding();
    Unwinding(const Unwinding &) = delete;
    Unwinding &operator=(const Unwinding &) = delete;

private:
    // An entry in the format of .eh_frame.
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
    void *links[16] = {}; // storage for the unwinder
};

}
