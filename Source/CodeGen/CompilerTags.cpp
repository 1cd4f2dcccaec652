/*
 * Writes host code that calculates with allocation tags and moves them between registers and
 * memory. Memory accesses form the guest address in r12 and, where one is needed, put the old
 * value or the source of the tag in r8. From there the code either touches the tag in host memory
 * directly or calls one of the small host functions below, whose zero result leads to the abort
 * label. Base registers and loaded values are written only after the access has succeeded, so an
 * instruction that faults leaves them as they were.
 */
#include "Bus/MemoryMapping.h"
#include "CodeGen/Compiler.h"
#include "Core/StateRuvel/AllocationTags.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/CoreFeatures.h"
#include "Memory/DataSide/AccessCode.h"

// Instructions on allocation tags (FEAT_MTE). The core's unit AllocationTags chooses tags and accesses those in memory. An instruction's
// first access to a page also notes where the page's tags lie in host memory, so that translated code makes the next ones itself.

using namespace x64;

using Extent = mte::MemoryTagAccessExtent;

namespace {

// Called by translated code. They return 0 after a fault.

std::uint32_t QUORIN_HOST_CALL loadTag(CoreState *core, std::uint64_t address, std::uint64_t oldValue)
{
    return core->asCoreStateRuvel()->tags->load(address, oldValue);
}

std::uint32_t QUORIN_HOST_CALL loadTagBlock(CoreState *core, std::uint64_t address)
{
    return core->asCoreStateRuvel()->tags->loadBlock(address);
}

// Only a store that also zeroes is traced as a stored range, as the others change no data. The
// range is in bytes: two granules are 2 * 16 = 32.
std::uint32_t QUORIN_HOST_CALL storeTag(CoreState *core, std::uint64_t address, std::uint64_t source, std::uint32_t count, bool zeroes)
{
    constexpr std::uint32_t granule = 16;
    if (zeroes)
        core->traceStoredRange(address, count * granule);
    return core->asCoreStateRuvel()->tags->store(address, source, count, zeroes);
}

std::uint32_t QUORIN_HOST_CALL storeTagBlock(CoreState *core, std::uint64_t address, std::uint64_t source)
{
    return core->asCoreStateRuvel()->tags->storeBlock(address, source);
}

std::uint32_t QUORIN_HOST_CALL storeZeroedBlock(CoreState *core, std::uint64_t address, std::uint64_t tag)
{
    // The feature field is the binary logarithm of a number of 4-byte words: 4 gives 4 << 4 = 64
    // bytes.
    const std::uint32_t size = 4u << core->asCoreStateRuvel()->features.zeroBlockSize;
    // Any address within the block stands for the whole block: with 64 bytes, 0x1234 becomes
    // 0x1200. The mask is widened to 64 bits before it is inverted, otherwise it would clear the
    // upper half of the address.
    core->traceStoredRange(address & ~std::uint64_t{size - 1}, size);
    return core->asCoreStateRuvel()->tags->storeZeroedBlock(address, tag);
}

} // namespace

void Compiler::insertRandomTag(Reg rd, Reg rn, Reg rm)
{
    load(r12, rn);
    load(rdx, rm);
    callUnit(hostRoutine<&AllocationTags::insertRandom>, ruvel().tags, r12, rdx);
    store(rd, rcx);
}

// Adds to the mask in rm the bit whose number is the tag of rn: tag 5 adds 1 << 5 = 0x20. The
// shift takes its count from cl, so rcx is free for rm only after it.
void Compiler::tagMaskInsert(Reg rd, Reg rn, Reg rm)
{
    load(rcx, rn);
    code.shr(rcx, AllocationTags::shift);
    code.and_(ecx, 15);
    code.mov(eax, 1);
    code.shlCl(rax);
    load(rcx, rm);
    code.or_(rax, rcx);
    store(rd, rax);
}

// The new tag depends on those that GCR_EL1 excludes: AllocationTags works it out.
void Compiler::addSubtractTag(Reg rd, Reg rn, bool subtract, std::uint32_t tagOffset, std::uint64_t offset)
{
    load(rcx, rn);
    // A subtraction is passed as the addition of the negated offset, which wraps around modulo
    // 2^64; tagOffset is passed on unchanged.
    code.callHost(hostRoutine<&AllocationTags::move>, ruvel().tags, rcx, subtract ? 0 - offset : offset, tagOffset);
    store(rd, rax);
}

void Compiler::subtractPointer(Reg rd, Reg rn, Reg rm, bool setFlags)
{
    constexpr unsigned topByte = 8;
    load(rcx, rn);
    load(r8, rm);
    // Shifting to the left and then arithmetically to the right fills the top byte with copies of
    // bit 55, so that tags don't count: 0x0500000000000010 minus 0x0300000000000000 is 0x10.
    for (const HostRegister address : {rcx, r8}) {
        code.shl(address, topByte);
        code.sar(address, topByte);
    }
    code.sub(rcx, r8);
    storeResult(Calculation::Subtract, setFlags, rd, rcx);
}

// After an access to the tags of a block, some cores leave the address of the block's end in the base register.
void Compiler::moveBasePastTagBlock(Reg base, std::uint32_t log2Words)
{
    if (state.features.tagsGoThroughRegisters)
        return;
    const std::int32_t size = 4 << log2Words;
    // The size is a power of two, so -size is a mask that rounds down. With log2Words 4, the
    // address 0x1010 becomes 0x1000 and then 0x1040. An aligned address moves on by a whole block
    // too. r12 must still hold the address of the access.
    code.and_(r12, -size);
    code.add(r12, size);
    store(base, r12);
}

// The exception level and the features are read during translation and decide which tests are
// written; the control bits themselves are tested when the code runs. Bits from 32 up are looked
// for in the register's upper word, hence the "- 32".
void Compiler::checkTagsAreUsable(CGLabel &otherwise)
{
    constexpr std::uint32_t forUser = 1 << (Sctlr::ATA0 - 32), forKernel = 1 << (Sctlr::ATA - 32), byEL3 = 1 << Scr::ATA, byEL2 = 1 << (Hcr::ATA - 32);
    CoreStateRuvel &core = ruvel();
    const auto require = [&](const std::uint32_t *word, std::uint32_t bits) {
        code.test(variable(word), bits);
        code.jumpOwing(HostCondition::Zero, otherwise);
    };
    require(&core.currentSctlr.high, core.exceptionLevel ? forKernel : forUser);
    if (core.features.hasEL3 && core.exceptionLevel < 3)
        require(reinterpret_cast<const std::uint32_t *>(&core.scr), byEL3);
    if (core.features.hasEL2 && core.exceptionLevel < 2)
        require(&core.hcr.written.high, byEL2);
}

// Writes code that accesses the tag in the host's memory or, if its place isn't known there, calls a routine. Returns false if the routine
// always has to be called, for example while tools trace accesses to tags.
bool Compiler::accessTagInPlace(bool isLoad, std::uint32_t count, CGLabel &abort)
{
    // Expects the address in r12 and, in r8, the value that gets the loaded tag or supplies the
    // stored one. If it returns true, a loaded result is in rcx and the caller still has to deal
    // with "abort". If it returns false, the caller must call the routine itself.
    constexpr std::int32_t granule = 16, page = 0x1000;
    constexpr std::uint64_t tagBits = std::uint64_t{15} << AllocationTags::shift;
    const bool isTraced = state.traces->isAnyActive(CoreTrace::MemtagLoads, CoreTrace::MemtagLoadInst, CoreTrace::MemtagStores, CoreTrace::MemtagStoreInst, CoreTrace::TagStoredRange);
    if (state.features.memoryTaggingSupportLevel < 2 || isTraced || singleInstruction)
        return false;
    CGLabel usual, failed, done;
    const std::int32_t debt = code.debt();
    const DirectRun *const place = accessCode.emitFindTag(isLoad, code, usual);
    if (!place)
        return false;
    checkTagsAreUsable(usual);
    if (isLoad) {
        // rdx points to the granule's tag byte, of which only the lower four bits count. They
        // replace the tag bits of r8, whose other bits are kept.
        code.movzx(ecx, memory(rdx).as(1));
        code.and_(ecx, 15);
        code.shl(rcx, AllocationTags::shift);
        code.mov(rax, ~tagBits);
        code.and_(rax, r8);
        code.or_(rcx, rax);
    } else {
        // Unaligned addresses fault, and a second granule may be in the next page: a routine handles both.
        code.mov(eax, r12d);
        // For two granules, the offset in the page shows whether both are in it: 0xFE0 fits, but
        // at 0xFF0 the second one begins the next page. For a single granule, the jump below tests
        // the flags of this very instruction.
        code.and_(eax, count > 1 ? page - 1 : granule - 1);
        if (count > 1) {
            code.cmp(eax, page - granule);
            code.jumpOwing(HostCondition::Equal, usual);
            code.test(eax, granule - 1);
        }
        code.jumpOwing(HostCondition::NotZero, usual);
        code.mov(rcx, r8);
        code.shr(rcx, AllocationTags::shift);
        code.and_(ecx, 15);
        for (std::uint32_t i = 0; i < count; ++i)
            code.mov(memory(rdx, static_cast<std::int32_t>(i)), rcx.as(1));
    }
    code.bindOwing(done);

    cold.bind(usual);
    // The cold code takes on the debt that the main code had before the lookup, and drops the same
    // amount before it rejoins at "done".
    cold.owe(debt);
    storePosition(cold, currentPc);
    if (isLoad)
        cold.callHost(&loadTag, core(), r12, r8);
    else
        cold.callHost(&storeTag, core(), r12, r8, count, false);
    cold.test(eax, eax);
    cold.jump(HostCondition::Zero, failed);
    // Reached only after a success, so no place is noted for an access that has faulted.
    accessCode.emitRememberTag(isLoad, *place, cold);
    state.emitLoadSchedulerWords(cold, isA64());
    if (isLoad)
        cold.mov(rcx, variable(&ruvel().tags->loaded));
    cold.owe(-debt);
    cold.jump(done);
    cold.bind(failed);
    state.emitLoadSchedulerWords(cold, isA64());
    cold.jump(abort);
    return true;
}

void Compiler::memoryTagLoad(Extent extent, Reg rt, Reg rn, std::int32_t offset)
{
    CGLabel abort;
    formAddress({.base = rn, .offset = offset});
    if (extent == Extent::Block) {
        callCore(&loadTagBlock, r12);
    } else {
        constexpr std::int32_t granule = 16;
        // Decides what the result has besides the tag: the bits that rt had before, or the address
        // rounded down to its granule.
        if (state.features.tagsGoThroughRegisters) {
            load(r8, rt);
        } else {
            code.mov(r8, r12);
            code.and_(r8, -granule);
        }
        if (accessTagInPlace(true, 1, abort)) {
            store(rt, rcx);
            return abortAt(abort);
        }
        callCore(&loadTag, r12, r8);
    }
    code.test(ecx, ecx);
    code.jump(HostCondition::Zero, abort);
    // The base is written before rt: if both are the same register, it ends up with the loaded
    // value.
    if (extent == Extent::Block)
        moveBasePastTagBlock(rn, state.features.tagBlockSize);
    code.mov(rcx, variable(&ruvel().tags->loaded));
    store(rt, rcx);
    abortAt(abort);
}

void Compiler::memoryTagStore(Extent extent, bool writeback, bool postIndex, bool zero, Reg rt, Reg rt2, Reg rn, std::int32_t offset)
{
    const Address address{.base = rn, .offset = offset, .before = !postIndex, .writeback = writeback};
    CGLabel abort;
    if (zero)
        announceAccess(true);
    formAddress(address);
    // A store with a pair of data takes the tag from the address itself, and so do other granule
    // stores where tags don't go through registers. Blocks take it from rt in any case.
    if (extent == Extent::GranuleAndPair || (extent != Extent::Block && !state.features.tagsGoThroughRegisters))
        code.mov(r8, r12);
    else
        load(r8, rt);
    const bool isPlain = (extent == Extent::OneGranule || extent == Extent::TwoGranules) && !zero;
    if (isPlain && accessTagInPlace(false, extent == Extent::TwoGranules ? 2 : 1, abort)) {
        finishAddress(address);
        return abortAt(abort);
    }
    if (extent != Extent::Block)
        callCore(&storeTag, r12, r8, extent == Extent::TwoGranules ? 2 : 1, zero);
    else if (zero)
        callCore(&storeZeroedBlock, r12, r8);
    else
        callCore(&storeTagBlock, r12, r8);
    code.test(ecx, ecx);
    code.jump(HostCondition::Zero, abort);

    if (extent == Extent::GranuleAndPair) {
        // The data follow only after the tag has been stored without a fault. Both registers are
        // laid side by side in the buffer, rt at the lower address, and written as two elements of
        // 8 bytes.
        beginAccess(CoreState::IsStore, 8, 2, false);
        HostMemory inBuffer = bufferedValue();
        for (const Reg reg : {rt, rt2}) {
            load(rcx, reg);
            code.mov(inBuffer, rcx);
            inBuffer.displacement += 8;
        }
        code.mov(rcx, state.transferBuffer);
        accessCode.emitWriteElements(8, 2, DataAccessKind::Normal, code, abort, qx::AccessFlags::ignoresTags);
        reportAccess();
    }
    if (extent == Extent::Block)
        moveBasePastTagBlock(rn, zero ? state.features.zeroBlockSize : state.features.tagBlockSize);
    else
        finishAddress(address);
    abortAt(abort);
}
