#pragma once

#include "Bus/RegisterFrame.h"
#include "RAS/ErrorRecord.h"

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

namespace cp {
class SerializationInterface;
}

// The error records of an M-profile core, which software finds in memory. The core's memories never have errors by themselves: records
// contain errors that a platform reports, and values that software or a debugger writes.
class ErrorRecordsM {
public:
    static constexpr std::uint32_t mostRecords = 56;

    // The features of each record (ERR<n>FR); 0 for those that don't exist.
    struct Configuration {
        std::vector<std::uint64_t> features;
        std::uint64_t implemented = 0; // records that exist, a bit for each
        // The external interrupts for fault handling, error recovery, and critical errors
        std::array<std::optional<std::uint32_t>, 3> interrupts{};
    };
    explicit ErrorRecordsM(const Configuration &configuration)
        : configuration(configuration)
        , records(configuration.features.size())
    {
    }

    // Recorded errors survive: after a reset that an error has caused, software is to find it.
    void reset(bool isPowerOn);
    void serialize(cp::SerializationInterface &serializer);

    struct Error {
        std::uint32_t record;
        ras::ErrorType type;
        std::uint32_t address;
    };
    struct Consequences {
        bool failsAccess = false; // whether the access that has met the error fails
        std::vector<std::uint32_t> interrupts{};
    };
    Consequences record(const Error &error, bool canFailAccess); // canFailAccess is false if the platform wants the access to succeed

    // --- Registers. access.index is the number of a record or, in readGroupStatus(), of a group of 32.
    using Access = qx::RegisterAccess;
    std::uint32_t getCount() const { return static_cast<std::uint32_t>(records.size()); }
    bool exists(std::uint32_t record) const { return record < records.size() && configuration.implemented >> record & 1; }
    std::uint64_t readFeatures(const Access &access) const { return configuration.features[access.index]; }
    std::uint64_t readControl(const Access &access) const { return records[access.index].control; }
    void writeControl(std::uint64_t value, const Access &access) { records[access.index].control = value & ras::controlMask(configuration.features[access.index]); }
    std::uint64_t readStatus(const Access &access) const { return records[access.index].status; }
    void writeStatus(std::uint64_t value, const Access &access);
    std::uint64_t readAddress(const Access &access) const { return records[access.index].address & 0xFFFFFFFF; }
    void writeAddress(std::uint64_t value, const Access &access);
    std::uint64_t readUpperAddress(const Access &access) const { return records[access.index].address >> 32; }
    template <unsigned number>
    std::uint64_t readMisc(const Access &access) const { return records[access.index].misc[number / 2] >> number % 2 * 32 & 0xFFFFFFFF; }
    template <unsigned number>
    void writeMisc(std::uint64_t value, const Access &access)
    {
        constexpr std::uint64_t half = std::uint64_t{0xFFFFFFFF} << number % 2 * 32;
        std::uint64_t &word = records[access.index].misc[number / 2];
        word = (word & ~half) | value << number % 2 * 32;
    }
    std::uint64_t readGroupStatus(const Access &access) const; // a bit for each record that holds an error
    std::uint64_t readFaultStatus() const { return faultStatus; } // RFSR
    void writeFaultStatus(std::uint64_t value);

private:
    const Configuration configuration;
    std::vector<ras::Record> records;
    std::uint32_t faultStatus = 0;
};
