/*
 * Compiles vector instructions of the M profile into host code: a fast path for whole vectors, and
 * a way out to VectorUnit in cold code. executeVector() asks findWholeVector() for a function that
 * emits the fast path, and without one it emits a call of VectorUnit::executeWhole. At run time
 * the fast path is taken while the turn lasts and LR holds as many elements as the unit needs; if
 * not, or if emitted code jumps to its failure label, VectorUnit::execute does the work.
 * Comparisons write VPR and may begin a block, whose simpler instructions changeChosenBytes()
 * wraps to blend old and new bytes. The helpers hand values to each other in rax, rcx and xmm0 to
 * xmm4, so the order of loads and calls matters.
 */
#include "CodeGen/Compiler.h"

#include "Bus/MemoryMapping.h"
#include "Core/StateM/CoreStateM.h"
#include "Core/StateM/PerformanceUnitM.h"
#include "Core/StateM/VectorUnit.h"
#include "Translator/ModifiedImmediate.h"
#include "Translator/OvalinInstructions.h"

#include <algorithm>
#include <bit>

// Vectors of the M profile. For instructions that programs use often, code is written that changes whole vectors, as in other profiles.
// VectorUnit executes all others, and these, too, while some bytes or beats of a vector are left out.

using namespace x64;
using enum VectorInstruction;
using enum VectorTwoSource;

namespace {

// Any serves operations for which the sign makes no difference, and also the unsigned forms of
// those for which it does.
constexpr VectorElement Any = VectorElement::Integer, Sign = VectorElement::SignedInteger, Float = VectorElement::Float;

// Whether the second operand is a vector, or a general register whose value is repeated in all
// elements.
enum class Second : std::uint8_t { Vector, General };

// Instructions that calculate like one of another profile
struct SameCalculation {
    OvalinEncoding encoding;
    VectorTwoSource operation;
    Second second = Second::Vector;
    bool hasSign = false; // the instruction has a signed and an unsigned form: bit 28 is set for the unsigned one
};
// findWholeVector() reads the element size of these rows from bits 21 to 20, except for the
// bitwise ones. A row whose instruction has its size elsewhere needs a change there as well.
constexpr SameCalculation integerCalculations[] = {
    {OvalinEncoding::VADD_T1, Add},
    {OvalinEncoding::VADD_T2, Add, Second::General},
    {OvalinEncoding::VSUB_T1, Subtract},
    {OvalinEncoding::VSUB_T2, Subtract, Second::General},
    {OvalinEncoding::VMUL_T1, Multiply},
    {OvalinEncoding::VMUL_T2, Multiply, Second::General},
    {OvalinEncoding::VMLA_T1, MultiplyAdd, Second::General},
    {OvalinEncoding::VMAX_v_T1, Maximum, Second::Vector, true},
    {OvalinEncoding::VMIN_v_T1, Minimum, Second::Vector, true},
    {OvalinEncoding::VABD_T1, AbsoluteDifference, Second::Vector, true},
    {OvalinEncoding::VRHADD_T1, RoundingHalvingAdd, Second::Vector, true},
    {OvalinEncoding::VQADD_T1, SaturatingAdd, Second::Vector, true},
    {OvalinEncoding::VQSUB_T1, SaturatingSubtract, Second::Vector, true},
    {OvalinEncoding::VQADD_T2, SaturatingAdd, Second::General, true},
    {OvalinEncoding::VQSUB_T2, SaturatingSubtract, Second::General, true},
    {OvalinEncoding::VHADD_T1, HalvingAdd, Second::Vector, true},
    {OvalinEncoding::VHADD_T2, HalvingAdd, Second::General, true},
    {OvalinEncoding::VHSUB_T1, HalvingSubtract, Second::Vector, true},
    {OvalinEncoding::VHSUB_T2, HalvingSubtract, Second::General, true},
    {OvalinEncoding::VAND_T1, And},
    {OvalinEncoding::VORR_T1, Or},
    {OvalinEncoding::VEOR_T1, Xor},
    {OvalinEncoding::VBIC_r_T1, AndNot},
    {OvalinEncoding::VORN_T1, OrNot},
};
// changesElementsAlone() doesn't look in this table, so within a VPT block the unit executes
// these: a calculation with floating point can set status flags even for bytes that don't change.
constexpr SameCalculation floatCalculations[] = {
    {OvalinEncoding::VADD_af_T1, Add},
    {OvalinEncoding::VADD_af_T2, Add, Second::General},
    {OvalinEncoding::VSUB_af_T1, Subtract},
    {OvalinEncoding::VSUB_af_T2, Subtract, Second::General},
    {OvalinEncoding::VMUL_af_T1, Multiply},
    {OvalinEncoding::VMUL_af_T2, Multiply, Second::General},
    {OvalinEncoding::VFMA_af_T1, MultiplyAdd},
    {OvalinEncoding::VFMA_sf_T1, MultiplyAdd, Second::General},
    {OvalinEncoding::VFMA_af_T2, MultiplySubtract},
    {OvalinEncoding::VABD_af_T1, AbsoluteDifference},
    {OvalinEncoding::VMAXNM_fv_T1, MaximumNumber},
    {OvalinEncoding::VMINNM_fv_T1, MinimumNumber},
};

// Shifts of one vector by amounts in another one, or in a general register
constexpr SameCalculation shifts[] = {
    {OvalinEncoding::VSHL_T3, Shift},           {OvalinEncoding::VSHL_T2, Shift, Second::General},
    {OvalinEncoding::VRSHL_T1, RoundingShift},  {OvalinEncoding::VRSHL_T2, RoundingShift, Second::General},
    {OvalinEncoding::VQSHL_T4, SaturatingShift}, {OvalinEncoding::VQSHL_T1, SaturatingShift, Second::General},
    {OvalinEncoding::VQRSHL_T1, SaturatingRoundingShift}, {OvalinEncoding::VQRSHL_T2, SaturatingRoundingShift, Second::General},
};

// Calculations with one vector
constexpr struct OneSource {
    OvalinEncoding encoding;
    VectorOneSource operation;
    // For such rows the size of bytes is rejected, and the elements are halves or singles.
    bool isFloat = false;
} oneSources[] = {
    {OvalinEncoding::VMVN_r_T1, VectorOneSource::Not},
    {OvalinEncoding::VNEG_T1, VectorOneSource::Negate},
    {OvalinEncoding::VABS_T1, VectorOneSource::Absolute},
    {OvalinEncoding::VQNEG_T1, VectorOneSource::SaturatingNegate},
    {OvalinEncoding::VQABS_T1, VectorOneSource::SaturatingAbsolute},
    {OvalinEncoding::VCLS_T1, VectorOneSource::CountLeadingSigns},
    {OvalinEncoding::VCLZ_T1, VectorOneSource::CountLeadingZeros},
    {OvalinEncoding::VNEG_af_T1, VectorOneSource::Negate, true},
    {OvalinEncoding::VABS_af_T1, VectorOneSource::Absolute, true},
};

// Comparisons of integers, by the condition in the instruction. isOpposite: the result is inverted.
constexpr struct {
    // The index is made of bits 12, 5 or 0, and 7 of the instruction. Index 5, for example, is
    // "less" for signed numbers, made from GreaterOrEqual by inverting it; index 7 is "less or
    // equal", the inverse of Greater. So two operations beside Equal are enough.
    VectorTwoSource operation;
    bool isOpposite, hasSign;
} conditions[] = {
    {Equal, false, false}, {Equal, true, false}, {GreaterOrEqual, false, false}, {Greater, false, false},
    {GreaterOrEqual, false, true}, {GreaterOrEqual, true, true}, {Greater, false, true}, {Greater, true, true},
};

// Loads and stores of elements that are side by side in memory, with the sizes of an element in memory and in the vector. If the latter is
// 0, the instruction has it.
struct BlockAccess {
    OvalinEncoding encoding;
    bool isStore;
    // If the two sizes differ, a load widens each element and a store cuts it. VLDR_T2 with 2 and
    // 4 reads 8 bytes of memory for the 16 of the vector.
    std::uint8_t memoryBytes, elementBytes;
};
constexpr BlockAccess blockAccesses[] = {
    {OvalinEncoding::VLDR_T1, false, 1, 0},
    {OvalinEncoding::VLDR_T2, false, 2, 4},
    {OvalinEncoding::VLDR_T5, false, 1, 1},
    {OvalinEncoding::VLDR_T6, false, 2, 2},
    {OvalinEncoding::VLDR_T7, false, 4, 4},
    {OvalinEncoding::VSTR_T1, true, 1, 0},
    {OvalinEncoding::VSTR_T2, true, 2, 4},
    {OvalinEncoding::VSTR_T5, true, 1, 1},
    {OvalinEncoding::VSTR_T6, true, 2, 2},
    {OvalinEncoding::VSTR_T7, true, 4, 4},
};

// Moves to the lower or the upper halves of elements, some after a right shift by a constant
constexpr struct Narrowing {
    OvalinEncoding encoding;
    // toUnsigned: the results are unsigned, though the sources are signed
    bool shifts = false, rounds = false, saturates = false, toUnsigned = false;
} narrowings[] = {
    {OvalinEncoding::VMOVN_T1},
    {OvalinEncoding::VQMOVN_T1, false, false, true},
    {OvalinEncoding::VQMOVUN_T1, false, false, true, true},
    {OvalinEncoding::VSHRN_T1, true},
    {OvalinEncoding::VRSHRN_T1, true, true},
    {OvalinEncoding::VQSHRN_T1, true, false, true},
    {OvalinEncoding::VQRSHRN_T1, true, true, true},
    {OvalinEncoding::VQSHRUN_T1, true, false, true, true},
    {OvalinEncoding::VQRSHRUN_T1, true, true, true, true},
};

// A vector takes the place of two D registers, so vector 3 begins at d6.
constexpr Reg vectorOf(std::uint32_t number) { return {static_cast<RegisterId>(guest::d0 + number * 2)}; }
// No core of the profile has this register.
constexpr Reg scratch = vectorOf(15);
// In vector instructions, number 15 is zero instead of the PC.
constexpr Reg generalOf(std::uint32_t number) { return {number == 15 ? guest::zero : static_cast<RegisterId>(guest::r0 + number)}; }

// Stores the result of a comparison in VPR, as a bit for each byte. Within a VPT block, the unit does this.
void choose(CodeGen &code, VectorUnit &unit, HostVector found, bool isOpposite)
{
    // This collects the top bit of each byte. A true element has all its bits set and gives as
    // many ones as it has bytes: if only the second word of four is true, eax is 0x00F0.
    code.pmovmskb(eax, found);
    if (isOpposite)
        code.xor_(eax, 0xFFFF);
    // The move replaces the whole variable, including the masks of a block above bit 15. An
    // instruction that also begins a block must therefore set its masks after this.
    code.mov(variable(&unit.predicates), eax);
}

// Both limits are included: bits(word, 15, 13) shifts by 13 and keeps three bits with (2 << 2) - 1
// = 7. Starting from 2 instead of 1 keeps the shift below 32 even for a field of all 32 bits.
constexpr std::uint32_t bits(std::uint32_t word, unsigned high, unsigned low) { return word >> low & ((2u << (high - low)) - 1); }

// Returns the first row with the encoding, or null. The rows are in tables that exist as long as
// the program, so the functions that findWholeVector() returns can keep the pointer.
template <std::size_t count, class Row>
const Row *findRow(const Row (&rows)[count], OvalinEncoding encoding)
{
    const Row *const row = std::ranges::find(rows, encoding, &Row::encoding);
    return row == std::end(rows) ? nullptr : row;
}

constexpr bool beginsBlock(OvalinEncoding encoding)
{
    using enum OvalinEncoding;
    // This relies on the order of the enumerators: all VPST and VPT encodings must stay together
    // between these two.
    return encoding >= VPST_T1 && encoding <= VPT_f_T2;
}
constexpr bool isStore(OvalinEncoding encoding)
{
    using enum OvalinEncoding;
    // This also relies on the order of the enumerators. A store outside of the range would leave
    // executeVector() with outdated knowledge about access to floating point.
    return encoding >= VST2_T1 && encoding <= VSTR_v_T6;
}
// Joins the two parts of the mask to four bits. The lowest one that is set marks the end of the
// block: 1000 stands for one instruction, 0100 for two with the same condition, and 1100 for two
// of which the second has the opposite one.
constexpr std::uint32_t blockMask(std::uint32_t word) { return bits(word, 22, 22) << 3 | bits(word, 15, 13); }

// Whether the instruction changes nothing but its one result vector, and no flag: then no harm is done if it also calculates bytes that
// don't change.
bool changesElementsAlone(OvalinEncoding encoding)
{
    using enum OvalinEncoding;
    // Whatever is accepted here must have its result vector in bits 15 to 13, because
    // executeVector() saves and blends that one. VDUP, for instance, has it in bits 19 to 17 and
    // can't simply be added.
    constexpr OvalinEncoding withConstants[] = {VSHL_T1, VSHR_T1, VRSHR_T1, VSLI_T1, VSRI_T1, VMOV_i_T1, VMVN_i_T1, VORR_i_T1, VBIC_i_T1};
    // Saturating operations are refused, since an element that isn't chosen could saturate and set
    // the sticky flag in FPSCR.
    if (const SameCalculation *const row = findRow(integerCalculations, encoding))
        return row->operation != SaturatingAdd && row->operation != SaturatingSubtract;
    if (const SameCalculation *const row = findRow(shifts, encoding))
        return row->operation == Shift || row->operation == RoundingShift;
    if (const OneSource *const row = findRow(oneSources, encoding))
        return row->operation != VectorOneSource::SaturatingNegate && row->operation != VectorOneSource::SaturatingAbsolute;
    return std::ranges::find(withConstants, encoding) != std::end(withConstants);
}

}

void Compiler::executeVector(std::uint32_t encoding, std::uint32_t word)
{
    VectorUnit *const unit = static_cast<CoreStateM &>(state).vectors.get();
    // In these cases the unit executes every instruction, and no fast path is written.
    if (singleInstruction || !usesVectorInstructions || unit->isTraced() || isFpTraced() || tracesAccesses || state.traces->isAnyActive(CoreTrace::DovoQRegs, CoreTrace::SysregUpdate32)) {
        callUnit(hostRoutine<&VectorUnit::execute>, unit, encoding, word);
        raiseIfStopped();
        return countVector(static_cast<OvalinEncoding>(encoding), word);
    }
    std::function<void(CGLabel &)> whole = findWholeVector(static_cast<OvalinEncoding>(encoding), word);
    // What is known of a block while compiling holds just for the instruction that follows
    // directly. After a jump into the middle of a block, "left" is 0 here, and the check of
    // elementsNeeded leads to the unit.
    const std::uint32_t left = vectorBlock.address == currentPc ? vectorBlock.left : 0;
    // This must be decided before "whole" gets its substitute below: the routine of the unit isn't
    // suited to be wrapped by changeChosenBytes().
    const bool isInBlock = left && whole && !state.events.isAsked(CountedEvent::PredicatedVectorInstruction) && changesElementsAlone(static_cast<OvalinEncoding>(encoding));
    // Hands the rest of the block to the next instruction. A mask of 0100 becomes 1000 and then 0,
    // which means that the block is over.
    vectorBlock = {currentPc + currentSize, beginsBlock(static_cast<OvalinEncoding>(encoding)) ? blockMask(word) : left << 1 & 15};
    if (!whole) {
        whole = [=, this](CGLabel &fails) {
            // The routine gets both numbers in one argument, with the encoding in the upper 32
            // bits. If its result isn't zero, the instruction goes to execute() like any other
            // that fails.
            callRoutine(code, reinterpret_cast<const void *>(&VectorUnit::executeWhole), std::uint64_t{encoding} << 32 | word);
            code.test(eax, eax);
            code.jump(HostCondition::NotZero, fails);
        };
    }
    // Both paths meet at "done", so after the cold code has been written, the compiler must return
    // to what it knew before either of them.
    const auto wasKnown = known;
    CGLabel partly, done, stops;
    code.payAndCompare();
    code.jump(HostCondition::LessOrEqual, partly); // the turn ends within the instruction: the unit may stop between beats
    load(ecx, {guest::r14});
    // LR has 32 bits and is compared as an unsigned number of 64 bits. While a block is active,
    // elementsNeeded is -1, so instructions that can't be wrapped go to the unit; those that can
    // compare with the limit that holds apart from the block.
    code.cmp(rcx, variable(isInBlock ? &unit->elementsNeededInBlock : &unit->elementsNeeded));
    code.jump(HostCondition::Below, partly);
    if (isInBlock)
        changeChosenBytes(vectorOf(bits(word, 15, 13)), left, whole, partly);
    else
        whole(partly);
    // The cold path comes back to this place, in front of the counting, so that the instruction is
    // counted once on either path.
    code.bind(done);
    countVector(static_cast<OvalinEncoding>(encoding), word);

    cold.bind(partly);
    // The position must be stored before the call, because the unit may stop within the
    // instruction or raise an exception there.
    storePosition(cold, currentPc);
    cold.callHost(hostRoutine<&VectorUnit::execute>, unit, encoding, word);
    // The result is kept in ecx while the words of the scheduler are loaded again. Zero means that
    // the instruction is complete; another value is passed on to raiseFPAccessTrap.
    cold.mov(ecx, eax);
    state.emitLoadSchedulerWords(cold, isA64());
    cold.test(ecx, ecx);
    cold.jump(HostCondition::Zero, done);
    cold.bind(stops);
    raise(cold, hostRoutine<&CoreState::raiseFPAccessTrap>, currentSize, ecx, 0u);
    known = wasKnown; // still true if no exception is raised
    if (isStore(static_cast<OvalinEncoding>(encoding)))
        known.allowedAccess = 0; // The store may have changed the registers that allow floating point: they are memory-mapped.
}

// Executes an instruction of a VPT block, of which "left" remains (see blockMask): calculates the whole vector, and changes only the chosen
// bytes.
void Compiler::changeChosenBytes(Reg rd, std::uint32_t left, const std::function<void(CGLabel &)> &calculate, CGLabel &isOther)
{
    VectorUnit &unit = *static_cast<CoreStateM &>(state).vectors;
    // It can't be "scratch", which repeatGeneral() overwrites while the instruction is calculated.
    constexpr Reg before = vectorOf(14); // as scratch: no core of the profile has this register
    code.mov(eax, variable(&unit.predicates));
    // VPR has one mask for each half of the vector, in bits 16 to 19 and 20 to 23. Both must be
    // what the compiler expects: for "left" = 1000, the value is 0x88. If they differ, as after a
    // stop between beats, the unit continues.
    code.shr(eax, 16);
    code.cmp(eax, left << 4 | left);
    code.jump(HostCondition::NotEqual, isOther);
    loadVector(xmm0, rd);
    // The old value is saved first, since the calculation writes rd completely. If the calculation
    // jumps to isOther, rd must still be unchanged, as the unit then begins with it.
    storeVector(before, xmm0, 16);
    calculate(isOther);
    loadChosenBytes(xmm0);
    loadVector(xmm1, before);
    loadVector(xmm2, rd);
    // Blends without a branch: before ^ (chosen & (before ^ new)). Where the mask is all ones this
    // gives the new byte, and where it is zero the old one.
    code.vector(pxor, xmm2, xmm1);
    code.vector(pand, xmm0, xmm2);
    code.vector(pxor, xmm0, xmm1);
    storeVector(rd, xmm0, 16);

    const std::uint32_t next = left << 1 & 15;
    // A set top bit, with more to follow, means that the next instruction has the opposite
    // condition. With 1100 the choice is inverted after the first instruction; with 0100 it stays.
    const bool isForOthers = left & 8 && next;
    // One exclusive or changes both masks from "left" to "next" and inverts the choice if needed.
    // It works because the code has compared the masks with "left" above.
    code.xor_(variable(&unit.predicates), (left ^ next) << 16 | (left ^ next) << 20 | (isForOthers ? +VectorUnit::Chosen : 0u));
    if (next)
        return;
    // After the last instruction of the block, the limit that beginBlock() had replaced by -1 is
    // put back, and code for whole vectors is used again.
    code.mov(rax, variable(&unit.elementsNeededInBlock));
    code.mov(variable(&unit.elementsNeeded), rax);
}

// Sets all bits of the bytes that VPR chooses, and clears the others. Changes rax and xmm1.
void Compiler::loadChosenBytes(HostVector to)
{
    alignas(16) static constexpr std::uint8_t halves[16] = {0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 1, 1, 1};
    code.mov(eax, variable(&static_cast<CoreStateM &>(state).vectors->predicates));
    // pshufb copies the lower byte of the choice to bytes 0 to 7 and the upper one to bytes 8 to
    // 15. Each byte then keeps its own bit, and the comparison turns that into 0xFF or 0. A choice
    // of 0x0203 selects bytes 0, 1 and 9.
    code.movq(to, rax);
    code.vector(pshufb, to, variable(&halves));
    loadConstant(xmm1, 0x8040201008040201); // the bit that decides about each byte
    code.vector(pand, to, xmm1);
    code.vector(pcmpeqb, to, xmm1);
}

void Compiler::countVector(OvalinEncoding encoding, std::uint32_t word)
{
    // The events are chosen while compiling: if none is asked for, no code is written at all.
    if (!state.events.asked)
        return;
    const EventSet set = PerformanceUnitM::eventsOf(encoding, word);
    for (unsigned event = 0; event < static_cast<unsigned>(CountedEvent::Count); ++event)
        if (contains(set, static_cast<CountedEvent>(event)))
            countEvent(static_cast<CountedEvent>(event));
}

// Returns a function that writes code for the instruction, as long as it changes whole vectors. That code jumps to the label, with nothing
// changed, for what it can't do. Null if only the unit can execute the instruction.
std::function<void(CGLabel &)> Compiler::findWholeVector(OvalinEncoding encoding, std::uint32_t word)
{
    using enum OvalinEncoding;
    // These are the usual places of the registers. Some instructions below have their operands
    // elsewhere, and the functions must pick the right one.
    const Reg rd = vectorOf(bits(word, 15, 13)), rn = vectorOf(bits(word, 19, 17)), rm = vectorOf(bits(word, 3, 1)), general = generalOf(bits(word, 3, 0));
    const bool isUnsigned = bits(word, 28, 28);
    // Two bits give the size as a power of two: 0 for bytes, 1 for halfwords, 2 for words. 3 is no
    // size for these instructions, so they are refused.
    constexpr std::uint32_t noSize = 3;
    const auto formOf = [](VectorElement element, std::uint32_t size) { return VectorForm{element, size, 16u >> size}; };

    if (const SameCalculation *const same = findRow(integerCalculations, encoding)) {
        // Relies on the order in VectorTwoSource, where the bitwise operations come first and end
        // with Xor. In their encodings, bits 21 to 20 tell the operations apart and aren't a size,
        // so they are treated as bytes.
        const bool ofBits = same->operation <= Xor;
        const VectorForm form = formOf(same->hasSign && !isUnsigned ? Sign : Any, ofBits ? 0 : bits(word, 21, 20));
        if (form.size == noSize)
            return nullptr;
        // The functions run after findWholeVector() has returned. They must capture by value; a
        // reference to a local variable would be dangling.
        if (same->second == Second::Vector)
            return [=, this](CGLabel &) { vectorTwoSource(same->operation, form, rd, rn, rm, {}); };
        const HostCalculation *const row = findHostCalculation(same->operation, form);
        // Saturating operations go through vectorTwoSource() like those without a host
        // calculation, at the cost of storing the repeated value in "scratch" first.
        const bool maySaturate = same->operation == SaturatingAdd || same->operation == SaturatingSubtract;
        if (!row || maySaturate)
            return [=, this](CGLabel &) { vectorTwoSource(same->operation, form, rd, rn, repeatGeneral(general, form.size), {}); };
        // The shorter way keeps the repeated value in xmm1 and needs no store. rd is passed to the
        // calculation as well, because MultiplyAdd adds to it.
        return [=, this](CGLabel &) {
            load(rcx, general);
            broadcast(xmm1, rcx, form.size);
            loadVector(xmm0, rn);
            calculateOnHost(*row, form, rd);
            storeVector(rd, xmm0, 16);
        };
    }
    if (const SameCalculation *const same = findRow(floatCalculations, encoding)) {
        const bool isGeneral = same->second == Second::General;
        // One bit gives the size, in bit 20 for two vectors and in bit 28 with a general register.
        // If it is set, the elements are halves, otherwise singles.
        const std::uint32_t size = bits(word, isGeneral ? 28 : 20, isGeneral ? 28 : 20) ? 1 : 2;
        return [=, this](CGLabel &) { vectorTwoSource(same->operation, formOf(Float, size), rd, rn, isGeneral ? repeatGeneral(general, size) : rm, {}); };
    }
    if (const SameCalculation *const same = findRow(shifts, encoding)) {
        const bool isGeneral = same->second == Second::General;
        const VectorForm form = formOf(isUnsigned ? Any : Sign, isGeneral ? bits(word, 19, 18) : bits(word, 21, 20));
        if (form.size == noSize)
            return nullptr;
        // The value to shift is in rm and the amounts are in rn, the reverse of the other
        // calculations. With a general register, rd is both the value and the result.
        return [=, this](CGLabel &) { vectorTwoSource(same->operation, form, rd, isGeneral ? rd : rm, isGeneral ? repeatGeneral(general, form.size) : rn, {}); };
    }
    if (const BlockAccess *const access = findRow(blockAccesses, encoding)) {
        const unsigned elementBytes = access->elementBytes ? access->elementBytes : 1u << bits(word, 8, 7);
        const bool isNarrow = elementBytes != access->memoryBytes;
        // The distance counts elements in memory, and bit 23 gives its sign: 5 with words and a
        // clear bit 23 is -20 bytes.
        const std::int32_t distance = static_cast<std::int32_t>(bits(word, 6, 0) * access->memoryBytes) * (bits(word, 23, 23) ? 1 : -1);
        // Instructions that widen or narrow have just three bits for the base, as bit 19 isn't
        // part of it there.
        const Address address{.base = generalOf(isNarrow ? bits(word, 18, 16) : bits(word, 19, 16)), .offset = distance,
                              .before = bits(word, 24, 24) != 0, .writeback = bits(word, 21, 21) != 0};
        if (!accessCode.accessesInPlace())
            return nullptr;
        return [=, this](CGLabel &fails) { accessVectorBlock(access->isStore, access->memoryBytes, elementBytes, !isUnsigned, rd, address, fails); };
    }

    if (const OneSource *const same = findRow(oneSources, encoding)) {
        // VMVN has no size that matters: inverting bits is the same for all of them.
        const std::uint32_t size = same->operation == VectorOneSource::Not ? 0 : bits(word, 19, 18);
        if (size == noSize || (same->isFloat && size == 0))
            return nullptr;
        return [=, this](CGLabel &) { vectorOneSource(same->operation, formOf(same->isFloat ? Float : Sign, size), rd, rm, false); };
    }

    if (const Narrowing *const way = findRow(narrowings, encoding)) {
        // With a shift, bit 20 is both the size and the highest bit of the number that holds the
        // amount.
        const std::uint32_t size = way->shifts ? bits(word, 20, 20) : bits(word, 19, 18);
        if (size > 1)
            return nullptr;
        // Negative amounts shift to the right. For halfwords to bytes the number is 8 to 15, so 13
        // gives 13 - 16 = -3, a right shift by 3.
        const int amount = way->shifts ? static_cast<int>(bits(word, 20, 16)) - (16 << size) : 0;
        return [=, this](CGLabel &tellsOfSaturation) {
            // The part of each source element that the result can fill: 0x00FF in each halfword,
            // or 0xFFFF in each word.
            const std::uint64_t lower = inEachElement((1u << (8u << size)) - 1, size + 1);
            // Bit 28 doesn't describe the source for the instructions that make unsigned results
            // of signed numbers, so toUnsigned comes first.
            const bool isSigned = way->toUnsigned || !isUnsigned;
            loadVector(xmm0, rm);
            if (way->rounds)
                shiftElementsRounding(xmm0, xmm1, size + 1, isSigned, amount);
            else
                shiftElements(xmm0, size + 1, isSigned, amount);
            if (way->saturates) {
                constexpr unsigned saturationFlag = 27;
                CGLabel saturated, complete;
                narrowSaturating(formOf(Any, size), isSigned, way->toUnsigned || isUnsigned);
                // The narrowed elements are side by side in the lower half of xmm0; this moves
                // each back to the lower part of its wider element.
                code.vector(size == 0 ? pmovzxbw : pmovzxwd, xmm0, xmm0);
                // xmm2 tells which elements kept their value. Unless all of its bytes are set, at
                // least one has saturated.
                code.pmovmskb(eax, xmm2);
                code.cmp(eax, 0xFFFF);
                code.jump(HostCondition::NotEqual, saturated);
                code.bind(complete);
                cold.bind(saturated);
                // The flag is sticky. If it is already set, there is nothing to record and the
                // result is used; if not, the unit repeats the instruction and sets it. That is
                // possible because rd hasn't been written yet.
                cold.bt(variable(&state.fpscrStatus), saturationFlag);
                cold.jump(HostCondition::NoCarry, tellsOfSaturation);
                cold.jump(complete);
            }
            // Bit 12 selects the upper halves of the destination. The results move there or stay
            // below, and the other halves are taken from rd.
            if (bits(word, 12, 12))
                shiftElements(xmm0, size + 1, false, 8 << size);
            else
                keepBits(xmm0, lower);
            loadVector(xmm1, rd);
            keepBits(xmm1, bits(word, 12, 12) ? lower : ~lower);
            code.vector(por, xmm0, xmm1);
            storeVector(rd, xmm0, 16);
        };
    }

    // The highest bit set in the number gives the size, and the rest the amount. 19 means
    // halfwords: to the left by 19 - 16 = 3, or to the right by 13, as 19 - 32 = -13.
    const std::uint32_t number = bits(word, 21, 16), shiftedSize = number >= 32 ? 2 : number >= 16 ? 1 : 0;
    const int left = static_cast<int>(number) - (8 << shiftedSize), right = static_cast<int>(number) - (16 << shiftedSize);
    // The outer function runs at once and may use references. The one that it returns runs later,
    // and so has copies.
    const auto shift = [&](VectorTwoSource operation, int amount, bool hasSign) {
        return [=, this](CGLabel &) {
            vectorTwoSourceImmediate(operation, formOf(hasSign && !isUnsigned ? Sign : Any, shiftedSize), rd, rm, static_cast<std::uint8_t>(amount));
        };
    };
    const auto combineConstant = [&](VectorTwoSource operation, bool inverted) {
        // The eight bits of the constant are spread over three fields. decodeModifiedImmediate()
        // expands them with bit 5 and bits 11 to 8.
        const std::uint32_t byte = bits(word, 28, 28) << 7 | bits(word, 18, 16) << 4 | bits(word, 3, 0);
        const std::uint64_t constant = decodeModifiedImmediate(bits(word, 5, 5), bits(word, 11, 8), byte, false);
        return [=, this](CGLabel &) { combineWithConstant(operation, formOf(Any, 0), rd, inverted ? ~constant : constant); };
    };
    // For comparisons: whether the second operand is a general register
    const bool isGeneral = bits(word, 6, 6);
    // Makes an index into "conditions". Its middle bit is in another place if the second operand
    // is a general register, since that needs four bits for its number.
    const std::uint32_t condition = bits(word, 12, 12) << 2 | (isGeneral ? bits(word, 5, 5) : bits(word, 0, 0)) << 1 | bits(word, 7, 7);
    const auto beginBlock = [=, this] {
        VectorUnit &unit = *static_cast<CoreStateM &>(state).vectors;
        const std::uint32_t mask = blockMask(word);
        // The same mask goes to both halves of the vector, which is what changeChosenBytes()
        // compares with. It is merged with "or", so a comparison has to store its result before.
        code.or_(variable(&unit.predicates), mask << 20 | mask << 16);
        code.mov(variable(&unit.elementsNeeded), -1); // more than LR can have: code for whole vectors isn't used
    };
    switch (encoding) {
    case VSHL_T1: return shift(Shift, left, false);
    case VSHR_T1: return shift(Shift, right, true);
    case VRSHR_T1: return shift(RoundingShift, right, true);
    case VQSHL_T2: return shift(SaturatingShift, left, true);
    case VSLI_T1: return shift(InsertShifted, left, false);
    case VSRI_T1: return shift(InsertShifted, right, false);
    case VMOV_i_T1: return combineConstant(Move, false);
    case VMVN_i_T1: return combineConstant(Move, true);
    case VORR_i_T1: return combineConstant(Or, false);
    case VBIC_i_T1: return combineConstant(AndNot, false);
    case VDUP_T1:
        return [=, this](CGLabel &) {
            load(rcx, generalOf(bits(word, 15, 12)));
            // Bit 22 stands for bytes, and bit 5 for halfwords if bit 22 is clear; otherwise the
            // elements are words.
            broadcast(xmm0, rcx, bits(word, 22, 22) ? 0 : bits(word, 5, 5) ? 1 : 2);
            // VDUP has its destination in bits 19 to 17, where others have their first source.
            storeVector(rn, xmm0, 16);
        };
    case VCMP_i_T1: case VCMP_i_T2: case VCMP_i_T3: case VCMP_i_T4: case VCMP_i_T5: case VCMP_i_T6:
    case VPT_T1: case VPT_T2: case VPT_T3: case VPT_T4: case VPT_T5: case VPT_T6:
        if (bits(word, 21, 20) == noSize)
            return nullptr;
        return [=, this](CGLabel &) {
            chooseByComparison(condition, bits(word, 21, 20), rn, isGeneral ? general : rm);
            if (beginsBlock(encoding))
                beginBlock();
        };
    case VCMP_f_T1: case VCMP_f_T2: case VPT_f_T1: case VPT_f_T2:
        // Bit 28 selects half precision, which is compared with integer instructions.
        if (bits(word, 28, 28))
            return [=, this](CGLabel &fails) {
                chooseByHalves(condition, rn, isGeneral ? general : rm, fails);
                if (beginsBlock(encoding))
                    beginBlock();
            };
        return [=, this](CGLabel &fails) {
            const auto &[operation, isOpposite, hasSign] = conditions[condition];
            // The second operand must be loaded first: repeatGeneral() overwrites xmm0.
            loadVector(xmm1, isGeneral ? repeatGeneral(general, 2) : rm);
            loadVector(xmm0, rn);
            checkNoDenormals({xmm0, xmm1}, 16, fails);
            // "Less" is made by inverting "greater or equal". With a NaN both are false, and
            // inverting would give the wrong answer, so unordered numbers have to leave the fast
            // path.
            checkOrdered(xmm0, xmm1, 4, 16, fails);
            // The host's comparisons used here are "less" and "less or equal", so the operands are
            // exchanged: rn > second is tested as second < rn, and the result is in xmm1.
            code.cmpp(operation == Equal ? CodeGen::ComparesEqual : operation == Greater ? CodeGen::ComparesLess : CodeGen::ComparesLessOrEqual, xmm1, xmm0, 4);
            choose(code, *static_cast<CoreStateM &>(state).vectors, xmm1, isOpposite);
            if (beginsBlock(encoding))
                beginBlock();
        };
    case VPST_T1: return [=](CGLabel &) { beginBlock(); };
    case VPSEL_T1:
        return [=, this](CGLabel &) {
            // This comes first because it changes xmm1. Chosen bytes come from rn and the others
            // from rm, blended as in changeChosenBytes().
            loadChosenBytes(xmm0);
            loadVector(xmm1, rn);
            loadVector(xmm2, rm);
            code.vector(pxor, xmm1, xmm2);
            code.vector(pand, xmm0, xmm1);
            code.vector(pxor, xmm0, xmm2);
            storeVector(rd, xmm0, 16);
        };
    case VMOVL_T1: case VSHLL_T1: {
        const std::uint32_t size = bits(word, 20, 20) ? 1 : 0;
        // Bits 20 to 16 hold the size and the amount together: 11 is a byte shifted by 3. VMOVL is
        // the case with the amount 0.
        const int amount = static_cast<int>(bits(word, 20, 16)) - (8 << size);
        return [=, this](CGLabel &) {
            loadVector(xmm0, rm);
            widenHalves(xmm0, size, !isUnsigned, bits(word, 12, 12));
            shiftElements(xmm0, size + 1, false, amount);
            storeVector(rd, xmm0, 16);
        };
    }
    case VMULL_T1:
        // Beats write the destination in turn: later ones would read what earlier ones have written.
        if (bits(word, 21, 20) == noSize || (bits(word, 21, 20) == 2 && (rd == rn || rd == rm)))
            return nullptr;
        return [=, this](CGLabel &) { multiplyHalves(bits(word, 21, 20), !isUnsigned, bits(word, 12, 12), rd, rn, rm); };
    case VQDMULH_T1: case VQDMULH_T2: case VQDMULH_T3: case VQDMULH_T4: {
        const std::uint32_t size = bits(word, 21, 20);
        if (size == noSize)
            return nullptr;
        const bool isGeneral = encoding == VQDMULH_T3 || encoding == VQDMULH_T4;
        // multiplyDoubling() has host instructions for halfwords and words, but not for bytes.
        if (size == 0) {
            const VectorTwoSource operation = encoding == VQDMULH_T2 || encoding == VQDMULH_T4 ? RoundingDoublingMultiplyHigh : DoublingMultiplyHigh;
            return [=, this](CGLabel &) { vectorTwoSource(operation, formOf(Sign, size), rd, rn, isGeneral ? repeatGeneral(general, size) : rm, {}); };
        }
        return [=, this](CGLabel &saturates) { multiplyDoubling(size, encoding == VQDMULH_T2 || encoding == VQDMULH_T4, rd, rn, isGeneral ? general : rm, saturates); };
    }
    case VMAXV_T1: case VMINV_T1:
        if (bits(word, 19, 18) == noSize)
            return nullptr;
        return [=, this](CGLabel &) { chooseElement(encoding == VMAXV_T1 ? Maximum : Minimum, formOf(isUnsigned ? Any : Sign, bits(word, 19, 18)), rm, generalOf(bits(word, 15, 12))); };
    case VREV16_T1: case VREV32_T1: case VREV64_T1:
        // Elements must be smaller than the group in which they are reversed: VREV32 accepts bytes
        // and halfwords. VREV64 onto its own source is left to the unit.
        if ((encoding == VREV64_T1 && rd == rm) || bits(word, 19, 18) >= (encoding == VREV16_T1 ? 1u : encoding == VREV32_T1 ? 2u : 3u))
            return nullptr;
        return [=, this](CGLabel &) { vectorReverseElements(formOf(Any, bits(word, 19, 18)), rd, rm, encoding == VREV16_T1 ? 2 : encoding == VREV32_T1 ? 4 : 8); };
    case VCVT_fi_T1: case VCVT_xs_T1: case VCVTR_ftoi_T1: case VRINT_T1: {
        constexpr Rounding roundings[] = {Rounding::TiesAway, Rounding::TiesToEven, Rounding::TowardsPlus, Rounding::TowardsMinus};
        using enum VectorOneSource;
        // The index is bits 9 to 7 of VRINT: 5 rounds down, 7 up. Entries 4 and 6 aren't
        // roundings.
        constexpr VectorOneSource integral[] = {RoundToNearestEven, RoundExact, RoundToNearestAway, RoundTowardsZero, Not, RoundDown, Not, RoundUp};
        const bool hasFraction = encoding == VCVT_xs_T1;
        const VectorForm form = formOf(Float, hasFraction ? 1 + bits(word, 9, 9) : bits(word, 19, 18));
        // The field holds 64 minus the number of fraction bits: 60 stands for 4.
        const std::uint32_t fractionBits = hasFraction ? 64 - bits(word, 21, 16) : 0;
        if (form.size == 0 || form.size == noSize)
            return nullptr;
        if (encoding == VRINT_T1)
            return [=, this](CGLabel &) { vectorOneSource(integral[bits(word, 9, 7)], form, rd, rm, false); };
        if (encoding == VCVTR_ftoi_T1)
            return [=, this](CGLabel &) { vectorFpToFixed(form, rd, rm, bits(word, 7, 7), static_cast<std::uint32_t>(roundings[bits(word, 9, 8)]), 0, false); };
        const bool isForUnsigned = hasFraction ? isUnsigned : bits(word, 7, 7) != 0;
        // Bit 8 gives the direction: set from floating point to integers, with rounding towards
        // zero, and clear the other way.
        if (bits(word, 8, 8))
            return [=, this](CGLabel &) { vectorFpToFixed(form, rd, rm, isForUnsigned, towardsZero, fractionBits, false); };
        return [=, this](CGLabel &) { vectorFixedToFp(form, rd, rm, isForUnsigned, fractionBits, false); };
    }
    case VADDV_T1:
    case VMLADAV_T1:
    case VMLADAV_T2: {
        const std::uint32_t size = encoding == VADDV_T1 ? bits(word, 19, 18) : encoding == VMLADAV_T2 ? 0 : 1 + bits(word, 16, 16);
        if (encoding != VADDV_T1 && bits(word, 12, 12)) // exchanges neighbouring elements
            return nullptr;
        return [=, this](CGLabel &) {
            // The sum is in a register with an even number, so the field has three bits. Bit 5
            // tells whether the old value is added.
            addElements(size, isUnsigned, encoding == VADDV_T1 ? std::nullopt : std::optional(rn), rm, generalOf(bits(word, 15, 13) * 2), bits(word, 5, 5));
        };
    }
    case VMLALDAV_T1: {
        const std::uint32_t size = 1 + bits(word, 16, 16);
        // Unsigned halfwords are refused, because addLongProducts() multiplies halfwords as signed
        // ones.
        if (bits(word, 12, 12) || (size == 1 && isUnsigned))
            return nullptr;
        return [=, this](CGLabel &) {
            // The lower half of the sum is in an even register and the upper half in an odd one: a
            // field of 2 means r4 for the lower, or r5 for the upper.
            addLongProducts(size, isUnsigned, rn, rm, generalOf(bits(word, 15, 13) * 2), generalOf(bits(word, 22, 20) * 2 + 1), bits(word, 5, 5));
        };
    }
    default: return nullptr;
    }
}

// A vector that has the value of a register in all elements
Reg Compiler::repeatGeneral(Reg reg, std::uint32_t size)
{
    load(rcx, reg);
    broadcast(xmm0, rcx, size);
    storeVector(scratch, xmm0, 16);
    return scratch;
}

// Loads or stores all 16 bytes of a vector, whose elements may be narrower in memory.
void Compiler::accessVectorBlock(bool isStore, unsigned memoryBytes, unsigned elementBytes, bool isSigned, Reg rd, const Address &address, CGLabel &fails)
{
    // Instructions that widen bytes to halfwords, bytes to words, and halfwords to words. They read no more than the elements: the host may
    // have no memory after these.
    static constexpr VectorInstruction widenings[2][3] = {{pmovzxbw, pmovzxbd, pmovzxwd}, {pmovsxbw, pmovsxbd, pmovsxwd}};
    // Which bytes of a vector go to memory: the lowest of halfwords or words, and the lower halves of words
    alignas(16) static constexpr std::uint8_t lowParts[2][2][16] = {{{0, 2, 4, 6, 8, 10, 12, 14}, {0, 4, 8, 12}}, {{}, {0, 1, 4, 5, 8, 9, 12, 13}}};
    AccessInPlace operands = findAddress(address, isStore, 16);
    if (memoryBytes > 1) { // the distance is always aligned
        // As the distance is a multiple of the size, testing the base is enough: for words, its
        // lowest two bits must be zero. Other addresses are left to the unit.
        code.test(operands.base.as(4), memoryBytes - 1);
        code.jump(HostCondition::NotZero, fails);
    }
    operands.count = 16 / elementBytes;
    operands.buffer = state.transferBuffer;
    // It captures local variables by reference, and so may be used just until this method returns.
    // It must write to the generator that it is given, not to "code".
    operands.move = [&](CodeGen &to, HostMemory place) {
        if (isStore) {
            to.movdqu(xmm0, element(rd, 16));
            if (memoryBytes == elementBytes)
                return to.movdqu(place.as(16), xmm0);
            to.vector(pshufb, xmm0, variable(lowParts[memoryBytes - 1][elementBytes / 4]));
            if (elementBytes == 2 * memoryBytes)
                return to.movq(place.as(8), xmm0);
            // Four bytes remain when words are stored as bytes.
            to.movq(rcx, xmm0);
            return to.mov(place.as(4), ecx);
        }
        if (memoryBytes == elementBytes)
            to.movdqu(xmm0, place.as(16));
        else
            to.vector(widenings[isSigned][memoryBytes == 2 ? 2 : elementBytes / 4], xmm0, place.as(16 * memoryBytes / elementBytes));
        to.movdqu(element(rd, 16), xmm0);
    };
    accessCode.emitInPlace(!isStore, memoryBytes, operands, code, fails, qx::AccessFlags::multiple);
    // The base is written after the access. If the access jumps to "fails", the unit must find the
    // old base.
    moveBase(operands, address);
}

// Clears the bits that aren't in "kept", which stands for each half of the vector. Changes rax and xmm2.
void Compiler::keepBits(HostVector v, std::uint64_t kept)
{
    loadConstant(xmm2, kept);
    code.vector(pand, v, xmm2);
}

// Widens the lower or the upper one of each two elements to twice its size.
void Compiler::widenHalves(HostVector v, std::uint32_t size, bool isSigned, bool isUpper)
{
    const int width = 8 << size;
    // The lower element moves to the top first, so that the shift back brings in its own sign. The
    // byte 0x80 in 0x1280 becomes 0x8000 and then 0xFF80, or 0x0080 if unsigned. An upper element
    // is already at the top.
    if (!isUpper)
        shiftElements(v, size + 1, false, width);
    shiftElements(v, size + 1, isSigned, -width);
}

void Compiler::multiplyHalves(std::uint32_t size, bool isSigned, bool areUpper, Reg rd, Reg rn, Reg rm)
{
    loadVector(xmm0, rn);
    loadVector(xmm1, rm);
    for (const HostVector v : {xmm0, xmm1}) {
        // Words need no widening, since pmuldq and pmuludq read the lower word of each 64 bits and
        // ignore the rest. The upper ones just have to be moved down.
        if (size < 2)
            widenHalves(v, size, isSigned, areUpper);
        else if (areUpper)
            code.shift(VectorShift::psrlq, v, 32);
    }
    code.vector(size == 0 ? pmullw : size == 1 ? pmulld : isSigned ? pmuldq : pmuludq, xmm0, xmm1);
    storeVector(rd, xmm0, 16);
}

// Stores the upper halves of the doubled products. Only the square of the most negative number is too large: for that, the code jumps to
// "saturates".
void Compiler::multiplyDoubling(std::uint32_t size, bool rounds, Reg rd, Reg rn, Reg second, CGLabel &saturates)
{
    // The product of two elements has twice this width. "lower" covers the lower half of each such
    // product.
    const unsigned width = 8u << size;
    const std::uint64_t lower = inEachElement((std::uint64_t{1} << width) - 1, size + 1);
    const VectorInstruction add = size == 1 ? paddd : paddq;
    const auto loadSecond = [&](HostVector to) {
        if (guest::isVector(second.id))
            return loadVector(to, second);
        load(rcx, second);
        broadcast(to, rcx, size);
    };
    const auto multiply = [&](HostVector to, HostVector with, bool areUpper) {
        if (size == 1) {
            // pmaddwd adds the products of two neighbours. Clearing one of the two factors leaves
            // a single product in each word.
            keepBits(with, areUpper ? ~lower : lower);
            code.vector(pmaddwd, to, with);
        } else {
            for (const HostVector v : {to, with})
                if (areUpper)
                    code.shift(VectorShift::psrlq, v, 32);
            code.vector(pmuldq, to, with);
        }
        if (rounds) {
            // The product isn't doubled yet, so half of the usual rounding constant is added:
            // 0x4000 for halfwords, which becomes 0x8000 by doubling.
            loadConstant(xmm2, inEachElement(std::uint64_t{1} << (width - 2), size + 1));
            code.vector(add, to, xmm2);
        }
    };
    loadVector(xmm0, rn);
    loadSecond(xmm1);
    multiply(xmm0, xmm1, false);
    // The doubling is part of the shifts. For lower halfwords, a right shift by 15 instead of 16
    // puts the upper half of the doubled product in the lower half. For the upper ones below, a
    // left shift by 1 leaves it where it belongs.
    shiftElements(xmm0, size + 1, false, 1 - static_cast<int>(width));
    keepBits(xmm0, lower);
    loadVector(xmm1, rn);
    // The second operand is loaded again, as the first multiplication may have changed its copy in
    // xmm1.
    loadSecond(xmm3);
    multiply(xmm1, xmm3, true);
    shiftElements(xmm1, size + 1, false, 1);
    keepBits(xmm1, ~lower);
    code.vector(por, xmm0, xmm1);
    // 0x8000 * 0x8000 is 0x40000000, which doubled gives 0x8000 as upper half. No other factors
    // do: 0x8000 * 0x7FFF gives 0x8001. So a search for the most negative number in the result
    // finds exactly the saturated elements, before rd is written.
    loadConstant(xmm1, inEachElement(std::uint64_t{1} << (width - 1), size));
    code.vector(size == 1 ? pcmpeqw : pcmpeqd, xmm1, xmm0);
    code.pmovmskb(eax, xmm1);
    code.test(eax, eax);
    code.jump(HostCondition::NotZero, saturates);
    storeVector(rd, xmm0, 16);
}

void Compiler::chooseByComparison(std::uint32_t condition, std::uint32_t size, Reg rn, Reg second)
{
    const auto &[operation, isOpposite, hasSign] = conditions[condition];
    const VectorForm form{hasSign ? Sign : Any, size, 16u >> size};
    if (guest::isVector(second.id)) {
        loadVector(xmm1, second);
    } else {
        load(rcx, second);
        broadcast(xmm1, rcx, size);
    }
    loadVector(xmm0, rn);
    // The row isn't checked for null: an operation in "conditions" must have a host calculation
    // for all three sizes.
    calculateOnHost(*findHostCalculation(operation, form), form, {});
    choose(code, *static_cast<CoreStateM &>(state).vectors, xmm0, isOpposite);
}

// chooseByComparison() for numbers of half precision. Their patterns have the numbers' order, except for the sign.
void Compiler::chooseByHalves(std::uint32_t condition, Reg rn, Reg second, CGLabel &fails)
{
    constexpr unsigned flushesHalves = 19, size = 1; // flushesHalves: FPSCR.FZ16
    const auto &[operation, isOpposite, hasSign] = conditions[condition];
    const VectorForm form{Sign, size, 8};
    // If small numbers are to be flushed to zero, comparing patterns would be wrong, and the unit
    // takes over.
    code.bt(variable(&state.fpscrControl), flushesHalves);
    code.jump(HostCondition::Carry, fails);
    if (guest::isVector(second.id)) {
        loadVector(xmm1, second);
    } else {
        load(rcx, second);
        broadcast(xmm1, rcx, size);
    }
    loadVector(xmm0, rn);
    for (const HostVector v : {xmm0, xmm1}) {
        code.movdqa(xmm3, v);
        // xmm3 becomes 0xFFFF for negative numbers and 0 for others. Then the sign is removed from
        // v, which leaves the magnitude.
        code.shift(VectorShift::psraw, xmm3, 15);
        loadConstant(xmm2, inEachElement(0x7FFF, size));
        code.vector(pand, v, xmm2);
        loadConstant(xmm2, inEachElement(0x7C00, size));
        code.movdqa(xmm4, v);
        // 0x7C00 is infinity, and any greater magnitude is a NaN, which has no place in an order
        // of integers.
        code.vector(pcmpgtw, xmm4, xmm2); // a NaN
        code.pmovmskb(eax, xmm4);
        code.test(eax, eax);
        code.jump(HostCondition::NotZero, fails);
        // Inverting and subtracting -1 negates the magnitude where the sign was set. -1.0 is
        // 0xBC00 and becomes -0x3C00; both zeros become 0 and so are equal. The comparison is
        // therefore signed, whatever hasSign says.
        code.vector(pxor, v, xmm3);
        code.vector(psubw, v, xmm3);
    }
    calculateOnHost(*findHostCalculation(operation, form), form, {});
    choose(code, *static_cast<CoreStateM &>(state).vectors, xmm0, isOpposite);
}

// The greatest or the least of all elements and a general register, which gets it
void Compiler::chooseElement(VectorTwoSource operation, const VectorForm &form, Reg rm, Reg chosen)
{
    const HostCalculation &row = *findHostCalculation(operation, form);
    loadVector(xmm0, rm);
    // Each step compares the vector with itself moved down by half the remaining width: 8, 4, 2
    // and 1 bytes for bytes, 8 and 4 for words. At the end the lowest element is the result, and
    // the ones above it don't matter.
    for (unsigned half = 8; half >= 1u << form.size; half /= 2) {
        code.movdqa(xmm1, xmm0);
        code.shift(VectorShift::psrldq, xmm1, half);
        calculateOnHost(row, form, {});
    }
    load(rcx, chosen);
    code.movq(xmm1, rcx);
    calculateOnHost(row, form, {});
    code.movq(rcx, xmm0);
    // A narrow result is extended to the full register, with its sign if the comparison is signed.
    // A word already fills ecx.
    if (form.size < 2 && form.element == Sign)
        code.movsx(ecx, rcx.as(1u << form.size));
    else if (form.size < 2)
        code.movzx(ecx, rcx.as(1u << form.size));
    store(chosen, ecx);
}

// Adds products of elements, or the elements of one vector, to a general register.
void Compiler::addElements(std::uint32_t size, bool isUnsigned, std::optional<Reg> rn, Reg rm, Reg sum, bool accumulates)
{
    const VectorInstruction widening = isUnsigned ? pmovzxbw : pmovsxbw;
    if (!rn && size < 2)
        loadConstant(xmm3, inEachElement(1, 1));
    if (size == 0) {
        const auto addHalf = [&](HostVector to, std::uint32_t half) {
            // Bytes are widened first, half a vector at a time. Even 255 * 255 * 2 = 130050 fits
            // easily in a word.
            code.vector(widening, to, vectorElement(rm, 3, half));
            if (rn)
                code.vector(widening, xmm3, vectorElement(*rn, 3, half));
            code.vector(pmaddwd, to, xmm3);
        };
        addHalf(xmm0, 0);
        addHalf(xmm1, 1);
        code.vector(paddd, xmm0, xmm1);
    } else {
        loadVector(xmm0, rm);
        if (size == 1 && isUnsigned)
            addUnsignedHalfwords(rn);
        else if (rn)
            combine(size == 1 ? pmaddwd : pmulld, xmm0, *rn);
        else if (size == 1)
            code.vector(pmaddwd, xmm0, xmm3);
    }
    // Adds the upper two words to the lower two, then the second to the first.
    for (const unsigned half : {8, 4}) {
        code.movdqa(xmm1, xmm0);
        code.shift(VectorShift::psrldq, xmm1, half);
        code.vector(paddd, xmm0, xmm1);
    }
    code.movq(rcx, xmm0);
    if (accumulates) {
        load(eax, sum);
        code.add(ecx, eax);
    }
    store(sum, ecx);
}

// Adds each two halfwords in xmm0, or their products, to a word. The host only multiplies signed halfwords: for each factor that it takes
// for a negative number, 65536 times the other factor is missing, and is added.
void Compiler::addUnsignedHalfwords(std::optional<Reg> factors)
{
    constexpr unsigned half = 16;
    if (!factors) {
        code.movdqa(xmm1, xmm0);
        code.shift(VectorShift::pslld, xmm1, half);
        // Shifting up and down again clears the upper halfword, so that the two halves can be
        // added as unsigned words.
        code.shift(VectorShift::psrld, xmm1, half);
        code.shift(VectorShift::psrld, xmm0, half);
        code.vector(paddd, xmm0, xmm1);
        return;
    }
    loadVector(xmm1, *factors);
    code.movdqa(xmm2, xmm0);
    code.shift(VectorShift::psraw, xmm2, half - 1);
    // xmm2 keeps the other factor wherever this one looks negative; xmm3 does the same for the
    // factors exchanged. Both must be ready before pmaddwd replaces xmm0.
    code.vector(pand, xmm2, xmm1);
    code.movdqa(xmm3, xmm1);
    code.shift(VectorShift::psraw, xmm3, half - 1);
    code.vector(pand, xmm3, xmm0);
    // A carry may be lost, since the sums are multiplied by 65536 and just 32 bits are kept. For
    // 0xFFFF * 2 the host gives -2; adding 2 * 65536 makes it 131070.
    code.vector(paddw, xmm2, xmm3);
    code.vector(pmaddwd, xmm0, xmm1);
    code.movdqa(xmm3, xmm2);
    // The correction of the lower product has to move up by 16 bits. That of the upper product is
    // already there, and just needs its lower bits cleared.
    code.shift(VectorShift::pslld, xmm3, half);
    code.vector(paddd, xmm0, xmm3);
    code.shift(VectorShift::psrld, xmm2, half);
    code.shift(VectorShift::pslld, xmm2, half);
    code.vector(paddd, xmm0, xmm2);
}

// Adds the products of signed halfwords, or of words, to a sum of 64 bits in two registers.
void Compiler::addLongProducts(std::uint32_t size, bool isUnsigned, Reg rn, Reg rm, Reg low, Reg high, bool accumulates)
{
    constexpr int pairs = 4;
    loadVector(xmm0, rm);
    if (size == 1) {
        // The sum of two products can be 2^31, which is too large by one, but never -2^31: so one is subtracted here, and added at the end.
        combine(pmaddwd, xmm0, rn);
        // The greatest sum, 2^31, becomes 0x7FFFFFFF and is then extended correctly to 64 bits. It
        // occurs if all four factors are 0x8000.
        loadConstant(xmm1, ~std::uint64_t{0});
        code.vector(paddd, xmm0, xmm1);
        code.vector(pmovsxdq, xmm1, xmm0);
        code.shift(VectorShift::psrldq, xmm0, 8);
        code.vector(pmovsxdq, xmm0, xmm0);
    } else {
        const VectorInstruction multiply = isUnsigned ? pmuludq : pmuldq;
        loadVector(xmm1, rn);
        // The host multiplies the words with even numbers; copies moved down by 32 bits provide
        // the odd ones.
        code.movdqa(xmm2, xmm0);
        code.movdqa(xmm3, xmm1);
        code.vector(multiply, xmm0, xmm1);
        code.shift(VectorShift::psrlq, xmm2, 32);
        code.shift(VectorShift::psrlq, xmm3, 32);
        code.vector(multiply, xmm2, xmm3);
        code.movdqa(xmm1, xmm2);
    }
    code.vector(paddq, xmm0, xmm1);
    code.movdqa(xmm1, xmm0);
    code.shift(VectorShift::psrldq, xmm1, 8);
    code.vector(paddq, xmm0, xmm1);
    code.movq(rcx, xmm0);
    // Returns the 1 that was subtracted from each of the four sums of pairs.
    if (size == 1)
        code.add(rcx, pairs);
    if (accumulates) {
        // Loading eax clears the upper half of rax, so the two registers can be added one after
        // the other to the sum of 64 bits.
        load(eax, high);
        code.shl(rax, 32);
        code.add(rcx, rax);
        load(eax, low);
        code.add(rcx, rax);
    }
    store(low, ecx);
    code.shr(rcx, 32);
    store(high, ecx);
}
