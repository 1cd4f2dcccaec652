#pragma once

#include "Translator/Decoder.h"
#include "Translator/UnpredictableDecodeModifier.h"

// What the decoders of A32 and T32 have in common: operands, conditions, and the floating-point and vector instructions, which both sets
// encode almost alike. A 32-bit T32 word has its first halfword on top.
class AArch32Decoder : public Decoder {
protected:
    using Op = OpEmitter;
    using Unpredictable = UnpredictableDecodeModifier;
    using Decoder::Decoder;

    static constexpr Reg pc{guest::pc32}, sp{guest::r13}, lr{guest::r14};

    // --- Operands. An address relative to the PC counts from the PC rounded down to a word: baseField() gives that in place of the PC.
    Reg field(unsigned high, unsigned low) const { return {bits(high, low)}; }
    Reg baseField(unsigned high, unsigned low) const
    {
        const Reg reg = field(high, low);
        return reg == pc ? Reg{guest::pc64} : reg;
    }
    static bool isPc(Reg reg) { return guest::isProgramCounter(reg.id); }

    // The operand of an instruction that shifts by a constant. An amount of 0 means 32 bits to the right, or a rotation through the carry
    // flag.
    static ShifterOperand shifted(Reg rm, std::uint32_t type, std::uint32_t amount);
    static ShifterOperand shiftedByRegister(Reg rm, std::uint32_t type, Reg rs)
    {
        return {.rm = rm, .shift = static_cast<ShiftType>(shiftLsl + type), .rs = rs};
    }

    // --- Calculations. Most can't have the PC as their result: it then goes to these temporary registers, and is lost unless the core's
    // choice for the UNPREDICTABLE case takes it from there.
    static constexpr std::uint32_t lostResult = guest::temporary0, lostUpperResult = guest::temporary0 + 1;
    void checkOperands(Reg &rd, Reg rn, Reg rm, Reg ra = {});
    void checkLongOperands(Reg &rdLo, Reg &rdHi, Reg rn, Reg rm);
    // Returns the zero register if the accumulator is the PC, which means that there is none.
    Reg accumulator(unsigned high, unsigned low) const
    {
        const Reg reg = field(high, low);
        return reg == pc ? Reg{} : reg;
    }
    void extractBitfield(bool isSigned, Reg rd, Reg rn, std::uint32_t lsb, std::uint32_t widthMinus1);
    void insertBitfield(Reg rd, Reg rn, std::uint32_t lsb, std::uint32_t msb);
    void reverseBytes(Reg rd, Reg rm);
    void reverseBytesInHalfwords(Reg rd, Reg rm);
    void reverseBytesOfSignedHalfword(Reg rd, Reg rm);
    void reverseBits(Reg rd, Reg rm);
    void updateChecksum(bool castagnoli, std::uint32_t size, Reg rd, Reg rn, Reg rm);

    // --- Conditions. The instruction is skipped when its condition fails.
    void beginConditional(std::uint32_t condition, BranchType branch);
    // Reasons to trap an instruction on vectors, as in FloatingPointState::fpAccessTrapWord
    static constexpr std::uint32_t vectorAccess = 0x1FFE2;
    void setBranchClass() { result.instructionClass = unconditional ? DecodeResult::Branch : DecodeResult::ConditionalBranch; }
    void endBlockIfPc(Reg reg)
    {
        if (isPc(reg))
            endBlock();
    }

    // --- Loads and stores. Both sets have the bits for indexing, the sign of an offset and writeback at the same places.
    struct Transfer {
        bool isLoad;
        std::uint32_t size; // log2 of the bytes, plus 4 to extend the sign
        Reg rt;
        GuestAddress address;
        bool unprivileged = false;
        bool ordered = false;
    };
    GuestAddress indexedAddress(std::uint32_t offset) const;
    std::int32_t signedOffset(std::uint32_t offset) const { return static_cast<std::int32_t>(bit(23) ? offset : -offset); }
    void queueTransfer(const Transfer &);
    void checkStackLimit(Reg base, std::int32_t offset);
    // In Kestrix code, an access with a null pointer as its base calls a handler instead.
    void checkNotNull(Reg base)
    {
        if (instructionSet == InstructionSet::Kestrix && !isPc(base))
            emit<&Op::nullPointerCheck>(base);
    }
    void queueDualTransfer(bool isLoad, Reg rt, Reg rt2, GuestAddress address);
    void queueMultipleTransfer(Reg rn, std::uint32_t list, bool writeback, bool userOrReturn);
    void queueMultipleTransfer(bool isLoad, Reg rn, std::uint32_t list, std::int32_t lowest, std::int32_t writeback, bool userOrReturn = false);
    // size is the log2 of the bytes. If the second register isn't the zero register, two words are accessed.
    void queueLoadExclusive(std::uint32_t size, Reg rt, Reg rt2, std::int32_t offset, bool acquire);
    void queueStoreExclusive(std::uint32_t size, Reg status, Reg rt, Reg rt2, std::int32_t offset, bool release);
    enum class Preload { Data, DataForWrite, Instruction };
    void queuePreload(Preload, const GuestAddress &address);

    // --- System instructions
    void decodeHint(std::uint32_t hint);
    void decodeBarrier(); // and CLREX
    void decodeHalt(std::uint32_t immediate, std::uint32_t semihostingImmediate);
    void decodeHypervisorCall(std::uint32_t immediate);
    void decodeSecureMonitorCall(std::uint32_t immediate);
    void readStatusRegister(Reg rd, std::uint32_t selector);
    // Queues the checks that writing the register needs.
    void beginStatusWrite(std::uint32_t selector);
    // CPS: sets or clears the masks of some of A, I and F, changes the mode, or both.
    void changeProcessorState(std::uint32_t imod, std::uint32_t interrupts, bool changesMode, std::uint32_t mode);
    void setEndianness(bool big);
    // Whether divisions by zero can be trapped: by SCTLR.DZ, which only cores of version 7 without security states have, or by CCR of the M
    // profile
    bool canTrapDivisions() const { return features.profile == CoreFeatures::MProfile || (features.architectureVersion == ArchitectureVersion::V7 && !features.hasSecurityExtension); }
    void setPrivilegedAccessNever(bool on);
    void decodeReturnFromException(bool before, bool increment);
    void decodeStoreReturnState(bool before, bool increment);
    // Access to system registers. Both sets encode it alike.
    void decodeCoprocessor();

    // --- UNPREDICTABLE cases are reported, and decoding continues.
    // Called for instructions that can't be conditional.
    virtual void expectUnconditional() = 0;
    void report(Unpredictable::Case kind, std::uint32_t value1 = 0, std::uint32_t value2 = 0)
    {
        if (modifier)
            modifier->recordCase(kind, value1, value2);
    }
    // Adds a check whether a hypervisor traps BXJ, which is possible in version 7.
    void checkBranchToJ(Reg target)
    {
        constexpr std::uint32_t exceptionClass = 0x0Au << 26, longInstruction = 1 << 25;
        if (features.hasEL2 && features.architectureVersion < ArchitectureVersion::V8)
            emitCheck<&Op::branchToJTrapCheck>(exceptionClass | longInstruction | conditionSyndrome() | target.number());
    }
    void checkNotPc(Unpredictable::Field operand, Reg reg, Unpredictable::Case kind = Unpredictable::PcOperand)
    {
        if (isPc(reg))
            report(kind, operand);
    }
    // For registers that can't be the stack pointer in the M profile, nor in T32 before version 8
    void checkNotStackPointer(Unpredictable::Field operand, Reg reg)
    {
        if (reg == sp && (features.profile == CoreFeatures::MProfile || (instructionSet != InstructionSet::A32 && features.architectureVersion < ArchitectureVersion::V8)))
            report(Unpredictable::R13Operand, operand);
    }
    void checkGeneral(Unpredictable::Field operand, Reg reg)
    {
        checkNotPc(operand, reg);
        checkNotStackPointer(operand, reg);
    }
    // What the core's choice for the reported cases is. Without any, the instruction is UNDEFINED; see UnpredictableDecodeModifier.
    bool hasChoice() const { return modifier && modifier->hasChoice(); }
    bool isExecuted() const { return modifier && modifier->isExecuted(); }
    bool isRewritten() const { return modifier && modifier->isRewritten(); }
    bool isDropped() const { return modifier && modifier->isDropped(); }
    void checkDifferent(Unpredictable::Field operand1, Reg reg1, Unpredictable::Field operand2, Reg reg2)
    {
        if (reg1 == reg2)
            report(Unpredictable::RegisterOverlap, operand1, operand2);
    }

    // --- Floating point and Advanced SIMD. T32 words are converted to the A32 form, which only differs in the highest byte.
    // Returns false if the instruction is none of these. Nothing has been queued then.
    bool decodeExtension();
    // VMOV only needs the registers, even if the core can't calculate with the format
    bool copiesFpRegister() const { return (word & 0xFFBF0ED0) == 0xEEB00A40; }

private:
    static constexpr std::uint32_t bankedRegister = 1 << 5; // flag in selectors of status registers: see Operations.inc

    void decodeCoprocessorTransfer();
    void decodeCoprocessorPairTransfer();
    void decodeDebugChannelLoadStore();
    std::uint32_t commonSyndrome(std::uint32_t exceptionClass) const;
    std::uint32_t transferSyndrome(std::uint32_t exceptionClass) const;

    // --- Floating point and Advanced SIMD
    // Registers by their number in the instruction. Its highest bit (D registers) or lowest bit (S registers) is in a field of its own.
    Reg dRegister(unsigned highest, unsigned low) const { return {guest::d0 + (bits(highest, highest) << 4 | bits(low + 3, low))}; }
    Reg sRegister(unsigned lowest, unsigned low) const { return {guest::s0 + (bits(low + 3, low) << 1 | bits(lowest, lowest))}; }
    Reg dd() const { return dRegister(22, 12); }
    Reg dn() const { return dRegister(7, 16); }
    Reg dm() const { return dRegister(5, 0); }
    Reg sd() const { return sRegister(22, 12); }
    Reg sn() const { return sRegister(7, 16); }
    Reg sm() const { return sRegister(5, 0); }
    // For half-precision instructions and those of version 8, which can't be conditional in T32.
    void checkNotInItBlock()
    {
        if (instructionSet != InstructionSet::A32 && current.itState & 15)
            report(Unpredictable::InItBlock);
    }
    // Rounding modes of instructions that choose them by two bits
    static constexpr std::uint32_t namedRoundings[] = {4, 0, 1, 2};
    static bool isOdd(Reg reg) { return reg.number() % 2; }
    static bool isUpperD(Reg reg) { return guest::isInClass(reg.id, guest::d0 + 16, 16); }
    void checkExtensionAccess(std::uint32_t reasons);

    // --- Scalar floating point
    void decodeFloatingPointDataProcessing();
    void decodeFloatingPointOther(FpFormat format, Reg d, Reg m);
    void decodeFpHalfConversion(FpFormat format);
    void decodeFpUnconditional();
    void decodeSelect(FpFormat format);
    void decodeMaxMinNumber(FpFormat format);
    void decodeInsertExtractHalf();
    void decodeRoundDirected(FpFormat format);
    void decodeConvertDirected(FpFormat format);
    bool hasFormat(FpFormat format) const;
    Reg fpRegister(FpFormat format, unsigned extension, unsigned low) const;
    void checkFpAccess(std::initializer_list<Reg> registers);
    void checkFpCalculation(std::initializer_list<Reg> registers);

    // --- Advanced SIMD
    VectorForm vectorForm(VectorElement element, std::uint32_t size, VectorShape shape = VectorShape::Same) const;
    bool isMispaired(std::initializer_list<Reg> registers) const;
    std::uint32_t decodeFloatSize(bool isHalf);
    std::uint32_t floatSizeField() const;
    void queueVectorOneSource(VectorOneSource operation, const VectorForm &form);
    void queueVectorTwoSource(VectorTwoSource operation, const VectorForm &form, Reg d, Reg n, Reg m);
    void decodeAdvancedSimdDataProcessing();
    void decodeThreeRegistersSameLength();
    void decodeVectorThreeSameFloat();
    void decodeThreeRegistersDifferentLengths();
    void decodeTwoRegistersAndScalar();
    void decodeHashThreeRegisters();
    void decodeVectorExtract();
    void decodeVectorTableLookup();
    void decodeVectorDuplicate();
    void decodeOneRegisterAndModifiedImmediate();
    void decodeTwoRegistersAndShift();
    void decodeVectorFixedPoint();
    void decodeTwoRegistersMiscellaneous();
    void decodeVectorIntegerOneSource();
    void decodeVectorComparisonWithZero();
    void decodeVectorRearrangement();
    void decodeVectorConversion();
    void decodeElementStructureLoadStore();

    // --- Instructions without a condition, which later versions have added. Most are in AArch32DecoderVectorExtra.cpp.
    void decodeUnconditionalExtension();
    void decodeComplexAddMultiply();
    void decodeComplexMultiplyByElement();
    void decodeFpMultiplyLong(bool byScalar);
    void decodeDotProduct();
    void decodeDotProductByElement();
    void decodeMatrixMultiplication();

    // --- Transfers between floating-point registers and memory or general registers
    void decodeExtensionRegisterLoadStore();
    void decodeFpRegisterPair();
    void decodeCoreExtensionTransfer();
    void decodeElementTransfer();
    void decodeDuplicateRegister();
    void decodeFpSystemRegister();
};
