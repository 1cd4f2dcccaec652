#pragma once

#include "CodeGen/LoopTranslator.h"
#include "Translator/OpTranslator.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

// Finds the loops of A64 that are worth a translation of their own: branches back are counted for a while. Once a loop is translated, the
// branch that ends it leads there.
class BusyLoops final : public BusyLoopTranslator {
public:
    BusyLoops(CoreState &state, AccessCode &dataSide, LoopTranslator::FindInstruction findInstruction);

    // The routine where counting ends: it notes the loop, and goes on at "leave". Loops themselves go on as the ways say.
    void writeStub(CodeGen &code, const std::uint8_t *leave, const LoopTranslator::Ways &ways);

    // All that come to the instruction that is being translated have executed those from here on.
    std::uint64_t straightFrom = 0;
    // Counts a branch back from "end" to "begin", which has its distance at "branch", and goes on at the label.
    void writeCount(CodeGen &code, std::uint64_t begin, std::uint64_t end, std::uint8_t *branch, CGLabel &goOn);

    std::optional<Loop> take() override;
    OpEmitter &begin() override;
    std::vector<std::uint64_t> exits() override;
    void translate(TranslationHolder &holder) override;

private:
    struct Count {
        std::int32_t entries = 0;     // how often the branch came after other code than the loop, while that is watched
        std::int64_t lastBudget = 0;
        std::int32_t looks = 0; // of which each comes later than the one before
        std::uint64_t lastLook = 0; // by the instruction count
    };

    CoreState &state;
    LoopTranslator translator;
    LoopTranslator::Ways ways;
    std::array<Count, 1024> counts; // in turn: those of two loops may mix
    std::array<std::int32_t, 16384> left; // branches back until then, close together: most loops never get there
    std::uint32_t nextCount = 0;
    const std::uint8_t *stub = nullptr;
    struct {
        bool isNew = false;
        std::uint64_t begin, end;
        std::uint64_t straightFrom; // at its end
        std::uint8_t *branch; // its distance to where it leads
        std::uint32_t count;
    } found;
    bool isWorthIt = false; // a translation of the loop that was found
};
