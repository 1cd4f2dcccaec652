#pragma once

#include "Core/CoreUnit.h"
#include "Translator/Decoder.h"

#include <cstdint>

class CoreState;

// Tells test benches how the core decodes the instruction at its PC, before the core executes it.
class PreDecoder final : public CoreUnit, Decoder::Driver {
public:
    struct Verdict {
        std::uint8_t size = 0; // 0 if no instruction can be fetched
        bool isUnpredictable = false, hasWrongFixedBits = false, isUndefined = false, accessesMemory = false;
    };

    explicit PreDecoder(CoreState &state) : state(state) {}
    Verdict decode();

    // What decode() reports; nothing at all unless isOn is set.
    bool isOn = true, tellsUnpredictable = true, tellsFixedBits = true, tellsUndefined = true, tellsAccesses = true;

private:
    bool fetch(DecodedInst &instruction, const Decoder &decoder) const;
    void noteBranchTarget(std::uint64_t) override {}
    void forEachBreakpointAt(std::uint64_t, const std::function<void(std::uint32_t id)> &) override {}
    const std::vector<DecodeCaseReport> *noteCases(std::span<const DecodeCaseReport> cases) override;

    CoreState &state;
    Verdict verdict;
};
