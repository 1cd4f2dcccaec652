/*
 * Keeps the descriptions of registers and their fields, and reads and writes their values for a
 * debugger. Registers and fields are entries of the same list, registers, and an entry's index is
 * the number used in groups, compounds and value accesses. A field has no access functions of its
 * own: its value is cut out of, or merged into, the words of its parent. Values longer than one
 * OskiReg_t travel in chunks, and for texts entry.text holds the state between these calls.
 */
#include "Debug/OskiBase.h"

#include <algorithm>
#include <cstring>

using namespace zorvane;

namespace kq {

namespace {

constexpr std::uint32_t chunkSize = sizeof(OskiReg_t::bytes);

// Empty parts are kept, so later ones keep their index: "a,,b" gives three parts and "a," gives
// two. An empty text gives none.
std::vector<std::string> splitAtCommas(const std::string &text)
{
    std::vector<std::string> parts;
    for (std::size_t start = 0; start <= text.size() && !text.empty();) {
        // Without a further comma, find returns npos and min makes it the text's size; start then
        // passes the size and the loop ends.
        const std::size_t end = std::min(text.find(',', start), text.size());
        parts.push_back(text.substr(start, end - start));
        start = end + 1;
    }
    return parts;
}

std::string trim(const std::string &text)
{
    constexpr const char *space = " \t\n\v\f\r";
    const std::size_t first = text.find_first_not_of(space);
    return first == std::string::npos ? "" : text.substr(first, text.find_last_not_of(space) - first + 1);
}

// Bit 0 is the lowest of words[0]; bit 70 is bit 6 of words[1]. The caller must make sure that the
// word exists.
bool bitOf(const std::vector<std::uint64_t> &words, std::size_t bit)
{
    return words[bit / 64] >> bit % 64 & 1;
}

} // namespace

// --- Description

std::uint32_t OskiBase::addEntry(RegisterEntry entry)
{
    entry.valueNames = splitAtCommas(entry.row.valueNames);
    // Value names override whatever display the row asked for.
    if (!entry.valueNames.empty())
        entry.row.display = OskiDisplay::Names;
    RegisterEntry &kept = registers.emplace_back(std::move(entry));
    // These pointers lead into kept.valueNames and are handed out by describeRegister, so the
    // names must not be changed afterwards.
    for (const std::string &name : kept.valueNames)
        kept.valueNamePointers.push_back(name.c_str());
    const std::uint32_t number = registers.size() - 1;
    enterIntoGroups(number);
    return number;
}

std::uint32_t OskiBase::AddRegister(const Register &reg)
{
    // A whole register is its own parent with lsb 0, so reading and writing need no special case
    // for it. The size before insertion is the number addEntry will give.
    const std::uint32_t number = registers.size();
    return addEntry({.row = reg, .lsb = 0, .parent = number});
}

void OskiBase::enterIntoGroups(std::uint32_t number)
{
    for (const std::string &part : splitAtCommas(registers[number].row.groups)) {
        const std::string name = trim(part);
        if (name.empty())
            continue;
        auto group = std::ranges::find(groups, name, &RegisterGroup::name);
        // insert returns the new group's position, which replaces the old iterator. As new groups
        // go to the end, the ids of existing ones stay the same.
        if (group == groups.end())
            group = groups.insert(group, {name, {}});
        group->members.push_back(number);
    }
}

std::uint32_t OskiBase::AddRegisterField(std::uint32_t reg, const RegisterField &field)
{
    RegisterEntry &parent = registers.at(reg);
    // The copy gives the field its parent's groups, access, id and functions; addEntry thus enters
    // it into the same groups as its parent.
    Register row = parent.row;
    row.name = field.name;
    row.description = field.description;
    row.width = field.width;
    row.valueNames = field.valueNames;
    row.display = OskiDisplay::Number;
    row.debugNumber = oskiNone;
    // Must come before addEntry: the size is still the number the field is about to get, and
    // afterwards would be one too high.
    parent.fields.push_back(registers.size());
    return addEntry({.row = std::move(row), .lsb = field.lsb, .parent = reg});
}

OskiRegInfo_t OskiBase::describeRegister(std::uint32_t number) const
{
    const RegisterEntry &entry = registers[number];
    OskiRegInfo_t info;
    copyText(info.name, entry.row.name.c_str());
    copyText(info.description, entry.row.description.c_str());
    info.number = number;
    info.width = entry.row.width;
    info.lsb = entry.lsb;
    info.fields = entry.fields.size();
    info.access = entry.row.access;
    info.display = entry.row.display;
    info.valueNames = entry.valueNamePointers.size();
    // Only a pointer to the entry's own array is passed on, so the entry must outlive the
    // debugger's use of it.
    info.valueName = entry.valueNamePointers.data();
    info.debugNumber = entry.row.debugNumber;
    return info;
}

OskiReturn_t OskiBase::OskiRegGetGroups(std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual, OskiRegGroup_t *result)
{
    return giveList(groups.size(), start, wanted, actual, result, [this](std::size_t i) {
        OskiRegGroup_t group;
        group.id = static_cast<std::uint32_t>(i);
        copyText(group.name, groups[i].name.c_str());
        copyText(group.description, groups[i].name.c_str());
        group.registers = groups[i].members.size();
        return group;
    });
}

OskiReturn_t OskiBase::OskiRegGetMap(std::uint32_t group, std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual,
                                     OskiRegInfo_t *infos)
{
    std::vector<std::uint32_t> numbers;
    // oskiNone asks for the groups one after another. A register in two groups is listed twice,
    // one in no group not at all; an unknown group gives an empty list.
    if (group == oskiNone)
        for (const RegisterGroup &each : groups)
            numbers.insert(numbers.end(), each.members.begin(), each.members.end());
    else if (group < groups.size())
        numbers = groups[group].members;
    return giveList(numbers.size(), start, wanted, actual, infos, [&](std::size_t i) { return describeRegister(numbers[i]); });
}

OskiReturn_t OskiBase::OskiRegGetCompound(std::uint32_t number, std::uint32_t start, std::uint32_t wanted, std::uint32_t *actual,
                                          std::uint32_t *numbers)
{
    const std::vector<std::uint32_t> none;
    const std::vector<std::uint32_t> &fields = number < registers.size() ? registers[number].fields : none;
    return giveList(fields.size(), start, wanted, actual, numbers, [&](std::size_t i) { return fields[i]; });
}

// --- Values

OskiReturn_t OskiBase::readWords(const RegisterEntry &entry, std::vector<std::uint64_t> &words)
{
    const Register &whole = registers[entry.parent].row;
    // The larger of the two ends sets the size, so bitOf stays inside the words even for a field
    // that reaches past the register's width. 64 bits take one word, 65 take two.
    words.assign((std::max<std::size_t>(whole.width, entry.lsb + entry.row.width) + 63) / 64, 0);
    // A register that is write-only or has no read function counts as zero, without an error. When
    // a field of it is written, the bits around the field are therefore sent as zeros.
    return whole.access != OskiAccess::WriteOnly && whole.functions && whole.functions->read ? whole.functions->read(whole.id, words.data())
                                                                                             : OskiStatusOk;
}

OskiReturn_t OskiBase::readRegister(OskiReg_t &value)
{
    RegisterEntry &entry = registers[value.number];
    std::memset(value.bytes, 0, chunkSize);
    if (entry.row.display == OskiDisplay::Text) {
        // Only chunk 0 fetches the text; later chunks come from the stored copy, so all pieces
        // belong to the same text. A debugger must therefore begin with chunk 0.
        if (value.chunk == 0) {
            entry.text.clear();
            if (entry.row.functions && entry.row.functions->readText)
                if (const Status status = entry.row.functions->readText(entry.row.id, entry.text); status != OskiStatusOk)
                    return status;
        }
        // Limiting the start matters because std::string::copy throws if it lies past the end.
        // Such a chunk stays all zero.
        const std::size_t start = std::min<std::size_t>(std::size_t{value.chunk} * chunkSize, entry.text.size());
        entry.text.copy(reinterpret_cast<char *>(value.bytes), chunkSize, start);
        return OskiStatusOk;
    }
    std::vector<std::uint64_t> words;
    if (const Status status = readWords(entry, words); status != OskiStatusOk)
        return status;
    const std::size_t first = std::size_t{value.chunk} * chunkSize * 8;
    // Packs the value from bit 0 of its first byte upwards. A field with lsb 4 and width 8 takes
    // bits 4 to 11 of the words and fills byte 0. Since first is a multiple of 8, bit % 8 is also
    // the place within the chunk's byte.
    for (std::size_t bit = first; bit < std::min<std::size_t>(first + chunkSize * 8, entry.row.width); ++bit)
        value.bytes[(bit - first) / 8] |= bitOf(words, entry.lsb + bit) << bit % 8;
    return OskiStatusOk;
}

OskiReturn_t OskiBase::writeRegister(const OskiReg_t &value)
{
    RegisterEntry &entry = registers[value.number];
    const Register &whole = registers[entry.parent].row;
    if (whole.access == OskiAccess::ReadOnly)
        return OskiStatusAccessRefused;
    if (entry.row.display == OskiDisplay::Text) {
        const auto *text = reinterpret_cast<const char *>(value.bytes);
        // A zero byte ends the text early. A text that exactly fills its chunk needs another,
        // empty one to be written.
        const std::size_t length = strnlen(text, chunkSize);
        if (value.chunk == 0)
            entry.text.clear();
        entry.text.append(text, length);
        // A text comes in pieces. Only the last one, which isn't full, has the register written.
        return length < chunkSize && whole.functions && whole.functions->writeText ? whole.functions->writeText(whole.id, entry.text)
                                                                                   : OskiStatusOk;
    }
    // The current value is read first so that bits outside this field and this chunk keep their
    // values when the whole register is written back.
    std::vector<std::uint64_t> words;
    if (const Status status = readWords(entry, words); status != OskiStatusOk)
        return status;
    const std::size_t first = std::size_t{value.chunk} * chunkSize * 8;
    for (std::size_t bit = first; bit < std::min<std::size_t>(first + chunkSize * 8, entry.row.width); ++bit) {
        // A field may cross words: with lsb 60 and width 8, bits 0 to 3 go to the top of words[0]
        // and bits 4 to 7 to the bottom of words[1].
        const std::size_t place = entry.lsb + bit;
        const std::uint64_t mask = std::uint64_t{1} << place % 64;
        const bool isSet = value.bytes[(bit - first) / 8] >> bit % 8 & 1;
        words[place / 64] = (words[place / 64] & ~mask) | (isSet ? mask : 0);
    }
    return whole.functions && whole.functions->write ? whole.functions->write(whole.id, words.data()) : OskiStatusOk;
}

OskiReturn_t OskiBase::OskiRegRead(std::uint32_t count, OskiReg_t *values, std::uint32_t *actual)
{
    if (!values || !actual)
        return OskiStatusBadArgument;
    return inSimulation([&] {
        Status status = OskiStatusOk;
        // An unknown number ends the loop without an error, so the caller has to compare *actual
        // with count.
        for (*actual = 0; *actual < count && values[*actual].number < registers.size(); ++*actual)
            if (status = readRegister(values[*actual]); status != OskiStatusOk)
                break;
        return status;
    });
}

OskiReturn_t OskiBase::OskiRegWrite(std::uint32_t count, const OskiReg_t *values, std::uint32_t *actual)
{
    if (!values || !actual)
        return OskiStatusBadArgument;
    return inSimulation([&] {
        Status status = OskiStatusOk;
        for (*actual = 0; *actual < count && values[*actual].number < registers.size(); ++*actual)
            if (status = writeRegister(values[*actual]); status != OskiStatusOk)
                break;
        // Registers written before a failure have changed as well, so the status doesn't matter
        // here.
        if (*actual)
            callbacks.refresh(OskiCallbackObj::RegistersWritten);
        return status;
    });
}

std::uint64_t OskiBase::OskiGetPC()
{
    OskiReg_t pc;
    pc.number = features.pcRegister;
    std::uint32_t actual = 0;
    std::uint64_t value = 0;
    // The count is checked too, since an unknown pcRegister gives OskiStatusOk with nothing read.
    // The result is then 0. Copying the bytes relies on a little-endian host, as readRegister puts
    // the lowest bits first.
    if (OskiRegRead(1, &pc, &actual) == OskiStatusOk && actual == 1)
        std::memcpy(&value, pc.bytes, sizeof value);
    return value;
}

} // namespace kq
