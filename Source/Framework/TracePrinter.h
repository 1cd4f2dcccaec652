#pragma once

#include "Framework/EventSource.h"

#include <ostream>

namespace kq {

// Without a trace tool, QV_TRACE_BYPASS makes every trace source print its events, one a line.
class TracePrinter {
public:
    // 0 prints numbers in hexadecimal, 1 prints the names of enumeration values, any other leaves numbers out.
    TracePrinter(std::ostream &stream, std::int64_t format) : stream(stream), format(format) {}

    void print(EventSourceBase &source, TraceValues values);

    // Read from the environment once.
    static bool wanted();
    // The one that writes on standard error in the format of QV_TRACE_BYPASS_FORMAT.
    static TracePrinter &instance();

private:
    std::string prefixOf(EventSourceBase &source) const;

    std::ostream &stream;
    const std::int64_t format;
};

} // namespace kq
