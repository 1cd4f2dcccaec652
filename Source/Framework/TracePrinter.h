#pragma once

#include "Framework/EventSource.h"

#include <ostream>

namespace kq {

// Without a trace tool, QV_TRACE_BYPASS makes every trace source print its events, one a line.
class TracePrinter {
public:
    // 0 prints numbers in hexadecimal; 1 does, too, but prints enumeration values by name; any other leaves out fields with numbers.
    TracePrinter(std::ostream &stream, std::int64_t format) : stream(stream), format(format) {}

    void print(EventSourceBase &source, TraceValues values);

    // Read from the environment once.
    static bool wanted();
    // The one that writes on standard error in the format of QV_TRACE_BYPASS_FORMAT (0 if that isn't set).
    static TracePrinter &instance();

private:
    std::string prefixOf(EventSourceBase &source) const; // "component.source"

    std::ostream &stream;
    const std::int64_t format;
};

} // namespace kq
