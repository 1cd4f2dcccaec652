#pragma once

#include "HostCode/CodeGen.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>

// Which entries of a table translated code has filled, so that mostly a few are cleared in place of all.
template <class Entry, std::size_t most = 64>
struct FilledEntries {
    std::uint32_t count = 0; // of more than the list holds, nobody knows which
    std::array<Entry *, most> entries;

    template <class Table>
    void clear(Table &table)
    {
        if (count > entries.size())
            table.fill({});
        else
            std::for_each_n(entries.begin(), count, [](Entry *entry) { *entry = {}; });
        count = 0;
    }

    void note(Entry &entry) { entries[count++ % entries.size()] = &entry; }
    // Writes code that notes an entry, whose address is in a register, in the object at base + offset. rax is lost.
    static void emitNote(CodeGen &code, HostRegister base, std::size_t offset, HostRegister entry)
    {
        const auto at = static_cast<std::int32_t>(offset);
        const HostMemory counter = memory(base, at + offsetof(FilledEntries, count)).as(4);
        code.mov(x64::eax, counter);
        code.add(counter, 1);
        code.and_(x64::eax, std::tuple_size_v<decltype(entries)> - 1);
        code.mov(memory(base, x64::rax, sizeof(Entry *), at + offsetof(FilledEntries, entries)), entry);
    }
};
