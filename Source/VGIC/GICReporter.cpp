/*
 * Formats printf-style messages and hands them to the reporter, after areWanted() has let their
 * severity through. log() adds the severity and the controller's number, while tell() adds a fixed
 * prefix.
 */
#include "VGIC/GICReporter.h"

#include "Framework/PrintfHelper.h"

#include <atomic>

namespace {

// Atomic, so that controllers made on different threads still get different numbers, from 0
// upwards.
std::atomic<unsigned> controllers = 0;

}

GICMessages::GICMessages(GICReporter *reporter)
    : reporter(reporter)
    , number(controllers++)
{
}

void GICMessages::log(GICSeverity severity, const char *format, ...) const
{
    if (!areWanted(severity))
        return;
    // Indexed by severity, so the order must follow the values of GICSeverity.
    constexpr const char *starts[] = {"  (TRACE)      ", "  (WARNING)    ", "  (ERROR)      "};
    zq::ZqPrintfHelper text;
    text.printf("%s : GIC%u: ", starts[static_cast<unsigned>(severity)], number);
    std::va_list arguments;
    va_start(arguments, format);
    text.vprintf(format, arguments);
    va_end(arguments);
    reporter->report(severity, text.text() + '\n');
}

void GICMessages::tell(GICSeverity severity, const char *format, ...) const
{
    if (!areWanted(severity))
        return;
    zq::ZqPrintfHelper text;
    text.printf("VGIC: ");
    std::va_list arguments;
    va_start(arguments, format);
    text.vprintf(format, arguments);
    va_end(arguments);
    reporter->report(severity, text.text());
}
