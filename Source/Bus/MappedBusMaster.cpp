/*
 * Carries out reads, writes and tag accesses of a master page by page, as cheaply as the page
 * allows. An access first looks up the entry of its page, kept separately for reads and writes. If
 * the entry has a host page and the flags permit it, the data is copied at once; otherwise onPage
 * hands the access to a PageState, made on demand. Accesses that cross a page are split here,
 * after the owner has decided which parts may take place.
 */
#include "Bus/MappedBusMaster.h"

#include "Bus/MemoryCoreCallbackInterface.h"
#include "Bus/PageState.h"
#include "Framework/EnvironmentVariables.h"

#include <algorithm>
#include <cstring>

namespace qx {

namespace {

constexpr std::uint32_t pageSize = 0x1000;

} // namespace

// Direct unaligned copies are on when the variable is unset, and off when its text isn't a
// boolean.
template <class A>
MappedBusMaster<A>::MappedBusMaster(Owner &owner, ChannelBusMaster &bus, PartialPages &partialPages)
    : owner(owner)
    , bus(bus)
    , partialPages(partialPages)
    , copiesUnaligned(kq::parseBoolString(QVEnvironmentVariables::get_env("KORVEX_ENABLE_UNALIGNED_ACCESS_PREFETCH").value_or("1")).value_or(false))
{
}

// The caller has to make sure that the entry has a host page and that the bytes end within it;
// nothing is checked here. A write only reads from data, which is why the write functions may cast
// const away.
template <class A>
template <class Access>
void MappedBusMaster<A>::copyDirectly(const PageEntry<A, Access> &entry, A address, void *data, std::uint32_t size) const
{
    std::uint8_t *host = entry.hostPage + (address & (pageSize - 1));
    if constexpr (std::is_same_v<Access, AccessRead>)
        std::memcpy(data, host, size);
    else
        std::memcpy(host, data, size);
    // Skipping the transaction doesn't make the access free: at a cost of 2 per byte, 8 bytes
    // consume 16 ticks.
    if (entry.costPerByte != 0)
        owner.getCostSink()->consumeTicks(std::uint64_t{entry.costPerByte} * size);
}

// The state of the page, made when it has none.
template <class A>
template <class Access>
PageState<A, Access> &MappedBusMaster<A>::getPage(A address)
{
    if (auto *page = lookup<Access>(address).page)
        return *page;
    constexpr std::uint32_t kind = std::is_same_v<Access, AccessRead> ? ReadAccess : WriteAccess;
    MemoryMapping &mapping = *owner.getMapping(address, kind);
    PageEntry<A, Access> *entry;
    if constexpr (std::is_same_v<Access, AccessRead>)
        entry = &readPages.getOrCreateEntry(address);
    else
        entry = &writePages.getOrCreateEntry(address);
    // The state isn't returned to an owner; it is found again through the entry of its page and
    // deleted from there. onPage relies on a deleted state no longer being in the entry, or
    // getPage would return it again.
    return *new PageState<A, Access>(*entry, owner, bus, partialPages, address, mapping);
}

// Runs the operation on the state of the page and repeats it with a new state for as long as it
// answers PageAccessRefresh. The operation can therefore run more than once and must not keep a
// reference to the page between runs.
template <class A>
template <class Access, class Operation>
PageAccessStatus MappedBusMaster<A>::onPage(A address, Operation &&operation)
{
    // A state made earlier may be outdated here, so it is dropped before use. Deleting null is
    // harmless if there is none.
    if (owner.mustRebuildPage())
        delete lookup<Access>(address).page;
    for (;;) {
        const PageAccessStatus status = operation(getPage<Access>(address));
        if (status != PageAccessRefresh)
            return status;
        delete lookup<Access>(address).page;
    }
}

template <class A>
template <class Access>
PageAccessStatus MappedBusMaster<A>::access(A address, void *data, std::uint32_t log2Size, std::uint32_t count, std::uint32_t flags)
{
    // The number of whole elements left in the page: at offset 0xFF8 with elements of 4 bytes it
    // is 2. A count of 4 then leaves 8 overflow bytes.
    const std::uint32_t inPage = (pageSize - (address & (pageSize - 1))) >> log2Size;
    if (count <= inPage) {
        const auto &entry = lookup<Access>(address);
        // Accesses that need normal memory may only be copied directly where the entry allows
        // unaligned accesses; elsewhere the page state has to judge them.
        const bool isRightMemory = entry.allowsUnaligned || !(flags & AccessFlags::needsNormalMemory);
        if (entry.hostPage && isRightMemory && AccessFlags::mayGoDirectly(flags)) {
            copyDirectly(entry, address, data, count << log2Size);
            return PageAccessOk;
        }
        return onPage<Access>(address, [&](auto &page) { return page.access(address, data, log2Size, count, flags); });
    }

    PageCrossingRequest request{.address = address,
                                .isRead = std::is_same_v<Access, AccessRead>,
                                .elementSize = 1u << log2Size,
                                .count = count,
                                .overflowBytes = (count - inPage) << log2Size,
                                .unaligned = false};
    PageCrossingDecision decision;
    // The owner is asked before any data moves, so a refusal leaves both pages untouched.
    PageAccessStatus status = owner.resolvePageCrossing(request, decision, flags);
    if (status == PageAccessOk && decision.doFirst)
        status = access<Access>(address, data, log2Size, inPage, flags);
    if (status != PageAccessOk || !decision.doSecond)
        return status;
    // The owner tells where the second part begins. That part may cross a page again, in which
    // case it is split and judged anew.
    return access<Access>(owner.rangeEndForAddress(address), static_cast<std::uint8_t *>(data) + (inPage << log2Size), log2Size,
                          count - inPage, flags);
}

template <class A>
template <class Access>
PageAccessStatus MappedBusMaster<A>::accessUnaligned(A address, void *data, std::uint32_t log2Size, std::uint32_t count, std::uint32_t flags)
{
    // Counts bytes rather than elements, because an element itself may straddle the boundary. At
    // offset 0xFFD, 8 bytes have 3 in the page and an overflow of 5. There is only one split, so
    // the overflow must fit in the next page.
    const std::uint32_t total = count << log2Size, inPage = pageSize - (address & (pageSize - 1));
    const std::uint32_t overflow = total > inPage ? total - inPage : 0;
    // An access that ends before the end of its page leaves the decision at its defaults, so these
    // must allow the first part.
    PageCrossingDecision decision;
    std::uint32_t first = total;
    // An access that ends exactly with its page is judged too.
    if (total >= inPage) {
        PageCrossingRequest request{.address = address,
                                    .isRead = std::is_same_v<Access, AccessRead>,
                                    .elementSize = 1u << log2Size,
                                    .count = count,
                                    .overflowBytes = overflow,
                                    .unaligned = true};
        const PageAccessStatus status = owner.resolvePageCrossing(request, decision, flags | AccessFlags::unaligned);
        if (status != PageAccessOk)
            return status;
        // Takes off what belongs to the second page, and whatever else the owner withholds from
        // the first; nothing may be left.
        first -= decision.firstPageShortening + overflow;
    }

    const auto accessPart = [&](A partAddress, std::uint8_t *partData, std::uint32_t size, bool viaElementRoutine, std::uint32_t partFlags) {
        // The element routine gets the part as single bytes, which are aligned at any address.
        if (viaElementRoutine)
            return access<Access>(partAddress, partData, 0, size, partFlags);
        if (const auto &entry = lookup<Access>(partAddress); copiesUnaligned && entry.hostPage && entry.allowsUnaligned && AccessFlags::mayGoDirectly(partFlags)) {
            copyDirectly(entry, partAddress, partData, size);
            return PageAccessOk;
        }
        return onPage<Access>(partAddress, [&](auto &page) { return page.accessUnaligned(partAddress, partData, size, partFlags); });
    };
    auto *bytes = static_cast<std::uint8_t *>(data);
    if (decision.doFirst && first != 0) {
        const PageAccessStatus status = accessPart(address, bytes, first, decision.firstViaElementRoutine, flags);
        if (status != PageAccessOk)
            return status;
    }
    if (overflow == 0 || !decision.doSecond)
        return PageAccessOk;
    // Through the element routine the second part goes without the caller's flags, unlike the
    // first.
    return accessPart(owner.rangeEndForAddress(address), bytes + first, overflow, decision.secondViaElementRoutine,
                      decision.secondViaElementRoutine ? 0 : flags);
}

template <class A>
template <class Access>
std::uint8_t *MappedBusMaster<A>::getHostPage(A address, std::uint32_t flags)
{
    // A host page that is already known is returned without looking at the flags.
    if (std::uint8_t *host = lookup<Access>(address).hostPage)
        return host;
    // An access of no elements moves no data but makes the page state do its work, which may enter
    // a host page. The entry has to be looked up again afterwards, since the state may have been
    // replaced.
    const PageAccessStatus status = onPage<Access>(address, [&](auto &page) { return page.access(address, nullptr, 0, 0, flags); });
    return status == PageAccessOk ? lookup<Access>(address).hostPage : nullptr;
}

// Never creates a page state or asks the owner about crossings. False means that nothing was
// copied directly and the caller has to take the ordinary way.
template <class A>
template <class Access>
bool MappedBusMaster<A>::transferDirectly(A address, void *data, std::uint32_t size)
{
    const PageEntry<A, Access> &entry = lookup<Access>(address);
    // Size must not exceed a page, or the subtraction wraps. 8 bytes at offset 0xFFC fail, as
    // 0xFFC is above 0xFF8.
    if ((address & (pageSize - 1)) > pageSize - size || !entry.page)
        return false;
    if (!entry.hostPage)
        return entry.page->copy(address, data, size);
    copyDirectly(entry, address, data, size);
    return true;
}

template <class A>
bool MappedBusMaster<A>::readDirectly(A address, void *data, std::uint32_t size)
{
    return transferDirectly<AccessRead>(address, data, size);
}

template <class A>
bool MappedBusMaster<A>::writeDirectly(A address, const void *data, std::uint32_t size)
{
    return transferDirectly<AccessWrite>(address, const_cast<void *>(data), size);
}

template <class A>
PageAccessStatus MappedBusMaster<A>::read(A address, void *data, std::uint32_t log2Size, std::uint32_t count, std::uint32_t flags)
{
    return access<AccessRead>(address, data, log2Size, count, flags);
}

template <class A>
PageAccessStatus MappedBusMaster<A>::write(A address, const void *data, std::uint32_t log2Size, std::uint32_t count, std::uint32_t flags)
{
    return access<AccessWrite>(address, const_cast<void *>(data), log2Size, count, flags);
}

template <class A>
PageAccessStatus MappedBusMaster<A>::readUnaligned(A address, void *data, std::uint32_t log2Size, std::uint32_t count, std::uint32_t flags)
{
    return accessUnaligned<AccessRead>(address, data, log2Size, count, flags);
}

template <class A>
PageAccessStatus MappedBusMaster<A>::writeUnaligned(A address, const void *data, std::uint32_t log2Size, std::uint32_t count, std::uint32_t flags)
{
    return accessUnaligned<AccessWrite>(address, const_cast<void *>(data), log2Size, count, flags);
}

template <class A>
template <class Access>
PageAccessStatus MappedBusMaster<A>::accessTags(A address, std::uint8_t *tags, std::uint32_t count, std::uint32_t flags)
{
    // One tag covers 16 bytes, so at offset 0xFC0 four tags are left in the page; of six, two go
    // to the next call.
    const std::uint32_t inPage = std::min<std::uint32_t>(count, (pageSize - (address & (pageSize - 1))) / 16);
    const PageAccessStatus status = onPage<Access>(address, [&](auto &page) { return page.accessTags(address, tags, inPage, flags); });
    if (status != PageAccessOk || inPage == count)
        return status;
    // Goes on page by page without asking for a crossing decision. If a later page fails, the tags
    // of earlier ones have already been handled. Null tags stay null instead of being advanced.
    return accessTags<Access>(owner.rangeEndForAddress(address), tags ? tags + inPage : nullptr, count - inPage, flags);
}

template <class A>
PageAccessStatus MappedBusMaster<A>::readTags(A address, std::uint8_t *tags, std::uint32_t count)
{
    return accessTags<AccessRead>(address, tags, count, 0);
}

template <class A>
PageAccessStatus MappedBusMaster<A>::writeTags(A address, const std::uint8_t *tags, std::uint32_t count, std::uint32_t flags)
{
    return accessTags<AccessWrite>(address, const_cast<std::uint8_t *>(tags), count, AccessFlags::storesTags | flags);
}

// Only looks: null if the page has no state yet, as none is made for this.
template <class A>
const std::uint8_t *MappedBusMaster<A>::getPageTags(A address, bool isRead)
{
    const auto tagsOf = [](auto *page) { return page ? page->getPageTags() : nullptr; };
    return isRead ? tagsOf(lookup<AccessRead>(address).page) : tagsOf(lookup<AccessWrite>(address).page);
}

template <class A>
std::uint8_t *MappedBusMaster<A>::getReadHostPage(A address, std::uint32_t flags)
{
    return getHostPage<AccessRead>(address, flags);
}

template <class A>
std::uint8_t *MappedBusMaster<A>::getWriteHostPage(A address, std::uint32_t flags)
{
    return getHostPage<AccessWrite>(address, flags);
}

template <class A>
void MappedBusMaster<A>::reviewExclusives(A address, bool isRead)
{
    const auto review = [](auto &entry) {
        if (entry.hostPage)
            entry.page->reviewExclusives();
    };
    constexpr std::uint32_t flags = AccessFlags::nonFaulting;
    const auto isDirectInParts = [](const auto &entry) { return entry.page && entry.page->isDirectInParts(); };
    // Such a page is left alone, before the request for a host page below could make it do
    // anything.
    if (isRead ? isDirectInParts(lookup<AccessRead>(address)) : isDirectInParts(lookup<AccessWrite>(address)))
        return;
    // Looks the entry up again, because the request may just have created it or replaced its
    // state.
    if (isRead ? getReadHostPage(address, flags) : getWriteHostPage(address, flags))
        isRead ? review(lookup<AccessRead>(address)) : review(lookup<AccessWrite>(address));
}

// Makes the state if there is none, but doesn't go through onPage, so mustRebuildPage isn't
// consulted.
template <class A>
MemoryMapping &MappedBusMaster<A>::getReadMapping(A address)
{
    return getPage<AccessRead>(address).getMapping(address);
}

template <class A>
MemoryMapping &MappedBusMaster<A>::getWriteMapping(A address)
{
    return getPage<AccessWrite>(address).getMapping(address);
}

// The templates are defined in this source file, so other address types would fail to link unless
// they are added here.
template class MappedBusMaster<std::uint32_t>;
template class MappedBusMaster<std::uint64_t>;

} // namespace qx
