#include "Memory/VMSA/SharedKernel.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace vmsa {

std::uint64_t SharedKernel::read(const std::uint8_t *place)
{
    std::uint64_t contents;
    std::memcpy(&contents, place, sizeof contents);
    return contents;
}

std::int32_t SharedKernel::spaceOf(const Space &space) const
{
    return TLBEntry::firstShared - static_cast<std::int32_t>(&space - spaces.data());
}

SharedKernel::Space &SharedKernel::find(const Registers &registers)
{
    const auto known = std::ranges::find(spaces, registers, &Space::registers);
    if (known != spaces.end())
        return *known;
    Space &space = spaces[tables++ % spaces.size()];
    endTurn(space);
    clear(space);
    space.registers = registers;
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
        tables %= spaces.size();
    if (space.user != asid)
        endTurn(space);
    space.user = asid;
    const auto seen = space.seen.find(asid);
    if (seen == space.seen.end() || seen->second != space.changes)
        examine(space);
    used = &space;
}

void SharedKernel::leave()
{
    if (used)
        used->seen[used->user] = used->changes;
    used = nullptr;
}

void SharedKernel::add(TLBEntry &entry)
{
    entry.sharedAs = current();
    entry.descriptor = steps.back().place;
    entry.contents = steps.back().contents;
    used->pages.push_back(steps.back());
    ++used->changes;
    steps.pop_back();
    for (const Step &step : steps)
        if (std::ranges::find(used->tables, step) == used->tables.end())
            used->tables.push_back(step);
}

void SharedKernel::examine(Space &space)
{
    if (!std::exchange(arePlacesValid, true))
        std::ranges::for_each(spaces, [this](Space &each) { clear(each); });
    if (!std::ranges::all_of(space.tables, &Step::isUnchanged))
        return clear(space);
    constexpr std::size_t tooMany = 4096;
    if (space.pages.size() > tooMany || !std::ranges::all_of(space.pages, &Step::isUnchanged))
        dropChanged(space);
}

void SharedKernel::dropChanged(Space &space)
{
    space.pages.clear();
    tlb.forEachOf(spaceOf(space), [&](TLBEntry &entry) {
        if (const Step page{entry.descriptor, entry.contents}; page.isUnchanged())
            space.pages.push_back(page);
        else
            entry.release();
    });
}

void SharedKernel::clear(Space &space)
{
    tlb.forEachOf(spaceOf(space), [](TLBEntry &entry) { entry.release(); });
    space.tables.clear();
    space.pages.clear();
}

// The kernel has used memory of the process, too. These addresses mean something else to others.
void SharedKernel::endTurn(Space &space)
{
    tlb.forEachOf(static_cast<std::int32_t>(space.user), [&](TLBEntry &entry) { entry.dropMappingsOfLevel(space.registers.exceptionLevel); });
}

void SharedKernel::asidInvalidated(std::uint32_t asid)
{
    for (Space &space : spaces)
        space.seen.erase(asid);
    if (used && used->user == asid)
        examine(*used);
}

} // namespace vmsa
