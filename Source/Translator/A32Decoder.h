#pragma once

#include "Translator/AArch32Decoder.h"

// Decodes the A32 instruction set. Each encoding class of the architecture has a function; related ones share a source file.
class A32Decoder final : public AArch32Decoder {
public:
    explicit A32Decoder(const CoreFeatures &features) : AArch32Decoder(features, InstructionSet::A32) {}

private:
    // --- Top level
    void decodeInstruction() override;
    void expectUnconditional() override;
    BranchType branchType() const;
    bool cameWithVersion7() const;
    void decodeConditional();
    void decodeMultiplyAndExtraLoadStore();
    void decodeMiscellaneous();

    // --- Data processing
    void decodeDataProcessing();
    void decodeMoveWide();
    void decodeMultiply();
    void decodeHalfwordMultiply();
    void decodeCountLeadingZeros();
    void decodeSaturatingAddSubtract();
    void decodeChecksum();
    void decodeMedia();
    void decodeParallelAddSubtract();
    void decodePackExtendSaturate();
    void decodeSignedMultiplyAndDivide();
    void decodeBitfield();

    // --- Branches and exceptions
    void decodeBranch();
    void decodeBranchExchange();
    void decodeBranchLinkExchange();
    void decodeSupervisorCall();
    void decodeExceptionGeneration(); // HLT, BKPT, HVC, SMC
    void decodeExceptionReturn();

    // --- Loads and stores
    void decodeExtraLoadStore();
    void decodeSynchronization(); // exclusive and ordered accesses
    void decodeSwap();
    void decodeLoadStoreWordByte();
    void decodeLoadStoreMultiple();
    void decodePreload();
    GuestAddress shiftedAddress() const; // with a constant or a shifted register as its offset

    // --- System
    void decodeStatusRegister();
    void decodeStatusImmediateAndHints();
    void decodeUnconditional();
    void decodeProcessorState(); // CPS, SETEND, SETPAN
    void decodeMemoryHintsAndBarriers();
    void decodeReturnState(); // RFE, SRS
};
