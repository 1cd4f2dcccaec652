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
