#include "Models/Pravo32/DecoderTable.h"

#include "Framework/CsvTable.h"

#include <bit>
#include <stdexcept>
#include <string>

DecoderTable::DecoderTable(const kq::CsvTable &table, std::uint32_t width)
{
    constexpr std::size_t columns = 4;
    constexpr std::uint32_t signature = 3237919422;
    const std::string onTable = " on table \"" + table.getName() + "\".";
    const auto fail = [](const std::string &text) { throw std::runtime_error(text); };
    if (table.getLabels().size() < columns)
        fail("Expected at least 4 columns but found " + std::to_string(table.getLabels().size()) + onTable);
    const auto &rows = table.getRows();
    if (rows.size() < 2)
        fail("Not enough rows in the csv file. At least two expected" + onTable);

    const kq::CsvTable::Row &header = rows.front();
    const std::string inHeader = " in header row " + std::to_string(header.number) + onTable;
    const auto size = header.numberAt(1), bits = header.numberAt(2);
    if (!size)
        fail("Expected an unsigned number as the second parameter (size) r" + inHeader);
    if (!bits)
        fail("Expected an unsigned number as the third parameter (bits) r" + inHeader);
    if (header.cells.size() < columns || header.cells[3] != std::to_string(signature))
        fail("Wrong decoder serialization file, FlatDecoder serialization expected" + inHeader);
    if (*bits != width)
        fail("You are trying to restore a " + std::to_string(*bits) + " decoder file with a " + std::to_string(width) + " decoder" + inHeader);

    std::uint32_t sum = std::rotl(std::rotl(*size, 1) + width, 1) + signature;
    const auto add = [&](std::uint32_t value) { sum = std::rotl(sum, 1) + value; };
    for (std::size_t index = 1; index <= *size; ++index) {
        if (index == rows.size())
            fail("Unexpected end of table. Expected more rows in accordance with decoder's size.");
        const kq::CsvTable::Row &row = rows[index];
        const std::string inRow = " in row " + std::to_string(row.number) + onTable;
        const auto pattern = row.numberAt(0), mask = row.numberAt(1), group = row.numberAt(2), kind = row.numberAt(3);
        if (!pattern || !mask)
            fail("Not a number" + inRow);
        if (group.has_value() == kind.has_value())
            fail("One (and only one) of the fields child/ticket should be set" + inRow);
        if (group && *group >= *size)
            fail("There is no entry " + std::to_string(*group) + inRow);
        for (const std::uint32_t value : {*pattern, *mask, group ? *group : *kind})
            add(value);
        entries.push_back({*pattern & *mask, *mask, group.has_value(), group ? *group : *kind});
    }
    if (*size + 1 >= rows.size())
        fail("Expected checksum at the end of table.");
    const kq::CsvTable::Row &last = rows[*size + 1];
    const auto expected = last.numberAt(1);
    if (!expected)
        fail("Not a valid checksum in row " + std::to_string(last.number) + onTable);
    if (*expected != sum)
        fail("Incorrect Checksum.");
}

std::uint32_t DecoderTable::find(std::uint32_t word) const
{
    std::size_t index = 0;
    for (std::size_t step = 0; step < entries.size() && index < entries.size(); ++step) { // groups might lead in a circle
        const Entry &entry = entries[index];
        if ((word ^ entry.value) & entry.mask)
            ++index;
        else if (entry.isGroup)
            index = entry.target;
        else
            return entry.target;
    }
    return unknown;
}
