#include "Translator/TranslationHolder.h"

void TranslationHolder::reset()
{
    entries.code.fill(nullptr);
    translated.reset();
    continuation.clear();
    releaseAll();
}
