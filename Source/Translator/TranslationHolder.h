#pragma once

#include "HostCode/FilledEntries.h"
#include "HostCode/StreamAllocator.h"
#include "Memory/InstructionSide/FetchRequest.h"

#include <algorithm>
#include <array>
#include <bitset>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <vector>

// Where the code for guest addresses that were jumped to lately begins, each in the place that the address selects. The
// instructions that jump look here by themselves.
struct JumpTargets {
    // The place tells where in its page of the MMU the target lies. Only the page is left to compare, with the lowest bits of the address.
    struct alignas(16) Target {
        std::uint64_t page = ~std::uint64_t{0}; // of no address
        const std::uint8_t *code = nullptr;
    };
    static constexpr std::size_t places = 16384;
    static constexpr std::uint32_t indexMask = (places - 1) * 4, inPage = 0xFFC; // of an address ...
    static constexpr unsigned indexScale = sizeof(Target) / 4; // ... and by how much farther its place is
    static constexpr std::uint32_t indexOf(std::uint64_t address) { return address & indexMask; }
    static constexpr std::uint64_t pageOf(std::uint64_t address) { return address & ~std::uint64_t{inPage}; }
    // The place, where a register has the address of this object
    static HostMemory place(HostRegister object, HostRegister index) { return memory(object, index, indexScale, offsetof(JumpTargets, targets)); }
    static HostMemory placeOf(HostRegister object, std::uint64_t address)
    {
        return memory(object, static_cast<std::int32_t>(offsetof(JumpTargets, targets) + indexOf(address) * indexScale));
    }
    // Index and page of the address in r12
    static void emitIndex(CodeGen &code, HostRegister index)
    {
        code.mov(index.as(4), x64::r12d);
        code.and_(index.as(4), indexMask);
    }
    static void emitPage(CodeGen &code, HostRegister page)
    {
        code.mov(page, x64::r12);
        code.and_(page, ~std::int64_t{inPage});
    }

    void forget() { filled.clear(targets); }
    // Those in a part of the MMU's page
    void forget(std::uint64_t first, std::uint64_t size)
    {
        Target *const begin = &targets[indexOf(first) / 4];
        std::replace_if(begin, begin + size / 4, [&](const Target &target) { return (target.page ^ first) <= (inPage | 3); }, Target{});
    }

    // Several that are jumped to by turns may have the same place: the older ones move to others in the same line of the host's cache, where only
    // the search looks. The page of what isn't in its own place has the bits by which the index differs.
    static constexpr std::uint32_t otherPlaces[] = {8, 4, 12}, isMoved = 12;
    // Code that jumps takes both from here, which is shorter than to have them as constants.
    alignas(64) std::uint32_t maskOfIndex = indexMask;
    std::uint64_t maskOfPage = pageOf(~std::uint64_t{0});
    alignas(64) std::array<Target, places> targets;
    FilledEntries<Target, 2048> filled;
    std::uint64_t bit = 1; // for pages that have targets here: see TranslationHolder::Entries
};

// Host code translated from one page of guest addresses, and where in it the code of each instruction begins.
class TranslationHolder : public StreamAllocator {
public:
    static constexpr std::uint64_t pageSize = 1024;
    static constexpr std::uint64_t mmuPageSize = 4096; // of the smallest one: what lies in it is together at each address
    static constexpr std::uint64_t unitSize = 2; // instructions begin at multiples of it
    static constexpr std::size_t units = pageSize / unitSize;
    struct Entries {
        std::array<std::uint32_t, units> code{}; // how far behind the base; 0 where none can be entered
        std::uintptr_t base = 0;
        TranslationHolder *holder;
        mutable std::uint64_t targetsIn = 0; // which JumpTargets lead here, and maybe others: a bit for each

        const std::uint8_t *operator[](std::size_t unit) const { return code[unit] ? reinterpret_cast<const std::uint8_t *>(base + code[unit]) : nullptr; }
        void set(std::size_t unit, const std::uint8_t *entry)
        {
            if (entry && !base) // all code of a core lies within 2 GiB
                base = reinterpret_cast<std::uintptr_t>(entry) - (std::uintptr_t{1} << 31);
            code[unit] = entry ? static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(entry) - base) : 0;
        }
    };

    // The addresses count only within their page.
    explicit TranslationHolder(BlockAllocator *blocks, std::uint64_t address = 0)
        : StreamAllocator(blocks)
        , pageBase(pageOf(address))
    {
        entries.holder = this;
    }

    static constexpr std::uint64_t pageOf(std::uint64_t address) { return address & ~(pageSize - 1); }
    static constexpr std::uint64_t mmuPageOf(std::uint64_t address) { return address & ~(mmuPageSize - 1); }
    static constexpr std::size_t unitOf(std::uint64_t address) { return address % pageSize / unitSize; }

    std::uint64_t getPageBase() const { return pageBase; }
    // Pages can be found at several addresses. What is known of their instructions, the code included, goes by the first one.
    std::uint64_t home(std::uint64_t address) const { return pageBase + address % pageSize; }
    bool runsAnywhere = false; // else only there

    // Called by the code generator for each instruction. One without an entry has been dealt with, but runs only as part
    // of the block around it or outside translated code.
    void recordInstruction(std::uint64_t address, const std::uint8_t *entry)
    {
        if (!contains(address) || (isTranslated(address) && !entry))
            return;
        entries.set(unitOf(address), entry);
        translated.set(unitOf(address));
    }
    // Translates the instruction when it is next looked for.
    void dropInstruction(std::uint64_t address) { translated.reset(unitOf(address)); }
    bool isTranslated(std::uint64_t address) const { return contains(address) && translated[unitOf(address)]; }

    bool contains(std::uint64_t address) const { return pageOf(address) == pageBase; }
    // Null when there is no code, or none that can be entered. Code of the same page may jump there: all code of a page is
    // given up at the same time.
    const std::uint8_t *entryFor(std::uint64_t address) const
    {
        return isTranslated(address) ? entries[unitOf(address)] : nullptr;
    }

    const Entries &getEntries() const { return entries; }

    // What the page held when it was last looked at.
    struct GuestCode {
        std::array<std::uint8_t, pageSize> bytes{};
        std::array<bool, units> fetched{}; // what instructions were read from
        bool isNonSecure = false;
        bool isWhole = true; // else some of it may not be fetched: see CompileContext::mayFetch
        std::uint64_t latency = 0; // ticks for each byte

        void fetch(FetchRequest &request)
        {
            const std::size_t unit = unitOf(request.address);
            if (request.size > unitSize) {
                request.value = fetchWord(request.address);
            } else {
                std::uint16_t halfword;
                std::memcpy(&halfword, &bytes[unit * unitSize], sizeof halfword);
                fetched[unit] = true;
                request.value = halfword;
            }
            request.nonSecure = isNonSecure;
            request.time = latency * request.size;
        }
        bool isAnyFetched(std::size_t first, std::size_t count) const { return std::memchr(&fetched[first], true, count); }
        // As if the words before the address had been fetched, so that a change is noticed.
        void watchBefore(std::uint64_t address, std::uint64_t size) { std::memset(&fetched[unitOf(address)] - size / unitSize, true, size / unitSize); }
        std::uint32_t fetchWord(std::uint64_t address)
        {
            const std::size_t unit = unitOf(address);
            fetched[unit] = fetched[unit + 1] = true;
            std::uint32_t word;
            std::memcpy(&word, &bytes[unit * unitSize], sizeof word);
            return word;
        }
    };
    GuestCode *guestCode = nullptr; // while it is at hand

    // Where direct branches of the page lead, as far as that is known: blocks begin there.
    std::bitset<units> branchTargets;
    std::bitset<units> loops; // instructions that a branch back repeats without calls
    std::size_t writtenInstructions = 0; // some more than once
    bool hasExclusives = true; // A64 instructions that access memory exclusively, maybe
    bool knowsBranchTargets = false; // and the rest of this, of what the page holds now
    bool isBranchTarget(std::uint64_t address) const { return contains(address) && branchTargets[unitOf(address)]; }

    // Where the context that the code is for has those of the present address space; null where code must always be looked up.
    JumpTargets *const *jumpTargets = nullptr;

    // A direct branch to another page in that of the MMU. It leads to a search, or to the code itself for as long as that is known to fit
    // memory: see CompileContext::connect.
    struct SideBranch {
        std::uint8_t *distance; // the field of the jump
        const std::uint8_t *search;
        std::size_t target; // the unit
        const std::uint8_t *entry = nullptr; // of that code, if the branch leads there
    };
    std::array<std::vector<SideBranch>, mmuPageSize / pageSize> sideBranches; // by the page
    static constexpr std::size_t placeInMmuPage(std::uint64_t address) { return address % mmuPageSize / pageSize; }

    // Branches within the page to code that nobody has needed yet. They look for it, until it is translated.
    struct OpenBranch {
        std::uint8_t *distance; // the field of the jump
        std::uint64_t target;
    };
    std::vector<OpenBranch> openBranches;

    // Instructions of the page check how an indirect branch got there (FEAT_BTI).
    bool isGuarded = false;

    // What was read of the next page, in halfwords: an instruction, or those that depend on an IT instruction, can go on there.
    std::vector<std::uint16_t> continuation;

    // A translation goes on: the code has to stay.
    bool isBeingWritten = false;

    // Gives up all code. Never while it runs, or is being written.
    void reset();

private:
    std::uint64_t pageBase;
    Entries entries;
    std::bitset<units> translated;
};
