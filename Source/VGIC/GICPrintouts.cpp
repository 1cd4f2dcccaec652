/*
 * Turns register values into text for messages. Tables describe each register by offset, title and
 * bit fields; find() picks the entry and print() cuts the fields out with valueOf(). Active
 * priorities are printed as a row of bits instead, and list registers have their own function
 * because their layout depends on the value.
 */
#include "VGIC/GICPrintouts.h"

#include <algorithm>
#include <iterator>
#include <vector>

namespace {

// Both bit numbers are inclusive and at most 31, with high not below low; valueOf() relies on this
// for its shifts.
struct Field {
    const char *name;
    unsigned high, low;
    bool isAlwaysShown = true;
};
struct Printout {
    unsigned offset;
    const char *title;
    std::vector<Field> fields;
};
// Stands for isAlwaysShown in the tables: such a field appears only when it is not 0.
constexpr bool ifSet = false;

// One layout for the registers that hold an interrupt's number with its sender.
const std::vector<Field> acknowledged = {{"Reserved", 31, 13, ifSet}, {"CpuID", 12, 10}, {"InterruptID", 9, 0}};

const Printout hypervisorRegisters[] = {
    {0x00, "GICH_HCR", {{"EOICount", 31, 27}, {"Reserved", 26, 8}, {"VGrp1DIE", 7, 7}, {"VGrp1EIE", 6, 6}, {"VGrp0DIE", 5, 5}, {"VGrp0EIE", 4, 4}, {"NPIE", 3, 3}, {"LRENPIE", 2, 2}, {"UIE", 1, 1}, {"En", 0, 0}}},
    {0x10, "GICH_MISR", {{"Reserved", 31, 8, ifSet}, {"VGrp1D", 7, 7}, {"VGrp1E", 6, 6}, {"VGrp0D", 5, 5}, {"VGrp0E", 4, 4}, {"NP", 3, 3}, {"LRENP", 2, 2}, {"U", 1, 1}, {"EOI", 0, 0}}},
};
const Printout guestRegisters[] = {
    {0x00, "GICV_CTLR", {{"Reserved", 31, 10, ifSet}, {"EOImode", 9, 9}, {"Reserved2", 8, 5, ifSet}, {"SBPR", 4, 4}, {"FIQEn", 3, 3}, {"AckCtl", 2, 2}, {"EnableNS", 1, 1}, {"EnableS", 0, 0}}},
    {0x04, "GICV_PMR", {{"Reserved", 31, 8, ifSet}, {"Priority", 7, 3}, {"Reserved2", 2, 0, ifSet}}},
    {0x0C, "GICV_IAR", acknowledged},
    {0x10, "GICV_EOIR", acknowledged},
    {0x14, "GICV_RPR", {{"Reserved", 31, 8, ifSet}, {"Priority", 7, 0}}},
    {0x18, "GICV_HPPIR", acknowledged},
    {0x24, "GICV_AEOIR", acknowledged},
    {0x28, "GICV_AHPPIR", acknowledged},
    {0x1000, "GICV_DIR", acknowledged},
};

std::uint32_t valueOf(const Field &field, std::uint32_t value)
{
    // The left shift pushes out the bits above the field, the right shift those below. For bits 12
    // to 10 of 0x803, shifts by 19 and 29 give 2.
    return value << (31 - field.high) >> (31 - field.high + field.low);
}

// For example, 0x80 in GICV_RPR gives "GICV_RPR:[ Priority:128 ]", without the reserved field
// because it is 0.
std::string print(const char *title, const std::vector<Field> &fields, std::uint32_t value)
{
    std::string text = std::string(title) + ":[ ";
    for (const Field &field : fields)
        if (const std::uint32_t number = valueOf(field, value); field.isAlwaysShown || number)
            text += std::string(field.name) + ':' + std::to_string(number) + ' ';
    return text + ']';
}

// A priority's bit is 1 while an interrupt of it is active.
std::string printActivePriorities(const char *start, std::uint32_t value)
{
    std::string text = start;
    // The highest bit comes first, and the test before the decrement lets the unsigned counter
    // reach 0 without wrapping inside the loop. An underscore follows each byte but the last.
    for (unsigned number = 32; number-- > 0;) {
        text += value >> number & 1 ? '1' : '0';
        if (number % 8 == 0 && number)
            text += '_';
    }
    return text + " ]";
}

std::string find(const auto &registers, unsigned offset, std::uint32_t value)
{
    const auto printout = std::ranges::find(registers, offset, &Printout::offset);
    // An unknown offset is no error and gives an empty text.
    return printout == std::end(registers) ? "" : print(printout->title, printout->fields, value);
}

}

std::string printHypervisorRegister(unsigned offset, std::uint32_t value)
{
    return offset == 0xF0 ? printActivePriorities("GICH_APR:[ APn:0b", value) : find(hypervisorRegisters, offset, value);
}

std::string printGuestRegister(unsigned offset, std::uint32_t value)
{
    return offset == 0xD0 ? printActivePriorities("GICV_APRn:[ ImpDef:0b", value) : find(guestRegisters, offset, value);
}

std::string printListRegister(unsigned number, std::uint32_t value)
{
    constexpr const char *states[] = {"Invalid", "Pending", "Active", "Pend+Act"};
    const Field group{"NS", 30, 30}, priority{"Priority", 27, 23}, reserved{"Reserved", 22, 20}, physical{"HW_PhysicalID", 19, 10}, tellsEnd{"nHW_EI", 19, 19},
        sender{"nHW_CpuID", 12, 10}, id{"VirtualNumber", 9, 0};
    const auto show = [value](const Field &field) { return std::string(field.name) + ':' + std::to_string(valueOf(field, value)) + ' '; };
    // Bit 31 decides how bits 19 to 10 are read: as one physical number, or as the end flag in bit
    // 19 and the sender in bits 12 to 10. So 0x90000005 shows a pending interrupt 5 with physical
    // number 0.
    const bool isHardware = value >> 31;
    return "LR" + std::to_string(number) + "=GICH_LRn:[ " + show(group) + states[value >> 28 & 3] + ' ' + show(priority) + (valueOf(reserved, value) ? show(reserved) : "")
        + (isHardware ? show(physical) : show(tellsEnd) + show(sender)) + show(id) + ']';
}
