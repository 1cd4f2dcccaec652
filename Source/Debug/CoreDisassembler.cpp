#include "Debug/CoreDisassembler.h"

#include "Core/Component/Core.h"
#include "Core/Component/CoreExtensions.h"
#include "Core/Debug/DebuggerImpl.h"
#include "Core/State/CoreState.h"
#include "Core/StateM/CustomDatapaths.h"
#include "Debug/CoreObjectLoader.h"
#include "Features/CoreFeatures.h"
#include "Disassembler/InstructionPrinter.h"
#include "Translator/DecodedInst.h"

#include <algorithm>
#include <cinttypes>
#include <cstdio>

// Disassembles a core's instructions for debuggers, with the names of the loaded program's functions.

namespace {

constexpr CoreDisassembler::ModeDescription modesOf32Bit[] = {
    {CoreDisassembler::A32, "QOR", "Qor QOR ISA disassembly mode"},
    {CoreDisassembler::T32, "Kesto", "Qor Kesto ISA disassembly mode"},
    {CoreDisassembler::Kestrix, "Kestrix", "Qor Kestrix ISA disassembly mode"},
    {CoreDisassembler::Pomeru, "Pomeru", "Qor Pomeru ISA disassembly mode"},
};
constexpr CoreDisassembler::ModeDescription modes[] = {
    {CoreDisassembler::A32, "A32", "Qor A32 ISA disassembly mode"},
    {CoreDisassembler::T32, "T32", "Qor Kesto ISA disassembly mode"},
    {CoreDisassembler::Kestrix, "Kestrix", "Qor Kestrix ISA disassembly mode"},
    {CoreDisassembler::A64, "A64", "Qor AArch64 ISA disassembly mode"},
};

constexpr std::uint16_t firstOfTwoHalfwords = 0xE800;

std::uint8_t nextItState(std::uint8_t state, std::uint16_t instruction)
{
    const bool isIt = (instruction & 0xFF00) == 0xBF00 && instruction & 15;
    return isIt ? static_cast<std::uint8_t>(instruction) : state & 7 ? (state & 0xE0) | (state << 1 & 0x1F) : 0;
}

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
{
}

CoreDisassembler::~CoreDisassembler() = default;

std::span<const CoreDisassembler::ModeDescription> CoreDisassembler::getModes() const
{
    return core.getState().features.hasAArch64 ? std::span<const ModeDescription>(modes) : modesOf32Bit;
}

CoreDisassembler::Mode CoreDisassembler::modeNumber(const std::string &name) const
{
    const auto known = getModes();
    const auto found = std::ranges::find(known, name, &ModeDescription::name);
    return name == "Current" ? Current : found == known.end() ? Unknown : found->number;
}

const char *CoreDisassembler::modeName(Mode mode) const
{
    const auto known = getModes();
    const auto found = std::ranges::find(known, mode, &ModeDescription::number);
    return mode == Current ? "Current" : found == known.end() ? "" : found->name;
}

CoreDisassembler::Mode CoreDisassembler::getCurrentMode() const
{
    constexpr Mode ofInstructionSet[] = {A32, T32, Pomeru, Kestrix, A64};
    return ofInstructionSet[core.getState().getInstructionSetState()];
}

template <class Unit>
bool CoreDisassembler::read(std::uint64_t address, Unit &value) const
{
    return core.getState().debugger->readProgram(address, &value, sizeof value, sizeof value);
}

CoreDisassembler::Status CoreDisassembler::disassemble(std::uint64_t &address, std::string &opcode, std::string &text, Mode mode,
                                                       std::optional<std::uint32_t> given)
{
    if (mode == Current)
        mode = getCurrentMode();
    const bool isWide = mode == A64 || mode == A32;
    if (!isWide && mode != T32 && mode != Kestrix)
        return Status::UnknownMode;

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
    const bool isShort = !isWide && first < firstOfTwoHalfwords;
    if (!isWide)
        word = isShort ? first : static_cast<std::uint32_t>(first) << 16 | second;

    if (!printer) {
        printer = std::make_unique<InstructionPrinter>(core.getState().features);
        printer->setNames([this](std::uint64_t target, bool isFunction) {
            return isFunction ? objectLoader.getFunctionName(target) : objectLoader.getSymbolName(target);
        });
    }
    if (const CustomDatapaths *const custom = core.getState().find<CustomDatapaths>())
        printer->setCustomCoprocessors(custom->getCoprocessors());
    char line[1024] = "";
    constexpr InstructionSet ofMode[] = {InstructionSet::A32, InstructionSet::A32, InstructionSet::T32, InstructionSet::Kestrix,
                                         InstructionSet::A32, InstructionSet::A64};
    const CoreExtensions *const extensions = core.getState().extensions;
    if (!extensions || !extensions->print(ofMode[mode], address, word, line))
        printer->print(ofMode[mode], address, word, itState, line, sizeof line);
    itState = mode == T32 ? nextItState(itState, first) : 0;
    opcode = hexadecimal(word, isShort ? 4 : 8);
    text = (given ? "" : objectLoader.getLabels(address)) + line;
    if (!given)
        address += isShort ? 2 : 4;
    return Status::Done;
}
