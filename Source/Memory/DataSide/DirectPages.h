#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// A page of guest addresses that lies in host memory.
struct DirectPage {
    static constexpr std::uint64_t none = ~std::uint64_t{0}; // isn't the address of a page
    std::uint64_t address = none;
    std::uint64_t distance = 0; // from a guest address to its place in the host
};

// The pages that a translation context has lately read or written in host memory, for translated code to find them again
// without a walk of the page table. Each of its instructions first tries the page that it used last.
class DirectPages {
public:
    static constexpr std::size_t places = 512;

    // Places of instructions, in turn: two may share one.
    const DirectPage *placeForInstruction() { return &byInstruction[nextInstruction++ % byInstruction.size()]; }

    // The page can't be accessed directly any more.
    void drop(std::uint64_t page)
    {
        if (DirectPage &known = byNumber[page / 4096 % places]; known.address == page)
            known = {};
        if (instructionsHavePages) {
            instructionsHavePages = false;
            byInstruction.fill({});
        }
    }

    std::array<DirectPage, places> byNumber;
    bool instructionsHavePages = false;

private:
    std::array<DirectPage, 256> byInstruction;
    std::size_t nextInstruction = 0;
};
