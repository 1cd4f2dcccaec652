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

// The error records of one core, as its parameters describe them.
struct ErrorRecordSettings {
    struct Record {
        std::uint64_t features = 0; // ERR<n>FR
        std::uint64_t injection = 0; // ERR<n>PFGF
        bool startsNode = false;    // the first record of a node has its features and its control register
        bool isOfCluster = false;   // all cores have the same one
        std::uint64_t miscWritable = 0, miscReset = 0; // ERR<n>MISC0
        std::uint32_t codes = 0xFF00;                  // that ERR<n>STATUS.IERR can hold
        bool hidesAddress = false;                     // ERR<n>ADDR reads as zero
    };

    std::vector<Record> records;
    bool isVersion1_1 = false;
    bool injectsAnyway = false; // said without saying anything of the records

    bool injectsFaults() const;
    // ERR<n>FR from an object that names its fields
    static std::uint64_t featuresOf(const kq::JSONValue &object);

    // Throws std::runtime_error for what no core can have; the rest is a warning. Fault injection is a feature that depends on
    // the architecture's version.
    using Warn = std::function<void(const std::string &)>;
    static ErrorRecordSettings read(const kq::ParameterMap &parameters, const std::string &instance, bool isVersion1_1, bool injectsFaults, const Warn &warn);
};

}
