#pragma once

#include <cstdint>
#include <vector>

namespace kq {
class CsvTable;
}

// Sorts instruction words by patterns that a file gives. Entries stand in groups, of which the first that fits counts: it leads to
// another group, or to the number of a kind of instructions.
class DecoderTable {
public:
    static constexpr std::uint32_t unknown = ~0u;

    // Of words with 32 or 16 bits. Throws std::runtime_error with what is wrong with the table.
    DecoderTable(const kq::CsvTable &table, std::uint32_t width);

    // The kind of a word, or unknown
    std::uint32_t find(std::uint32_t word) const;

private:
    struct Entry {
        std::uint32_t value, mask;
        bool isGroup; // where it leads
        std::uint32_t target;
    };
    std::vector<Entry> entries;
};
