/*
 * Sends unconditional words to the routines for BLX and preloads; other words and classes here
 * become UNDEFINED.
 */
#include "Translator/QorDecoder.h"

void QorDecoder::decodeStatusRegister()
{
    replaceWithUndefined();
}

void QorDecoder::decodeStatusImmediateAndHints()
{
    replaceWithUndefined();
}

void QorDecoder::decodeUnconditional()
{
    if (bits(27, 25) == 0b101)
        return decodeBranchLinkExchange();
    const bool isHint = bits(27, 26) == 1 && bits(21, 20) == 1;
    // With bits 24 and 22 both clear, the word isn't taken as a preload.
    if (isHint && (bit(24) || bit(22)))
        return decodePreload();
    replaceWithUndefined();
}

void QorDecoder::decodeCoprocessorLoadStore()
{
    replaceWithUndefined();
}

void QorDecoder::decodeCoprocessorTransfer()
{
    replaceWithUndefined();
}
