#pragma once

#include "Translator/Dovov3Decoder.h"

// Decodes the A32 instruction set. There is a routine for each encoding class of the architecture; those of one subject
// share a source file.
class QorDecoder final : public Dovov3Decoder {
public:
    explicit QorDecoder(const CoreFeatures &features) : Dovov3Decoder(features, InstructionSet::A32) {}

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
