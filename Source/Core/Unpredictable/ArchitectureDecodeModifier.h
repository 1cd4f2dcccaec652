#pragma once

#include "Core/Unpredictable/ArchitecturePolicy.h"
#include "Translator/UnpredictableDecodeModifier.h"

// The architecture's own choices for UNPREDICTABLE instructions. Those of the configuration come first.
class ArchitectureDecodeModifier : public UnpredictableDecodeModifier {
public:
    explicit ArchitectureDecodeModifier(const ArchitectureChoices &configuration);

    void loadWritebackOverlap(Reg rt, Reg rn, bool &writeback) override;
    void storeWritebackOverlap() override { applyChoice(config.storeWritebackOverlap); }
    void storeExclusiveOverlap() override { applyChoice(config.storeExclusiveBaseOverlap); }

private:
    void applyChoice(std::uint32_t choice);

    const ArchitectureChoices &config;
};
