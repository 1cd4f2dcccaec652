#include "Bus/AddressMap.h"

#include "Bus/PageState.h"
#include "HostCode/CodeGen.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <type_traits>

namespace qx {

namespace {

constexpr std::size_t maxLeaves = 128;
constexpr unsigned pageShift = 12;

// Where the index of each level of pointers begins in an address; it ends where the level above begins.
template <class A>
constexpr auto levelShifts = std::array{21u};
template <>
constexpr auto levelShifts<std::uint64_t> = std::array{51u, 38u, 24u};

template <class A>
constexpr std::size_t levelSize(std::size_t level)
{
    return std::size_t{1} << ((level == 0 ? sizeof(A) * 8 : levelShifts<A>[level - 1]) - levelShifts<A>[level]);
}
template <class A>
constexpr std::size_t leafSize = std::size_t{1} << (levelShifts<A>.back() - pageShift);

template <class A>
std::size_t levelIndex(A address, std::size_t level)
{
    return static_cast<std::size_t>(address >> levelShifts<A>[level]) & (levelSize<A>(level) - 1);
}

std::unique_ptr<void *[]> makeTable(std::size_t size, void *target)
{
    std::unique_ptr<void *[]> table(new void *[size]);
    std::fill_n(table.get(), size, target);
    return table;
}

// What a slot of each level holds when nothing lies below it: shared by all page tables of a kind.
template <class A, class Access>
struct EmptyTables {
    static constexpr std::size_t levels = levelShifts<A>.size();

    EmptyTables() : leaf(new PageEntry<A, Access>[leafSize<A>])
    {
        below[levels - 1] = leaf.get();
        for (std::size_t level = levels - 1; level > 0; --level) {
            tables[level] = makeTable(levelSize<A>(level), below[level]);
            below[level - 1] = tables[level].get();
        }
    }

    static const EmptyTables &get()
    {
        static const EmptyTables tables;
        return tables;
    }

    std::unique_ptr<PageEntry<A, Access>[]> leaf;
    std::array<std::unique_ptr<void *[]>, levels> tables;
    std::array<void *, levels> below;
};

} // namespace

template <class A, class Access>
AddressMap<A, Access>::AddressMap() : top(makeTable(levelSize<A>(0), EmptyTables<A, Access>::get().below[0]))
{
}

template <class A, class Access>
AddressMap<A, Access>::~AddressMap()
{
    for (Leaf &leaf : leaves)
        endPages(leaf.entries.get());
}

template <class A, class Access>
void AddressMap<A, Access>::endPages(Entry *entries)
{
    std::for_each_n(entries, leafSize<A>, [](Entry &entry) { delete entry.page; });
}

template <class A, class Access>
PageEntry<A, Access> &AddressMap<A, Access>::lookup(A address) const
{
    void *table = top.get();
    for (std::size_t level = 0; level < levelShifts<A>.size(); ++level)
        table = static_cast<void **>(table)[levelIndex(address, level)];
    return static_cast<Entry *>(table)[(address >> pageShift) & (leafSize<A> - 1)];
}

template <class A, class Access>
PageEntry<A, Access> &AddressMap<A, Access>::getOrCreateEntry(A address)
{
    const auto &empty = EmptyTables<A, Access>::get();
    void *table = top.get();
    for (std::size_t level = 0; level < levelShifts<A>.size(); ++level) {
        void *&slot = static_cast<void **>(table)[levelIndex(address, level)];
        if (slot == empty.below[level]) {
            if (level + 1 == levelShifts<A>.size())
                takeLeaf(&slot);
            else
                slot = tables.emplace_back(makeTable(levelSize<A>(level + 1), empty.below[level + 1])).get();
        }
        table = slot;
    }
    return static_cast<Entry *>(table)[(address >> pageShift) & (leafSize<A> - 1)];
}

template <class A, class Access>
void AddressMap<A, Access>::takeLeaf(void **slot)
{
    Leaf leaf;
    if (leaves.size() < maxLeaves) {
        leaf.entries.reset(new Entry[leafSize<A>]);
    } else {
        leaf = std::move(leaves.front());
        leaves.pop_front();
        *leaf.slot = EmptyTables<A, Access>::get().below.back();
        endPages(leaf.entries.get()); // leaves the entries unused
    }
    leaf.slot = slot;
    *slot = leaf.entries.get();
    recent = {}; // it may have been the reused leaf, or the empty one that was here
    leaves.push_back(std::move(leaf));
}

template <class A, class Access>
void AddressMap<A, Access>::emitLookup(CodeGen &code)
{
    using namespace x64;
    constexpr unsigned entryShift = 5; // log2 of the entry's size
    const HostRegister address = r12.as(sizeof(A)), index = r8.as(sizeof(A));
    const HostMemory recentNumber = memory(r10, offsetof(RecentLeaf, number));
    const HostMemory recentEntries = memory(r10, offsetof(RecentLeaf, entries));
    CGLabel found;

    code.mov(r10, &recent);
    code.mov(index, address);
    code.shr(index, levelShifts<A>.back());
    code.mov(rcx, recentEntries);
    code.cmp(r8, recentNumber);
    code.jump(HostCondition::Equal, found);

    code.mov(recentNumber, r8);
    for (std::size_t level = 0; level < levelShifts<A>.size(); ++level) {
        code.mov(index, address);
        code.shr(index, levelShifts<A>[level]);
        if (level == 0)
            code.mov(rcx, top.get());
        else
            code.and_(r8d, levelSize<A>(level) - 1);
        code.mov(rcx, memory(rcx, r8, sizeof(void *)));
    }
    code.mov(recentEntries, rcx);

    code.bind(found);
    code.mov(r8d, r12d);
    code.shr(r8d, pageShift - entryShift);
    code.and_(r8d, (leafSize<A> - 1) << entryShift);
    code.add(rcx, r8);
}

template class AddressMap<std::uint32_t, AccessRead>;
template class AddressMap<std::uint32_t, AccessWrite>;
template class AddressMap<std::uint64_t, AccessRead>;
template class AddressMap<std::uint64_t, AccessWrite>;

} // namespace qx
