#include "Translator/KestoDecoder.h"

void KestoDecoder::decodeLoadLiteral16()
{
    replaceWithUndefined();
}

void KestoDecoder::decodeLoadStoreRegister16()
{
    replaceWithUndefined();
}

void KestoDecoder::decodeLoadStoreImmediate16()
{
    replaceWithUndefined();
}

void KestoDecoder::decodeStackRelative16()
{
    replaceWithUndefined();
}

void KestoDecoder::decodePushPop16()
{
    replaceWithUndefined();
}

void KestoDecoder::decodeLoadStoreMultiple16()
{
    replaceWithUndefined();
}

void KestoDecoder::decodeLoadStoreMultiple()
{
    replaceWithUndefined();
}

void KestoDecoder::decodeLoadStoreDualExclusive()
{
    replaceWithUndefined();
}

void KestoDecoder::decodeLoadStoreSingle()
{
    replaceWithUndefined();
}
