/*
 * Turns what a core executes into trace events: instructions, register writes, exceptions, data
 * accesses, prefetches and branches. An instruction stays open, marked by instructionTraced, from
 * traceInstruction until finishInstructionTrace or an exception closes it. Register and status
 * changes are found at that point, by comparing with what was saved when it was opened. Exceptions
 * work likewise between beginExceptionTrace and endExceptionTrace, which must be called in pairs.
 * Accesses arrive packed into one word, are unpacked by traceAccess and go on to reportAccess,
 * which adds physical addresses and splits them into elements.
 */
#include "Core/State/CoreState.h"

#include "Bus/MemoryMapping.h"
#include "Core/Component/CoreExtensions.h"
#include "Core/Component/CoreScheduler.h"
#include "Core/State/CoreTraceSources.h"
#include "Core/StateRuvel/AllocationTags.h"
#include "Core/StateRuvel/CurrentWorld.h"
#include "Core/StateM/CoreStateM.h"
#include "Core/StateM/CustomDatapaths.h"
#include "Disassembler/InstructionPrinter.h"
#include "Features/CoreFeatures.h"
#include "Features/UnpredictablePolicy.h"
#include "Memory/DataSide/MemoryAccess.h"
#include "Memory/MemorySpace.h"
#include "Memory/VMSA/VMSA.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

// What translated code reports to trace tools about each instruction.

bool CoreState::tracesInstructions() const
{
    // InstStraddle and ExceptionRaise are fired only for an instruction that traceInstruction has
    // seen, so a tool listening to either alone needs that call too.
    return reportsEachInstruction() || traces->isAnyActive(CoreTrace::InstStraddle, CoreTrace::ExceptionRaise);
}

bool CoreState::reportsEachInstruction() const
{
    using enum CoreTrace;
    // The register and status sources belong here because their changes are worked out when an
    // instruction is closed, which requires that it was opened.
    return traces->isAnyActive(InstStart, Inst, InstEnd, CoreRegs, CoreRegs64, Cpsr);
}

static const CoreStateM *findMProfile(const CoreState &core)
{
    // The profile alone justifies the cast; there is no run-time check of the type.
    return core.features.profile == CoreFeatures::MProfile ? static_cast<const CoreStateM *>(&core) : nullptr;
}

// Whether a core of the M profile goes on with something that tools see as part of the last instruction: a branch from its branch cache, or
// the other beats of an interrupted vector instruction.
static bool continuesInstruction(const CoreState &core)
{
    const CoreStateM *const state = findMProfile(core);
    return state && (state->isSavedBranchAhead() || state->isVectorUnderWay());
}

void CoreState::traceInstruction(std::uint32_t opcode, std::uint32_t size)
{
    constexpr std::uint64_t pageMask = 0xFFF;
    // Leaves the open instruction as it is. Going on would fire a second InstStart without an
    // InstEnd between them, since finishInstructionTrace returns early under the same condition.
    if (instructionTraced && continuesInstruction(*this))
        return;
    // Has to come before the marks and old values below are overwritten: the report about the
    // previous instruction is made from them.
    finishInstructionTrace();
    instructionTraced = true;
    std::ranges::fill(writtenRegisters, std::uint8_t{0}); // forgets writes from before a tool listened
    // The old values that reportWrittenRegisters gives for AArch32 registers. The AArch64 reports
    // carry no old value.
    std::ranges::copy(r, registersBefore);
    if (traces->isActive(CoreTrace::Cpsr))
        statusBefore = getTracedStatus();
    const std::uint32_t mode = getTracedMode();
    const bool isNonSecure = nonSecure != 0, inDebugState = isHalted != 0;
    const CoreStateRuvel *const ruvel = asCoreStateRuvel();
    const std::uint8_t state = ruvel ? static_cast<std::uint8_t>(currentWorld(*ruvel)) : nonSecure;
    const auto fire = [&](CoreTrace id, const auto &...more) {
        // Without the security extension, an M-profile core passes one argument fewer: the
        // security state is left out.
        if (features.profile == CoreFeatures::MProfile && !features.hasSecurityExtension)
            traces->fire(id, pc, mode, getInstructionSetState(), nonSecure, inDebugState, more...);
        else
            traces->fire(id, pc, mode, getInstructionSetState(), isNonSecure, state, inDebugState, more...);
    };
    fire(CoreTrace::InstStart);
    // True when the last byte lies in the next 4 KB page. At page offset 0xFFE, 4 bytes end at
    // 0x1002, beyond 0x1000, and are reported; at 0xFFC they end at exactly 0x1000 and aren't.
    if ((pc & pageMask) + size > pageMask + 1)
        fire(CoreTrace::InstStraddle);
    if (!traces->isActive(CoreTrace::Inst))
        return;

    const kq::EventSourceBase &source = *(*traces)[CoreTrace::Inst];
    char text[256] = "";
    // The text is the last field. Disassembling for each instruction is costly, so the text stays
    // empty unless a tool asks for that field.
    if (source.isLastFieldWanted())
        printInstruction(pc, opcode, getItState(), text);
    // How far this core has run ahead of the host time. The event has this distance and the sum of
    // both, or zeros without a scheduler.
    const std::uint64_t localTime = scheduler ? scheduler->getTimeAhead() : 0;
    fire(CoreTrace::Inst, opcode, size, getItState(), instructionCount, localTime, scheduler ? scheduler->getHostTime() + localTime : 0, coreNumber, text);
}

void CoreState::printInstruction(std::uint64_t address, std::uint32_t opcode, std::uint32_t itState, std::span<char> text)
{
    const auto set = static_cast<InstructionSet>(getInstructionSetState());
    // Extensions come first: if one has written the text, the built-in printer isn't used.
    if (extensions && extensions->print(set, address, opcode, text))
        return;
    // Made at the first use and then kept, so cores that never print don't pay for it.
    if (!instructionPrinter)
        instructionPrinter = std::make_unique<InstructionPrinter>(features);
    if (const CustomDatapaths *const custom = find<CustomDatapaths>()) // each time, as a plug-in may have added them since
        instructionPrinter->setCustomCoprocessors(custom->getCoprocessors());
    instructionPrinter->print(set, address, opcode, itState, text.data(), text.size());
}

bool CoreState::isForPlugin(InstructionSet set, std::uint64_t address, std::uint32_t opcode, std::uint8_t size, bool isUndefined) const
{
    // A halted core gets the answer false whatever the extensions would claim.
    return extensions && !isHalted && extensions->isFor(set, address, opcode, size, isUndefined);
}

bool CoreState::hasPluginInstructions() const
{
    return extensions && extensions->areAny();
}

// Reports an instruction with opcode 0 and closes it at once. As none is open afterwards, a
// following beginExceptionTrace fires no ExceptionRaise or second InstEnd for it.
void CoreState::traceUnfetchedInstruction(std::uint32_t size)
{
    if (features.profile == CoreFeatures::MProfile || !tracesInstructions())
        return;
    ++instructionCount; // the report has the count that includes this instruction; taking the exception counts it
    traceInstruction(0, size);
    finishInstructionTrace();
    --instructionCount;
}

// Does nothing when no instruction is open, so it may be called repeatedly. Register and status
// changes are fired before InstEnd, which lets tools assign them to the instruction.
void CoreState::finishInstructionTrace()
{
    if (!instructionTraced || continuesInstruction(*this))
        return;
    instructionTraced = false;
    reportWrittenRegisters();
    traces->fire(CoreTrace::InstEnd);
}

void CoreState::reportWrittenRegisters()
{
    constexpr unsigned stackPointer = 31, firstStackPointer = 32; // firstStackPointer: number of SP_EL0 in traces, followed by those of the other levels
    // Searches for bytes of exactly 1, so whoever marks a register as written must store that
    // value.
    const auto findWritten = [this](std::size_t first) { return static_cast<std::uint8_t *>(std::memchr(writtenRegisters + first, 1, std::size(writtenRegisters) - first)); };
    // The search resumes at the mark just found. This ends only because the body clears the mark
    // first.
    for (std::uint8_t *mark = findWritten(0); mark; mark = findWritten(static_cast<std::size_t>(mark - writtenRegisters))) {
        *mark = 0;
        const auto i = static_cast<unsigned>(mark - writtenRegisters);
        if (!isAArch64State()) {
            // In AArch32 only r0 to r14 are reported. Marks of higher numbers are still cleared,
            // or they would show up at a later instruction.
            if (i < 15)
                reportRegister(i, registersBefore[i]);
            continue;
        }
        const bool isStackPointer = i == stackPointer;
        // Bit 0 of the status selects the stack pointer of the current level; when it is clear,
        // that of level 0 is in use. At level 2 the number is thus 34 with the bit set and 32
        // without.
        const unsigned level = cpsrWord & 1 ? exceptionLevel : 0;
        traces->fire(CoreTrace::CoreRegs64, isStackPointer ? firstStackPointer + level : i, isStackPointer ? sp : x[i], coreNumber);
    }
    reportStatus();
}

void CoreState::reportStatus()
{
    if (!traces->isActive(CoreTrace::Cpsr))
        return;
    // The new status becomes the old one for the next report, so a change is reported once even if
    // this is called again before the next instruction.
    const std::uint32_t status = getTracedStatus(), before = std::exchange(statusBefore, status);
    if (status != before)
        traces->fire(CoreTrace::Cpsr, status, before, coreNumber, 0);
}

bool CoreState::tracesExceptions() const
{
    using enum CoreTrace;
    // An open instruction counts even if no tool listens to exceptions, because
    // beginExceptionTrace has to close it.
    return instructionTraced || traces->isAnyActive(ExceptionStart, ExceptionEnd, CoreRegs, Cpsr, SysregUpdate32, SysregUpdate64);
}

void CoreState::beginExceptionTrace()
{
    // Exceptions can nest. Only the outermost call reports; the inner ones just raise the count.
    if (exceptionTraces++)
        return;
    // Closes the open instruction without asking continuesInstruction: an exception also ends one
    // that would otherwise go on, such as a vector instruction with beats left.
    if (std::exchange(instructionTraced, false)) {
        reportWrittenRegisters();
        // With a saved branch ahead, the open instruction isn't reported as the one that raised
        // the exception, though it still gets its InstEnd.
        if (const CoreStateM *const core = findMProfile(*this); !core || !core->isSavedBranchAhead())
            traces->fire(CoreTrace::ExceptionRaise);
        traces->fire(CoreTrace::InstEnd);
    }
    // Needed when no instruction was open: statusBefore may then be from long ago, and
    // endExceptionTrace would report changes that the exception didn't make.
    if (traces->isActive(CoreTrace::Cpsr))
        statusBefore = getTracedStatus();
    traces->fire(CoreTrace::ExceptionStart);
    // The counterpart of reportChangedRegisters in endExceptionTrace, which finds what the
    // exception has changed.
    rememberRegisters();
}

void CoreState::endExceptionTrace()
{
    // Only the end that matches the outermost beginning reports, so the changes of nested
    // exceptions appear together, before a single ExceptionEnd.
    if (--exceptionTraces)
        return;
    reportChangedRegisters();
    reportStatus();
    traces->fire(CoreTrace::ExceptionEnd);
}

void CoreState::reportRegister(unsigned number, std::uint32_t before)
{
    traces->fire(CoreTrace::CoreRegs, number, number, r[number], before, coreNumber);
}

// --- Accesses to data

static void reverseElements(std::uint8_t *data, std::uint32_t size, std::uint32_t elementSize)
{
    // Reverses the bytes within each element and keeps the order of the elements: 8 bytes in
    // elements of 4 become 3 2 1 0 7 6 5 4. The element size must not be zero and must divide the
    // size, or the loop would leave the data.
    for (std::uint8_t *const end = data + size; data < end; data += elementSize)
        std::reverse(data, data + elementSize);
}

void CoreState::traceStoredRange(std::uint64_t address, std::uint32_t bytes)
{
    // The second address is that of the last byte, inclusive: 16 bytes at 0x1000 give 0x1000 and
    // 0x100F.
    traces->fire(CoreTrace::StoredRange, address, address + bytes - 1);
}

void CoreState::traceBeforeAccess(std::uint32_t isStore)
{
    const std::uint64_t localTime = scheduler ? scheduler->getTimeAhead() : 0;
    traces->fire(isStore ? CoreTrace::PreCoreStore : CoreTrace::PreCoreLoad, localTime, scheduler ? scheduler->getHostTime() + localTime : 0);
}

// An atomic instruction is traced as several accesses, but counted as one: its last.
static bool isLastPart(std::uint32_t access)
{
    // The comparison has to be excluded by its kind because it is traced with IsStore set as well.
    return access & CoreState::IsStore && (access & CoreState::AnyAtomicAccess) != CoreState::IsComparison;
}

void CoreState::traceAccess(std::uint64_t address, std::uint32_t access, std::uint32_t response, const void *data)
{
    const bool isStore = access & IsStore;
    // The element size has only seven bits, as bit 15 of the word is IsWithoutResult.
    const std::uint32_t size = access & 0xFF, elementSize = access >> 8 & 0x7F;
    // Cores of the M profile write a long list of floating-point registers in blocks. A list that fails is reported once.
    constexpr std::uint32_t blockSize = 32;
    if (features.profile == CoreFeatures::MProfile && isStore && access & IsOfVector && size > blockSize && response != AccessAborted) {
        // Taking the difference from the word changes only its size field. A list of 80 bytes is
        // reported as 32 here; the call below gets 48 and splits them into 32 and 16.
        traceAccess(address, access - (size - blockSize), response, data);
        return traceAccess(address + blockSize, access - blockSize, response, static_cast<const std::byte *>(data) + blockSize);
    }
    // Exclusive accesses report the address as it was given.
    if ((access & AnyAtomicAccess) != IsExclusive)
        address = memory->getMemoryAccess().withoutIgnoredBits(address, elementSize);
    // A copy, since the bytes may be reversed and the caller's data must stay as they are. 255 is
    // the largest size that the field can hold.
    std::uint8_t bytes[255];
    std::memcpy(bytes, data, size);
    // Brings the bytes into the order that they have in memory. For the values of single elements,
    // reportAccess reverses them again.
    if (memory->isBigEndian())
        reverseElements(bytes, size, elementSize);
    reportAccess(isStore ? CoreTrace::CoreStores : CoreTrace::CoreLoads,
                 {.address = address, .data = bytes, .size = static_cast<std::uint8_t>(size), .elementSize = static_cast<std::uint8_t>(elementSize),
                  .kind = static_cast<std::uint8_t>(access >> 20), .isUnprivileged = (access & IsUnprivileged) != 0,
                  .isOrdered = (access & IsOrdered) != 0, .isOfVector = (access & IsOfVector) != 0, .response = static_cast<std::uint8_t>(response)});

    // The base-2 logarithm of the element size, which must be a power of two: 8 bytes give 3.
    const std::uint32_t sizeCode = static_cast<std::uint32_t>(std::countr_zero(elementSize));
    // Comparing the whole word works because the kind is in its highest bits, above the flags:
    // kinds from 3 on are atomic operations.
    const bool isAtomic = access >= IsAtomicOperation;
    if (isAtomic && !isLastPart(access))
        return;
    // An atomic operation has to be aligned to its whole size, other accesses to their elements.
    // At 0x1008, two elements of 8 bytes are unaligned for an atomic operation but not for a plain
    // load.
    if (address % (isAtomic ? size : elementSize))
        traces->fire(CoreTrace::UnalignedAccess, address, size / elementSize, sizeCode);
    const std::uint32_t alignment = features.optimalAlignment;
    // An alignment of 1 stands for the element's own size; other values are logarithms, so that 4
    // asks for 16 bytes. Zero turns the report off, and single bytes are exempt.
    if (alignment && elementSize > 1 && address % (alignment == 1 ? elementSize : 1u << alignment))
        traces->fire(CoreTrace::SuboptimalAccess, address, sizeCode, alignment);
}

static std::uint8_t addressSpaceOf(const qx::MemoryAttributes &attributes)
{
    // Bit 0 is the non-secure attribute and bit 1 the extended one, giving 0 to 3. Callers take
    // bit 0 alone where an event wants just the non-secure flag.
    return ((attributes.attributes & qx::MemoryAttributes::NonSecure) != 0) | ((attributes.attributes & qx::MemoryAttributes::ExtendedSecurity) != 0) << 1;
}

// Called twice for an operation that succeeds: with null before the access, then with what was
// loaded. An operation that fails gets its AtomicEnd from traceFailedAccess instead.
void CoreState::traceAtomic(std::uint64_t address, const void *loaded)
{
    std::uint64_t physical = 0;
    qx::MemoryAttributes attributes{};
    if (memory->currentSpace().locate(address, physical, attributes))
        attributes.attributes &= ~std::uint32_t{qx::MemoryAttributes::Debug};
    const bool isPrivileged = memory->currentExceptionLevel() != 0;
    const kq::TraceBytes operand{atomicAccess.operand, atomicAccess.bytes}, expected{atomicAccess.expected, atomicAccess.compares ? atomicAccess.bytes : 0};
    const std::uint8_t isNonSecure = addressSpaceOf(attributes) & 1;
    if (!loaded)
        return traces->fire(CoreTrace::AtomicStart, address, physical, isNonSecure, isPrivileged, attributes.attributes, atomicAccess.operation, operand, expected);
    traces->fire(CoreTrace::AtomicEnd, address, physical, isNonSecure, isPrivileged, attributes.attributes, atomicAccess.operation, operand, expected,
                 kq::TraceBytes{loaded, atomicAccess.hasResult ? atomicAccess.bytes : 0}, false);
    // Marks the operation as finished, so that a later abort doesn't make traceFailedAccess report
    // its end again.
    atomicAccess.bytes = 0;
}

void CoreState::traceFailedAccess()
{
    // A byte count that isn't zero means that an atomic access was under way. Its end is reported
    // with no loaded data and the last field true, and the count is cleared in the same step.
    if (const std::uint32_t bytes = std::exchange(atomicAccess.bytes, 0)) {
        const kq::TraceBytes operand{atomicAccess.operand, bytes}, expected{atomicAccess.expected, atomicAccess.compares ? bytes : 0};
        traces->fire(CoreTrace::AtomicEnd, memory->faultInfo().address, 0, 0, memory->currentExceptionLevel() != 0, 0, atomicAccess.operation, operand, expected,
                     kq::TraceBytes{"", 0}, true);
    }
    // Taken and cleared together, so that the next abort can't report this access again.
    const auto [address, kind] = std::exchange(failedAccess, {});
    if (!kind)
        return;
    constexpr std::byte none[255] = {};
    if (kind >= IsAtomicOperation) { // all accesses of an atomic operation are reported as aborted
        const std::uint32_t elementSize = kind >> 8 & 0x7F;
        // What was expected lies from element 4 of the transfer buffer on: at byte 32 for elements
        // of 8 bytes.
        if ((kind & AnyAtomicAccess) == IsComparedStore)
            traceAccess(address, ((kind | IsStore) & ~AnyAtomicAccess) | IsComparison, AccessAborted, transferBuffer + expectedElement * elementSize);
        // Operations without a result have no load to report.
        if (!(kind & IsWithoutResult))
            traceAccess(address, kind & ~IsStore, AccessAborted, none);
        // The store comes last because isLastPart accepts it, so the alignment events are fired
        // once for the operation.
        return traceAccess(address, kind | IsStore, AccessAborted, transferBuffer);
    }
    // A swap of AArch32 is a load and then a store: the fault tells which one failed.
    const std::uint32_t direction = memory->faultInfo().isWrite ? std::uint32_t{IsStore} : 0;
    traceAccess(address, (kind & ~IsStore) | direction, AccessAborted, direction ? static_cast<const void *>(transferBuffer) : none);
}

// Whether an AArch32 program may read or execute at the address. Otherwise PLD and its like aren't reported; PRFM of AArch64 isn't checked.
static bool mayPreload(CoreMemory &memory, std::uint64_t address, bool isInstruction)
{
    qx::MemoryMapping &mapping = isInstruction ? *memory.translateFetch(address) : *memory.translateData(address);
    std::uint64_t stopAddress;
    // The validity is tested first, as the access check applies only to a valid mapping. The check
    // is made as non-faulting, since a preload is a mere hint.
    return mapping.isValid() && mapping.checkAccess(address, qx::ReadAccess, 0, stopAddress, 0, qx::AccessFlags::nonFaulting) == qx::AccessCheck::Proceed;
}

void CoreState::prefetch(std::uint64_t address, std::uint32_t operation)
{
    std::uint64_t physical;
    qx::MemoryAttributes attributes;
    constexpr std::uint32_t modifiable = 1 << 1, outerModifiable = 1 << 5; // clear for Device memory
    // Nothing is prefetched or reported when the address can't be located or the memory is Device.
    if (!memory->currentSpace().locate(address, physical, attributes) || !(attributes.attributes & (modifiable | outerModifiable)))
        return;
    constexpr std::uint32_t kind = 3 << 3, level = 3 << 1, instruction = 1 << 3, store = 2 << 3;
    // Bits 4:3 of the operation are the kind and bits 2:1 the cache level; 3 in either makes it a
    // no-operation. Operation 17, binary 10001, has kind 2 and level 0: a prefetch for a store.
    const bool isInstruction = (operation & kind) == instruction, isNoOperation = (operation & kind) == kind || (operation & level) == level;
    if (isAArch64State() ? isNoOperation : !mayPreload(*memory, address, isInstruction))
        return;
    // Only prefetches of data reach the MMU. The events below are fired whether or not it heeds
    // them.
    if (mmu && mmu->heedsPrefetches() && !isInstruction)
        mmu->prefetch(physical, attributes, (operation & kind) == store);
    if (isAArch64State())
        traces->fire(CoreTrace::Prefetch, operation, address);
    else
        traces->fire(isInstruction ? CoreTrace::PreloadInstruction : CoreTrace::PreloadData, address);
}

void CoreState::reportBlock(CoreTrace source, std::uint64_t address, std::uint32_t size, bool isDone, std::uint32_t tag)
{
    if (!traces->isActive(source))
        return;
    std::uint64_t physical = 0;
    qx::MemoryAttributes attributes{};
    if (memory->currentSpace().locate(address, physical, attributes))
        attributes.attributes &= ~std::uint32_t{qx::MemoryAttributes::Debug};
    const std::uint8_t space = addressSpaceOf(attributes);
    // This source takes the tag as it is. The others get it in two fields: whether it was
    // compared, and its lowest four bits.
    if (source == CoreTrace::TaggedBlock)
        traces->fire(source, address, size, isDone, physical, space & 1, space, attributes.attributes, tag);
    else
        traces->fire(source, address, size, isDone, physical, space & 1, space, attributes.attributes, tag >= AllocationTags::compared, tag & 15);
}

void CoreState::reportAccess(CoreTrace source, const AccessRecord &access)
{
    const bool isStore = source == CoreTrace::CoreStores || source == CoreTrace::NestedStores;
    const bool isData = isStore || source == CoreTrace::CoreLoads || source == CoreTrace::NestedLoads;
    const CoreTrace elements = isStore ? CoreTrace::MemoryWrites : CoreTrace::MemoryReads;
    // Goes on if a tool wants either the access as a whole or its elements, since both need the
    // addresses found below.
    if (!traces->isActive(source) && !(isData && traces->isActive(elements)))
        return;

    constexpr std::uint64_t pageMask = 0xFFF;
    MemorySpace *space = &memory->currentSpace();
    if (access.isOfEL2) {
        const auto spaces = memory->memorySpaces();
        // The result is used without a test, so isOfEL2 may only be set on a core whose memory
        // spaces include this one.
        space = *std::ranges::find(spaces, MemorySpace::El2Virtual, &MemorySpace::getId);
    }
    struct Place {
        std::uint64_t address = 0;
        qx::MemoryAttributes attributes{};
        std::uint8_t space = 0;
    };
    const auto locate = [&](std::uint64_t address) {
        Place place;
        if (!space->locate(address, place.address, place.attributes))
            return Place{};
        place.attributes.attributes &= ~std::uint32_t{qx::MemoryAttributes::Debug}; // only set because locate() works like a debugger
        place.space = addressSpaceOf(place.attributes);
        return place;
    };
    const std::uint64_t last = access.address + access.size - 1;
    const Place first = locate(access.address);
    // At most 255 bytes touch no more than two pages. For 8 bytes at 0xFFC the last is at 0x1003,
    // so the page at 0x1000 is located too, as it may lie elsewhere in physical memory.
    const Place second = (access.address ^ last) & ~pageMask ? locate(last & ~pageMask) : first;
    const unsigned ordering = !access.isOrdered ? 0 : isStore ? 2 : 1;
    const bool mayBeCompared = isData && !access.isOfEL2 && features.memoryTaggingSupportLevel >= 2;
    // A core with this level of memory tagging must have an MMU object here.
    const auto tag = mayBeCompared ? mmu->getComparedTag(access.address, access.isUnprivileged) : std::nullopt;
    traces->fire(source, access.size, access.elementSize, access.address, first.address, first.space & 1, second.address, second.space & 1,
                 kq::TraceBytes{static_cast<const std::uint8_t *>(access.data), access.size}, access.kind, access.isUnprivileged, access.response,
                 first.attributes.attributes, first.space, second.space, ordering, access.isOfVector, tag.has_value(), tag.value_or(0));
    if (!isData || !traces->isActive(elements))
        return;

    // Elements of more than 8 bytes don't fit the 64-bit value and are reported in pieces of 4:
    // one of 16 bytes makes four events.
    const std::uint8_t width = access.elementSize > 8 ? 4 : access.elementSize;
    const bool isPrivileged = !access.isUnprivileged && memory->currentExceptionLevel() != 0;
    // The extra 8 bytes let the last copy in the loop reach past the data and read zeros. An
    // aborted access keeps zeros throughout.
    std::uint8_t values[255 + sizeof(std::uint64_t)] = {};
    if (access.response != AccessAborted)
        std::memcpy(values, access.data, access.size);
    if (memory->isBigEndian())
        reverseElements(values, access.size, access.elementSize);
    for (std::uint32_t offset = 0; offset < access.size; offset += width) {
        std::uint64_t value = 0;
        std::memcpy(&value, values + offset, width);
        const std::uint64_t address = access.address + offset;
        // For the 8 bytes at 0xFFC in pieces of 4, the second piece is at 0x1000. It is behind the
        // page boundary, so its physical address is the start of the second place plus page offset
        // 0.
        const bool isBehind = (address ^ access.address) & ~pageMask;
        const Place &place = isBehind ? second : first;
        traces->fire(elements, features.busMasterId(), width, address, isBehind ? place.address + (address & pageMask) : place.address + offset, place.space & 1,
                     value, access.kind, access.isUnprivileged, isPrivileged, access.response == AccessDone, access.response, place.attributes.attributes);
    }
}

// --- Branches, and registers of floating point

void CoreState::warnRecursiveBranch()
{
    traces->fire(CoreTrace::RecursiveBranch, pc);
}

void CoreState::reportExecution(CoreTrace source)
{
    traces->fire(source);
}

void CoreState::traceHalt(std::uint32_t immediate)
{
    traces->fire(CoreTrace::Hlt, immediate);
}

void CoreState::traceBranch(std::uint64_t target, std::uint32_t kind)
{
    constexpr std::uint32_t toT32 = 1; // lowest bit of the address, and the number of the instruction set
    constexpr std::uint64_t functionReturn = 0xFEFFFFFF; // returns from Non-secure code of the M profile to Secure code: the core reports these when it knows the target
    // Setting bit 0 makes the comparison match the return address with that bit set or clear.
    if (features.hasMProfileSecurity() && kind & IsIndirectBranch && (target | 1) == functionReturn)
        return;
    const std::uint32_t set = getInstructionSetState();
    const bool isIndirect = kind & IsIndirectBranch, isConditional = kind & IsConditionalBranch;
    std::uint32_t targetSet = set;
    // An indirect branch takes the new set from bit 0 of its target, a direct one switches to the
    // other: 0 becomes 1 and 1 becomes 0.
    if (kind & ExchangesSet && isAArch32State() && features.profile != CoreFeatures::MProfile)
        targetSet = isIndirect ? target & toT32 : set ^ toT32;
    if (isIndirect && isAArch32State()) {
        // T32 targets lose bit 0 only, A32 targets bits 1:0. Where the policy makes unaligned
        // branches fault, bit 1 stays: 0x8002 is then reported unchanged, otherwise as 0x8000.
        const bool keepsHalfword = targetSet != 0 || (features.architectureVersion >= ArchitectureVersion::V8 && unpredictablePolicy && unpredictablePolicy->unalignedBranchFaults());
        target &= keepsHalfword ? ~1ull : ~3ull;
    }
    traces->fire(isIndirect ? CoreTrace::BraIndir : CoreTrace::BraDir, pc, set, target, targetSet, isConditional, instructionCount, coreNumber, (kind & IsBranchWithLink) != 0);
    traces->fire(CoreTrace::Waypoint, pc, set, target, targetSet, true, isConditional, coreNumber);
}

void CoreState::traceSkippedBranch(std::uint64_t target)
{
    const std::uint32_t set = getInstructionSetState();
    // The instruction set stays the same as the branch isn't taken, and the event always says
    // conditional, since other branches can't be skipped.
    traces->fire(CoreTrace::Waypoint, pc, set, target, set, false, true, coreNumber);
}

void CoreState::traceFpSystemRegister(FpSystemRegister id, std::uint32_t value, std::uint32_t old, std::uint32_t mask)
{
    // These registers can change before the trace sources exist, so this has to work without them.
    if (traces)
        traces->fire(CoreTrace::DovoSysRegs, id, value, old, coreNumber, mask);
}

void CoreState::traceRaisedFlags(std::uint32_t raised)
{
    if (traces)
        traces->fire(CoreTrace::FpState, fpscrStatus & ~0xF0000000, raised); // without the condition flags, which only AArch32 has there
}
