#pragma once

#include "Translator/Decoder.h"

// Stands in for an instruction set that a core lacks: every instruction is UNDEFINED.
class UndefDecoder final : public Decoder {
public:
    UndefDecoder(const CoreFeatures &features, InstructionSet instructionSet)
        : Decoder(features, instructionSet)
        , granule(instructionSet == InstructionSet::A32 ? 4 : 2)
    {
    }

    std::uint32_t fetchGranule() const override { return granule; }
    std::uint32_t instructionSize(std::uint32_t) const override { return granule; }

private:
    void decodeInstruction() override
    {
        result.continueBlock = false;
        emit<&OpEmitter::undefinedInstruction>();
    }

    const std::uint32_t granule;
};
