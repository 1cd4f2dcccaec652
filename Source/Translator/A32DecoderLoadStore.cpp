/*
 * Works out the size, registers and address of an access and passes them to a queue function of
 * the base class. Single transfers, pairs and preloads build a GuestAddress first, while exclusive
 * accesses and lists of registers need just a base. SWP is the exception that is emitted directly.
 * Run-time checks are emitted before the access they guard.
 */
#include "Translator/A32Decoder.h"

// Decodes the loads and stores of A32 into operations for the code generator.

namespace {

// Sizes of accesses, as log2 of the bytes. Loads that extend the sign add signExtends.
constexpr std::uint32_t byte = 0, halfword = 1, word32 = 2, signExtends = 4;

}

// LDR, LDRB, STR and STRB
void A32Decoder::decodeLoadStoreWordByte()
{
    // Post-indexing writes the base back anyway, so bit 21 with bit 24 clear is free to mean LDRT,
    // STRT and their byte forms, which access memory with the rights of unprivileged code.
    queueTransfer({bit(20), bit(22) ? byte : word32, field(15, 12), shiftedAddress(), !bit(24) && bit(21)});
}

GuestAddress A32Decoder::shiftedAddress() const
{
    // Bit 25 set means a register here, the reverse of its meaning in data processing.
    if (!bit(25))
        return indexedAddress(bits(11, 0));
    GuestAddress address = indexedAddress(0);
    const ShifterOperand operand = shifted(field(3, 0), bits(6, 5), bits(11, 7));
    address.index = operand.rm;
    address.extend = operand.shift;
    address.amount = operand.amount;
    return address;
}

// Loads and stores of halfwords and of pairs of words, and loads of signed bytes
void A32Decoder::decodeExtraLoadStore()
{
    const bool isLoad = bit(20), isConstant = bit(22);
    const std::uint32_t kind = bits(6, 5);
    // The constant is split in two: 0xA and 5 give 0xA5.
    GuestAddress address = indexedAddress(isConstant ? bits(11, 8) << 4 | bits(3, 0) : 0);
    if (!isConstant) {
        checkFixedBits(0x00000F00, 0);
        address.index = field(3, 0);
    }
    const Reg rt = field(15, 12);
    if (kind == 1 || isLoad) {
        // Kind 0 goes to multiplications, swaps and exclusives before this function is reached, so
        // its entry is a filler.
        constexpr std::uint32_t sizes[] = {0, halfword, byte + signExtends, halfword + signExtends};
        return queueTransfer({isLoad, sizes[kind], rt, address, !bit(24) && bit(21)});
    }
    // What remains is LDRD and STRD, both with bit 20 clear. They have no unprivileged form.
    if (!bit(24) && bit(21))
        report(Unpredictable::InvalidFields, Unpredictable::PreIndex, Unpredictable::Writeback);
    const bool isOdd = rt.id & 1;
    if (isOdd)
        report(Unpredictable::InvalidValue, Unpredictable::Rt);
    // A pair is Rt and the register after it. 15 is refused even in a rewritten instruction, as no
    // register 16 exists.
    if (isPc(rt) || (isOdd && !isRewritten()))
        return replaceWithUndefined();
    queueDualTransfer(kind == 2, rt, {rt.id + 1}, address);
}

void A32Decoder::decodeLoadStoreMultiple()
{
    const std::uint32_t list = bits(15, 0);
    // With bit 22, a load whose list has the PC is an exception return; other transfers use the
    // User mode registers and can't write the base back.
    const bool userOrReturn = bit(22), isReturn = userOrReturn && bit(20) && bit(15);
    bool writeback = bit(21);
    if (userOrReturn) {
        if (state.exceptionLevel == 2)
            return replaceWithUndefined();
        if (!isReturn) {
            checkFixedBits(1 << 21, 0);
            writeback = false;
        }
        emitCheck<&Op::checkUserRegisterTransfer>(isReturn, ops.epilogue.entryLabel());
    }
    queueMultipleTransfer(baseField(19, 16), list, writeback, userOrReturn);
}

// Exclusive and ordered accesses
void A32Decoder::decodeSynchronization()
{
    enum Order : std::uint32_t { Ordered, Reserved, OrderedExclusive, Exclusive };
    // Entry 1 is for pairs: two words, the second in rt2.
    constexpr std::uint32_t sizes[] = {word32, word32, byte, halfword};
    const std::uint32_t size = sizes[bits(22, 21)], order = bits(9, 8);
    const bool isLoad = bit(20), isDual = bits(22, 21) == 1;
    // Stores return their status in the register of bits 15 to 12, so the data register moves to
    // bits 3 to 0.
    const Reg rt = isLoad ? field(15, 12) : field(3, 0), rt2 = isDual ? Reg{rt.id + 1} : Reg{};
    const bool hasOrderedAccesses = features.profile == CoreFeatures::SixtyFourBitProfile;
    if (order == Reserved || (order != Exclusive && !hasOrderedAccesses) || (isDual && order == Ordered))
        return replaceWithUndefined();
    if (isDual && rt.id & 1) {
        report(Unpredictable::InvalidValue, Unpredictable::Rt);
        if (isPc(rt) || !isRewritten())
            return replaceWithUndefined();
    }
    if (isLoad)
        checkFixedBits(0x00000C0F, 0x00000C0F);
    else
        checkFixedBits(0x00000C00, 0x00000C00);

    if (order == Ordered)
        queueTransfer({isLoad, size, rt, {.base = baseField(19, 16)}, false, true});
    else if (isLoad)
        queueLoadExclusive(size, rt, rt2, 0, order == OrderedExclusive);
    else
        queueStoreExclusive(size, field(15, 12), rt, rt2, 0, order == OrderedExclusive);
}

// SWP: with the Multiprocessing Extensions, software can disable it; version 8 doesn't have it.
void A32Decoder::decodeSwap()
{
    const Reg rn = baseField(19, 16), rt = field(15, 12), rt2 = field(3, 0);
    if (features.architectureVersion >= ArchitectureVersion::V8 || bits(21, 20) != 0 || isPc(rn) || isPc(rt) || isPc(rt2))
        return replaceWithUndefined();
    if (features.hasMultiprocessing)
        emitCheck<&Op::checkSwapAllowed>();
    checkFixedBits(0x00000F00, 0);
    checkDifferent(Unpredictable::Rn, rn, Unpredictable::Rt, rt);
    checkDifferent(Unpredictable::Rn, rn, Unpredictable::Rt2, rt2);
    // A swap both reads and writes memory, and no queue function is involved, so both flags are
    // set here.
    loads = stores = true;
    emit<&Op::swapMemory>(bit(22) ? byte : word32, rt, rt2, rn, false, false);
}

// PLD, PLDW and PLI
void A32Decoder::decodePreload()
{
    if (bit(25) && bit(4))
        return replaceWithUndefined();
    checkFixedBits(0x0000F000, 0x0000F000);
    if (!bit(24) && !bit(22))
        return report(Unpredictable::UnallocatedHint);
    // Bit 22 works in reverse: when clear, it announces a write (PLDW).
    queuePreload(!bit(24) ? Preload::Instruction : bit(22) ? Preload::Data : Preload::DataForWrite, shiftedAddress());
}
