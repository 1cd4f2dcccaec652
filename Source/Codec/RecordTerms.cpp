#include "Codec/RecordTerms.h"

#include <charconv>
#include <stdexcept>
#include <string>

// Reads the terms of tables about records, and has the conditions that they can name.

namespace Icodec {

namespace {

constexpr struct {
    std::string_view name;
    bool (*holds)(const GenericInstruction &);
} conditionNames[] = {
    {"byRegister", [](const GenericInstruction &record) { return (record.operands & 1) != 0; }}, // the amount of a shift is in a register
    {"doubleword", [](const GenericInstruction &record) { return (record.operands >> 10 & 7) == 3; }}, // the access has 64 bits
    {"indexed",
     [](const GenericInstruction &record) { return (record.operands & 0x2000) != 0; }}, // writes the base back
    {"listWriteback", [](const GenericInstruction &record) { return (record.operands & 1) != 0; }},
    {"structureWriteback", [](const GenericInstruction &record) { return (record.operands & 3) != 0; }},
    {"structureByRegister", [](const GenericInstruction &record) { return (record.operands & 3) == 2; }},
    {"partOfRegister",
     [](const GenericInstruction &record) { return (record.immediate >> 6 & 0x3fff) != 31 << 7; }}, // a bitfield that isn't the whole register
    {"rtNotPc", [](const GenericInstruction &record) { return record.rt() != 15; }},
    {"fpscr", [](const GenericInstruction &record) { return record.rm() == 1; }},
    {"fpsr", [](const GenericInstruction &record) { return record.immediate == 0x433441; }},
    {"restoresStatus", [](const GenericInstruction &record) { return (record.operands >> 8 & 255) == 1; }},
    {"current", [](const GenericInstruction &record) { return !(record.operands & 0x8000); }}, // the current status, not the saved one
    {"statusNumber", [](const GenericInstruction &record) { return (record.operands & 255) <= 3; }},
    {"flagsField", [](const GenericInstruction &record) { return record.operands & 3 || record.operands & 0x800; }},
    {"statusField", [](const GenericInstruction &record) { return record.operands & 3 || record.operands & 0x400; }},
    {"fField", [](const GenericInstruction &record) { return (record.operands & 0x800) != 0; }},
    {"sField", [](const GenericInstruction &record) { return (record.operands & 0x400) != 0; }},
    {"toFloatStatus", [](const GenericInstruction &record) { return record.flagsAccess < 16; }},
    {"plainForm",
     [](const GenericInstruction &record) { return (record.operation & 31) < 8; }}, // neither saturating nor halving
};

} // namespace

Category findCategory(std::string_view name)
{
    constexpr std::string_view names[] = {
#define CATEGORY(name, gimop, operationSet, operations) #name,
#include "Codec/Categories.inc"
#undef CATEGORY
    };
    for (unsigned number = 0; number < categoryCount; number++)
        if (names[number] == name)
            return static_cast<Category>(number);
    throw std::invalid_argument("no such category: " + std::string(name));
}

RecordTerm::RecordTerm(Category category, std::string_view text)
    : name(takePart(text, ':'))
{
    while (!text.empty()) {
        std::string_view part = takePart(text, '&');
        if (part[0] != '=' && part[0] != '!') {
            const std::size_t before = conditions.size();
            for (const auto &row : conditionNames)
                if (row.name == part)
                    conditions.push_back(row.holds);
            if (conditions.size() == before)
                throw std::invalid_argument("no such condition: " + std::string(part));
            continue;
        }
        exceptOperations = part[0] == '!';
        part.remove_prefix(1);
        while (!part.empty()) {
            const std::string_view operationName = takePart(part, '|');
            int operation = findOperation(category, operationName);
            if (operation < 0)
                std::from_chars(operationName.data(), operationName.data() + operationName.size(), operation);
            operations.push_back(static_cast<std::uint8_t>(operation));
        }
    }
}

} // namespace Icodec
