/*
 * Turns guest instructions into steps, each with the registers it reads and writes and a function
 * that writes its x64 code later. The methods named after instructions refuse what they can't
 * translate, or call record() and then set marks on the step, such as readsFlags or mayLeave. When
 * a step's function runs, "current" is its index, and the helpers look up where a guest register
 * lives: in a host register or in the core state's memory. Steps also pass on whether the host's
 * flags are still the guest's: hadFlags holds on entry, keepsFlags on exit. Loads, stores and
 * floating point check first and change guest registers last, because they may leave the loop.
 */
#include "CodeGen/LoopTranslator.h"

#include "CodeGen/Widths.h"
#include "Core/State/CoreState.h"
#include "Translator/DecodedInst.h"

#include <algorithm>
#include <bit>

using namespace x64;

// Writes the instructions of translated loops. The code of each may change rax, rcx, rdx, xmm0 and xmm1. As long as it may still leave the
// loop, it has changed no guest register that it reads.

namespace {

// Whether the sources may be exchanged. writeCalculation needs this when the result's register
// already holds the second source. The variants with carry don't get there, as calculate() refuses
// them.
bool isCommutative(LoopTranslator::Calculation calculation)
{
    return calculation != LoopTranslator::Calculation::Subtract;
}

// Writes "to = to op operand". The default stands for Subtract.
template <class Place, class Operand>
void change(CodeGen &code, LoopTranslator::Calculation calculation, const Place &to, const Operand &operand)
{
    using enum LoopTranslator::Calculation;
    switch (calculation) {
    case And: return code.and_(to, operand);
    case Or: return code.or_(to, operand);
    case Xor: return code.xor_(to, operand);
    case Add: return code.add(to, operand);
    default: return code.sub(to, operand);
    }
}

void shift(CodeGen &code, HostRegister r, ShiftType type, unsigned amount)
{
    // Kinds that extend a register end in the default: their amount is a shift to the left,
    // applied after loadOperand has extended the value.
    switch (type) {
    case shiftNone: return;
    case shiftLsr: return code.shr(r, amount);
    case shiftAsr: return code.sar(r, amount);
    case shiftRor: return code.ror(r, amount);
    default:
        if (amount)
            code.shl(r, amount);
    }
}

} // namespace

// --- Guest registers

std::optional<HostRegister> LoopTranslator::hostOf(Reg reg, unsigned size) const
{
    // The zero register has no host register, so callers that get nothing must still tell it from
    // a register in the core state before they use placeOf.
    const std::uint8_t host = reg.id == guest::zero ? inState : hosts[std::countr_zero(bitOf(reg))];
    return host == inState ? std::nullopt : std::optional(HostRegister{host, static_cast<std::uint8_t>(size)});
}

std::optional<HostVector> LoopTranslator::vectorOf(Reg reg) const
{
    // Vector registers follow the 32 entries of the general registers in the same table.
    const std::uint8_t host = hosts[32 + reg.number()];
    return host == inState ? std::nullopt : std::optional(HostVector{host});
}

HostMemory LoopTranslator::placeOf(Reg reg, unsigned size) const
{
    // The address of the register in the core state. A size below that of the register selects its
    // lowest bytes, as both sides are little-endian.
    void *const place = guest::isVector(reg.id) ? state.vectorRegister(reg.number()) : state.getRegisterAddress(reg.id);
    return variable(static_cast<std::uint64_t *>(place)).as(size);
}

HostRegister LoopTranslator::source(CodeGen &to, Reg from, HostRegister scratch)
{
    // May return the guest register's own host register, so callers only read what they get. Those
    // that want to change the value take a copy with load().
    if (const auto host = hostOf(from, scratch.size))
        return *host;
    load(to, scratch, from);
    return scratch;
}

HostRegister LoopTranslator::destination(Reg to, HostRegister scratch) const
{
    // Lets a result be computed where it will stay. Without a host register it goes to the scratch
    // register, and store() then writes it to the core state, or drops it for the zero register.
    return hostOf(to, scratch.size).value_or(scratch);
}

void LoopTranslator::load(CodeGen &code, HostRegister to, Reg from)
{
    // select() calls this between testing a condition and using it, so loading must leave the
    // host's flags alone, also when it loads a zero.
    const auto host = hostOf(from, to.size);
    if (from.id == guest::zero)
        code.mov(to, 0);
    else if (!host)
        code.mov(to, placeOf(from, to.size));
    else if (*host != to)
        code.mov(to, *host);
}

// Copies a guest register to the host register of a result. A result of 32 bits clears the upper half, even if it stays in the same
// register.
void LoopTranslator::copy(CodeGen &code, HostRegister to, Reg from)
{
    // load() would write nothing here because both are the same register, but a move of 32 bits
    // onto itself clears the upper half.
    if (to.size == 4 && hostOf(from, 4) == to)
        code.mov(to, to);
    else
        load(code, to, from);
}

// Stores a result with all 64 bits: one of 32 bits has cleared the upper half of "from".
void LoopTranslator::store(CodeGen &code, Reg to, HostRegister from)
{
    // If the result was computed in the register's own host register, nothing is left to do. A
    // result for the zero register has neither a host register nor a place and is dropped.
    const auto host = hostOf(to, 8);
    if (host && host->number != from.number)
        code.mov(*host, from.as(8));
    else if (!host && to.id != guest::zero)
        code.mov(placeOf(to, 8), from.as(8));
}

HostVector LoopTranslator::wholeSource(CodeGen &to, Reg from, HostVector scratch)
{
    // Like source(), for all 16 bytes of a vector register: the result is only to be read.
    if (const auto host = vectorOf(from))
        return *host;
    to.movdqu(scratch, placeOf(from, 16));
    return scratch;
}

// The scalar in a host register, with zeros above it
HostVector LoopTranslator::scalarSource(CodeGen &to, Reg from, unsigned bytes, HostVector scratch)
{
    // bytesAt tells how many low bytes of the register may differ from zero at this step. If that
    // is no more than the scalar, the host register can be used as it is. A load from memory
    // clears the rest by itself.
    const auto host = vectorOf(from);
    if (!host)
        to.movs(scratch, placeOf(from, bytes));
    else if (bytesAt[current][from.number()] <= bytes)
        return *host;
    else if (bytes == 8)
        to.movq(scratch, *host);
    else {
        // Between registers, movss replaces only the lowest 4 bytes and keeps the others, so the
        // scratch register is cleared first. movq, used for 8 bytes, clears the upper half itself.
        to.xorps(scratch, scratch);
        to.movs(scratch, inRegister(*host, bytes));
    }
    return scratch;
}

HostMemory LoopTranslator::vectorOperand(Reg from, unsigned bytes) const
{
    // Gives an operand that instructions take without a separate load, whether the value is in a
    // host register or in the core state.
    const auto host = vectorOf(from);
    return host ? inRegister(*host, bytes) : placeOf(from, bytes);
}

// A host register for a result that may still be discarded: none from which the instruction reads
HostVector LoopTranslator::vectorDestination(Reg to, std::initializer_list<Reg> sources, HostVector scratch) const
{
    // If the result's register is also a source, as in FADD d0, d0, d1, the result waits in the
    // scratch register until the check has passed, and storeVector copies it. Only numbers are
    // compared, so general registers don't belong in "sources".
    const auto host = vectorOf(to);
    const bool isRead = std::ranges::any_of(sources, [&](Reg reg) { return reg.number() == to.number(); });
    return host && !isRead ? *host : scratch;
}

void LoopTranslator::storeVector(CodeGen &code, Reg to, HostVector from)
{
    // Writes all 16 bytes. For a scalar result the caller must therefore have zeros above it
    // already.
    const auto host = vectorOf(to);
    if (!host)
        code.movdqu(placeOf(to, 16), from);
    else if (*host != from)
        code.movdqa(*host, from);
}

// --- Calculations

void LoopTranslator::loadOperand(CodeGen &code, HostRegister to, const Operand &operand)
{
    // A constant is final: shift, amount and inversion aren't applied to it.
    if (operand.constant)
        return code.mov(to, *operand.constant);
    // The order is that of the guest: extend, then shift, then invert. With UXTB and an amount of
    // 2, 0x1FF becomes 0xFF and then 0x3FC.
    load(code, to, operand.rm);
    switch (operand.shift) {
    case extendUxtb: code.movzx(to, to.as(1)); break;
    case extendUxth: code.movzx(to, to.as(2)); break;
    case extendUxtw: code.mov(to.as(4), to.as(4)); break;
    case extendSxtb: code.movsx(to, to.as(1)); break;
    case extendSxth: code.movsx(to, to.as(2)); break;
    case extendSxtw:
        // With 32 bits the value already has its full width, and there is nothing to extend.
        if (to.size == 8)
            code.movsx(to, to.as(4));
        break;
    default: break;
    }
    shift(code, to, operand.shift, operand.amount);
    if (operand.isInverted)
        code.not_(to);
}

namespace {

bool isPlain(const LoopTranslator::Operand &operand)
{
    // Whether the operand is just the value of a register. A shift by 0 changes nothing, but an
    // extension by 0 still cuts the value, so the kinds after shiftRor are excluded.
    return !operand.constant && !operand.isInverted && operand.shift <= shiftRor && !operand.amount;
}

}

// Calls "use" with the operand as host instructions can take it: a constant, a register or a place in memory. Others are computed in rcx.
template <class Use>
void LoopTranslator::withOperand(CodeGen &code, unsigned width, const Operand &operand, const Use &use)
{
    // "use" is compiled for a constant, a register and a place in memory, and is called once. A
    // constant that doesn't fit into an instruction of this width isn't plain either, so it falls
    // through to the end and is loaded into rcx.
    if (operand.constant && isOperand(width, *operand.constant))
        return use(HostImmediate(*operand.constant));
    // The zero register has no place in memory that could serve as an operand.
    if (isPlain(operand) && operand.rm.id == guest::zero)
        return use(HostImmediate(0));
    if (isPlain(operand)) {
        if (const auto host = hostOf(operand.rm, width))
            return use(*host);
        return use(placeOf(operand.rm, width));
    }
    // This overwrites rcx before "use" runs, so callers keep their first source and scratch result
    // in rax.
    loadOperand(code, with(width, rcx), operand);
    use(with(width, rcx));
}

void LoopTranslator::calculate(Calculation calculation, unsigned width, bool setFlags, Reg rd, Reg rn, Operand second)
{
    if (calculation == Calculation::AddCarry || calculation == Calculation::SubtractCarry)
        return unsupportedOperation("carry");
    // Both sources count as read and rd as written. The marks set on the step below tell later
    // steps what its flags mean and how to get them back.
    const std::uint64_t sources = bitOf(rn) | bitOf(second.rm), result = bitOf(rd);
    Step &step = record(sources, result, [=, this](CodeGen &) { writeCalculation(calculation, width, setFlags, rd, rn, second); });
    if (!setFlags)
        return;
    // The carry differs: after 5 - 3 the guest sets C for "no borrow", while x64 clears its carry
    // flag. After additions and logical operations both agree. testCondition uses this mark to
    // choose the matching host condition.
    step.flags = calculation == Calculation::Subtract ? Step::OfDifference : Step::OfOthers;
    // To set the flags once more, the calculation is repeated. If its result has replaced the first source, that is computed back from the
    // result and the second source. The flags of And follow from the result alone.
    if (calculation == Calculation::And && result)
        step.neededAgain = result;
    else
        step.neededAgain = sources | result;
    // If the result has replaced the second source, as in ADDS x1, x0, x1, that value is gone and
    // the flags can't be computed again. And is no exception to worry about, since its result
    // suffices.
    if (!result || calculation == Calculation::And || second.rm != rd || second.constant)
        step.setFlagsAgain = [=, this](CodeGen &to) { writeFlagsAgain(to, calculation, width, rd, rn, second); };
}

void LoopTranslator::writeFlagsAgain(CodeGen &to, Calculation calculation, unsigned width, Reg rd, Reg rn, const Operand &second)
{
    // Sets only the host's flags and changes no guest register, just rax and rcx. Comparisons
    // without a result use it for their first calculation as well.
    const HostRegister a = with(width, rax), b = with(width, rcx);
    const bool hasResult = rd.id != guest::zero;
    // Testing the result with itself gives the same sign and zero flags as the original And, and
    // clears carry and overflow as the And did.
    if (calculation == Calculation::And && hasResult) {
        const HostRegister result = source(to, rd, a);
        return to.test(result, result);
    }
    // The first source has been replaced and is computed back. After SUBS x0, x0, #3 with x0 = 10,
    // the result is 7: 7 + 3 gives 10 again, and comparing 10 with 3 sets the flags.
    if (hasResult && rd == rn) {
        loadOperand(to, b, second);
        load(to, a, rd);
        if (calculation == Calculation::Subtract) {
            to.lea(a, memory(rax, rcx, 1));
            return to.cmp(a, b);
        }
        // The same for a sum: the subtraction restores the first source, and only the flags of the
        // addition after it count.
        to.sub(a, b);
        return to.add(a, b);
    }
    withOperand(to, width, second, [&](const auto &operand) {
        // add changes its first operand, so it works on a copy in rax.
        if (calculation == Calculation::Add) {
            load(to, a, rn);
            return to.add(a, operand);
        }
        // cmp and test change neither operand, so the guest's own host register will do. test
        // gives the same flags in either order, which allows putting a place in memory first,
        // where x64 can encode it.
        const HostRegister first = source(to, rn, a);
        if (calculation == Calculation::Subtract)
            to.cmp(first, operand);
        else if constexpr (std::is_same_v<std::decay_t<decltype(operand)>, HostMemory>)
            to.test(operand, first);
        else
            to.test(first, operand);
    });
}

void LoopTranslator::writeCalculation(Calculation calculation, unsigned width, bool setFlags, Reg rd, Reg rn, const Operand &second)
{
    using enum Calculation;
    const HostRegister scratch = with(width, rax);
    // Without a destination only the flags matter. If they aren't wanted either, no code is
    // written.
    if (rd.id == guest::zero) {
        if (setFlags)
            writeFlagsAgain(code, calculation, width, rd, rn, second);
        return;
    }

    HostRegister result = destination(rd, scratch);
    // An Or with the zero register is a move. A plain one is written with mov and leaves the flags
    // alone; one with a shift or an inversion goes through loadOperand, whose shifts change the
    // host's flags, so keepsFlags is then false.
    if (calculation == Or && rn.id == guest::zero && !setFlags) {
        keepsFlags = hadFlags && isPlain(second);
        isPlain(second) ? copy(code, result, second.rm) : loadOperand(code, result, second);
        return store(code, rd, result);
    }
    // lea adds a constant without changing flags and can write to another register than it reads.
    // A subtraction adds the negated constant.
    if (!setFlags && (calculation == Add || calculation == Subtract) && second.constant && isShort(-static_cast<std::int64_t>(*second.constant))) {
        const auto distance = static_cast<std::int32_t>(*second.constant);
        code.lea(result, memory(source(code, rn, scratch), calculation == Add ? distance : -distance));
        keepsFlags = hadFlags;
        return store(code, rd, result);
    }
    // The scales of an x64 address are 1, 2, 4 and 8, so ADD x0, x1, x2, LSL #3 becomes a single
    // lea with a scale of 8. An unshifted second source also qualifies if it is in a host
    // register.
    const bool isScaled = second.shift == shiftLsl && second.amount <= 3 && !second.isInverted;
    if (!setFlags && calculation == Add && !second.constant && (isPlain(second) || isScaled) && (isScaled || hostOf(second.rm, 8)) && rn.id != guest::zero) {
        const HostRegister index = source(code, second.rm, with(width, rcx));
        code.lea(result, memory(source(code, rn, scratch), index, isScaled ? 1u << second.amount : 1));
        keepsFlags = hadFlags;
        return store(code, rd, result);
    }
    withOperand(code, width, second, [&](const auto &operand) {
        using Given = std::decay_t<decltype(operand)>;
        // If the register lives in the core state, one instruction can change it there. That needs
        // 64 bits, because a write of 32 bits to memory would leave the old upper half, and an
        // operand that isn't in memory itself.
        if constexpr (!std::is_same_v<Given, HostMemory>) {
            if (rd == rn && width == 8 && !hostOf(rd, 8))
                return change(code, calculation, placeOf(rd, 8), operand); // in the core state's memory
        }
        if constexpr (std::is_same_v<Given, HostRegister>) {
            // The second source is in the register meant for the result, as in SUB x1, x0, x1, and
            // loading the first source there would destroy it.
            if (operand.number == result.number && rd != rn) {
                // When the order doesn't matter, the first source is applied to the second one in
                // place.
                if (isCommutative(calculation)) {
                    change(code, calculation, result, source(code, rn, scratch));
                    return store(code, rd, result);
                }
                // A difference needs its order, so it is computed in rax, and store() moves it
                // afterwards.
                result = scratch;
            }
        }
        // When rd is rn and has a host register, this loads nothing and the calculation runs in
        // place. With 32 bits the calculation itself clears the upper half.
        load(code, result, rn);
        change(code, calculation, result, operand);
        store(code, rd, result);
    });
}

void LoopTranslator::moveConstant(Reg rd, std::uint64_t value)
{
    // Reads no register and doesn't touch the flags, so flags that the host had before this step
    // are still good after it.
    record(0, bitOf(rd), [=, this](CodeGen &) {
        const HostRegister result = destination(rd, rax);
        code.mov(result, value);
        keepsFlags = hadFlags;
        store(code, rd, result);
    });
}

void LoopTranslator::moveAddress(Reg rd, std::uint64_t address)
{
    // The address is known during translation, so the step depends on no register and behaves like
    // a constant.
    record(0, bitOf(rd), [=, this](CodeGen &) {
        const HostRegister result = destination(rd, rax);
        loadAddress(code, result, address);
        keepsFlags = hadFlags;
        store(code, rd, result);
    });
}

void LoopTranslator::addressOfAlignedPc(Reg rd, std::int32_t offset)
{
    // steps.back() is already the step of this instruction, and its address is the guest's program
    // counter.
    moveAddress(rd, steps.back().address + static_cast<std::int64_t>(offset));
}

void LoopTranslator::addressOfPage(Reg rd, std::int32_t pages)
{
    // Clears the lowest 12 bits of the instruction's address before adding whole pages: from
    // 0x12345678, one page ahead is 0x12346000.
    moveAddress(rd, (steps.back().address & ~std::uint64_t{0xFFF}) + static_cast<std::int64_t>(pages) * 4096);
}

void LoopTranslator::moveKeepHalfword64(Reg rd, std::uint32_t immediate, std::uint32_t index)
{
    // Rotates the wanted halfword to the bottom, replaces it through cx and rotates back. With
    // index 1 and 0xABCD, 0x1111222233334444 turns into 0x4444111122223333, then
    // 0x444411112222ABCD, and finally 0x11112222ABCD4444. The register counts as read because the
    // other 48 bits stay.
    record(bitOf(rd), bitOf(rd), [=, this](CodeGen &) {
        load(code, rcx, rd);
        code.ror(rcx, 16 * index);
        code.mov(cx, immediate);
        code.rol(rcx, 16 * index);
        store(code, rd, rcx);
    });
}

void LoopTranslator::moveBitfield(unsigned width, OutsideField outside, Reg rd, Reg rn, unsigned immr, unsigned imms)
{
    // Two examples: with 32 bits, immr 8 and imms 15 take the 8 bits from bit 8 to the bottom.
    // With 64 bits, immr 60 and imms 59 move the lowest 60 bits up by 4, which is a shift to the
    // left.
    const unsigned bits = 8 * width;
    // Either the bits from immr up to imms go to the bottom, or the lowest imms + 1 bits go up to bit (bits - immr).
    const unsigned lsb = imms >= immr ? immr : 0, length = imms + 1 - lsb, place = imms >= immr ? 0 : bits - immr;
    const bool keepsRest = outside == OutsideField::Unchanged;
    record(bitOf(rn) | (keepsRest ? bitOf(rd) : 0), bitOf(rd), [=, this](CodeGen &) {
        if (keepsRest) {
            // Merges without a branch: ((moved ^ kept) & mask) ^ kept has the bits of "moved"
            // inside the field and those of "kept" elsewhere. The source is copied before rd is
            // read, so both may be the same register.
            const HostRegister moved = with(width, rcx), kept = with(width, rax), mask = with(width, rdx);
            const std::uint64_t field = ones(length) << place;
            load(code, moved, rn);
            code.shr(moved, lsb);
            code.shl(moved, place);
            load(code, kept, rd);
            code.xor_(moved, kept);
            // The mask can need all 64 bits, which and_ can't take as a constant, so it goes
            // through rdx.
            code.mov(mask, width == 4 ? static_cast<std::uint32_t>(field) : field);
            code.and_(moved, mask);
            code.xor_(moved, kept);
            return store(code, rd, moved);
        }
        const HostRegister result = destination(rd, with(width, rax));
        // A field of 8, 16 or 32 bits at the bottom is extended by one instruction; if it belongs
        // higher up, one shift follows.
        const bool isUnsigned = outside == OutsideField::Zero, isWholePart = lsb == 0 && length < bits && (length == 8 || length == 16 || length == 32);
        if (isWholePart) {
            const HostRegister from = source(code, rn, result).as(length / 8);
            isUnsigned ? code.movzx(result, from) : code.movsx(result, from);
            if (place)
                code.shl(result, place);
            return store(code, rd, result);
        }
        // If no bit is cut off, neither shift below is written, so copy() has to clear the upper
        // half of a 32-bit result. Otherwise at least one shift follows and does that.
        if (length == bits)
            copy(code, result, rn);
        else
            load(code, result, rn);
        // Pushes the field against the top, which drops what is above it, then back down to its
        // place, which fills the rest with zeros or the sign. For 3 bits from bit 4 of a 32-bit
        // register, that is 25 to the left and 29 to the right.
        if (const unsigned left = bits - lsb - length)
            code.shl(result, left);
        if (const unsigned right = bits - length - place)
            isUnsigned ? code.shr(result, right) : code.sar(result, right);
        store(code, rd, result);
    });
}

void LoopTranslator::extract(unsigned width, Reg rd, Reg rn, Reg rm, unsigned lsb)
{
    record(bitOf(rn) | bitOf(rm), bitOf(rd), [=, this](CodeGen &) {
        // Taking bits from the same register twice is a rotation. copy() is used so that a
        // rotation by 0 still clears the upper half of a 32-bit register.
        if (rn == rm) {
            const HostRegister result = destination(rd, with(width, rax));
            copy(code, result, rm);
            code.ror(result, lsb);
            return store(code, rd, result);
        }
        const HostRegister low = with(width, rax);
        load(code, low, rm);
        // shrd fills the top with the lowest bits of rn: with 64 bits and lsb 8, the result is rm
        // >> 8 with the lowest byte of rn above it. With lsb 0 it is rm alone.
        if (lsb)
            code.shrd(low, source(code, rn, with(width, rcx)), lsb);
        store(code, rd, low);
    });
}

void LoopTranslator::shiftVariable(unsigned width, Reg rd, Reg rn, ShiftType type, Reg rm)
{
    record(bitOf(rn) | bitOf(rm), bitOf(rd), [=, this](CodeGen &) {
        // x64 wants the amount in cl and takes it modulo 32 or 64 according to the width, as A64
        // does: a 32-bit shift by 33 shifts by 1. The value is shifted in rax, so neither source
        // is changed before both are read.
        const HostRegister result = with(width, rax);
        load(code, with(width, rcx), rm);
        load(code, result, rn);
        switch (type) {
        case shiftLsl: code.shlCl(result); break;
        case shiftLsr: code.shrCl(result); break;
        case shiftAsr: code.sarCl(result); break;
        default: code.rorCl(result); break;
        }
        store(code, rd, result);
    });
}

void LoopTranslator::multiply(bool setFlags, bool accumulate, Reg rd, Reg rn, Reg rm, Reg ra)
{
    // The product of 32 bits; without an addend, the zero register takes its place and no addition
    // is written.
    if (setFlags)
        return unsupportedOperation("multiply");
    multiplyAndAdd(4, shiftNone, false, rd, rn, rm, accumulate ? ra : Reg{});
}

void LoopTranslator::multiplyAdd64(bool add, Reg rd, Reg rn, Reg rm, Reg ra, bool wide, bool isSigned)
{
    // If the factors aren't wide, only their lower halves count, and they are extended to 64 bits
    // before multiplying.
    multiplyAndAdd(8, wide ? shiftNone : isSigned ? extendSxtw : extendUxtw, !add, rd, rn, rm, ra);
}

void LoopTranslator::multiplyAndAdd(unsigned width, ShiftType extension, bool subtracts, Reg rd, Reg rn, Reg rm, Reg ra)
{
    record(bitOf(rn) | bitOf(rm) | bitOf(ra), bitOf(rd), [=, this](CodeGen &) {
        const HostRegister product = with(width, rax);
        HostRegister factor = with(width, rcx);
        // The product is formed in rax, so rd may be one of the factors or the addend.
        loadOperand(code, product, {rn, extension});
        if (extension == shiftNone)
            factor = source(code, rm, factor);
        else
            loadOperand(code, factor, {rm, extension});
        // The lower half of a product is the same for signed and unsigned factors, so imul serves
        // both.
        code.imul(product, factor);
        // ra - n * m is computed as -(n * m) + ra, which leaves the addend's register unchanged.
        // rcx is free for the addend by now.
        if (subtracts)
            code.neg(product);
        if (ra.id != guest::zero)
            code.add(product, source(code, ra, with(width, rcx)));
        store(code, rd, product);
    });
}

void LoopTranslator::multiplyHigh(bool isSigned, Reg rd, Reg rn, Reg rm)
{
    record(bitOf(rn) | bitOf(rm), bitOf(rd), [=, this](CodeGen &) {
        // The form with one operand multiplies by rax and leaves the upper half of the product in
        // rdx, the only part stored here.
        load(code, rax, rn);
        const HostRegister factor = source(code, rm, rcx);
        isSigned ? code.imul(factor) : code.mul(factor);
        store(code, rd, rdx);
    });
}

// --- Conditions and branches

HostCondition LoopTranslator::testCondition(std::uint32_t condition)
{
    // Returns the host condition that holds when the guest's does. The table has the even
    // conditions, starting with EQ, CS and MI; bit 0 of a condition reverses it. There is no entry
    // for "always", so select() and compareIf() turn that away beforehand.
    constexpr HostCondition even[] = {HostCondition::Zero,     HostCondition::Carry, HostCondition::Negative,
                                      HostCondition::Overflow, HostCondition::Above, HostCondition::GreaterOrEqual,
                                      HostCondition::Greater};
    const FlagState &known = flagsAt[current];
    // There are three sources for the flags, the cheapest first: the host still has them, the step
    // that set them can do so again, or they are read from the core state. In the last case the
    // host's flags aren't the guest's afterwards, which the null flagsEnd tells.
    if (!hadFlags && !known.canSetAgain) {
        flagsEnd = nullptr;
        return state.emitTestCondition(code, condition);
    }
    if (!hadFlags) {
        steps[known.setter].setFlagsAgain(code);
        flagsInHost = steps[known.setter].flags;
    }
    const unsigned test = condition >> 1;
    // HI means C set and Z clear. The host's Above wants the carry clear, which fits after a
    // difference only. For other flags the carry is reversed first, and from then on they count as
    // those of a difference.
    if (test == 4 && flagsInHost == Step::OfOthers) {
        code.cmc();
        flagsInHost = Step::OfDifference;
    }
    hadFlags = true;
    flagsEnd = code.cursor();
    HostCondition passed = even[test];
    // CS after comparing 5 with 3 holds for the guest, while the host's carry is clear, so the
    // test becomes NoCarry.
    if (test == 1 && flagsInHost == Step::OfDifference)
        passed = opposite(passed);
    return condition & 1 ? opposite(passed) : passed;
}

void LoopTranslator::select(unsigned width, Otherwise otherwise, Reg rd, Reg rm, Reg rn, std::uint32_t condition)
{
    // The result is rn if the condition holds, otherwise rm, possibly changed.
    if (condition >= DecodedInst::always)
        return unsupportedOperation("select");
    Step &step = record(bitOf(rn) | bitOf(rm), bitOf(rd), [=, this](CodeGen &) {
        const HostCondition passed = testCondition(condition);
        // What follows uses only instructions that keep the flags, so later steps may go on using
        // them if testCondition left them in the host.
        keepsFlags = flagsEnd;
        const HostRegister scratch = with(width, rax), other = with(width, rcx);
        // Otherwise the result would be 0 + 1, so it is 1 exactly if the condition fails, and set
        // gives that without loading a register.
        if (rn.id == guest::zero && rm.id == guest::zero && otherwise == Otherwise::Increment) { // CSET
            code.set(opposite(passed), al);
            const HostRegister result = destination(rd, eax);
            code.movzx(result, al);
            return store(code, rd, result);
        }
        // If rd already holds one of the two values, only the other one has to be moved in
        // conditionally. With 32 bits, cmov clears the upper half even if it doesn't move.
        if (const auto result = hostOf(rd, width); result && otherwise == Otherwise::Keep && (rd == rn || rd == rm))
            return code.cmov(rd == rm ? passed : opposite(passed), *result, source(code, rd == rm ? rn : rm, other));
        load(code, scratch, rm);
        // Negation is written as ~x + 1, with lea for the addition, because neg would change the
        // flags that cmov still needs.
        if (otherwise == Otherwise::Invert || otherwise == Otherwise::Negate)
            code.not_(scratch);
        if (otherwise == Otherwise::Increment || otherwise == Otherwise::Negate)
            code.lea(scratch, memory(rax, 1));
        code.cmov(passed, scratch, source(code, rn, other));
        store(code, rd, scratch);
    });
    step.readsFlags = true;
}

void LoopTranslator::compareIf(std::uint32_t condition, std::uint32_t nzcv, Calculation calculation, unsigned width, Reg rn, Operand second)
{
    if (condition >= DecodedInst::always)
        return unsupportedOperation("compare");
    // The two ways through this code set the flags differently, so both leave them in the core
    // state: the comparison's through storeFlags, the given constant through emitSetNZCV. Later
    // steps then needn't know which way was taken.
    const Step::Flags flags = calculation == Calculation::Subtract ? Step::OfDifference : Step::OfOthers;
    Step &step = record(bitOf(rn) | bitOf(second.rm), 0, [=, this](CodeGen &) {
        CGLabel failed, end;
        // The guest's flags are read here, before the comparison overwrites them.
        code.jump(opposite(testCondition(condition)), failed);
        writeFlagsAgain(code, calculation, width, {}, rn, second);
        storeFlags(code, flags);
        code.jump(end);
        code.bind(failed);
        state.emitSetNZCV(code, nzcv);
        code.bind(end);
    });
    step.readsFlags = step.storesFlags = step.storesFlagsItself = true;
    step.flags = Step::OfOthers;
}

void LoopTranslator::conditionalSkip(std::uint32_t newCondition, CGLabel &, BranchType type)
{
    // Only keeps the condition; the call of branchImmediate for the same instruction picks it up.
    if (type != BranchType::Immediate)
        return unsupportedOperation("conditional");
    condition = newCondition;
}

void LoopTranslator::branchImmediate(bool link, std::int32_t offset)
{
    if (link)
        return unsupportedOperation("call");
    if (!condition)
        return branch(offset, 0, nullptr);
    // exchange empties "condition", so that it doesn't apply to the next branch as well.
    branch(offset, 0, [this, wanted = *std::exchange(condition, std::nullopt)](CodeGen &) { return testCondition(wanted); });
    steps.back().readsFlags = true;
}

void LoopTranslator::compareAndBranch(unsigned width, Reg rt, bool ifNonZero, std::int32_t offset)
{
    branch(offset, bitOf(rt), [=, this](CodeGen &) {
        // Sets the zero flag if the register is zero. For the zero register, comparing eax with
        // itself does so whatever eax holds.
        if (const auto host = hostOf(rt, width))
            code.test(*host, *host);
        else if (rt.id == guest::zero)
            code.cmp(eax, eax);
        else
            code.cmp(placeOf(rt, width), 0);
        return ifNonZero ? HostCondition::NotZero : HostCondition::Zero;
    });
}

void LoopTranslator::testBitAndBranch(Reg rt, std::uint32_t bit, bool ifNonZero, std::int32_t offset)
{
    branch(offset, bitOf(rt), [=, this](CodeGen &) {
        // bt copies the bit to the carry flag, so the branch tests the carry.
        code.bt(source(code, rt, rax), bit);
        return ifNonZero ? HostCondition::Carry : HostCondition::NoCarry;
    });
}

void LoopTranslator::branch(std::int32_t offset, std::uint64_t reads, std::function<HostCondition(CodeGen &)> isTaken)
{
    // The target is taken relative to this instruction. A branch to itself counts as one
    // backwards.
    const std::uint64_t from = steps.back().address, target = from + static_cast<std::uint64_t>(std::int64_t{offset});
    Step &step = record(reads, 0, [=, this](CodeGen &) {
        const bool isInside = contains(target);
        code.owe(1);
        // Without a condition there are three cases: leave the loop, go back through jumpBack, or
        // jump ahead to the label of a later step.
        if (!isTaken) {
            if (!isInside)
                return leaveTo(code, target);
            return target <= from ? jumpBack(target) : code.jump(labels[target]);
        }
        const HostCondition taken = isTaken(code);
        if (isInside && target > from)
            return code.jump(taken, labels[target]);
        // Both ways after the fork start with the same debt. It is noted here and given again to
        // the code after jumpBack, or to the code in the cold part.
        const std::int32_t debt = code.debt();
        CGLabel other;
        if (isInside) {
            // Going back takes more than a jump, so the reversed condition skips it.
            code.jumpOwing(opposite(taken), other);
            jumpBack(target);
            code.owe(debt);
            code.bindOwing(other);
        } else {
            // Leaving is moved to the cold part, so that the code which stays in the loop simply
            // runs on.
            code.jumpOwing(taken, other);
            cold.bind(other);
            cold.owe(debt);
            leaveTo(cold, target);
        }
    });
    step.target = target;
    step.isConditional = static_cast<bool>(isTaken);
}

// --- Loads and stores

void LoopTranslator::access(const Access &access, const GuestAddress &address)
{
    const unsigned total = access.bytes << access.isPair;
    const std::uint64_t values = bitOf(access.first) | (access.isPair ? bitOf(access.second) : 0), base = bitOf(address.base);
    // Writeback adds only the constant offset, so a register index doesn't go with it, and a base
    // that is also loaded or stored would have two meanings.
    if (guest::isProgramCounter(address.base.id) || (address.writeback && (values & base || address.index.id != guest::zero)))
        return unsupportedOperation("address");
    Step &step = record(base | bitOf(address.index) | (access.isStore ? values : 0), (access.isStore ? 0 : values) | (address.writeback ? base : 0),
                        [=, this](CodeGen &) { writeAccess(access, address); });
    step.accessedBytes = total;
    step.isStore = access.isStore;
    step.bytes = static_cast<std::uint8_t>(access.bytes);
    // The address may turn out to be outside the window, and then the code leaves the loop.
    step.mayLeave = true;
}

void LoopTranslator::writeAccess(const Access &access, const GuestAddress &address)
{
    const AccessCode::Window &found = *steps[current].window;
    // rdx becomes the distance of the address from the beginning of the window. Host instructions can only subtract a beginning near
    // address 0 as a constant.
    const auto isNear = [](std::uint64_t distance) { return distance + (1u << 30) < 1u << 31; };
    // With post-indexing the offset doesn't belong to the address and is added to the base only
    // later. With an offset of 16 and a window from 0x10000, the distance is 16 - 65536 = -65520,
    // which lea adds along with the base.
    const std::int32_t distance = (address.before ? address.offset : 0) - (isNear(found.first) ? static_cast<std::int32_t>(found.first) : 0);
    const HostRegister base = source(code, address.base, rdx);
    if (address.index.id == guest::zero) {
        code.lea(rdx, memory(base, distance));
    } else {
        const bool isPlainIndex = address.extend == shiftNone || address.extend == shiftLsl;
        HostRegister index = rcx;
        unsigned amount = address.extend == shiftNone ? 0 : address.amount;
        // An index that needs no extension and a shift of at most 3 can be used in its own
        // register. Others are prepared in rcx.
        if (isPlainIndex && amount <= 3)
            index = source(code, address.index, rcx);
        else
            loadOperand(code, rcx, {address.index, isPlainIndex ? shiftNone : address.extend});
        // The scale of an address ends at 8, so a shift by 4, as for 16 bytes, is written
        // separately; exchange leaves 0 for the scale below.
        if (amount > 3)
            code.shl(rcx, std::exchange(amount, 0));
        code.lea(rdx, memory(base, index, 1u << amount, distance));
    }
    if (!isNear(found.first))
        code.sub(rdx, variable(found.begin));
    // One unsigned comparison checks both ends: an address 8 below the window gives a distance of
    // 0xFFFFFFFFFFFFFFF8, which is above the length, too. No guest register has changed up to
    // here.
    code.cmp(rdx, variable(found.length));
    leaveIf(HostCondition::AboveOrEqual);
    // Tests the distance instead of the address, which relies on the window beginning at a
    // multiple of the access's size.
    if (access.isAligned && access.bytes > 1) {
        code.test(edx, access.bytes - 1);
        leaveIf(HostCondition::NotZero);
    }
    // r11 holds the host address where the first window begins. A window with the same distance
    // between guest and host is reached from there by a constant.
    HostMemory place = memory(rdx, r11, 1, static_cast<std::int32_t>(found.first - firstWindow->first));
    // Otherwise the host address of this window's beginning is loaded into rax.
    if (found.distance != firstWindow->distance || !isNear(found.first - firstWindow->first)) {
        code.mov(rax, found.first + found.distance);
        place = memory(rdx, rax, 1);
    }
    moveElement(access, access.first, place);
    // The address is in rdx by now, so the first load may replace the base register without
    // affecting the second one.
    if (access.isPair) {
        place.displacement += access.bytes;
        moveElement(access, access.second, place);
    }
    // The base moves only after the access, when the code can no longer leave the loop here.
    if (!address.writeback || !address.offset)
        return;
    if (const auto host = hostOf(address.base, 8))
        code.lea(*host, memory(*host, address.offset));
    else
        code.add(placeOf(address.base, 8), address.offset);
}

void LoopTranslator::moveElement(const Access &access, Reg reg, const HostMemory &place)
{
    // rax and rdx may hold the address, also for the second register of a pair, so only rcx and
    // xmm0 are free in here.
    const HostMemory element = place.as(access.bytes);
    if (guest::isVector(reg.id)) {
        const HostVector host = vectorOf(reg).value_or(xmm0);
        if (access.isStore && !vectorOf(reg))
            code.movdqu(xmm0, placeOf(reg, 16));
        if (access.bytes == 16)
            access.isStore ? code.movdqu(element, host) : code.movdqu(host, element);
        else
            access.isStore ? code.movs(element, host) : code.movs(host, element);
        // A load of 4 or 8 bytes has cleared the rest of the host register, so storing all 16
        // bytes gives the zeros that the guest expects.
        if (!access.isStore)
            storeVector(code, reg, host);
        return;
    }
    if (access.isStore) {
        if (reg.id == guest::zero)
            return code.mov(element, 0);
        return code.mov(element, source(code, reg, rcx).as(access.bytes));
    }
    // The value is dropped, but writeAccess has checked the address already.
    if (reg.id == guest::zero)
        return;
    const HostRegister result = destination(reg, rcx);
    // Extending to 4 bytes clears the upper half: for the byte 0x80, the register becomes
    // 0x00000000FFFFFF80; with 8 bytes it would be 0xFFFFFFFFFFFFFF80.
    if (access.signExtension)
        code.movsx(result.as(access.signExtension), element);
    else
        code.movzx(result, element);
    store(code, reg, result);
}

namespace {

constexpr std::uint32_t signExtends = 4;

// The size is log2 of the bytes, plus 4 for a load that extends the sign.
LoopTranslator::Access element(bool isStore, std::uint32_t size, bool to64, Reg reg)
{
    // A size of 5, for instance, means 2 bytes whose sign is extended, to 8 bytes with to64 and to
    // 4 without.
    return {.isStore = isStore, .bytes = 1u << (size & 3), .signExtension = size & signExtends ? to64 ? 8u : 4u : 0u, .first = reg};
}

LoopTranslator::Access pair(bool isStore, std::uint32_t size, Reg first, Reg second)
{
    // A size of 6 loads two elements of 4 bytes and extends each to 64 bits.
    LoopTranslator::Access both = element(isStore, size, true, first);
    both.second = second;
    both.isPair = true;
    return both;
}

}

void LoopTranslator::loadImmediateOffset(std::uint32_t size, Reg rt, Reg rn, bool index, std::int32_t offset, bool writeback, bool unprivileged, bool ordered)
{
    // Scalars in vector registers are moved with movs, which serves 4 and 8 bytes, so smaller ones
    // are refused.
    if (unprivileged || ordered || (guest::isVector(rt.id) && size < 2))
        return unsupportedOperation("load");
    access(element(false, size, false, rt), {.base = rn, .offset = offset, .before = index, .writeback = writeback});
}

void LoopTranslator::storeImmediateOffset(std::uint32_t size, Reg rt, Reg rn, bool index, std::int32_t offset, bool writeback, bool unprivileged, bool ordered)
{
    if (unprivileged || ordered || (guest::isVector(rt.id) && size < 2))
        return unsupportedOperation("store");
    access(element(true, size, false, rt), {.base = rn, .offset = offset, .before = index, .writeback = writeback});
}

void LoopTranslator::loadRegisterOffset(std::uint32_t size, Reg rt, Reg rn, bool, bool, Reg rm, ShiftType extend, std::uint32_t amount, bool, bool)
{
    if (guest::isVector(rt.id) && size < 2)
        return unsupportedOperation("load");
    access(element(false, size, false, rt), {.base = rn, .index = rm, .extend = extend, .amount = amount});
}

void LoopTranslator::storeRegisterOffset(std::uint32_t size, Reg rt, Reg rn, bool, bool, Reg rm, ShiftType extend, std::uint32_t amount, bool, bool)
{
    if (guest::isVector(rt.id) && size < 2)
        return unsupportedOperation("store");
    access(element(true, size, false, rt), {.base = rn, .index = rm, .extend = extend, .amount = amount});
}

void LoopTranslator::loadImmediateOffset64(std::uint32_t size, Reg rt, Reg rn, Reg writeback, bool index, std::int32_t offset, bool unprivileged,
                                           AcquireReleaseSemantic_t semantic)
{
    if (unprivileged)
        return unsupportedOperation("load");
    Access load = element(false, size, true, rt);
    // Loads on x64 aren't overtaken by later accesses, so an acquiring load needs no other
    // instruction, only the check of its alignment.
    load.isAligned = semantic != AcquireReleaseSemantic_t::None;
    access(load, {.base = rn, .offset = offset, .before = index, .writeback = writeback.id != guest::zero});
}

void LoopTranslator::storeImmediateOffset64(std::uint32_t size, Reg rt, Reg rn, Reg writeback, bool index, std::int32_t offset, bool unprivileged,
                                            AcquireReleaseSemantic_t semantic)
{
    // A release is refused, since an ordinary store of the host can still be passed by a later
    // load.
    if (unprivileged || semantic != AcquireReleaseSemantic_t::None)
        return unsupportedOperation("store");
    access(element(true, size, true, rt), {.base = rn, .offset = offset, .before = index, .writeback = writeback.id != guest::zero});
}

void LoopTranslator::loadRegisterOffset64(std::uint32_t size, Reg rt, Reg rn, Reg rm, ShiftType extend, std::uint32_t amount)
{
    access(element(false, size, true, rt), {.base = rn, .index = rm, .extend = extend, .amount = amount});
}

void LoopTranslator::storeRegisterOffset64(std::uint32_t size, Reg rt, Reg rn, Reg rm, ShiftType extend, std::uint32_t amount)
{
    access(element(true, size, true, rt), {.base = rn, .index = rm, .extend = extend, .amount = amount});
}

void LoopTranslator::loadPair64(std::uint32_t size, Reg rt, Reg rt2, Reg rn, bool index, std::int32_t offset, bool writeback, bool)
{
    access(pair(false, size, rt, rt2), {.base = rn, .offset = offset, .before = index, .writeback = writeback});
}

void LoopTranslator::storePair64(std::uint32_t size, Reg rt, Reg rt2, Reg rn, bool index, std::int32_t offset, bool writeback, bool)
{
    access(pair(true, size, rt, rt2), {.base = rn, .offset = offset, .before = index, .writeback = writeback});
}

void LoopTranslator::loadQImmediate(Reg qt, Reg rn, bool index, std::int32_t offset, bool writeback)
{
    // 16 bytes don't fit the size code of element(), which ends at 8, so the access is described
    // directly.
    access({.isStore = false, .bytes = 16, .first = qt}, {.base = rn, .offset = offset, .before = index, .writeback = writeback});
}

void LoopTranslator::storeQImmediate(Reg qt, Reg rn, bool index, std::int32_t offset, bool writeback)
{
    access({.isStore = true, .bytes = 16, .first = qt}, {.base = rn, .offset = offset, .before = index, .writeback = writeback});
}

void LoopTranslator::loadQRegisterOffset(Reg qt, Reg rn, Reg rm, ShiftType extend, std::uint32_t amount)
{
    access({.isStore = false, .bytes = 16, .first = qt}, {.base = rn, .index = rm, .extend = extend, .amount = amount});
}

void LoopTranslator::storeQRegisterOffset(Reg qt, Reg rn, Reg rm, ShiftType extend, std::uint32_t amount)
{
    access({.isStore = true, .bytes = 16, .first = qt}, {.base = rn, .index = rm, .extend = extend, .amount = amount});
}

void LoopTranslator::loadQPair(Reg qt, Reg qt2, Reg rn, bool index, std::int32_t offset, bool writeback)
{
    access({.isStore = false, .bytes = 16, .first = qt, .second = qt2, .isPair = true}, {.base = rn, .offset = offset, .before = index, .writeback = writeback});
}

void LoopTranslator::storeQPair(Reg qt, Reg qt2, Reg rn, bool index, std::int32_t offset, bool writeback)
{
    access({.isStore = true, .bytes = 16, .first = qt, .second = qt2, .isPair = true}, {.base = rn, .offset = offset, .before = index, .writeback = writeback});
}

// --- Floating point and vectors

// Leaves the loop if the host's result may not be the guest's: if it is a NaN or, with maybeTiny, the smallest normal number. That may have
// been rounded up from a tiny number, which the guest reports.
void LoopTranslator::checkScalar(HostVector result, unsigned bytes, bool maybeTiny)
{
    // Only a NaN is unordered with itself, which sets the parity flag. A NaN made by x64 has its
    // sign set, while the default NaN of A64 has not.
    if (!maybeTiny) {
        code.ucomis(result, result, bytes);
        return leaveIf(HostCondition::ParityEven);
    }
    const bool isDouble = bytes == 8;
    // Removes the sign in xmm1, so that one comparison covers both the positive and the negative
    // number. The result itself isn't changed.
    code.packed(PackedInstruction::andp, xmm1, result, variable(&state.magnitudes[isDouble]), bytes);
    code.ucomis(xmm1, variable(&state.smallestNormals[isDouble][0]).as(bytes));
    leaveIf(HostCondition::Equal); // true for a NaN, too
}

void LoopTranslator::checkVector(HostVector results, unsigned elementBytes, bool maybeTiny)
{
    const bool isDouble = elementBytes == 8;
    // The same tests for all elements at once; those that fail become all ones in xmm1.
    if (maybeTiny) {
        code.packed(PackedInstruction::andp, xmm1, results, variable(&state.magnitudes[isDouble]), elementBytes);
        code.cmpp(CodeGen::IsEqualOrUnordered, xmm1, xmm1, variable(&state.smallestNormals[isDouble]), elementBytes);
    } else {
        code.cmpp(CodeGen::IsUnordered, xmm1, results, inRegister(results, 16), elementBytes);
    }
    // One failing element is enough to leave: for the second of four floats, the mask is 0x00F0.
    // This overwrites eax.
    code.pmovmskb(eax, xmm1);
    code.test(eax, eax);
    leaveIf(HostCondition::NotZero);
}

bool LoopTranslator::hasHostArithmetic() const
{
    // The processor is asked once; the setting in the core state is read on each call.
    static const bool hasAvx = __builtin_cpu_supports("avx");
    return hasAvx && state.usesHostArithmetic;
}

void LoopTranslator::calculateFp(PackedInstruction instruction, Reg rd, Reg rn, Reg rm, FpFormat format)
{
    if (format == FpFormat::Half || !hasHostArithmetic())
        return unsupportedOperation("arithmetic");
    const unsigned bytes = format == FpFormat::Double ? 8 : 4;
    // Sums and differences that are tiny are exact, so only products and quotients can have been
    // rounded up to a normal number.
    const bool maybeTiny = instruction == PackedInstruction::mulp || instruction == PackedInstruction::divp;
    Step &step = record(bitOf(rn) | bitOf(rm), bitOf(rd), [=, this](CodeGen &) {
        // The instruction copies what is above the scalar from its first source, so n must have
        // zeros there for the result to have them.
        const HostVector n = scalarSource(code, rn, bytes, xmm0), result = vectorDestination(rd, {rn, rm}, xmm0);
        code.scalar(instruction, result, n, rm == rn ? inRegister(n, bytes) : vectorOperand(rm, bytes), bytes);
        // Must come before storeVector: if the code leaves here, rd still has its old value and
        // the guest's instruction can be done again.
        checkScalar(result, bytes, maybeTiny);
        storeVector(code, rd, result);
    });
    step.bytes = static_cast<std::uint8_t>(bytes);
    step.scalars = bitOf(rn);
    step.mayLeave = true;
}

void LoopTranslator::convertFromInteger(unsigned width, Reg rd, Reg rn, FpFormat format)
{
    if (format == FpFormat::Half || !hasHostArithmetic())
        return unsupportedOperation("conversion");
    const unsigned bytes = format == FpFormat::Double ? 8 : 4;
    record(bitOf(rn), bitOf(rd), [=, this](CodeGen &) {
        const HostVector result = vectorDestination(rd, {}, xmm0);
        // The conversion writes only the scalar and keeps the rest of the register, so that is
        // cleared first. An integer gives neither a NaN nor a tiny number, so no check follows.
        code.xorps(result, result);
        code.cvtsi2s(result, source(code, rn, with(width, rax)), bytes);
        storeVector(code, rd, result);
    }).bytes = static_cast<std::uint8_t>(bytes);
}

void LoopTranslator::fpMoveRegister(Reg rd, Reg rn, FpFormat format)
{
    if (format != FpFormat::Double)
        return unsupportedOperation("move");
    record(bitOf(rn), bitOf(rd), [=, this](CodeGen &) {
        // Copies 64 bits unchanged from or to a general register, or between two vector registers.
        if (!guest::isVector(rd.id)) {
            const HostRegister result = destination(rd, rax);
            if (const auto host = vectorOf(rn))
                code.movq(result, *host);
            else
                code.mov(result, placeOf(rn, 8));
            return store(code, rd, result);
        }
        // Each of the three ways below clears the upper half. That is why the move is written even
        // if source and result share a register.
        const HostVector result = vectorDestination(rd, {}, xmm0);
        if (!guest::isVector(rn.id))
            code.movq(result, source(code, rn, rax));
        else if (const auto host = vectorOf(rn))
            code.movq(result, *host);
        else
            code.movs(result, placeOf(rn, 8));
        storeVector(code, rd, result);
    }).bytes = 8;
}

void LoopTranslator::vectorTwoSource(VectorTwoSource operation, VectorForm form, Reg rd, Reg rn, Reg rm, MergeRegister)
{
    const unsigned bytes = form.bytesOfResult(), elementBytes = 1u << form.size;
    if (form.element != VectorElement::Float) {
        const VectorInstruction instruction = findInstruction(operation, form);
        if (instruction == VectorInstruction::none)
            return unsupportedOperation("vector");
        record(bitOf(rn) | bitOf(rm), bitOf(rd), [=, this](CodeGen &) {
            // Integer calculations can't leave the loop, so the result may go straight to rd's
            // register even if that is also a source.
            const HostVector result = vectorOf(rd).value_or(xmm0);
            code.vector(instruction, result, wholeSource(code, rn, xmm0), vectorOperand(rm, 16));
            // Both sources were calculated with all 16 bytes; a form of 8 bytes has zeros in the
            // upper half.
            if (bytes == 8)
                code.clearUpperHalf(result);
            storeVector(code, rd, result);
        }).bytes = static_cast<std::uint8_t>(bytes);
        return;
    }
    using enum VectorTwoSource;
    static const bool hasFma = __builtin_cpu_supports("fma");
    const bool isFused = operation == MultiplyAdd || operation == MultiplySubtract;
    // The last case also catches operations that have no instruction here; isKnown refuses them
    // below.
    const PackedInstruction instruction = operation == Add ? PackedInstruction::addp
        : operation == Subtract                            ? PackedInstruction::subp
        : operation == Multiply                            ? PackedInstruction::mulp
        : operation == Divide                              ? PackedInstruction::divp
        : operation == MultiplyAdd                         ? PackedInstruction::vfmadd231p
                                                           : PackedInstruction::vfnmadd231p;
    const bool isKnown = operation == Add || operation == Subtract || operation == Multiply || operation == Divide || (isFused && hasFma);
    if (!isKnown || !hasHostArithmetic() || form.size < 2 || form.shape != VectorShape::Same || bytes != 16)
        return unsupportedOperation("vector of numbers");
    // A fused operation adds to the old value of rd, so it reads that as well.
    record(bitOf(rn) | bitOf(rm) | (isFused ? bitOf(rd) : 0), bitOf(rd), [=, this](CodeGen &) {
        HostVector result = xmm0;
        if (isFused) {
            // The sum is built in xmm0 to keep rd intact until the check has passed. The first
            // factor may use xmm1, which checkVector overwrites only after the calculation.
            code.movdqu(xmm0, vectorOperand(rd, 16));
            code.fusedPacked(instruction, xmm0, wholeSource(code, rn, xmm1), vectorOperand(rm, 16), elementBytes);
        } else {
            result = vectorDestination(rd, {rn, rm}, xmm0);
            code.packed(instruction, result, wholeSource(code, rn, xmm0), vectorOperand(rm, 16), elementBytes);
        }
        // Multiplications, divisions and fused operations may round a tiny result up, so they get
        // the wider check.
        checkVector(result, elementBytes, operation != Add && operation != Subtract);
        storeVector(code, rd, result);
    }).mayLeave = true;
}
