#include "Core/Unpredictable/QORv8UnpredictableDecodeModifier.h"

void QORv8UnpredictableDecodeModifier::choose(std::uint32_t choice)
{
    if (choice == 1)
        replaceWith(Replacement::Undefined);
    else if (choice == 2)
        replaceWith(Replacement::NoOperation);
}

void QORv8UnpredictableDecodeModifier::loadWritebackOverlap(Reg rt, Reg rn, bool &writeback)
{
    choose(config.loadWritebackOverlap);
    if (config.loadWritebackOverlap == 0 && rt == rn)
        writeback = false;
}
