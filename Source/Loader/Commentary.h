#pragma once

#include <cstdarg>
#include <cstdio>

// Prints what a loader does, if the user wants to know.
struct Commentary {
    __attribute__((format(printf, 2, 3))) void operator()(const char *format, ...) const
    {
        if (!isWanted)
            return;
        std::va_list arguments;
        va_start(arguments, format);
        std::vprintf(format, arguments);
        va_end(arguments);
    }

    const bool isWanted;
};
