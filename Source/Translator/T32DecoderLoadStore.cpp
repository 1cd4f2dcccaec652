#include "Translator/T32Decoder.h"

#include <bit>

// Decodes the loads and stores of T32.

namespace {

// Sizes of accesses, as in Transfer
constexpr std::uint32_t byte = 0, halfword = 1, word32 = 2, signExtends = 4;
constexpr std::uint32_t lrInList = 1 << 14, pcInList = 1 << 15;

}

// --- One halfword

void T32Decoder::decodeLoadLiteral16()
{
    queueTransfer({true, word32, field(10, 8), {.base = {guest::pc64}, .offset = static_cast<std::int32_t>(bits(7, 0) * 4)}});
}

void T32Decoder::decodeLoadStoreRegister16()
{
    constexpr struct {
        bool isLoad;
        std::uint32_t size;
    } forms[] = {
        {false, word32}, {false, halfword}, {false, byte}, {true, byte + signExtends},
        {true, word32},  {true, halfword},  {true, byte},  {true, halfword + signExtends},
    };
    const auto [isLoad, size] = forms[bits(11, 9)];
    GuestAddress address{.base = field(5, 3), .index = field(8, 6)};
    if (instructionSet == InstructionSet::Kestrix) { // in Kestrix code, the index counts elements, not bytes
        address.extend = shiftLsl;
        address.amount = size % signExtends;
    }
    queueTransfer({isLoad, size, field(2, 0), address});
}

void T32Decoder::decodeLoadStoreImmediate16()
{
    const std::uint32_t size = bit(15) ? halfword : bit(12) ? byte : word32;
    queueTransfer({bit(11), size, field(2, 0), {.base = field(5, 3), .offset = static_cast<std::int32_t>(bits(10, 6) << size)}});
}

// Loads and stores relative to the stack pointer, and additions of a constant to it or to the PC
void T32Decoder::decodeStackRelative16()
{
    const Reg rt = field(10, 8);
    const std::uint32_t offset = bits(7, 0) * 4;
    if (!bit(13))
        return queueTransfer({bit(11), word32, rt, {.base = sp, .offset = static_cast<std::int32_t>(offset)}});
    result.instructionClass = DecodeResult::Integer;
    emit<&Op::dataProcessing>(DataOperation::Add, false, rt, bit(11) ? sp : Reg{guest::pc64}, ShifterOperand::constant(offset));
}

void T32Decoder::decodePushPop16()
{
    const std::uint32_t low = bits(7, 0);
    if (!bit(11)) {
        const std::uint32_t list = low | (bit(8) ? lrInList : 0);
        const std::int32_t size = 4 * std::popcount(list);
        return queueMultipleTransfer(false, sp, list, -size, -size);
    }
    if (bit(8))
        lastInItBlock();
    const std::uint32_t list = low | (bit(8) ? pcInList : 0);
    queueMultipleTransfer(true, sp, list, 0, 4 * std::popcount(list));
}

void T32Decoder::decodeLoadStoreMultiple16()
{
    if (instructionSet == InstructionSet::Kestrix)
        return decodeKestrix16();
    const bool isLoad = bit(11);
    const Reg rn = field(10, 8);
    const std::uint32_t list = bits(7, 0);
    const bool writeback = !(isLoad && testBit(list, rn.id));
    queueMultipleTransfer(isLoad, rn, list, 0, writeback ? 4 * std::popcount(list) : 0);
}

// --- Two halfwords

// LDM, STM, PUSH and POP; also RFE and SRS
void T32Decoder::decodeLoadStoreMultiple()
{
    constexpr std::uint32_t spInList = 1 << 13;
    if (bit(24) == bit(23)) {
        const bool increment = bit(23);
        if (!bit(20))
            return decodeStoreReturnState(!increment, increment);
        lastInItBlock();
        return decodeReturnFromException(!increment, increment);
    }
    if (bit(13))
        report(Unpredictable::R13InList);
    const std::uint32_t list = bits(15, 0) & ~spInList;
    if (bit(20) && list & pcInList)
        lastInItBlock();
    queueMultipleTransfer(baseField(19, 16), list, bit(21), false);
}

// LDRD, STRD, LDREX and STREX, and what decodeSynchronization does. SG and TT, which look like these, have been decoded before.
void T32Decoder::decodeLoadStoreDualExclusive()
{
    const bool isLoad = bit(20);
    const Reg rt = field(15, 12), rt2 = field(11, 8);
    const std::uint32_t offset = bits(7, 0) * 4;
    if (bit(24) || bit(21))
        return queueDualTransfer(isLoad, rt, rt2, indexedAddress(offset));
    if (bit(23))
        return decodeSynchronization();
    if (isLoad)
        queueLoadExclusive(word32, rt, {}, static_cast<std::int32_t>(offset), false);
    else
        queueStoreExclusive(word32, rt2, rt, {}, static_cast<std::int32_t>(offset), false);
}

// Exclusive and ordered accesses, and table branches
void T32Decoder::decodeSynchronization()
{
    const bool isLoad = bit(20), isOrdered = bit(7), isExclusive = bit(6);
    const std::uint32_t size = bits(5, 4);
    if (!isOrdered && !isExclusive)
        return isLoad && size < 2 ? decodeTableBranch() : replaceWithUndefined();

    const bool isDual = size == 3, hasOrderedAccesses = features.profile == CoreFeatures::SixtyFourBitProfile || features.isV8MProfile();
    if ((isOrdered && !hasOrderedAccesses) || (isDual && !isExclusive) || (size == 2 && !isOrdered))
        return replaceWithUndefined();
    const Reg rt = field(15, 12), rt2 = isDual ? field(11, 8) : Reg{};
    if (!isExclusive) {
        if (isPc(rt))
            return replaceWithUndefined();
        queueTransfer({isLoad, size, rt, {.base = baseField(19, 16)}, false, true});
    } else if (isLoad) {
        queueLoadExclusive(isDual ? word32 : size, rt, rt2, 0, isOrdered);
    } else {
        queueStoreExclusive(isDual ? word32 : size, field(3, 0), rt, rt2, 0, isOrdered);
    }
}

void T32Decoder::decodeTableBranch()
{
    const Reg rm = field(3, 0);
    lastInItBlock();
    checkNotStackPointer(Unpredictable::Rn, field(19, 16));
    checkNotPc(Unpredictable::Rm, rm, Unpredictable::PcAsIndex);
    checkNotStackPointer(Unpredictable::Rm, rm);
    checkFixedBits(0x0000FF00, 0x0000F000);
    loads = true;
    endBlock();
    checkNotNull(field(19, 16));
    emit<&Op::tableBranch>(bit(4), field(19, 16), rm);
}

void T32Decoder::decodeLoadStoreSingle()
{
    if (decodeExtension())
        return;
    const bool isLoad = bit(20), isLiteral = isLoad && field(19, 16) == pc;
    const std::uint32_t size = bits(22, 21) + (bit(24) ? signExtends : 0);
    Transfer transfer{isLoad, size, field(15, 12), {.base = baseField(19, 16)}};
    GuestAddress &address = transfer.address;
    if (isLiteral || bit(23)) {
        address.offset = signedOffset(bits(11, 0));
    } else if (bit(11)) {
        const bool before = bit(10), up = bit(9), writeback = bit(8);
        const auto offset = static_cast<std::int32_t>(bits(7, 0));
        if (!before && !writeback)
            return replaceWithUndefined();
        address.offset = up ? offset : -offset;
        address.before = before;
        address.writeback = writeback;
        transfer.unprivileged = before && up && !writeback;
    } else {
        if (bits(10, 6) != 0)
            return replaceWithUndefined();
        address.index = field(3, 0);
        address.extend = shiftLsl;
        address.amount = bits(5, 4);
    }

    constexpr std::uint32_t largest[] = {word32, halfword + signExtends};
    const bool isAllocated = bits(22, 21) < 3 && size <= largest[bit(24)] && (isLoad || !bit(24)) && (isLoad || !isPc(baseField(19, 16)));
    if (!isAllocated)
        return replaceWithUndefined();
    // A load of a byte or halfword into the PC is a preload hint.
    if (isLoad && size != word32 && isPc(transfer.rt) && !address.writeback && !transfer.unprivileged) {
        if (bit(24) && bit(21))
            return report(Unpredictable::UnallocatedHint);
        checkNotPc(Unpredictable::Rm, address.index, Unpredictable::PcAsIndex);
        checkNotStackPointer(Unpredictable::Rm, address.index);
        return queuePreload(bit(24) ? Preload::Instruction : bit(21) ? Preload::DataForWrite : Preload::Data, address);
    }
    if (isLoad && isPc(transfer.rt))
        lastInItBlock();
    queueTransfer(transfer);
}
