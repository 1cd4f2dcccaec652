#pragma once

#include "Models/Pravo32/DecoderTable.h"
#include "Translator/WordFilter.h"

#include <cstdint>
#include <optional>

// What Bexil makes of words that the architecture calls UNPREDICTABLE: some are UNDEFINED, and in others the bits that should have
// a value have it. For the latter, the directory that QOR_DECODERS_CSVS_PATH names has files that tell instructions apart.
class BexilWords final : public WordFilter {
public:
    BexilWords();

    bool admit(InstructionSet instructionSet, std::uint32_t &word) const override;

private:
    std::optional<DecoderTable> ofA32, ofT32, ofHalfwords;
};
