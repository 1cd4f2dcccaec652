#pragma once

#include "Core/CoreUnit.h"
#include "Translator/Decoder.h"

#include <cstdint>

class CoreState;

// Tells test benches what the core's decoder makes of the instruction at the PC, before it is executed.
class PreDecoder final : public CoreUnit, Decoder::Driver {
public:
    struct Verdict {
        std::uint8_t size = 0; // 0: there is nothing that can be fetched
        bool isUnpredictable = false, hasWrongFixedBits = false, isUndefined = false, accessesMemory = false;
    };

    explicit PreDecoder(CoreState &state) : state(state) {}
    Verdict decode();

    // What it tells: nothing without the first
    bool isOn = true, tellsUnpredictable = true, tellsFixedBits = true, tellsUndefined = true, tellsAccesses = true;

private:
    bool fetch(DecodedInst &instruction, const Decoder &decoder) const;
    void noteBranchTarget(std::uint64_t) override {}
    void forEachBreakpointAt(std::uint64_t, const std::function<void(std::uint32_t id)> &) override {}
    const std::vector<DecodeCaseReport> *noteCases(std::span<const DecodeCaseReport> cases) override;

    CoreState &state;
    Verdict verdict;
};
