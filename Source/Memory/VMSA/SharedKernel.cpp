#include "Memory/VMSA/SharedKernel.h"

#include <algorithm>
#include <utility>

// Lets processes share the TLB entries of their kernel, even if its pages aren't global.

namespace vmsa {

std::int32_t SharedKernel::spaceOf(const Space &space) const
{
    return TLBEntry::firstShared - static_cast<std::int32_t>(&space - spaces.data());
}

SharedKernel::Space &SharedKernel::find(const Registers &registers)
{
    const auto known = std::ranges::find(spaces, registers, &Space::registers);
    if (known != spaces.end())
        return *known;
    Space &space = spaces[newTables++ % spaces.size()];
    endTurn(space);
    clear(space);
    space.registers = registers;
    space.usesSecondKernelView = !lastUsedSecondView;
    space.seen.clear();
    return space;
}

void SharedKernel::enter(const Registers &registers, std::uint32_t asid)
{
    if (used && used->registers == registers && used->user == asid)
        return;
    leave();
    constexpr std::size_t many = 8;
    Space &space = find(registers);
    if (space.seen.size() > many)
        newTables %= spaces.size();
    if (space.user != asid)
        endTurn(space);
    space.user = asid;
    const auto seen = space.seen.find(asid);
    if (const std::uint64_t known = seen == space.seen.end() ? 0 : seen->second; known != space.changes)
        examine(space, known);
    used = &space;
    lastUsedSecondView = space.usesSecondKernelView;
}

void SharedKernel::leave()
{
    if (used)
        used->seen[used->user] = used->changes;
    used = nullptr;
}

void SharedKernel::add(TLBEntry &entry, const std::vector<WalkStep> &steps)
{
    if (used->gaps > used->pages.size() / 2)
        closeGaps(*used);
    entry.sharedAs = current();
    entry.sharer = this;
    entry.placeAtSharer = static_cast<std::uint32_t>(used->pages.size());
    used->pages.push_back({&entry, ++used->changes});
    used->descriptors.push_back(steps.back());
    for (auto step = steps.begin(); step != steps.end() - 1; ++step)
        if (std::ranges::find(used->tables, *step) == used->tables.end())
            used->tables.push_back(*step);
}

void SharedKernel::remove(const TLBEntry &entry)
{
    Space &space = spaces[static_cast<std::size_t>(TLBEntry::firstShared - entry.sharedAs)];
    space.pages[entry.placeAtSharer].entry = nullptr;
    ++space.gaps;
}

void SharedKernel::closeGaps(Space &space)
{
    std::uint32_t kept = 0;
    for (std::size_t place = 0; place < space.pages.size(); ++place) {
        if (!space.pages[place].entry)
            continue;
        space.pages[place].entry->placeAtSharer = kept;
        space.pages[kept] = space.pages[place];
        space.descriptors[kept++] = space.descriptors[place];
    }
    space.pages.resize(kept);
    space.descriptors.resize(kept);
    space.gaps = 0;
}

// Keeps the keys of entries for the current process's own memory, by which endTurn() finds them.
void SharedKernel::noteUseByKernel(const TLBEntry &entry)
{
    const bool isOfUser = used && entry.regime == used->registers.regime && entry.asid == static_cast<std::int32_t>(used->user) && !entry.sharedAs;
    if (isOfUser && used->usedOfUser.size() < roomForUsed)
        used->usedOfUser.push_back({entry.vaBase, entry.regime, entry.asid, entry.vmid});
}

// Drops shared translations whose descriptors have changed. Those that the ASID has seen before may stay until it is invalidated.
void SharedKernel::examine(Space &space, std::uint64_t known)
{
    if (!std::exchange(arePlacesValid, true))
        std::ranges::for_each(spaces, [this](Space &each) { clear(each); });
    if (!std::ranges::all_of(space.tables, &WalkStep::isUnchanged))
        return clear(space);
    const auto firstNew = std::ranges::upper_bound(space.pages, known, {}, &Page::number);
    const auto isChanged = [](const WalkStep &step) { return !step.isUnchanged(); };
    const auto begin = space.descriptors.begin(), end = space.descriptors.end();
    for (auto next = begin + (firstNew - space.pages.begin()); (next = std::find_if(next, end, isChanged)) != end; ++next)
        if (TLBEntry *const entry = space.pages[static_cast<std::size_t>(next - begin)].entry)
            entry->release();
}

void SharedKernel::clear(Space &space)
{
    for (const Page &page : space.pages)
        if (page.entry)
            page.entry->release();
    closeGaps(space);
    space.tables.clear();
}

// The kernel has one view of memory for all processes. So its mappings of the last process's memory are dropped before another process
// runs.
void SharedKernel::endTurn(Space &space)
{
    const auto end = [&](TLBEntry &entry) { entry.dropMappingsOfKernel(exceptionLevelOf(space.registers.regime)); };
    if (space.usedOfUser.size() == roomForUsed)
        tlb.forEachOf(space.usedOfUser.front(), end);
    else
        for (const TLBLookupKey &key : space.usedOfUser)
            if (TLBEntry *const entry = tlb.lookup(key))
                end(*entry);
    space.usedOfUser.clear();
}

void SharedKernel::asidInvalidated(std::uint32_t asid)
{
    for (Space &space : spaces)
        space.seen.erase(asid);
    if (used && used->user == asid)
        examine(*used, 0);
}

} // namespace vmsa
