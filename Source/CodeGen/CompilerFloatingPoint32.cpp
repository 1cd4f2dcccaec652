/*
 * Emits x64 code for floating-point instructions that only AArch32 has. Calculations and
 * conversions can take two paths: executeFp gets host code with a label for cases the host can't
 * settle, and an fp routine that gets the same registers as FpOperands. The host code stores its
 * result last, so a jump to that label leaves the registers as the routine must find them. Short
 * vectors run element by element in calculateShortVector, which checkNoShortVectors calls from the
 * cold code. Register transfers go straight to the register file or through state.transferBuffer.
 */
#include "CodeGen/VectorTrace.h"

#include "Bus/MemoryMapping.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/StateRuvel/DovoriaUnit.h"
#include "Features/CoreFeatures.h"
#include "Memory/DataSide/AccessCode.h"
#include "Translator/ModifiedImmediate.h"

#include <algorithm>

// Scalar floating-point instructions that only AArch32 has. Its S and D registers share the space of the vector registers: V0 holds D0 and
// D1, or S0 to S3.

using namespace x64;

// --- Calculations

void Compiler::fpMultiplyThenAdd(bool negateAddend, bool subtract, Reg rd, Reg rn, Reg rm, FpFormat format)
{
    const FpRoutines *const routines[2][2] = {{&fp::multiplyThenAdd, &fp::multiplyThenSubtract},
                                              {&fp::negatedMultiplyThenAdd, &fp::negatedMultiplyThenSubtract}};
    const FpRoutine routine = (*routines[negateAddend][subtract])[format];
    // rd is both the addend and the destination, so it must keep its old value until the final
    // store.
    const FpOperands operands{.d = placeOf(rd), .n = placeOf(rn), .m = placeOf(rm), .a = placeOf(rd)};
    if (format == FpFormat::Half)
        return callFpRoutine(code, routine, operands);
    // The format's value is used as the binary logarithm of its size: 2 gives 4 bytes, 3 gives 8.
    const unsigned bytes = 1u << static_cast<unsigned>(format);
    executeFp(routine, operands, [&](CGLabel &fails) {
        const HostMemory n = element(rn, bytes), m = element(rm, bytes);
        code.movs(xmm0, n);
        code.scalar(PackedInstruction::mulp, xmm0, xmm0, m, bytes);
        // The product is rounded and checked on its own before the addition, so this must not
        // become a fused operation, which rounds once.
        checkResult(xmm0, bytes, true, fails);
        code.movzx(rcx, element(rd, bytes));
        // Flips the top bit, bit 31 or 63, as an integer. Unlike a subtraction from zero, this
        // negates a zero too.
        if (negateAddend) {
            code.mov(rax, std::uint64_t{1} << (8 * bytes - 1));
            code.xor_(rcx, rax);
        }
        code.movq(xmm1, rcx);
        code.packed(subtract ? PackedInstruction::subp : PackedInstruction::addp, xmm1, xmm0, bytes);
        checkResult(xmm1, bytes, false, fails);
        storeScalar(rd, xmm1, bytes);
    });
}

// Stores the flags of a floating-point comparison in FPSCR, from the host's flags.
void Compiler::storeFpscrFlags()
{
    // As N, Z, C and V in bits 31 to 28: less sets N, equal sets Z and C, greater sets C. The mask
    // keeps the other 28 bits.
    constexpr std::uint32_t less = 8u << 28, equal = 6u << 28, greater = 2u << 28, others = 0x0FFFFFFF;
    // Starts with greater and replaces it as the host's flags demand. The moves between the
    // conditional moves leave those flags alone; the AND and OR change them and so must come last.
    code.mov(eax, greater);
    code.mov(ecx, equal);
    code.cmov(HostCondition::Equal, eax, ecx);
    code.mov(ecx, less);
    // Carry is tested after Equal, so its value wins if both flags are set.
    code.cmov(HostCondition::Carry, eax, ecx);
    code.and_(variable(&state.fpscrStatus), others);
    code.or_(variable(&state.fpscrStatus), eax);
}

// --- Conversions

void Compiler::fpConvertHalf(FpHalfConversion conversion, Reg rd, Reg rn, bool upperHalf)
{
    using enum FpHalfConversion;
    const bool fromHalf = conversion == ToSingle || conversion == ToDouble;
    const std::function<void(CGLabel &)> convert = [&](CGLabel &fails) {
        HostMemory half = element(fromHalf ? rn : rd, 2);
        // Halves are two bytes, so the upper one lies 2 bytes further on, in the source or in the
        // destination.
        half.displacement += upperHalf ? 2 : 0;
        if (fromHalf) {
            const unsigned bytes = conversion == ToSingle ? 4 : 8;
            convertFromHalf(half, bytes, fails);
            return storeScalar(rd, xmm0, bytes);
        }
        convertToHalf(element(rn, 4), fails);
        code.movq(rcx, xmm0);
        // Writes 16 bits only, so the other half of the destination register is kept.
        code.mov(half, cx);
    };
    // The host's conversion instructions know halves and singles only. Narrowing a double by way
    // of a single would round twice, so FromDouble passes no host code. The routine gets the
    // position of the half as a bit offset in integerBits.
    executeFp(fp::halfConversions[static_cast<unsigned>(conversion)],
              {.d = placeOf(rd), .n = placeOf(rn), .integerBits = static_cast<std::uint8_t>(upperHalf ? 16 : 0)},
              hostHasHalves() && (fromHalf || conversion == FromSingle) ? convert : nullptr);
}

// Converts in place between a number and an integer of 16 or 32 bits whose lowest fractionBits
// bits are the fraction. With 8 fraction bits, the integer 384 stands for 1.5.
void Compiler::fpConvertFixed(bool toFixed, std::uint32_t bits, bool isSigned, Reg rd, std::uint32_t fractionBits, FpFormat format)
{
    const FpRoutines &routines = (toFixed ? fp::toFixedInPlace : fp::fromFixedInPlace)[bits == 32][isSigned];
    const FpOperands operands{.d = placeOf(rd), .n = placeOf(rd), .rounding = static_cast<std::uint8_t>(toFixed ? towardsZero : toNearest),
                              .fractionBits = static_cast<std::uint8_t>(fractionBits)};
    if (format == FpFormat::Half)
        return callFpRoutine(code, routines[format], operands);
    const unsigned bytes = 1u << static_cast<unsigned>(format);
    executeFp(routines[format], operands, [&](CGLabel &fails) {
        if (!toFixed) {
            const HostMemory integer = element(rd, bits / 8);
            // Extended to 64 bits, an unsigned 32-bit integer is also positive for the host's
            // signed conversion.
            isSigned ? code.movsx(rcx, integer) : code.movzx(rcx, integer);
            // The conversion writes only the low part of xmm0; clearing it first avoids a
            // dependency on its old value.
            code.xorps(xmm0, xmm0);
            code.cvtsi2s(xmm0, rcx, bytes);
            multiplyByPowerOfTwo(xmm0, -static_cast<int>(fractionBits), bytes);
            return storeScalar(rd, xmm0, bytes);
        }
        // The host converts a number if its exponent shows that it fits the integer. For unsigned integers the sign is compared as well, so
        // that a routine gets the negative numbers.
        const unsigned bias = bytes == 8 ? 1023 : 127, fraction = bytes == 8 ? 52 : 23;
        const HostRegister pattern = rax.as(bytes);
        code.mov(pattern, element(rd, bytes));
        // Doubling pushes the sign out, and the shift below is one bit longer to match. For
        // unsigned integers the sign stays above the exponent and makes any negative number, even
        // -0, exceed the limit.
        if (isSigned)
            code.add(pattern, pattern);
        code.shr(pattern, fraction + isSigned);
        // For a signed 16-bit integer with 8 fraction bits, a single's limit is 127 + 16 - 1 - 8 =
        // 134, so numbers below 128 in magnitude pass. Exactly -128 would fit but goes to the
        // routine. Infinities and NaNs have the highest exponent and fail as well.
        code.cmp(eax, bias + bits - isSigned - fractionBits);
        code.jump(HostCondition::AboveOrEqual, fails);
        code.movs(xmm0, element(rd, bytes));
        multiplyByPowerOfTwo(xmm0, static_cast<int>(fractionBits), bytes);
        // The 64-bit result has room for every unsigned 32-bit integer.
        code.cvtts2si(rcx, xmm0, bytes);
        // Fills the whole S or D register, so a 16-bit result arrives there sign- or
        // zero-extended.
        code.mov(element(rd, bytes), rcx.as(bytes));
    });
}

// --- System registers

namespace {

struct ShortVectorCalculation {
    const FpRoutines *routine = nullptr; // null: the operand is only moved
    bool hasTwoSources = false;
};

// Picks the routine from the opcode bits. Bits 23, 21 and 20 form the operation: 0 to 4 have two
// sources, with bit 6 choosing the column. Otherwise, bit 6 clear means an immediate move, and
// bits 16 and 7 choose among move, absolute value, negation and square root.
ShortVectorCalculation findCalculation(std::uint32_t instruction)
{
    const FpRoutines *const ofTwo[][2] = {{&fp::multiplyThenAdd, &fp::multiplyThenSubtract}, {&fp::negatedMultiplyThenAdd, &fp::negatedMultiplyThenSubtract},
                                          {&fp::fpMultiply, &fp::fpNegatedMultiply}, {&fp::fpAdd, &fp::fpSubtract}, {&fp::fpDivide, nullptr}};
    const FpRoutines *const ofOne[][2] = {{nullptr, &fp::fpAbsolute}, {&fp::fpNegate, &fp::fpSquareRoot}};
    const bool bit6 = instruction >> 6 & 1, bit7 = instruction >> 7 & 1;
    const std::uint32_t operation = (instruction >> 21 & 4) | (instruction >> 20 & 3), extension = instruction >> 16 & 15;
    if (operation < std::size(ofTwo))
        return {ofTwo[operation][bit6], true};
    return {bit6 ? ofOne[extension & 1][bit7] : nullptr, false};
}

// Executes an instruction on short vectors, whose length software sets in FPSCR, element by element. A vector stays in its bank of
// registers: after the last one comes the first. Registers in the banks of S0, D0 and D16 are scalars.
void QUORIN_HOST_CALL calculateShortVector(CoreState *core, std::uint32_t instruction)
{
    const bool isDouble = instruction >> 8 & 1, isImmediate = (instruction & 0x00B00040) == 0x00B00000;
    const unsigned words = isDouble ? 2 : 1, bank = isDouble ? 4 : 8;
    // The extra bit is the lowest of an S number but the highest of a D number: field 4 with the
    // bit set is S9 or D20.
    const auto numberAt = [=](unsigned low, unsigned extra) {
        const std::uint32_t number = instruction >> low & 15, bit = instruction >> extra & 1;
        return isDouble ? number | bit << 4 : number << 1 | bit;
    };
    const auto isScalar = [=](unsigned reg) { return reg / bank % 4 == 0; };
    unsigned d = numberAt(12, 22), n = numberAt(16, 7), m = numberAt(0, 5);
    const std::uint32_t control = static_cast<FloatingPointState *>(core)->getFpscr();
    // FPSCR holds the length minus one in bits 16 to 18. A scalar destination makes the whole
    // instruction scalar, whatever the length is.
    const unsigned length = isScalar(d) ? 1 : (control >> 16 & 7) + 1, stride = control >> 20 & 3 ? 2 : 1;
    // With a stride of 2, S14 is followed by S8: 8 + (14 + 2) % 8.
    const auto advance = [=](unsigned reg) { return reg / bank * bank + (reg + stride) % bank; };
    // A scalar m serves every element again. The first source has no such rule and advances in any
    // bank.
    const bool repeatsSource = isScalar(m);
    const auto [routine, hasTwoSources] = findCalculation(instruction);
    constexpr auto layout = CoreState::RegisterLayout::AArch32;
    const std::uint64_t constant = expandFloatImmediate((instruction >> 12 & 0xF0) | (instruction & 15), 32 * words);
    for (unsigned element = 0; element < length; ++element) {
        // Places count words, so D3 is at place 6.
        const auto placeOf = [=](unsigned reg) { return static_cast<std::uint8_t>(reg * words); };
        // Routines with one source read it from n, while the instruction encodes it in the field
        // of m.
        if (routine)
            (*routine)[isDouble ? FpFormat::Double : FpFormat::Single](
                core, {.d = placeOf(d), .n = placeOf(hasTwoSources ? n : m), .m = placeOf(m), .a = placeOf(d), .merged = placeOf(d)});
        else if (isDouble)
            core->writeDRegister(d, isImmediate ? constant : core->readDRegister(m, layout), layout);
        else
            core->writeSRegister(d, isImmediate ? static_cast<std::uint32_t>(constant) : core->readSRegister(m, layout), layout);
        d = advance(d);
        n = advance(n);
        m = repeatsSource ? m : advance(m);
    }
    // The compiled code leaves at the next instruction after this call, so the IT state has to
    // advance here.
    core->asCoreStateRuvel()->advanceItState();
}

}

// Writes a check whether software has asked for short vectors in FPSCR. If it has, a routine executes the instruction; on cores without
// short vectors it is UNDEFINED then.
void Compiler::checkNoShortVectors()
{
    // The length is in bits 16 to 18 and the stride in bits 20 and 21. If the control mask admits
    // none of them, no check is emitted.
    constexpr std::uint32_t lengthAndStride = 0x370000;
    if (!(state.fpscrControlMask & lengthAndStride))
        return;
    CGLabel shortVectors;
    code.test(variable(&state.fpscrControl), lengthAndStride);
    code.jump(HostCondition::NotZero, shortVectors);
    cold.bind(shortVectors);
    if (!state.features.floatingPointLevel())
        return raise(cold, hostRoutine<&CoreState::raiseUndefinedInstruction>, currentSize);
    storePosition(cold, currentPc);
    cold.callHost(&calculateShortVector, core(), currentOpcode);
    state.emitLoadSchedulerWords(cold, isA64());
    // Leaves instead of returning to the main path, where the code of the same instruction would
    // execute it a second time.
    leaveAt(cold, nextPc());
}

namespace {

// The numbers are those of the instruction's register field. Fpinst and Fpinst2 must stay
// successive, because their difference serves as an index.
enum FpSystemRegister : std::uint32_t { Fpsid = 0, Fpscr = 1, Mvfr2 = 5, Mvfr1 = 6, Mvfr0 = 7, Fpexc = 8, Fpinst = 9, Fpinst2 = 10 };

}

void Compiler::readFpSystemRegister(Reg rt, std::uint32_t number)
{
    const CoreFeatures &features = state.features;
    switch (number) {
    case Fpscr:
        if (guest::isProgramCounter(rt.id)) { // only the condition flags, which aren't among the host's
            code.mov(ecx, variable(&state.fpscrStatus));
            return state.emitStoreNZCV(code, ecx);
        }
        state.emitLoadFpscr(code, ecx);
        break;
    case Fpexc: code.mov(ecx, variable(&state.fpexc)); break;
    // The identification registers are put into the code as constants when it is compiled.
    case Fpsid: code.mov(ecx, features.fpsid); break;
    case Mvfr0: code.mov(ecx, features.mvfr0); break;
    case Mvfr1: code.mov(ecx, features.mvfr1); break;
    case Mvfr2: code.mov(ecx, features.mvfr2); break;
    case Fpinst:
    case Fpinst2:
        code.callHost(hostRoutine<&DovoriaUnit::readInstruction>, ruvel().find<DovoriaUnit>(), number - Fpinst);
        code.mov(ecx, eax);
        break;
    default: code.mov(ecx, 0);
    }
    store(rt, ecx);
}

// Numbers not handled here, such as Fpsid, leave the registers unchanged.
void Compiler::writeFpSystemRegister(std::uint32_t number, Reg rt)
{
    FloatingPointState *const unit = &state;
    load(r12d, rt);
    if (number == Fpscr)
        callUnit(hostRoutine<&FloatingPointState::writeFpscr>, unit, r12d);
    else if (number == Fpexc)
        callUnit(hostRoutine<&FloatingPointState::writeFpexcMasked>, unit, r12d);
    else if (number == Fpinst || number == Fpinst2)
        code.callHost(hostRoutine<&DovoriaUnit::writeInstruction>, ruvel().find<DovoriaUnit>(), r12d, number - Fpinst);
}

// --- Loads and stores of successive registers. They access words, whose addresses must always be aligned.

void Compiler::transferFpRegisters(bool load, std::uint32_t size, Reg first, std::uint32_t count, GuestAddress address)
{
    // D registers are accessed as two words each: two of them make 4 units of 4 bytes. The count
    // must be at least 1, as count - 1 is used below.
    const unsigned bytes = 1u << size, unit = std::min(bytes, 4u), units = count * bytes / unit;
    const auto registerAt = [&](std::uint32_t i) { return Reg{first.id + i}; };
    // A load that fails writes nothing. In big-endian memory, the upper word of a D register comes first.
    const bool swapsWords = state.bigEndianData && size == 3;
    const bool areAdjacent = vectorAddress(registerAt(count - 1)) == vectorAddress(first) + (count - 1) * bytes;
    // Memory and registers can exchange data directly only if no value needs changing on the way.
    // Halves, swapped words and traced loads pass through the buffer, where moveRegisters handles
    // them one by one.
    const bool isDirect = areAdjacent && size != 1 && !swapsWords && !(load && isFpTraced());
    std::byte *const memory = isDirect ? vectorAddress(first) : state.transferBuffer;
    const HostRegister value = rcx.as(bytes);
    const auto moveRegisters = [&] {
        HostMemory inBuffer = variable(state.transferBuffer).as(bytes);
        for (std::uint32_t i = 0; i < count; ++i, inBuffer.displacement += bytes) {
            if (load)
                code.movzx(rcx, inBuffer);
            else
                loadElementValue(rcx, registerAt(i));
            // Rotating by 32 bits exchanges the words: 0x1111111122222222 becomes
            // 0x2222222211111111. The same step serves both directions.
            if (swapsWords)
                code.rol(rcx, 32);
            if (load)
                storeElementValue(registerAt(i), rcx);
            else
                code.mov(inBuffer, value);
        }
    };

    CGLabel abort;
    formAddress(address);
    beginAccess(CoreState::IsOfVector | (load ? 0u : CoreState::IsStore), swapsWords ? unit : bytes, swapsWords ? units : count);
    // Makes a mask of count ones from the first register on: three registers from number 4 give 7
    // << 4 = 0x70. Shifting 2 by count - 1 also works for 32 registers, where shifting 1 by 32
    // would be undefined.
    if (load && count > 1)
        reportLoadedRegisters(size == 3 ? 'D' : 'S', ((2u << (count - 1)) - 1) << first.number());
    // A store fills the buffer before the access, a load empties it afterwards, so that an abort
    // skips the register writes.
    if (!load && !isDirect)
        moveRegisters();
    // Must follow moveRegisters, which overwrites rcx. The address is a constant in the code,
    // which ties that code to this state.
    code.mov(rcx, memory);
    if (load)
        accessCode.emitReadElements(unit, units, DataAccessKind::Normal, code, abort, qx::AccessFlags::aligned, false);
    else
        accessCode.emitWriteElements(unit, units, DataAccessKind::Normal, code, abort, qx::AccessFlags::aligned);
    if (load && !isDirect)
        moveRegisters();
    reportAccess(memory);
    finishAddress(address);
    abortAt(abort);
}
