#include "Framework/PrintfHelper.h"

#include <algorithm>
#include <cstdio>

namespace zq {

const char *ZqPrintfHelper::printf(const char *format, ...)
{
    std::va_list arguments;
    va_start(arguments, format);
    vprintf(format, arguments);
    va_end(arguments);
    return collected.c_str();
}

const char *ZqPrintfHelper::vprintf(const char *format, std::va_list arguments)
{
    constexpr int longest = 0x440000;
    std::va_list again;
    va_copy(again, arguments);
    int length = std::min(std::vsnprintf(nullptr, 0, format, arguments), longest);
    if (length > 0) {
        std::size_t old = collected.size();
        collected.resize(old + length);
        std::vsnprintf(collected.data() + old, length + 1, format, again);
    }
    va_end(again);
    return collected.c_str();
}

} // namespace zq
