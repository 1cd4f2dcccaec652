#pragma once

#include "Bus/PrivateStores.h"

#include <cstdint>
#include <random>
#include <set>
#include <vector>

struct MemoryAttributes;
struct CoreFeatures;
class CoreMemory;
namespace cp {
class SerializationInterface;
}

// The accesses of a core's transaction: what it has stored, which nobody else sees until the commit, and why the memory system has made it
// fail.
class TransactionLog {
public:
    explicit TransactionLog(const CoreFeatures &features)
        : features(features)
    {
    }

    // As TSTART reports them
    enum Failure : std::uint64_t { NoFailure = 0, Retry = 1 << 15, Others = 1 << 17, Implementation = 1 << 18, SetsAreFull = 1 << 20 };

    void begin();
    // To be called before others run in the middle of the transaction: notes what memory holds where it has stored.
    void prepareForOthers(CoreMemory &memory);
    // If others have run, makes the transaction fail where they have changed what it has read or stored. To be called before each of its accesses, and
    // before its end.
    void review(CoreMemory &memory);
    // To be called before each access. False when the transaction fails.
    bool noteAccess(std::uint64_t physical, std::uint32_t size, bool isStore, const MemoryAttributes &attributes);
    // To be called before the outermost commit, which can fail by chance, too.
    void noteCommit(CoreMemory &memory);
    // Forgets what the transaction has stored, and makes its next access and its commit fail.
    void giveUp(std::uint64_t cause, const char *why);
    void undo();

    qx::PrivateStores stores;
    // An allocation tag that was overwritten. These are changed at once, and put back before others run.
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
    void failByChance();

    const CoreFeatures &features;
    bool hasAccessed = false;
    std::uint64_t reviewedAt = 0; // the core's turnsOfOthers at the last review; 0: there was none, or before the transaction was restored
    std::set<std::uint64_t> read, written; // numbers of 64-byte granules
    std::minstd_rand random;
};
