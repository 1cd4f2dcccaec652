#include "Memory/InstructionSide/CompileContext.h"

#include "Bus/MemoryClient.h"
#include "Memory/CoreMemory.h"
#include "Memory/InstructionSide/CodePage.h"
#include "Memory/InstructionSide/InstructionSide.h"
#include "Memory/VMSA/VMSA.h"

#include <algorithm>
#include <functional>
#include <span>
#include <utility>

// Pages of the MMU are larger than those by which code is translated.
static constexpr unsigned mmuPageLog2 = 12;

CompileContext::CompileContext(InstructionSide &cache, bool sharesPages, JumpTargets *&targetsInUse)
    : cache(cache)
    , targetsInUse(targetsInUse)
    , sharesPages(sharesPages)
{
    targetsOfSmallSpaces.bit = std::uint64_t{1} << maxJumpTargets;
    changeAddressSpace(cache.addressSpace);
}

CompileContext::~CompileContext() = default;

void CompileContext::changeAddressSpace(std::uint64_t id)
{
    spaceId = id;
    auto known = std::ranges::find(spaces, id, &AddressSpace::id);
    const bool isKnown = known != spaces.end();
    if (!isKnown)
        known = findReplaced(spaces, maxSpaces, replaced, std::identity());
    if (known == spaces.end()) {
        known = spaces.insert(known, {{}, id, std::make_unique<RecentPages>()});
    } else if (!isKnown) {
        known->id = id;
        known->recentPages->fill({});
        known->pages = 0;
        if (known->jumpTargets)
            known->jumpTargets->forget();
    }
    known->isEmptied = false;
    known->isNew = !isKnown;
    moveToFront(spaces, known);
    chooseJumpTargets();
    if (jumpTargets == &targetsOfSmallSpaces)
        jumpTargets->forget();
}

void CompileContext::noteEmptied(std::uint64_t id)
{
    for (AddressSpace &space : spaces)
        space.isEmptied |= space.id == id;
    if (id == spaceId)
        spaceId = ~std::uint64_t{0}; // so that the address space is looked up when it is next selected
}

void CompileContext::chooseJumpTargets()
{
    constexpr unsigned many = 16;
    AddressSpace &space = spaces.front();
    if (!space.jumpTargets && space.pages > many)
        space.jumpTargets = takeJumpTargets();
    JumpTargets *const old = std::exchange(jumpTargets, space.jumpTargets ? space.jumpTargets.get() : &targetsOfSmallSpaces);
    if (targetsInUse == old)
        targetsInUse = jumpTargets;
}

// Returns new jump targets, or those of the address space that was used longest ago.
std::unique_ptr<JumpTargets> CompileContext::takeJumpTargets()
{
    const auto hasTargets = [](const AddressSpace &space) { return space.jumpTargets != nullptr; };
    const auto count = static_cast<std::size_t>(std::ranges::count_if(spaces, hasTargets));
    if (count < maxJumpTargets) {
        auto targets = std::make_unique<JumpTargets>();
        targets->bit = std::uint64_t{1} << count;
        return targets;
    }
    auto targets = std::move(std::find_if(spaces.rbegin(), spaces.rend(), hasTargets)->jumpTargets);
    targets->forget();
    return targets;
}

CompileContext::RecentPage *CompileContext::findRecent(RecentPages &recent, std::uint64_t address)
{
    RecentSet &set = recent[placeOf(numberOf(address), recent.size())];
    const auto known = std::ranges::find(set, numberOf(address), &RecentPage::number);
    return known == set.end() ? nullptr : &*known;
}

// Pages of a full set are replaced in turn. If new pages always took the same place, two of them could replace each other for ever.
void CompileContext::addRecent(std::uint64_t address, CodePage &page)
{
    if (!noteUse(page, address))
        return;
    ++spaces.front().pages;
    chooseJumpTargets();
    const TranslationHolder::Entries &entries = page.getEntries();
    RecentPages &recent = *spaces.front().recentPages;
    RecentPage *place = findRecent(recent, address);
    if (place && place->entries != &entries) {
        jumpTargets->forget(); // some may refer to the page that was at this address before
    } else if (!place) {
        RecentSet &set = recent[placeOf(numberOf(address), recent.size())];
        place = &set[replacements++ % set.size()];
        // If an instruction of the replaced page continues on the next one, a change there would no longer remove the jump targets in the
        // replaced page: so they go now.
        if (!sharesPages && place->entries && !place->entries->holder->continuation.empty())
            jumpTargets->forget(place->number * TranslationHolder::codePageSize, TranslationHolder::codePageSize);
    }
    *place = {numberOf(address), &entries};
}

bool CompileContext::noteUse(CodePage &page, std::uint64_t address)
{
    const auto isHere = [&](const Use &use) { return use.isAt(getRecentPages(), TranslationHolder::pageOf(address)); };
    const auto use = std::find_if(page.uses.rbegin(), page.uses.rend(), isHere); // mostly the last one
    return use != page.uses.rend() && (use->isRecent = true);
}

TranslationHolder *CompileContext::findHolder(std::uint64_t address)
{
    const RecentPage *const known = findRecent(address);
    return known ? known->entries->holder : findPage(address);
}

const std::uint8_t *CompileContext::getCodeEntry(std::uint64_t address)
{
    const TranslationHolder *holder = findHolder(address);
    const std::uint8_t *const entry = holder ? holder->entryFor(holder->home(address)) : nullptr;
    cache.traces.entryFound.fire(address, static_cast<const void *>(entry));
    return entry;
}

CodePage *CompileContext::findPage(std::uint64_t address)
{
    const CodePage *const last = lastPage(address);
    const bool isNewHere = !last || !last->isMappedAt(address);
    CodePage *page = upToDatePage(address);
    if (page && (!continuesUnchanged(*page) || (!page->isBeingWritten && cache.obsolescence.turnsObsolete()))) {
        page->giveUpCode();
        page = upToDatePage(address);
    }
    if (page)
        addRecent(address, *page);
    if (page && !page->isConnected)
        connect(*page);
    if (page && isNewHere)
        addNeighbours(address, *page);
    return page;
}

// A program that runs one of our pages mostly runs the others in the same page of the MMU. If these have valid code and only lack a mapping
// in this address space, they get it now.
void CompileContext::addNeighbours(std::uint64_t address, CodePage &page)
{
    if (!page.runsAnywhere || !page.isMappedAt(address) || page.getMapping().getPageSizeLog2(address) < mmuPageLog2)
        return;
    for (std::uint64_t distance = TranslationHolder::codePageSize; distance < 1 << mmuPageLog2; distance += TranslationHolder::codePageSize) {
        const std::uint64_t there = TranslationHolder::pageOf(address) ^ distance;
        CodePage::Identity identity = page.identity;
        identity.physicalBase ^= distance;
        CodePage *const neighbour = lastPageIn(identity.physicalBase);
        if (!neighbour || neighbour->identity != identity || neighbour->isMappedAt(there) || !neighbour->fitsMemory() || cache.hasBreakpoints(there))
            continue;
        lastPage(there) = neighbour;
        neighbour->attach(page.getMapping(), there, true);
        if (neighbour->fitsMemory())
            addRecent(there, *neighbour);
    }
}

bool CompileContext::continuesUnchanged(const CodePage &page)
{
    if (sharesPages || page.continuation.empty())
        return true;
    FetchRequest request{.address = page.getPageBase() + TranslationHolder::codePageSize, .size = TranslationHolder::unitSize};
    // To translate the next page's address can take the guest's time. A core that is restored from a checkpoint has no translated code yet,
    // and takes that time only when an instruction continues there. To take it at the same moment, this core gives up its code, and
    // translates it again.
    if (takesTimeToContinueAt(request.address))
        return false;
    CodePage *next = upToDatePage(request.address);
    if (next)
        noteUse(*next, request.address);
    for (const std::uint16_t halfword : page.continuation) {
        if (!next)
            return false;
        next->fetch(request);
        if (request.value != halfword)
            return false;
        request.address += request.size;
    }
    // One page can have changed while the core waited for the other.
    return page.isUnchanged() && next->isUnchanged();
}

bool CompileContext::takesTimeToContinueAt(std::uint64_t nextPage)
{
    const CodePage *const known = lastPage(nextPage);
    const bool isMapped = nextPage % TranslationHolder::mmuPageSize || (known && known->isMappedAt(nextPage));
    VMSA *const vmsa = cache.memory.getVmsa();
    return vmsa && !isMapped && vmsa->translationsTakeTime();
}

CodePage *CompileContext::upToDatePage(std::uint64_t address)
{
    refusal = nullptr;
    CodePage *page = lastPage(address);
    if (!page || !page->isMappedAt(address))
        page = mapPage(address);
    if (!page || !page->refresh(address))
        return nullptr;
    if (!page->isWatched())
        cache.unwatchedPages.push_back(page);
    return page;
}

// Our pages in the same page of the MMU share a mapping: if one of them has it, no translation is needed.
qx::MemoryMapping *CompileContext::findMapping(std::uint64_t address)
{
    const std::uint64_t first = address >> mmuPageLog2 << mmuPageLog2;
    for (std::uint64_t offset = 0; offset < 1 << mmuPageLog2; offset += TranslationHolder::codePageSize)
        if (const CodePage *const page = lastPage(first + offset); page && page->isMappedAt(first + offset))
            if (qx::MemoryMapping &mapping = page->getMapping(); mapping.getPageSizeLog2(first) >= mmuPageLog2)
                return &mapping;
    const qx::MayWait forTables(cache.memory.coreCallback());
    return cache.memory.translateFetch(address);
}

CodePage *CompileContext::mapPage(std::uint64_t address)
{
    qx::MemoryMapping *mapping = findMapping(address);
    if (!mapping->isValid()) {
        refusal = mapping;
        return nullptr;
    }
    const std::uint64_t mappedSize = std::uint64_t{1} << mapping->getPageSizeLog2(address);
    const bool isOfWholePage = mappedSize >= TranslationHolder::codePageSize, isOfNeighbours = mappedSize >= TranslationHolder::mmuPageSize;
    const CodePage::Identity identity{
        .physicalBase = TranslationHolder::pageOf(mapping->getOutputAddress(address)),
        .isNonSecure = (mapping->getTransactionAttributes(qx::ReadAccess)->attributes & qx::MemoryAttributes::NonSecure) != 0,
        .isGuarded = mapping->isGuardedPage(),
        .onlyAddress = sharesPages && isOfNeighbours && !cache.hasBreakpoints(address) ? CodePage::Identity::anywhere : TranslationHolder::pageOf(address),
    };
    CodePage *&page = lastPageIn(identity.physicalBase);
    if (!page || page->identity != identity) {
        auto &candidates = pages[numberOf(identity.physicalBase)];
        auto known = std::ranges::find(candidates, identity, [](const auto &candidate) { return candidate->identity; });
        if (known == candidates.end()) {
            known = candidates.insert(known, std::make_unique<CodePage>(*this, address, identity));
            findNeighbours(**known);
        }
        page = known->get();
    }
    lastPage(address) = page;
    page->attach(*mapping, address, isOfWholePage);
    return page;
}

bool CompileContext::mayFetch(TranslationHolder &holder, std::uint64_t address)
{
    return static_cast<CodePage &>(holder).mayFetch(address);
}

bool CompileContext::complete(TranslationHolder &holder)
{
    return static_cast<CodePage &>(holder).complete();
}

bool CompileContext::fetch(FetchRequest &request)
{
    if (!request.refusal) {
        auto *const page = static_cast<CodePage *>(findHolder(request.address));
        if (page && page->mayFetch(request.address)) {
            page->fetch(request);
            cache.traces.fetched.fire(request.address, false);
            return true;
        }
        request.refusal = page ? nullptr : refusal;
    }
    return cache.fetchOverBus(request);
}

JumpTargets *CompileContext::findTargets(const RecentPages *ofSpace)
{
    if (ofSpace == &getRecentPages())
        return jumpTargets;
    const auto known = std::ranges::find(spaces, ofSpace, [](const AddressSpace &space) { return space.recentPages.get(); });
    return known == spaces.end() ? nullptr : known->jumpTargets.get();
}

void CompileContext::findNeighbours(CodePage &page)
{
    for (std::uint64_t distance = TranslationHolder::codePageSize; distance < TranslationHolder::mmuPageSize; distance += TranslationHolder::codePageSize) {
        CodePage::Identity identity = page.identity;
        identity.physicalBase ^= distance;
        const auto there = pages.find(numberOf(identity.physicalBase));
        if (there == pages.end())
            continue;
        for (const auto &neighbour : there->second)
            if (neighbour->identity == identity) {
                page.neighbours[neighbour->placeInMemory()] = neighbour.get();
                neighbour->neighbours[page.placeInMemory()] = &page;
            }
    }
}

void CompileContext::connect(TranslationHolder &holder)
{
    auto &page = static_cast<CodePage &>(holder);
    // Code with a breakpoint is only for one virtual address: connected branches would lead past it.
    if (!page.runsAnywhere || !page.fitsMemory() || !cache.pagesWithBreakpoints.empty())
        return;
    page.isConnected = true;
    for (CodePage *const neighbour : page.neighbours)
        if (neighbour) {
            neighbour->leadTo(page);
            page.leadTo(*neighbour);
        }
}

void CompileContext::disconnect(CodePage &page)
{
    if (!std::exchange(page.isConnected, false))
        return;
    for (CodePage *const neighbour : page.neighbours)
        if (neighbour)
            neighbour->leadTo(page);
}

void CompileContext::disconnectAll()
{
    for (const auto &[number, candidates] : pages)
        for (const auto &page : candidates)
            disconnect(*page);
}

void CompileContext::forget(CodePage &page)
{
    disconnect(page);
    for (Use &use : page.uses)
        if (std::exchange(use.isRecent, false))
            forget(page, use);
}

void CompileContext::forget(CodePage &page, const Use &use)
{
    if (RecentPage *const known = findRecent(*use.recentPages, use.address); known && known->entries == &page.getEntries())
        *known = {};
    // The page before must be forgotten, too, if its code continues on this one.
    RecentPage *const before = sharesPages ? nullptr : findRecent(*use.recentPages, use.address - TranslationHolder::codePageSize);
    const bool goesOnHere = before && !before->entries->holder->continuation.empty();
    if (goesOnHere)
        *before = {};
    std::uint64_t &targetsIn = page.getEntries().targetsIn;
    JumpTargets *const targets = goesOnHere || targetsIn ? findTargets(use.recentPages) : nullptr;
    if (targets && (goesOnHere || targets->bit & targetsIn)) {
        targets->forget();
        targetsIn &= ~targets->bit;
    }
}

void CompileContext::evict(bool keepRecent)
{
    lastPages.fill(nullptr);
    pagesMappedLast.fill(nullptr);
    const auto isRecentHere = [&](const CodePage &page) {
        return std::ranges::any_of(page.uses, [&](const Use &use) {
            const RecentPage *const known = use.recentPages == spaces.front().recentPages.get() ? findRecent(use.address) : nullptr;
            return known && known->entries == &page.getEntries();
        });
    };
    for (auto entry = pages.begin(); entry != pages.end();) {
        std::erase_if(entry->second, [&](const auto &page) {
            if (page->isBeingWritten || (keepRecent && isRecentHere(*page)))
                return false;
            forget(*page);
            return true;
        });
        entry = entry->second.empty() ? pages.erase(entry) : std::next(entry);
    }
}
