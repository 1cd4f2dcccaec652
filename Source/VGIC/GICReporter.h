#pragma once

#include <cstdint>
#include <string>

enum class GICSeverity : std::uint8_t { Trace, Warning, Error };

// Hears from an interrupt controller of version 2 what software does wrong, and what each access does.
class GICReporter {
public:
    virtual ~GICReporter() = default;
    virtual bool wants(GICSeverity severity) = 0;
    virtual void report(GICSeverity severity, const std::string &text) = 0;
};

// What a controller tells its reporter. Texts are only made if they are wanted.
class GICMessages {
public:
    // The reporter may be null.
    explicit GICMessages(GICReporter *reporter);

    bool areWanted(GICSeverity severity) const { return reporter && reporter->wants(severity); }
    // A line that begins with its severity and the controller's number
    void log(GICSeverity severity, const char *format, ...) const __attribute__((format(printf, 3, 4)));
    // A text that begins with "VGIC: "
    void tell(GICSeverity severity, const char *format, ...) const __attribute__((format(printf, 3, 4)));

private:
    GICReporter *const reporter;
    const unsigned number; // of the controller in this process
};
