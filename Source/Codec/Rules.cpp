#include "Codec/EncodingTable.h"

#include <bit>

// Rules that find out whether a decoded instruction is UNPREDICTABLE, deprecated or otherwise remarkable. Rows of the encoding tables name
// them. Operands are the values of the fields that the row gives.

namespace Icodec {

namespace {

constexpr Result usesPc = 0x20003, usesSp = 0x2000f, insideItBlock = 0x20010, writesBase = 0x20008;
constexpr Result oddRegister = 0x20009, writesPcBase = 0x20006, badList = 0x20007, badMode = 0x2000c,
                 badFlags = 0x2000b;
constexpr Result badBankedRegister = 0x2000a, badCondition = 0x2000e, badMask = 0x20013;
constexpr Result deprecatedPc = 0x10003, deprecatedSp = 0x10004, deprecatedWriteback = 0x10005;

using Operands = std::span<const std::int64_t>;

bool isSpOrPc(std::int64_t number)
{
    return number == 13 || number == 15;
}

void registers(Judgement &judgement, Operands numbers)
{
    for (std::int64_t number : numbers) {
        if (number == 15)
            judgement.unpredictable(usesPc);
        if (number == 13 && !judgement.isA32() && !judgement.context.has(spTransferAllowed))
            judgement.unpredictable(usesSp);
        else if (number == 13 || (number == 15 && judgement.isA32()))
            judgement.deprecated(number == 13 ? deprecatedSp : deprecatedPc);
    }
}

void notPc(Judgement &judgement, Operands numbers)
{
    for (std::int64_t number : numbers)
        if (number == 15)
            judgement.unpredictable(usesPc);
}

// Unconditional instructions: the condition must be AL in A32, and in T32 they can't be in an IT block.
void always(Judgement &judgement, Operands)
{
    if (judgement.isA32() ? judgement.record.condition() != 14 : judgement.context.isInItBlock())
        judgement.unpredictable(judgement.isA32() ? badCondition : insideItBlock);
}

void endsItBlock(Judgement &judgement, Operands)
{
    if (judgement.context.isBeforeEndOfItBlock())
        judgement.unpredictable(insideItBlock);
}

void never(Judgement &judgement, Operands)
{
    judgement.unpredictable();
}
void exchanges(Judgement &judgement, Operands)
{
    judgement.mark(ChangesIsa);
}
void literal(Judgement &judgement, Operands)
{
    if (!judgement.isA32())
        judgement.mark(IsLiteral);
}
void keepsIt(Judgement &judgement, Operands)
{
    judgement.mark(KeepsItState);
}

void returns(Judgement &judgement, Operands)
{
    judgement.record.flagsAccess = 0xf0;
    judgement.mark(ChangesMode | (judgement.context.hasT32State() ? ChangesIsa : 0));
}

void writesFlags(Judgement &judgement, Operands)
{
    judgement.record.flagsAccess = 0xf0;
}

// Multiplication

void multiplyFlags(Judgement &judgement, Operands)
{
    if (judgement.record.setsFlags())
        judgement.record.flagsAccess = judgement.context.has(hasCVSafeMultiply) ? 0xc0 : 0xe0;
}

void multiply64Flags(Judgement &judgement, Operands)
{
    if (judgement.record.setsFlags())
        judgement.record.flagsAccess = judgement.context.has(hasCVSafeMultiply) ? 0xc0 : 0xf0;
}

void overlap(Judgement &judgement, Operands numbers)
{
    if (numbers[0] == numbers[1] && !judgement.context.has(hasMulRegistersUnrestricted))
        judgement.unpredictable();
}

// The two registers that a load writes must be different. The first operand is 0 for stores.
void distinct(Judgement &judgement, Operands operands)
{
    if (operands[0] && operands[1] == operands[2])
        judgement.unpredictable();
}

// Data processing

enum class Calculation { Logical, Arithmetic, WithCarry };

struct DataProcessing {
    Calculation calculation;
    bool isCompare, isMove, isAdd, isSubtract, isPlainTest;
};

DataProcessing classify(const GenericInstruction &record)
{
    DataProcessing result{};
    result.isCompare = record.category == CompareImm || record.category == CompareReg;
    result.isMove = record.category == MoveImm || record.category == MoveReg || record.category == ShiftImm
                    || record.category == ShiftReg;
    const unsigned operation = record.operation;
    if (result.isCompare) {
        result.calculation = operation < 2 ? Calculation::Logical : Calculation::Arithmetic;
        result.isPlainTest = operation < 2;
    } else if (!result.isMove) {
        result.calculation = operation == 5 || operation == 6 || operation == 7 ? Calculation::WithCarry
                             : operation >= 2 && operation <= 4                 ? Calculation::Arithmetic
                                                                                : Calculation::Logical;
        result.isAdd = operation == 4;
        result.isSubtract = operation == 2;
    }
    return result;
}

void dataFlags(Judgement &judgement, const DataProcessing &what, bool isShifted, bool byRegister)
{
    const bool usesCarry = what.calculation == Calculation::WithCarry || (judgement.record.operands & 31) == 8
                           || (byRegister && what.calculation == Calculation::Logical && judgement.isA32());
    unsigned written = what.calculation != Calculation::Logical ? 0xf0 : isShifted || byRegister ? 0xe0 : 0xc0;
    if (judgement.isA32() && !what.isCompare && !byRegister && judgement.record.rd() == 15)
        written = 0xf0;
    judgement.record.flagsAccess = (judgement.record.setsFlags() ? written : 0) | (usesCarry ? 2 : 0);
}

// Deprecated uses of SP and PC in A32. Those that compilers need for the stack and for jumps aren't deprecated.
bool isDeprecatedA32(const Judgement &judgement, const DataProcessing &what, bool isImmediate, bool isReturn)
{
    const unsigned d = judgement.record.rd(), n = judgement.record.rn(), m = judgement.record.rm();
    const bool isPlain = !(judgement.record.operands & 31) && !judgement.record.immediate;
    const bool isSmallShift = !(judgement.record.operands & 31) && judgement.record.immediate <= 3;
    if (what.isCompare)
        return n == 15 || (n == 13 && what.isPlainTest) || (!isImmediate && isSpOrPc(m));
    if (what.isMove) {
        if (isImmediate)
            return isSpOrPc(d);
        if (!isPlain || judgement.record.operation == 0)
            return isSpOrPc(d) || isSpOrPc(m);
        if (isSpOrPc(d) && isSpOrPc(m))
            return true;
        return isReturn ? m != 14 : judgement.record.setsFlags() && (isSpOrPc(m) || d == 13);
    }
    if (!isSpOrPc(d) && !isSpOrPc(n) && (isImmediate || !isSpOrPc(m)))
        return false;
    if (isReturn)
        return !(isImmediate && what.isSubtract && n == 14);
    if (isImmediate)
        return !((what.isAdd || what.isSubtract) && ((d == 15 && !isSpOrPc(n)) || (n == 15 && d != 13) || n == 13));
    if (!what.isAdd && !what.isSubtract)
        return true;
    if (what.isAdd && d != 13 && n != 13 && m != 13 && !(n == 15 && m == 15))
        return false;
    if (what.isSubtract && d == 15 && !isSpOrPc(n) && !isSpOrPc(m))
        return false;
    if (n != 13)
        return true;
    return !((!isSpOrPc(d) && !isSpOrPc(m)) || (d == 13 && isSmallShift));
}

void dataA32(Judgement &judgement, const DataProcessing &what, bool isImmediate)
{
    const bool returnsFromException = judgement.record.setsFlags() && judgement.record.rd() == 15 && !what.isCompare;
    if (returnsFromException)
        returns(judgement, {});
    else if (judgement.record.rd() == 15 && !what.isCompare && judgement.context.has(hasInterworkingDP))
        judgement.mark(ChangesIsa);
    if (isDeprecatedA32(judgement, what, isImmediate, returnsFromException))
        judgement.deprecated();
}

void dataT32(Judgement &judgement, const DataProcessing &what, bool isImmediate)
{
    const std::int64_t d = judgement.record.rd(), n = judgement.record.rn(), m = judgement.record.rm();
    const bool isPlainMove = what.isMove && !isImmediate && judgement.record.operation == 1
                             && judgement.record.category == MoveReg && !(judgement.record.operands & 31)
                             && !judgement.record.immediate;
    if (what.isCompare) {
        notPc(judgement, {&n, 1});
        if (what.isPlainTest)
            registers(judgement, {&n, 1});
        if (!isImmediate)
            registers(judgement, {&m, 1});
        if (!isImmediate && judgement.record.operation == 2 && m == 13)
            judgement.deprecated(deprecatedSp);
    } else if (isPlainMove) {
        const std::int64_t both[] = {d, m};
        notPc(judgement, both);
        if (judgement.record.setsFlags() || (d == 13 && m == 13))
            registers(judgement, both);
        if (isSpOrPc(d) && isSpOrPc(m))
            judgement.deprecated();
    } else if (what.isAdd || what.isSubtract) {
        const std::int64_t both[] = {d, n};
        notPc(judgement, both);
        if (d == 13 && n != 13)
            registers(judgement, {&d, 1});
        const bool isSmallShift = !(judgement.record.operands & 31) && judgement.record.immediate <= 3;
        if (!isImmediate && d == 13 && n == 13 && !isSmallShift)
            judgement.unpredictable(usesSp);
        if (!isImmediate)
            registers(judgement, {&m, 1});
        if (!isImmediate && what.isAdd && n == 13 && m == 13)
            judgement.deprecated();
    } else {
        const std::int64_t all[] = {d, isImmediate ? d : m, n};
        registers(judgement, {all, what.isMove ? 2u : 3u});
    }
}

void data(Judgement &judgement, Operands)
{
    const DataProcessing what = classify(judgement.record);
    const bool isImmediate = judgement.record.category == DpImm || judgement.record.category == CompareImm
                             || judgement.record.category == MoveImm;
    const bool byRegister = !isImmediate && judgement.record.operands & 1;
    const bool isShifted = isImmediate ? judgement.record.form == 1 && judgement.record.operands & 15
                                       : judgement.record.operands & 31 || judgement.record.immediate;
    dataFlags(judgement, what, isShifted, byRegister);
    if (byRegister)
        return; // another rule of the same row checks SP and PC
    if (judgement.isA32())
        dataA32(judgement, what, isImmediate);
    else
        dataT32(judgement, what, isImmediate);
}

// In T32 immediates, a byte that is repeated can't be zero, and one that is rotated changes C. The operand is the packed immediate.
void repeated(Judgement &judgement, Operands operands)
{
    const std::int64_t packed = operands[0];
    if (packed >= 0x100 && packed < 0x400 && !(packed & 0xff))
        judgement.unpredictable();
    if (packed >= 0x400 && judgement.record.flagsAccess >> 4 == 0xc)
        judgement.record.flagsAccess |= 0x20;
}

// The flags that a 16-bit instruction writes outside of IT blocks, and those that it reads.
template <unsigned written, unsigned read = 0> void narrowFlags(Judgement &judgement, Operands)
{
    judgement.record.flagsAccess = (judgement.record.setsFlags() ? written : 0) | read;
}

// Status registers

bool isBankedRegister(unsigned number)
{
    constexpr std::uint64_t valid = 0x7full | 0x7full << 8 | 0xffull << 16 | 0xfull << 28 | 1ull << 46 | 1ull << 48
                                    | 1ull << 50 | 1ull << 52 | 1ull << 54 | 1ull << 60 | 1ull << 62;
    return valid >> number & 1;
}

void banked(Judgement &judgement, Operands)
{
    if (!isBankedRegister(judgement.record.immediate & 63))
        judgement.unpredictable(badBankedRegister);
}

void readsStatus(Judgement &judgement, Operands)
{
    if (!(judgement.record.operands & 0x8000))
        judgement.record.flagsAccess = 0x0f;
}

void status(Judgement &judgement, Operands)
{
    const unsigned mask = judgement.record.operands >> 8 & 15;
    const bool isCurrent = !(judgement.record.operands & 0x8000);
    if (isCurrent && mask & 8)
        judgement.record.flagsAccess = 0xf0;
    if (isCurrent && mask & 1)
        judgement.mark(ChangesMode);
    if (!mask)
        judgement.unpredictable(badMask);
}

void changesState(Judgement &judgement, Operands)
{
    const unsigned operands = judgement.record.operands;
    const unsigned flags = operands & 7, action = operands >> 3 & 3, mode = operands >> 8 & 31;
    const bool changes = operands & 0x8000;
    if (changes)
        judgement.mark(ChangesMode);
    if (action == 1 || (!action && !changes) || (!changes && mode))
        judgement.unpredictable(badMode);
    if ((action != 0) != (flags != 0))
        judgement.unpredictable(badFlags);
}

void setsEndianness(Judgement &judgement, Operands)
{
    if (judgement.context.has(setendDeprecated))
        judgement.deprecated(0x10006);
}

void storesReturnState(Judgement &judgement, Operands)
{
    const unsigned mode = judgement.record.operands >> 8 & 31, model = judgement.context.idWords[1];
    const bool isMode = mode == 16 || mode == 17 || mode == 18 || mode == 19 || mode == 23 || mode == 27
                        || (mode == 22 && model >> 4 & 15) || (mode == 31 && judgement.context.variant);
    if (!isMode || !(model & 15))
        judgement.unpredictable(badMode);
}

void hint(Judgement &judgement, Operands)
{
    // ESB and CSDB
    if (judgement.record.operation == 16 || judgement.record.operation == 20)
        always(judgement, {});
}

// Loads and stores

struct Access {
    unsigned mode, size, special;
    bool isLoad, isWriteback, isUnprivileged, isRegister;
};

Access access(const GenericInstruction &record)
{
    const unsigned operands = record.operands, mode = operands >> 13 & 7;
    const unsigned special = operands >> 5 & 31;
    return {mode,
            operands >> 10 & 7,
            special,
            record.operation == 1,
            (mode & 1) != 0,
            special == 2 || special == 3,
            record.category == LoadStoreReg};
}

void interworks(Judgement &judgement, Operands)
{
    if (judgement.context.has(hasInterworkingPCLoads))
        judgement.mark(ChangesIsa);
}

// STR Rt, [SP, #-4]! and LDR Rt, [SP], #4, even if they are decoded as push and pop.
void stack(Judgement &judgement, Operands operands)
{
    const bool isLoad = judgement.record.operation == 1;
    if (operands[0] == 13)
        judgement.unpredictable(writesBase);
    if (operands[0] == 13 || (operands[0] == 15 && !isLoad))
        judgement.deprecated(operands[0] == 13 ? deprecatedSp : deprecatedPc);
    if (operands[0] == 15 && isLoad)
        interworks(judgement, {});
}

// Checks the offset register of an A32 access.
void offsetRegister(Judgement &judgement, const Access &what)
{
    const unsigned n = judgement.record.rn(), m = judgement.record.rm();
    if (m == 15)
        judgement.unpredictable(usesPc);
    if (what.isWriteback && n == m && !judgement.context.has(hasQORLoadStoreWbRnRmUnrestricted))
        judgement.unpredictable(writesBase);
    if (isSpOrPc(m))
        judgement.deprecated(deprecatedSp);
    if ((judgement.record.operands & 31) == 8)
        judgement.record.flagsAccess |= 2;
}

void word(Judgement &judgement, Operands)
{
    const Access what = access(judgement.record);
    const unsigned n = judgement.record.rn(), t = judgement.record.rt();
    const bool isWord = what.size == 2;
    if (!what.isRegister && n == 13 && isWord && !what.isUnprivileged && judgement.record.immediate == 4
        && what.mode == (what.isLoad ? 5 : 3)) {
        const std::int64_t transferred = t;
        stack(judgement, {&transferred, 1});
        return;
    }
    if (what.isRegister)
        offsetRegister(judgement, what);
    if (what.isLoad && t == 15)
        interworks(judgement, {});
    if (what.isWriteback && n == 15 && (what.isRegister || !what.isLoad))
        judgement.unpredictable(writesPcBase);
    if (what.isWriteback && t == n)
        judgement.unpredictable(writesBase);
    if ((t == 15 && !isWord) || (what.isUnprivileged && (n == 15 || (what.isLoad && t == 15))))
        judgement.unpredictable(usesPc);
    const bool isPlainWord = isWord && !what.isUnprivileged;
    if (isSpOrPc(t) && !(isPlainWord && (t == 13 || what.isLoad)))
        judgement.deprecated(t == 13 ? deprecatedSp : deprecatedPc);
    if (n == 15 && !(what.isLoad && !what.isUnprivileged))
        judgement.deprecated(deprecatedPc);
}

// A32 accesses to halfwords, doublewords and signed bytes.
void extra(Judgement &judgement, Operands)
{
    const Access what = access(judgement.record);
    const unsigned n = judgement.record.rn(), t = judgement.record.rt(), m = judgement.record.rm();
    const bool isPair = what.size == 3;
    if (what.isRegister)
        offsetRegister(judgement, what);
    if (what.isLoad && (t == 15 || (isPair && t == 14)))
        interworks(judgement, {});
    if (t == 15 || (what.isUnprivileged && n == 15) || (isPair && t == 14))
        judgement.unpredictable(usesPc);
    if (isPair && t & 1)
        judgement.unpredictable(oddRegister);
    if (what.isWriteback && (t == n || (isPair && t + 1 == n)))
        judgement.unpredictable(writesBase);
    if (what.isWriteback && n == 15 && (what.isRegister || !what.isLoad))
        judgement.unpredictable(writesPcBase);
    if (isPair && what.isRegister && what.isLoad && (m == t || m == t + 1))
        judgement.unpredictable();
    if (isPair ? t == 12 || t == 14 || (what.isRegister && isSpOrPc(t)) : isSpOrPc(t))
        judgement.deprecated(deprecatedSp);
    if (n == 15 && (!what.isLoad || what.isUnprivileged))
        judgement.deprecated(deprecatedPc);
}

void swap(Judgement &judgement, Operands)
{
    const std::int64_t all[] = {judgement.record.rd(), judgement.record.rn(), judgement.record.rm()};
    notPc(judgement, all);
    if (all[1] == all[0] || all[1] == all[2])
        judgement.unpredictable();
    if (judgement.context.has(hasLDREX) || isSpOrPc(all[0]) || isSpOrPc(all[1]) || isSpOrPc(all[2]))
        judgement.deprecated(0x10001);
}

// Exclusive and ordered accesses. The status register of a store can't be one that the store uses.
void exclusive(Judgement &judgement, Operands)
{
    const Access what = access(judgement.record);
    const std::int64_t n = judgement.record.rn(), t = judgement.record.rt(), t2 = judgement.record.rt2(),
                       d = judgement.record.rd();
    const bool isPair = what.size == 3, storesStatus = !what.isLoad && judgement.record.category == LoadStoreEx;
    notPc(judgement, {&n, 1});
    registers(judgement, {&t, 1});
    if (isPair)
        registers(judgement, {&t2, 1});
    if (isPair && judgement.isA32() && (t & 1 || t == 14))
        judgement.unpredictable(oddRegister);
    if (isPair && !judgement.isA32() && what.isLoad && t == t2)
        judgement.unpredictable();
    if (storesStatus) {
        registers(judgement, {&d, 1});
        if (d == n || d == t || (isPair && d == t2))
            judgement.unpredictable();
    }
    if (judgement.isA32() && n == 15)
        judgement.deprecated(deprecatedPc);
}

void list(Judgement &judgement, Operands)
{
    const GenericInstruction &record = judgement.record;
    const bool isLoad = record.operation == 1, isStack = record.category == PushPop;
    const std::uint64_t members = record.immediate;
    const unsigned n = isStack ? 13 : judgement.record.rn(), kind = record.operands >> 8 & 3;
    const bool isWriteback = isStack || record.operands & 1, hasPc = members >> 15 & 1, hasLr = members >> 14 & 1;
    if (isLoad && hasPc)
        interworks(judgement, {});
    if (!members)
        judgement.unpredictable(badList);
    if (n == 15)
        judgement.unpredictable(usesPc);
    if (isWriteback && members >> n & 1) {
        const bool isLowest = std::countr_zero(members) == static_cast<int>(n);
        if (isLoad || !isLowest) {
            judgement.unpredictable(writesBase);
            if (!isLoad || !judgement.context.has(hasQORLDMToRnWithWbUnpredictable))
                judgement.mark(HasOverlap);
        }
        judgement.deprecated(deprecatedWriteback);
    }
    if (judgement.isA32() && (n == 15 || members >> 13 & 1 || (hasPc && (!isLoad || (hasLr && !kind)))))
        judgement.deprecated(members >> 13 & 1 ? deprecatedSp : deprecatedPc);
}

// Loads and stores of coprocessors. Operands: L, W.
void coprocessorBase(Judgement &judgement, Operands operands)
{
    if (judgement.record.rn() != 15)
        return;
    const bool isLoad = operands[0],
               isWriteback = operands.size() > 1 ? operands[1] != 0 : access(judgement.record).isWriteback;
    if (isWriteback || (!isLoad && !judgement.isA32()))
        judgement.unpredictable(isWriteback ? writesPcBase : usesPc);
    if (!isLoad && judgement.isA32())
        judgement.deprecated(deprecatedPc);
    literal(judgement, {});
}

void wmmxBase(Judgement &judgement, Operands operands)
{
    if (judgement.record.rn() != 15)
        return;
    if (operands.size() < 2 || operands[1])
        judgement.unpredictable(writesPcBase);
    if (!operands[0])
        judgement.deprecated(deprecatedPc);
}

void wmmxOffset(Judgement &judgement, Operands)
{
    const GenericInstruction &record = judgement.record;
    if (record.rn() != 15 && (record.rm() == 15 || record.rm() == record.rn()))
        judgement.unpredictable();
}

// 16-bit T32 instructions

void highAdd(Judgement &judgement, Operands)
{
    const unsigned d = judgement.record.rd(), m = judgement.record.rn() == 13 && d != 13 ? 13 : judgement.record.rm();
    if (d < 8 && m < 8 && !judgement.context.has(hasKestoADDRegistersUnrestricted))
        judgement.unpredictable();
    if (d == 15 && m == 15)
        judgement.unpredictable(usesPc);
    if (d == 15)
        endsItBlock(judgement, {});
    if ((m == 13 && isSpOrPc(d)) || (d == 13 && isSpOrPc(m)))
        judgement.deprecated();
}

void highCompare(Judgement &judgement, Operands)
{
    const std::int64_t both[] = {judgement.record.rn(), judgement.record.rm()};
    notPc(judgement, both);
    if (both[0] < 8 && both[1] < 8)
        judgement.unpredictable();
    if (both[1] == 13)
        judgement.deprecated(deprecatedSp);
}

void highMove(Judgement &judgement, Operands)
{
    const unsigned d = judgement.record.rd(), m = judgement.record.rm();
    if (d < 8 && m < 8 && !judgement.context.has(hasCPY))
        judgement.unpredictable();
    if (d == 15)
        endsItBlock(judgement, {});
    if (isSpOrPc(d) && isSpOrPc(m))
        judgement.deprecated();
}

// BX PC switches from T32 to A32: UNPREDICTABLE for version 6-M, which has no A32, and in the Kestrix state.
void stateOfPc(Judgement &judgement, Operands operands)
{
    if (operands[0] == 15 && (judgement.context.has(targeting6M) || judgement.context.isa() == IsaMode::Kestrix))
        judgement.unpredictable(usesPc);
}

void narrowList(Judgement &judgement, Operands)
{
    const GenericInstruction &record = judgement.record;
    const std::uint64_t members = record.immediate;
    const unsigned n = judgement.record.rn();
    if (!members)
        judgement.unpredictable(badList);
    if (members >> 15) {
        interworks(judgement, {});
        endsItBlock(judgement, {});
    }
    if (record.category == LoadStoreMultiple && !record.operation && n < 8 && members >> n & 1) {
        judgement.deprecated(deprecatedWriteback);
        if (std::countr_zero(members) != static_cast<int>(n)) {
            judgement.unpredictable(writesBase);
            judgement.mark(HasOverlap);
        }
    }
}

void startsItBlock(Judgement &judgement, Operands)
{
    const unsigned first = judgement.record.operands & 15, mask = judgement.record.operands >> 12 & 15;
    judgement.record.qualifiers = (judgement.record.qualifiers & ~31) | 14;
    if (first == 15 || (first == 14 && !std::has_single_bit(mask)))
        judgement.unpredictable(badCondition);
    else if (judgement.context.has(itBlockDeprecated) && mask != 8 && !judgement.context.isInItBlock())
        judgement.deprecated(0x10008);
    always(judgement, {});
}

// 32-bit T32 instructions

void notKestrix(Judgement &judgement, Operands)
{
    if (judgement.context.isa() == IsaMode::Kestrix)
        judgement.unpredictable(0x20002);
}

void literalBase(Judgement &judgement, Operands operands)
{
    if (operands[0] == 15) {
        judgement.record.status &= ~1; // the PC is only the base of a literal here, which is allowed
        judgement.warning = 0;
        const std::int64_t d = judgement.record.rd();
        registers(judgement, {&d, 1});
        judgement.mark(IsLiteral);
    }
}

void distinctCopy(Judgement &judgement, Operands operands)
{
    if (operands[0] != operands[1])
        judgement.unpredictable();
}

void tableBase(Judgement &judgement, Operands operands)
{
    if (operands[0] == 13)
        registers(judgement, operands);
}

void wide(Judgement &judgement, Operands)
{
    const Access what = access(judgement.record);
    const std::int64_t n = judgement.record.rn(), t = judgement.record.rt();
    const bool isPlainWord = what.size == 2 && !what.isUnprivileged;
    if (judgement.record.category == PushPop)
        return;
    if (isPlainWord && what.isLoad && t == 15) {
        interworks(judgement, {});
        endsItBlock(judgement, {});
    }
    if (what.isWriteback && n == t)
        judgement.unpredictable(writesBase);
    if (isPlainWord && !what.isLoad && t == 15)
        judgement.unpredictable(usesPc);
    if (!isPlainWord)
        registers(judgement, {&t, 1});
}

void wideList(Judgement &judgement, Operands)
{
    const GenericInstruction &record = judgement.record;
    const std::uint64_t members = record.immediate;
    const bool isLoad = record.operation == 1, isWriteback = record.operands & 1;
    if (isLoad && members >> 15)
        interworks(judgement, {});
    if (record.category == LoadStoreMultiple && judgement.record.rn() == 15)
        judgement.unpredictable(usesPc);
    if (std::popcount(members) < 2 || (members >> 14 & 3) == 3)
        judgement.unpredictable(badList);
    if (members >> 15)
        endsItBlock(judgement, {});
    if (record.category == LoadStoreMultiple && isWriteback && members >> judgement.record.rn() & 1)
        judgement.unpredictable(writesBase);
}

void pairAccess(Judgement &judgement, Operands)
{
    const Access what = access(judgement.record);
    const std::int64_t both[] = {judgement.record.rt(), judgement.record.rt2()};
    const std::int64_t n = judgement.record.rn();
    registers(judgement, both);
    if (what.isWriteback && (n == both[0] || n == both[1]))
        judgement.unpredictable(writesBase);
    if (what.isLoad ? both[0] == both[1] : n == 15)
        judgement.unpredictable(what.isLoad ? 0x20000 : usesPc);
    if (what.isLoad && what.isWriteback && n == 15)
        judgement.unpredictable(writesPcBase);
}

// Whether MRS or MSR of the M profile names a special register that exists. Bit 7 of its number selects the Non-secure copy.
void specialRegister(Judgement &judgement, Operands)
{
    const CodecContext &context = judgement.context;
    const unsigned number = judgement.record.operands & 255;
    const bool isAlias = number & 128 && context.has(hasAssetProtection);
    const unsigned base = isAlias ? number & 127 : number;
    const bool isLimit = base == 10 || base == 11;
    const bool exists = base < 25 && 0x011f0fef >> base & 1;
    if (!exists || number == 24 || (isAlias && (base < 8 || base == 18))
        || (isLimit && !context.has(hasAssetProtection))
        || (isAlias && (isLimit || base == 17 || base == 19) && !context.has(hasMainlineNSRegs))
        || (context.has(targeting6M) && ((base >= 17 && base <= 19) || (base == 9 && !context.has(hasSVC)))))
        judgement.unpredictable(0x20011);
}

void readsSpecial(Judgement &judgement, Operands)
{
    if ((judgement.record.operands & 255) < 4)
        judgement.record.flagsAccess = 0x0f;
}

template <bool inKestrix> void exchangesKestrix(Judgement &judgement, Operands)
{
    const bool isKestrix = judgement.context.isa() == IsaMode::Kestrix;
    if (isKestrix == inKestrix)
        judgement.mark(ChangesIsa);
    if (!isKestrix && judgement.context.idWords[17] >> 20 & 15)
        judgement.deprecated(0x10007);
}

// Extension registers

void readsFlags(Judgement &judgement, Operands)
{
    judgement.record.flagsAccess = 0x0f;
}

void floatSystemRegister(Judgement &judgement, Operands)
{
    if (!judgement.context.canAccessFloatSystemRegister(judgement.record.rm(), judgement.record.category == Vmrs))
        judgement.unpredictable();
}

// Fixed-point numbers can't have more fraction bits than bits.
void fraction(Judgement &judgement, Operands)
{
    if (judgement.record.immediate >> 31 & 1)
        judgement.unpredictable();
}

void vectorBase(Judgement &judgement, Operands operands)
{
    if (operands[0] != 15)
        return;
    if (!judgement.record.operation)
        judgement.isA32() ? judgement.deprecated(deprecatedPc) : judgement.unpredictable(usesPc);
    literal(judgement, {});
}

void vectorList(Judgement &judgement, Operands)
{
    const GenericInstruction &record = judgement.record;
    const unsigned first = record.rt2(), count = record.immediate;
    const bool isDouble = record.sort() == 3, isWriteback = record.operands & 1, isOld = record.operation >= 2;
    const unsigned available = isOld ? 16 : isDouble ? judgement.context.doubleRegisterCount() : 32;
    if (judgement.record.rn() == 15 && (isWriteback || !judgement.isA32()))
        judgement.unpredictable(usesPc);
    if (!count || (isDouble && count > 16) || first + count > available || (isOld && judgement.context.profile() == 3))
        judgement.unpredictable(badList);
    if (isOld)
        judgement.deprecated(0x10002);
    else if (judgement.record.rn() == 15 && !record.operation)
        judgement.deprecated(deprecatedPc);
}

void notZero(Judgement &judgement, Operands operands)
{
    if (!operands[0])
        judgement.unpredictable(0x2000d);
}

// Exchanging a register with itself leaves an unknown value in it.
void overlapping(Judgement &judgement, Operands)
{
    if (judgement.record.rt2() == judgement.record.rm()) {
        judgement.unpredictable();
        judgement.mark(HasOverlap);
    }
}

// The last register of a structure, or of a table, must exist.
void structure(Judgement &judgement, Operands)
{
    const GenericInstruction &record = judgement.record;
    const bool isLane = record.category == VldstScalar, isTable = record.category == Vtb;
    const unsigned first = isLane    ? record.immediate >> 24 & 31
                           : isTable ? judgement.record.rn()
                                     : judgement.record.rt2();
    const unsigned count = record.immediate & 15, step = !isTable && record.operands & 4 ? 2 : 1;
    if (first + (count - 1) * step >= judgement.context.doubleRegisterCount())
        judgement.unpredictable(0x20012);
}

// A64

// The first operand is a base register that is written back. Unless it is SP, it can't be one of the other operands.
void overwritesBase(Judgement &judgement, Operands operands)
{
    constexpr std::int64_t stackPointer = 31;
    for (std::int64_t other : operands.subspan(1))
        if (other == operands[0] && other != stackPointer)
            judgement.unpredictable();
}

// The first operand is the index mode, which is odd if the base is written back.
void pairBase(Judgement &judgement, Operands operands)
{
    if (operands[0] & 1)
        overwritesBase(judgement, operands.subspan(1));
}

// An atomic operation that drops the old value has no acquire semantics, even if it asks for them.
void acquires(Judgement &judgement, Operands operands)
{
    constexpr std::int64_t zeroRegister = 31;
    constexpr Result notAcquire = 1;
    if (operands[0] && operands[1] == zeroRegister)
        judgement.warning = notAcquire;
}

void loadsTwice(Judgement &judgement, Operands operands)
{
    if (operands[0] && operands[1] == operands[2])
        judgement.unpredictable();
}

// Marks bitmask immediates that rotate an element by its whole size or more. Operands: N, immr, imms.
void rotatesTooFar(Judgement &judgement, Operands operands)
{
    const std::uint64_t elementBits = operands[0] ? 63 : std::bit_floor(static_cast<std::uint64_t>(~operands[2] & 63)) - 1;
    if (operands[1] & ~elementBits)
        judgement.mark(IsUnpredictableIfStrict);
}

constexpr struct {
    std::string_view name;
    Rule rule;
} rules[] = {
    {"base", overwritesBase},
    {"pair", pairBase},
    {"loadsTwice", loadsTwice},
    {"acquires", acquires},
    {"rotation", rotatesTooFar},
    {"readsAndWritesFlags", [](Judgement &judgement, Operands) { judgement.record.flagsAccess = 0xff; }},
    {"readsFlags", readsFlags},
    {"floatSystem", floatSystemRegister},
    {"fraction", fraction},
    {"vectorBase", vectorBase},
    {"vectorList", vectorList},
    {"notZero", notZero},
    {"overlapping", overlapping},
    {"structure", structure},
    {"highAdd", highAdd},
    {"highCompare", highCompare},
    {"highMove", highMove},
    {"stateOfPc", stateOfPc},
    {"narrowList", narrowList},
    {"it", startsItBlock},
    {"notKestrix", notKestrix},
    {"literalBase", literalBase},
    {"distinctCopy", distinctCopy},
    {"tableBase", tableBase},
    {"wide", wide},
    {"wideList", wideList},
    {"pairAccess", pairAccess},
    {"special", specialRegister},
    {"readsSpecial", readsSpecial},
    {"exchangesInKestrix", exchangesKestrix<true>},
    {"exchangesOutsideKestrix", exchangesKestrix<false>},
    {"regs", registers}, // neither SP nor PC
    {"pc", notPc}, // not PC
    {"always", always},
    {"last", endsItBlock}, // only at the end of an IT block
    {"never", never},
    {"exchanges", exchanges}, // may switch to another instruction set
    {"literal", literal},
    {"keepsIt", keepsIt},
    {"twoHalves", [](Judgement &judgement, Operands) { judgement.mark(IsTwoHalves); }},
    {"return", returns},
    {"writesFlags", writesFlags},
    {"multiplyFlags", multiplyFlags},
    {"multiply64Flags", multiply64Flags},
    {"overlap", overlap},
    {"distinct", distinct},
    {"data", data},
    {"repeated", repeated},
    {"nz", narrowFlags<0xc0>},
    {"nzc", narrowFlags<0xe0>},
    {"nzcv", narrowFlags<0xf0>},
    {"nzcvWithC", narrowFlags<0xf0, 2>},
    {"banked", banked},
    {"readsStatus", readsStatus},
    {"status", status},
    {"cps", changesState},
    {"setend", setsEndianness},
    {"srs", storesReturnState},
    {"hint", hint},
    {"interworks", interworks},
    {"stack", stack},
    {"word", word},
    {"extra", extra},
    {"swap", swap},
    {"exclusive", exclusive},
    {"list", list},
    {"coprocBase", coprocessorBase},
    {"wmmxBase", wmmxBase},
    {"wmmxOffset", wmmxOffset},
};

} // namespace

void Judgement::unpredictable(Result reason)
{
    record.status |= IsUnpredictable;
    if (warning >> 16 != 2 || warning == 0x20000)
        warning = reason;
}

void Judgement::deprecated(Result reason)
{
    record.status |= IsDeprecated;
    if (!warning || warning == 0x10000)
        warning = reason;
}

Rule findRule(std::string_view name)
{
    for (const auto &row : rules)
        if (row.name == name)
            return row.rule;
    return nullptr;
}

} // namespace Icodec
