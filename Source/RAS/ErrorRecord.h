#pragma once

#include <cstdint>

// What error records of all units have in common: their fields, how a new error changes a record that holds one already, what software can
// clear, and which interrupts a record causes.
namespace ras {

// How far an error has spread. Parameters for external aborts use these numbers.
enum class ErrorType : std::uint8_t { None, Uncontainable, Unrecoverable, Restartable, Recoverable, Corrected, Deferred };

// ERR<n>FR: features of a node's records. Fields of two bits mean 0: missing, 1: always on, 2: one enable bit in ERR<n>CTLR, 3: one for
// reads and one for writes.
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
    InBand = 1u << 28, // the access that met the error got an error response
    Overflow = 1u << 27,
    MiscValid = 1u << 26,
    CorrectedMask = 3u << 24,
    CorrectedTransient = 2u << 24, // also if it isn't known
    CorrectedPersistent = 3u << 24,
    DeferredError = 1u << 23,
    Poisoned = 1u << 22,
    KindMask = 3u << 20, // type of an uncorrected error
    CriticalError = 1u << 19,
    CodeMask = 0xFFFF,
};

struct Record {
    std::uint64_t control = 0, status = 0, address = 0, misc[4] = {};
    std::uint64_t injection = 0, countdown = 0; // ERR<n>PFGCTL, ERR<n>PFGCDN
};

// The type of the error in a record
ErrorType typeOf(std::uint64_t status);

// The effect of a new error on a record that holds one already.
struct Outcome {
    bool asFeaturesSay; // depends on ERR<n>FR.CEO and CEC
    bool replacesSyndrome, overflows;
};
Outcome meet(ErrorType held, ErrorType arriving, bool isVersion1_1);

// Adds the new error's type to the status. Of two uncorrected errors, the more severe type stays.
std::uint64_t withError(std::uint64_t status, ErrorType arriving, bool isPersistent);

// Clears errors for which software writes ones. Errors that it can't have seen stay.
std::uint64_t clear(std::uint64_t status, std::uint64_t ones, std::uint64_t writable, bool isVersion1_1);

// The interrupts that a record causes. "features" and "control" are the registers of its node.
struct Interrupts {
    bool faultHandling, errorRecovery, critical;
};
Interrupts interruptsOf(std::uint64_t status, std::uint64_t features, std::uint64_t control);
// Whether an access that meets an uncorrected error gets an error response.
bool respondsInBand(std::uint64_t features, std::uint64_t control);

// Adds 1 to a counter in ERR<n>MISC0: there is one for repeated corrected errors, and one for all others.
std::uint64_t countCorrected(std::uint64_t misc, std::uint64_t features, bool isRepeated);
std::uint64_t counterMask(std::uint64_t features);

// The writable bits of ERR<n>CTLR
std::uint64_t controlMask(std::uint64_t features);

}
