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

// The guest code that a core has translated in one translation context (exception level, security state and so on). Translations belong to
// pages of physical memory: if code can run at any virtual address, processes share it, wherever each has the page.
class CompileContext {
public:
    CompileContext(InstructionSide &cache, bool sharesPages, JumpTargets *&targetsInUse);
    ~CompileContext();

    InstructionSide &cache;

    // Returns the holder for translations of the address. Its code fits what memory holds now. Null when the page can't be fetched from or
    // isn't plain memory: its instructions are fetched and run one by one. Valid until the next look-up.
    TranslationHolder *findHolder(std::uint64_t address);
    // After findHolder has returned null: the failed translation of the address, or null if there was another reason.
    qx::MemoryMapping *getRefusal() const { return refusal; }
    // Whether an instruction that continues on the next page takes the guest's time, because that page's address isn't translated yet.
    bool takesTimeToContinueAt(std::uint64_t nextPage);
    // Host code for the address; null when it isn't translated.
    const std::uint8_t *getCodeEntry(std::uint64_t address);
    // Whether an instruction at the address may be fetched, for a page that findHolder has returned and of which only some parts may run.
    // Records no fault.
    bool mayFetch(TranslationHolder &holder, std::uint64_t address);
    // To be called before new code is translated from the page. False when it can't be read any more.
    bool complete(TranslationHolder &holder);
    // Reads an instruction. When it returns false the memory system has recorded the fault.
    bool fetch(FetchRequest &request);

    // A page whose code is known to fit memory. Pages are kept in sets, selected by their number, in which translated code looks for them.
    struct RecentPage {
        std::uint64_t number = ~std::uint64_t{0}; // address / page size
        const TranslationHolder::Entries *entries = nullptr;
    };
    struct alignas(64) RecentSet : std::array<RecentPage, 4> {}; // fits a cache line of the host
    using RecentPages = std::array<RecentSet, 512>;
    // Selects a place by higher bits of the number, too: programs and their libraries often lie at multiples of large powers of two, and
    // would share places.
    static constexpr std::size_t placeOf(std::uint64_t number, std::size_t places) { return (number ^ number / places) % places; }
    RecentPages &getRecentPages() const { return *spaces.front().recentPages; }
    // A page at a virtual address of one address space
    struct Use {
        qx::MemoryMapping *mapping;
        RecentPages *recentPages; // identifies the address space
        std::uint64_t address;
        std::uint32_t placeInMapping; // among the mapping's observers
        bool isRecent = false;        // the page has been among the recent pages, and may still be

        bool isAt(const RecentPages &space, std::uint64_t wanted) const { return recentPages == &space && address == wanted; }
    };
    // Each address space has recent pages of its own, which are kept while others run.
    void selectAddressSpace(std::uint64_t id)
    {
        if (id != spaceId)
            changeAddressSpace(id);
    }
    void noteEmptied(std::uint64_t id); // see MemoryAccess::noteEmptied
    std::uint64_t spaceId = 0;
    JumpTargets *jumpTargets = nullptr; // of the current address space
    JumpTargets *&targetsInUse;         // where translated code looks: the jump targets of the context that is selected
    bool isRecent(std::uint64_t address) const { return findRecent(address); }
    const TranslationHolder *findRecentHolder(std::uint64_t address) const
    {
        const RecentPage *const known = findRecent(address);
        return known ? known->entries->holder : nullptr;
    }

    // Removes the page from the recent ones, so that it is checked before its code runs again: in all address spaces, or for one use.
    void forget(CodePage &page);
    void forget(CodePage &page, const Use &use);
    // Has direct branches between the page and its neighbours jump straight to their code. Called when more of the page was translated;
    // ends when the page is forgotten.
    void connect(TranslationHolder &holder);
    void disconnect(CodePage &page);
    void disconnectAll();

    // Gives up all pages but the one that is being translated. keepRecent: also keeps the recent pages of the current address space.
    void evict(bool keepRecent);

private:
    void changeAddressSpace(std::uint64_t id);
    void chooseJumpTargets();
    std::unique_ptr<JumpTargets> takeJumpTargets();
    JumpTargets *findTargets(const RecentPages *ofSpace); // null if the address space has none
    static std::uint64_t numberOf(std::uint64_t address) { return address / TranslationHolder::codePageSize; }
    static RecentPage *findRecent(RecentPages &, std::uint64_t address); // null if the page isn't there
    RecentPage *findRecent(std::uint64_t address) const { return findRecent(*spaces.front().recentPages, address); }
    void addRecent(std::uint64_t address, CodePage &);
    bool noteUse(CodePage &, std::uint64_t address); // marks the use in the current address space as recent; false if the page isn't mapped there any more
    void findNeighbours(CodePage &);
    CodePage *findPage(std::uint64_t address);
    CodePage *upToDatePage(std::uint64_t address);
    // Whether the next page is unchanged where code of this page continues on it. False, too, if it would take the guest's time to find out.
    bool continuesUnchanged(const CodePage &page);
    CodePage *mapPage(std::uint64_t address);
    void addNeighbours(std::uint64_t address, CodePage &page);
    qx::MemoryMapping *findMapping(std::uint64_t address);

    struct AddressSpace : RecentSpace {
        std::uint64_t id;
        std::unique_ptr<RecentPages> recentPages;
        std::unique_ptr<JumpTargets> jumpTargets = {}; // only for the address spaces that were used last, ...
        unsigned pages = 0;                            // ... and only if they have used many pages
    };
    static constexpr std::size_t maxSpaces = 128; // of 32 KB each; replaced ones are used again, as fresh memory of the host is slow at first
    static constexpr std::size_t maxJumpTargets = 8; // of 270 KB each
    // All other address spaces use these in turn. Most of them are small: a kernel that isn't mapped in its processes has one for each
    // process, with its entry code.
    JumpTargets targetsOfSmallSpaces;
    std::vector<AddressSpace> spaces; // the last used one is first
    unsigned replaced = 0;
    std::size_t replacements = 0;     // number of recent pages that were replaced
    const bool sharesPages; // processes share pages; code of a page then never continues on the next one
    // Pages by physical number. There are several with one number if their code can't run everywhere: see CodePage::Identity.
    std::unordered_map<std::uint64_t, std::vector<std::unique_ptr<CodePage>>> pages;
    qx::MemoryMapping *refusal = nullptr;
    // The pages that were found last, by virtual and by physical number
    std::array<CodePage *, 2048> lastPages{}, pagesMappedLast{};
    CodePage *&lastPage(std::uint64_t address) { return lastPages[placeOf(numberOf(address), lastPages.size())]; }
    CodePage *&lastPageIn(std::uint64_t physicalBase) { return pagesMappedLast[placeOf(numberOf(physicalBase), pagesMappedLast.size())]; }
};
