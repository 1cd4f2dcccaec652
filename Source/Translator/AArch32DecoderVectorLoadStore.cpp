#include "Translator/AArch32Decoder.h"

#include <optional>

// Decodes the Advanced SIMD loads and stores of elements and structures (VLDn, VSTn). The first functions describe the transfer; they
// return nothing for reserved encodings, which are UNDEFINED.

namespace {

constexpr std::uint32_t notAligned = 1; // in bytes: every address will do

using Structures = std::optional<StructureTransfer>;

// The members of a structure lie in registers that follow each other, or in every other one.
Structures decodeWhole(std::uint32_t type, std::uint32_t size, std::uint32_t align)
{
    StructureTransfer transfer{.size = size, .alignment = align ? 4u << align : notAligned};
    switch (type) {
    case 0b0111: transfer.repetitions = 1; break;
    case 0b1010: transfer.repetitions = 2; break;
    case 0b0110: transfer.repetitions = 3; break;
    case 0b0010: transfer.repetitions = 4; break;
    case 0b1000: transfer.members = 2; break;
    case 0b1001: transfer.members = 2, transfer.spacing = 2; break;
    case 0b0011: transfer.members = 2, transfer.spacing = 2, transfer.repetitions = 2; break;
    case 0b0100: transfer.members = 3; break;
    case 0b0101: transfer.members = 3, transfer.spacing = 2; break;
    case 0b0000: transfer.members = 4; break;
    case 0b0001: transfer.members = 4, transfer.spacing = 2; break;
    default: return {};
    }
    // The size of the transfer must be a multiple of the alignment, and structures have no members of 64 bits.
    const std::uint32_t registers = transfer.members * transfer.repetitions;
    const std::uint32_t highest = registers == 4 ? 3 : registers == 2 ? 2 : 1;
    if (align > highest || (transfer.members > 1 && size == 3))
        return {};
    return transfer;
}

Structures decodeOne(std::uint32_t members, std::uint32_t size, std::uint32_t indexAndAlign)
{
    const std::uint32_t lowest = indexAndAlign & 1, lower = indexAndAlign & 3;
    StructureTransfer transfer{.kind = StructureTransfer::OneElement, .size = size, .members = members, .alignment = notAligned};
    transfer.index = indexAndAlign >> (size + 1);
    if (size > 0 && members > 1)
        transfer.spacing = 1 + (indexAndAlign >> size & 1);
    switch (members) {
    case 1:
        if (size == 0 ? lowest : size == 1 ? lower & 2 : indexAndAlign & 4 || (lower != 0 && lower != 3))
            return {};
        if (lowest)
            transfer.alignment = 1u << size;
        break;
    case 2:
        if (size == 2 && lower & 2)
            return {};
        if (lowest)
            transfer.alignment = 2u << size;
        break;
    case 3:
        if (size == 2 ? lower : lowest)
            return {};
        break;
    default:
        if (size == 2 && lower == 3)
            return {};
        if (size == 2 ? lower : lowest)
            transfer.alignment = size == 2 ? 4u << lower : 4u << size;
    }
    return transfer;
}

// With "second", a single member fills two registers, and several members lie in every other register.
Structures decodeToAll(std::uint32_t members, std::uint32_t size, bool second, bool aligned)
{
    StructureTransfer transfer{.kind = StructureTransfer::EveryElement, .size = size, .members = members, .alignment = notAligned};
    if (members == 1)
        transfer.repetitions = 1 + second;
    else
        transfer.spacing = 1 + second;
    if (members == 4 && size == 3 && aligned) { // also words, but all four are aligned together
        transfer.size = 2;
        transfer.alignment = 16;
        return transfer;
    }
    if (size == 3 || (aligned && (members == 3 || (members == 1 && size == 0))))
        return {};
    if (aligned)
        transfer.alignment = members == 4 && size == 2 ? 8 : members << size;
    return transfer;
}

}

void AArch32Decoder::decodeElementStructureLoadStore()
{
    if (features.advancedSimdVersion == 0)
        return replaceWithUndefined();
    const std::uint32_t members = bits(9, 8) + 1, size = bits(11, 10);
    const bool isLoad = bit(21);
    Structures transfer;
    if (!bit(23))
        transfer = decodeWhole(bits(11, 8), bits(7, 6), bits(5, 4));
    else if (size < 3)
        transfer = decodeOne(members, size, bits(7, 4));
    else if (isLoad)
        transfer = decodeToAll(members, bits(7, 6), bit(5), bit(4));
    if (!transfer)
        return replaceWithUndefined();

    const Reg first = dd(), rn = field(19, 16), rm = field(3, 0);
    const std::uint32_t last = first.number() + (transfer->members - 1) * transfer->spacing + transfer->repetitions - 1;
    checkNotPc(Unpredictable::Rn, rn, Unpredictable::PcAsBase);
    if (last > 31)
        report(Unpredictable::RegisterRange, first.number(), last - first.number() + 1);
    if (isPc(rn) && !isRewritten())
        return replaceWithUndefined();
    checkExtensionAccess(vectorAccess);
    if (last > 31) // If the last register doesn't exist, nothing is transferred, and the base keeps its value.
        return;
    transfer->load = isLoad;
    (isLoad ? loads : stores) = true;
    // R13 as the index means that the base is incremented by the size of the transfer.
    const bool writeback = !isPc(rm);
    checkNotNull(rn);
    emit<&Op::vectorLoadStoreStructures>(*transfer, first, rn, writeback, writeback && rm != sp ? rm : Reg{});
}
