#pragma once

#include "Memory/InstructionSide/FetchRequest.h"
#include "Translator/TranslationHolder.h"

#include <array>
#include <cstdint>
#include <memory>
#include <unordered_map>
#include <vector>

class CompilationCache;
class ISidePage;

// The guest code that a core has translated in one translation context.
class CompileContext {
public:
    explicit CompileContext(CompilationCache &cache);
    ~CompileContext();

    // The holder for translations of the address, free of code for other instructions than memory holds now. Null when
    // the page can't be fetched from or isn't plain memory: its instructions are fetched and run one by one.
    // Valid until the next look-up.
    TranslationHolder *findHolder(std::uint64_t address);
    // Host code for the address; null when there is none.
    const std::uint8_t *getCodeEntry(std::uint64_t address);
    // Reads an instruction. When it returns false the memory system has recorded the fault.
    bool fetch(FetchRequest &request);

private:
    friend class CompilationCache;
    friend class DecodeContext;
    friend class ISidePage;

    // A page whose code is known to fit memory, in the place that its number selects. Translated code looks here.
    struct RecentPage {
        std::uint64_t number = ~std::uint64_t{0}; // address / page size
        const TranslationHolder::Entries *entries = nullptr;
    };
    static constexpr std::size_t recentPageCount = 2048;

    RecentPage &recentPage(std::uint64_t address) { return recent[address / TranslationHolder::pageSize % recentPageCount]; }
    ISidePage *findPage(std::uint64_t address);
    template <class Visit> void forEachPage(std::uint64_t first, std::uint64_t last, Visit visit);
    void forgetRecent(ISidePage &page);
    void evict();

    CompilationCache &cache;
    std::array<RecentPage, recentPageCount> recent;
    // One virtual page has several when it was mapped to other memory in between. The first is the present one.
    std::unordered_map<std::uint64_t, std::vector<std::unique_ptr<ISidePage>>> pages; // by address / page size
};
