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

enum class InstructionSet : std::uint32_t;

// A table of the A64 addresses to which indirect branches and branches to other pages have led lately, with the host code for each.
// Translated code looks here first, and only searches for the target's page if the address isn't found.
struct JumpTargets {
    // The index tells the target's place within its MMU page, so that only the page and the lowest bits of the address are compared.
    struct alignas(16) Target {
        std::uint64_t page = ~std::uint64_t{0}; // matches no address
        const std::uint8_t *code = nullptr;
    };
    static constexpr std::size_t places = 16384;
    static constexpr std::uint32_t indexMask = (places - 1) * 4, inPage = 0xFFC; // bits of an address that are its index, and those within a page
    // An index is a multiple of 4; times this, it is the target's offset in the table
    static constexpr unsigned indexScale = sizeof(Target) / 4;
    static constexpr std::uint32_t indexOf(std::uint64_t address) { return address & indexMask; }
    static constexpr std::uint64_t pageOf(std::uint64_t address) { return address & ~std::uint64_t{inPage}; }
    // The host operand for a target, if a register has the address of this table
    static HostMemory place(HostRegister object, HostRegister index) { return memory(object, index, indexScale, offsetof(JumpTargets, targets)); }
    static HostMemory placeOf(HostRegister object, std::uint64_t address)
    {
        return memory(object, static_cast<std::int32_t>(offsetof(JumpTargets, targets) + indexOf(address) * indexScale));
    }
    // Write host code that computes the index, or the page, of the guest address in r12.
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
    // Forgets the targets in a part of an MMU page.
    void forget(std::uint64_t first, std::uint64_t size)
    {
        Target *const begin = &targets[indexOf(first) / 4];
        std::replace_if(begin, begin + size / 4, [&](const Target &target) { return (target.page ^ first) <= (inPage | 3); }, Target{});
    }

    // Several addresses that are jumped to in turn can have the same index. The older ones are then moved to other places in the same cache
    // line: their own index XOR one of these numbers. Those are only searched if the address isn't found in its own place. The "page" of a
    // moved target also has the bits by which the index differs.
    static constexpr std::uint32_t otherPlaces[] = {8, 4, 12}, isMoved = 12;
    // Masks for translated code: reading them here is shorter than having them as constants.
    alignas(64) std::uint32_t maskOfIndex = indexMask;
    std::uint64_t maskOfPage = pageOf(~std::uint64_t{0});
    alignas(64) std::array<Target, places> targets;
    FilledEntries<Target, 2048> filled;
    std::uint64_t bit = 1; // this table's bit in TranslationHolder::Entries::targetsIn
};

// The host code that was translated from one page of guest code, and where in it the code of each instruction begins. Such a page is a
// quarter of the smallest page of an MMU.
class TranslationHolder : public StreamAllocator {
public:
    static constexpr std::uint64_t codePageSize = 1024;
    // The smallest page size of MMUs: the parts of such a page lie side by side at every address
    static constexpr std::uint64_t mmuPageSize = 4096;
    static constexpr std::uint64_t unitSize = 2; // instructions begin at multiples of it
    static constexpr std::size_t units = codePageSize / unitSize;
    struct Entries {
        std::array<std::uint32_t, units> code{}; // offset of each instruction's code from the base; 0: it can't be entered
        std::uintptr_t base = 0;
        TranslationHolder *holder;
        mutable std::uint64_t targetsIn = 0; // a bit for each JumpTargets that may lead here

        const std::uint8_t *operator[](std::size_t unit) const { return code[unit] ? reinterpret_cast<const std::uint8_t *>(base + code[unit]) : nullptr; }
        void set(std::size_t unit, const std::uint8_t *entry)
        {
            if (entry && !base) // all code of a core lies within 2 GiB
                base = reinterpret_cast<std::uintptr_t>(entry) - (std::uintptr_t{1} << 31);
            code[unit] = entry ? static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(entry) - base) : 0;
        }
    };

    // address: any address in the guest's page.
    explicit TranslationHolder(BlockAllocator *blocks, std::uint64_t address = 0)
        : StreamAllocator(blocks)
        , pageBase(pageOf(address))
    {
        entries.holder = this;
    }

    static constexpr std::uint64_t pageOf(std::uint64_t address) { return address & ~(codePageSize - 1); }
    static constexpr std::uint64_t mmuPageOf(std::uint64_t address) { return address & ~(mmuPageSize - 1); }
    static constexpr std::size_t unitOf(std::uint64_t address) { return address % codePageSize / unitSize; }

    std::uint64_t getPageBase() const { return pageBase; }
    // A page of memory can be mapped at several guest addresses. This converts any of them to the one at which the page was found first,
    // which all other functions expect.
    std::uint64_t home(std::uint64_t address) const { return pageBase + address % codePageSize; }
    bool runsAnywhere = false; // the code can also run at the page's other addresses

    // Called by the code generator for each instruction, with the place where its host code can be entered. Null: the instruction is only
    // reached within its block, or it has to be executed alone, and needn't be translated again for this page.
    void recordInstruction(std::uint64_t address, const std::uint8_t *entry)
    {
        if (!contains(address) || (isTranslated(address) && !entry))
            return;
        entries.set(unitOf(address), entry);
        translated.set(unitOf(address));
    }
    // Lets the instruction be translated again when it is next needed.
    void dropInstruction(std::uint64_t address) { translated.reset(unitOf(address)); }
    bool isTranslated(std::uint64_t address) const { return contains(address) && translated[unitOf(address)]; }

    bool contains(std::uint64_t address) const { return pageOf(address) == pageBase; }
    // Null if there is no code, or none that can be entered. Other code of the page may jump there directly, since all code of a page is
    // given up at once.
    const std::uint8_t *entryFor(std::uint64_t address) const
    {
        return isTranslated(address) ? entries[unitOf(address)] : nullptr;
    }

    const Entries &getEntries() const { return entries; }

    // A copy of the page's guest memory, as it was last read.
    struct GuestCode {
        std::array<std::uint8_t, codePageSize> bytes{};
        std::array<bool, units> fetched{}; // units from which instructions were read
        bool isNonSecure = false;
        bool isWhole = true; // false: some of it may not be fetched, see CompileContext::mayFetch
        std::uint64_t latency = 0; // time that it takes to fetch a byte, in ticks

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
        std::uint32_t fetchWord(std::uint64_t address)
        {
            const std::size_t unit = unitOf(address);
            fetched[unit] = fetched[unit + 1] = true;
            std::uint32_t word;
            std::memcpy(&word, &bytes[unit * unitSize], sizeof word);
            return word;
        }
    };
    GuestCode *guestCode = nullptr; // null if there is no copy

    // Where direct branches of the page lead, as far as that is known: blocks begin there.
    std::bitset<units> branchTargets;
    std::bitset<units> loops; // instructions that a branch back repeats without calls
    std::size_t writtenInstructions = 0; // counts instructions again when they are translated again
    InstructionSet instructionSet{};
    bool hasExclusives = true; // the page may have exclusive accesses
    // Whether some have come since the page was translated. The code that follows them must then be translated again.
    bool hasNewExclusives() const;
    bool knowsBranchTargets = false; // whether branchTargets, loops and hasExclusives describe the page's current contents
    bool isBranchTarget(std::uint64_t address) const { return contains(address) && branchTargets[unitOf(address)]; }

    // Points to the table for the guest's current address space. Null if branches always have to search for their targets.
    JumpTargets *const *jumpTargets = nullptr;

    // A direct branch to another page within the same MMU page. It leads to code that searches for the target, or directly to the target's
    // code as long as that is known to be valid: see CompileContext::connect.
    struct SideBranch {
        std::uint8_t *distance; // the distance field of the jump
        const std::uint8_t *search;
        std::size_t target; // unit within the target's page
        const std::uint8_t *entry = nullptr; // the target's code, if the branch leads there directly
    };
    std::array<std::vector<SideBranch>, mmuPageSize / codePageSize> sideBranches; // by the target's page
    static constexpr std::size_t placeInMmuPage(std::uint64_t address) { return address % mmuPageSize / codePageSize; }

    // Branches within the page to code that has no translation yet. They search for it until it is translated.
    struct OpenBranch {
        std::uint8_t *distance; // the distance field of the jump
        std::uint64_t target;
    };
    std::vector<OpenBranch> openBranches;

    // Instructions of the page check how an indirect branch got there (FEAT_BTI).
    bool isGuarded = false;

    // Halfwords that were read from the next page, where an instruction or an IT block of this one continues.
    std::vector<std::uint16_t> continuation;

    // While code is written here, it can't be given up.
    bool isBeingWritten = false;

    // Gives up all code. Not allowed while it runs or is being written.
    void reset();

private:
    std::uint64_t pageBase;
    Entries entries;
    std::bitset<units> translated;
};
