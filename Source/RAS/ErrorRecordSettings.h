#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

namespace kq {
class JSONValue;
class ParameterMap;
}

namespace ras {

// The error records of one core, as parameters describe them.
struct ErrorRecordSettings {
    struct Record {
        std::uint64_t features = 0; // ERR<n>FR
        std::uint64_t injection = 0; // ERR<n>PFGF
        bool startsNode = false;    // the first record of a node; only this one has ERR<n>FR and ERR<n>CTLR
        bool isOfCluster = false;   // all cores share one record
        std::uint64_t miscWritable = 0, miscReset = 0; // ERR<n>MISC0
        std::uint32_t codes = 0xFF00;                  // writable bits of ERR<n>STATUS.IERR
        bool hidesAddress = false;                     // ERR<n>ADDR reads as zero
    };

    std::vector<Record> records;
    bool isVersion1_1 = false;
    bool injectsAnyway = false; // no parameter describes the records, but the core has fault injection

    bool injectsFaults() const;
    // The value of ERR<n>FR, from an object with its fields
    static std::uint64_t featuresOf(const kq::JSONValue &object);

    // Reads the parameters. Throws std::runtime_error if they are impossible, and warns of smaller mistakes.
    // hasFaultInjection: whether the core has it, by the architecture's version or its own parameter
    using Warn = std::function<void(const std::string &)>;
    static ErrorRecordSettings read(const kq::ParameterMap &parameters, const std::string &instance, bool isVersion1_1, bool hasFaultInjection, const Warn &warn);
};

}
