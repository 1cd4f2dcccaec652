#pragma once

#include "CodeGen/LoopTranslator.h"
#include "Translator/OpTranslator.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

// Finds the loops of A64 code that are worth a translation of their own. Ordinary translations count their branches back; once such a loop
// is translated as a whole, the branch at its end leads there.
class BusyLoops final : public BusyLoopTranslator {
public:
    BusyLoops(CoreState &state, AccessCode &accessCode, LoopTranslator::FindInstruction findInstruction);

    // Writes the routine that translated code jumps to when a loop was counted often enough: it notes the loop, and leaves translated code
    // by "leave". Translated loops will use the stubs in "ways" when they end.
    void writeStub(CodeGen &code, const std::uint8_t *leave, const LoopTranslator::Ways &ways);

    // The address from which on code has run straight to the instruction that is being translated: nothing enters in between.
    std::uint64_t straightFrom = 0;
    // Writes code that counts a branch back from "end" to "begin" and goes on at the label. "branch" is where the host's jump has its
    // distance, which is changed once the loop has a translation.
    void writeCount(CodeGen &code, std::uint64_t begin, std::uint64_t end, std::uint8_t *branch, CGLabel &goOn);

    std::optional<Loop> take() override;
    OpEmitter &begin() override;
    std::vector<std::uint64_t> exits() override;
    void translate(TranslationHolder &holder) override;

private:
    struct Count {
        std::int32_t entries = 0;     // how often the loop was entered from other code while it was watched
        std::int64_t lastBudget = 0;
        std::int32_t looks = 0; // how often the loop has been judged; each time takes more branches than the one before
        std::uint64_t lastLook = 0; // instruction count when it was judged last
    };

    CoreState &state;
    LoopTranslator translator;
    LoopTranslator::Ways ways;
    std::array<Count, 1024> counts; // given to loops in turn: two loops may share one
    // How many branches back are left until the loop is watched. Most loops never get there, so these numbers are apart from the rest, to
    // fill few cache lines.
    std::array<std::int32_t, 16384> left;
    std::uint32_t nextCount = 0;
    const std::uint8_t *stub = nullptr;
    struct {
        bool isNew = false;
        std::uint64_t begin, end;
        std::uint64_t straightFrom; // for the branch at the loop's end
        std::uint8_t *branch; // where the host's jump has its distance
        std::uint32_t count;
    } found;
    bool isWorthIt = false; // whether the loop that was found gets a translation
};
