#pragma once

#include "Codec/Categories.h"
#include "Codec/GenericInstruction.h"

#include <cstdio>
#include <string>

// Records as tests of the codec write and compare them.
namespace Icodec {

// A record as text: its category, its operation, and all fields that aren't 0.
inline std::string describe(const GenericInstruction &record)
{
    std::string text = std::string(categoryName(record.category)).substr(6) + " " + genericEnumName(record.category, record.operation);
    const auto add = [&](const char *name, unsigned long long value) {
        char part[64];
        std::snprintf(part, sizeof part, " %s=%llx", name, value);
        if (value)
            text += part;
    };
    constexpr struct { const char *name; unsigned lowestBit; } slots[] = {{"rd", 0}, {"rn", 8}, {"rm", 14}, {"rt", 20}, {"rt2", 26}};
    for (const auto &slot : slots)
        add(slot.name, record.registers >> slot.lowestBit & 63);
    add("immediate", record.immediate);
    add("operands", record.operands);
    add("qualifiers", record.qualifiers);
    add("status", record.status);
    add("form", record.form);
    add("flags", record.flagsAccess);
    return text;
}

constexpr std::uint32_t registers(unsigned rd, unsigned rn = 0, unsigned rm = 0, unsigned rt = 0, unsigned rt2 = 0)
{
    return rd | rn << 8 | rm << 14 | rt << 20 | rt2 << 26;
}

// Makes a record of a row in a test's table.
template <class Row> GenericInstruction recordOf(const Row &test)
{
    GenericInstruction record;
    record.category = test.category;
    record.operation = test.operation;
    record.registers = test.registers;
    record.immediate = test.immediate;
    record.operands = test.operands;
    record.qualifiers = test.qualifiers;
    record.form = test.form;
    return record;
}

} // namespace Icodec
