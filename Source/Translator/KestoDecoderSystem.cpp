#include "Translator/KestoDecoder.h"

void KestoDecoder::decodeProcessorState16()
{
    replaceWithUndefined();
}

void KestoDecoder::decodeHalt16()
{
    replaceWithUndefined();
}

void KestoDecoder::decodeBreakpoint16()
{
    replaceWithUndefined();
}

void KestoDecoder::decodeControl()
{
    replaceWithUndefined();
}

void KestoDecoder::decodeCoprocessor()
{
    replaceWithUndefined();
}

void KestoDecoder::decodeHint(std::uint32_t)
{
    replaceWithUndefined();
}
