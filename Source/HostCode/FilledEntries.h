#pragma once

#include "HostCode/CodeGen.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>

// Remembers which entries of a table translated code has filled, so that clearing the table needn't touch all of them.
template <class Entry, std::size_t most = 64>
struct FilledEntries {
    std::uint32_t count = 0; // if it is more than the list holds, the whole table is cleared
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
    // Writes code that notes an entry. "entry" holds its address; this object is at base + offset. Changes rax.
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
