#pragma once

#include "Bus/TransactionAttributes.h"

#include <cstdint>
#include <random>
#include <set>
#include <utility>
#include <vector>

struct TransactionFeatures;
namespace cp {
class SerializationInterface;
}

// The accesses of a core's transaction: what its stores replace, to be put back if it fails, and why the memory system
// wants it to fail.
class TransactionLog {
public:
    explicit TransactionLog(const TransactionFeatures &features)
        : features(features)
    {
    }

    // As TSTART reports them
    enum Failure : std::uint64_t { NoFailure = 0, Implementation = 1 << 18, SetsAreFull = 1 << 20 };

    struct Store {
        std::uint64_t physical;
        std::uint64_t contents;
        std::uint8_t size; // 1, 2, 4 or 8
        qx::MemoryAttributes attributes;
    };

    void begin();
    // False when the transaction fails.
    bool noteAccess(std::uint64_t physical, std::uint32_t size, bool isStore, bool isGuaranteed);
    void keep(const Store &store) { stores.push_back(store); }
    // In their order.
    std::vector<Store> takeStores() { return std::exchange(stores, {}); }

    // What memory has instead of data where allocation tags are stored
    struct Tag {
        std::uint8_t *place;
        std::uint8_t value;
    };
    std::vector<Tag> tags;

    std::uint64_t failure = NoFailure;
    const char *reason = "";

    // Between transactions
    void serialize(cp::SerializationInterface &serializer);
    // What one that isn't over has done so far. Throws std::runtime_error where tags would have to be put back.
    void serializeOpen(cp::SerializationInterface &serializer);

private:
    const TransactionFeatures &features;
    std::vector<Store> stores;
    std::set<std::uint64_t> read, written; // granules
    std::minstd_rand random;
};
