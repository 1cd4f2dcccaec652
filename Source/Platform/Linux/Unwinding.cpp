/*
 * Registers a DWARF frame description for a region of code, so that exceptions can pass through
 * it, and withdraws it on destruction. One rule covers the whole region, so its code must have the
 * same frame layout wherever unwinding can occur.
 */
#include "Platform/Unwinding.h"

#include <cstddef>

// Functions of the compiler's run-time library, which no header declares.
extern "C" {
void __register_frame_info(const void *table, void *links);
void *__deregister_frame_info(const void *table);
}

namespace platform {

Unwinding::Unwinding(const void *region, std::size_t size, void *const *noted)
{
    // The frame address is the pointer stored at noted, read during unwinding, plus 8 * 9 = 72.
    // Places count in units of -8 from there: the return address is at -8, rbx at -16 and r15 at
    // -72, exactly where the stored pointer points.
    enum : std::uint8_t { CfaExpression = 0x0F, Offset = 0x80, Address = 0x03, Dereference = 0x06, Add = 0x23 };
    constexpr std::uint8_t minusEight = 0x78, returnAddress = 16, expressionSize = 12, words = 9;
    constexpr std::size_t common = offsetof(decltype(table), size);
    static_assert(common % 8 == 0);
    table = {
        .commonSize = common - 4,
        .commonMark = 0,
        .version = 1,
        .augmentation = 0,
        .codeUnit = 1,
        .dataUnit = minusEight,
        .returnColumn = returnAddress,
        .findFrame = {CfaExpression, expressionSize, Address},
        .noted = noted,
        .addFrameSize = {Dereference, Add, 8 * words},
        .places = {{Offset | returnAddress, 1}, {Offset | 3, 2}, {Offset | 6, 3}, {Offset | 4, 4}, {Offset | 5, 5}, // register numbers 3, 6, 4 and 5 are rbx, rbp, rsi and rdi
                   {Offset | 12, 6}, {Offset | 13, 7}, {Offset | 14, 8}, {Offset | 15, 9}},
        .padding = {},
        .size = 4 + sizeof region + sizeof size,
        .distanceToCommon = common + 4,
        .region = region,
        .regionSize = size,
        .end = 0,
    };
    // The run-time library keeps the address of the table, not a copy, so the table must stay in
    // place until it is deregistered.
    __register_frame_info(&table, links);
}

Unwinding::~Unwinding()
{
    __deregister_frame_info(&table);
}

}
