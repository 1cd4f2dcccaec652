#include "Translator/TranslationHolder.h"

#include "Translator/BranchTargets.h"

bool TranslationHolder::hasNewExclusives() const
{
    return !hasExclusives && hasExclusiveAccesses(instructionSet, guestCode->bytes.data());
}

void TranslationHolder::reset()
{
    for (std::size_t unit = translated._Find_first(); unit < units; unit = translated._Find_next(unit))
        entries.code[unit] = 0;
    translated.reset();
    continuation.clear();
    sideBranches = {};
    openBranches.clear();
    writtenInstructions = 0;
    releaseAll();
}
