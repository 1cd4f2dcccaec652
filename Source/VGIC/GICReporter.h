#pragma once

#include <cstdint>
#include <string>

enum class GICSeverity : std::uint8_t { Trace, Warning, Error };

// Receives the messages of an interrupt controller of version 2: mistakes of software, and a trace of accesses.
class GICReporter {
public:
    virtual ~GICReporter() = default;
    virtual bool wants(GICSeverity severity) = 0;
    virtual void report(GICSeverity severity, const std::string &text) = 0;
};

// Formats a controller's messages for its reporter, unless nobody wants them.
class GICMessages {
public:
    // The reporter may be null.
    explicit GICMessages(GICReporter *reporter);

    bool areWanted(GICSeverity severity) const { return reporter && reporter->wants(severity); }
    // Reports a line that begins with its severity and the controller's number.
    void log(GICSeverity severity, const char *format, ...) const __attribute__((format(printf, 3, 4)));
    // Reports a text that begins with "VGIC: ".
    void tell(GICSeverity severity, const char *format, ...) const __attribute__((format(printf, 3, 4)));

private:
    GICReporter *const reporter;
    const unsigned number; // counts the controllers of this process
};
