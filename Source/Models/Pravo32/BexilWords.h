#pragma once

#include "Models/Pravo32/DecoderTable.h"
#include "Translator/WordFilter.h"

#include <cstdint>
#include <optional>

// How Bexil takes instruction words that the architecture calls UNPREDICTABLE. Some are UNDEFINED; others are executed as if their fixed
// bits were right. To find the right bits, it needs files that tell instructions apart, in the directory QOR_DECODERS_CSVS_PATH.
class BexilWords final : public WordFilter {
public:
    BexilWords();

    bool admit(InstructionSet instructionSet, std::uint32_t &word) const override;

private:
    std::optional<DecoderTable> ofA32, ofT32, ofHalfwords;
};
