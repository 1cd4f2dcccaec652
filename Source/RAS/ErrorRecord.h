#pragma once

#include <cstdint>

// What error records of all units have in common: their fields, what a new error makes of a record that already holds one,
// what software can clear, and whom a record interrupts.
namespace ras {

// How far an error has spread. External aborts are configured by these numbers.
enum class ErrorType : std::uint8_t { None, Uncontainable, Unrecoverable, Restartable, Recoverable, Corrected, Deferred };

// ERR<n>FR: what the records of a node can do. Fields of two bits are 0 for no, 1 for always, 2 for one enable bit in
// ERR<n>CTLR, and 3 for one for reads and one for writes.
struct Field {
    unsigned lsb, width;
    constexpr unsigned of(std::uint64_t word) const { return static_cast<unsigned>(word >> lsb & ((1u << width) - 1)); }
};
namespace feature {
constexpr Field detection{0, 2}, recoveryInterrupt{4, 2}, faultInterrupt{6, 2}, inBandResponse{8, 2}, correctedInterrupt{10, 2}, correctedCount{12, 3},
    repeatCount{15, 1}, deferredInterrupt{16, 2}, correctedOverwrite{18, 2}, injection{20, 2}, critical{22, 2}, timestamp{24, 2}, isExtended{31, 1},
    deferred{52, 1};
}

// ERR<n>STATUS
enum Status : std::uint32_t {
    AddressValid = 1u << 31,
    Valid = 1u << 30,
    Uncorrected = 1u << 29,
    InBand = 1u << 28, // the access that met the error was told
    Overflow = 1u << 27,
    MiscValid = 1u << 26,
    CorrectedMask = 3u << 24,
    CorrectedTransient = 2u << 24, // or unknown
    CorrectedPersistent = 3u << 24,
    DeferredError = 1u << 23,
    Poisoned = 1u << 22,
    KindMask = 3u << 20, // of an uncorrected error
    CriticalError = 1u << 19,
    CodeMask = 0xFFFF,
};

struct Record {
    std::uint64_t control = 0, status = 0, address = 0, misc[4] = {};
    std::uint64_t injection = 0, countdown = 0; // ERR<n>PFGCTL, ERR<n>PFGCDN
};

// The one that a record holds
ErrorType typeOf(std::uint64_t status);

// What comes of a new error in a record that holds one already.
struct Outcome {
    bool asFeaturesSay; // ERR<n>FR.CEO and CEC decide
    bool replacesSyndrome, overflows;
};
Outcome meet(ErrorType held, ErrorType arriving, bool isVersion1_1);

// Enters the error's kind; an uncorrected one stays when it was worse.
std::uint64_t withError(std::uint64_t status, ErrorType arriving, bool isPersistent);

// Software writes ones to clear an error. It can't clear parts of one that it hasn't seen.
std::uint64_t clear(std::uint64_t status, std::uint64_t ones, std::uint64_t writable, bool isVersion1_1);

// Who hears of a record; the features and the control register are those of its node.
struct Interrupts {
    bool faultHandling, errorRecovery, critical;
};
Interrupts interruptsOf(std::uint64_t status, std::uint64_t features, std::uint64_t control);
// The access that met an uncorrected error is to be told.
bool respondsInBand(std::uint64_t features, std::uint64_t control);

// Counts a corrected error in ERR<n>MISC0, in the counter for repeated ones or in the other.
std::uint64_t countCorrected(std::uint64_t misc, std::uint64_t features, bool isRepeated);
std::uint64_t counterMask(std::uint64_t features);

// ERR<n>CTLR: what can be enabled
std::uint64_t controlMask(std::uint64_t features);

}
