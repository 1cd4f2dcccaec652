/*
 * Emits host code for guest instructions that rearrange, insert, extract or transfer vector
 * elements. Register permutations are first turned into a Selector, which names a source byte for
 * every result byte; it is then applied with pshufb, or handed to a host routine when
 * usesVectorInstructions is false. Structure loads and stores share transferStructures(), which
 * emits address, alignment check, access and writeback around a callback that moves data between
 * registers and the state's transfer buffer. Where a method uses a VectorTrace, it creates it
 * before emitting the register writes and keeps it until it returns.
 */
#include "CodeGen/VectorTrace.h"

#include "Bus/MemoryMapping.h"
#include "Memory/DataSide/AccessCode.h"

#include <algorithm>
#include <bit>
#include <deque>

// Vector instructions that move elements or bytes: between registers, within them, and to and from memory.

using namespace x64;
using enum VectorInstruction;

// --- Elements

void Compiler::vectorDuplicateElement(bool quad, Reg rd, Reg rn, std::uint32_t size, std::uint32_t index)
{
    const VectorTrace trace(*this, rd, VectorTrace::Result{quad ? 16u : 8u});
    if (guest::isVector(rn.id))
        code.movzx(rcx, vectorElement(rn, size, index));
    else
        load(rcx, rn);
    broadcast(xmm0, rcx, size);
    storeVector(rd, xmm0, quad ? 16 : 8);
}

void Compiler::vectorInsertElement(Reg rd, Reg rn, std::uint32_t size, std::uint32_t toIndex, std::uint32_t fromIndex)
{
    if (!isA64() && guest::isInClass(rd.id, guest::s0)) { // VINS: trace tools see the whole S register
        code.movzx(rcx, vectorElement(rn, size, fromIndex));
        // The new halfword becomes bits 16 to 31 and the old lower half is merged back, so 0x1234
        // inserted above 0xabcd is stored as 0x1234abcd. This path ignores toIndex: the target is
        // the upper half.
        code.shl(rcx, 16);
        code.movzx(rax, vectorElement(rd, size, 0));
        code.or_(rcx, rax);
        return storeElementValue(rd, rcx);
    }
    // The mask has one bit for each byte of the register. Four-byte elements (size 2) with toIndex
    // 1 give 0xf << 4 = 0xf0, which is bytes 4 to 7.
    const VectorTrace trace(*this, rd, 1, ((1u << (1u << size)) - 1) << (toIndex << size));
    if (guest::isVector(rn.id))
        code.movzx(rcx, vectorElement(rn, size, fromIndex));
    else
        load(rcx, rn);
    code.mov(vectorElement(rd, size, toIndex), rcx.as(1u << size));
}

void Compiler::vectorElementToGeneral(Reg rd, Reg rn, std::uint32_t size, std::uint32_t index)
{
    // Sign extension stops at 32 bits, and writing ecx clears the upper half of rcx, so store()
    // gets a value whose upper 32 bits are zero.
    code.movsx(ecx, vectorElement(rn, size, index));
    store(rd, rcx);
}

void Compiler::vectorElementToRegister(Reg rd, Reg rn, std::uint32_t size, bool isSigned, std::uint32_t index)
{
    const VectorTrace trace(*this, rd);
    if (isSigned)
        code.movsx(rcx, vectorElement(rn, size, index));
    else
        code.movzx(rcx, vectorElement(rn, size, index));
    trace.storeElement(rd, rcx);
}

// --- Bytes

void Compiler::shuffleBytes(HostVector v, const Selector &selector)
{
    // Equal selectors share one entry of the set. The emitted code refers to that entry by its
    // address, so entries must neither move nor go away while the code can still run. As xmm3
    // holds the selector, v must be another register.
    code.movdqu(xmm3, variable(&*selectors.insert(selector).first));
    code.vector(pshufb, v, xmm3);
}

// Selector values 0 to 15 take a byte of rn, 16 to 31 a byte of rm, and 0xff gives zero. The
// second source starts at 16 even if the registers have just 8 bytes.
void Compiler::shuffleRegisters(unsigned bytes, Reg rd, Reg rn, Reg rm, const Selector &selector)
{
    const VectorTrace trace(*this, rd, VectorTrace::Result{bytes});
    // The trace has already received the instruction's own width, so this widens just the write.
    // It relies on callers filling the unused end of the selector with 0xff.
    if (isA64()) // the selector clears the rest of the register
        bytes = 16;
    reportExecution(CoreTrace::SimdInstSpec);
    if (!usesVectorInstructions) {
        const VectorOperands operands({.count = bytes}, 0, placeOf(rd), placeOf(rn), placeOf(rm));
        code.callHost(vector::shuffle, core(), std::bit_cast<std::uint64_t>(operands), selectors.insert(selector).first->data());
        return;
    }
    loadShuffled(xmm0, xmm1, rn, rm, selector);
    storeVector(rd, xmm0, bytes);
}

// Splits the two-source selector into one for each register, since pshufb has a single source, and
// joins the halves with por. That works because each byte is zero in at least one half. The
// scratch register must differ from the target, and neither may be xmm3, which shuffleBytes()
// overwrites.
void Compiler::loadShuffled(HostVector to, HostVector scratch, Reg rn, Reg rm, const Selector &selector)
{
    Selector first = selector, second = selector;
    for (unsigned i = 0; i < selector.size(); ++i) {
        first[i] = selector[i] < 16 ? selector[i] : 0xff;
        // The subtraction is unsigned, so values below 16 wrap to huge numbers and fail the
        // comparison: 20 becomes 4, while 5 and 0xff both become 0xff, for which pshufb writes
        // zero.
        second[i] = selector[i] - 16u < 16 ? selector[i] - 16 : 0xff;
    }
    code.movdqu(to, element(rn, 16));
    shuffleBytes(to, first);
    // If no byte comes from rm, it isn't read at all, as when vectorReverseElements() passes the
    // same register twice.
    if (std::ranges::any_of(second, [](std::uint8_t from) { return from < 16; })) {
        code.movdqu(scratch, element(rm, 16));
        shuffleBytes(scratch, second);
        code.vector(por, to, scratch);
    }
}

void Compiler::vectorReverseElements(VectorForm form, Reg rd, Reg rn, std::uint32_t containerBytes)
{
    Selector selector;
    selector.fill(0xff);
    // The offset of the last element in a container, used as an XOR mask. Halfwords in 8-byte
    // containers give 8 - 2 = 6, so bytes 0, 1, 2, 3 come from 6, 7, 4, 5: the elements change
    // places but keep their byte order.
    const unsigned lastElement = containerBytes - (1u << form.size);
    for (unsigned i = 0; i < form.bytesOfResult(); ++i)
        selector[i] = static_cast<std::uint8_t>(i ^ lastElement); // reverses the elements, as all sizes are powers of two
    shuffleRegisters(form.bytesOfResult(), rd, rn, rn, selector);
}

Compiler::Selector Compiler::selectorOf(VectorPermutation permutation, const VectorForm &form, bool second)
{
    // Which element of the sources becomes element i. Those of the second source are counted after those of the first.
    const auto sourceOf = [&](unsigned i) {
        // Even result elements come from the first source and odd ones from the second, as
        // Transpose and the default case, which interleaves, need it.
        const unsigned source = i % 2 * form.count;
        switch (permutation) {
        case VectorPermutation::Unzip: return 2 * i + second;
        case VectorPermutation::Transpose: return source + (i & ~1u) + second;
        // The first result is the whole second source and the second result the whole first one,
        // so this case makes sense when both results are stored, as in vectorPermuteBoth().
        case VectorPermutation::Swap: return second ? i : form.count + i;
        default: return source + i / 2 + (second ? form.count / 2 : 0);
        }
    };
    Selector selector;
    selector.fill(0xff);
    for (unsigned i = 0; i < form.bytesOfResult(); ++i) {
        const unsigned from = sourceOf(i >> form.size), within = i % (1u << form.size);
        // Turns an element number into a byte number. With four halfwords, element 6 is element 2
        // of the second source: 6 / 4 * 16 + (2 << 1) = 20, and its two bytes are 20 and 21.
        selector[i] = static_cast<std::uint8_t>(from / form.count * 16 + (from % form.count << form.size) + within);
    }
    return selector;
}

void Compiler::vectorPermute(VectorPermutation permutation, VectorForm form, Reg rd, Reg rn, Reg rm, bool second)
{
    shuffleRegisters(form.bytesOfResult(), rd, rn, rm, selectorOf(permutation, form, second));
}

// Both registers are source and destination at once. Both results must therefore be complete, in
// xmm0 and xmm4, before either register is stored; storing the first one early would change the
// input of the second.
void Compiler::vectorPermuteBoth(VectorPermutation permutation, VectorForm form, Reg rd, Reg rm)
{
    const unsigned bytes = form.bytesOfResult();
    const VectorTrace traceOfSecond(*this, rm, VectorTrace::Result{bytes}), trace(*this, rd, form);
    const Selector first = selectorOf(permutation, form, false), second = selectorOf(permutation, form, true);
    if (!usesVectorInstructions) {
        const VectorOperands operands({.count = bytes}, 0, placeOf(rd), placeOf(rm));
        code.callHost(vector::shuffleBoth, core(), std::bit_cast<std::uint64_t>(operands), selectors.insert(first).first->data(),
                      selectors.insert(second).first->data());
        return;
    }
    loadShuffled(xmm0, xmm1, rd, rm, first);
    loadShuffled(xmm4, xmm1, rd, rm, second);
    storeVector(rd, xmm0, bytes);
    storeVector(rm, xmm4, bytes);
}

void Compiler::vectorExtract(bool quad, Reg rd, Reg rn, Reg rm, std::uint32_t firstByte)
{
    Selector selector;
    selector.fill(0xff);
    const unsigned bytes = quad ? 16 : 8;
    for (unsigned i = 0; i < bytes; ++i) {
        // Counts through the two sources as if they were joined. With 8-byte registers and
        // firstByte 3, result byte 4 is byte 7 of rn, and result byte 5 has from = 8, which
        // becomes selector value 16, the first byte of rm.
        const unsigned from = firstByte + i;
        selector[i] = static_cast<std::uint8_t>(from / bytes * 16 + from % bytes);
    }
    shuffleRegisters(bytes, rd, rn, rm, selector);
}

void Compiler::vectorTableLookup(VectorForm form, Reg rd, Reg table, std::uint32_t tableRegisters, Reg indexes, bool zeroOutOfRange)
{
    const VectorTrace trace(*this, rd, form);
    if (!usesVectorInstructions) {
        VectorOperands operands(form, 0, placeOf(rd), placeOf(table), placeOf(indexes));
        // The routine gets the number of table registers in count, replacing the form's element
        // count, and in index whether out-of-range bytes keep their old value.
        operands.count = static_cast<std::uint8_t>(tableRegisters);
        operands.index = !zeroOutOfRange;
        code.callHost(vector::lookUp, core(), std::bit_cast<std::uint64_t>(operands));
        return;
    }
    // The host takes the lower four bits of an index, or gives zero if the highest one is set: for all indexes above 15
    // once 0x70 is added with saturation.
    code.movdqu(xmm1, element(indexes, 16));
    code.vector(pxor, xmm0, xmm0);
    const unsigned bytesOfTable = isA64() ? 16 : 8, bytes = tableRegisters * bytesOfTable;
    // Each turn looks up 16 bytes of the table, which is one register in A64 and two D registers
    // otherwise. An index hits in at most one turn and gives zero in the others, so the results
    // can be joined with por.
    for (unsigned offset = 0; offset < bytes; offset += 16) {
        if (offset > 0) {
            // Makes the indexes relative to this part of the table. In the second turn index 20
            // becomes 4 and hits, while index 3 wraps to 0xf3, which saturates to 0xff with 0x70
            // added and gives zero.
            loadConstant(xmm3, inEachElement(16, 0));
            code.vector(psubb, xmm1, xmm3);
        }
        loadConstant(xmm3, inEachElement(0x70, 0));
        code.vector(paddusb, xmm3, xmm1);
        const unsigned number = (table.number() + offset / bytesOfTable) % 32;
        code.movdqu(xmm2, element({(isA64() ? guest::v0 : guest::d0) + number}, 16));
        // With an odd number of D registers, the 16-byte load also fetches a register that isn't
        // part of the table. Clearing it makes indexes that point there give zero.
        if (bytes - offset == 8)
            code.clearUpperHalf(xmm2);
        code.vector(pshufb, xmm2, xmm3);
        code.vector(por, xmm0, xmm2);
    }
    if (!zeroOutOfRange) { // The destination keeps the bytes whose index is out of range.
        // The loop has changed xmm1, so the indexes are loaded again. The saturating subtraction
        // leaves zero exactly for indexes below the table size: with 16 bytes, 15 gives 0 and 16
        // gives 1. The comparison turns this into a mask of the bytes in range, and pandn keeps
        // the destination's other bytes, which are still zero in xmm0.
        loadVector(xmm1, indexes);
        loadConstant(xmm3, inEachElement(bytes - 1, 0));
        code.vector(psubusb, xmm1, xmm3);
        code.vector(pxor, xmm3, xmm3);
        code.vector(pcmpeqb, xmm1, xmm3);
        combine(pandn, xmm1, rd);
        code.vector(por, xmm0, xmm1);
    }
    storeVector(rd, xmm0, form.bytesOfResult());
}

// --- Structures, whose members lie in registers that follow each other. With writeback, the base grows by postIndex, or without such a
// register by the bytes transferred.

void Compiler::transferStructures(bool isStore, std::uint32_t size, unsigned bytes, Address address, Reg postIndex,
                                  const std::function<void(std::byte *buffer)> &moveElements, unsigned alignment)
{
    std::byte *const buffer = state.transferBuffer;
    reportExecution(CoreTrace::SimdInstSpec);
    if (address.writeback) {
        // The access uses the unchanged base, and the increment applies afterwards. The zero
        // register as postIndex stands for the form without an index register, so the byte count
        // becomes the offset.
        address.before = false;
        address.index = postIndex;
        address.offset = postIndex.id == guest::zero ? static_cast<std::int32_t>(bytes) : 0;
    }
    CGLabel abort;
    formAddress(address);
    if (alignment > 1) {
        CGLabel misaligned, allowed;
        // The alignment must be a power of two for this test: 8 tests the lowest three bits. The
        // cold path either returns to allowed or raises the fault and leaves through abort.
        code.test(r12d, alignment - 1);
        code.jump(HostCondition::NotZero, misaligned);
        cold.bind(misaligned);
        jumpIfPrevented(ForcedEvents::DataAlignment, cold, allowed);
        accessCode.emitAlignmentFault(cold, abort, isStore ? MisalignedAccess::Store : MisalignedAccess::Load);
        code.bind(allowed);
    }
    // beginAccess() does this for several elements.
    if (isStore && !isA64() && bytes >> size == 1 && state.traces->isActive(CoreTrace::StoredRange))
        callCore(hostRoutine<&CoreState::traceStoredRange>, r12, bytes);
    beginAccess(CoreState::IsOfVector | (isStore ? CoreState::IsStore : 0u), 1u << size, bytes >> size);
    if (isStore) {
        // A store fills the buffer before the memory access, while a load empties it afterwards. A
        // load that leaves through abort thus hasn't changed its vector registers.
        moveElements(buffer);
        code.mov(rcx, buffer);
        accessCode.emitWriteElements(1u << size, bytes >> size, DataAccessKind::Normal, code, abort, accessFlags(address));
    } else {
        code.mov(rcx, buffer);
        accessCode.emitReadElements(1u << size, bytes >> size, DataAccessKind::Normal, code, abort, accessFlags(address) | qx::AccessFlags::vectorElements, false);
        moveElements(buffer);
    }
    reportAccess();
    finishAddress(address);
    abortAt(abort);
}

void Compiler::vectorLoadStoreMultiple(bool quad, Reg rt, Reg rn, Reg rm, std::uint32_t members, std::uint32_t size,
                                       std::uint32_t repetitions, bool isLoad, bool postIndex)
{
    const unsigned bytesOfRegister = quad ? 16 : 8, registers = members * repetitions;
    const VectorTrace trace(*this, rt, isLoad ? registers : 0);
    const auto moveRegisters = [&](std::byte *buffer) {
        for (unsigned i = 0; i < registers; ++i) {
            // Register numbers wrap around, so a list that starts at v31 goes on with v0.
            const Reg reg{guest::v0 + (rt.number() + i) % 32};
            HostMemory place = element(reg, 8), inBuffer = variable(buffer + i * bytesOfRegister).as(8);
            if (quad) {
                code.movdqu(xmm0, isLoad ? inBuffer : place);
                code.movdqu(isLoad ? place : inBuffer, xmm0);
            } else if (isLoad) {
                code.mov(rcx, inBuffer);
                trace.storeElement(reg, rcx);
            } else {
                code.mov(rcx, place);
                code.mov(inBuffer, rcx);
            }
        }
    };
    const auto moveTurns = [&](std::byte *buffer) {
        const VectorForm form{.size = size, .count = members, .clearsRest = !quad};
        const auto operands = std::bit_cast<std::uint64_t>(VectorOperands(form, 0, placeOf(rt), 0));
        // One call moves all the members and repetitions, with the routine separating or
        // interleaving the elements. Single-member transfers need no such reordering and use
        // moveRegisters.
        code.callHost(usesVectorInstructions ? vector::findStructureRoutine(isLoad, members, size) : isLoad ? vector::loadStructures : vector::storeStructures,
                      core(), operands, buffer);
    };
    const std::function<void(std::byte *)> move = members == 1 ? std::function<void(std::byte *)>(moveRegisters) : moveTurns;
    // Rotation makes the register mask wrap like the numbers do: three registers from v31 set bits
    // 31, 0 and 1.
    if (isLoad)
        reportLoadedRegisters('V', std::rotl((1u << registers) - 1, static_cast<int>(rt.number())));
    transferStructures(!isLoad, size, registers * bytesOfRegister, {.base = rn, .writeback = postIndex}, rm, move);
}

void Compiler::vectorLoadStoreSingle(bool quad, Reg rt, Reg rn, Reg rm, std::uint32_t members, std::uint32_t size,
                                     std::uint32_t index, bool replicate, bool isLoad, bool postIndex)
{
    const HostRegister value = rcx.as(1u << size);
    const std::uint32_t elementBytes = ((1u << value.size) - 1) << (index << size);
    const VectorTrace trace(*this, rt, isLoad ? members : 0, replicate ? VectorTrace::allBytes : elementBytes);
    if (isLoad)
        reportLoadedRegisters('V', std::rotl((1u << members) - 1, static_cast<int>(rt.number())));
    // Memory holds one element for each member, packed together, so just members << size bytes are
    // transferred, even if replicate then fills whole registers.
    transferStructures(!isLoad, size, members << size, {.base = rn, .writeback = postIndex}, rm, [&](std::byte *buffer) {
        for (unsigned i = 0; i < members; ++i) {
            const Reg reg{guest::v0 + (rt.number() + i) % 32};
            const HostMemory inBuffer = variable(buffer + (i << size)).as(value.size);
            const HostMemory place = vectorElement(reg, size, index);
            code.movzx(rcx, isLoad ? inBuffer : place);
            if (replicate) {
                broadcast(xmm0, rcx, size);
                storeVector(reg, xmm0, quad ? 16 : 8);
            } else {
                code.mov(isLoad ? place : inBuffer, value);
            }
        }
    });
}

void Compiler::vectorLoadStoreStructures(StructureTransfer transfer, Reg first, Reg rn, bool postIndex, Reg rm)
{
    const auto &[kind, load, size, members, spacing, repetitions, index, alignment] = transfer;
    const HostRegister value = rcx.as(1u << size);
    const bool isWhole = kind == StructureTransfer::WholeRegisters;
    // Members lie spacing registers apart, and repetitions follow each other directly. Unlike in
    // the A64 methods, the number doesn't wrap here, so the caller must pass a list that fits.
    const auto registerOf = [&](unsigned member, unsigned repetition) { return Reg{first.id + member * spacing + repetition}; };
    // A deque constructs the traces in place and doesn't move them as it grows. For a store it
    // stays empty.
    std::deque<VectorTrace> traces;
    std::uint32_t written = 0;
    const std::uint32_t writtenBytes = kind == StructureTransfer::OneElement ? ((1u << value.size) - 1) << (index << size) : VectorTrace::allBytes;
    for (unsigned i = 0; load && i < members * repetitions; ++i) {
        traces.emplace_back(*this, registerOf(i % members, i / members), 1, writtenBytes);
        // Collects the registers one by one because spacing can leave gaps: two members from d4
        // with spacing 2 give bits 4 and 6.
        written |= 1u << registerOf(i % members, i / members).number();
    }
    if (load && (isWhole || members > 1))
        reportLoadedRegisters('D', written);

    const auto moveRegisters = [&](std::byte *buffer) {
        for (unsigned i = 0; i < repetitions; ++i) {
            const HostMemory place = element(registerOf(0, i), 8), inBuffer = variable(buffer + 8 * i).as(8);
            code.mov(rcx, load ? inBuffer : place);
            code.mov(load ? place : inBuffer, rcx);
        }
    };
    const auto moveElements = [&](std::byte *buffer) {
        // For whole registers, a turn is one structure, and perRegister turns fill a register
        // before the next repetition starts. With two members of halfwords, i = 5 is member 1 in
        // turn 2: element 2 of the second register, at buffer offset 10.
        const unsigned perRegister = isWhole ? 8u >> size : 1;
        for (unsigned i = 0; i < (isWhole ? repetitions : 1) * perRegister * members; ++i) {
            const unsigned member = i % members, turn = i / members;
            const HostMemory inBuffer = variable(buffer + (i << size)).as(value.size);
            const HostMemory place = vectorElement(registerOf(member, turn / perRegister), size, isWhole ? turn % perRegister : index);
            code.movzx(rcx, load ? inBuffer : place);
            if (kind != StructureTransfer::EveryElement) {
                code.mov(load ? place : inBuffer, value);
                continue;
            }
            // Each member was read once and is copied to all elements of its registers; here
            // repetitions counts the registers that get the same value.
            broadcast(xmm0, rcx, size);
            for (unsigned copy = 0; copy < repetitions; ++copy)
                storeVector(registerOf(member, copy), xmm0, 8);
        }
    };
    // Repetitions take up memory just for whole registers. Elsewhere a single structure is
    // transferred, however many registers receive it.
    const unsigned bytes = isWhole ? 8 * members * repetitions : members << size;
    // With one member there is nothing to interleave, so whole registers are copied 8 bytes at a
    // time. The callbacks capture locals by reference, which is fine as transferStructures() runs
    // them before it returns.
    transferStructures(!load, size, bytes, {.base = rn, .writeback = postIndex}, rm,
                       isWhole && members == 1 ? std::function<void(std::byte *)>(moveRegisters) : moveElements, alignment);
}
