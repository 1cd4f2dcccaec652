#include "Models/PravoM/UnprivilegedDebugger.h"

#include <algorithm>
#include <iterator>

using enum UnprivilegedView;

// Sorted by offset. Accesses between the rows are refused.
static constexpr struct {
    std::uint32_t first, last;
    UnprivilegedView view;
} places[] = {
    // Instrumentation trace: only privileged code writes its privileges, its control and its lock.
    {0x0000, 0x0E3C, Open}, {0x0E40, 0x0E40, WritesIgnored}, {0x0E44, 0x0E7C, Open}, {0x0E80, 0x0E80, WritesIgnored},
    {0x0E84, 0x0FAC, Open}, {0x0FB0, 0x0FB0, WritesIgnored}, {0x0FB4, 0x0FFC, Open},
    // Watchpoints, breakpoints, performance monitors
    {0x1000, 0x110C, Open}, {0x1FBC, 0x1FFC, Open}, {0x2000, 0x21FC, Open}, {0x2FBC, 0x2FFC, Open}, {0x3000, 0x3FFC, Open},
    {0x5FC8, 0x5FC8, Open},
    // System control
    {0xE004, 0xE004, Open}, {0xE008, 0xE01C, Hidden}, {0xE100, 0xE5EC, Hidden}, {0xECFC, 0xED00, Open}, {0xED04, 0xED10, Hidden},
    {0xED14, 0xED14, WritesRefused}, {0xED18, 0xED2C, Hidden}, {0xED30, 0xED30, Open}, {0xED34, 0xED3C, Hidden}, {0xED40, 0xED84, Open},
    {0xED88, 0xEDE8, Hidden}, {0xEDF0, 0xEE00, Open}, {0xEE04, 0xEE04, Hidden}, {0xEE08, 0xEE08, Open}, {0xEF00, 0xEF00, Hidden}, {0xEF34, 0xEF3C, Hidden},
    {0xEF40, 0xEF58, Open}, {0xEF5C, 0xEF60, Hidden}, {0xEF64, 0xEF78, Open}, {0xEFB8, 0xEFFC, Open},
    // Trace port
    {0x40000, 0x40FAC, Open}, {0x40FB8, 0x40FFC, Open},
};

UnprivilegedView viewOfUnprivilegedDebugger(std::uint32_t offset)
{
    constexpr std::uint32_t systemControl = 0xE000, nonSecureAlias = 0x2E000, pageSize = 0x1000;
    if (offset - nonSecureAlias < pageSize)
        offset -= nonSecureAlias - systemControl;
    offset &= ~3u;
    const bool isMaskOfWatchpoint = offset >= 0x1020 && offset <= 0x110C && offset & 4;
    const auto found = std::ranges::find_if(places, [&](const auto &place) { return offset >= place.first && offset <= place.last; });
    return found == std::end(places) || isMaskOfWatchpoint ? Refused : found->view;
}
