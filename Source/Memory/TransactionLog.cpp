#include "Memory/TransactionLog.h"

#include "Bus/MemoryClient.h"
#include "Bus/StoresInProgress.h"
#include "Features/CoreFeatures.h"
#include "Framework/Random.h"
#include "Framework/SerializationInterface.h"
#include "Memory/CoreMemory.h"
#include "Memory/VMSA/MemoryAttributes.h"

#include <algorithm>
#include <bit>
#include <ranges>
#include <stdexcept>
#include <string>
#include <utility>

void TransactionLog::begin()
{
    stores.clear();
    tags.clear();
    read.clear();
    written.clear();
    hasAccessed = false;
    reviewedAt = 0;
    failure = NoFailure;
}

// Reads what memory holds at the place of a store; false if it can't be read. Memory answers as it does to debuggers: nobody runs meanwhile.
static bool readMemory(CoreMemory &memory, qx::PrivateStores::Store &store)
{
    qx::MemoryAttributes ofDebugger = store.attributes;
    ofDebugger.attributes |= qx::MemoryAttributes::Debug;
    store.contents = 0;
    qx::TransactionRecord record;
    record.data = reinterpret_cast<std::uint8_t *>(&store.contents);
    record.setLog2Size(store.size);
    return memory.accessPhysical<qx::AccessRead>(store.address, record, ofDebugger) == qx::Tx_Result::Ok;
}

void TransactionLog::prepareForOthers(CoreMemory &memory)
{
    for (qx::PrivateStores::Store &store : stores.list())
        if (readMemory(memory, store))
            stores.noteRead(store.address, &store.contents, store.size, store.attributes);
}

void TransactionLog::review(CoreMemory &memory)
{
    const std::uint64_t turns = memory.coreCallback()->turnsOfOthers;
    if (std::exchange(reviewedAt, turns) == turns || failure)
        return;
    const auto isUnchanged = [&memory](const qx::PrivateStores::Store &before) {
        qx::PrivateStores::Store now = before;
        return readMemory(memory, now) && now.contents == before.contents;
    };
    if (stores.isReadChanged || !std::ranges::all_of(stores.listReads(), isUnchanged))
        giveUp(Others | Retry, "Memory");
}

bool TransactionLog::noteAccess(std::uint64_t physical, std::uint32_t size, bool isStore, const MemoryAttributes &attributes)
{
    constexpr std::uint64_t granule = 64;
    const TransactionFeatures &limits = features.transactions;
    const bool isGuaranteed = attributes.isCacheable() && attributes.shareability != MemoryAttributes::NonShareable;
    if (failure)
        return false;
    if (!attributes.isNormal()) // what happens to a device can't be undone
        giveUp(Implementation, "Device Memory access");
    else if (limits.needsGuaranteedMemory && !isGuaranteed)
        giveUp(Implementation, "Normal memory(non cacheable or non shareable) access");
    else
        failByChance();
    const std::uint32_t limit = isStore ? limits.writeSetSize : limits.readSetSize;
    if (limit && !failure) {
        std::set<std::uint64_t> &granules = isStore ? written : read;
        for (std::uint64_t number = physical / granule; number <= (physical + size - 1) / granule; ++number)
            granules.insert(number);
        if (granules.size() > (limit + granule - 1) / granule)
            giveUp(SetsAreFull, isStore ? "WSET" : "RSET");
    }
    return hasAccessed = failure == NoFailure;
}

void TransactionLog::noteCommit(CoreMemory &memory)
{
    if (failure)
        return;
    review(memory);
    // Another core can be waiting between the load and the store of an atomic instruction.
    const qx::MemoryClient &core = *memory.coreCallback();
    const auto isBeingUpdated = [&core](const qx::PrivateStores::Store &store) { return core.stores->areUpdatedByOthers(core, qx::AddressRange::sized(store.address, store.size)); };
    if (!failure && !core.stores->isEmpty() && std::ranges::any_of(stores.list(), isBeingUpdated))
        giveUp(Others | Retry, "Memory");
    if (hasAccessed && !failure)
        failByChance();
    if (failure)
        reason = "TCOMMIT failed"; // trace tools are told the cause apart
}

void TransactionLog::failByChance()
{
    if (random() % 100 < features.transactions.failingAccesses)
        giveUp(Implementation | (features.tmeImpFailuresCanRetry ? Retry : NoFailure), "Random failure");
}

void TransactionLog::giveUp(std::uint64_t cause, const char *why)
{
    undo();
    failure = cause;
    reason = why;
}

void TransactionLog::undo()
{
    stores.clear();
    for (const Tag &tag : std::views::reverse(tags))
        *tag.place = tag.value;
    tags.clear();
}

void TransactionLog::serialize(cp::SerializationInterface &serializer)
{
    if (features.transactions.failingAccesses)
        kq::generatorField(serializer, "failing_accesses", random);
}

void TransactionLog::serializeOpen(cp::SerializationInterface &serializer)
{
    if (serializer.is_saving() && !tags.empty())
        throw std::runtime_error("a transaction has stored allocation tags: let it run a little further");
    serializer.field("failure", &failure);
    using Store = qx::PrivateStores::Store;
    const auto storesField = [&](const char *name, std::vector<Store> saved, auto restore) {
        elementsField<Store>(serializer, name, saved, [&](Store &store) {
            serializer.start_array(nullptr, nullptr);
            for (std::uint64_t *const word : {&store.address, &store.contents, &store.attributes.userWord, &store.attributes.extendedId})
                serializer.field(nullptr, word);
            for (std::uint32_t *const word : {&store.attributes.attributes, &store.attributes.masterId})
                serializer.field(nullptr, word);
            serializer.field(nullptr, &store.size);
            serializer.end_array(nullptr);
            if (!std::has_single_bit(store.size) || store.size > sizeof store.contents)
                throw std::runtime_error("a transaction can't have accessed " + std::to_string(store.size) + " bytes at once");
            if (!serializer.is_saving())
                (stores.*restore)(store.address, &store.contents, store.size, store.attributes);
        });
    };
    if (serializer.has("reads")) // older checkpoints lack them
        storesField("reads", stores.listReads(), &qx::PrivateStores::noteRead);
    storesField("stores", stores.list(), &qx::PrivateStores::put);
    cp::laterField(serializer, "has_accessed", hasAccessed);
    cp::laterField(serializer, "is_read_changed", stores.isReadChanged);
    const auto granule = [&](std::uint64_t &number) { serializer.field(nullptr, &number); };
    elementsField<std::uint64_t>(serializer, "granules_read", read, granule);
    elementsField<std::uint64_t>(serializer, "granules_written", written, granule);
}
