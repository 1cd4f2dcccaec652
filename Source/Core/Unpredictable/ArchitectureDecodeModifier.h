#pragma once

#include "Core/Unpredictable/ArchitecturePolicy.h"
#include "Translator/UnpredictableDecodeModifier.h"

// Decides what UNPREDICTABLE instructions do, by a list of choices: first those of the core's model, then those that most cores share. The
// functions here are for the three cases that parameters decide.
class ArchitectureDecodeModifier : public UnpredictableDecodeModifier {
public:
    explicit ArchitectureDecodeModifier(const ArchitectureChoices &configuration);

    void loadWritebackOverlap(Reg rt, Reg rn, bool &writeback) override;
    void storeWritebackOverlap() override { applyChoice(config.storeWritebackOverlap); }
    void storeExclusiveOverlap() override { applyChoice(config.storeExclusiveBaseOverlap); }

private:
    void applyChoice(std::uint32_t parameter);

    const ArchitectureChoices &config;
};
