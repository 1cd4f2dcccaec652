#pragma once

#include "Memory/InstructionSide/FetchRequest.h"
#include "Memory/RecentSpaces.h"
#include "Translator/TranslationHolder.h"

#include <array>
#include <cstdint>
#include <memory>
#include <unordered_map>
#include <vector>

class InstructionSide;
class CodePage;
namespace qx {
class MemoryMapping;
}

// The guest code that a core has translated in one translation context. Translations belong to pages of memory: where code may run at
// any address, processes share them, wherever each has the page.
class CompileContext {
public:
    CompileContext(InstructionSide &cache, bool sharesPages, JumpTargets *&targetsInUse);
    ~CompileContext();

    InstructionSide &cache;

    // The holder for translations of the address, free of code for other instructions than memory holds now. Null when
    // the page can't be fetched from or isn't plain memory: its instructions are fetched and run one by one.
    // Valid until the next look-up.
    TranslationHolder *findHolder(std::uint64_t address);
    // Host code for the address; null when there is none.
    const std::uint8_t *getCodeEntry(std::uint64_t address);
    // Whether code of the page, which was found and isn't whole, may run at the address. Nothing is recorded.
    bool mayFetch(TranslationHolder &holder, std::uint64_t address);
    // Before something new is translated from it. False when the page can't be read any more.
    bool complete(TranslationHolder &holder);
    // Reads an instruction. When it returns false the memory system has recorded the fault.
    bool fetch(FetchRequest &request);

    // Pages whose code is known to fit memory, each in the set that its number selects. Translated code looks here.
    struct RecentPage {
        std::uint64_t number = ~std::uint64_t{0}; // address / page size
        const TranslationHolder::Entries *entries = nullptr;
    };
    struct alignas(64) RecentSet : std::array<RecentPage, 4> {}; // a line of the host's cache
    using RecentPages = std::array<RecentSet, 512>;
    // Programs and their libraries often begin at the same distance from each other: the bits above the place have their say, too.
    static constexpr std::size_t placeOf(std::uint64_t number, std::size_t places) { return (number ^ number / places) % places; }
    RecentPages &getRecentPages() const { return *spaces.front().recentPages; }
    // A page at an address of one address space
    struct Use {
        qx::MemoryMapping *mapping;
        RecentPages *recentPages; // of the address space
        std::uint64_t address;
        std::uint32_t placeInMapping; // among its observers
        bool isRecent = false;        // it may be among the recent pages, or have been

        bool isAt(const RecentPages &space, std::uint64_t wanted) const { return recentPages == &space && address == wanted; }
    };
    // Each address space has recent pages of its own, which wait for it while others run.
    void selectAddressSpace(std::uint64_t id)
    {
        if (id != spaceId)
            changeAddressSpace(id);
    }
    void noteEmptied(std::uint64_t id); // see MemoryAccess
    std::uint64_t spaceId = 0;
    JumpTargets *jumpTargets = nullptr; // of the present address space
    JumpTargets *&targetsInUse;         // the same of the context that is selected: translated code looks here
    bool isRecent(std::uint64_t address) const { return findRecent(address); }
    const TranslationHolder *findRecentHolder(std::uint64_t address) const
    {
        const RecentPage *const known = findRecent(address);
        return known ? known->entries->holder : nullptr;
    }

    // The page must be looked at before its code runs again: anywhere, or where it is used so.
    void forget(CodePage &page);
    void forget(CodePage &page, const Use &use);
    // Has direct branches between the page and those beside it lead to their code at once, when more of it was translated. Whoever forgets the
    // page ends that.
    void connect(TranslationHolder &holder);
    void disconnect(CodePage &page);
    void disconnectAll();

    // Gives up pages, all but the one that is being translated.
    void evict(bool keepRecent);

private:
    void changeAddressSpace(std::uint64_t id);
    void chooseJumpTargets();
    std::unique_ptr<JumpTargets> takeJumpTargets();
    JumpTargets *findTargets(const RecentPages *ofSpace); // null where there are none
    static std::uint64_t numberOf(std::uint64_t address) { return address / TranslationHolder::pageSize; }
    static RecentPage *findRecent(RecentPages &, std::uint64_t address); // null when it isn't there
    RecentPage *findRecent(std::uint64_t address) const { return findRecent(*spaces.front().recentPages, address); }
    void addRecent(std::uint64_t address, CodePage &);
    bool noteUse(CodePage &, std::uint64_t address); // in the present address space, unless the page isn't mapped there any more
    void findNeighbours(CodePage &);
    CodePage *findPage(std::uint64_t address);
    CodePage *upToDatePage(std::uint64_t address);
    // Whether the next page still holds what code of this one counts on.
    bool continuesUnchanged(const CodePage &page);
    CodePage *mapPage(std::uint64_t address);
    void addNeighbours(std::uint64_t address, CodePage &page);
    qx::MemoryMapping *findMapping(std::uint64_t address);

    struct AddressSpace : RecentSpace {
        std::uint64_t id;
        std::unique_ptr<RecentPages> recentPages;
        std::unique_ptr<JumpTargets> jumpTargets = {}; // only those used last have some ...
        unsigned pages = 0;                            // ... of which many have been recent
    };
    static constexpr std::size_t maxSpaces = 128; // of 32 KB each, which new ones would need fresh from the host
    static constexpr std::size_t maxJumpTargets = 8; // of 270 KB
    // Others share these while they run. Kernels that hide from their processes have such a space for each, with the way in and out.
    JumpTargets targetsOfSmallSpaces;
    std::vector<AddressSpace> spaces; // the last used comes first
    unsigned replaced = 0;
    std::size_t replacements = 0;     // of recent pages
    const bool sharesPages; // whose code then never goes on in the next one
    // By physical number. A page has several if its code can't run everywhere: see CodePage::Identity.
    std::unordered_map<std::uint64_t, std::vector<std::unique_ptr<CodePage>>> pages;
    // Those that were found last, by their numbers in the address space and in memory
    std::array<CodePage *, 2048> lastPages{}, pagesMappedLast{};
    CodePage *&lastPage(std::uint64_t address) { return lastPages[placeOf(numberOf(address), lastPages.size())]; }
    CodePage *&lastPageIn(std::uint64_t physicalBase) { return pagesMappedLast[placeOf(numberOf(physicalBase), pagesMappedLast.size())]; }
};
