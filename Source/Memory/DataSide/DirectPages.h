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
    // Places of instructions, in turn: two may share one, but not an exclusive access and another. Fewer pages are for those.
    const DirectPage *placeForInstruction(bool isExclusive)
    {
        return isExclusive ? &byInstruction[places + nextExclusive++ % placesOfExclusives] : &byInstruction[nextInstruction++ % places];
    }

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

    static constexpr std::size_t places = 256, placesOfExclusives = 64;
    std::array<DirectPage, places + placesOfExclusives> byInstruction;
    std::size_t nextInstruction = 0, nextExclusive = 0;
};
