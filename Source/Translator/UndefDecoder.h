#pragma once

#include "Translator/Decoder.h"

// Stands in for an instruction set that a core lacks: every instruction is UNDEFINED.
class UndefDecoder final : public Decoder {
public:
    UndefDecoder(const CoreFeatures &features, InstructionSet instructionSet) : Decoder(features, instructionSet) {}

private:
    void decodeInstruction() override
    {
        result.continueBlock = false;
        emit<&OpEmitter::undefinedInstruction>();
    }
};
