#pragma once

#include "HostCode/FilledEntries.h"

#include <array>
#include <cstddef>
#include <cstdint>

// A page of guest addresses that lies in host memory.
struct DirectPage {
    static constexpr std::uint64_t none = ~std::uint64_t{0}; // isn't the address of a page
    std::uint64_t address = none;
    std::uint64_t distance = 0; // from a guest address to its place in the host
};

// The pages that one address space has lately read or written in host memory, each in the place that its number selects.
using DirectPageTable = std::array<DirectPage, 512>;

// How translated code of one translation context finds such pages again without a walk of the page table. Each of its
// instructions first tries the page that it used last.
class DirectPages {
public:
    // Places of instructions, in turn: two may share one.
    const DirectPage *placeForInstruction() { return &byInstruction[nextInstruction++ % byInstruction.size()]; }

    void select(DirectPageTable &newTable)
    {
        table = newTable.data();
        forgetInstructions();
    }
    // The page can't be accessed directly any more.
    void drop(DirectPageTable &from, std::uint64_t page)
    {
        if (DirectPage &known = from[page / 4096 % from.size()]; known.address == page)
            known = {};
        forgetInstructions();
    }

    DirectPage *table = nullptr; // of the current address space
    FilledEntries<DirectPage> filled; // places of instructions

private:
    void forgetInstructions() { filled.clear(byInstruction); }

    std::array<DirectPage, 256> byInstruction;
    std::size_t nextInstruction = 0;
};
