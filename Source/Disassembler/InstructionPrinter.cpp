// Disassembles the instructions of a core for debuggers and trace tools. Three disassemblers are asked in turn, as far as the core uses
// them: the one for version 8.1 of the M profile, the library "velin", and the built-in one, which prints what the others don't know.

#include "Disassembler/InstructionPrinter.h"

#include "Codec/BuiltinDisassembler.h"
#include "Disassembler/OvalinPrinter.h"
#include "Disassembler/velin.h"
#include "Features/CoreFeatures.h"
#include "Translator/DecodedInst.h"

#include <algorithm>
#include <cinttypes>
#include <cstdio>
#include <cstring>
#include <span>
#include <utility>

namespace {

// Describes the core's architecture to the codec: the variant for its version, with the extensions that only some cores have.
std::unique_ptr<BuiltinDisassembler> makeBuiltin(const CoreFeatures &features)
{
    struct Variant {
        ArchitectureVersion version;
        unsigned only32Bit, only64Bit, subVariant;
    };
    using enum ArchitectureVersion;
    constexpr Variant variants[] = {{V8_3, 33, 34, 30}, {V8_2, 30, 31, 28}, {V8_1, 27, 28, 24}, {V6, 22, 23, 24}};
    constexpr Variant ofMProfile[] = {{V8, 20, 23, 20}, {V7, 18, 23, 20}, {V6, 14, 23, 0}};
    constexpr unsigned cryptography = 16, atomics = 17, dotProduct = 20;

    const ArchitectureVersion version = features.hasLrcpc ? V8_3 : features.architectureVersion;
    const bool isMProfile = features.profile == CoreFeatures::MProfile;
    const std::span<const Variant> candidates = isMProfile ? std::span<const Variant>(ofMProfile) : variants;
    const Variant &variant = *std::ranges::find_if(candidates, [&](const Variant &row) { return version >= row.version; });
    Icodec::CodecContext architecture32(variant.only32Bit, variant.subVariant),
        architecture64(variant.only64Bit, variant.subVariant);
    if (isMProfile)
        return std::make_unique<BuiltinDisassembler>(architecture32, architecture64);
    architecture64.addExtension(atomics);
    for (Icodec::CodecContext *architecture : {&architecture32, &architecture64}) {
        architecture->addExtension(cryptography);
        if (features.hasDotProduct)
            architecture->addExtension(dotProduct);
    }
    return std::make_unique<BuiltinDisassembler>(architecture32, architecture64);
}

} // namespace

InstructionPrinter::InstructionPrinter(const CoreFeatures &features)
    : libraryA64(features.usesVelinDisassembler ? velin_new(2) : nullptr, velin_free)
    , library32(features.usesVelinDisassembler ? velin_new(features.profile == CoreFeatures::MProfile) : nullptr, velin_free)
    , builtin(makeBuiltin(features))
    , ofVersion8_1(features.mProfile.hasVersion8_1 && features.mProfile.instructionText != MProfileFeatures::AsOthers
                       ? std::make_unique<OvalinPrinter>(features.mProfile.instructionText == MProfileFeatures::AsFields)
                       : nullptr)
{
}

InstructionPrinter::~InstructionPrinter() = default;

void InstructionPrinter::setCustomCoprocessors(std::uint8_t coprocessors)
{
    if (std::exchange(customCoprocessors, coprocessors) == coprocessors)
        return;
    lines.assign(lines.size(), {});
    std::uint64_t configuration = 0; // a byte for each coprocessor
    for (unsigned number = 0; number < 8; ++number)
        configuration |= std::uint64_t{coprocessors >> number & 1u} << 8 * number;
    if (library32)
        velin_set_coproc_config(library32.get(), configuration);
}

void InstructionPrinter::setNames(Names newNames)
{
    names = std::move(newNames);
    builtin->setSymbolLookup(
        [](Icodec::SymbolKind kind, std::int64_t, std::uint64_t target, unsigned, void *self) -> const char * {
            using enum Icodec::SymbolKind;
            // Only these kinds of instruction tell an address by themselves. All others get it from registers, whose contents aren't known
            // here.
            if (kind != Branch && kind != LiteralLoad && kind != LiteralStore && kind != AddressAbove && kind != AddressBelow)
                return nullptr;
            return static_cast<InstructionPrinter *>(self)->nameOf(target, kind == Branch);
        },
        this);
}

// The text for an address that an instruction refers to: "name ; 0x1234", or the number alone if it has no name.
const char *InstructionPrinter::nameOf(std::uint64_t address, bool isFunction)
{
    const std::string name = names(address, isFunction);
    char number[20];
    std::snprintf(number, sizeof number, "0x%" PRIx64, address);
    lastName = name.empty() ? number : name + " ; " + number;
    return lastName.c_str();
}

bool InstructionPrinter::Instruction::isHalfwords() const
{
    return set == InstructionSet::T32 || set == InstructionSet::Kestrix;
}

void InstructionPrinter::print(InstructionSet instructionSet, std::uint64_t address, std::uint32_t opcode,
                               std::uint8_t itState, char *text, std::size_t size)
{
    const Instruction instruction{instructionSet, address, opcode, itState};
    if (names || ofVersion8_1) // such lines aren't kept: they also depend on names, or on VPT blocks that other instructions have begun
        return write(instruction, text, size);
    Line &line = lines[(address >> 1 ^ opcode) % lines.size()];
    if (line.size != size || line.instruction != instruction) {
        write(instruction, text, size);
        line = {instruction, size, text};
        return;
    }
    std::memcpy(text, line.text.c_str(), line.text.size() + 1);
}

void InstructionPrinter::write(const Instruction &instruction, char *text, std::size_t size)
{
    if (ofVersion8_1 && printVersion8_1(instruction, text, size))
        return;
    if (!library32 || !printByLibrary(instruction, text, size))
        printBuiltin(instruction, text, size);
}

bool InstructionPrinter::printVersion8_1(const Instruction &instruction, char *text, std::size_t size)
{
    TextSink sink(text, size);
    const auto place = static_cast<std::uint32_t>(instruction.address);
    const bool hasTwoHalves = instruction.opcode >> 16;
    if (hasTwoHalves && ofVersion8_1->print(place, instruction.opcode, instruction.itState & 15, sink)) {
        sink.terminate();
        return true;
    }
    ofVersion8_1->passOver(place, hasTwoHalves ? 4 : 2);
    return false;
}

bool InstructionPrinter::printByLibrary(const Instruction &instruction, char *text, std::size_t size)
{
    static constexpr auto findName = [](const velin_lookup_query *query, std::int64_t displacement, bool isFunction) {
        const std::uint64_t target = query->address + static_cast<std::uint64_t>(displacement);
        return static_cast<InstructionPrinter *>(query->context)->nameOf(target, isFunction);
    };
    const velin_callbacks callbacks{
        this, [](const velin_lookup_query *query, std::int64_t displacement) { return findName(query, displacement, true); },
        [](const velin_lookup_query *query, std::uint32_t, int, std::int64_t displacement) { return findName(query, displacement, false); },
        [](const velin_lookup_query *query, std::int64_t displacement) { return findName(query, displacement, false); }, nullptr};
    const velin_callbacks *const lookups = names ? &callbacks : nullptr;
    const auto &[set, address, opcode, itState] = instruction;
    std::uint32_t isKnown = 0;
    std::uint8_t nextItState = itState;
    if (instruction.isHalfwords())
        velin_disass_kesto(library32.get(), set == InstructionSet::Kestrix ? 2 : 1, static_cast<std::uint32_t>(address), instruction.first(),
                           instruction.second(), &nextItState, nullptr, &isKnown, text, size, lookups);
    else if (set == InstructionSet::A64)
        velin_disass_32(libraryA64.get(), 1, address, opcode, &isKnown, text, size, lookups);
    else
        velin_disass_32(library32.get(), 0, address, opcode, &isKnown, text, size, lookups);
    return isKnown;
}

void InstructionPrinter::printBuiltin(const Instruction &instruction, char *text, std::size_t size)
{
    builtin->setAddress(instruction.address);
    builtin->setKestrix(instruction.set == InstructionSet::Kestrix);
    builtin->setItState(instruction.itState);
    if (instruction.isHalfwords())
        builtin->disassembleT32(instruction.first(), instruction.second(), text, size);
    else if (instruction.set == InstructionSet::A64)
        builtin->disassembleA64(instruction.opcode, text, size);
    else
        builtin->disassembleA32(instruction.opcode, text, size);
}
