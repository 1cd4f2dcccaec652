#pragma once

#include "Translator/AArch32Decoder.h"

struct OvalinInstruction;
enum class OvalinChoice : std::uint8_t;

// Decodes the T32 instruction set, and Kestrix, which differs in some 16-bit instructions. It also follows IT blocks: an IT instruction
// makes up to four instructions after it conditional.
class T32Decoder final : public AArch32Decoder {
public:
    T32Decoder(const CoreFeatures &features, InstructionSet instructionSet) : AArch32Decoder(features, instructionSet) {}

private:
    // --- Top level
    void decodeInstruction() override;
    void expectUnconditional() override { notInItBlock(); }
    void decodeEncoding();
    bool isUndefinedInDebugState() const;
    struct Pattern {
        std::uint32_t mask, value;
    };
    bool matchesAny(std::initializer_list<Pattern> patterns) const;
    BranchType branchType() const; // what kind of branch the instruction is if its condition holds; trace tools are told of skipped ones, too
    bool cameWithVersion7() const; // whether earlier cores lack the instruction

    // --- The M profile
    bool isMProfile() const { return features.profile == CoreFeatures::MProfile; }
    bool isVersion6M() const { return isMProfile() && features.architectureVersion == ArchitectureVersion::V6; }
    // M-profile cores without the instructions that version 7 added: those of version 6, and of the baseline (variant 1) of version 8
    bool isBaselineM() const { return isMProfile() && (features.architectureVersion == ArchitectureVersion::V6 || features.mProfileVariant == 1); }
    bool hasInstructionMProfile() const; // for 32-bit instructions
    void decodeSpecialRegister();
    bool hasSpecialRegister(std::uint32_t number) const;
    void decodeInterruptMasks16();
    // SG, the only instruction at which Non-secure software can enter Secure memory
    bool isGateway() const { return word == 0xE97FE97F; }
    bool decodeVersion8M(); // false if the instruction isn't one of these
    void decodeBranchToState16();

    // --- Version 8.1 of the M profile
    bool isSecureM() const { return features.hasSecurityExtension && !state.nonSecure; }
    bool decodeOvalin(); // instructions of version 8.1 of the M profile; false if it isn't one of these
    // Whether the instruction is a floating-point calculation, on a core that has vectors but no floating-point unit: such a core can only
    // move, load and store the registers.
    bool lacksCalculation() const;
    // The coprocessor is 10 or 11, or 9 for half precision.
    bool namesFloatingPoint() const { return bits(11, 9) == 5 || (features.hasFp16 && bits(11, 8) == 9); }
    bool hasGroup(const OvalinInstruction &instruction) const;
    OvalinChoice checkOvalin(const OvalinInstruction &instruction) const;
    bool decodeSignature(); // pointer authentication; false if the instruction doesn't belong to it
    void leaveItBlock();    // where an instruction is UNPREDICTABLE in an IT block, some cores end the block and execute it
    void decodeVector(const OvalinInstruction &instruction);
    // VMSR and VMRS of VPR and others that came with version 8.1; false if the instruction isn't one of these
    bool decodeVectorStatus();
    // CSEL and its like, CLRM, VSCCLRM, and VLDR and VSTR of status registers
    void decodeSelectClearAndStatus(const OvalinInstruction &instruction);
    void decodeLoop(const OvalinInstruction &instruction);

    void decodeExternalCoprocessor();
    bool isWide() const { return word >> 16; } // has 32 bits

    // --- IT blocks
    bool inItBlock() const { return current.itState & 15; }
    bool moreInItBlock() const { return current.itState & 7; }
    // Whether the instruction loads or stores this register and a lower one: only then can an interrupt have stopped it at this register.
    // Floating-point registers of 32 bits count in pairs.
    bool canHaveStoppedAt(std::uint32_t number) const;
    void notInItBlock();  // reports the instruction as UNPREDICTABLE if it is in an IT block
    void lastInItBlock(); // the same, unless it is the last one of its block
    void decodeIfThen();
    bool isDisabledInItBlock() const; // whether software can forbid the instruction in IT blocks (SCTLR.ITD)

    // --- One halfword
    void decode16();
    void decodeShiftAddMoveCompare16();
    void decodeDataProcessing16();
    void decodeHighRegisters16();
    void decodeBranchExchange16();
    void decodeLoadLiteral16();
    void decodeLoadStoreRegister16();
    void decodeLoadStoreImmediate16();
    void decodeStackRelative16(); // loads, stores and addresses
    void decodeMiscellaneous16();
    void decodeExtend16();
    void decodeReverse16();
    void decodeCompareAndBranch16();
    void decodePushPop16();
    void decodeProcessorState16();
    void decodeHalt16();
    void decodeBreakpoint16();
    void decodeLoadStoreMultiple16();
    void decodeKestrix16();
    void branchToHandler(bool link, std::uint32_t handler);
    void changeToKestrix(bool enters); // ENTERX and LEAVEX
    void decodeConditionalBranch16();
    void decodeSupervisorCall16();
    void decodeBranch16();

    // --- Two halfwords. Bit numbers count in both together, the first on top.
    void decode32();
    void decodeLoadStoreMultiple();
    void decodeLoadStoreDualExclusive();
    void decodeSynchronization();
    void decodeTableBranch();
    void decodeDataProcessingShiftedRegister();
    void decodeDataProcessingModifiedImmediate();
    void decodeDataProcessingPlainImmediate();
    void decodeDataProcessing(const ShifterOperand &operand);
    void checkStackPointer(DataOperation operation, bool setFlags, Reg rd, Reg rn, const ShifterOperand &operand);
    void decodeSaturateAndBitfield();
    void decodeBranchesAndControl();
    void decodeBranch();
    void decodeConditionalBranch();
    void branchIf(std::uint32_t condition, std::int32_t offset);
    void decodeControl();
    void decodeStatusRegister();
    void decodeBranchToJ(); // BXJ
    void decodeProcessorStateAndHints();
    void decodeExceptionReturn();
    void decodeDebugChangeState();
    void decodeExceptionGeneration(); // HVC, SMC, UDF
    void decodeLoadStoreSingle();
    void decodeDataProcessingRegister();
    void decodeExtend();
    void decodeParallelAddSubtract();
    void decodeMiscellaneous();
    void decodeMultiply();
    void decodeLongMultiplyAndDivide();
};
