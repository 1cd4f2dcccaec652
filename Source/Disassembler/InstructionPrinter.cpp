#include "Disassembler/InstructionPrinter.h"

#include "Codec/BuiltinDisassembler.h"
#include "Disassembler/velin.h"
#include "Translator/CoreFeatures.h"
#include "Translator/DecodedInst.h"

#include <algorithm>

namespace {

// The architecture as the codec knows it: one of its variants for each version, which add what isn't in all cores.
std::unique_ptr<BuiltinDisassembler> makeBuiltin(const CoreFeatures &features)
{
    constexpr struct {
        unsigned version, only32Bit, only64Bit, subVariant;
    } variants[] = {{83, 33, 34, 30}, {82, 30, 31, 28}, {81, 27, 28, 24}, {0, 22, 23, 24}};
    constexpr unsigned cryptography = 16, atomics = 17, dotProduct = 20;

    const unsigned version = features.hasLrcpc ? 83 : features.architectureVersion;
    const auto &variant = *std::ranges::find_if(variants, [&](const auto &row) { return version >= row.version; });
    Icodec::CodecContext architecture32(variant.only32Bit, variant.subVariant),
        architecture64(variant.only64Bit, variant.subVariant);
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
    , library32(features.usesVelinDisassembler ? velin_new(0) : nullptr, velin_free)
    , builtin(features.usesVelinDisassembler ? nullptr : makeBuiltin(features))
{
}

InstructionPrinter::~InstructionPrinter() = default;

void InstructionPrinter::print(InstructionSet instructionSet, std::uint64_t address, std::uint32_t opcode,
                               std::uint8_t itState, char *text, std::size_t size)
{
    const bool hasTwoHalves = opcode >> 16;
    const auto first = static_cast<std::uint16_t>(hasTwoHalves ? opcode >> 16 : opcode);
    const auto second = static_cast<std::uint16_t>(hasTwoHalves ? opcode : 0);
    const bool isKestrix = instructionSet == InstructionSet::Kestrix;
    if (builtin) {
        builtin->setAddress(address);
        builtin->setKestrix(isKestrix);
    }
    switch (instructionSet) {
    case InstructionSet::A64:
        builtin ? builtin->disassembleA64(opcode, text, size)
                : velin_disass_32(libraryA64.get(), 1, address, opcode, nullptr, text, size, nullptr);
        break;
    case InstructionSet::T32:
    case InstructionSet::Kestrix:
        builtin ? builtin->disassembleKesto(first, second, text, size)
                : velin_disass_kesto(library32.get(), isKestrix ? 2 : 1, static_cast<std::uint32_t>(address), first,
                                     second, &itState, nullptr, nullptr, text, size, nullptr);
        break;
    default:
        builtin ? builtin->disassembleQor(opcode, text, size)
                : velin_disass_32(library32.get(), 0, address, opcode, nullptr, text, size, nullptr);
    }
}
