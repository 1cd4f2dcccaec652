#include "Debug/CoreDisassembler.h"

#include "Core/Component/Core.h"
#include "Debug/CoreObjectLoader.h"
#include "Memory/CoreDebugMemoryInterface.h"
#include "Memory/MemoryInterface.h"

#include <algorithm>
#include <bit>
#include <cinttypes>
#include <cstdio>

namespace {

constexpr CoreDisassembler::ModeDescription modes[] = {
    {CoreDisassembler::A32, "A32", "Qor A32 ISA disassembly mode"},
    {CoreDisassembler::T32, "T32", "Qor Kesto ISA disassembly mode"},
    {CoreDisassembler::Kestrix, "Kestrix", "Qor Kestrix ISA disassembly mode"},
    {CoreDisassembler::A64, "A64", "Qor AArch64 ISA disassembly mode"},
};

std::string hexadecimal(std::uint32_t value, int digits)
{
    char text[16];
    std::snprintf(text, sizeof text, "%0*" PRIx32, digits, value);
    return text;
}

} // namespace

CoreDisassembler::CoreDisassembler(Core &core, const CoreObjectLoader &objectLoader)
    : core(core)
    , objectLoader(objectLoader)
    , callbacks{this, [](const velin_lookup_query *query, std::int64_t displacement) { return lookUp(query, displacement, true); },
                [](const velin_lookup_query *query, std::uint32_t, int, std::int64_t displacement) { return lookUp(query, displacement, false); },
                [](const velin_lookup_query *query, std::int64_t displacement) { return lookUp(query, displacement, false); }, nullptr}
{
}

std::span<const CoreDisassembler::ModeDescription> CoreDisassembler::getModes()
{
    return modes;
}

CoreDisassembler::Mode CoreDisassembler::modeNumber(const std::string &name)
{
    const auto found = std::ranges::find(modes, name, &ModeDescription::name);
    return name == "Current" ? Current : found == std::end(modes) ? Unknown : found->number;
}

const char *CoreDisassembler::modeName(Mode mode)
{
    const auto found = std::ranges::find(modes, mode, &ModeDescription::number);
    return mode == Current ? "Current" : found == std::end(modes) ? "" : found->name;
}

CoreDisassembler::Mode CoreDisassembler::getCurrentMode() const
{
    constexpr Mode ofInstructionSet[] = {A32, T32, Unknown, Kestrix, A64};
    return ofInstructionSet[core.getInstructionSet()];
}

velin_handle *CoreDisassembler::handleFor(Mode mode)
{
    Handle &handle = mode == A64 ? a64 : aarch32;
    if (!handle)
        handle.reset(velin_new(mode == A64 ? 2 : 0));
    return handle.get();
}

const char *CoreDisassembler::lookUp(const velin_lookup_query *query, std::int64_t displacement, bool isCode)
{
    auto &self = *static_cast<CoreDisassembler *>(query->context);
    const std::uint64_t address = query->address + static_cast<std::uint64_t>(displacement);
    self.symbolText = isCode ? self.objectLoader.getFunctionName(address) : self.objectLoader.getSymbolName(address);
    if (!self.symbolText.empty())
        self.symbolText += " ; ";
    char number[32];
    std::snprintf(number, sizeof number, "0x%" PRIx64, address);
    self.symbolText += number;
    return self.symbolText.c_str();
}

// Instructions are little-endian, whatever data is.
template <class Unit>
bool CoreDisassembler::read(std::uint64_t address, Unit &value) const
{
    std::uint8_t bytes[sizeof(Unit)];
    if (core.getMemory().currentDebugInterface().read(address, bytes, 1, sizeof bytes) != sizeof bytes)
        return false;
    value = 0;
    for (std::size_t i = 0; i < sizeof bytes; ++i)
        value |= static_cast<Unit>(Unit{bytes[i]} << 8 * i);
    return true;
}

CoreDisassembler::Status CoreDisassembler::disassemble(std::uint64_t &address, std::string &opcode, std::string &text, Mode mode,
                                                       std::optional<std::uint32_t> given)
{
    if (mode == Current)
        mode = getCurrentMode();
    const bool isWide = mode == A64 || mode == A32;
    if (!isWide && mode != T32 && mode != Kestrix)
        return Status::UnknownMode;

    // Of a short instruction set the first halfword is in the low half.
    std::uint32_t word = given.value_or(0);
    std::uint16_t first = static_cast<std::uint16_t>(word), second = static_cast<std::uint16_t>(word >> 16);
    if (!given) {
        if (!(isWide ? read(address, word) : read(address, first))) {
            opcode = isWide ? "-- Memory Abort --" : "<Abort>";
            return Status::MemoryAbort;
        }
        if (!isWide && !read(address + 2, second))
            second = 0;
    }

    char line[1024];
    std::uint32_t isDecoded;
    std::uint64_t length = 4;
    if (isWide) {
        velin_disass_32(handleFor(mode), mode == A64, address, word, &isDecoded, line, sizeof line, &callbacks);
    } else {
        std::uint8_t itState = 0;
        velin_disass_kesto(handleFor(mode), mode == Kestrix ? 2 : 1, static_cast<std::uint32_t>(address), first, second, &itState, &length, &isDecoded,
                           line, sizeof line, &callbacks);
        word = static_cast<std::uint32_t>(first) << 16 | second;
    }
    opcode = length == 2 ? hexadecimal(first, 4) : hexadecimal(word, 8);
    text = (given ? "" : objectLoader.getLabels(address)) + line;
    if (!given)
        address += length;
    return Status::Done;
}
