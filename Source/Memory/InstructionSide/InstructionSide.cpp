#include "Memory/InstructionSide/InstructionSide.h"

#include "Bus/ChannelBusMaster.h"
#include "Bus/LineLender.h"
#include "Bus/MemoryClient.h"
#include "Bus/MemoryMapping.h"
#include "Framework/EnvironmentVariables.h"
#include "HostCode/BlockAllocator.h"
#include "Memory/CoreMemory.h"
#include "Memory/InstructionSide/CodePage.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <utility>

namespace {

constexpr std::uint64_t codePageSize = TranslationHolder::codePageSize;

}

InstructionSide::InstructionSide(CoreMemory &memory, qx::Bus &port, const Surroundings &surroundings)
    : memory(memory)
    , seesOwnStores(surroundings.seesOwnStores)
    , isBehindCaches(surroundings.isBehindCaches)
    , obsolescence(EnvironmentVariables::get_env("KORVEX_ZQ3ISIDEPAGESTATECONFIG"))
    , busMaster(std::make_unique<qx::ChannelBusMaster>(port, true))
{
    busMaster->setObserver(this);
}

InstructionSide::~InstructionSide() = default;

DecodeContext &InstructionSide::getDecodeContext(InstructionSet instructionSet, std::optional<InstructionSet> other, JumpTargets **placeOfTargets)
{
    const auto known = std::ranges::find(decodeContexts, instructionSet, [](const auto &each) { return each.first; });
    if (known != decodeContexts.end())
        return *known->second;
    auto context = std::make_unique<DecodeContext>(*this, other ? &getDecodeContext(*other) : nullptr, placeOfTargets);
    return *decodeContexts.emplace_back(instructionSet, std::move(context)).second;
}

void InstructionSide::selectContexts()
{
    const std::uint64_t key = contextKey();
    for (const auto &[instructionSet, context] : decodeContexts)
        context->select(key);
}

void InstructionSide::selectView(std::uint64_t key)
{
    view = key;
    selectContexts();
}

void InstructionSide::selectAddressSpace(std::uint64_t id)
{
    addressSpace = id;
    selectContexts();
}

void InstructionSide::selectTranslations(bool withHostArithmetic, bool thatStopAnywhere)
{
    const bool changes = hostArithmetic != withHostArithmetic || stopsAnywhere != thatStopAnywhere;
    hostArithmetic = withHostArithmetic;
    stopsAnywhere = thatStopAnywhere;
    if (changes && !decodeContexts.empty())
        selectContexts();
}

bool InstructionSide::hasValidCode(std::uint64_t address) const
{
    for (const auto &[instructionSet, context] : decodeContexts)
        if (context->current().isRecent(address))
            return true;
    return false;
}

// --- Invalidation

template <class Visit> void InstructionSide::forEachCompileContext(Visit &&visit)
{
    for (const auto &[instructionSet, context] : decodeContexts)
        context->forEachCompileContext(visit);
}

void InstructionSide::noteEmptied(std::uint64_t id)
{
    forEachCompileContext([=](CompileContext &context) { context.noteEmptied(id); });
}

template <class Visit> void InstructionSide::forEachPage(std::uint64_t first, std::uint64_t last, Visit &&visit)
{
    for (const auto &[number, page] : pagesByPhysicalNumber)
        if (page->isMappedBetween(first, last) || (!page->runsAnywhere && page->getPageBase() >= TranslationHolder::pageOf(first) && page->getPageBase() <= last))
            visit(*page);
}

// Remembers where breakpoints have been: from then on, code there is kept apart for each virtual address.
void InstructionSide::noteBreakpoints(std::uint64_t firstPage, std::uint64_t lastPage)
{
    if (std::ranges::none_of(pagesWithBreakpoints, [&](const auto &range) { return range.first <= firstPage && lastPage <= range.second; }))
        pagesWithBreakpoints.emplace_back(firstPage, lastPage);
}

bool InstructionSide::hasBreakpoints(std::uint64_t address) const
{
    const std::uint64_t page = TranslationHolder::pageOf(address);
    return std::ranges::any_of(pagesWithBreakpoints, [page](const auto &range) { return range.first <= page && page <= range.second; });
}

template <class Visit> void InstructionSide::forEachPhysicalPage(const qx::AddressRange &range, Visit &&visit)
{
    if (range.empty())
        return;
    const std::uint64_t first = range.lo / codePageSize, last = range.hi / codePageSize;
    if (last - first > pagesByPhysicalNumber.size()) {
        for (const auto &[number, page] : pagesByPhysicalNumber)
            if (number >= first && number <= last)
                visit(*page);
        return;
    }
    for (std::uint64_t number = first; number - first <= last - first; ++number)
        for (auto [page, end] = pagesByPhysicalNumber.equal_range(number); page != end; ++page)
            visit(*page->second);
}

void InstructionSide::invalidate(CodeInvalidation kind, std::uint64_t first, std::uint64_t last)
{
    switch (kind) {
    case CodeInvalidation::Everything:
        for (const auto &[instructionSet, context] : decodeContexts)
            context->clear();
        break;
    case CodeInvalidation::OutOfSpace:
        for (const bool keepRecent : {true, false}) {
            if (blocks->freeBlocks() == 0)
                forEachCompileContext([&](CompileContext &context) { context.evict(keepRecent); });
        }
        break;
    case CodeInvalidation::AllMemory:
        forEachPhysicalPage(qx::AddressRange::whole(), [](CodePage &page) { page.memoryMayHaveChanged(); });
        break;
    case CodeInvalidation::Breakpoints: // for breakpoints, also visits the page before the range, whose code may continue there
        ++renewals;
        noteBreakpoints(TranslationHolder::pageOf(first), TranslationHolder::pageOf(last));
        forEachCompileContext([](CompileContext &context) { context.disconnectAll(); });
        forEachPage(first - std::min(first, codePageSize), last, [&](CodePage &page) {
            if (page.runsAnywhere || page.getPageBase() >= TranslationHolder::pageOf(first) || !page.continuation.empty())
                page.breakpointsChanged();
        });
        break;
    }
}

// The bus calls this when it withdraws direct access to memory, as it does when somebody writes code that is watched.
void InstructionSide::invalidate(const qx::AddressRange &physical)
{
    forEachPhysicalPage(physical, [](CodePage &page) { page.directAccessWithdrawn(); });
}

void InstructionSide::synchronize()
{
    ++renewals;
    steppedPage = nullptr; // the page's copy of guest memory may be outdated
    hearOfChanges();
}

void InstructionSide::hearOfChanges()
{
    for (CodePage *page : unwatchedPages)
        page->memoryMayHaveChanged();
    unwatchedPages.clear();
    if (!changes || changes->getCount() == changesHeard)
        return;
    const auto hear = [this](std::uint64_t address) {
        forEachPhysicalPage({address, address}, [](CodePage &page) { page.memoryMayHaveChanged(); });
    };
    if (!changes->visitAfter(std::exchange(changesHeard, changes->getCount()), hear))
        invalidate(CodeInvalidation::AllMemory);
}

// --- Reading memory

qx::Tx_Result InstructionSide::access(std::uint64_t physicalAddress, qx::TransactionRecord &record,
                                       const qx::MemoryAttributes &attributes, bool *isFollowed)
{
    qx::MemoryClient *core = memory.coreCallback();
    if (core)
        core->beforeBusAccess(record.elapsedTicks);
    const auto answer = busMaster->channels<qx::AccessRead>().acquire(physicalAddress, record, attributes);
    if (core)
        core->afterBusAccess(record.elapsedTicks);
    if (isFollowed) {
        const auto *const cache = answer.channel ? answer.channel->findServer<qx::LineLender<qx::AccessRead>>() : nullptr;
        const qx::ChangeLog *const log = cache ? cache->getCodeChanges() : nullptr;
        if (!changes)
            changes = log;
        *isFollowed = log && log == changes;
    }
    return answer.result;
}

bool InstructionSide::fetchOverBus(FetchRequest &request)
{
    qx::MemoryMapping *mapping = request.refusal ? request.refusal : memory.translateFetch(request.address);
    qx::AccessCheck check;
    std::uint64_t stopAddress;
    while ((check = mapping->checkAccess(request.address, qx::ReadAccess, std::countr_zero(request.size), stopAddress, 1, 0)) == qx::AccessCheck::Retry)
        mapping = memory.translateFetch(request.address);
    if (check != qx::AccessCheck::Proceed)
        return false;

    const qx::MemoryAttributes attributes = *mapping->getTransactionAttributes(qx::ReadAccess);
    request.value = 0;
    request.nonSecure = attributes.attributes & qx::MemoryAttributes::NonSecure;
    request.isGuarded = mapping->isGuardedPage();
    qx::TransactionRecord record;
    record.data = reinterpret_cast<std::uint8_t *>(&request.value);
    record.setLog2Size(request.size);
    const qx::Tx_Result result = access(mapping->getOutputAddress(request.address), record, attributes);
    if (result == qx::Tx_Result::Ok) {
        warnOfSlowCode();
        return true;
    }
    slowCode = {};
    if (mapping->handleBusResponse(request.address, qx::ReadAccess, static_cast<std::uint32_t>(result)))
        return false;
    request.value = mapping->getAbortFillData(); // a filler, which the core executes until the imprecise abort arrives
    return true;
}

void InstructionSide::warnOfSlowCode()
{
    const auto warning = std::exchange(slowCode, {});
    if (!warning.hasWarned || warning.hasWarned->exchange(true))
        return;
    if (kq::parseBoolString(EnvironmentVariables::get_env("KORVEX_VALIDATION").value_or("")).value_or(false))
        std::fprintf(stderr, "QOR Core Model: WARNING - %s\n", warning.text.c_str());
    else
        memory.coreCallback()->message(warning.text.c_str(), 0);
}
