/*
 * Makes the loads and stores of these classes UNDEFINED, whatever their fields say, so no memory
 * operation is emitted.
 */
#include "Translator/QorDecoder.h"

void QorDecoder::decodeExtraLoadStore()
{
    replaceWithUndefined();
}

void QorDecoder::decodeSynchronization()
{
    replaceWithUndefined();
}

void QorDecoder::decodeSwap()
{
    replaceWithUndefined();
}

void QorDecoder::decodeLoadStoreWordByte()
{
    replaceWithUndefined();
}

void QorDecoder::decodeLoadStoreMultiple()
{
    replaceWithUndefined();
}
