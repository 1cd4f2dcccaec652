#include "Translator/KestoDecoder.h"

void KestoDecoder::decodeDataProcessingShiftedRegister()
{
    replaceWithUndefined();
}

void KestoDecoder::decodeDataProcessingModifiedImmediate()
{
    replaceWithUndefined();
}

void KestoDecoder::decodeDataProcessingPlainImmediate()
{
    replaceWithUndefined();
}

void KestoDecoder::decodeDataProcessingRegister()
{
    replaceWithUndefined();
}

void KestoDecoder::decodeMultiply()
{
    replaceWithUndefined();
}

void KestoDecoder::decodeLongMultiplyAndDivide()
{
    replaceWithUndefined();
}
