/*
 * Runs memory copies and sets as a prologue, a main part and an epilogue, which hand their state
 * on through registers and NZCV. In copyMemory and setMemory alike, a prologue limits the size and
 * picks the form, while later parts check that they fit what was left. Then walkBlock gives pieces
 * within one page to a transfer, and finishBlock records the instruction for the next check. Both
 * return 0 on a refusal or a fault; raiseMemoryBlockException tells these apart by blockSyndrome.
 */
#include "Core/StateRuvel/CoreStateRuvel.h"

#include "Bus/MemoryMapping.h"
#include "Core/StateRuvel/AllocationTags.h"
#include "Features/CoreFeatures.h"
#include "Features/MemoryBlockInstruction.h"
#include "Features/UnpredictablePolicy.h"
#include "Memory/DataSide/MemoryAccessInterface.h"
#include "Memory/MemoryInterface.h"
#include "Memory/MemorySystem.h"

#include <algorithm>
#include <array>
#include <bit>
#include <utility>

// Copying and setting memory (FEAT_MOPS). Between the instructions of a sequence the registers say what is left, in one of
// two forms, which PSTATE.C tells apart. With C clear (option A) the addresses stay where they are and the size counts to
// zero: up from below for a block that is walked forwards, whose addresses are those of its end. With C set (option B) the
// addresses move, and N marks a walk backwards.

namespace {

constexpr std::uint32_t negative = 1u << 31, carry = 1u << 29;
constexpr std::uint64_t pageSize = 4096;

std::uint64_t magnitude(std::int64_t amount)
{
    // Negating as unsigned keeps the lowest value defined: INT64_MIN gives 2^63, where a signed
    // negation would overflow.
    return amount < 0 ? 0 - static_cast<std::uint64_t>(amount) : static_cast<std::uint64_t>(amount);
}

std::uint32_t flagsOf(bool unprivileged)
{
    return unprivileged ? std::uint32_t{CoreStateTran::IsUnprivileged} : 0;
}

// What of a block lies in one page, seen from where the walk is.
std::uint64_t withinPage(std::uint64_t address, bool backwards)
{
    // Forwards from 0x2FFF one byte is left in the page, and from 0x2000 all 4096. Backwards the
    // address is the one just above the next byte, so 0x2000 gives 4096 and 0x2001 gives 1.
    return backwards ? (address - 1) % pageSize + 1 : pageSize - address % pageSize;
}

}

std::uint32_t CoreStateRuvel::isMemoryBlockAllowed()
{
    constexpr unsigned forGuest = 11, forUser = 33; // HCRX_EL2.MSCEn and SCTLR_ELx.MSCEn
    // Both bits count at EL0 below an enabled EL2 without the host regime. EL1 there needs only
    // the first, and the other levels need neither.
    if (isBelowEnabledEL2() && !isHostRegime() && !hasBit(hcrx, forGuest))
        return 0;
    return currentLevelByte > 0 || hasBit(currentSctlr, forUser);
}

// A walk over a block, as the registers describe it. Transfer moves a piece that lies in one page.
template <class Transfer>
bool CoreStateRuvel::walkBlock(MemoryBlockInstruction instruction, Block &block, std::int64_t amount, Transfer transfer)
{
    // A prologue must call beginBlock before this, as the walk takes its form from the flags. With
    // option A the sign of the size gives the direction: above zero is backwards.
    const bool moves = getNZCV() & carry;
    const bool backwards = moves ? getNZCV() & negative : block.size > 0;
    const std::uint64_t direction = backwards ? ~std::uint64_t{0} : 1;
    const MemoryBlockChoices &choices = features.memoryBlocks;
    const auto pieceSize = [&](std::uint64_t left) -> std::uint64_t {
        // Without a policy the page borders alone cut the block. A policy has to answer with 1 to
        // left bytes: 0 would keep the loop from ending, and more than left would make the
        // subtraction below wrap.
        if (!unpredictablePolicy || (instruction.isCopy ? choices.copiesAtOnce : choices.setsAtOnce))
            return left;
        const auto number = static_cast<std::uint64_t>(instruction.kind());
        const auto rest = static_cast<std::int64_t>(left);
        return static_cast<std::uint64_t>(instruction.isCopy ? unpredictablePolicy->mopsCopyBlockSize(block.destination, block.source, rest, number)
                                                             : unpredictablePolicy->mopsSetBlockSize(block.destination, rest, number));
    };
    for (std::uint64_t left = magnitude(amount); left > 0;) {
        // Option A, forwards, 100 bytes from 0x1000: the register holds 0x1064 and the size -100,
        // so the walk is at 0x1000. After a piece of 40 the size is -60 and the walk at 0x1028,
        // with the register unchanged.
        const std::uint64_t offset = moves ? 0 : static_cast<std::uint64_t>(block.size);
        std::uint64_t destination = block.destination + offset, source = block.source + offset;
        // Neither side may cross a page, so a piece also fits the page-sized buffers of the
        // transfers. For a set both addresses are the same and the third limit changes nothing.
        const std::uint64_t piece = std::min({pieceSize(left), withinPage(destination, backwards), withinPage(source, backwards)});
        if (backwards) {
            destination -= piece;
            source -= piece;
        }
        // The failed piece isn't counted. In a main part or an epilogue the registers already tell
        // of the pieces before it; in a prologue they still hold what the program put there.
        if (!transfer(destination, source, static_cast<std::uint32_t>(piece)))
            return false;
        left -= piece;
        if (moves) {
            block.destination += direction * piece;
            block.source += direction * piece;
        }
        // The size goes towards zero from either side: -100 becomes -60 after 40 bytes, and 100
        // becomes 60.
        block.size += static_cast<std::int64_t>(block.size < 0 ? piece : 0 - piece);
        // An instruction that is interrupted goes on from here; a prologue starts again.
        if (instruction.part != MemoryBlockInstruction::Prologue)
            writeBlock(instruction, block);
    }
    return true;
}

void CoreStateRuvel::writeBlock(MemoryBlockInstruction instruction, const Block &block)
{
    writeRegisterByIndex(instruction.destination, block.destination);
    // For a set this register holds the fill value, which the later parts still need.
    if (instruction.isCopy)
        writeRegisterByIndex(instruction.source, block.source);
    writeRegisterByIndex(instruction.size, static_cast<std::uint64_t>(block.size));
}

// Puts the registers into the form that the core uses.
void CoreStateRuvel::beginBlock(Block &block, bool backwards)
{
    const bool moves = features.mopsOption == 2;
    const auto size = static_cast<std::uint64_t>(block.size);
    // The addresses go to the end of the block in two cases: option A forwards, where the negative
    // size counts up to them, and option B backwards, where they move down from there. For 100
    // bytes at 0x1000 both give 0x1064. In the other two cases they stay at the start.
    if (moves == backwards) {
        block.destination += size;
        block.source += size;
    }
    if (!moves && !backwards)
        block.size = -block.size;
    setNZCV((moves ? carry : 0) | (moves && backwards ? negative : 0));
}

bool CoreStateRuvel::refuseBlock(std::uint32_t syndrome)
{
    // The syndrome must not be zero, as zero is how raiseMemoryBlockException recognizes a data
    // abort.
    blockSyndrome = syndrome;
    return false;
}

// A main part or an epilogue must find what the one before has left.
bool CoreStateRuvel::continuesBlock(MemoryBlockInstruction instruction, const Block &block, bool mismatch, std::uint32_t syndrome)
{
    constexpr std::uint32_t wrongOption = 1u << 17;
    const MemoryBlockChoices &choices = features.memoryBlocks;
    // With nothing left to do, a wrong form or order does no harm, so whether it is still noticed
    // is a choice of the core.
    if (block.size == 0 && !(instruction.isCopy ? choices.checksEmptyCopies : choices.checksEmptySets))
        return true;
    if (static_cast<bool>(getNZCV() & carry) != (features.mopsOption == 2))
        return refuseBlock(syndrome | wrongOption);
    if (mismatch)
        return refuseBlock(syndrome);
    if (!choices.checksSequence)
        return true;
    // Copies and sets are remembered apart. The instruction must equal the last finished one
    // except for its part, one further on, and lie 4 bytes after it.
    const FinishedBlock &last = instruction.isCopy ? lastCopy : lastSet;
    MemoryBlockInstruction expected = last.instruction;
    expected.part = static_cast<MemoryBlockInstruction::Part>(expected.part + 1);
    return (instruction == expected && last.address + 4 == pc) || refuseBlock(syndrome);
}

bool CoreStateRuvel::finishBlock(MemoryBlockInstruction instruction, const Block &block, bool isDone)
{
    // A part that faults isn't recorded. When it runs again after the abort, it still finds its
    // predecessor here and passes the sequence check.
    if (!isDone)
        return false;
    writeBlock(instruction, block);
    (instruction.isCopy ? lastCopy : lastSet) = {instruction, pc};
    return true;
}

void CoreStateRuvel::traceBlock(std::uint64_t address, std::uint32_t kind, const std::uint8_t *data, std::uint32_t bytes, std::uint32_t response)
{
    using enum CoreTrace;
    // The length shares a word with the kind, and up to 128 it stays below the bit of ofBytes. A
    // piece of 300 bytes is reported as 128, 128 and 44.
    constexpr std::uint32_t most = 128, ofBytes = 1 << 8;
    if (!traces->isAnyActive(CoreLoads, CoreStores, MemoryReads, MemoryWrites))
        return;
    for (std::uint32_t done = 0; done < bytes; done += most)
        traceAccess(address + done, kind | ofBytes | std::min(bytes - done, most), response, data + done);
}

bool CoreStateRuvel::copyPiece(MemoryBlockInstruction instruction, std::uint64_t destination, std::uint64_t source, std::uint32_t bytes)
{
    MemoryAccessSlowInterface &access = *memory->getSlowMemoryAccess();
    const auto kindOf = [](bool unprivileged) { return unprivileged ? DataAccessKind::Unprivileged : DataAccessKind::Normal; };
    const DataAccessKind reading = kindOf(instruction.readsUnprivileged()), writing = kindOf(instruction.writesUnprivileged());
    constexpr std::uint32_t quietly = qx::AccessFlags::nonFaulting;
    // The whole piece is read before any of it is written, so an overlap within a piece can't
    // spoil it. Between pieces the direction of the walk has to see to that.
    std::array<std::uint8_t, pageSize> buffer{};
    // This matters when both sides would fault: the store's fault then ends the piece before the
    // source is read in earnest. If just the source faults, the read below reports it.
    if (features.memoryBlocks.storesFaultFirst && access.readElements(source, buffer.data(), 1, bytes, reading, quietly, false) != 1) {
        // Storing what is there already shows whether the store faults as well.
        access.readElements(destination, buffer.data(), 1, bytes, DataAccessKind::Normal, quietly, false);
        if (access.writeElements(destination, buffer.data(), 1, bytes, writing, 0) != 1)
            return false;
    }
    const bool isRead = access.readElements(source, buffer.data(), 1, bytes, reading, 0, false) == 1;
    traceBlock(source, flagsOf(instruction.readsUnprivileged()), buffer.data(), bytes, isRead ? AccessDone : AccessAborted);
    if (!isRead)
        return false;
    const bool isWritten = access.writeElements(destination, buffer.data(), 1, bytes, writing, 0) == 1;
    traceBlock(destination, IsStore | flagsOf(instruction.writesUnprivileged()), buffer.data(), bytes, isWritten ? AccessDone : AccessAborted);
    return isWritten;
}

std::uint32_t CoreStateRuvel::copyMemory(std::uint64_t instructionWord, std::uint32_t syndrome)
{
    const auto instruction = std::bit_cast<MemoryBlockInstruction>(instructionWord);
    const std::int32_t kind = instruction.kind();
    Block block{readRegisterByIndex(instruction.destination), readRegisterByIndex(instruction.source),
                static_cast<std::int64_t>(readRegisterByIndex(instruction.size))};
    UnpredictablePolicy *const policy = unpredictablePolicy;

    std::int64_t amount = block.size;
    if (instruction.part == MemoryBlockInstruction::Prologue) {
        constexpr std::int64_t most = INT64_MAX, mostOverlapping = (std::int64_t{1} << 55) - 1;
        // The comparison is unsigned, so a size with the top bit set becomes the largest one
        // allowed. Below 2^55 a block can't overlap in both directions, since the two distances
        // add up to 2^56.
        block.size = static_cast<std::int64_t>(std::min<std::uint64_t>(block.size, instruction.isExtended ? mostOverlapping : most));
        // Backwards where the source would be overwritten before it is read; tags don't count.
        constexpr std::uint64_t addressBits = (std::uint64_t{1} << 56) - 1;
        const auto size = static_cast<std::uint64_t>(block.size);
        const auto overlaps = [size](std::uint64_t distance) { return (distance & addressBits) != 0 && (distance & addressBits) < size; };
        // From 0x1000 to 0x1010 with 0x40 bytes the distance is 0x10, so the copy goes downwards.
        // From 0x1010 to 0x1000 the distance wraps to nearly 2^56, and the copy goes upwards even
        // if the core prefers downwards.
        const bool downwards = overlaps(block.destination - block.source)
                               || (features.memoryBlocks.copiesDownwards && !overlaps(block.source - block.destination));
        beginBlock(block, instruction.isExtended && downwards);
        amount = policy ? policy->mopsCopyPrologueSize(block.destination, block.source, block.size) : block.size;
    } else {
        const bool mismatch = policy
                              && policy->mopsCopyOptionCheck(block.destination, block.source, block.size, features.mopsOption == 1,
                                                             getNZCV() & negative, getNZCV() & carry, kind);
        if (!continuesBlock(instruction, block, mismatch, syndrome))
            return 0;
        const std::int64_t left = policy ? policy->mopsCopyEpilogueSize(block.destination, block.source, block.size, kind) : 0;
        // What is left for the epilogue needs the sign of the size: with option A, -100 less -20
        // gives -80, so 80 bytes are moved and -20 stays in the register. Without a policy the
        // main part takes all.
        if (instruction.part == MemoryBlockInstruction::Main)
            amount -= left;
    }

    const bool done = walkBlock(instruction, block, amount, [&](std::uint64_t destination, std::uint64_t source, std::uint32_t bytes) {
        return copyPiece(instruction, destination, source, bytes);
    });
    return finishBlock(instruction, block, done);
}

std::uint32_t CoreStateRuvel::setMemory(std::uint64_t instructionWord, std::uint32_t syndrome)
{
    const auto instruction = std::bit_cast<MemoryBlockInstruction>(instructionWord);
    const std::int32_t kind = instruction.kind();
    const std::uint64_t start = readRegisterByIndex(instruction.destination);
    Block block{start, start, static_cast<std::int64_t>(readRegisterByIndex(instruction.size))};
    UnpredictablePolicy *const policy = unpredictablePolicy;

    std::int64_t amount = block.size;
    if (instruction.part == MemoryBlockInstruction::Prologue) {
        // The limit for a set with tags is rounded down to a multiple of 16, or it would fail the
        // alignment check below.
        const std::int64_t most = instruction.isExtended ? INT64_MAX & ~15 : INT64_MAX;
        if (block.size < 0)
            block.size = most;
        beginBlock(block, false);
        amount = policy ? policy->mopsSetPrologueSize(block.destination, block.size, kind) : block.size;
    } else {
        const bool mismatch = policy
                              && policy->mopsSetOptionCheck(block.destination, block.size, features.mopsOption == 1,
                                                            static_cast<bool>(getNZCV() & carry), kind);
        if (!continuesBlock(instruction, block, mismatch, syndrome))
            return 0;
        if (instruction.part == MemoryBlockInstruction::Main && policy)
            amount -= policy->mopsSetEpilogueSize(block.destination, block.size, kind);
    }

    MemoryAccessSlowInterface &access = *memory->getSlowMemoryAccess();
    std::array<std::uint8_t, pageSize> value;
    value.fill(static_cast<std::uint8_t>(instruction.source == 31 ? 0 : readRegisterByIndex(instruction.source)));
    const DataAccessKind accessKind = instruction.writesUnprivileged() ? DataAccessKind::Unprivileged : DataAccessKind::Normal;
    const bool setsTags = instruction.isExtended;
    // The memory may still carry other tags than the address, as this instruction is about to
    // replace them.
    const std::uint32_t flags = setsTags ? qx::AccessFlags::ignoresTags : 0;
    std::array<std::uint8_t, pageSize / 16> newTags;
    newTags.fill(static_cast<std::uint8_t>(AllocationTags::of(start)));
    // An empty block may start anywhere. The check also holds for later parts with option A, whose
    // address is the end of the block: an aligned start plus a multiple of 16 is aligned too. No
    // syndrome is set, so this ends as a data abort.
    if (setsTags && (block.size % 16 != 0 || (block.size != 0 && start % 16 != 0))) {
        memory->getMemorySystem()->recordAccessAlignmentFault(start, false, static_cast<std::uint32_t>(accessKind));
        return 0;
    }
    const bool done = walkBlock(instruction, block, amount, [&](std::uint64_t destination, std::uint64_t, std::uint32_t bytes) {
        // Tags go first, and if they can't be written the data of the piece stay untouched. One
        // tag covers 16 bytes, so a full page takes all 256 of newTags.
        const bool isWritten = (!setsTags || tags->write(destination, newTags.data(), bytes / 16))
                               && access.writeElements(destination, value.data(), 1, bytes, accessKind, flags) == 1;
        traceBlock(destination, IsStore | flagsOf(instruction.writesUnprivileged()), value.data(), bytes, isWritten ? AccessDone : AccessAborted);
        return isWritten;
    });
    return finishBlock(instruction, block, done);
}

void CoreStateRuvel::raiseMemoryBlockException()
{
    constexpr std::uint32_t longInstruction = 1u << 25;
    constexpr unsigned toHypervisor = 10; // HCRX_EL2.MCE2
    // Taking the syndrome also clears it; otherwise the next data abort of a block would be raised
    // as a refusal.
    const std::uint32_t syndrome = std::exchange(blockSyndrome, 0);
    if (!syndrome) {
        raiseDataAbort(4, longInstruction);
        return;
    }
    // Below an enabled EL2, a refusal at EL0 goes there if TGE is set, and one at EL1 if the
    // HCRX_EL2 bit is. Otherwise it stays at the current level, except that EL0 hands it to EL1.
    const bool toEL2 = isBelowEnabledEL2() && (currentLevelByte == 0 ? isTgeSet() : hasBit(hcrx, toHypervisor));
    raiseTrapToLevel(toEL2 ? 2 : std::max<std::uint32_t>(currentLevelByte, 1), syndrome);
}
