#pragma once

#include <cstdarg>
#include <string>

namespace zq {

// Collects printf-style text.
class ZqPrintfHelper {
public:
    // Both append, and return everything since construction or the last clear(). Text beyond 4 MiB a call is cut.
    const char *printf(const char *format, ...) __attribute__((format(printf, 2, 3)));
    const char *vprintf(const char *format, std::va_list arguments) __attribute__((format(printf, 2, 0)));

    const std::string &text() const { return collected; }
    void clear() { collected.clear(); }

private:
    std::string collected;
};

} // namespace zq
