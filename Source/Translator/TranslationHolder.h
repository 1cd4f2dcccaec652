#pragma once

#include "CodeGen/StreamAllocator.h"
#include "Translator/Reg.h"

#include <array>
#include <bitset>
#include <cstdint>

// Host code translated from one page of guest addresses, and where in it the code of each instruction begins.
class TranslationHolder : public StreamAllocator {
public:
    static constexpr std::uint64_t pageSize = 1024;
    static constexpr std::uint64_t unitSize = 2; // instructions begin at multiples of it
    static constexpr std::size_t units = pageSize / unitSize;
    struct Entries {
        std::array<const std::uint8_t *, units> code{}; // null where none can be entered
        TranslationHolder *holder;
    };

    // The addresses count only within their page.
    explicit TranslationHolder(BlockAllocator *blocks, std::uint64_t address = 0)
        : StreamAllocator(blocks)
        , pageBase(pageOf(address))
    {
        entries.holder = this;
    }

    static constexpr std::uint64_t pageOf(std::uint64_t address) { return address & ~(pageSize - 1); }
    static constexpr std::size_t unitOf(std::uint64_t address) { return address % pageSize / unitSize; }

    std::uint64_t getPageBase() const { return pageBase; }

    // Called by the code generator for each instruction. One without an entry has been dealt with, but runs only as part
    // of the block around it or outside translated code.
    void recordEntry(std::uint64_t address, const std::uint8_t *code, bool isEntry, BranchTargetValidity)
    {
        entries.code[unitOf(address)] = isEntry ? code : nullptr;
        translated.set(unitOf(address));
    }
    bool isTranslated(std::uint64_t address) const { return isInLine(address) && translated[unitOf(address)]; }

    // Branches within a page can go straight to the code there: all code of a page is given up at the same time.
    bool isInLine(std::uint64_t address) const { return pageOf(address) == pageBase; }
    const std::uint8_t *entryAt(std::uint64_t address) const
    {
        return isInLine(address) ? entries.code[unitOf(address)] : nullptr;
    }

    const Entries &getEntries() const { return entries; }

    // Gives up all code. Never while it runs, or is being written.
    void reset();

private:
    std::uint64_t pageBase;
    Entries entries;
    std::bitset<units> translated;
};
