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

// The accesses of a core's transaction: what memory held where it has stored, to be put back if it fails, and why the memory system has
// made it fail.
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

    // An allocation tag that was overwritten
    struct Tag {
        std::uint8_t *place;
        std::uint8_t value;
    };
    std::vector<Tag> tags;

    std::uint64_t failure = NoFailure;
    const char *reason = "";

    // What is kept between transactions
    void serialize(cp::SerializationInterface &serializer);
    // An open transaction. Throws std::runtime_error if it has stored allocation tags, which can't be saved.
    void serializeOpen(cp::SerializationInterface &serializer);

private:
    const TransactionFeatures &features;
    std::vector<Store> stores;
    std::set<std::uint64_t> read, written; // numbers of 64-byte granules
    std::minstd_rand random;
};
