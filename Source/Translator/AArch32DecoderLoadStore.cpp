/*
 * Checks the operands of loads, stores, exclusive accesses and preloads, and queues the matching
 * operations. Cases that are UNPREDICTABLE are reported first; the dual and exclusive forms then
 * become undefined if the PC is involved and there is no choice. The members loads and stores
 * record what the instruction does to memory. Loading the PC by a plain, dual or multiple transfer
 * ends the block, since execution goes on elsewhere. If there is a modifier, the single, dual and
 * store-exclusive forms tell it about overlapping registers before the access is queued.
 */
#include "Translator/AArch32Decoder.h"

#include "Framework/EnvironmentVariables.h"

#include <bit>

// What A32 and T32 have in common in their loads and stores: checks the operands for UNPREDICTABLE cases, and queues the access.

GuestAddress AArch32Decoder::indexedAddress(std::uint32_t offset) const
{
    // With bit 24 clear the access is post-indexed: it uses the bare base, and the offset only
    // serves the write-back, which is therefore implied. With bit 24 set, bit 21 decides.
    return {.base = baseField(19, 16), .offset = signedOffset(offset), .before = bit(24), .writeback = !bit(24) || bit(21), .add = bit(23)};
}

void AArch32Decoder::queueTransfer(const Transfer &transfer)
{
    constexpr std::uint32_t hypLevel = 2;
    const auto &[isLoad, size, rt, address, isForUser, ordered] = transfer;
    const bool isHypervisor = state.exceptionLevel == hypLevel, unprivileged = isForUser && !isHypervisor; // Hyp mode has no unprivileged accesses
    const auto &[rn, offset, rm, extend, amount, before, writesBase, add] = address;
    // A copy, as the names bound above are constant. The modifier gets this one, and so does the
    // access.
    bool writeback = writesBase;
    (isLoad ? loads : stores) = true;
    // Reported but not refused: in Hyp mode the access goes on as a normal one.
    if (isForUser && isHypervisor)
        report(Unpredictable::WrongState);
    if (isLoad)
        endBlockIfPc(rt);
    if (writeback) {
        // Writing back to the PC is a jump too, even for a store.
        endBlockIfPc(rn);
        checkNotPc(Unpredictable::Rn, rn, Unpredictable::PcAsBase);
        checkDifferent(Unpredictable::Rn, rn, Unpredictable::Rt, rt);
        if (modifier && rn == rt && isLoad)
            modifier->loadWritebackOverlap(rt, rn, writeback);
        else if (modifier && rn == rt)
            modifier->storeWritebackOverlap();
    }
    // "size" is the logarithm of the number of bytes, so 2 is a word. LDR and STR of a word can
    // name the PC; LDRB and LDRT are reported.
    if (size != 2 || (isForUser && isLoad))
        checkNotPc(Unpredictable::Rt, rt);
    if (isForUser || size != 2)
        checkNotStackPointer(Unpredictable::Rt, rt);
    if (writeback)
        checkStackLimit(rn, offset);

    checkNotNull(rn);
    // guest::zero as index means that there is none and the offset counts. The operations with an
    // index don't take "ordered", so an acquire or release access must come without one.
    if (rm.id != guest::zero) {
        checkNotPc(Unpredictable::Rm, rm, Unpredictable::PcAsIndex);
        checkNotStackPointer(Unpredictable::Rm, rm);
        if (isLoad)
            emit<&Op::loadRegisterOffset>(size, rt, rn, before, add, rm, extend, amount, writeback, unprivileged);
        else
            emit<&Op::storeRegisterOffset>(size, rt, rn, before, add, rm, extend, amount, writeback, unprivileged);
    } else if (isLoad) {
        emit<&Op::loadImmediateOffset>(size, rt, rn, before, offset, writeback, unprivileged, ordered);
    } else {
        emit<&Op::storeImmediateOffset>(size, rt, rn, before, offset, writeback, unprivileged, ordered);
    }
}

void AArch32Decoder::queueDualTransfer(bool isLoad, Reg rt, Reg rt2, GuestAddress address)
{
    checkGeneral(Unpredictable::Rt, rt);
    checkGeneral(Unpredictable::Rt2, rt2);
    // An LDRD relative to the PC on the M profile must itself lie at a multiple of 4; one at
    // 0x1002 is reported.
    if (isLoad && isPc(address.base) && features.profile == CoreFeatures::MProfile && current.address % 4)
        report(Unpredictable::UnalignedPc);
    // This comes before the block is ended or a transfer is recorded, so an undefined instruction
    // leaves neither behind.
    if ((isPc(rt) || isPc(rt2)) && !hasChoice())
        return replaceWithUndefined();
    if (isLoad) {
        endBlockIfPc(rt);
        endBlockIfPc(rt2);
    }
    if (address.writeback) {
        checkNotPc(Unpredictable::Rn, address.base, Unpredictable::PcAsBase);
        // A load drops the write-back to the PC, while a store keeps it and ends the block.
        if (isLoad && isPc(address.base))
            address.writeback = false;
        else
            endBlockIfPc(address.base);
        checkDifferent(Unpredictable::Rn, address.base, Unpredictable::Rt, rt);
        checkDifferent(Unpredictable::Rn, address.base, Unpredictable::Rt2, rt2);
        if (modifier && !isLoad && (address.base == rt || address.base == rt2))
            modifier->storeWritebackOverlap();
        checkStackLimit(address.base, address.offset);
    }
    if (address.index.id != guest::zero)
        checkNotPc(Unpredictable::Rm, address.index, Unpredictable::PcAsIndex);
    checkNotNull(address.base);
    if (isLoad) {
        // These overlaps matter for loads only: a store can write one register twice, but a load
        // can't leave two values in one.
        checkDifferent(Unpredictable::Rt, rt, Unpredictable::Rt2, rt2);
        checkDifferent(Unpredictable::Rm, address.index, Unpredictable::Rt, rt);
        checkDifferent(Unpredictable::Rm, address.index, Unpredictable::Rt2, rt2);
        loads = true;
        emit<&Op::loadDual>(rt, rt2, address);
    } else {
        stores = true;
        emit<&Op::storeDual>(rt, rt2, address);
    }
}

// Before an access changes the stack pointer, the M profile checks its limit.
void AArch32Decoder::checkStackLimit(Reg base, std::int32_t offset)
{
    if (features.hasStackLimits() && base == sp)
        emit<&Op::checkStackLimit>(offset);
}

// --- Lists of registers

// LDM and STM of A32, and those of T32 with 32 bits. Bits 24 and 23 tell where the list lies: before or after the base, up or down.
void AArch32Decoder::queueMultipleTransfer(Reg rn, std::uint32_t list, bool writeback, bool userOrReturn)
{
    const std::int32_t size = 4 * std::popcount(list);
    const bool before = bit(24), up = bit(23);
    // For three registers, which take 12 bytes, the list begins at 0 for increment after, 4 for
    // increment before, 4 - 12 = -8 for decrement after and -12 for decrement before. The base
    // changes by 12 or -12, whichever of the two starts applies.
    const std::int32_t lowest = up ? 4 * before : 4 * !before - size;
    queueMultipleTransfer(bit(20), rn, list, lowest, !writeback ? 0 : up ? size : -size, userOrReturn);
}

// The list begins at the base plus "lowest". "writeback" is added to the base; 0 leaves it unchanged.
void AArch32Decoder::queueMultipleTransfer(bool isLoad, Reg rn, std::uint32_t list, std::int32_t lowest, std::int32_t writeback,
                                          bool userOrReturn)
{
    constexpr std::uint32_t pcInList = 1 << 15;
    checkNotPc(Unpredictable::Rn, rn, Unpredictable::PcAsBase);
    // A single register is only reported for the T32 form with 32 bits; A32 and the short T32
    // forms can name just one.
    if (list == 0)
        report(Unpredictable::NoRegisters);
    else if (std::has_single_bit(list) && current.size == 4 && instructionSet != InstructionSet::A32)
        report(Unpredictable::OneRegister);
    // A PC used as base is never written back. The 0 also turns off the next two checks.
    if (isPc(rn))
        writeback = 0;
    if (writeback)
        checkStackLimit(rn, writeback);
    // Storing a base that is written back is only allowed if it is the first register of the list.
    const bool isLowest = (list & ((2u << (rn.id & 31)) - 1)) == 1u << (rn.id & 31);
    // The mask above keeps the bits up to that of the base, so isLowest holds if no lower one is
    // set. With R3 as base, the list 0x38 gives 8 and passes; 0x0A gives 10, as R1 comes first,
    // and is reported for a store.
    if (writeback && testBit(list, rn.id & 31) && (isLoad || !isLowest))
        report(Unpredictable::BaseInList);
    checkNotNull(rn);
    if (!isLoad) {
        stores = true;
        return emit<&Op::storeMultiple>(rn, list, lowest, writeback, userOrReturn);
    }
    // For a load, bit 15 means a jump. For a store the PC is merely a value, so the block goes on.
    if (list & pcInList)
        endBlock();
    loads = true;
    emit<&Op::loadMultiple>(rn, list, lowest, writeback, userOrReturn);
}

// --- Exclusive accesses

// An aid for debugging: with this setting, exclusive accesses are plain loads and stores, and always succeed.
static bool exclusivesArePlain()
{
    // The shift binds tighter than &, so this tests bit 3, the value 8.
    return EnvironmentVariables::getNumber("KORVEX_JX_EXCLUSIVES") & 1 << 3;
}

void AArch32Decoder::queueLoadExclusive(std::uint32_t size, Reg rt, Reg rt2, std::int32_t offset, bool acquire)
{
    const Reg rn = baseField(19, 16);
    checkNotPc(Unpredictable::Rt, rt);
    checkNotPc(Unpredictable::Rt2, rt2);
    checkNotPc(Unpredictable::Rn, rn, Unpredictable::PcAsBase);
    if (size != 2 || rt2 != Reg{}) { // LDREX of a word can load the stack pointer, as LDR can
        checkNotStackPointer(Unpredictable::Rt, rt);
        checkNotStackPointer(Unpredictable::Rt2, rt2);
    }
    if ((isPc(rt) || isPc(rt2) || isPc(rn)) && !hasChoice())
        return replaceWithUndefined();
    checkDifferent(Unpredictable::Rt, rt, Unpredictable::Rt2, rt2);
    loads = true;
    checkNotNull(rn);
    result.instructionClass = DecodeResult::LoadExclusive;
    // An rt2 equal to Reg{} means a single register. The class stays LoadExclusive whatever the
    // setting is.
    if (exclusivesArePlain())
        return rt2 == Reg{} ? emit<&Op::loadImmediateOffset>(size, rt, rn, true, offset, false, false, acquire)
                            : emit<&Op::loadDual>(rt, rt2, GuestAddress{.base = rn, .offset = offset});
    emit<&Op::loadExclusive>(size, rt, rt2, rn, offset, acquire);
}

void AArch32Decoder::queueStoreExclusive(std::uint32_t size, Reg status, Reg rt, Reg rt2, std::int32_t offset, bool release)
{
    const Reg rn = baseField(19, 16);
    checkNotPc(Unpredictable::Rd, status);
    checkNotPc(Unpredictable::Rt, rt);
    checkNotPc(Unpredictable::Rt2, rt2);
    checkNotPc(Unpredictable::Rn, rn, Unpredictable::PcAsBase);
    if (size != 2 || rt2 != Reg{}) {
        checkNotStackPointer(Unpredictable::Rd, status);
        checkNotStackPointer(Unpredictable::Rt, rt);
        checkNotStackPointer(Unpredictable::Rt2, rt2);
    }
    if ((isPc(status) || isPc(rt) || isPc(rt2) || isPc(rn)) && !hasChoice())
        return replaceWithUndefined();
    // The status is a result, while these registers are the address and the data, so it must
    // differ from each of them.
    const std::pair<Reg, Unpredictable::Field> others[] = {{rn, Unpredictable::Rn}, {rt, Unpredictable::Rt}, {rt2, Unpredictable::Rt2}};
    for (const auto &[reg, field] : others) {
        checkDifferent(Unpredictable::Rd, status, field, reg);
        if (modifier && reg == status)
            modifier->storeExclusiveOverlap();
    }
    stores = true;
    checkNotNull(rn);
    result.instructionClass = DecodeResult::StoreExclusive;
    if (exclusivesArePlain()) {
        if (rt2 == Reg{})
            emit<&Op::storeImmediateOffset>(size, rt, rn, true, offset, false, false, release);
        else
            emit<&Op::storeDual>(rt, rt2, GuestAddress{.base = rn, .offset = offset});
        // Zero means success. This must follow the store: if the status is also the stored
        // register, setting it first would store zero instead of the data.
        return emit<&Op::moveImmediate>(status, 0u);
    }
    emit<&Op::storeExclusive>(size, status, rt, rt2, rn, offset, release);
}

// --- Preloads

void AArch32Decoder::queuePreload(Preload kind, const GuestAddress &address)
{
    // The numbers of A64's prefetch operations for the nearest cache
    constexpr std::uint32_t operations[] = {0, 16, 8};
    if (kind == Preload::Instruction ? features.ignoresCodePreloads : features.ignoresDataPreloads)
        return;
    // The value of "kind" is the index, so the table must keep the order of Preload.
    const std::uint32_t operation = operations[static_cast<unsigned>(kind)];
    loads = kind != Preload::Instruction;
    constexpr Reg place{guest::temporary0};
    if (address.index.id == guest::zero)
        return emit<&Op::prefetchImmediate>(operation, address.base, address.offset);
    // The operation with an index can only add. For a subtracted index, the address is worked out
    // in a temporary register, which then is the base with an offset of 0.
    if (address.add)
        return emit<&Op::prefetchRegisterOffset>(operation, address.base, address.index, address.extend, address.amount);
    emit<&Op::subShiftedRegister>(false, place, address.base, address.index, address.extend, address.amount);
    emit<&Op::prefetchImmediate>(operation, place, 0);
}
