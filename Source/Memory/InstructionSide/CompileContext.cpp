#include "Memory/InstructionSide/CompileContext.h"

#include "Memory/InstructionSide/CompilationCache.h"
#include "Memory/InstructionSide/ISidePage.h"

#include <algorithm>

CompileContext::CompileContext(CompilationCache &cache) : cache(cache) {}
CompileContext::~CompileContext() = default;

TranslationHolder *CompileContext::findHolder(std::uint64_t address)
{
    const RecentPage &known = place(address);
    return known.number == numberOf(address) ? known.entries->holder : findPage(address);
}

const std::uint8_t *CompileContext::getCodeEntry(std::uint64_t address)
{
    const TranslationHolder *holder = findHolder(address);
    return holder ? holder->entryFor(address) : nullptr;
}

ISidePage *CompileContext::findPage(std::uint64_t address)
{
    ISidePage *page = upToDatePage(address);
    if (page && (!continuesUnchanged(*page) || (!page->isBeingWritten && cache.obsolescence.turnsObsolete()))) {
        page->giveUpCode();
        page = upToDatePage(address);
    }
    if (page)
        place(address) = {numberOf(address), &page->getEntries()};
    return page;
}

bool CompileContext::continuesUnchanged(const ISidePage &page)
{
    if (page.continuation.empty())
        return true;
    FetchRequest request{.address = page.getPageBase() + TranslationHolder::pageSize, .size = TranslationHolder::unitSize};
    ISidePage *next = upToDatePage(request.address);
    for (const std::uint16_t halfword : page.continuation) {
        if (!next)
            return false;
        next->fetch(request);
        if (request.value != halfword)
            return false;
        request.address += request.size;
    }
    return true;
}

ISidePage *CompileContext::upToDatePage(std::uint64_t address)
{
    ISidePage *page = pageAt(address);
    if (!page || !page->isMapped())
        page = mapPage(address);
    if (!page || !page->refresh(address))
        return nullptr;
    if (!page->isWatched())
        cache.unwatchedPages.push_back(page);
    return page;
}

ISidePage *CompileContext::pageAt(std::uint64_t address)
{
    const auto found = pages.find(numberOf(address));
    return found == pages.end() ? nullptr : found->second.front().get();
}

ISidePage *CompileContext::mapPage(std::uint64_t address)
{
    qx::MemoryMapping *mapping = cache.memory.translateFetch(address);
    if (!mapping->isValid() || std::uint64_t{1} << mapping->getPageSizeLog2(address) < TranslationHolder::pageSize)
        return nullptr;
    const std::uint64_t physical = mapping->getOutputAddress(address);
    const bool nonSecure = mapping->getTransactionAttributes(qx::ReadAccess)->attributes & qx::MemoryAttributes::NonSecure;

    auto &candidates = pages[numberOf(address)];
    const auto known = std::find_if(candidates.begin(), candidates.end(),
        [&](const auto &page) { return page->isAt(physical, nonSecure); });
    if (known == candidates.end())
        candidates.insert(candidates.begin(), std::make_unique<ISidePage>(*this, address, physical, nonSecure));
    else
        std::rotate(candidates.begin(), known, known + 1);
    ISidePage &page = *candidates.front();
    if (!page.isMapped())
        page.attach(*mapping);
    return &page;
}

bool CompileContext::fetch(FetchRequest &request)
{
    auto *page = static_cast<ISidePage *>(findHolder(request.address));
    if (!page)
        return cache.fetchOverBus(request);
    page->fetch(request);
    return true;
}

void CompileContext::forget(const ISidePage &page)
{
    jumpTargets.forget();
    RecentPage &known = place(page.getPageBase());
    if (known.entries == &page.getEntries())
        known = {};
    // So must the one before, if its code goes on here.
    const std::uint64_t address = page.getPageBase() - TranslationHolder::pageSize;
    RecentPage &before = place(address);
    if (before.number == numberOf(address) && !before.entries->holder->continuation.empty())
        before = {};
}

void CompileContext::evict(bool keepRecent)
{
    for (auto entry = pages.begin(); entry != pages.end();) {
        std::erase_if(entry->second, [&](const auto &page) {
            if (page->isBeingWritten || (keepRecent && place(page->getPageBase()).entries == &page->getEntries()))
                return false;
            forget(*page);
            return true;
        });
        entry = entry->second.empty() ? pages.erase(entry) : std::next(entry);
    }
}
