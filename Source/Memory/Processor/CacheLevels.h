#pragma once

#include "Framework/EventSource.h"
#include "Memory/VMSA/MaintenanceOperations.h"

#include <array>
#include <cstdint>
#include <vector>

class CoreFeatures;
struct CoreCacheConfiguration;

// The caches of a core as its maintenance instructions see them. It also knows which contents nobody has defined since
// power-on, and warns when such a cache is switched on.
class CacheLevels {
public:
    // Finds out where the memory system has an address.
    class AddressConverter {
    public:
        // False when maintenance may not reach it; the fault has been recorded.
        virtual bool checkMaintenance(std::uint64_t address, bool discards) = 0;

    protected:
        ~AddressConverter() = default;
    };

    CacheLevels(AddressConverter &converter, const CoreFeatures &features, const CoreCacheConfiguration &caches);

    void registerTraceSources(kq::ComponentTrace &registry);
    void reset(bool cold);

    // What the core's state makes of operations.
    struct Context {
        bool nonSecure;
        bool keepsData; // what would be lost is written back
    };
    // False when the address faults.
    bool maintain(const CacheOperation &operation, std::uint64_t operand, const Context &context);
    // SCTLR_ELx.C and I have been written.
    void setEnabled(bool data, bool instruction, bool nonSecure);

private:
    void defineLine(std::uint32_t setAndWay);

    AddressConverter &converter;
    const CoreFeatures &features;
    const CoreCacheConfiguration &caches;

    std::array<std::vector<bool>, 8> undefinedLines; // of each data cache, by way and set
    std::uint32_t undefinedLineCount = 0;
    enum : std::uint8_t { Secure = 1, NonSecure = 2 };
    std::uint8_t undefinedInstructions = 0; // in which states

    kq::EventSourceBase maintenance, undefinedContents;
};
