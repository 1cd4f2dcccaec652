#include "CodeGen/ConditionFlags.h"

// Erases code that has stored condition flags when other instructions replace them before anything reads them.

void ConditionFlags::replace(bool setsNZ, bool setsCarry, bool setsOverflow)
{
    if (code.cursor() != endOfUnread)
        unread.clear();
    std::erase_if(unread, [&](const Stored &stored) {
        const bool isDead = setsNZ && setsCarry >= stored.carry && setsOverflow >= stored.overflow;
        if (isDead)
            code.erase(stored.begin, stored.end);
        return isDead;
    });
}

void ConditionFlags::payTime()
{
    const bool areUnread = code.cursor() == endOfUnread;
    pass([&] { code.pay(); });
    if (areUnread)
        endOfUnread = code.cursor();
}
