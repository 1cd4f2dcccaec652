#pragma once

#include "Translator/Decoder.h"

// Decodes the A64 instruction set. Each encoding class of the architecture has a function; related ones share a source file.
class A64Decoder final : public Decoder {
public:
    explicit A64Decoder(const CoreFeatures &features) : Decoder(features, InstructionSet::A64) {}

private:
    // The syndrome of a trapped floating-point or vector instruction, in the layout of ESR.
    static constexpr std::uint32_t trappedVectorAccess = 0x1FE00000;

    // A general register by its number in the instruction. 31 is the zero register, for generalOrSp() the stack pointer.
    static Reg general(std::uint32_t number) { return {number == 31 ? guest::zero : guest::x0 + number}; }
    static Reg generalOrSp(std::uint32_t number) { return {number == 31 ? guest::sp : guest::x0 + number}; }
    Reg rd() const { return general(bits(4, 0)); }
    Reg rt() const { return general(bits(4, 0)); }
    Reg rn() const { return general(bits(9, 5)); }
    Reg rm() const { return general(bits(20, 16)); }
    Reg ra() const { return general(bits(14, 10)); }
    Reg baseRegister() const { return generalOrSp(bits(9, 5)); }
    bool is64Bit() const { return bit(31); }

    // Queues one of two operations: the first if the instruction works on W registers, the second for X registers.
    template <auto Operation32, auto Operation64, class... Arguments> void emitSized(Arguments &&...arguments)
    {
        if (is64Bit())
            emit<Operation64>(std::forward<Arguments>(arguments)...);
        else
            emit<Operation32>(std::forward<Arguments>(arguments)...);
    }

    // --- Top level
    void decodeInstruction() override;
    BranchTargetValidity branchTargetValidity() const override;
    void decodeDataProcessingImmediate();
    void decodeBranchesAndSystem();
    void decodeLoadsAndStores();
    void decodeDataProcessingRegister();
    bool isUndefinedInDebugState() const;

    // The bits that should all be 0, or all 1; otherwise the instruction is reported as UNPREDICTABLE.
    void expectZero(unsigned high, unsigned low);
    void expectOnes(unsigned high, unsigned low);
    // For instructions that aren't allowed in a transaction: adds a check that makes an active transaction fail, for this cause.
    void failTransaction(std::uint64_t cause, const char *instruction);

    // --- Data processing with a constant
    void decodePcRelativeAddress();
    void decodeAddSubtractImmediate();
    void decodeAddSubtractWithTags();
    void decodeLogicalImmediate();
    void decodeMoveWide();
    void decodeBitfield();
    void decodeExtract();

    // --- Data processing with registers
    void decodeLogicalShiftedRegister();
    void decodeAddSubtractShiftedRegister();
    void decodeAddSubtractExtendedRegister();
    void queueAddSubtract(Reg rd, Reg rn, Reg rm, ShiftType shift, std::uint32_t amount);
    void decodeAddSubtractWithCarry();
    void decodeRotateRightIntoFlags();
    void decodeSetFlags();
    void decodeConditionalCompare();
    void decodeConditionalSelect();
    void decodeDataProcessingOneSource();
    void decodePointerAuthentication();
    void decodeDataProcessingTwoSource();
    void decodeDataProcessingThreeSource();

    // --- Scalar floating point
    void decodeFloatingPoint();
    bool decodeFpFormat(FpFormat &format);
    // The register in the field that begins at this bit: a D register for doubles, otherwise an S register
    Reg fpRegister(unsigned low) const;
    void decodeFpCompare();
    void decodeFpConditionalCompare();
    void decodeFpConditionalSelect();
    void decodeFpDataProcessingTwoSource();
    void decodeFpDataProcessingThreeSource();
    void decodeFpImmediate();
    void decodeFpDataProcessingOneSource();
    void decodeFpPrecisionConversion();
    void decodeFpFixedPointConversion();
    void decodeFpIntegerConversion();

    // --- Vectors and single elements of them
    bool isScalar() const { return bit(28); }
    Reg vd() const { return {guest::v0 + bits(4, 0)}; }
    Reg vn() const { return {guest::v0 + bits(9, 5)}; }
    Reg vm() const { return {guest::v0 + bits(20, 16)}; }
    VectorForm vectorForm(VectorElement element, std::uint32_t size, VectorShape shape = VectorShape::Same) const;
    bool isVectorOfOne(std::uint32_t size) const; // a single 64-bit element, which is UNDEFINED
    void checkVectorAccess(bool allowedWhileStreaming = false);
    void decodeVector();

    MergeRegister mergeRegister(VectorTwoSource operation, const VectorForm &form) const; // gives the bits above a scalar result (FPCR.NEP)
    void queueVectorThreeSame(VectorTwoSource operation, const VectorForm &form);
    void decodeVectorThreeSame();
    void decodeVectorThreeSameHalf();
    void decodeVectorThreeSameFloat(std::uint32_t size);
    void decodeVectorThreeDifferent();
    void decodeVectorThreeSameExtra();

    bool mayMergeScalar() const; // whether the destination can keep its bits above a scalar result (FPCR.NEP)
    void queueVectorOneSource(VectorOneSource operation, const VectorForm &form);
    void decodeVectorTwoRegisters();
    void decodeVectorTwoRegistersHalf();
    void decodeVectorFloatOneSource(std::uint32_t size);
    void decodeVectorPrecisionConversion();
    void decodeVectorAcrossLanes();
    void decodeScalarPairwise();

    void queueVectorByElement(VectorTwoSource operation, const VectorForm &form, std::uint32_t elementSize);
    void decodeVectorByElement();
    void decodeMixedProductByElement();
    void decodeVectorCopy();
    void decodeVectorPermute();
    void decodeVectorExtract();
    void decodeVectorTableLookup();
    void decodeVectorModifiedImmediate();
    void decodeVectorShiftByImmediate();

    // --- Cryptography
    bool hasCryptography(std::uint32_t index) const;
    void decodeCryptographyWithOneSource();
    void decodeCryptographyWithTwoSources();
    void decodeCryptographyWithThreeSources();

    // --- Branches and exceptions
    void decodeBranchImmediate();
    void decodeCompareAndBranch();
    void decodeTestAndBranch();
    void decodeConditionalBranch();
    // Notes the condition and the target. The caller queues the branch itself.
    void noteConditionalBranch(std::uint32_t condition, std::int32_t offset);
    void decodeBranchToRegister();
    void decodeAuthenticatedBranch();
    void decodeExceptionReturn();
    void decodeExceptionGeneration();
    void decodeHalt();

    // --- System instructions
    void decodeSystem();
    void decodeProcessStateWrite();
    void writeProcessState(std::uint64_t mask, std::uint64_t value, const char *name = nullptr);
    void decodeTransactionQuery();
    void decodeBarrier();
    void decodeLegacyTagBlock(); // in encodings from before memory tagging was final
    void decodeSystemRegister();
    void decodeHint();
    void decodeWaitForEvent(bool withTimeout);
    void decodeWaitForInterrupt(bool withTimeout);
    std::uint32_t waitWithTimeoutSyndrome(bool isWfe) const;

    // --- Loads and stores
    struct Access;
    bool decodeFloatingPointAccess();
    void decodeLoadLiteral();
    void decodeLoadStoreUnscaledAndIndexed();
    void decodeLoadStoreUnsignedImmediate();
    void decodeLoadStoreImmediate(std::int32_t offset, bool index, bool writeback, bool unprivileged);
    void decodeLoadStoreRcpcUnscaled();
    void decodeLoadStoreRegisterOffset();
    void queueLoadStoreImmediate(const Access &access, std::int32_t offset, bool index, bool writeback, bool unprivileged,
                                 AcquireReleaseSemantic_t ordering);
    void decodeLoadStorePair();
    void decodeVectorStructures();
    void decodeVectorStructure();
    void decodeVectorElementStructure();
    void decodeLoadStoreExclusive();
    void decodeExclusive();
    void decodeAtomicMemoryOperation();
    void decodeSwapAndSpecialLoads();
    void decode64ByteAccess();
    void decodeLoadRegisterPac();
    void decodeLoadStoreMemoryTags();
    void decodeLegacyMemoryTags(); // as decodeLegacyTagBlock()
    void decodeMemoryCopySet();
    void queuePrefetch(std::int32_t offset, Reg base);
    void reportOverlap(std::uint32_t field1, std::uint32_t field2); // two fields (Overlap::Rn ...) name the same register: UNPREDICTABLE
};
