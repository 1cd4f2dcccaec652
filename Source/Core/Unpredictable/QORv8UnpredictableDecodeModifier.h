/*
 * Carries one core's overlap settings into the decoders' hooks: each override consults the
 * configuration and, through choose(), may replace the instruction being decoded.
 */
#pragma once

#include "Core/Unpredictable/QORv8UnpredictablePolicy.h"
#include "Translator/UnpredictableDecodeModifier.h"

// The architecture's own choices, behind those that the configuration has.
class QORv8UnpredictableDecodeModifier : public UnpredictableDecodeModifier {
public:
    explicit QORv8UnpredictableDecodeModifier(const QORv8UnpredictableConfiguration &configuration);

    void loadWritebackOverlap(Reg rt, Reg rn, bool &writeback) override;
    void storeWritebackOverlap() override { choose(config.storeWritebackOverlap); }
    void storeExclusiveOverlap() override { choose(config.storeExclusiveBaseOverlap); }

private:
    void choose(std::uint32_t choice);

    // Held by reference, so the configuration must outlive this object.
    const QORv8UnpredictableConfiguration &config;
};
